/*
 * Writes ids for the service and reads its answers so that a missing member or a wrong type ends
 * in a fallback, not an exception.
 */
#include "json.h"

#include <fmt/format.h>

#include <algorithm>

#include "user_data.h"
#include "zub/core/text.h"

namespace zub::system::web {

std::string IdText(uint64_t id) { return fmt::format("{:016X}", id); }

Json ParseJson(const std::string& text) {
  if (text.empty()) return nullptr;
  // The false turns exceptions off: broken text gives a discarded value, in which JsonField finds
  // nothing.
  return Json::parse(text, nullptr, false);
}

const Json& JsonField(const Json& object, const char* key) {
  // Static, since the caller gets a reference that must outlive this call.
  static const Json missing;
  const auto found = object.find(key);
  return found != object.end() ? *found : missing;
}

std::string JsonTextField(const Json& object, const char* key, std::string fallback) {
  const Json& field = JsonField(object, key);
  if (field.is_string()) return Printable(field.get<std::string>());
  return field.is_number_integer() ? field.dump() : fallback;
}

uint32_t JsonCountField(const Json& object, const char* key, uint32_t fallback) {
  const Json& field = JsonField(object, key);
  // Comes first because unsigned numbers also count as integers below. 4294967297 becomes 1, and
  // -5 becomes 0 in the next line.
  if (field.is_number_unsigned()) return static_cast<uint32_t>(field.get<uint64_t>());
  if (field.is_number_integer()) return std::max<int64_t>(field.get<int64_t>(), 0);
  if (!field.is_string()) return fallback;
  const std::string_view text = field.get_ref<const std::string&>();
  // "0x1F" loses its prefix and gives 31.
  return (HasHexPrefix(text) ? ParseLeadingNumber<uint32_t>(text.substr(2), 16)
                             : ParseLeadingNumber<uint32_t>(text))
      .value_or(fallback);
}

std::optional<uint64_t> JsonIdField(const Json& object, const char* key) {
  return ParseHexId(JsonTextField(object, key));
}

}  // namespace zub::system::web
