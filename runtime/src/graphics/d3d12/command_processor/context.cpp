// Making the parts of the command processor, what is handed through to them, and taking them down.

#include "command_processor/descriptor_heaps.h"
#include "command_processor/root_signatures.h"
#include "command_processor/scratch_buffer.h"
#include "diagnostics/frame_probes.h"
#include "draw/constant_buffers.h"
#include "draw/memory_residency.h"
#include "draw/resource_bindings.h"
#include "draw/title_workarounds.h"
#include "draw/viewport_cache.h"
#include "guest_output/guest_output.h"
#include "pipeline_cache/pipeline_cache.h"
#include "readback/memexport_readback.h"
#include "readback/occlusion_queries.h"
#include "readback/resolve_readback.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/primitive_processor.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/graphics_system.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

// Serves as the whole description until the set-up is done, and as its first part from then on.
constexpr std::string_view kBackendName = "Direct3D 12";
// Longer marker texts are cut to this many characters. With its terminating zero, the longest
// takes 256 bytes in the command list.
constexpr size_t kMaxMarkerLength = 255;

// Passes the result through, so that a step can be checked and its failure logged within one
// condition.
bool Require(bool succeeded, std::string_view part) {
  if (!succeeded) ZUB_ERROR(Gpu, "Failed to initialize {}", part);
  return succeeded;
}

ResolutionScale ChooseResolutionScale(const ui::d3d12::D3D12Provider& provider) {
  ResolutionScale scale;
  const bool is_as_asked = TextureCache::ReadDrawResolutionScaleFlags(scale);
  // The fitting stands first in the condition so that it runs even when the flags were already
  // found wanting. Either failure leads to the warning, which names the scale after the reduction.
  if (!D3D12TextureCache::FitResolutionScaleToDevice(scale, provider) || !is_as_asked) {
    ZUB_WARN(Gpu,
             "The requested draw resolution scale is not supported by the device or the emulator, "
             "reducing to {}x{}",
             scale.x, scale.y);
  }
  return scale;
}

// A scale of 2x2 with the ROV path gives "Direct3D 12 - ROV 2x2"; without scaling the last part is
// left out.
std::string Describe(bool edram_is_rov, ResolutionScale scale) {
  std::string text = fmt::format("{} - {}", kBackendName, edram_is_rov ? "ROV" : "RTV/DSV");
  if (scale.is_scaled()) text += fmt::format(" {}x{}", scale.x, scale.y);
  return text;
}

}  // namespace

// The provider is cast without a check, so the graphics system must be one that runs on D3D12. The
// probes and workarounds are made here rather than in SetupContext, and so outlive a teardown of
// the context.
D3D12CommandProcessor::D3D12CommandProcessor(GraphicsSystem* graphics_system,
                                             system::KernelState* kernel_state)
    : CommandProcessor(graphics_system, kernel_state),
      provider_(static_cast<const ui::d3d12::D3D12Provider&>(*graphics_system->provider())),
      description_(kBackendName),
      probes_(std::make_unique<FrameProbes>(*this, register_file_)),
      workarounds_(std::make_unique<TitleWorkarounds>(register_file_)) {
  legacy_memexport_flag_name_ = "d3d12_readback_memexport";
}

// Defined here and not inline, because deleting through a unique_ptr needs the complete type of
// what it holds.
D3D12CommandProcessor::~D3D12CommandProcessor() = default;

