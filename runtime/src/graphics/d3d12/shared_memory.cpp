/*
 * Keeps a GPU buffer that mirrors the guest's physical memory at the same offsets. Uploads copy
 * guest pages through an upload pool into the buffer, either in the main command list or in an
 * early list for pages the submission has not used yet. Both lists work on the same resource, so
 * the early one tracks its own state and finishes in the state the main one began with. Other
 * methods hand out views of the buffer, map heaps into it when it is tiled, and read ranges back
 * for traces.
 */
#include "zub/graphics/d3d12/shared_memory.h"

#include <cstring>
#include <utility>

#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/trace_writer.h"
#include "zub/memory/memory.h"
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"
#include "zub/ui/d3d12/d3d12_util.h"

ZUB_FLAG_BOOL(d3d12_tiled_shared_memory, true, "GPU/D3D12", "Use tiled shared memory on D3D12")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

constexpr uint32_t kBufferMegabytes = SharedMemory::kBufferSize >> 20;
// A granule is 1 << 22 bytes, or 4 MB, the unit in which memory is mapped into the tiled buffer.
constexpr uint32_t kGranuleShift = 22;
// Used both to create the buffer and to start its state tracking, which have to agree for the
// first barrier to be right.
constexpr D3D12_RESOURCE_STATES kFirstState = D3D12_RESOURCE_STATE_COPY_DEST;

}  // namespace

D3D12SharedMemory::D3D12SharedMemory(D3D12CommandProcessor& command_processor,
                                     memory::Memory& memory, TraceWriter& trace_writer)
    : SharedMemory(memory), command_processor_(command_processor), trace_writer_(trace_writer) {}

D3D12SharedMemory::~D3D12SharedMemory() = default;

// A failure in CreateBuffer can leave part of the objects made, so Shutdown cleans up whatever
// there is. The upload pool exists only after success, and ResetCache and OnSubmissionCompleted
// rely on it.
bool D3D12SharedMemory::Initialize() {
  InitializeCommon();
  if (!CreateBuffer()) {
    Shutdown();
    return false;
  }
  upload_pool_ = std::make_unique<ui::d3d12::D3D12UploadBufferPool>(command_processor_.provider());
  return true;
}

