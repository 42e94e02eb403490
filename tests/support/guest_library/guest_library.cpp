// The host functions of a guest library, as the recompiler would deliver them: a library of their
// own that is loaded with the guest's.

#include "zub/guest/function_dispatcher.h"

extern "C" [[gnu::visibility("default")]] void ZubModule_Register(
    zub::runtime::IModuleRegistrar* registrar) {
  registrar->SetFunction(0x88010000, [](PPCContext& ctx, uint8_t*) { ctx.r3.u64 += 7; });
}
