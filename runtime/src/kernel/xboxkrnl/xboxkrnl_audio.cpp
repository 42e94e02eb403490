// The guest's audio clients: the functions that render its mixed sound.

#include "xboxkrnl/audio_system.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/core/threading.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {
namespace {

constexpr uint32_t kInvalidArgument = 0x80070057;

// A driver's handle has the index of its client in the low half.
constexpr uint32_t kDriverTag = 0x41550000;
// Masks the tag off: 0x41550003 gives client 3.
constexpr uint32_t ClientOf(uint32_t driver) { return driver & 0xFFFF; }

struct RenderCallback {
  be_u32 function;
  be_u32 argument;
};

}  // namespace

X_STATUS XAudioGetSpeakerConfig_entry(MappedPtr<be_u32> config) {
  if (config) *config = 0x00010001;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XAudioGetSpeakerConfig);

X_STATUS XAudioGetVoiceCategoryVolumeChangeMask_entry(uint32_t, MappedPtr<be_u32> mask) {
  thread::SleepMicros(1);
  // No category ever reports a change, which fits the constant volume of 1.0 answered below.
  if (mask) *mask = 0;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XAudioGetVoiceCategoryVolumeChangeMask);

X_STATUS XAudioGetVoiceCategoryVolume_entry(uint32_t, MappedPtr<be_f32> volume) {
  if (volume) *volume = 1.0f;
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XAudioGetVoiceCategoryVolume);

X_STATUS XAudioRegisterRenderDriverClient_entry(MappedPtr<RenderCallback> callback,
                                                MappedPtr<be_u32> driver) {
  ZUB_DEBUG(Krnl, "XAudioRegisterRenderDriverClient called! callback_ptr={:08X} driver_ptr={:08X}",
            callback.guest_address(), driver.guest_address());
  // A callback record whose function is 0 is refused like a missing one, before the audio system
  // is asked for.
  if (!callback || !callback->function || !driver) return kInvalidArgument;
  system::IAudioSystem* const audio = AudioSystem();
  if (!audio) return X_STATUS_UNSUCCESSFUL;
  // The index is known only inside RegisterClient, which hands it to the lambda to be tagged and
  // stored. The lambda holds driver by reference, so it must run before this call returns, and the
  // index must fit in 16 bits or it would run into the tag.
  return audio->RegisterClient(callback->function, callback->argument,
                               [&](uint32_t index) { *driver = kDriverTag | index; });
}
ZUB_EXPORT(XAudioRegisterRenderDriverClient);

X_STATUS XAudioUnregisterRenderDriverClient_entry(uint32_t driver) {
  // Without an audio system there is nothing to unregister, and the guest still gets success.
  if (system::IAudioSystem* const audio = AudioSystem()) audio->UnregisterClient(ClientOf(driver));
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XAudioUnregisterRenderDriverClient);

X_STATUS XAudioSubmitRenderDriverFrame_entry(uint32_t driver, uint32_t samples) {
  // The counter is static, so one limit covers the calls of every driver together.
  if (static LogCounter<10> calls; calls.Next()) {
    ZUB_DEBUG(Krnl, "XAudioSubmitRenderDriverFrame: driver={:08X} samples={:08X}", driver, samples);
  }
  if (system::IAudioSystem* const audio = AudioSystem()) {
    audio->SubmitFrame(ClientOf(driver), samples);
  }
  return X_STATUS_SUCCESS;
}
ZUB_EXPORT(XAudioSubmitRenderDriverFrame);

}  // namespace zub::kernel::xboxkrnl
