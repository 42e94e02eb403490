/*
 * Turns the processor's faults into exceptions for registered handlers. OnSignal takes the signal;
 * HandleFault builds a record and a context from the saved registers and asks the handlers in list
 * order. The first that wants to continue has its context written back, and the thread resumes
 * with it. What no handler takes, and signals that were sent, go to the action installed before.
 * Adding and removing handlers takes a mutex, walking the list does not.
 */
#include "platform/exceptions.h"

#include <signal.h>
#include <ucontext.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <deque>
#include <mutex>

#include "platform/guest_code.h"

namespace platform {
namespace {

// Faulting threads walk the list without a lock, so a handler that is removed keeps its place in
// `handlers` and its link.
struct Handler {
  PVECTORED_EXCEPTION_HANDLER function;
  std::atomic<Handler*> next;
};

std::mutex handlers_mutex;
// A deque, because adding at its end leaves the other handlers where they are: the links and the
// handles point at them.
std::deque<Handler> handlers;
std::atomic<Handler*> first_handler{nullptr};

struct sigaction previous_actions[NSIG];

constexpr struct {
  UINT64 CONTEXT::*field;
  int host;
} kRegisters[] = {
    {&CONTEXT::Rax, REG_RAX}, {&CONTEXT::Rcx, REG_RCX}, {&CONTEXT::Rdx, REG_RDX},
    {&CONTEXT::Rbx, REG_RBX}, {&CONTEXT::Rsp, REG_RSP}, {&CONTEXT::Rbp, REG_RBP},
    {&CONTEXT::Rsi, REG_RSI}, {&CONTEXT::Rdi, REG_RDI}, {&CONTEXT::R8, REG_R8},
    {&CONTEXT::R9, REG_R9},   {&CONTEXT::R10, REG_R10}, {&CONTEXT::R11, REG_R11},
    {&CONTEXT::R12, REG_R12}, {&CONTEXT::R13, REG_R13}, {&CONTEXT::R14, REG_R14},
    {&CONTEXT::R15, REG_R15}, {&CONTEXT::Rip, REG_RIP},
};

EXCEPTION_RECORD RecordOf(int signal, const siginfo_t& info, const mcontext_t& machine) {
  constexpr greg_t kGeneralProtection = 13;
  constexpr greg_t kWriteFault = 1 << 1;
  constexpr greg_t kFetchFault = 1 << 4;

  void* const instruction = reinterpret_cast<void*>(machine.gregs[REG_RIP]);
  if (signal == SIGILL) return {EXCEPTION_ILLEGAL_INSTRUCTION, instruction, {}};

  const DWORD code = signal == SIGBUS ? EXCEPTION_IN_PAGE_ERROR : EXCEPTION_ACCESS_VIOLATION;
  // The processor does not tell which address it was when it is none that a page could have.
  if (machine.gregs[REG_TRAPNO] == kGeneralProtection) {
    // Reported as a read, with all address bits set.
    return {code, instruction, {0, ~ULONG_PTR{0}}};
  }
  const greg_t error = machine.gregs[REG_ERR];
  // A fetch is tested first. Error bits 0x14 give 8 for a fetch, 0x6 give 1 for a write and 0x4
  // give 0 for a read.
  const ULONG_PTR access = error & kFetchFault ? 8 : error & kWriteFault ? 1 : 0;
  return {code, instruction, {access, reinterpret_cast<ULONG_PTR>(info.si_addr)}};
}

CONTEXT ContextOf(const mcontext_t& machine) {
  CONTEXT context;
  for (const auto& [field, host] : kRegisters) context.*field = machine.gregs[host];
  context.EFlags = static_cast<DWORD>(machine.gregs[REG_EFL]);
  std::memcpy(&context.FltSave, machine.fpregs->_xmm, sizeof(context.FltSave));
  return context;
}

void LoadContext(const CONTEXT& context, mcontext_t& machine) {
  for (const auto& [field, host] : kRegisters) machine.gregs[host] = context.*field;
  machine.gregs[REG_EFL] = context.EFlags;
  std::memcpy(machine.fpregs->_xmm, &context.FltSave, sizeof(context.FltSave));
}

bool HandleFault(int signal, const siginfo_t& info, mcontext_t& machine) {
  HostScope host;
  EXCEPTION_RECORD record = RecordOf(signal, info, machine);
  CONTEXT context = ContextOf(machine);
  EXCEPTION_POINTERS exception{&record, &context};
  for (const Handler* handler = first_handler.load(std::memory_order_acquire); handler;
       handler = handler->next.load(std::memory_order_acquire)) {
    // A handler that declines may still have changed the context, which the next one then sees.
    if (handler->function(&exception) != EXCEPTION_CONTINUE_EXECUTION) continue;
    LoadContext(context, machine);
    return true;
  }
  return false;
}

// Hands the signal to whoever had it before us.
void PassOn(int signal, siginfo_t* info, void* context) {
  const struct sigaction& previous = previous_actions[signal];
  if (previous.sa_flags & SA_SIGINFO) return previous.sa_sigaction(signal, info, context);
  if (previous.sa_handler != SIG_DFL && previous.sa_handler != SIG_IGN) {
    return previous.sa_handler(signal);
  }
  // The process ends: by the fault itself, which comes again, or by the signal that was sent.
  ::signal(signal, SIG_DFL);
  if (info->si_code <= 0) raise(signal);
}

void OnSignal(int signal, siginfo_t* info, void* context) {
  // The interrupted code may be about to read errno.
  const int saved_errno = errno;
  const bool is_fault = info->si_code > 0;
  if (!is_fault || !HandleFault(signal, *info, static_cast<ucontext_t*>(context)->uc_mcontext)) {
    PassOn(signal, info, context);
  }
  errno = saved_errno;
}

// Faults may nest, since handlers touch guest memory, and a stop request may interrupt them: no
// signal is blocked meanwhile.
void CatchFaults() {
  struct sigaction action = {};
  action.sa_sigaction = OnSignal;
  // A thread with an alternate stack runs the handler there, which a fault from a full stack
  // needs.
  action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_NODEFER;
  for (int signal : {SIGSEGV, SIGBUS, SIGILL}) {
    sigaction(signal, &action, &previous_actions[signal]);
  }
}

}  // namespace
}  // namespace platform

using namespace platform;

LPVOID AddVectoredExceptionHandler(ULONG first, PVECTORED_EXCEPTION_HANDLER function) {
  std::lock_guard lock(handlers_mutex);
  // Only the first addition finds the deque empty, as removal takes nothing out of it. Installing
  // twice would store OnSignal as its own predecessor, and PassOn would then call it without end.
  if (handlers.empty()) CatchFaults();
  std::atomic<Handler*>* link = &first_handler;
  while (!first && *link) link = &link->load()->next;
  // The handler has its function and its link before the list points to it, as a faulting thread
  // may walk by at that moment.
  Handler& handler = handlers.emplace_back(function, link->load());
  *link = &handler;
  return &handler;
}

// The handle is compared and never followed, so one that was removed before just gives 0.
ULONG RemoveVectoredExceptionHandler(LPVOID handle) {
  std::lock_guard lock(handlers_mutex);
  for (std::atomic<Handler*>* link = &first_handler; *link; link = &link->load()->next) {
    if (*link != handle) continue;
    *link = link->load()->next.load();
    return 1;
  }
  return 0;
}
