#include "zub/graphics/d3d12/shared_memory.h"

#include <cstring>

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
constexpr uint32_t kGranuleShift = 22;
constexpr uint32_t kTilesPerGranule =
    (1 << kGranuleShift) / D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;
constexpr uint32_t kUploadPageSize = 2 << 20;

constexpr uint32_t kSmallestElementLog2 = 2;
constexpr uint32_t kTypedViewCount = 3;

}  // namespace

D3D12SharedMemory::D3D12SharedMemory(D3D12CommandProcessor& command_processor,
                                     memory::Memory& memory, TraceWriter& trace_writer)
    : SharedMemory(memory), command_processor_(command_processor), trace_writer_(trace_writer) {}

D3D12SharedMemory::~D3D12SharedMemory() = default;

bool D3D12SharedMemory::Initialize() {
  InitializeCommon();
  if (!CreateBuffer() || !CreateViews()) {
    Shutdown();
    return false;
  }
  upload_pool_ = std::make_unique<ui::d3d12::D3D12UploadBufferPool>(command_processor_.provider(),
                                                                    kUploadPageSize);
  return true;
}

bool D3D12SharedMemory::CreateBuffer() {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const D3D12_RESOURCE_DESC desc =
      util::BufferDesc(kBufferSize, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  buffer_state_ = D3D12_RESOURCE_STATE_COPY_DEST;
  uav_writes_commit_needed_ = false;

  if (FLAGS(d3d12_tiled_shared_memory) && provider.GetTiledResourcesTier() != 0 &&
      !provider.GetGraphicsAnalysis()) {
    if (FAILED(provider.GetDevice()->CreateReservedResource(
            &desc, buffer_state_, nullptr, IID_PPV_ARGS(buffer_.ReleaseAndGetAddressOf())))) {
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
    buffer_ = util::CreateCommittedResource(provider.GetDevice(), D3D12_HEAP_TYPE_DEFAULT,
                                            provider.GetNonZeroedHeapFlag(), desc, buffer_state_);
    if (!buffer_) {
      ZUB_ERROR(Gpu, "Shared memory: Failed to create the {} MB buffer", kBufferMegabytes);
      return false;
    }
  }
  buffer_gpu_address_ = buffer_->GetGPUVirtualAddress();
  return true;
}

bool D3D12SharedMemory::CreateViews() {
  ID3D12Device* const device = command_processor_.provider().GetDevice();
  view_heap_ = util::CreateDescriptorHeap(device, D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                                          kViewCount, D3D12_DESCRIPTOR_HEAP_FLAG_NONE);
  if (!view_heap_) {
    ZUB_ERROR(Gpu, "Shared memory: Failed to create the descriptor heap for buffer views");
    return false;
  }
  util::WriteRawBufferSrv(device, View(kRawSrv), buffer(), kBufferSize);
  util::WriteRawBufferUav(device, View(kRawUav), buffer(), kBufferSize);
  for (uint32_t i = 0; i < kTypedViewCount; ++i) {
    const uint32_t elements = kBufferSize >> (kSmallestElementLog2 + i);
    const DXGI_FORMAT format = util::UintFormatOfSize(kSmallestElementLog2 + i);
    util::WriteTypedBufferSrv(device, View(kTypedSrvs + i), buffer(), format, elements);
    util::WriteTypedBufferUav(device, View(kTypedUavs + i), buffer(), format, elements);
  }
  return true;
}

void D3D12SharedMemory::Shutdown() {
  ResetTraceDownload();
  upload_pool_.reset();
  view_heap_.Reset();
  buffer_.Reset();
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

bool D3D12SharedMemory::AllocateSparseHostGpuMemoryRange(uint32_t first_granule,
                                                         uint32_t granule_count) {
  const ui::d3d12::D3D12Provider& provider = command_processor_.provider();
  const D3D12_HEAP_DESC desc{.SizeInBytes = uint64_t{granule_count} << kGranuleShift,
                             .Properties = {.Type = D3D12_HEAP_TYPE_DEFAULT},
                             .Flags = provider.GetNonZeroedHeapFlag() |
                                      D3D12_HEAP_FLAG_DENY_RT_DS_TEXTURES |
                                      D3D12_HEAP_FLAG_DENY_NON_RT_DS_TEXTURES};
  platform::ComPtr<ID3D12Heap> heap;
  if (FAILED(
          provider.GetDevice()->CreateHeap(&desc, IID_PPV_ARGS(heap.ReleaseAndGetAddressOf())))) {
    ZUB_ERROR(Gpu, "Shared memory: Failed to create a tile heap");
    return false;
  }
  tile_heaps_.push_back(heap);

  const D3D12_TILED_RESOURCE_COORDINATE start{.X = first_granule * kTilesPerGranule};
  const D3D12_TILE_REGION_SIZE size{.NumTiles = granule_count * kTilesPerGranule};
  const D3D12_TILE_RANGE_FLAGS range_flags = D3D12_TILE_RANGE_FLAG_NONE;
  const UINT heap_start = 0;
  provider.GetDirectQueue()->UpdateTileMappings(buffer(), 1, &start, &size, heap.Get(), 1,
                                                &range_flags, &heap_start, &size.NumTiles,
                                                D3D12_TILE_MAPPING_FLAG_NONE);
  command_processor_.MarkQueueOperationsPending();
  return true;
}

bool D3D12SharedMemory::UploadRanges(std::span<const PageRange> ranges) {
  TransitionBuffer(D3D12_RESOURCE_STATE_COPY_DEST);
  command_processor_.FlushQueuedBarriers();
  for (const PageRange pages : ranges) {
    auto [start, length] = BytesOf(pages);
    trace_writer_.WriteMemoryRead(start, length);
    while (length) {
      const ui::d3d12::UploadSpace space = upload_pool_->AcquirePartialUploadSpace(
          command_processor_.submission_current(), length, page_size());
      if (!space) {
        ZUB_ERROR(Gpu, "Shared memory: Failed to get an upload buffer");
        return false;
      }
      MakeRangeValid(start, space.size, false);
      std::memcpy(space.data, memory().HostAddressOfPhysical(start), space.size);
      command_processor_.deferred_command_list().CopyBufferRegion(buffer(), start, space.buffer,
                                                                  space.offset, space.size);
      start += space.size;
      length -= space.size;
    }
  }
  return true;
}

void D3D12SharedMemory::TransitionBuffer(D3D12_RESOURCE_STATES state) {
  if (state != buffer_state_) {
    command_processor_.QueueTransitionBarrier(buffer(), buffer_state_, state);
  } else if (uav_writes_commit_needed_) {
    command_processor_.QueueUavBarrier(buffer());
  }
  buffer_state_ = state;
  uav_writes_commit_needed_ = false;
}

void D3D12SharedMemory::MarkUavWritesCommitNeeded() {
  if (buffer_state_ == D3D12_RESOURCE_STATE_UNORDERED_ACCESS) uav_writes_commit_needed_ = true;
}

// Views.

D3D12_CPU_DESCRIPTOR_HANDLE D3D12SharedMemory::View(uint32_t index) const {
  return command_processor_.provider().OffsetViewDescriptor(
      view_heap_->GetCPUDescriptorHandleForHeapStart(), index);
}

void D3D12SharedMemory::CopyView(D3D12_CPU_DESCRIPTOR_HANDLE destination, uint32_t index) {
  command_processor_.provider().GetDevice()->CopyDescriptorsSimple(
      1, destination, View(index), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV);
}

void D3D12SharedMemory::CopyRawSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  CopyView(destination, kRawSrv);
}

void D3D12SharedMemory::CopyRawUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination) {
  CopyView(destination, kRawUav);
}

void D3D12SharedMemory::CopyTypedSrvDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                               uint32_t element_size_log2) {
  const uint32_t format = element_size_log2 - kSmallestElementLog2;
  if (format < kTypedViewCount) CopyView(destination, kTypedSrvs + format);
}

