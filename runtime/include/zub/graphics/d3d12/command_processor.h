// The guest's GPU on Direct3D 12.
//
// The processor owns the parts that do the work and says in which order they do it. All of them
// record through it, on the "GPU Commands" thread.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

#include "platform/d3d12.h"
#include "zub/graphics/command_processor.h"
#include "zub/graphics/d3d12/command_recorder.h"
#include "zub/graphics/d3d12/descriptor_handles.h"
#include "zub/graphics/d3d12/submission_timeline.h"

namespace zub::ui::d3d12 {
class D3D12Provider;
}

namespace zub::graphics::d3d12 {

class ConstantBuffers;
class D3D12PrimitiveProcessor;
class D3D12RenderTargetCache;
class D3D12SharedMemory;
class D3D12TextureCache;
class DescriptorHeaps;
class FrameProbes;
class GuestOutput;
class MemexportReadback;
class MemoryResidency;
class OcclusionQueries;
class PipelineCache;
class ResolveReadback;
class ResourceBindings;
class RootSignatures;
class ScratchBuffer;
class TitleWorkarounds;
class ViewportCache;
struct Draw;
struct Swap;
struct TransferPipelineKey;

class D3D12CommandProcessor final : public CommandProcessor {
 public:
  D3D12CommandProcessor(GraphicsSystem* graphics_system, system::KernelState* kernel_state);
  ~D3D12CommandProcessor() override;

  // Any thread.
  std::string DescribeBackend() const;
  // Any thread. With a graphics debugger attached, that captures the frame instead.
  void RequestFrameTrace(const std::filesystem::path& folder) override;

  void ResetCachedState() override;
  void InvalidateSharedMemory() override;
  void OpenShaderStorage(const std::filesystem::path& cache_root, uint32_t title_id,
                         bool blocking) override;
  void OnTracePlaybackMemoryWritten(uint32_t physical_start, uint32_t length) override;
  void LoadEdramSnapshot(const void* snapshot) override;

  // What the context is made of

  const ui::d3d12::D3D12Provider& provider() const { return provider_; }
  RegisterFile& register_file() const { return register_file_; }
  bool bindless() const { return bindless_; }
  bool edram_is_rov() const { return edram_is_rov_; }
  D3D12SharedMemory& shared_memory() const { return *shared_memory_; }
  D3D12RenderTargetCache& render_target_cache() const { return *render_target_cache_; }
  D3D12TextureCache& texture_cache() const { return *texture_cache_; }
  const SubmissionTimeline& timeline() const { return *timeline_; }
  // True while the title's own renderer draws. Then only draws that export to memory are executed
  // here.
  bool skips_raster() const;

  // Submissions and frames

  uint64_t submission_current() const { return timeline_->submission_current(); }
  uint64_t submission_completed() const { return timeline_->submission_completed(); }
  uint64_t frame_current() const { return timeline_->frame_current(); }
  uint64_t frame_completed() const { return timeline_->frame_completed(); }

  // Called before anything is recorded. A guest's command also opens a frame. False: the device is
  // lost.
  bool BeginSubmission(bool is_guest_command);
  // Ends the open submission. A swap also closes the frame.
  bool EndSubmission(bool is_swap);
  // Takes back what completed submissions held, after waiting for `await_submission`. Waiting for
  // the current one ends it.
  void CheckSubmissionFence(uint64_t await_submission);
  // Ends the open submission. False when the GPU did not get through everything.
  bool AwaitAllSubmissions();

  // Used by the readbacks, which answer the guest.
  using CommandProcessor::WritePhysical;

  // Called after tile mappings were changed on the queue.
  void MarkQueueOperationsPending() { timeline_->MarkQueueOperationsPending(); }
  // Holds a reference to an object that recorded commands may still use.
  void ReleaseAfterCurrentSubmission(IUnknown* object) {
    timeline_->ReleaseAfter(submission_current(), object);
  }

  // Recording

  CommandRecorder& recorder() { return recorder_; }

  // Labels for graphics debuggers, recorded only when these are wanted.
  void BeginDebugEvent(std::string_view text);
  void EndDebugEvent();
  void InsertDebugMarker(std::string_view text);

  // One buffer for everyone's temporary data. Null while somebody else has it.
  ID3D12Resource* RequestScratchGPUBuffer(uint32_t size, D3D12_RESOURCE_STATES state);
  void ReturnScratchGPUBuffer(ID3D12Resource* buffer, D3D12_RESOURCE_STATES state);

  // Stores which transfer pipelines were needed, so that the title's next start makes them.
  void StoreTransferPipelines(TransferPipelineKey key);

  // Descriptors

  // The descriptors are good for the current submission, and do not lie next to each other. Without
  // bindless resources a later call may bind another heap: ask for all that one command needs at
  // once.
  bool AllocateTransientViewDescriptors(std::span<DescriptorHandles> descriptors);

  // The functions that follow need bindless resources. An index is kNoBindlessIndex when the heap
  // is full, and is freed only when no submission in flight uses it.
  uint32_t AllocateViewBindlessIndex();
  void FreeViewBindlessIndex(uint32_t index);
  DescriptorHandles GetBindlessViewHandles(uint32_t index) const;

