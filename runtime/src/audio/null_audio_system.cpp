// No sound.

#include "zub/audio/audio_system.h"

namespace zub::audio {
namespace {

// Setup reports success without doing anything, so the caller carries on as usual.
class NullAudioSystem final : public system::IAudioSystem {
 public:
  X_STATUS Setup(system::KernelState*) override { return X_STATUS_SUCCESS; }
  void Shutdown() override {}
};

}  // namespace

// The dispatcher goes unused: no guest callback runs.
std::unique_ptr<system::IAudioSystem> MakeAudioSystem(runtime::FunctionDispatcher*) {
  return std::make_unique<NullAudioSystem>();
}

}  // namespace zub::audio
