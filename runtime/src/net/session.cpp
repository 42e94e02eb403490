/*
 * Keeps the record of one multiplayer session: flags, slot counts, members, state, nonce and
 * identity. CreateHostSession fills the whole record, around a remote host's identity or a new
 * one. The join, leave and modify calls then move slots and members, and GetDetails copies the
 * record out. The counts are unsigned, so subtractions are limited first, and free slots stay
 * between zero and their maximum.
 */
#include "zub/net/session.h"

#include <algorithm>

#include "zub/core/log.h"
#include "zub/net/system_link.h"

namespace zub::system {

XSession::XSession(KernelState* kernel_state) : XObject(kernel_state, kKind) {}
XSession::~XSession() = default;

X_STATUS XSession::Initialize() {
  uint8_t* const word = AllocateGuestObject(sizeof(be_u32));
  if (!word) return X_STATUS_NO_MEMORY;
  StoreBig<uint32_t>(word, handle());
  return X_STATUS_SUCCESS;
}

X_STATUS XSession::CreateHostSession(uint32_t flags, uint32_t max_public_slots,
                                     uint32_t max_private_slots, XSessionInfo* info,
                                     uint64_t* out_nonce) {
  flags_ = flags;
  available_public_slots_ = max_public_slots_ = max_public_slots;
  available_private_slots_ = max_private_slots_ = max_private_slots;
  member_count_ = 0;
  state_ = XSessionState::kLobby;

  // A peer uses the peer network without being the host. It keeps the identity passed in `info`,
  // so that its id and key match the host's. An id of zero names no session, and then even a peer
  // gets a new identity.
  const bool is_peer =
      (flags & (kSessionHost | kSessionUsesPeerNetwork)) == kSessionUsesPeerNetwork;
  if (is_peer && info && info->id.value()) {
    session_info_ = *info;
    ZUB_INFO(Sys, "XSession preserved remote peer session {:016X}", GetSessionId());
  } else {
    const MacAddress mac = WithPortOffset(EnetAddressOf(LocalXuid(OwnerKernelState())));
    session_info_.id = NewSystemLinkSessionId();
    session_info_.host = XnAddr::At(LocalIPv4Address(), EffectiveSystemLinkPort(), mac);
    session_info_.key = kSessionKey;
    if (info) *info = session_info_;
  }
  // The nonce follows from the id, so a peer that kept the host's id gets the same nonce as the
  // host. BuildInfoResponse derives it in the same way.
  nonce_ = SessionNonce(GetSessionId());
  if (out_nonce) *out_nonce = nonce_;
  return X_STATUS_SUCCESS;
}

X_STATUS XSession::Modify(uint32_t flags, uint32_t max_public_slots, uint32_t max_private_slots) {
  flags_ = flags;
  max_public_slots_ = max_public_slots;
  max_private_slots_ = max_private_slots;
  // Free slots must not exceed the new maximum, because Leave subtracts them from it and would
  // wrap around.
  available_public_slots_ = std::min(available_public_slots_, max_public_slots);
  available_private_slots_ = std::min(available_private_slots_, max_private_slots);
  return X_STATUS_SUCCESS;
}

X_STATUS XSession::JoinLocal(uint32_t count) {
  member_count_ = std::max(count, 1u);
  available_public_slots_ -= std::min(available_public_slots_, member_count_);
  return X_STATUS_SUCCESS;
}

X_STATUS XSession::JoinRemote(uint32_t count, const std::vector<bool>& wants_private_slot) {
  member_count_ += count;
  for (uint32_t i = 0; i < count && (available_public_slots_ || available_private_slots_); ++i) {
    const bool wants_private = i < wants_private_slot.size() && wants_private_slot[i];
    // A member whose wish cannot be met takes the other kind. With one public and one private slot
    // free, three members without a wish take the public one, then the private one, and the loop
    // ends; member_count_ still grows by three.
    const bool gets_private = wants_private ? available_private_slots_ : !available_public_slots_;
    --(gets_private ? available_private_slots_ : available_public_slots_);
  }
  return X_STATUS_SUCCESS;
}

// Which kind of slot a member had is not known: it counts as a public one.
X_STATUS XSession::Leave(uint32_t count) {
  member_count_ -= std::min(member_count_, count);
  // No more slots come back than are taken: with 8 public slots and 6 free, a count of 3 frees
  // only 2.
  available_public_slots_ += std::min(max_public_slots_ - available_public_slots_, count);
  return X_STATUS_SUCCESS;
}

X_STATUS XSession::Enter(XSessionState state) {
  state_ = state;
  return X_STATUS_SUCCESS;
}

X_STATUS XSession::GetDetails(XSessionDetails* buffer, uint32_t size) const {
  if (!buffer || size < sizeof(XSessionDetails)) return X_STATUS_INVALID_PARAMETER;
  *buffer = {.flags = flags_,
             .max_public_slots = max_public_slots_,
             .max_private_slots = max_private_slots_,
             .available_public_slots = available_public_slots_,
             .available_private_slots = available_private_slots_,
             .member_count = member_count_,
             .returned_member_count = member_count_,
             .state = state_,
             .nonce = nonce_,
             .session_info = session_info_,
             .session_id = session_info_.id};
  return X_STATUS_SUCCESS;
}

}  // namespace zub::system
