/*
 * Keeps the scaled copy of guest memory in overlapping reserved buffers whose tiles get heaps on
 * demand. Commit creates the missing buffers and heaps of a range; MakeCurrent then picks one
 * buffer that shows the whole range and notes it as in use for each GiB that the range touches.
 * The views, state changes and write marks act on that current range, so MakeCurrent has to come
 * before them in each submission. OnSubmissionBegin forgets which buffers are in use.
 */
#include "scaled_resolve_memory.h"

#include <algorithm>
#include <utility>

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr uint64_t kGibibyte = 1 << 30;
constexpr uint64_t kBufferSize = 2 * kGibibyte;
constexpr uint64_t kHeapSize = 16 << 20;

}  // namespace

ScaledResolveMemory::ScaledResolveMemory(D3D12CommandProcessor& command_processor,
                                         ResolutionScale scale)
    : command_processor_(command_processor),
      scale_(scale),
      heaps_(SizeAt(scale) / kHeapSize),
      buffers_in_use_(RoundUp(SizeAt(scale), kGibibyte) / kGibibyte) {
  // Buffer i starts at GiB i and shows two, so one buffer fewer than there are GiBs is enough. At
  // 3x3 the 4.5 GiB take 5 entries in buffers_in_use_, 4 buffers and 288 heaps. The count is set
  // here because buffers_ is declared, and so initialized, before buffers_in_use_.
  buffers_.resize(std::max<size_t>(buffers_in_use_.size() - 1, 1));
}

// Submissions do not overlap, so the first use of a buffer in one needs no barrier.
void ScaledResolveMemory::OnSubmissionBegin() {
  for (TrackedResource& buffer : buffers_) buffer.ForgetUavWrites();
  std::ranges::fill(buffers_in_use_, std::nullopt);
}

std::optional<ScaledResolveMemory::Range> ScaledResolveMemory::Scale(
    uint32_t start, uint32_t length, uint32_t alignment_log2) const {
  if (!length || uint64_t{start} + length > SharedMemory::kBufferSize) return std::nullopt;
  const uint64_t scaled_start = uint64_t{start} * scale_.area();
  // Rounding up may reach past the end of the scaled memory, hence the cut below. At 2x2, start
  // 0x1000 and length 0x100 with an alignment of 12 bits become start 0x4000 and length 0x1000.
  const uint64_t scaled_length = RoundUp(uint64_t{length} * scale_.area(), 1u << alignment_log2);
  return Range{scaled_start, std::min(scaled_length, SizeAt(scale_) - scaled_start)};
}

// With 5 GiB in 4 buffers, GiB 2 lies in buffers 1 and 2, GiB 0 only in buffer 0, and GiB 4 only
// in buffer 3.
uint32_t ScaledResolveMemory::LowerBuffer(uint64_t gibibyte) const {
  return UpperBuffer(gibibyte ? gibibyte - 1 : 0);
}

uint32_t ScaledResolveMemory::UpperBuffer(uint64_t gibibyte) const {
  return static_cast<uint32_t>(std::min<uint64_t>(gibibyte, buffers_.size() - 1));
}

// Memory

bool ScaledResolveMemory::Commit(uint32_t start, uint32_t length, uint32_t length_alignment_log2) {
  if (!length) return true;
  const std::optional<Range> range = Scale(start, length, length_alignment_log2);
  if (!range) return false;
  const uint32_t last_buffer = UpperBuffer(range->last() / kGibibyte);
  // Buffers come before heaps: CreateHeap maps a heap into both buffers that show it and needs
  // them to exist. For the same reason a buffer created later never misses a heap made earlier.
  for (uint32_t i = LowerBuffer(range->start / kGibibyte); i <= last_buffer; ++i) {
    if (!buffers_[i] && !CreateBuffer(i)) return false;
  }
  for (auto i = static_cast<uint32_t>(range->start / kHeapSize); i <= range->last() / kHeapSize;
       ++i) {
    if (!heaps_[i] && !CreateHeap(i)) return false;
  }
  return true;
}

bool ScaledResolveMemory::CreateBuffer(uint32_t index) {
  constexpr D3D12_RESOURCE_STATES kFirstState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;
  const uint64_t size = std::min(SizeAt(scale_) - index * kGibibyte, kBufferSize);
  buffers_[index] = {util::CreateReservedBuffer(command_processor_.provider(), size, kFirstState),
                     kFirstState};
  if (buffers_[index]) return true;
  ZUB_ERROR(Gpu,
            "D3D12TextureCache: Failed to create a 2 GB tiled buffer for draw resolution scaling");
  return false;
}

