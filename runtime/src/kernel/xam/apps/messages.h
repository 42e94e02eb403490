// What the apps do with the buffers of their messages.
#pragma once

#include <fmt/format.h>

#include <cstdint>

#include "guest_memory.h"
#include "zub/core/endian.h"
#include "zub/core/log.h"
#include "zub/core/status.h"

// Every field of a message is logged.
template <class T>
struct fmt::formatter<zub::endian_store<T>> : formatter<T> {
  auto format(const zub::endian_store<T>& field, format_context& context) const {
    return formatter<T>::format(field.value(), context);
  }
};

namespace zub::kernel::xam::apps {

// A handler's parameter is the message's record. A buffer that does not hold one is refused.
template <class Message>
X_HRESULT Handle(uint32_t buffer, X_HRESULT (*handler)(Message&)) {
  Message* const message = GuestPointer<Message>(buffer);
  return message ? handler(*message) : X_E_INVALID_ARGUMENT;
}
template <class Message, class Owner>
X_HRESULT Handle(uint32_t buffer, Owner& owner, X_HRESULT (Owner::*handler)(Message&)) {
  Message* const message = GuestPointer<Message>(buffer);
  return message ? (owner.*handler)(*message) : X_E_INVALID_ARGUMENT;
}

// Where the title wants no answer it gives address 0.
inline void WriteWord(uint32_t address, uint32_t value) {
  if (be_u32* const word = GuestPointer<be_u32>(address)) *word = value;
}
// 0 where there is none.
inline uint32_t ReadWord(uint32_t address) {
  const be_u32* const word = GuestPointer<const be_u32>(address);
  return word ? word->value() : 0;
}

inline X_HRESULT RefuseUnknownMessage(const char* app_name, uint32_t app_id, uint32_t message,
                                      uint32_t buffer, uint32_t length) {
  ZUB_ERROR(Krnl, "Unimplemented {} message app={:08X}, msg={:08X}, arg1={:08X}, arg2={:08X}",
            app_name, app_id, message, buffer, length);
  return X_E_FAIL;
}

}  // namespace zub::kernel::xam::apps
