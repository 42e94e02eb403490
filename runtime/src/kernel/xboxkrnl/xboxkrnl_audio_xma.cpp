// The contexts of the XMA decoder, for guests that leave its records and registers to the kernel.

#include <optional>

#include "xboxkrnl/audio_system.h"
#include "zub/audio/xma_hardware.h"
#include "zub/core/log.h"
#include "zub/core/threading.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {
namespace {

using audio::XmaContextData;
using Context = MappedPtr<audio::XmaContextRecord>;

constexpr uint32_t kFailure = 0x80000000;

// Also the tail of XmaContextInit, so one ApplyTo serves both the first setup and a later change
// of the loop.
struct XmaLoopData {
  be_u32 start;
  be_u32 end;
  uint8_t count;
  uint8_t subframe_end;
  uint8_t subframe_skip;

  void ApplyTo(XmaContextData& data) const {
    data.loop_start = start;
    data.loop_end = end;
    data.loop_count = count;
    data.loop_subframe_end = subframe_end;
    data.loop_subframe_skip = subframe_skip;
  }
};

// Addresses are virtual.
struct XmaContextInit {
  struct {
    be_u32 address;
    be_u32 packet_count;
  } input_buffers[2];
  be_u32 input_buffer_read_offset;
  be_u32 output_buffer_address;
  be_u32 output_buffer_block_count;
  be_u32 unused;
  be_u32 subframe_decode_count;
  be_u32 is_stereo;
  be_u32 sample_rate;
  XmaLoopData loop;
};
// Two buffer entries of 8 bytes and seven words come first: 16 + 28 = 44.
static_assert(offsetof(XmaContextInit, loop) == 44);

// Null when there is no audio system or it has no decoder. The functions that take a context pass
// IsContext first, which rules that out.
system::IXmaDecoder* Decoder() {
  system::IAudioSystem* const audio = AudioSystem();
  return audio ? audio->xma_decoder() : nullptr;
}

bool IsContext(Context context) {
  // The order matters: the decoder must exist before it is asked for the id, and a negative id
  // means the address is not one of its contexts.
  return Decoder() && context.guest_address() % sizeof(*context) == 0 &&
         Decoder()->GetContextId(context.guest_address()) >= 0;
}

// What is no context reads as zeros and takes no change.

XmaContextData Load(Context context) {
  return IsContext(context) ? context->Load() : XmaContextData{};
}

template <class Assignments>
uint32_t Change(Context context, Assignments change) {
  // The answer is 0 either way, so the guest does not learn that a change was dropped.
  if (IsContext(context)) context->Change(change);
  return 0;
}

uint32_t WriteContextBit(Context context, audio::XmaRegister group) {
  if (!IsContext(context)) return 0;
  const auto id = static_cast<uint32_t>(Decoder()->GetContextId(context.guest_address()));
  // Each register of a group holds one bit for each of 32 contexts, and registers are 4 bytes
  // apart. Context 40 is bit 8 of the group's second register: the value 0x100, which is swapped
  // to 0x00010000 for the guest's byte order.
  Decoder()->WriteRegister(audio::kXmaRegisterBase + 4 * (group + id / 32),
                           ByteSwap(1u << id % 32));
  return 0;
}

// Logs `refusal` with the address when that is not physical.
std::optional<uint32_t> PhysicalAddress(uint32_t address, std::string_view refusal) {
  // UINT32_MAX stands for no physical address. Any other value, 0 included, is passed on, which is
  // why failure is an empty optional and not 0.
  const uint32_t physical = system::KernelState::Shared()->memory()->PhysicalAddressOf(address);
  if (physical != UINT32_MAX) return physical;
  ZUB_ERROR(Krnl, "{} virtual address {:08X}", refusal, address);
  return std::nullopt;
}

}  // namespace

