#include "zub/guest/guest_thread_state.h"

#include <xmmintrin.h>

#include "zub/core/threading.h"

namespace zub::system {
namespace {

constexpr uint32_t kNoThreadId = 0xFFFFFFFF;
constexpr uint32_t kHostThreadIdBit = 0x80000000;
constexpr uint32_t kAllExceptionsMasked = 0x1F80;

thread_local constinit GuestThreadState* current_state = nullptr;

}  // namespace

GuestThreadState::GuestThreadState(uint32_t thread_id, uint32_t stack_base, uint32_t kpcr_address,
                                   memory::Memory* memory)
    : memory_(memory), kpcr_address_(kpcr_address), thread_id_(thread_id), context_{} {
  if (thread_id == kNoThreadId) thread_id_ = thread::CurrentHostThreadId() | kHostThreadIdBit;
  context_.r1.u64 = stack_base;
  context_.r13.u64 = kpcr_address;
}

GuestThreadState::~GuestThreadState() {
  if (current_state == this) current_state = nullptr;
}

GuestThreadState* GuestThreadState::Current() { return current_state; }

void GuestThreadState::BindToCurrentThread(GuestThreadState* state) { current_state = state; }

uint32_t GuestThreadState::CurrentThreadId() {
  return current_state ? current_state->thread_id() : kNoThreadId;
}

void GuestThreadState::InitializeFloatingPoint() {
  context_.mxcsr = _mm_getcsr() | kAllExceptionsMasked;
  _mm_setcsr(context_.mxcsr);
}

}  // namespace zub::system
