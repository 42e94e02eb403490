// The messages that drive a session. Each begins with the address of the session's guest object,
// which holds its handle.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "zub/core/endian.h"
#include "zub/core/status.h"

namespace zub::kernel::xam::apps::xgi {

struct CreateMessage {
  be_u32 session;
  be_u32 flags;
  be_u32 max_public_slots;
  be_u32 max_private_slots;
  be_u32 user_index;
  be_u32 session_info;
  be_u32 out_nonce;
};

struct StateMessage {
  be_u32 session;
  be_u32 flags;
  be_u32 nonce[2];
};

// Members of other machines come with XUIDs, those of this one with user indices.
struct MembersMessage {
  be_u32 session;
  be_u32 count;
  be_u32 xuids;
  be_u32 user_indices;
  be_u32 private_slots;
};

struct ModifyMessage {
  be_u32 session;
  be_u32 flags;
  be_u32 max_public_slots;
  be_u32 max_private_slots;
};

struct DetailsMessage {
  be_u32 session;
  be_u32 size;
  be_u32 details;
  be_u32 unused_0c[3];
};

X_HRESULT CreateSession(const CreateMessage& message);
X_HRESULT DeleteSession(const StateMessage& message);
X_HRESULT JoinSession(const MembersMessage& message);
X_HRESULT LeaveSession(const MembersMessage& message);
X_HRESULT StartSession(const StateMessage& message);
X_HRESULT EndSession(const StateMessage& message);
X_HRESULT ModifySession(const ModifyMessage& message);
X_HRESULT GetSessionDetails(const DetailsMessage& message);

// Of members or of sessions. Nothing for more than any title has, and outside of guest memory.
std::optional<std::vector<uint64_t>> ReadIds(uint32_t address, uint32_t count);

}  // namespace zub::kernel::xam::apps::xgi
