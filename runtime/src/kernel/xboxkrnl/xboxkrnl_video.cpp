// The guest's display: its mode, the way to its graphics system, and the swap of frames.

#include <algorithm>
#include <atomic>

#include "guest_memory.h"
#include "zub/core/display_settings.h"
#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/log_limits.h"
#include "zub/kernel/export_binding.h"
#include "zub/kernel/video_mode.h"
#include "zub/system/graphics_system.h"
#include "zub/system/kernel_state.h"

namespace zub::kernel::xboxkrnl {
namespace {

// Answers the guest's questions about its display out of one video mode, hands ring buffer and
// interrupt settings to the graphics system where there is one, and writes the packet that shows a
// frame. VdSwap draws nothing itself: it leaves commands in guest memory, at the place the guest
// gives. It also stores the frame's address in this atomic, which SwappedFrontBuffer reads, so
// that a reader on another thread gets a whole address.
std::atomic<uint32_t> swapped_front_buffer;

// The numbers in the field names are hexadecimal offsets: sizes_10 lies at 16, width_56 at 86. The
// guest reads this layout directly, so a field that moves breaks it; the assertions below hold the
// offsets in place.
struct GuestDisplayInformation {
  be_u16 width;
  be_u16 height;
  uint8_t unused_04[12];
  be_u32 sizes_10[4];  // width and height, twice
  be_u32 word_20;
  uint8_t unused_24[12];
  be_u32 word_30;
  uint8_t unused_34[12];
  be_u16 quarter_sizes_40[4];  // width and height, twice
  be_u16 sizes_48[2];
  be_f32 refresh_rate;
  uint8_t unused_50[6];
  be_u16 width_56;
};
static_assert(offsetof(GuestDisplayInformation, sizes_10) == 16);
static_assert(offsetof(GuestDisplayInformation, word_30) == 48);
static_assert(offsetof(GuestDisplayInformation, quarter_sizes_40) == 64);
static_assert(offsetof(GuestDisplayInformation, refresh_rate) == 76);
static_assert(offsetof(GuestDisplayInformation, width_56) == 86);
static_assert(sizeof(GuestDisplayInformation) == 88);

// The command packets that show a frame: the front buffer's texture goes to the first fetch
// constant, then comes the swap itself, then nothing up to the room that the guest left.
struct SwapPacket {
  be_u32 fetch_header;
  be_u32 fetch[6];
  be_u32 swap_header;
  be_u32 signature;
  be_u32 front_buffer;  // physical address
  be_u32 width;
  be_u32 height;
  be_u32 padding[52];