bool D3D12SharedMemory::CreateBuffer() {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();

  // A tiled buffer only reserves addresses, and AllocateSparseHostGpuMemoryRange supplies memory
  // for them later. The other branch commits memory for the whole buffer at once, so it needs no
  // granules.
  if (FLAGS(d3d12_tiled_shared_memory) && provider.GetTiledResourcesTier() != 0 &&
      !provider.GetGraphicsAnalysis()) {
    buffer_ = {util::CreateReservedBuffer(provider, kBufferSize, kFirstState), kFirstState};
    if (!buffer_) {
      ZUB_ERROR(Gpu, "Shared memory: Failed to create the {} MB tiled buffer", kBufferMegabytes);
      return false;
    }
    InitializeSparseHostGpuMemory(kGranuleShift);
  } else {
    ZUB_INFO(Gpu,
             "Direct3D 12 tiled resources are not used for shared memory emulation - video memory "
             "usage may increase significantly because a full {} MB buffer will be created",
             kBufferMegabytes);
    if (provider.GetGraphicsAnalysis()) {
      ZUB_INFO(Gpu,
               "This is caused by PIX being attached, which doesn't support tiled resources yet.");
    }
    const D3D12_RESOURCE_DESC desc =
        util::BufferDesc(kBufferSize, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
    buffer_ = {util::CreateGpuResource(provider, desc, kFirstState), kFirstState};
    if (!buffer_) {
      ZUB_ERROR(Gpu, "Shared memory: Failed to create the {} MB buffer", kBufferMegabytes);
      return false;
    }
  }
  buffer_gpu_address_ = buffer()->GetGPUVirtualAddress();
  if (!views_.Initialize(provider, buffer(), kBufferSize)) {
    ZUB_ERROR(Gpu, "Shared memory: Failed to create the descriptor heap for buffer views");
    return false;
  }
  return true;
}

// Also runs after a failed Initialize, so each step has to cope with members that were never
// filled. The buffer is let go before the heaps that back its tiles.
void D3D12SharedMemory::Shutdown() {
  ResetTraceDownload();
  upload_pool_.reset();
  views_ = {};
  buffer_ = {};
  tile_heaps_.clear();
  ShutdownCommon();
}

void D3D12SharedMemory::ResetCache() {
  SharedMemory::ResetCache();
  upload_pool_->ReleaseAllPages();
}

void D3D12SharedMemory::OnSubmissionCompleted() {
  upload_pool_->RecycleCompletedPages(command_processor_.submission_completed());
}

// Granule numbers become byte offsets by shifting: first granule 3 with a count of 2 maps a heap
// of 8 MB at 12 MB into the buffer.
bool D3D12SharedMemory::AllocateSparseHostGpuMemoryRange(uint32_t first_granule,
                                                         uint32_t granule_count) {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const uint64_t size = uint64_t{granule_count} << kGranuleShift;
  const platform::ComPtr<ID3D12Heap> heap = util::CreateTileHeap(provider, size);
  if (!heap) {
    ZUB_ERROR(Gpu, "Shared memory: Failed to create a tile heap");
    return false;
  }
  // The heap holds the memory behind the mapped tiles, so it is kept until Shutdown.
  tile_heaps_.push_back(heap);

  util::MapTileHeap(provider, buffer(), uint64_t{first_granule} << kGranuleShift, heap.Get(), size);
  // Tile mappings are changed on the queue and not in a command list, so the command processor is
  // told about them separately.
  command_processor_.MarkQueueOperationsPending();
  return true;
}

void D3D12SharedMemory::OnSubmissionBegin() {
  SharedMemory::OnSubmissionBegin();
  // The early list runs ahead of the main one, so its tracking starts from the state the buffer
  // has now, before the main list records any barrier.
  state_at_begin_ = early_state_ = buffer_.state();
  early_uploads_.Reset();
}

// Returns the buffer to its state at the beginning of the submission, because the first barrier in
// the main list was recorded with that as its previous state. Without this step the two lists
// would disagree.
const DeferredCommandList& D3D12SharedMemory::FinishEarlyUploads() {
  TransitionEarlyBuffer(state_at_begin_);
  return early_uploads_.list();
}

void D3D12SharedMemory::TransitionEarlyBuffer(D3D12_RESOURCE_STATES state) {
  // The exchange yields the old state for the barrier while storing the new one for the next call.
  early_uploads_.QueueTransitionBarrier(buffer(), std::exchange(early_state_, state), state);
  early_uploads_.FlushQueuedBarriers();
}

// Splits each range by whether the submission has already used its pages. With pages 4 to 9
// requested and 6 and 7 used, those two go into the main list, and 4 to 5 and 8 to 9 go into the
// early one.
bool D3D12SharedMemory::UploadRanges(std::span<const PageRange> ranges) {
  CommandRecorder& recorder = command_processor_.recorder();
  bool succeeded = true;
  for (const PageRange pages : ranges) {
    used_pages().ForEachRun(pages, true, [&](PageRange used) {
      // Commands recorded so far may read the old contents of these pages, so the copy has to keep
      // its place after them.
      TransitionBuffer(D3D12_RESOURCE_STATE_COPY_DEST);
      recorder.FlushQueuedBarriers();
      succeeded = succeeded && UploadPages(used, recorder.list());
    });
    used_pages().ForEachRun(pages, false, [&](PageRange unused) {
      // Nothing recorded so far depends on these pages, so their copy can move ahead of the whole
      // submission and needs no barrier in the main list.
      TransitionEarlyBuffer(D3D12_RESOURCE_STATE_COPY_DEST);
      // After one failure the remaining uploads are skipped, and the result stays false.
      succeeded = succeeded && UploadPages(unused, early_uploads_.list());
    });
  }
  return succeeded;
}

bool D3D12SharedMemory::UploadPages(PageRange pages, DeferredCommandList& list) {
  auto [start, length] = BytesOf(pages);
  trace_writer_.WriteMemoryRead(start, length);
  while (length) {
    // The pool may give less than was asked for, so the loop goes on from where the last piece
    // ended. If a later piece fails, those before it stay recorded and marked valid.
    const ui::d3d12::UploadSpace space = upload_pool_->AcquirePartialUploadSpace(
        command_processor_.submission_current(), length, page_size());
    if (!space) {
      ZUB_ERROR(Gpu, "Shared memory: Failed to get an upload buffer");
      return false;
    }
    // Comes before the copy on purpose: if the range were marked afterwards, a guest write landing
    // between the two would pass for uploaded.
    MakeRangeValid(start, space.size, false);
    std::memcpy(space.data, memory().HostAddressOfPhysical(start), space.size);
    list.CopyBufferRegion(buffer(), start, space.buffer, space.offset, space.size);
    start += space.size;
    length -= space.size;
  }
  return true;
}

// Takes a range of any alignment and needs space for it in one piece. The copy goes into the main
// list, in order with the commands around it, and the validity of the pages is left as it was.
void D3D12SharedMemory::UploadBytes(ByteRange range) {
  if (!command_processor_.BeginSubmission(false)) return;
  const ui::d3d12::UploadSpace space =
      upload_pool_->AcquireUploadSpace(command_processor_.submission_current(), range.length, 1);
  if (!space) {
    ZUB_ERROR(Gpu, "Shared memory: Failed to get an upload buffer");
    return;
  }
  std::memcpy(space.data, memory().HostAddressOfPhysical(range.start), space.size);
  TransitionBuffer(D3D12_RESOURCE_STATE_COPY_DEST);
  CommandRecorder& recorder = command_processor_.recorder();
  recorder.FlushQueuedBarriers();
  recorder.list().CopyBufferRegion(buffer(), range.start, space.buffer, space.offset, space.size);
}

void D3D12SharedMemory::TransitionBuffer(D3D12_RESOURCE_STATES state) {
  buffer_.UseAs(state, command_processor_.recorder());
}

// Leaves the buffer as a copy source, so whoever uses it next has to ask for its own state. The
// destination must already be able to receive copies.
void D3D12SharedMemory::CopyTo(ID3D12Resource* destination, uint64_t destination_offset,
                               ByteRange range) {
  CommandRecorder& recorder = command_processor_.recorder();
  TransitionBuffer(D3D12_RESOURCE_STATE_COPY_SOURCE);
  recorder.FlushQueuedBarriers();
  recorder.list().CopyBufferRegion(destination, destination_offset, buffer(), range.start,
                                   range.length);
}

// Views.

void D3D12SharedMemory::CopyView(D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                 D3D12_CPU_DESCRIPTOR_HANDLE view) {
  util::CopyView(command_processor_.provider().GetDevice(), destination, view);
}

void D3D12SharedMemory::CopyRawSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  CopyView(destination, views_.RawSrv());
}

