// Reading and writing the settings of the user's profile.

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>

#include "guest_memory.h"
#include "xam/requests.h"
#include "xam/users.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"

namespace zub::kernel::xam {
namespace {

using system::xam::SettingType;
using system::xam::UserProfile;
using Setting = UserProfile::Setting;

// Limits one call's ids, and is checked before the guest's array of them is touched.
constexpr uint32_t kMostSettingsRead = 32;

// The numbers 0, 1 and 2 are what the guest finds in a record's source.
enum SettingSource : uint32_t { kNoValue, kFromProfile, kFromTitle };

// Takes 16 bytes, with the type in the first and the two words at 8 and 12. It serves both
// directions: reading fills it and writing takes it from the guest.
struct SettingData {
  SettingType type;
  uint8_t unused_01[7];
  be_u32 value;    // of a number its bits, else the size in bytes
  be_u32 address;  // of a text or of bytes
};

// The user's 8 bytes begin at offset 8, the id is at 16 and the data at 24. The assertion holds
// these places, as the guest computes them itself.
struct SettingRecord {
  be_u32 source;
  be_u32 unused_04;
  uint8_t user[8];  // the XUID, or the user's index in the first word
  be_u32 id;
  be_u32 unused_14;
  SettingData data;
};
static_assert(offsetof(SettingRecord, data) == 24 && sizeof(SettingRecord) == 40);

// The records follow it, and the texts and bytes that they point to follow them.
struct ReadResults {
  be_u32 count;
  be_u32 records;
};

// In the results, outside of its record.
uint32_t ExtraRoomOf(uint32_t id) {
  const SettingType type = system::xam::TypeOfSetting(id);
  const bool has_extra = type == SettingType::kUnicode || type == SettingType::kBinary;
  return has_extra ? system::xam::SizeOfSetting(id) : 0;
}

// Gives a setting's value the guest's form. What is larger than its id says is cut.
struct SettingWriter {
  // A reference to the counter in ReadSettings: every writer made there advances the same address,
  // so the next value lands behind the last one.
  uint32_t& extra_address;
  uint32_t room;

  SettingData operator()(UserProfile::NotSet) { return {}; }
  SettingData operator()(int32_t number) {
    return {.type = SettingType::kInt32, .value = static_cast<uint32_t>(number)};
  }
  SettingData operator()(float number) {
    return {.type = SettingType::kFloat, .value = std::bit_cast<uint32_t>(number)};
  }
  SettingData operator()(const std::u16string& text) {
    // One unit more than the text for its terminator, but no more than fit: three characters take
    // 4 units, or 3 when room is 6 bytes. An empty text gets no units, so its record has size and
    // address 0.
    std::vector<be_u16> units(text.empty() ? 0 : std::min<size_t>(text.size() + 1, room / 2));
    WriteWideText(units, text);
    return Append(SettingType::kUnicode, std::as_bytes(std::span(units)));
  }
  SettingData operator()(const std::vector<uint8_t>& bytes) {
    return Append(SettingType::kBinary, std::as_bytes(std::span(bytes)));
  }