bool ScaledResolveMemory::CreateHeap(uint32_t index) {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  heaps_[index] = util::CreateTileHeap(provider, kHeapSize);
  if (!heaps_[index]) {
    ZUB_ERROR(Gpu, "D3D12TextureCache: Failed to create a scaled resolve tile heap");
    return false;
  }
  const uint64_t start = index * kHeapSize;
  for (uint32_t i = LowerBuffer(start / kGibibyte); i <= UpperBuffer(start / kGibibyte); ++i) {
    // The same heap goes into both buffers, so they show the same data at different offsets: heap
    // 70 starts at 1120 MiB, which is 96 MiB into buffer 1.
    util::MapTileHeap(provider, buffers_[i].Get(), start - i * kGibibyte, heaps_[index].Get(),
                      kHeapSize);
  }
  command_processor_.MarkQueueOperationsPending();
  return true;
}

// The current range

bool ScaledResolveMemory::MakeCurrent(uint32_t start, uint32_t length,
                                      uint32_t length_alignment_log2) {
  const std::optional<Range> range = Scale(start, length, length_alignment_log2);
  if (!range) return false;
  const uint64_t first = range->start / kGibibyte;
  const uint64_t last = range->last() / kGibibyte;
  const std::optional<uint32_t> chosen = ChooseBuffer(first, last);
  // Checked before anything changes, so a failure leaves the current range as it was. This notices
  // a missing buffer but not missing heaps: the range has to be committed first.
  if (!chosen || !buffers_[*chosen]) return false;
  for (uint64_t gibibyte = first; gibibyte <= last; ++gibibyte) {
    const std::optional<uint32_t> before = std::exchange(buffers_in_use_[gibibyte], chosen);
    if (!before || before == chosen) continue;
    command_processor_.recorder().QueueAliasingBarrier(buffers_[*before].Get(),
                                                       buffers_[*chosen].Get());
    buffers_[*before].ForgetUavWrites();
  }
  current_ = *range;
  return true;
}

// Where two buffers show the range, the one in use stays: that saves a barrier.
std::optional<uint32_t> ScaledResolveMemory::ChooseBuffer(uint64_t first, uint64_t last) const {
  if (last > first + 1) return std::nullopt;
  if (last == first && buffers_in_use_[first]) return buffers_in_use_[first];
  // The upper buffer begins with the first GiB, so a range that runs into the next one still fits;
  // the lower one would end too early.
  return UpperBuffer(first);
}

std::optional<uint32_t> ScaledResolveMemory::CurrentBuffer() const {
  // The first GiB is enough, as MakeCurrent gives all GiBs of a range the same buffer.
  return buffers_in_use_[current_.start / kGibibyte];
}

D3D12TextureCache::ScaledResolveRange ScaledResolveMemory::current_range() const {
  const std::optional<uint32_t> index = CurrentBuffer();
  if (!index) return {};
  return {buffers_[*index].Get(), current_.start - *index * kGibibyte, current_.length};
}

void ScaledResolveMemory::CreateSrv(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                    uint32_t element_size_log2) const {
  const auto [buffer, offset, length] = current_range();
  util::WriteTypedBufferSrv(command_processor_.provider().GetDevice(), handle, buffer,
                            util::UintFormatOfSize(element_size_log2),
                            static_cast<uint32_t>(length >> element_size_log2),
                            offset >> element_size_log2);
}

void ScaledResolveMemory::CreateUav(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                    uint32_t element_size_log2) const {
  const auto [buffer, offset, length] = current_range();
  util::WriteTypedBufferUav(command_processor_.provider().GetDevice(), handle, buffer,
                            util::UintFormatOfSize(element_size_log2),
                            static_cast<uint32_t>(length >> element_size_log2),
                            offset >> element_size_log2);
}

void ScaledResolveMemory::SetBufferState(D3D12_RESOURCE_STATES state) {
  // value() throws if no range has been made current in this submission.
  buffers_[CurrentBuffer().value()].UseAs(state, command_processor_.recorder());
}

void ScaledResolveMemory::MarkUavWritten() { buffers_[CurrentBuffer().value()].MarkUavWritten(); }

}  // namespace zub::graphics::d3d12
