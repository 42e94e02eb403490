// A multiplayer session as the title sees it. It only counts slots and members: telling other
// machines is the web-service client's work. Nothing here takes a lock.
#pragma once

#include <cstdint>
#include <vector>

#include "zub/net/addresses.h"
#include "zub/system/object.h"

namespace zub::system {

enum XSessionFlags : uint32_t {
  kSessionHost = 0x01,
  kSessionUsesPresence = 0x02,
  kSessionUsesMatchmaking = 0x08,
  kSessionUsesPeerNetwork = 0x20,
};

enum class XSessionState : uint32_t {
  kLobby = 0,
  kInGame = 2,
  kReporting = 3,
  kDeleted = 4,
};

struct XSessionDetails {
  uint8_t reserved_00[12];
  be_u32 flags;
  be_u32 max_public_slots;
  be_u32 max_private_slots;
  be_u32 available_public_slots;
  be_u32 available_private_slots;
  be_u32 member_count;
  be_u32 returned_member_count;
  endian_store<XSessionState> state;
  be_u32 reserved_2c;
  be_u64 nonce;
  XSessionInfo session_info;
  XnKid session_id;
  be_u32 reserved_7c;
};
static_assert(sizeof(XSessionDetails) == 128);

class XSession : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kSession;

  explicit XSession(KernelState* kernel_state);

  // Makes the guest's object: one word that holds the handle.
  X_STATUS Initialize();

  // Keeps the session that `info` names when the flags say that another machine hosts it. Otherwise
  // makes a new one and describes it there. Both pointers may be null.
  X_STATUS CreateHostSession(uint32_t flags, uint32_t max_public_slots, uint32_t max_private_slots,
                             XSessionInfo* info, uint64_t* out_nonce);
  X_STATUS Modify(uint32_t flags, uint32_t max_public_slots, uint32_t max_private_slots);

  X_STATUS JoinLocal(uint32_t count);
  // Members beyond the end of `wants_private_slot` want a public one.
  X_STATUS JoinRemote(uint32_t count, const std::vector<bool>& wants_private_slot);
  X_STATUS Leave(uint32_t count);

  X_STATUS Start() { return Enter(XSessionState::kInGame); }
  X_STATUS End() { return Enter(XSessionState::kReporting); }
  X_STATUS Delete() { return Enter(XSessionState::kDeleted); }

  X_STATUS GetDetails(XSessionDetails* buffer, uint32_t size) const;
  uint64_t GetSessionId() const { return session_info_.id.value(); }

  uint32_t flags() const { return flags_; }
  uint32_t max_public_slots() const { return max_public_slots_; }
  uint32_t max_private_slots() const { return max_private_slots_; }
  const XSessionInfo& session_info() const { return session_info_; }

 protected:
  ~XSession() override;

 private:
  X_STATUS Enter(XSessionState state);

  uint32_t flags_ = 0;
  uint32_t max_public_slots_ = 0;
  uint32_t max_private_slots_ = 0;
  uint32_t available_public_slots_ = 0;
  uint32_t available_private_slots_ = 0;
  uint32_t member_count_ = 0;
  XSessionState state_ = XSessionState::kLobby;
  uint64_t nonce_ = 0;
  XSessionInfo session_info_{};
};

}  // namespace zub::system
