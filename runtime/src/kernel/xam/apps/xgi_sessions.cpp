/*
 * Carries out the title's session messages. A handler finds the XSession, changes it, and only
 * when that has succeeded tells the web service. The host creates, modifies and ends the listing
 * there; a machine that is not the host only joins or leaves. What the service answers is not
 * looked at, so it does not change the title's result. GetSessionDetails reads the local session
 * and leaves the service out.
 */
#include "xam/apps/xgi_sessions.h"

#include <algorithm>

#include "guest_objects.h"
#include "xam/apps/messages.h"
#include "xam/users.h"
#include "zub/net/session.h"
#include "zub/net/web_client.h"

namespace zub::kernel::xam::apps::xgi {
namespace {

using system::XSession;

// Counts come from the title and decide how much is allocated, so they are limited whether members
// are named by xuid or by index: 1024 passes, 1025 is refused.
constexpr uint32_t kMostIds = 1024;

system::XLiveWebClient& Web() { return system::XLiveWebClient::Get(); }

// The messages do not hold the handle but the address of the word that does.
system::object_ref<XSession> SessionAt(uint32_t address) {
  return ObjectOfHandle<XSession>(ReadWord(address));
}

bool IsHostedHere(const XSession& session) { return session.flags() & system::kSessionHost; }

// The signed-in user, for every entry that names that user, and at least once.
std::vector<uint64_t> CollectLocalXuids(uint32_t user_indices, uint32_t count) {
  // Entries for other users do not count: a list of 4 indices with kSignedInUser in it once gives
  // 1. Without a list, the count is taken as it is.
  const size_t named = user_indices
                           ? std::ranges::count(GuestArray<const be_u32>(user_indices, count),
                                                kSignedInUser, &be_u32::value)
                           : count;
  return std::vector(std::max<size_t>(named, 1), Profile().xuid());
}

std::optional<std::vector<uint64_t>> ResolveMemberXuids(const MembersMessage& message) {
  // Xuids in the message stand for remote players; without them the members are local. JoinSession
  // makes the same distinction.
  if (message.xuids) return ReadIds(message.xuids, message.count);
  if (message.count > kMostIds) return std::nullopt;
  return CollectLocalXuids(message.user_indices, message.count);
}

std::vector<bool> ReadPrivateSlotFlags(uint32_t address, uint32_t count) {
  const auto flags = GuestArray<const be_u32>(address, count);
  // Starts out all false, so players whose flags cannot be read count as having public slots.
  std::vector<bool> is_private(count);
  for (size_t i = 0; i < flags.size(); ++i) is_private[i] = flags[i] != 0;
  return is_private;
}

}  // namespace

std::optional<std::vector<uint64_t>> ReadIds(uint32_t address, uint32_t count) {
  const auto guest_ids = GuestArray<const system::XnKid>(address, count);
  // A list that can be read only in part is refused, not cut short. The check comes before the
  // vector is made, so a huge count allocates nothing.
  if (count > kMostIds || guest_ids.size() != count) return std::nullopt;
  std::vector<uint64_t> ids(count);
  std::ranges::transform(guest_ids, ids.begin(), &system::XnKid::value);
  return ids;
}

X_HRESULT CreateSession(const CreateMessage& message) {
  ZUB_DEBUG(Krnl, "XGISessionCreateImpl({:08X}, {:08X}, {}, {}, {:08X}, {:08X}, {:08X})",
            message.session, message.flags, message.max_public_slots, message.max_private_slots,
            message.user_index, message.session_info, message.out_nonce);
  const auto session = SessionAt(message.session);
  if (!session) return X_E_FAIL;
  auto* const info = GuestPointer<system::XSessionInfo>(message.session_info);
  // Taken before CreateHostSession, which is given info and could write another id into it. The
  // comparison below needs the id that the title brought.
  const uint64_t known_id = info ? info->id.value() : 0;
  uint64_t nonce = 0;
  const X_STATUS status = session->CreateHostSession(message.flags, message.max_public_slots,
                                                     message.max_private_slots, info, &nonce);
  // Written before the status is looked at, so the title gets a nonce of 0 from a failed call
  // unless the session has set one.
  if (auto* const out_nonce = GuestPointer<system::XnKid>(message.out_nonce)) *out_nonce = nonce;
  if (XFailed(status)) return X_E_FAIL;

  // The session's own flags decide, as they stand after its creation.
  if (IsHostedHere(*session)) {
    Web().CreateSession(*session);
  } else if (known_id == session->GetSessionId()) {
    // The session has kept the id that a search has found: the title joins another machine's.
    Web().JoinSession(known_id, {Profile().xuid()}, {false});
    ZUB_INFO(Krnl, "XGISessionCreateImpl marked local player joined web session {:016X}", known_id);
  }
  return X_S_OK;
}

X_HRESULT DeleteSession(const StateMessage& message) {
  ZUB_DEBUG(Krnl, "XGISessionDelete({:08X}, {:08X}, {:08X}{:08X})", message.session, message.flags,
            message.nonce[0], message.nonce[1]);
  const auto session = SessionAt(message.session);
  // The local session goes first. The reference held here keeps the object alive, so its flags and
  // id can still be read below.
  if (!session || XFailed(session->Delete())) return X_E_FAIL;
  if (IsHostedHere(*session)) {
    Web().EndSession(session->GetSessionId());
    // A setting may keep it listed after a match, but not without it.
    Web().DeleteCreatedSession(session->GetSessionId());
  } else {
    // A guest takes only its own user off; ending the listing is left to the host.
    Web().LeaveSession(session->GetSessionId(), {Profile().xuid()});
  }
  return X_S_OK;
}

X_HRESULT JoinSession(const MembersMessage& message) {
  ZUB_DEBUG(Krnl, "XGISessionJoin({:08X}, {}, {:08X}, {:08X}, {:08X})", message.session,
            message.count, message.xuids, message.user_indices, message.private_slots);
  const auto session = SessionAt(message.session);
  if (!session) return X_E_FAIL;
  // Has to come before the slot flags are read: it refuses counts above kMostIds, while
  // ReadPrivateSlotFlags allocates for whatever count it is given.
  const auto xuids = ResolveMemberXuids(message);
  if (!xuids) return X_E_INVALID_ARGUMENT;
  const std::vector<bool> is_private = ReadPrivateSlotFlags(message.private_slots, message.count);
  // The session gets the slot flags only for remote players, the service gets them in both cases.
  const X_STATUS status = message.xuids ? session->JoinRemote(message.count, is_private)
                                        : session->JoinLocal(message.count);
  if (XFailed(status)) return X_E_FAIL;
  Web().JoinSession(session->GetSessionId(), *xuids, is_private);
  return X_S_OK;
}

X_HRESULT LeaveSession(const MembersMessage& message) {
  ZUB_DEBUG(Krnl, "XGISessionLeave({:08X}, {}, {:08X}, {:08X}, {:08X})", message.session,
            message.count, message.xuids, message.user_indices, message.private_slots);
  const auto session = SessionAt(message.session);
  if (!session) return X_E_FAIL;
  const auto xuids = ResolveMemberXuids(message);
  if (!xuids) return X_E_INVALID_ARGUMENT;
  // The session needs only the number of players, the service their xuids. If the session refuses,
  // the service is not told.
  if (XFailed(session->Leave(message.count))) return X_E_FAIL;
  Web().LeaveSession(session->GetSessionId(), *xuids);
  return X_S_OK;
}

X_HRESULT StartSession(const StateMessage& message) {
  ZUB_DEBUG(Krnl, "XSessionStart({:08X}, {:08X}, {:08X}{:08X})", message.session, message.flags,
            message.nonce[0], message.nonce[1]);
  const auto session = SessionAt(message.session);
  if (!session || XFailed(session->Start())) return X_E_FAIL;
  // The end of the match before has taken the session off the service.
  if (IsHostedHere(*session)) Web().CreateSession(*session);
  return X_S_OK;
}

X_HRESULT EndSession(const StateMessage& message) {
  ZUB_DEBUG(Krnl, "XSessionEnd({:08X}, {:08X}, {:08X}{:08X})", message.session, message.flags,
            message.nonce[0], message.nonce[1]);
  const auto session = SessionAt(message.session);
  if (!session || XFailed(session->End())) return X_E_FAIL;
  // Unlike DeleteSession, this does not go on to DeleteCreatedSession, as the session can be
  // started again.
  if (IsHostedHere(*session)) Web().EndSession(session->GetSessionId());
  return X_S_OK;
}

X_HRESULT ModifySession(const ModifyMessage& message) {
  ZUB_DEBUG(Krnl, "XSessionModify({:08X}, {:08X}, {:08X}, {:08X})", message.session, message.flags,
            message.max_public_slots, message.max_private_slots);
  const auto session = SessionAt(message.session);
  if (!session) return X_E_FAIL;
  const X_STATUS status =
      session->Modify(message.flags, message.max_public_slots, message.max_private_slots);
  if (XFailed(status)) return X_E_FAIL;
  // Tested after Modify, so the flags that the session has now are the ones that count.
  if (IsHostedHere(*session)) Web().ModifySession(*session);
  return X_S_OK;
}

X_HRESULT GetSessionDetails(const DetailsMessage& message) {
  ZUB_DEBUG(Krnl, "XSessionGetDetails({:08X}, {}, {:08X}, {})", message.session, message.size,
            message.details, fmt::join(message.unused_0c, ", "));
  const auto session = SessionAt(message.session);
  auto* const details = GuestPointer<system::XSessionDetails>(message.details);
  // A missing session and a failed query both end in X_E_FAIL; without a session GetDetails is not
  // called.
  return session && XSucceeded(session->GetDetails(details, message.size)) ? X_S_OK : X_E_FAIL;
}

}  // namespace zub::kernel::xam::apps::xgi