void D3D12SharedMemory::CopyTypedUavDescriptor(D3D12_CPU_DESCRIPTOR_HANDLE destination,
                                               uint32_t element_size_log2) {
  const uint32_t format = element_size_log2 - kSmallestElementLog2;
  if (format < kTypedViewCount) CopyView(destination, kTypedUavs + format);
}

// Traces.

bool D3D12SharedMemory::InitializeTraceSubmitDownloads() {
  ResetTraceDownload();
  std::vector<ByteRange> ranges = PrepareForTraceDownload();
  uint32_t size = 0;
  for (const ByteRange range : ranges) size += range.length;
  if (size == 0) return false;
  trace_download_buffer_ = util::CreateReadbackBuffer(command_processor_.provider(), size);
  if (!trace_download_buffer_) {
    ZUB_ERROR(Gpu,
              "Shared memory: Failed to create a {} KB GPU-written memory download buffer for "
              "frame tracing",
              size >> 10);
    return false;
  }

  TransitionBuffer(D3D12_RESOURCE_STATE_COPY_SOURCE);
  command_processor_.FlushQueuedBarriers();
  for (uint32_t offset = 0; const ByteRange range : ranges) {
    command_processor_.deferred_command_list().CopyBufferRegion(
        trace_download_buffer_.Get(), offset, buffer(), range.start, range.length);
    offset += range.length;
  }
  trace_download_ranges_ = std::move(ranges);
  return true;
}

void D3D12SharedMemory::InitializeTraceCompleteDownloads() {
  if (!trace_download_buffer_) return;
  void* mapping;
  if (SUCCEEDED(trace_download_buffer_->Map(0, nullptr, &mapping))) {
    const auto* bytes = static_cast<const uint8_t*>(mapping);
    for (const ByteRange range : trace_download_ranges_) {
      trace_writer_.WriteMemoryRead(range.start, range.length, bytes);
      bytes += range.length;
    }
    const D3D12_RANGE nothing_written{};
    trace_download_buffer_->Unmap(0, &nothing_written);
  } else {
    ZUB_ERROR(
        Gpu,
        "Shared memory: Failed to map the GPU-written memory download buffer for frame tracing");
  }
  ResetTraceDownload();
}

void D3D12SharedMemory::ResetTraceDownload() {
  trace_download_buffer_.Reset();
  trace_download_ranges_.clear();
}

}  // namespace zub::graphics::d3d12
