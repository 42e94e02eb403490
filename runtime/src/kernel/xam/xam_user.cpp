// Who is signed in, and what that user may do. Most answers are those that let a title go on
// without an online service.

#include <algorithm>

#include "guest_memory.h"
#include "guest_objects.h"
#include "xam/notifications.h"
#include "xam/requests.h"
#include "xam/users.h"
#include "zub/core/endian.h"
#include "zub/core/flags.h"
#include "zub/core/status.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/guest_text.h"
#include "zub/net/session.h"

ZUB_FLAG_UINT32(user_language, 1, "Kernel", "User's language ID");

namespace zub::kernel::xam {
namespace {

using system::KernelState;
using system::XSession;

// The state reported for the signed-in user; other indexes get 0.
constexpr uint32_t kSignedInLocally = 1;
constexpr uint32_t kNameLength = 16;  // with its terminator

// The guest's layout: 8 bytes of XUID, four words and 16 bytes of name make 40.
struct SigninInfo {
  be_u64 xuid;
  be_u32 flags;
  be_u32 signin_state;
  be_u32 unused_10[2];
  char name[kNameLength];
};
static_assert(sizeof(SigninInfo) == 40);

// Tells apart the two ways an index can be wrong: a place below kUserCount where nobody is signed
// in, and a number that is no place. It succeeds for the signed-in user alone, so callers that
// have ruled that user out can return its result as their failure.
X_RESULT CheckUser(uint32_t user_index) {
  if (user_index == kSignedInUser) return X_ERROR_SUCCESS;
  return user_index < kUserCount ? X_ERROR_NO_SUCH_USER : X_ERROR_INVALID_PARAMETER;
}

}  // namespace

// Identity

X_HRESULT XamUserGetXUID_entry(uint32_t user_index, uint32_t kinds, MappedPtr<void> out_xuid) {
  constexpr uint32_t kOfflineOrOnline = 0x3;
  if (!out_xuid) return X_E_INVALID_ARGUMENT;
  X_RESULT result = CheckUser(user_index);
  // A caller must ask for at least one of the two kinds: 1, 2 and 3 pass, while 4 finds no user.
  // An earlier refusal of the index is kept.
  if (!result && !(kinds & kOfflineOrOnline)) result = X_ERROR_NO_SUCH_USER;
  // The output is written on a refusal too, as 0, so the title does not read an old XUID.
  StoreBig<uint64_t>(out_xuid.get(), result ? 0 : Profile().xuid());
  return HResultOf(result);
}
ZUB_EXPORT(XamUserGetXUID);

// Has no way to report an error, so an index out of range answers 0 just like an empty place.
uint32_t XamUserGetSigninState_entry(uint32_t user_index) {
  return user_index == kSignedInUser ? kSignedInLocally : 0;
}
ZUB_EXPORT(XamUserGetSigninState);

X_HRESULT XamUserGetSigninInfo_entry(uint32_t user_index, uint32_t, MappedPtr<SigninInfo> info) {
  if (!info) return X_E_INVALID_ARGUMENT;
  *info = {};
  // The record has been cleared by now, so a refused caller sees zeros. An index out of range gets
  // this same code, unlike in the calls that use CheckUser.
  if (user_index != kSignedInUser) return X_E_NO_SUCH_USER;
  info->xuid = Profile().xuid();
  info->signin_state = kSignedInLocally;
  // At most 15 characters are copied; the cleared record supplies the terminator.
  Profile().gamertag().copy(info->name, kNameLength - 1);
  return X_S_OK;
}
ZUB_EXPORT(XamUserGetSigninInfo);

X_HRESULT XamUserGetName_entry(uint32_t user_index, MappedPtr<char> buffer, uint32_t size) {
  if (const X_RESULT refusal = CheckUser(user_index)) return HResultOf(refusal);
  // Succeeds even without a buffer. It also keeps size - 1 below from wrapping round to a huge
  // length.
  if (!size) return X_S_OK;
  if (!buffer) return X_E_INVALID_ARGUMENT;
  // The copy returns how many characters it wrote, which is where the terminator belongs. With a
  // size of 8, a name of ten characters is cut to seven and the zero goes to index 7.
  buffer.get()[Profile().gamertag().copy(buffer.get(), size - 1)] = 0;
  return X_S_OK;
}
ZUB_EXPORT(XamUserGetName);

X_HRESULT XamUserGetGamerTag_entry(uint32_t user_index, MappedPtr<be_u16> buffer, uint32_t length) {
  if (const X_RESULT refusal = CheckUser(user_index)) return HResultOf(refusal);
  // The length counts 16-bit units, not bytes. A shorter buffer is refused, not given a cut name,
  // and of a longer one only the first 16 units are handed on.
  if (!buffer || length < kNameLength) return X_E_INVALID_ARGUMENT;
  WriteWideText({buffer.get(), kNameLength}, ToWideUnits(Profile().gamertag()));
  return X_S_OK;
}
ZUB_EXPORT(XamUserGetGamerTag);

// Nothing is shown: the user is signed in already.
X_RESULT XamShowSigninUI_entry() {
  // The data is a mask of users, with the bit of the signed-in one set: an index of 0 would give
  // 1, and 2 would give 4.
  KernelState::Shared()->BroadcastNotification(XN_SYS_SIGNIN_CHANGED, 1 << kSignedInUser);
  KernelState::Shared()->BroadcastNotification(XN_SYS_UI, 0);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamShowSigninUI);

// Rights

// No privilege is granted.
X_RESULT XamUserCheckPrivilege_entry(uint32_t user_index, uint32_t, MappedPtr<be_u32> granted) {
  // kAnyUser is accepted beside the signed-in user. Other indexes are refused, with granted left
  // as it was.
  if (user_index != kSignedInUser && user_index != kAnyUser) return CheckUser(user_index);
  if (!granted) return X_ERROR_INVALID_PARAMETER;
  *granted = 0;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamUserCheckPrivilege);

// Other indexes get one code, whether they are in range or not, and the user is checked before the
// pointer.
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
  // Both outputs are required, and neither is written when one is missing.
  if (!rating || !region) return X_ERROR_INVALID_PARAMETER;
  *rating = kUnrestricted;
  *region = 0;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamUserContentRestrictionGetRating);

