// The console's stored configuration. Nothing is stored here: two settings are the user's, the
// others have the values of a new console.

#include <cstring>

#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/xconfig.h"

// Finds a setting by category and number in a fixed table and copies it out in big-endian order,
// cut to its own size. The table has a fixed value for most entries and, for the two flags
// declared here, a function that is called at each read, so a changed flag shows at the next call.
// ExGetXConfigSetting wraps yvExGetXConfigSetting, which takes host pointers.
ZUB_DECLARE_UINT32(user_language);
ZUB_DECLARE_UINT32(user_country);

namespace zub::kernel::xboxkrnl {
namespace {

constexpr uint16_t kSecuredCategory = 2;
constexpr uint16_t kUserCategory = 3;

struct Setting {
  uint16_t category;
  uint16_t number;
  // In bytes, and at most 4, since the value is copied out of one 32-bit word.
  uint16_t size;
  uint32_t value;
  // Holding a function and not the flag's value lets the table be constexpr.
  uint32_t& (*flag)() = nullptr;  // holds the value instead
};

constexpr Setting kSettings[] = {
    {kUserCategory, 1, 4, 0},           {kUserCategory, 2, 4, 0},
    {kUserCategory, 3, 4, 0},           {kUserCategory, 4, 4, 0},
    {kUserCategory, 5, 4, 0},           {kUserCategory, 6, 4, 0},
    {kUserCategory, 7, 4, 0},           {kUserCategory, 9, 4, 0, FLAGS_user_language_storage_},
    {kUserCategory, 10, 4, 0x00040000}, {kUserCategory, 11, 4, 0x00010001},
    {kUserCategory, 12, 4, 0x00000040}, {kUserCategory, 14, 1, 0, FLAGS_user_country_storage_},
    {kUserCategory, 25, 1, 3},          {kSecuredCategory, 2, 4, 0x00001000},
};

// Both keys must match: number 2 exists in both categories, with different values.
const Setting* FindSetting(uint16_t category, uint16_t number) {
  for (const Setting& setting : kSettings) {
    if (setting.category == category && setting.number == number) return &setting;
  }
  return nullptr;
}

// The status names the argument at fault: the second for an unknown number, the first for an
// unknown category.
X_STATUS ReportMissing(uint16_t category, uint16_t number) {
  switch (category) {
    case kUserCategory:
      ZUB_WARN(Krnl, "Unimplemented XConfig USER setting 0x{:04X}", number);
      return X_STATUS_INVALID_PARAMETER_2;
    case kSecuredCategory:
      ZUB_WARN(Krnl, "Unimplemented XConfig SECURED setting 0x{:04X}", number);
      return X_STATUS_INVALID_PARAMETER_2;
    default:
      ZUB_WARN(Krnl, "Unimplemented XConfig category 0x{:04X}", category);
      return X_STATUS_INVALID_PARAMETER_1;
  }
}

}  // namespace

X_STATUS yvExGetXConfigSetting(uint16_t category, uint16_t number, void* buffer,
                               uint16_t buffer_size, uint16_t* out_size) {
  const Setting* setting = FindSetting(category, number);
  if (!setting) return ReportMissing(category, number);
  // A null buffer with a size of 0 asks for the setting's size alone.
  if (buffer) {
    if (buffer_size < setting->size) return X_STATUS_BUFFER_TOO_SMALL;
    be_u32 value;
    value = setting->flag ? setting->flag() : setting->value;
    // Small settings are the last bytes of the big-endian word. Setting 25 has the value 3 and
    // size 1: of the bytes 00 00 00 03, only the 03 is copied.
    const auto* end = reinterpret_cast<const uint8_t*>(&value + 1);
    std::memcpy(buffer, end - setting->size, setting->size);
  } else if (buffer_size) {
    return X_STATUS_INVALID_PARAMETER_3;
  }
  if (out_size) *out_size = setting->size;
  return X_STATUS_SUCCESS;
}

X_STATUS ExGetXConfigSetting_entry(uint16_t category, uint16_t setting, MappedPtr<void> buffer,
                                   uint16_t buffer_size, MappedPtr<be_u16> out_size) {
  uint16_t size = 0;
  const X_STATUS status =
      yvExGetXConfigSetting(category, setting, buffer.get(), buffer_size, &size);
  // Written on failure too, when it is 0.
  if (out_size) *out_size = size;
  return status;
}
ZUB_EXPORT(ExGetXConfigSetting);

}  // namespace zub::kernel::xboxkrnl