  DescriptorHandles GetSystemViewHandles(SystemView view) const {
    return GetBindlessViewHandles(static_cast<uint32_t>(view));
  }
  DescriptorHandles GetSharedMemoryTypedSrvHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(
        TypedSystemView(SystemView::kSharedMemoryTypedSrv, element_size_log2));
  }
  DescriptorHandles GetSharedMemoryTypedUavHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(
        TypedSystemView(SystemView::kSharedMemoryTypedUav, element_size_log2));
  }
  DescriptorHandles GetEdramTypedSrvHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(TypedSystemView(SystemView::kEdramTypedSrv, element_size_log2));
  }
  DescriptorHandles GetEdramTypedUavHandles(uint32_t element_size_log2) const {
    return GetSystemViewHandles(TypedSystemView(SystemView::kEdramTypedUav, element_size_log2));
  }

 private:
  // context.cpp
  bool SetupContext() override;
  bool SetupMemories();
  bool SetupDrawing();
  void WriteSystemViews();
  void TeardownContext() override;
  void RecordTraceInitialState() override;

  // submissions.cpp
  void OpenSubmission();
  void OpenFrame();
  bool Submit();
  void CloseFrame();
  void ClearCaches();
  void ReportDeviceLoss(HRESULT reason);
  void AfterPrimaryBuffer() override;

  // packets.cpp
  void WriteRegister(uint32_t index, uint32_t value) override;
  void WriteRegisterBlock(uint32_t first_index, std::span<const be_u32> values) override;
  bool OnConstantsWritten(uint32_t first_index, size_t count);
  void MakeCoherent() override;
  void ReportWrite(uint32_t physical_address, uint32_t size) override;
  void OnGammaTableWritten() override;
  void OnGammaPwlWritten() override;
  Shader* RegisterGuestShader(xenos::ShaderType type, uint32_t guest_address,
                              std::span<const be_u32> microcode) override;
  bool ExecutePacketType3_EVENT_WRITE_ZPD(pm4::Payload payload) override;
  void SettleReadbacks() override;
  void SettleReadbacksIn(uint32_t address, uint32_t size) override;
  bool TrySettleReadbacks() override;
  bool IssueCopy() override;
  void IssueSwap(uint32_t front_buffer_address, uint32_t width, uint32_t height) override;
  void OnSwapSuppressed() override;
  void Present(Swap& swap);
  bool RequestSwapTexture(Swap& swap);

  // draw.cpp. A step that answers a text has failed, for that reason.
  bool IssueDraw(xenos::PrimitiveType primitive_type, uint32_t index_count,
                 const IndexBufferInfo* index_buffer, bool major_mode_explicit) override;
  bool DropDraw(const Draw& draw, const char* reason);
  bool SkipDraw(const Draw& draw, const char* reason);
  void ChooseShaders(Draw& draw);
  void MakeRoomForExports(const Draw& draw);
  bool RecordDraw(Draw& draw);
  bool ProcessPrimitives(Draw& draw);
  bool UpdateRenderTargets(Draw& draw);
  void MarkPrecompiledDraw(const Draw& draw);
  bool BindState(Draw& draw, const std::atomic<ID3D12PipelineState*>& pipeline,
                 ID3D12RootSignature* root_signature);
  void ComputeViewportAndScissor(Draw& draw);
  void ApplyDynamicRasterState(const Draw& draw);
  bool UpdateBindings(const Draw& draw, ID3D12RootSignature* root_signature);
  const char* ApplyTopology(const Draw& draw);
  const char* RecordDrawCommand(const Draw& draw);
  ID3D12Resource* CopyIndicesToScratch(uint32_t guest_address, uint32_t size);

  const ui::d3d12::D3D12Provider& provider_;
  bool bindless_ = false;
  bool edram_is_rov_ = false;
  bool debug_markers_ = false;

  bool device_removed_ = false;
  bool submission_open_ = false;
  bool frame_open_ = false;
  bool is_first_frame_ = true;
  bool lacks_draws_ = false;  // any that have waited for their pipelines
  uint32_t primary_buffers_in_submission_ = 0;
  bool cache_clear_requested_ = false;
  std::atomic<bool> capture_requested_ = false;
  bool capturing_ = false;

  mutable std::mutex description_mutex_;
  std::string description_;

  CommandRecorder recorder_;
  const std::unique_ptr<FrameProbes> probes_;
  const std::unique_ptr<TitleWorkarounds> workarounds_;

  // The context. Each part may use those above it.
  std::unique_ptr<SubmissionTimeline> timeline_;
  std::unique_ptr<ScratchBuffer> scratch_buffer_;
  std::unique_ptr<DescriptorHeaps> descriptor_heaps_;
  std::unique_ptr<D3D12SharedMemory> shared_memory_;
  std::unique_ptr<D3D12RenderTargetCache> render_target_cache_;
  std::unique_ptr<RootSignatures> root_signatures_;
  std::unique_ptr<D3D12PrimitiveProcessor> primitive_processor_;
  std::unique_ptr<D3D12TextureCache> texture_cache_;
  std::unique_ptr<PipelineCache> pipeline_cache_;
  std::unique_ptr<ViewportCache> viewport_cache_;
  std::unique_ptr<ConstantBuffers> constant_buffers_;
  std::unique_ptr<ResourceBindings> bindings_;
  std::unique_ptr<MemoryResidency> residency_;
  std::unique_ptr<GuestOutput> guest_output_;
  std::unique_ptr<ResolveReadback> resolve_readback_;
  std::unique_ptr<MemexportReadback> memexport_readback_;
  std::unique_ptr<OcclusionQueries> occlusion_queries_;
};

}  // namespace zub::graphics::d3d12