// Answers 0 for a request too, never "pending".
X_RESULT XamUserContentRestrictionCheckAccess_entry(uint32_t, uint32_t, uint32_t, uint32_t,
                                                    uint32_t, MappedPtr<be_u32> out_has_access,
                                                    uint32_t overlapped) {
  // The first five arguments are ignored: access is given to whoever asks.
  if (out_has_access) *out_has_access = 1;
  AnswerNow(overlapped, X_ERROR_SUCCESS);
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamUserContentRestrictionCheckAccess);

// The tier and the error codes share the return value. CheckUser cannot answer success here, as
// the signed-in user has been dealt with.
X_RESULT XamUserGetMembershipTier_entry(uint32_t user_index) {
  constexpr uint32_t kTier = 6;
  return user_index == kSignedInUser ? kTier : CheckUser(user_index);
}
ZUB_EXPORT(XamUserGetMembershipTier);

// Nobody is a friend. A request has the answer in its length.
X_RESULT XamUserAreUsersFriends_entry(uint32_t user_index, uint32_t, uint32_t,
                                      MappedPtr<be_u32> out_are_friends, uint32_t overlapped) {
  const X_RESULT result = CheckUser(user_index);
  // With an output the answer is immediate and the overlapped request is left alone, even if one
  // was passed. The output becomes 0 for a refused user as well.
  if (out_are_friends) {
    *out_are_friends = 0;
    return result;
  }
  if (!overlapped) return X_ERROR_INVALID_PARAMETER;
  // The request is complete before the call returns "pending". A refused user makes it fail with a
  // general code, and the real reason goes into the extended error; the last 0 is the answer "no
  // friends".
  KernelState::Shared()->CompleteOverlappedNowEx(
      overlapped, result ? X_ERROR_FUNCTION_FAILED : X_ERROR_SUCCESS, HResultOf(result), 0);
  return X_ERROR_IO_PENDING;
}
ZUB_EXPORT(XamUserAreUsersFriends);

// Pictures

// Every key names the same picture.
X_RESULT XamParseGamerTileKey_entry(uint32_t, MappedPtr<be_u32> title_id,
                                    MappedPtr<be_u32> big_tile, MappedPtr<be_u32> small_tile) {
  // All three outputs must be there before one of them is written.
  if (!title_id || !big_tile || !small_tile) return X_ERROR_INVALID_PARAMETER;
  *title_id = 0xC0DE0001;
  *big_tile = 0xC0DE0002;
  *small_tile = 0xC0DE0003;
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamParseGamerTileKey);

// Every picture is white.
X_RESULT XamReadTileToTexture_entry(uint32_t, uint32_t, uint32_t tile, uint32_t, uint32_t texture,
                                    uint32_t pitch, uint32_t height, uint32_t overlapped) {
  // Multiplied in 64 bits: a pitch and height of 0x10000 each would give 0 in 32 bits and pass the
  // check below with nothing filled.
  const uint64_t size = uint64_t{pitch} * height;
  const auto pixels = GuestArray<uint8_t>(texture, size);
  // The texture must lie wholly in the guest's memory, or nothing is painted.
  if (!tile || pixels.size() != size) return X_ERROR_INVALID_PARAMETER;
  std::ranges::fill(pixels, 0xFF);
  return AnswerNow(overlapped, X_ERROR_SUCCESS);
}
ZUB_EXPORT(XamReadTileToTexture);

// The picture is accepted and dropped; the title merely learns that it succeeded.
X_RESULT XamWriteGamerTile_entry(uint32_t, uint32_t, uint32_t, uint32_t, uint32_t,
                                 uint32_t overlapped) {
  return AnswerNow(overlapped, X_ERROR_SUCCESS);
}
ZUB_EXPORT(XamWriteGamerTile);

// Sessions

X_RESULT XamSessionCreateHandle_entry(MappedPtr<be_u32> out_handle) {
  if (!out_handle) return X_ERROR_INVALID_PARAMETER;
  const auto session = system::NewObject<XSession>(KernelState::Shared());
  // A session that did not initialize is taken out of the object table and its handle is not given
  // out. Publishing therefore comes after this check.
  if (XFailed(session->Initialize())) {
    session->RemoveFromTable();
    return X_ERROR_FUNCTION_FAILED;
  }
  session->PublishHandle();
  *out_handle = session->handle();
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamSessionCreateHandle);

// Despite its name it gives the title no reference.
X_RESULT XamSessionRefObjByHandle_entry(uint32_t handle, MappedPtr<be_u32> out_object) {
  if (!out_object) return X_ERROR_INVALID_PARAMETER;
  // The handle must lead to a session; otherwise out_object stays unchanged. On success it
  // receives the guest's address of the object.
  const auto session = ObjectOfHandle<XSession>(handle);
  if (!session) return X_ERROR_INVALID_HANDLE;
  *out_object = session->guest_object();
  return X_ERROR_SUCCESS;
}
ZUB_EXPORT(XamSessionRefObjByHandle);

}  // namespace zub::kernel::xam