// Makes the parts in the order in which they need each other, and stops with false at the first
// required one that fails. TeardownContext copes with a context that was left half made.
bool D3D12CommandProcessor::SetupContext() {
  if (!Require(CommandProcessor::SetupContext(), "base command processor context")) return false;
  debug_markers_ = IsGpuDebugMarkersEnabled();
  // Bindless needs both the flag and a device of resource binding tier 2 or higher. The choice is
  // handed to the heaps, caches and root signatures made below, so it must not change while they
  // live.
  bindless_ =
      FLAGS(d3d12_bindless) && provider_.GetResourceBindingTier() >= D3D12_RESOURCE_BINDING_TIER_2;

  // The timeline comes first, since the descriptor heaps and the constant buffers are given a
  // reference to it.
  timeline_ = std::make_unique<SubmissionTimeline>();
  if (!timeline_->Initialize(provider_.GetDevice(), provider_.GetDirectQueue())) return false;
  scratch_buffer_ = std::make_unique<ScratchBuffer>(*this);
  descriptor_heaps_ =
      std::make_unique<DescriptorHeaps>(provider_, *timeline_, recorder_, bindless_);
  // The order matters: the memories need the heaps for their views, and the drawing parts need the
  // shared memory, the render target cache and the choice of EDRAM path that SetupMemories makes.
  if (!descriptor_heaps_->Initialize() || !SetupMemories() || !SetupDrawing()) return false;

  guest_output_ = std::make_unique<GuestOutput>(*this);
  if (!guest_output_->Initialize()) return false;
  resolve_readback_ = std::make_unique<ResolveReadback>(*this, *probes_);
  memexport_readback_ = std::make_unique<MemexportReadback>(*this);
  occlusion_queries_ = std::make_unique<OcclusionQueries>(*this);
  occlusion_queries_->InitializeOcclusionQueryResources();

  // DescribeBackend takes the same lock, so a reader on another thread gets either the old text or
  // the new one, not a half-written string.
  const std::lock_guard lock(description_mutex_);
  description_ = Describe(edram_is_rov_, texture_cache_->draw_resolution_scale());
  return true;
}

// Makes the guest's two memories: physical memory and the EDRAM.
bool D3D12CommandProcessor::SetupMemories() {
  const ResolutionScale scale = ChooseResolutionScale(provider_);
  shared_memory_ = std::make_unique<D3D12SharedMemory>(*this, memory_, trace_writer_);
  if (!Require(shared_memory_->Initialize(), "shared memory")) return false;
  render_target_cache_ = std::make_unique<D3D12RenderTargetCache>(
      register_file_, memory_reader_, trace_writer_, scale, *this, bindless_);
  if (!Require(render_target_cache_->Initialize(), "the render target cache")) return false;
  // The path is asked of the cache after its initialization, and then decides which root
  // signatures SetupDrawing makes.
  edram_is_rov_ = render_target_cache_->RenderTargetPathInUse() == RenderTargetPath::kRov;
  // The system views describe the shared memory and the EDRAM buffer, so they can be written no
  // earlier than here.
  if (bindless_) WriteSystemViews();
  return true;
}

bool D3D12CommandProcessor::SetupDrawing() {
  root_signatures_ = std::make_unique<RootSignatures>(provider_, bindless_, edram_is_rov_);
  if (!root_signatures_->Initialize()) return false;
  primitive_processor_ = std::make_unique<D3D12PrimitiveProcessor>(
      register_file_, memory_, memory_reader_, *shared_memory_, *this);
  if (!Require(primitive_processor_->CreateResources(), "the geometric primitive processor")) {
    return false;
  }
  // The scale is taken from the render target cache instead of being chosen again, so that render
  // targets and textures agree on it.
  const ResolutionScale scale = render_target_cache_->draw_resolution_scale();
  texture_cache_ =
      std::make_unique<D3D12TextureCache>(register_file_, *shared_memory_, scale, *this, bindless_);
  if (!Require(texture_cache_->Initialize(), "the texture cache")) return false;

  // The pipeline cache holds on to the root signatures, and the bindings below to the heaps and
  // the constant buffers, so those have to exist already.
  pipeline_cache_ = std::make_unique<PipelineCache>(*this, *root_signatures_);
  viewport_cache_ = std::make_unique<ViewportCache>();
  constant_buffers_ = std::make_unique<ConstantBuffers>(provider_, *timeline_, register_file_);
  bindings_ = std::make_unique<ResourceBindings>(*this, *descriptor_heaps_, *constant_buffers_);
  residency_ = std::make_unique<MemoryResidency>(register_file_, *shared_memory_);
  return true;
}