  SettingData Append(SettingType type, std::span<const std::byte> bytes) {
    // When the id's type is a number, room is 0 and a stored text or byte value is dropped here,
    // not written over what follows.
    const auto size = static_cast<uint32_t>(std::min<size_t>(bytes.size(), room));
    // Without bytes the address stays 0 and the shared address does not move.
    if (!size) return {.type = type};
    std::memcpy(GuestMemory().TranslateVirtual(extra_address), bytes.data(), size);
    extra_address += size;
    return {.type = type, .value = size, .address = extra_address - size};
  }
};

// Looks up the settings first and writes afterwards, so a refusal leaves the results untouched.
// The caller must have checked that they have room for the header, the records and the extra
// bytes.
X_RESULT ReadSettings(std::span<const uint32_t> ids, bool by_xuid, MappedPtr<ReadResults> results) {
  std::vector<Setting> settings;
  for (const uint32_t id : ids) {
    if (std::optional<Setting> setting = Profile().FindSetting(id)) {
      settings.push_back(std::move(*setting));
    } else {
      ZUB_ERROR(Krnl, "yvXamUserReadProfileSettingsEx requested unimplemented setting {:08X}", id);
    }
  }
  // One unknown id refuses the whole request, though the loop goes on to log the others. Equal
  // sizes also mean that settings[i] belongs to ids[i], on which the second loop relies.
  if (settings.size() != ids.size()) return X_ERROR_INVALID_PARAMETER;

  const auto count = static_cast<uint32_t>(ids.size());
  const uint32_t records_address = results.guest_address() + sizeof(ReadResults);
  *results = {count, records_address};
  auto* const records = GuestMemory().TranslateVirtual<SettingRecord>(records_address);
  // With three settings the header takes 8 bytes and the records 120, so the first text or bytes
  // go 128 bytes after the start of the results.
  uint32_t extra_address = records_address + count * sizeof(SettingRecord);
  for (uint32_t i = 0; i < count; ++i) {
    const bool is_set = !std::holds_alternative<UserProfile::NotSet>(settings[i]);
    const bool is_titles = system::xam::IsTitleSpecificSetting(ids[i]);
    records[i] = {
        .source = is_set ? (is_titles ? kFromTitle : kFromProfile) : kNoValue,
        .id = ids[i],
        .data = std::visit(SettingWriter{extra_address, ExtraRoomOf(ids[i])}, settings[i])};
    // Must follow the assignment above, which zeroes these bytes. The shift puts the index into
    // the first four bytes in big-endian order: an index of 1 would read 00 00 00 01 00 00 00 00.
    StoreBig<uint64_t>(records[i].user, by_xuid ? Profile().xuid() : uint64_t{kSignedInUser} << 32);
  }
  return X_ERROR_SUCCESS;
}

// Without an address they are zeros. Nothing when they are too many, or not the guest's.
std::optional<UserProfile::BinarySetting> BytesOf(const SettingData& data) {
  // The size comes from the guest, so it is limited before memory is allocated for it.
  if (data.value > UserProfile::kLargestSetting) return std::nullopt;
  if (!data.address) return UserProfile::BinarySetting(data.value);
  const auto bytes = GuestArray<const uint8_t>(data.address, data.value);
  // A span of another length means that the range is not wholly the guest's.
  if (bytes.size() != data.value) return std::nullopt;
  return UserProfile::BinarySetting(bytes.begin(), bytes.end());
}

// Stops at a zero unit or when fewer than two bytes are left, so an unterminated text is accepted
// and an odd last byte ignored. The bytes 00 41 00 42 00 00 00 43 give "AB".
std::u16string TextOf(std::span<const uint8_t> bytes) {
  std::u16string text;
  for (; bytes.size() >= 2 && LoadBig<char16_t>(bytes.data()); bytes = bytes.subspan(2)) {
    text += LoadBig<char16_t>(bytes.data());
  }
  return text;
}

// Leaves out what has an unknown type.
X_RESULT AddSetting(uint32_t id, const SettingData& data, UserProfile::Settings* settings) {
  switch (data.type) {
    case SettingType::kInt32:
      // The bits are kept: 0xFFFFFFFF becomes -1.
      settings->emplace_back(id, static_cast<int32_t>(data.value));
      break;
    case SettingType::kFloat:
      // Reads the bits as a float, without converting the number: 0x3F800000 is 1.0.
      settings->emplace_back(id, std::bit_cast<float>(data.value.value()));
      break;
    case SettingType::kUntyped:
    case SettingType::kBinary:
    case SettingType::kUnicode: {
      const auto bytes = BytesOf(data);
      if (!bytes) return X_ERROR_INVALID_PARAMETER;
      settings->emplace_back(id, *bytes);
      // Text is checked and fetched as bytes like the other two types, and then replaces them in
      // the entry just added. Untyped data stays bytes.
      if (data.type == SettingType::kUnicode) settings->back().second = TextOf(*bytes);
      break;
    }
    // Logs and adds nothing, but still ends in success, so the writer does not report it as a
    // failure.
    default:
      ZUB_ERROR(Krnl, "XamUserWriteProfileSettings: Unimplemented data type {}",
                fmt::underlying(data.type));
  }
  return X_ERROR_SUCCESS;
}

}  // namespace

// Whatever XUIDs are asked for, the settings are the signed-in user's.
X_RESULT XamUserReadProfileSettingsEx_entry(uint32_t, uint32_t user_index, uint32_t, uint32_t xuids,
                                            uint32_t count, uint32_t ids_address,
                                            MappedPtr<be_u32> size, uint32_t,
                                            MappedPtr<ReadResults> results, uint32_t overlapped) {
  // Results may be missing only while the size is 0, which is how a title asks for the size it
  // needs.
  if (count > kMostSettingsRead || !size || (*size && !results)) return X_ERROR_INVALID_PARAMETER;
  const auto guest_ids = GuestArray<const be_u32>(ids_address, count);
  // Covers a count of 0 as well as ids that are not in the guest's memory.
  if (guest_ids.empty()) return X_ERROR_INVALID_PARAMETER;
  const std::vector<uint32_t> ids(guest_ids.begin(), guest_ids.end());

  // A number and a setting of 100 bytes need 8 + 2 * 40 + 100 = 188 bytes.
  uint32_t needed = sizeof(ReadResults);
  for (const uint32_t id : ids) needed += sizeof(SettingRecord) + ExtraRoomOf(id);
  if (*size < needed) {
    // A size of 0 is a question and gets the answer; a size that is merely too small is refused
    // with the same code but left alone. This return and those above it do not go through the
    // overlapped request.
    if (!*size) *size = needed;
    return X_ERROR_INSUFFICIENT_BUFFER;
  }
  // The index matters only when no XUIDs are given.
  if (!xuids && user_index != kSignedInUser) return AnswerNow(overlapped, X_ERROR_NO_SUCH_USER);
  return AnswerNow(overlapped, ReadSettings(ids, xuids, results));
}
ZUB_EXPORT(XamUserReadProfileSettingsEx);

X_RESULT XamUserReadProfileSettings_entry(uint32_t title_id, uint32_t user_index,
                                          uint32_t xuid_count, uint32_t xuids, uint32_t count,
                                          uint32_t ids, MappedPtr<be_u32> size,
                                          MappedPtr<ReadResults> results, uint32_t overlapped) {
  return XamUserReadProfileSettingsEx_entry(title_id, user_index, xuid_count, xuids, count, ids,
                                            size, 0, results, overlapped);
}
ZUB_EXPORT(XamUserReadProfileSettings);

// One that is no value does not keep the others from being written.
X_RESULT XamUserWriteProfileSettings_entry(uint32_t, uint32_t user_index, uint32_t count,
                                           uint32_t records_address, uint32_t overlapped) {
  // An empty span stands for no records or for an address that is not the guest's, and is refused
  // without answering the request.
  const auto records = GuestArray<const SettingRecord>(records_address, count);
  if (records.empty()) return X_ERROR_INVALID_PARAMETER;
  if (user_index != kSignedInUser) return AnswerNow(overlapped, X_ERROR_NO_SUCH_USER);

  UserProfile::Settings settings;
  X_RESULT first_failure = X_ERROR_SUCCESS;
  for (uint32_t i = 0; i < count; ++i) {
    const SettingRecord record = records[i];
    // A record without a type is passed over silently and does not count as a failure.
    if (record.data.type == SettingType::kNone) continue;
    ZUB_DEBUG(Krnl,
              "XamUserWriteProfileSettings: setting index [{}]: from={} setting_id={:08X} "
              "data.type={}",
              i, record.source.value(), record.id.value(), fmt::underlying(record.data.type));
    const X_RESULT result = AddSetting(record.id, record.data, &settings);
    // Later failures do not replace the first one, and the loop goes on to collect the remaining
    // settings.
    if (!first_failure) first_failure = result;
  }
  // Runs even after a failure, with the settings that were accepted. A failed save is reported
  // only when no record failed before it.
  const bool are_saved = Profile().PutSettings(settings);
  if (!first_failure && !are_saved) first_failure = X_ERROR_FUNCTION_FAILED;
  return AnswerNow(overlapped, first_failure);
}
ZUB_EXPORT(XamUserWriteProfileSettings);

}  // namespace zub::kernel::xam
