// Stands around a test's kernel with the systems that the test gives it.
#pragma once

#include "zub/system/runtime_interface.h"

namespace zub::test {

struct BareRuntime : system::IRuntime {
  system::IInputSystem* input_system() const override { return input; }
  system::IAudioSystem* audio_system() const override { return audio; }
  system::IGraphicsSystem* graphics_system() const override { return nullptr; }
  system::HostInterface& host() override { return host_interface; }
  const std::filesystem::path& content_root() const override { return folder; }
  const std::filesystem::path& cache_root() const override { return folder; }

  system::IInputSystem* input = nullptr;
  system::IAudioSystem* audio = nullptr;
  system::HostInterface host_interface;
  std::filesystem::path folder;
};

}  // namespace zub::test
