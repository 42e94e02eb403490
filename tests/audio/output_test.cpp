/*
 * Plays sound from a simulated guest client through SDL and checks what reaches the device. The
 * fixture registers a guest callback that renders a rising ramp, submits it as a frame and counts
 * it; tests wait on that count, and some then take the console down and read back what SDL's disk
 * driver wrote. Others look at pacing, handles, pausing, locks and the exports without an audio
 * system.
 */
#include <SDL3/SDL_hints.h>
#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <thread>

#include "captured_log.h"
#include "console_with_sound.h"
#include "eventually.h"
#include "sdl/sdl_audio_driver.h"
#include "set_flag.h"
#include "text_files.h"
#include "zub/core/global_mutex.h"

namespace zub::audio {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// Sample i of frame n in channel c.
float SampleOf(uint32_t frame, size_t channel, size_t i) {
  // Starts at 1, not 0, so that no sample is lost when Recording drops zeros. Channel c carries c
  // + 1 times the ramp, which lets a mix show how much of each channel went in.
  return (1 + frame * AudioFrame::kSamples + i) * (channel + 1) / 1048576.0f;
}

// A client that renders ever higher samples.
class Output : public testing::Test {
 protected:
  void Start(const char* sdl_driver) {
    setenv("SDL_AUDIO_DRIVER", sdl_driver, 1);
    setenv("SDL_AUDIO_DISK_OUTPUT_FILE", "sound", 1);
    // The guest function below captures nothing and finds the fixture only through this pointer,
    // so it has to be set before Register, after which Render may run at once.
    self = this;
    console.emplace();
    constexpr uint32_t kRender = test::GuestKernel::kCodeBase + 4;
    console->kernel.dispatcher.SetFunction(kRender, [](PPCContext& context, uint8_t*) {
      const platform::HostScope host;
      self->Render(context.r3.u32);
    });
    frame = console->kernel.New<AudioFrame>();
    driver = console->kernel.New<be_u32>();
    callback = console->kernel.New<std::array<be_u32, 2>>();
    *callback = {kRender, 77};
    ASSERT_EQ(Register(), 0u);
  }

  uint32_t Register() {
    return console->kernel.CallHere("XAudioRegisterRenderDriverClient", callback, driver);
  }

  void Render(uint32_t argument) {
    EXPECT_EQ(*console->kernel.At<be_u32>(argument), 77u);
    // The handle must have been written before the first callback, or the frame would be submitted
    // to handle 0.
    EXPECT_NE(*driver, 0u);
    for (size_t channel = 0; channel < AudioFrame::kChannels; ++channel) {
      for (size_t i = 0; i < AudioFrame::kSamples; ++i) {
        frame->samples[channel][i] = SampleOf(rendered, channel, i);
      }
    }
    console->kernel.CallHere("XAudioSubmitRenderDriverFrame", *driver, frame);
    ++rendered;
    rendered.notify_all();
  }

  void AwaitFrames(uint32_t count) {
    // wait blocks only while the value still equals now, so a frame counted between the load and
    // the wait isn't missed.
    for (uint32_t now; (now = rendered) < count;) rendered.wait(now);
  }

  // What has been played, without the silence before it and in between.
  std::vector<float> Recording() {
    // Ends the callbacks and lets the driver finish the file before it is read.
    console.reset();
    const std::string bytes = test::ReadText("sound");
    std::vector<float> samples(bytes.size() / sizeof(float));
    std::memcpy(samples.data(), bytes.data(), samples.size() * sizeof(float));
    std::erase(samples, 0.0f);
    return samples;
  }

