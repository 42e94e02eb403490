// Gives every export of the console's libraries a handler of its own and a place in the registry.
//
// The lists say how each export is answered:
//   EXPORT(name)              by an implementation, wherever ZUB_EXPORT(name) stands
//   ZERO(name), ONE(name)     with that result
//   RESULT(name, value)       with that result
//   NOTHING(name)             not at all: the guest's registers stay as they are
//   STUB(name)                with a warning that names it, r3 stays as it is
//   STUB_RESULT(name, value)  with a warning and that result

#include "zub/core/log.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/export_registry.h"

namespace zub::kernel {
namespace {

spdlog::logger* WarningLogger() {
  spdlog::logger* logger = GetCategoryLogger(KrnlLogCategory());
  return logger && logger->should_log(spdlog::level::warn) ? logger : nullptr;
}

void ReportStub(const char* handler, const char* file, int line) {
  platform::HostScope host;
  if (spdlog::logger* logger = WarningLogger()) {
    LogMessage(*logger, {file, line, handler}, spdlog::level::warn, "{} STUB", handler);
  }
}

void ReportStubResult(const char* handler, const char* file, int line, uint32_t result) {
  platform::HostScope host;
  if (spdlog::logger* logger = WarningLogger()) {
    LogMessage(*logger, {file, line, handler}, spdlog::level::warn, "{} STUB - returning {:#x}",
               handler, result);
  }
}

struct Registration {
  Registration(const char* name, RecompiledFunction handler) {
    GetExportRegistry().Append({name, handler});
  }
};

}  // namespace

#define HANDLER(name, ...)                                            \
  extern "C" void __imp__##name(PPCContext& context, uint8_t* base) { \
    (void)context, (void)base;                                        \
    __VA_ARGS__;                                                      \
  }                                                                   \
  static const Registration name##_registration("__imp__" #name, __imp__##name);

#define ZERO(name) HANDLER(name, SuccessResultShim(context, base))
#define ONE(name) HANDLER(name, OneResultShim(context, base))
#define NOTHING(name) HANDLER(name, NoResultShim(context, base))
#define RESULT(name, value) HANDLER(name, ConstantResultShim<value>(context, base))
#define STUB(name) HANDLER(name, ReportStub("__imp__" #name, __FILE__, __LINE__))
#define STUB_RESULT(name, value)                                              \
  HANDLER(name, ReportStubResult("__imp__" #name, __FILE__, __LINE__, value); \
          ConstantResultShim<value>(context, base))

// Weak, because a program without a window lacks the dialogs: they have no handler there.
#define EXPORT(name)                                                  \
  extern "C" [[gnu::weak]] void __imp__##name(PPCContext&, uint8_t*); \
  static const Registration name##_registration("__imp__" #name, __imp__##name);

#include "exports/xam.inc"
#include "exports/xbdm.inc"
#include "exports/xboxkrnl.inc"

}  // namespace zub::kernel
