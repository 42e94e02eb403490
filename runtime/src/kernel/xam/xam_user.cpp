// Users and profiles.

#include "xam/users.h"
#include "zub/core/endian.h"
#include "zub/core/flags.h"
#include "zub/core/status.h"
#include "zub/kernel/export_binding.h"

ZUB_FLAG_UINT32(user_language, 1, "Kernel", "User's language ID");

namespace zub::kernel::xam {
// No privilege is granted.
X_RESULT XamUserCheckPrivilege_entry(uint32_t user_index, uint32_t, MappedPtr<be_u32> granted) {
  if (user_index != kSignedInUser && user_index != kAnyUser) {
    return user_index < kUserCount ? X_ERROR_NO_SUCH_USER : X_ERROR_INVALID_PARAMETER;
  }
  if (!granted) return X_ERROR_INVALID_PARAMETER;
  *granted = 0;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamUserCheckPrivilege);

X_RESULT XamUserContentRestrictionGetFlags_entry(uint32_t user_index, MappedPtr<be_u32> flags) {
  if (user_index != kSignedInUser) return X_ERROR_NO_SUCH_USER;
  if (!flags) return X_ERROR_INVALID_PARAMETER;
  *flags = 0;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamUserContentRestrictionGetFlags);

X_RESULT XamUserContentRestrictionGetRating_entry(uint32_t user_index, uint32_t,
                                                  MappedPtr<be_u32> rating,
                                                  MappedPtr<be_u32> region) {
  constexpr uint32_t kUnrestricted = 0x3F;
  if (user_index != kSignedInUser) return X_ERROR_NO_SUCH_USER;
  if (!rating || !region) return X_ERROR_INVALID_PARAMETER;
  *rating = kUnrestricted;
  *region = 0;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamUserContentRestrictionGetRating);

X_RESULT XamUserGetMembershipTier_entry(uint32_t user_index) {
  constexpr uint32_t kTier = 6;
  if (user_index == kSignedInUser) return kTier;
  return user_index < kUserCount ? X_ERROR_NO_SUCH_USER : X_ERROR_INVALID_PARAMETER;
}
ZUB_EXPORT(XamUserGetMembershipTier);

// Every key names the same picture.
X_RESULT XamParseGamerTileKey_entry(uint32_t, MappedPtr<be_u32> title_id,
                                    MappedPtr<be_u32> big_tile, MappedPtr<be_u32> small_tile) {
  if (!title_id || !big_tile || !small_tile) return X_ERROR_INVALID_PARAMETER;
  *title_id = 0xC0DE0001;
  *big_tile = 0xC0DE0002;
  *small_tile = 0xC0DE0003;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamParseGamerTileKey);

}  // namespace zub::kernel::xam