// Writes the system views, but for two kinds: the guest output writes those of the gamma ramps, and
// the texture cache the null textures.
void D3D12CommandProcessor::WriteSystemViews() {
  using enum SystemView;
  ID3D12Device* device = provider_.GetDevice();
  const auto place = [this](SystemView view) { return GetSystemViewHandles(view).cpu; };

  // The null views have no resource and a size of 0, which gives a shader something valid to be
  // pointed at where there is no buffer.
  ui::d3d12::util::WriteRawBufferSrv(device, place(kNullRawSrv), nullptr, 0);
  ui::d3d12::util::WriteRawBufferUav(device, place(kNullRawUav), nullptr, 0);

  shared_memory_->CopyRawSrvDescriptor(place(kSharedMemoryRawSrv));
  shared_memory_->CopyRawUavDescriptor(place(kSharedMemoryRawUav));
  render_target_cache_->CopyEdramRawSrvTo(place(kEdramRawSrv));
  render_target_cache_->CopyEdramRawUavTo(place(kEdramRawUav));
  // The typed views come in elements of 4, 8 and 16 bytes, as 1 << 2, 1 << 3 and 1 << 4.
  for (const uint32_t size_log2 : {2, 3, 4}) {
    shared_memory_->CopyTypedSrvDescriptor(GetSharedMemoryTypedSrvHandles(size_log2).cpu,
                                           size_log2);
    shared_memory_->CopyTypedUavDescriptor(GetSharedMemoryTypedUavHandles(size_log2).cpu,
                                           size_log2);
    render_target_cache_->CopyEdramTypedSrvTo(GetEdramTypedSrvHandles(size_log2).cpu, size_log2);
    render_target_cache_->CopyEdramTypedUavTo(GetEdramTypedUavHandles(size_log2).cpu, size_log2);
  }
}

// Waits for the GPU, then destroys the parts in the reverse of the order in which they were made,
// because later ones hold references to earlier ones. Resetting a part that was not made does
// nothing, so this also serves after a failed set-up.
void D3D12CommandProcessor::TeardownContext() {
  // A context whose set-up has failed has submitted nothing, and has no occlusion queries.
  if (occlusion_queries_) AwaitAllSubmissions();

  occlusion_queries_.reset();
  memexport_readback_.reset();
  resolve_readback_.reset();
  guest_output_.reset();
  residency_.reset();
  bindings_.reset();
  constant_buffers_.reset();
  viewport_cache_.reset();
  pipeline_cache_.reset();
  texture_cache_.reset();
  primitive_processor_.reset();
  root_signatures_.reset();
  render_target_cache_.reset();
  shared_memory_.reset();
  descriptor_heaps_.reset();
  scratch_buffer_.reset();
  timeline_.reset();

  // Drops commands, barriers and cached bindings that may still name objects destroyed above.
  recorder_ = {};
  device_removed_ = submission_open_ = frame_open_ = capturing_ = false;
  // The base context goes last, as it was set up first.
  CommandProcessor::TeardownContext();
}

std::string D3D12CommandProcessor::DescribeBackend() const {
  const std::lock_guard lock(description_mutex_);
  return description_;
}

// Leaves the clearing of the caches to a later point by means of a flag, but forgets the vertex
// buffers at once. The context must be set up, since residency_ is used without a check.
void D3D12CommandProcessor::ResetCachedState() {
  residency_->ForgetVertexBuffers();
  cache_clear_requested_ = true;
}

// The vertex buffers are forgotten together with the pages, or a draw could take a buffer for
// resident although its pages have become invalid.
void D3D12CommandProcessor::InvalidateSharedMemory() {
  residency_->ForgetVertexBuffers();
  shared_memory_->InvalidateAllPages();
}

void D3D12CommandProcessor::OpenShaderStorage(const std::filesystem::path& cache_root,
                                              uint32_t title_id, bool blocking) {
  pipeline_cache_->InitializeShaderStorage(cache_root, title_id, blocking);
}

void D3D12CommandProcessor::StoreTransferPipelines(TransferPipelineKey key) {
  pipeline_cache_->StoreTransferPipelines(key);
}