X_STATUS XMACreateContext_entry(MappedPtr<be_u32> context) {
  if (FLAGS(log_noisy)) ZUB_DEBUG(Krnl, "XMACreateContext called!");
  if (!context) return X_STATUS_INVALID_PARAMETER;
  *context = Decoder() ? Decoder()->AllocateContext() : 0;
  // Reads back the address just stored; 0, which also stands for a missing decoder, means failure.
  return *context ? X_STATUS_SUCCESS : X_STATUS_NO_MEMORY;
}
ZUB_EXPORT(XMACreateContext);

uint32_t XMAReleaseContext_entry(Context context) {
  if (IsContext(context)) Decoder()->ReleaseContext(context.guest_address());
  return 0;
}
ZUB_EXPORT(XMAReleaseContext);

// The read offset is not taken over: the reset at the end goes to the first frame.
uint32_t XMAInitializeContext_entry(Context context, MappedPtr<XmaContextInit> init) {
  if (!init) return kFailure;
  constexpr std::string_view kRefusals[] = {"XMAInitializeContext: Invalid input buffer 0",
                                            "XMAInitializeContext: Invalid input buffer 1"};
  std::optional<uint32_t> inputs[2];
  for (int i = 0; i < 2; ++i) {
    const uint32_t address = init->input_buffers[i].address;
    // Address 0 means that the buffer is absent and passes as 0 without translation; only a failed
    // translation leaves the optional empty. All three addresses are settled before the context is
    // touched, so a refusal leaves it as it was.
    inputs[i] = address ? PhysicalAddress(address, kRefusals[i]) : 0;
    if (!inputs[i]) return kFailure;
  }
  // No exception for 0 here: the output address always goes through translation.
  const std::optional<uint32_t> output =
      PhysicalAddress(init->output_buffer_address, "XMAInitializeContext: Invalid output buffer");
  if (!output) return kFailure;

  Change(context, [&](XmaContextData& data) {
    // Clears the validity flags and offsets too, so the guest has to mark its buffers valid
    // afterwards with the setters below.
    data = {};
    data.input_buffer_0_address = *inputs[0];
    data.input_buffer_0_packet_count = init->input_buffers[0].packet_count;
    data.input_buffer_1_address = *inputs[1];
    data.input_buffer_1_packet_count = init->input_buffers[1].packet_count;
    data.output_buffer_address = *output;
    data.output_buffer_block_count = init->output_buffer_block_count;
    data.subframe_decode_count = init->subframe_decode_count;
    data.is_stereo = init->is_stereo != 0;
    data.sample_rate = init->sample_rate;
    init->loop.ApplyTo(data);
  });
  // Written last, when the record already has its new contents.
  return WriteContextBit(context, audio::kXmaClear);
}
ZUB_EXPORT(XMAInitializeContext);

uint32_t XMASetLoopData_entry(Context context, MappedPtr<XmaLoopData> loop) {
  if (!loop) return kFailure;
  return Change(context, [&](XmaContextData& data) { loop->ApplyTo(data); });
}
ZUB_EXPORT(XMASetLoopData);

// The input.

uint32_t XMAGetInputBufferReadOffset_entry(Context context) {
  return Load(context).input_buffer_read_offset;
}
ZUB_EXPORT(XMAGetInputBufferReadOffset);

uint32_t XMASetInputBufferReadOffset_entry(Context context, uint32_t offset) {
  return Change(context, [&](XmaContextData& data) { data.input_buffer_read_offset = offset; });
}
ZUB_EXPORT(XMASetInputBufferReadOffset);

uint32_t XMASetInputBuffer0_entry(Context context, uint32_t buffer, uint32_t packet_count) {
  // Unlike in XMAInitializeContext, a buffer of 0 gets no special treatment and must translate
  // like any other.
  const auto address = PhysicalAddress(buffer, "XMASetInputBuffer0: Invalid buffer");
  if (!address) return kFailure;
  // The validity flag is not touched; XMASetInputBuffer0Valid raises it in a step of its own, so
  // address and count can be in place first.
  return Change(context, [&](XmaContextData& data) {
    data.input_buffer_0_address = *address;
    data.input_buffer_0_packet_count = packet_count;
  });
}
ZUB_EXPORT(XMASetInputBuffer0);