void D3D12SharedMemory::CopyRawUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  CopyView(destination, views_.RawUav());
}

void D3D12SharedMemory::CopyTypedSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                               uint32_t element_size_log2) {
  // For an element size without a typed view, the destination descriptor is left untouched.
  if (!BufferViews::HasTypedView(element_size_log2)) return;
  CopyView(destination, views_.TypedSrv(element_size_log2));
}

void D3D12SharedMemory::CopyTypedUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                               uint32_t element_size_log2) {
  if (!BufferViews::HasTypedView(element_size_log2)) return;
  CopyView(destination, views_.TypedUav(element_size_log2));
}

// Traces.

bool D3D12SharedMemory::InitializeTraceSubmitDownloads() {
  // Drops a download that was never completed, so the buffer and the ranges always belong to the
  // same request.
  ResetTraceDownload();
  std::vector<ByteRange> ranges = PrepareForTraceDownload();
  uint32_t size = 0;
  for (const ByteRange range : ranges) size += range.length;
  // False means that there is nothing to complete, either because no range needs a download or
  // because the buffer could not be created.
  if (size == 0) return false;
  trace_download_buffer_ = util::CreateReadbackBuffer(command_processor_.provider(), size);
  if (!trace_download_buffer_) {
    ZUB_ERROR(Gpu,
              "Shared memory: Failed to create a {} KB GPU-written memory download buffer for "
              "frame tracing",
              size >> 10);
    return false;
  }

  // Packs the ranges back to back: lengths 0x1000 and 0x2000 land at offsets 0 and 0x1000 of a
  // buffer of 0x3000 bytes.
  for (uint32_t offset = 0; const ByteRange range : ranges) {
    CopyTo(trace_download_buffer_.Get(), offset, range);
    offset += range.length;
  }
  trace_download_ranges_ = std::move(ranges);
  return true;
}

// The GPU must have finished the copies by now. The ranges are walked in the order they were
// packed, so adding up their lengths finds the bytes of each one.
void D3D12SharedMemory::InitializeTraceCompleteDownloads() {
  if (!trace_download_buffer_) return;
  if (const uint8_t* bytes = util::MapForReading(trace_download_buffer_.Get())) {
    for (const ByteRange range : trace_download_ranges_) {
      trace_writer_.WriteMemoryRead(range.start, range.length, bytes);
      bytes += range.length;
    }
  } else {
    ZUB_ERROR(
        Gpu,
        "Shared memory: Failed to map the GPU-written memory download buffer for frame tracing");
  }
  // Runs after a failed mapping too, so a download is tried only once.
  ResetTraceDownload();
}

void D3D12SharedMemory::ResetTraceDownload() {
  trace_download_buffer_.Reset();
  trace_download_ranges_.clear();
}

}  // namespace zub::graphics::d3d12
