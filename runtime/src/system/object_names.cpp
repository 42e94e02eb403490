/*
 * Maps object names to handles, ignoring case, under a mutex of its own. Bind enters a name, Find
 * gives its handle or 0, and Move passes the name on to another handle of the object or drops it
 * when a handle is closed.
 */
#include "zub/system/object_names.h"

#include "zub/core/text.h"

namespace zub::system::util {

size_t ObjectNames::Hash::operator()(std::string_view name) const {
  uint64_t hash = 0xCBF29CE484222325;
  // Lowered first, so that names that Equal accepts as the same also hash alike.
  for (char letter : name) {
    hash = (hash ^ static_cast<uint8_t>(LowerAscii(letter))) * 0x100000001B3;
  }
  return hash;
}

bool ObjectNames::Equal::operator()(std::string_view left, std::string_view right) const {
  return EqualsIgnoringCase(left, right);
}

bool ObjectNames::Bind(std::string_view name, uint32_t handle) {
  const std::lock_guard lock(mutex_);
  return handles_.try_emplace(std::string(name), handle).second;
}

uint32_t ObjectNames::Find(std::string_view name) {
  const std::lock_guard lock(mutex_);
  const auto entry = handles_.find(name);
  return entry == handles_.end() ? 0 : entry->second;
}

void ObjectNames::Move(std::string_view name, uint32_t closed_handle, uint32_t next_handle) {
  const std::lock_guard lock(mutex_);
  const auto entry = handles_.find(name);
  // A name bound to some other handle stays as it is.
  if (entry == handles_.end() || entry->second != closed_handle) return;
  if (next_handle) {
    entry->second = next_handle;
  } else {
    handles_.erase(entry);
  }
}

}  // namespace zub::system::util
