// The game can record draws into command buffers and play them back, and those never come to the
// renderer. The presets tell the game not to; the counts here show whether it still does.

#include <atomic>

#include "d3d9/hooks/forwarding.h"
#include "d3d9/renderer/recording/constant_binding_store.h"
#include "game_layout.h"
#include "override_support.h"
#include "zub/core/log.h"

using namespace qx4;
using namespace qx4::d3d9;
using zub::guest::CallGuest;

namespace {

constexpr uint64_t kCallsPerTrafficReport = 100;
constexpr uint64_t kPlaybacksPerReport = 2000;

thread_local uint32_t playback_depth = 0;

std::atomic<uint64_t> runs, async_runs, started_playbacks, all_calls;
std::atomic<uint64_t> finished_playbacks, draws_inside, draws_outside;

void LogCmdBufTraffic(std::atomic<uint64_t>& calls) {
  ++calls;
  if (++all_calls % kCallsPerTrafficReport != 0) return;
  ZUB_WARN(Gpu, "qx4_d3d9: CMDBUF traffic run={} async={} r_run={}", runs.load(), async_runs.load(),
           started_playbacks.load());
}

// The functions that run a command buffer may be given a device, whose constants they then send.
void CaptureIfDevice(uint32_t argument) {
  if (ConstantBindingStore::IsKnownDevice(argument)) CaptureDirtyMasks(argument);
}

void DisableCmdBufWorker(uint8_t* base) {
  const auto dvar = game::At<game::Dvar>(base, *game::At<be_u32>(base, game::kCmdBufWorkerDvar));
  if (!dvar || !dvar->enabled) return;
  dvar->enabled = false;
  ZUB_INFO(Gpu, "qx4_d3d9: r_cmdbuf_worker disabled; recording draw lists on the render thread");
}

}  // namespace

void qx4::d3d9::CountGuestDraw() { ++(playback_depth ? draws_inside : draws_outside); }

QX4_HOOK(DisableCmdBufWorkerDvar, zub_824DA538) {
  if (IsForwarding()) DisableCmdBufWorker(base);
  CallGuest(body, ctx, base);
}

QX4_HOOK(CmdBufRunHook_820DC360, zub_820DC360) {
  LogCmdBufTraffic(runs);
  CaptureIfDevice(ctx.r3.u32);
  CallGuest(body, ctx, base);
}

QX4_HOOK(CmdBufAsyncRunHook_820DCF10, zub_820DCF10) {
  LogCmdBufTraffic(async_runs);
  CaptureIfDevice(ctx.r3.u32);
  CallGuest(body, ctx, base);
}

QX4_HOOK(PlaybackHook,
         zub_R_RunCommandBuffer_YAXPBUGfxBackEndData_IPAUGfxDrawListIter_PBUGfxViewport_PBD_Z) {
  LogCmdBufTraffic(started_playbacks);
  ++playback_depth;
  CallGuest(body, ctx, base);
  --playback_depth;
  const uint64_t playbacks = ++finished_playbacks;
  if (playbacks % kPlaybacksPerReport != 0) return;
  ZUB_WARN(Gpu,
           "qx4_d3d9: CBDRAWS {} playbacks | our draws INSIDE={} OUTSIDE={} -- zero inside means "
           "command-buffer geometry never reaches our renderer at all",
           playbacks, draws_inside.load(), draws_outside.load());
}