  // The upper half holds the number of registers less one: 5 for the six words of fetch.
  static constexpr uint32_t kFetchHeader = 0x00054800;  // six registers from 0x4800
  // Here too the count is less one: 3 stands for signature, front_buffer, width and height. A word
  // added to the swap needs a new header.
  static constexpr uint32_t kSwapHeader = 0xC0036400;   // opcode 0x64, four words
  static constexpr uint32_t kSignature = 0x53574150;    // SWAP
};
// 12 words of commands and 52 of padding make 64 words, or 256 bytes. A new field has to be taken
// out of the padding.
static_assert(sizeof(SwapPacket) == 256);

constexpr uint32_t kEmptyPacket = 0x80000000;
constexpr uint32_t kPageOffset = 0xFFF;

GuestVideoMode CurrentVideoMode() {
  GuestVideoMode mode;
  FillVideoMode(&mode);
  return mode;
}

// Null for a runtime without a GPU.
system::IGraphicsSystem* GraphicsSystem() {
  const system::IRuntime* runtime = system::KernelState::Shared()->runtime();
  return runtime ? runtime->graphics_system() : nullptr;
}

}  // namespace

void VdGetCurrentDisplayGamma_entry(MappedPtr<be_u32> type, MappedPtr<be_f32> gamma) {
  if (type) *type = 2;
  if (gamma) *gamma = 2.2222223f;
}
ZUB_EXPORT(VdGetCurrentDisplayGamma);

void VdGetCurrentDisplayInformation_entry(MappedPtr<GuestDisplayInformation> information) {
  if (!information) return;
  // Asked once, so that the sizes below agree with one another even if the mode changes meanwhile.
  const GuestVideoMode mode = CurrentVideoMode();
  const uint16_t width = static_cast<uint16_t>(mode.width);
  const uint16_t height = static_cast<uint16_t>(mode.height);
  *information = {};
  information->width = width;
  information->height = height;
  // Each step writes one pair of width and height. For 1280 by 720, sizes_10 becomes 1280, 720,
  // 1280, 720 and quarter_sizes_40 becomes 320, 180, 320, 180.
  for (int i = 0; i < 4; i += 2) {
    information->sizes_10[i] = width;
    information->sizes_10[i + 1] = height;
    information->quarter_sizes_40[i] = width / 4;
    information->quarter_sizes_40[i + 1] = height / 4;
  }
  information->word_20 = 1;
  information->word_30 = 1;
  information->sizes_48[0] = width;
  information->sizes_48[1] = height;
  information->refresh_rate = mode.refresh_rate;
  information->width_56 = width;
}
ZUB_EXPORT(VdGetCurrentDisplayInformation);

void VdQueryVideoMode_entry(MappedPtr<GuestVideoMode> mode) {
  if (mode) FillVideoMode(mode.get());
}
ZUB_EXPORT(VdQueryVideoMode);

uint32_t VdQueryVideoFlags_entry() {
  const GuestVideoMode mode = CurrentVideoMode();
  // Shifts bind tighter than the bitwise or, so each comparison has its own bit. With
  // is_widescreen at 1, a width of 1280 gives 1 + 2 = 3 and a width of 1920 gives 7.
  return mode.is_widescreen | (mode.width >= 1024) << 1 | (mode.width >= 1920) << 2;
}
ZUB_EXPORT(VdQueryVideoFlags);

void VdSetGraphicsInterruptCallback_entry(uint32_t callback, uint32_t user_data) {
  // Without a graphics system the call does nothing, and the guest is not told.
  if (auto* graphics = GraphicsSystem()) graphics->SetInterruptCallback(callback, user_data);
}
ZUB_EXPORT(VdSetGraphicsInterruptCallback);

void VdInitializeRingBuffer_entry(uint32_t address, uint32_t size_log2) {
  if (auto* graphics = GraphicsSystem()) graphics->ConfigureRingBuffer(address, size_log2);
}
ZUB_EXPORT(VdInitializeRingBuffer);

void VdEnableRingBufferRPtrWriteBack_entry(uint32_t address, uint32_t block_size_log2) {
  if (auto* graphics = GraphicsSystem()) {
    graphics->ConfigureReadPointerWriteBack(address, block_size_log2);
  }
}
ZUB_EXPORT(VdEnableRingBufferRPtrWriteBack);

void VdGetSystemCommandBuffer_entry(MappedPtr<be_u32> buffer, MappedPtr<be_u32> second) {
  constexpr size_t kWords = 148 / 4;
  if (buffer) {
    // Clears 37 words, for which the guest's buffer must have room, as no length comes with it.
    // The first word is set afterwards because the fill would wipe it out.
    std::fill_n(buffer.get(), kWords, 0u);
    *buffer = 0xBEEF0000;
  }
  if (second) *second = 0xBEEF0001;
}
ZUB_EXPORT(VdGetSystemCommandBuffer);

uint32_t VdInitializeScalerCommandBuffer_entry(ArgumentReader arguments) {
  constexpr int kScalerArguments = 10;
  // The arguments can only be taken in order, so the ten that are not used are read and dropped to
  // reach the buffer and its length.
  for (int i = 0; i < kScalerArguments; ++i) arguments.Next<uint32_t>();
  const auto buffer = arguments.Next<MappedPtr<be_u32>>();
  const uint32_t word_count = arguments.Next<uint32_t>();
  if (buffer) std::fill_n(buffer.get(), word_count, kEmptyPacket);
  return word_count;
}
ZUB_EXPORT(VdInitializeScalerCommandBuffer);

uint32_t VdPersistDisplay_entry(uint32_t, MappedPtr<be_u32> address) {
  if (address) {
    uint32_t block;
    GuestMemory()
        .HeapForAllocation(true, 16 << 10)
        ->Alloc(64, 32, memory::kMemoryAllocationReserveCommit, memory::kMemoryProtectReadWrite,
                false, &block);
    *address = block;
  }
  return 1;
}
ZUB_EXPORT(VdPersistDisplay);

void VdSwap_entry(MappedPtr<SwapPacket> packet, MappedPtr<be_u32> fetch, uint32_t, uint32_t,
                  uint32_t, MappedPtr<be_u32> ptr_v, MappedPtr<be_u32> format,
                  MappedPtr<be_u32> color_space, MappedPtr<be_u32> width,
                  MappedPtr<be_u32> height) {
  static LogCounter<64, 120> swaps;
  if (!packet || !fetch || !width || !height) return;
  // The second word of the constant has the page address in its upper 20 bits and other settings
  // in the lower 12. 0xA0012086 gives the front buffer 0xA0012000.
  const uint32_t front_buffer = fetch.get()[1] & ~kPageOffset;
  const uint32_t physical = GuestMemory().PhysicalAddressOf(front_buffer);
  if (physical == 0xFFFFFFFF) {
    ZUB_ERROR(Krnl, "VdSwap: Invalid front buffer virtual address 0x{:08X}", front_buffer);
    return;
  }
  // Stored only once the address has been translated, so a bad one leaves the last good frame in
  // place.
  swapped_front_buffer = front_buffer;
  // The counter comes first in the condition, so it advances on every swap that gets this far,
  // even with logging off.
  if (swaps.Next() && FLAGS(qx4_gpu_probe_logging)) {
    // These pointers are not covered by the check at the top, so a null one is logged as 0.
    const auto value = [](MappedPtr<be_u32> word) { return word ? word->value() : 0; };
    const be_u32* words = fetch.get();
    ZUB_WARN(Krnl,
             "[QX4 swap-probe] VdSwap #{} fetch_ptr=0x{:08X} frontbuffer_v=0x{:08X} "
             "frontbuffer_p=0x{:08X} ptr_v=0x{:08X} fmt={} color_space={} size={}x{} "
             "fetch={:08X} {:08X} {:08X} {:08X} {:08X} {:08X}",
             swaps.count(), fetch.guest_address(), front_buffer, physical, value(ptr_v),
             value(format), value(color_space), value(width), value(height), words[0].value(),
             words[1].value(), words[2].value(), words[3].value(), words[4].value(),
             words[5].value());
  }

  // Put together aside, because the constant may lie where the packet goes.
  SwapPacket result;
  result.fetch_header = SwapPacket::kFetchHeader;
  std::copy_n(fetch.get(), 6, result.fetch);
  // Puts the physical page where the guest had a virtual one and keeps the lower 12 bits. If
  // 0xA0012000 translates to 0x00012000, the word 0xA0012086 becomes 0x00012086.
  result.fetch[1] = (physical & ~kPageOffset) | (result.fetch[1] & kPageOffset);
  result.swap_header = SwapPacket::kSwapHeader;
  result.signature = SwapPacket::kSignature;
  result.front_buffer = physical;
  result.width = *width;
  result.height = *height;
  std::fill(std::begin(result.padding), std::end(result.padding), kEmptyPacket);
  *packet = result;
}
ZUB_EXPORT(VdSwap);

// A virtual address at the start of a page, or 0 until a first swap has succeeded.
uint32_t SwappedFrontBuffer() { return swapped_front_buffer; }

}  // namespace zub::kernel::xboxkrnl
