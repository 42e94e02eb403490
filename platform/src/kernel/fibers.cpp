// Fibers and thread-local slots.

#include <pthread.h>
#include <ucontext.h>

#include <cstddef>
#include <memory>

#include "platform/error.h"
#include "platform/threads.h"

namespace {

struct Fiber {
  ucontext_t context;
  std::unique_ptr<std::byte[]> stack;  // none for a thread's own
  LPFIBER_START_ROUTINE routine;
  LPVOID parameter;
};

// Null while the thread is not a fiber.
thread_local constinit Fiber* current_fiber = nullptr;

// The thread ends with the routine, whichever fiber runs it.
void RunFiber() {
  current_fiber->routine(current_fiber->parameter);
  pthread_exit(nullptr);
}

}  // namespace

LPVOID ConvertThreadToFiber(LPVOID parameter) {
  if (current_fiber) {
    SetLastError(ERROR_ALREADY_FIBER);
    return nullptr;
  }
  // Its context stays empty until the first switch away saves the thread's state there.
  current_fiber = new Fiber{.parameter = parameter};
  return current_fiber;
}

BOOL ConvertFiberToThread() {
  if (!current_fiber) {
    SetLastError(ERROR_ALREADY_THREAD);
    return FALSE;
  }
  delete current_fiber;
  current_fiber = nullptr;
  return TRUE;
}

LPVOID CreateFiber(SIZE_T stack_size, LPFIBER_START_ROUTINE routine, LPVOID parameter) {
  constexpr SIZE_T kDefaultStackSize = 1 << 20;
  if (stack_size == 0) stack_size = kDefaultStackSize;
  auto* const fiber = new Fiber{.stack = std::make_unique_for_overwrite<std::byte[]>(stack_size),
                                .routine = routine,
                                .parameter = parameter};
  // makecontext only changes a context that getcontext has filled in.
  getcontext(&fiber->context);
  fiber->context.uc_stack = {fiber->stack.get(), 0, stack_size};
  // No successor is needed, since RunFiber ends the thread instead of returning.
  fiber->context.uc_link = nullptr;
  makecontext(&fiber->context, RunFiber, 0);
  return fiber;
}

void SwitchToFiber(LPVOID fiber) {
  // The thread must be a fiber already, as its state is saved into the fiber it leaves.
  // current_fiber has to change before the swap: a new fiber reads it in RunFiber, and whatever
  // follows the swap runs only once something switches back.
  Fiber* const left = current_fiber;
  current_fiber = static_cast<Fiber*>(fiber);
  swapcontext(&left->context, &current_fiber->context);
}

// The stack goes with the fiber, so it must not be the one in use.
void DeleteFiber(LPVOID fiber) { delete static_cast<Fiber*>(fiber); }

// A new key of the host reads null on every thread, as a new slot has to.
static_assert(sizeof(pthread_key_t) == sizeof(DWORD));

// The host's key serves as the index, unchanged, so the other three calls pass it straight on.
DWORD TlsAlloc() {
  pthread_key_t key;
  if (pthread_key_create(&key, nullptr) == 0) return key;
  SetLastError(ERROR_NOT_ENOUGH_MEMORY);
  return TLS_OUT_OF_INDEXES;
}

BOOL TlsFree(DWORD index) {
  if (pthread_key_delete(index) == 0) return TRUE;
  SetLastError(ERROR_INVALID_PARAMETER);
  return FALSE;
}

LPVOID TlsGetValue(DWORD index) { return pthread_getspecific(index); }

BOOL TlsSetValue(DWORD index, LPVOID value) {
  if (pthread_setspecific(index, value) == 0) return TRUE;
  SetLastError(ERROR_INVALID_PARAMETER);
  return FALSE;
}
