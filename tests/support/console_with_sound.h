// The audio system behind its exports, and a guest's use of an XMA context.
#pragma once

#include <cstring>
#include <span>
#include <vector>

#include "bare_runtime.h"
#include "guest_kernel.h"
#include "zub/audio/sdl/sdl_audio_system.h"
#include "zub/audio/xma_hardware.h"

namespace zub::test {

// Sets up the audio system on a bare kernel and drives one XMA context through the exports that a
// guest would call. Packets are copied into guest physical memory and given to an input buffer;
// each kick of the context then writes blocks to a ring, from which the samples are copied out.
// The voice keeps a reference to its console, so the console must outlive it. Give input first,
// then decode.
struct ConsoleWithSound {
  ConsoleWithSound() {
    runtime.audio = &audio;
    Require(XSucceeded(audio.Setup(kernel.kernel_state.get())), "audio system");
  }

  // Copies the bytes into physical memory, and returns their address.
  uint32_t Place(std::span<const uint8_t> bytes) {
    const uint32_t address =
        kernel.memory.AllocKernelMemory(bytes.size(), 2048, memory::kKernelMemoryPhysical);
    std::memcpy(kernel.memory.TranslateVirtual(address), bytes.data(), bytes.size());
    return address;
  }

  // The order matters: the kernel takes the runtime's address and the audio system takes the
  // kernel's dispatcher, so each must be built after the one it uses.
  BareRuntime runtime;
  GuestKernel kernel{&runtime};
  audio::sdl::SDLAudioSystem audio{&kernel.dispatcher};
};

class XmaVoice {
 public:
  struct Setup {
    int sample_rate = 48000;
    int channels = 1;
    uint32_t ring_blocks = 16;
    uint32_t blocks_at_a_time = 1;
  };

  XmaVoice(ConsoleWithSound& console, const Setup& setup)
      : console_(console),
        ring_blocks_(setup.ring_blocks),
        ring_(console.Place(std::vector<uint8_t>(ring_blocks_ * audio::kXmaBlockBytes))) {
    // These 56 bytes serve twice. The first word receives the context's address, which must be
    // read before the same words are filled with the settings.
    const auto words = console.kernel.New<be_u32>(56);
    Require(!console.kernel.CallHere("XMACreateContext", words), "context");
    record = console.kernel.At<audio::XmaContextRecord>(*words);
    be_u32* const init = words.get();
    init[0] = 0;
    init[5] = ring_;
    init[6] = ring_blocks_;
    init[8] = setup.blocks_at_a_time;
    init[9] = setup.channels == 2;
    // Counts the limits that the rate exceeds: 24000 gives 0, 32000 gives 1, 44100 gives 2 and
    // 48000 gives 3.
    init[10] =
        (setup.sample_rate > 24000) + (setup.sample_rate > 32000) + (setup.sample_rate > 44100);
    Require(!Call("XMAInitializeContext", words), "initialisation");
  }

  template <class... Arguments>
  uint32_t Call(std::string_view name, Arguments... arguments) {
    return console_.kernel.CallHere(name, record, arguments...);
  }

  void Give(int buffer, std::span<const uint8_t> packets) {
    const std::string name = "XMASetInputBuffer" + std::to_string(buffer);
    // The length is passed in whole packets of 2048 bytes: 4096 bytes are 2 packets.
    Call(name, console_.Place(packets), static_cast<uint32_t>(packets.size() / 2048));
    Call(name + "Valid");
  }

  // Kicks the context and takes what it has written. A ring that is full to the brim looks like an
  // empty one, so one block always stays unread.
  bool DecodeSome(std::vector<int16_t>& samples) {
    // The offset is one block behind the true position: 0 in a ring of 16 becomes 15. Adding the
    // ring's size first keeps the unsigned value from wrapping below zero.
    Call("XMASetOutputBufferReadOffset", (read_block_ + ring_blocks_ - 1) % ring_blocks_);
    Call("XMASetOutputBufferValid");
    Call("XMAEnableContext");
    const uint32_t end = Call("XMAGetOutputBufferWriteOffset");
    const bool has_written = read_block_ != end;
    for (; read_block_ != end; read_block_ = (read_block_ + 1) % ring_blocks_) {
      const be_s16* const block =
          console_.kernel.At<be_s16>(ring_ + read_block_ * audio::kXmaBlockBytes).get();
      // The copy also turns each big-endian sample into the host's byte order.
      samples.insert(samples.end(), block, block + audio::kXmaBlockBytes / sizeof(be_s16));
    }
    return has_written;
  }

  std::vector<int16_t> DecodeAll() {
    std::vector<int16_t> samples;
    // Ends at the first kick that writes nothing.
    while (DecodeSome(samples)) {
    }
    return samples;
  }

  MappedPtr<audio::XmaContextRecord> record;

 private:
  ConsoleWithSound& console_;
  const uint32_t ring_blocks_;
  const uint32_t ring_;
  uint32_t read_block_ = 0;
};

}  // namespace zub::test