  static inline Output* self;
  std::atomic<uint32_t> rendered = 0;
  MappedPtr<AudioFrame> frame;
  MappedPtr<be_u32> driver;
  MappedPtr<std::array<be_u32, 2>> callback;
  // Declared last, so destroyed first: callbacks may use the members above for as long as the
  // console lives.
  std::optional<test::ConsoleWithSound> console;
};

TEST_F(Output, AStereoDeviceGetsEveryFrameMixedDown) {
  setenv("SDL_AUDIO_FORMAT", "F32", 1);
  Start("disk");
  AwaitFrames(40);
  const std::vector<float> samples = Recording();
  ASSERT_GE(samples.size(), 20 * 2 * AudioFrame::kSamples);
  for (size_t i = 0; i < samples.size(); ++i) {
    // Left takes channels 0 and 4 and half of 2, 1 + 5 + 1.5 = 7.5; right takes 1 and 5 and half
    // of 2, 2 + 6 + 1.5 = 9.5. Channel 3 is left out. Since the ramp runs on across frames, a lost
    // or repeated one fails too.
    const float weight = i % 2 ? 6 + 2 + 1.5f : 5 + 1 + 1.5f;
    ASSERT_FLOAT_EQ(samples[i], SampleOf(0, 0, i / 2) * weight * 0.4f) << i;
  }
}

TEST(Frames, KeepTheirSixChannels) {
  AudioFrame frame{};
  for (size_t channel = 0; channel < 6; ++channel) frame.samples[channel][1] = channel + 1.0f;
  float out[6 * AudioFrame::kSamples];
  sdl::InterleaveFrame(frame, out);
  // Sample 1 of channel c lands at 6 + c; the zeros at 5 and 12 belong to samples 0 and 2.
  EXPECT_THAT(std::vector(out + 5, out + 13), ElementsAre(0, 1, 2, 3, 4, 5, 6, 0));
}

TEST_F(Output, MutedClientsPlayOn) {
  test::SetFlag("audio_mute", "true");
  Start("disk");
  AwaitFrames(20);
  EXPECT_THAT(Recording(), testing::IsEmpty());
}

TEST_F(Output, WithoutADeviceClientsKeepTheirPace) {
  test::CapturedLog log;
  const auto start = std::chrono::steady_clock::now();
  Start("none");
  AwaitFrames(8 + 60);
  // 60 frames in 320 ms are 5 1/3 ms each; the other 8 are allowed to come at once.
  EXPECT_GE(std::chrono::steady_clock::now() - start, 320ms);
  console->audio.Pause();
  EXPECT_EQ(Register(), 0u);
  EXPECT_THAT(log.Take(), testing::Contains(HasSubstr("SDL_INIT_AUDIO) failed")).Times(1));
  console.reset();
}

TEST_F(Output, ADeviceThatComesLaterIsHeard) {
  Start("none");
  SDL_SetHintWithPriority(SDL_HINT_AUDIO_DRIVER, "disk", SDL_HINT_OVERRIDE);
  AwaitFrames(800);
  EXPECT_THAT(Recording(), testing::SizeIs(testing::Gt(AudioFrame::kSamples)));
}

TEST_F(Output, EightClientsHaveRoom) {
  Start("dummy");
  console->audio.Pause();
  for (uint32_t index = 1; index < 8; ++index) ASSERT_EQ(Register(), 0u);
  EXPECT_EQ(*driver, 0x41550007u);
  EXPECT_EQ(Register(), X_STATUS_UNSUCCESSFUL);
  // Handle 2 is freed once; its second round and handle 8 name no client and must do nothing, so
  // that the next Register finds just slot 2.
  for (const uint32_t handle : {0x41550002, 0x41550002, 0x41550008}) {
    console->kernel.CallHere("XAudioUnregisterRenderDriverClient", handle);
    console->kernel.CallHere("XAudioSubmitRenderDriverFrame", handle, frame);
  }
  EXPECT_EQ(Register(), 0u);
  EXPECT_EQ(*driver, 0x41550002u);
  (*callback)[0] = 0;
  EXPECT_EQ(Register(), 0x80070057u);
}

// A device takes its time, and every guest thread and the GPU may want the lock.
TEST(Devices, OpenAndCloseWithoutTheGlobalLock) {
  struct Device final : AudioDriver {
    Device() { ExpectFreeLock(); }
    ~Device() override { ExpectFreeLock(); }
    void SubmitFrame(const AudioFrame&, uint32_t) override {}
    static void ExpectFreeLock() {
      std::jthread([] {
        // Another thread tries, since a try by the lock's own holder would prove nothing. The
        // temporary jthread is joined before the function returns.
        EXPECT_TRUE(test::Eventually([] { return GlobalLock(GlobalMutex(), std::try_to_lock); }));
      });
    }
  };
  struct System final : AudioSystem {
    explicit System(runtime::FunctionDispatcher* dispatcher) : AudioSystem(dispatcher) {}
    X_STATUS CreateDriver(thread::Semaphore*, std::unique_ptr<AudioDriver>* out_driver) override {
      *out_driver = std::make_unique<Device>();
      return X_STATUS_SUCCESS;
    }
  };
  test::BareRuntime runtime;
  test::GuestKernel kernel(&runtime);
  System system(&kernel.dispatcher);
  runtime.audio = &system;
  const auto words = kernel.New<std::array<be_u32, 2>>();
  *words = {1, 1};
  EXPECT_EQ(kernel.CallHere("XAudioRegisterRenderDriverClient", words, words), 0u);
  kernel.CallHere("XAudioUnregisterRenderDriverClient", (*words)[0]);
}

TEST_F(Output, ClientsArePausedSavedAndRestored) {
  Start("dummy");
  console->audio.Pause();
  // Read after Pause, which must not return while a callback is still running, or the count would
  // move on.
  const uint32_t before = rendered;
  uint8_t bytes[24];
  stream::ByteStream saved(bytes, sizeof(bytes));
  ASSERT_TRUE(console->audio.Save(&saved));
  const auto restore = [&] {
    stream::ByteStream stream(bytes, sizeof(bytes));
    return console->audio.Restore(&stream);
  };
  EXPECT_TRUE(restore());
  bytes[8] = 8;
  EXPECT_FALSE(restore());
  std::this_thread::sleep_for(30ms);
  EXPECT_EQ(rendered, before);
  console->audio.Resume();
  AwaitFrames(before + 12);
}

TEST(NoAudioSystem, ExportsAnswerAllTheSame) {
  test::GuestKernel kernel;
  const auto words = kernel.New<std::array<be_u32, 2>>();
  *words = {1, 1};
  EXPECT_EQ(kernel.CallHere("XAudioRegisterRenderDriverClient", words, words), 0xC0000001u);
  EXPECT_EQ(kernel.CallHere("XMACreateContext", words), 0xC0000017u);
  EXPECT_EQ(kernel.CallHere("XMAEnableContext", words), 0u);
  EXPECT_EQ(kernel.CallHere("XAudioGetVoiceCategoryVolume", 0, words), 0u);
  // The bits of 1.0f.
  EXPECT_EQ((*words)[0], 0x3F800000u);
}

}  // namespace
}  // namespace zub::audio
