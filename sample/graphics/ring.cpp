/*
 * Sets up the ring and its memory with the kernel, hands out room in it and follows how far the
 * GPU has got. Packets are written at write_index_, and the GPU learns of them when Kick passes
 * that index on; it answers through progress_, with its read index and the last fence. Waits sleep
 * on one event, which OnInterrupt sets, and test their condition again after waking. Start has to
 * come first, since it allocates what the rest write to.
 */
#include "graphics/ring.h"

#include "guest/functions.h"
#include "zub/guest/host_services.h"

namespace sample {
namespace {

constexpr uint32_t kRingSizeLog2 = 18;
constexpr uint32_t kRingWords = (1 << kRingSizeLog2) / 4;
constexpr uint32_t kDataSize = 1 << 20;

constexpr uint32_t kVerticalBlankSource = 0;
constexpr uint32_t kInterruptedProcessors = 1 << 2;
constexpr uint32_t kCacheFlushEvent = 4;

}  // namespace

void* AllocatePhysical(uint32_t size) {
  constexpr uint32_t kWritableLargePages = 0x20000004;
  void* const memory = MmAllocatePhysicalMemoryEx(0, size, kWritableLargePages, 0, UINT32_MAX, 0);
  if (!memory) Com_ErrorVerbose(__FILE_NAME__, __LINE__, 0, "out of %s memory", "physical");
  return std::memset(memory, 0, size);
}

void Ring::Start(uint32_t interrupt_callback, void* context) {
  words_ = static_cast<be_u32*>(AllocatePhysical(kRingWords * 4));
  data_ = static_cast<uint8_t*>(AllocatePhysical(kDataSize));
  progress_ = static_cast<Progress*>(AllocatePhysical(sizeof(Progress)));
  NtCreateEvent(&interrupt_event_, nullptr, true, false);

  VdInitializeEngines();
  VdSetGraphicsInterruptCallback(interrupt_callback, context);
  // The kernel takes the size as a power of two in units of 8 bytes: 18 - 3 = 15.
  VdInitializeRingBuffer(PhysicalAddressOf(words_), kRingSizeLog2 - 3);
  VdEnableRingBufferRPtrWriteBack(PhysicalAddressOf(&progress_->read_index), 6);
  has_gpu_ = zub::guest::LoadDevice(WindowAddress(Register::kVerticalBlankStatus)) != 0;
}

void Ring::Stop() {
  // The wait comes first because it still needs the callback to wake it.
  WaitUntilIdle();
  VdSetGraphicsInterruptCallback(0, nullptr);
  VdShutdownEngines();
}

be_u32* Ring::Reserve(uint32_t word_count) {
  if (recording_) {
    if (recording_->word_count + word_count > std::size(recording_->words)) {
      Com_ErrorVerbose(__FILE_NAME__, __LINE__, 0, "a %s is full", "command buffer");
    }
    recording_->word_count += word_count;
    return &recording_->words[recording_->word_count - word_count];
  }
  // Callers write straight on, so their room never wraps.
  if (const uint32_t rest = kRingWords - write_index_; word_count > rest) {
    std::fill_n(Reserve(rest), rest, kFillerPacket);
  }
  WaitForRoom(word_count);
  be_u32* const room = words_ + write_index_;
  // The index moves before the caller has written. That works because the GPU does not see it
  // until a kick, which the next use of the ring may bring.
  write_index_ = (write_index_ + word_count) % kRingWords;
  return room;
}

// One word stays free, or a full ring would look like an empty one.
void Ring::WaitForRoom(uint32_t word_count) {
  const auto has_room = [&] {
    // The unsigned difference wraps correctly as the ring's size is a power of two. Equal indices
    // mean an empty ring with 65535 free words, the most that can be asked for.
    return (progress_->read_index - write_index_ - 1) % kRingWords >= word_count;
  };
  if (has_room()) return;
  // The GPU may have run all that it was shown; without the kick it would free nothing more.
  Kick();
  while (!has_room()) WaitForInterrupt();
}

be_u32* Ring::BeginPacket(Opcode opcode, uint32_t word_count) {
  be_u32* const words = Reserve(1 + word_count);
  words[0] = PacketHeader(opcode, word_count);
  return words + 1;
}

void Ring::Send(Opcode opcode, std::initializer_list<uint32_t> words) {
  std::ranges::copy(words, BeginPacket(opcode, words.size()));
}

uint32_t Ring::Keep(const void* data, uint32_t size) {
  // Starting over overwrites old copies, so the GPU has to be done with them first. A copy's
  // packet must be in the ring before the next call, and size may not exceed kDataSize.
  if (data_size_ + size > kDataSize) {
    WaitUntilIdle();
    data_size_ = 0;
  }
  const void* const copy = std::memcpy(data_ + data_size_, data, size);
  data_size_ += AlignUp(size, 32);
  return PhysicalAddressOf(copy);
}

void Ring::Kick() {
  if (has_gpu_) {
    zub::guest::StoreDevice(WindowAddress(Register::kRingWritePointer), write_index_);
  } else {
    *progress_ = {write_index_, last_fence_};
  }
}

uint32_t Ring::InsertFence() {
  last_fence_ += 1;
  Send(Opcode::kWriteWhenDone,
       {kCacheFlushEvent, PhysicalAddressOf(&progress_->fence) | kSwapInWords, last_fence_});
  // Comes after the fence's write, to wake a waiter that would otherwise sleep until the next
  // blank.
  Send(Opcode::kInterrupt, {kInterruptedProcessors});
  Kick();
  return last_fence_;
}

// The signed difference survives the counter's wrap: fence 1 is still ahead of 0xFFFFFFFF by 2. A
// fence already passed returns at once.
void Ring::WaitForFence(uint32_t fence) {
  while (static_cast<int32_t>(fence - progress_->fence) > 0) WaitForInterrupt();
}

void Ring::OnInterrupt(uint32_t source) {
  if (source == kVerticalBlankSource) vertical_blanks_ += 1;
  NtSetEvent(interrupt_event_, nullptr);
}

void Ring::WaitForVerticalBlank(uint32_t count) {
  while (has_gpu_ && vertical_blanks_ == count) WaitForInterrupt();
}

void Ring::WaitForInterrupt() { NtWaitForSingleObjectEx(interrupt_event_, 1, false, nullptr); }

}  // namespace sample