// With a graphics analysis interface at hand, this sets a flag for a later capture and leaves the
// folder unused. Otherwise the base class records its own trace into the folder.
void D3D12CommandProcessor::RequestFrameTrace(const std::filesystem::path& folder) {
  if (provider_.GetGraphicsAnalysis()) {
    capture_requested_ = true;
  } else {
    CommandProcessor::RequestFrameTrace(folder);
  }
}

// Works in three steps: record the downloads of the EDRAM and the shared memory, wait for the GPU,
// then read the results. If no submission can be opened, the trace keeps what the base class has
// written.
void D3D12CommandProcessor::RecordTraceInitialState() {
  CommandProcessor::RecordTraceInitialState();
  if (!BeginSubmission(false)) return;
  // The trace has to see the vertex buffers uploaded, so they are uploaded again.
  residency_->ForgetVertexBuffers();
  const bool has_edram = render_target_cache_->InitializeTraceSubmitDownloads();
  const bool has_memory = shared_memory_->InitializeTraceSubmitDownloads();
  if (!has_edram && !has_memory) return;
  // One wait serves both downloads, which is why both are recorded before it. Their data can't be
  // read until the GPU has finished the copies.
  AwaitAllSubmissions();
  if (has_edram) render_target_cache_->InitializeTraceCompleteDownloads();
  if (has_memory) shared_memory_->InitializeTraceCompleteDownloads();
}

// Memory written by the trace player has to be reported by hand to each holder of data derived
// from it: the vertex buffer records, the shared memory and the primitive processor.
void D3D12CommandProcessor::OnTracePlaybackMemoryWritten(uint32_t physical_start, uint32_t length) {
  residency_->ForgetVertexBuffers();
  shared_memory_->OnPhysicalMemoryInvalidated(physical_start, length, true);
  primitive_processor_->OnCacheMemoryInvalidated(physical_start, length, true);
}

void D3D12CommandProcessor::LoadEdramSnapshot(const void* snapshot) {
  // Restoring records GPU commands, so it needs an open submission; if none can be opened, the
  // snapshot is not loaded.
  if (BeginSubmission(true)) render_target_cache_->RestoreEdramSnapshot(snapshot);
}

void D3D12CommandProcessor::BeginDebugEvent(std::string_view text) {
  if (debug_markers_) recorder_.list().BeginEvent(text.substr(0, kMaxMarkerLength));
}

void D3D12CommandProcessor::EndDebugEvent() {
  if (debug_markers_) recorder_.list().EndEvent();
}

void D3D12CommandProcessor::InsertDebugMarker(std::string_view text) {
  if (debug_markers_) recorder_.list().SetMarker(text.substr(0, kMaxMarkerLength));
}

// Gives null outside a submission, so callers have to check the result before they use it.
ID3D12Resource* D3D12CommandProcessor::RequestScratchGPUBuffer(uint32_t size,
                                                               D3D12_RESOURCE_STATES state) {
  return submission_open_ ? scratch_buffer_->Request(size, state) : nullptr;
}

void D3D12CommandProcessor::ReturnScratchGPUBuffer(ID3D12Resource* buffer,
                                                   D3D12_RESOURCE_STATES state) {
  scratch_buffer_->Return(buffer, state);
}

// False means that the descriptors could not be had, and the caller must not use the handles. Like
// the bindless methods below, this needs descriptor_heaps_ to have been made.
bool D3D12CommandProcessor::AllocateTransientViewDescriptors(
    std::span<DescriptorHandles> descriptors) {
  return descriptor_heaps_->AllocateTransientViews(descriptors);
}

uint32_t D3D12CommandProcessor::AllocateViewBindlessIndex() {
  return descriptor_heaps_->bindless_views().Allocate();
}

void D3D12CommandProcessor::FreeViewBindlessIndex(uint32_t index) {
  descriptor_heaps_->bindless_views().Free(index);
}

DescriptorHandles D3D12CommandProcessor::GetBindlessViewHandles(uint32_t index) const {
  return descriptor_heaps_->bindless_views()[index];
}

}  // namespace zub::graphics::d3d12