uint32_t XMASetInputBuffer1_entry(Context context, uint32_t buffer, uint32_t packet_count) {
  const auto address = PhysicalAddress(buffer, "XMASetInputBuffer1: Invalid buffer");
  if (!address) return kFailure;
  return Change(context, [&](XmaContextData& data) {
    data.input_buffer_1_address = *address;
    data.input_buffer_1_packet_count = packet_count;
  });
}
ZUB_EXPORT(XMASetInputBuffer1);

uint32_t XMAIsInputBuffer0Valid_entry(Context context) {
  return Load(context).input_buffer_0_valid;
}
ZUB_EXPORT(XMAIsInputBuffer0Valid);

uint32_t XMAIsInputBuffer1Valid_entry(Context context) {
  return Load(context).input_buffer_1_valid;
}
ZUB_EXPORT(XMAIsInputBuffer1Valid);

uint32_t XMASetInputBuffer0Valid_entry(Context context) {
  return Change(context, [](XmaContextData& data) { data.input_buffer_0_valid = true; });
}
ZUB_EXPORT(XMASetInputBuffer0Valid);

uint32_t XMASetInputBuffer1Valid_entry(Context context) {
  return Change(context, [](XmaContextData& data) { data.input_buffer_1_valid = true; });
}
ZUB_EXPORT(XMASetInputBuffer1Valid);

uint32_t XMAGetPacketMetadata_entry(Context context) { return Load(context).packet_metadata; }
ZUB_EXPORT(XMAGetPacketMetadata);

// The output.

uint32_t XMAIsOutputBufferValid_entry(Context context) { return Load(context).output_buffer_valid; }
ZUB_EXPORT(XMAIsOutputBufferValid);

uint32_t XMASetOutputBufferValid_entry(Context context) {
  return Change(context, [](XmaContextData& data) { data.output_buffer_valid = true; });
}
ZUB_EXPORT(XMASetOutputBufferValid);

uint32_t XMAGetOutputBufferReadOffset_entry(Context context) {
  return Load(context).output_buffer_read_offset;
}
ZUB_EXPORT(XMAGetOutputBufferReadOffset);

uint32_t XMASetOutputBufferReadOffset_entry(Context context, uint32_t offset) {
  return Change(context, [&](XmaContextData& data) { data.output_buffer_read_offset = offset; });
}
ZUB_EXPORT(XMASetOutputBufferReadOffset);

uint32_t XMAGetOutputBufferWriteOffset_entry(Context context) {
  return Load(context).output_buffer_write_offset;
}
ZUB_EXPORT(XMAGetOutputBufferWriteOffset);

// Starting and stopping.

uint32_t XMAEnableContext_entry(Context context) {
  return WriteContextBit(context, audio::kXmaKick);
}
ZUB_EXPORT(XMAEnableContext);

uint32_t XMADisableContext_entry(Context context, bool wait) {
  // Decoder() may be null and is used directly below, so this check cannot be left to
  // WriteContextBit.
  if (!IsContext(context)) return 0;
  WriteContextBit(context, audio::kXmaLock);
  // BlockOnContext takes the opposite of wait. When it answers false the guest gets kFailure, with
  // the lock bit already written.
  return Decoder()->BlockOnContext(context.guest_address(), !wait) ? 0 : kFailure;
}
ZUB_EXPORT(XMADisableContext);

uint32_t XMABlockWhileInUse_entry(Context context) {
  // Polls with a fresh copy of the record, sleeping a millisecond between looks. It stops when the
  // context is idle or neither input buffer is valid; what is no context reads as zeros and so
  // returns at once. The IsEnding test lets the thread leave the loop at shutdown.
  while (!platform::IsEnding()) {
    const XmaContextData data = Load(context);
    if (!data.in_use || !(data.input_buffer_0_valid || data.input_buffer_1_valid)) break;
    thread::SleepMicros(1000);
  }
  return 0;
}
ZUB_EXPORT(XMABlockWhileInUse);

}  // namespace zub::kernel::xboxkrnl
