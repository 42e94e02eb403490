// The way to the GPU: a ring of packets, memory for the data that they name, and fences.
//
// A console without a GPU, as tests have one, has done everything at once.
#pragma once

#include <initializer_list>

#include "graphics/registers.h"
#include "guest/guest.h"

namespace sample {

// Physical memory is zeroed and in large pages, which lie at their physical address plus
// kPhysicalView.
inline constexpr uint32_t kPhysicalView = 0xA0000000;
void* AllocatePhysical(uint32_t size);
inline uint32_t PhysicalAddressOf(const void* memory) { return AddressOf(memory) - kPhysicalView; }
template <class T>
T* AtPhysical(uint32_t address) {
  return At<T>(address + kPhysicalView);
}

// Packets to run more than once. It lies in physical memory.
struct CommandBuffer {
  be_u32 word_count;
  be_u32 words[1023];
};

class Ring {
 public:
  void Start(uint32_t interrupt_callback, void* context);
  void Stop();
  bool has_gpu() const { return has_gpu_; }

  // Room for packets. They have to be whole before the ring is used again.
  be_u32* Reserve(uint32_t word_count);
  be_u32* BeginPacket(Opcode opcode, uint32_t word_count);
  void Send(Opcode opcode, std::initializer_list<uint32_t> words);
  template <class Registers>
  void SetRegisters(Register first, const Registers& values) {
    be_u32* const words = Reserve(1 + sizeof(values) / 4);
    words[0] = RegistersHeader(first, sizeof(values) / 4);
    std::memcpy(words + 1, &values, sizeof(values));
  }
  // Has packets go into the buffer; null for the ring itself.
  void RecordInto(CommandBuffer* buffer) { recording_ = buffer; }

  // Copies the data, and returns the copy's physical address. It lasts until the GPU has run the
  // next packets.
  uint32_t Keep(const void* data, uint32_t size);

  // Shows the GPU the packets that it has not been shown yet.
  void Kick();
  uint32_t InsertFence();
  void WaitForFence(uint32_t fence);
  void WaitUntilIdle() { WaitForFence(InsertFence()); }
  uint32_t last_fence() const { return last_fence_; }

  void OnInterrupt(uint32_t source);
  uint32_t vertical_blanks() const { return vertical_blanks_; }
  // Returns at once if there has been a blank since that count.
  void WaitForVerticalBlank(uint32_t count);

 private:
  struct Progress {
    be_u32 read_index;
    be_u32 fence;
  };

  void WaitForRoom(uint32_t word_count);
  void WaitForInterrupt();

  bool has_gpu_;
  Ptr<be_u32> words_;
  be_u32 write_index_;
  Ptr<CommandBuffer> recording_;
  Ptr<uint8_t> data_;
  be_u32 data_size_;
  Ptr<Progress> progress_;  // the GPU writes it
  be_u32 last_fence_;
  be_u32 interrupt_event_;
  be_u32 vertical_blanks_;
};

}  // namespace sample
