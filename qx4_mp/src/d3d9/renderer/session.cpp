/*
 * Owns the device and takes the guest's calls through a frame. A draw is copied into a snapshot,
 * given its shaders and constants, and appended as a command that refers to the snapshot by index.
 * DispatchRecord then either publishes the command to the worker or executes it at once, as
 * async_this_frame_ says. Whatever touches state that the worker also uses calls WaitForWorker
 * first. Present drains the recording, shows the picture and calls ResetFrame, which empties
 * everything for the next frame and chooses its mode.
 */
#include "session.h"

#include <algorithm>
#include <utility>

#include "d3d9/guest_memory.h"
#include "d3d9/renderer/flags.h"
#include "overlay/overlay.h"
#include "shaders/shader_cache.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

using platform::ComPtr;

constexpr uint64_t kFramesPerSummary = 600;

ComPtr<IDirect3DDevice9Ex> CreateDevice(HWND window, Extent size) {
  ComPtr<IDirect3D9Ex> direct3d;
  HRESULT result = Direct3DCreate9Ex(D3D_SDK_VERSION, direct3d.ReleaseAndGetAddressOf());
  if (FAILED(result)) {
    ZUB_ERROR(Gpu, "qx4_d3d9: Direct3DCreate9Ex failed ({:#x})", static_cast<uint32_t>(result));
    return nullptr;
  }

  D3DPRESENT_PARAMETERS parameters = {.BackBufferWidth = size.width,
                                      .BackBufferHeight = size.height,
                                      .BackBufferFormat = D3DFMT_A8R8G8B8,
                                      .BackBufferCount = 1,
                                      .SwapEffect = D3DSWAPEFFECT_DISCARD,
                                      .hDeviceWindow = window,
                                      .Windowed = true,
                                      .EnableAutoDepthStencil = true,
                                      .AutoDepthStencilFormat = D3DFMT_D24S8,
                                      .PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE};
  ComPtr<IDirect3DDevice9Ex> device;
  // The guest's threads, the UI thread and the worker can all reach the device, hence the
  // multithreaded flag. FPU_PRESERVE keeps Direct3D from lowering the floating-point precision of
  // the thread that calls it.
  result = direct3d->CreateDeviceEx(
      D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, window,
      D3DCREATE_HARDWARE_VERTEXPROCESSING | D3DCREATE_MULTITHREADED | D3DCREATE_FPU_PRESERVE,
      &parameters, nullptr, device.ReleaseAndGetAddressOf());
  if (FAILED(result)) {
    ZUB_ERROR(Gpu, "qx4_d3d9: CreateDeviceEx failed ({:#x})", static_cast<uint32_t>(result));
    return nullptr;
  }
  ZUB_INFO(Gpu, "qx4_d3d9: device created ({}x{})", size.width, size.height);
  return device;
}

uint32_t MaxAnisotropyOf(IDirect3DDevice9Ex& device) {
  D3DCAPS9 caps{};
  // If the query fails, the zeroed caps lead to 1, which means no anisotropy.
  device.GetDeviceCaps(&caps);
  if (!(caps.TextureFilterCaps & D3DPTFILTERCAPS_MINFANISOTROPIC)) return 1;
  return std::max<uint32_t>(caps.MaxAnisotropy, 1);
}

}  // namespace

// The device's life

std::unique_ptr<Renderer::Session> Renderer::Session::Open(std::unique_ptr<OutputWindow> output) {
  // The window and size are read before the output moves into the session. On failure the output
  // is destroyed together with this function's argument.
  ComPtr<IDirect3DDevice9Ex> device = CreateDevice(output->window().NativeHandle(), output->size());
  if (!device) return nullptr;
  const uint32_t max_anisotropy = MaxAnisotropyOf(*device);
  ZUB_INFO(Gpu, "qx4_d3d9: max anisotropy {}", max_anisotropy);
  ShaderCache::Get().Initialize(device.Get());
  return std::unique_ptr<Session>(
      new Session(std::move(output), std::move(device), max_anisotropy));
}

// The later initialisers read the members output_ and device_, because the parameters have been
// moved from. Those two must therefore be declared before the executor and the target size.
Renderer::Session::Session(std::unique_ptr<OutputWindow> output, ComPtr<IDirect3DDevice9Ex> device,
                           uint32_t max_anisotropy)
    : output_(std::move(output)),
      device_(std::move(device)),
      shaders_(profiler_),
      executor_(*device_, output_->size(), max_anisotropy, profiler_),
      worker_([this](size_t record) { executor_.ExecuteCommand(recording_, record); }),
      recorded_target_size_(output_->size()) {
  Overlay::Get().Initialize(device_.Get(), &output_->window());
  ResourceTracker& tracker = ResourceTracker::Get();
  tracker.Initialize(device_.Get());
  ComPtr<IDirect3DSurface9> back_buffer;
  device_->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back_buffer.ReleaseAndGetAddressOf());
  tracker.SetBackBuffer(back_buffer.Get(), output_->size().width, output_->size().height);
  // ResetFrame comes first, as it sets async_this_frame_, which BeginFrame reads when it waits for
  // the worker.
  ResetFrame();
  BeginFrame();
}

Renderer::Session::~Session() {
  // The worker's commands use the tracker's resources and the cache's shaders, so it must be idle
  // before these are shut down. The device is a member and outlives this body.
  WaitForWorker();
  Overlay::Get().Shutdown();
  ResourceTracker::Get().Shutdown();
  ShaderCache::Get().Shutdown();
}

// Recording

void Renderer::Session::BeginFrame() {
  // The tracker, the cache and the executor change below, which must not happen under a command
  // that is still running.
  WaitForWorker();
  ResourceTracker::Get().AdvanceFrame();
  ShaderCache::Get().PollDebugRebuild();
  executor_.BeginFrame();
}

void Renderer::Session::CaptureDirtyMasks(const GuestDevice& device) {
  shaders_.NoteDirtyMasks(device);
  profiler_.NoteDirtyMasks(device);
}

void Renderer::Session::ResolveShaders(uint32_t device_address, const GuestDevice& device,
                                       DrawStateSnapshot& draw) {
  // A miss does not stop the recording: the command is still made, but its snapshot has no shader
  // records.
  if (!shaders_.ResolveShadersAndConstants(device_address, device, draw, recording_.arenas)) {
    shaders_.ReportCacheMiss(draw, recorded_target_size_.width, recorded_target_size_.height);
  }
}

template <class Complete>
void Renderer::Session::RecordDraw(uint32_t device_address, const DrawRange& range,
                                   Complete complete) {
  // Counted before anything can fail, so the summary's submitted draws include the dropped ones.
  CountSubmittedDraw();
  const auto* const device = GuestRecordAt<GuestDevice>(device_address);
  if (!device) return ReportDroppedDraw("no device");
  // Must precede the new snapshot, which could otherwise move the array while the worker reads it.
  MakeRoom();
  profiler_.Begin(FrameProfiler::kRecording);
  profiler_.CountRecordedDraw(range);
  // The size before the insertion is the new snapshot's index: with three snapshots present, the
  // new one is 3. Commands keep the index because a pointer would not survive growth of the array.
  const uint32_t index = recording_.snapshots.size();
  DrawStateSnapshot& draw = recording_.snapshots.emplace_back(*device, range);
  ResolveShaders(device_address, *device, draw);
  // Without a command the draw is dropped. Its snapshot stays in the recording, but nothing refers
  // to it.
  const std::optional<CommandRecord> record = complete(draw, index);
  profiler_.Begin(FrameProfiler::kOther);
  if (record) DispatchRecord(*record);
  profiler_.Begin(FrameProfiler::kGuestWork);
}

void Renderer::Session::DrawIndexed(uint32_t device, const DrawRange& range) {
  RecordDraw(device, range, [](DrawStateSnapshot& draw, uint32_t index) {
    // The key is built from the index buffer's address, so only draws with an index buffer of the
    // device get one.
    draw.draw_key = DrawKeyOf(draw);
    return DrawCommand{index};
  });
}

void Renderer::Session::DrawVertices(uint32_t device, const DrawRange& range) {
  RecordDraw(device, range,
             [](const DrawStateSnapshot&, uint32_t index) { return VertexDrawCommand{index}; });
}

void Renderer::Session::DrawUserVertices(uint32_t device, const DrawRange& range,
                                         const UserVertices& vertices,
                                         const std::optional<UserIndices>& indices) {
  RecordDraw(device, range,
             [&](const DrawStateSnapshot& draw, uint32_t index) -> std::optional<CommandRecord> {
               // The arrays are converted during the guest's call, since they belong to the
               // caller, who may reuse them as soon as it returns.
               const std::optional<UserData> data = TakeUserData(draw, vertices, indices);
               if (!data) return std::nullopt;
               return UserDrawCommand{index, *data};
             });
}

std::optional<UserData> Renderer::Session::TakeUserData(const DrawStateSnapshot& draw,
                                                        const UserVertices& vertices,
                                                        const std::optional<UserIndices>& indices) {
  const auto drop = [](const char* reason) {
    ReportDroppedDraw(reason);
    return std::nullopt;
  };
  ResourceTracker& tracker = ResourceTracker::Get();
  const DrawStateSnapshot::Shader& shader = draw.shaders[kVertexStage];
  const VertexLayout* const layout = tracker.GetUserVertexLayout(
      draw.vertex_declaration, shader.object, shader.variant, vertices.stride, draw.stream_strides);
  if (!layout) return drop("no vertex layout");

  // The command keeps pointers to the arrays it takes here, so they must stay in place until it
  // has been executed. The second call of Next below must not move the first array.
  std::vector<uint8_t>& host_vertices = recording_.user_arrays.Next();
  // The same strips go into the primitive count and into the copying of the indices, so both agree
  // on how the strips are split.
  const std::optional<SplitStrips> strips = indices ? draw.split_strips() : std::nullopt;
  UserData data = {.primitives = PrimitivesOf(draw.range.primitive_type, draw.range.count, strips),
                   .layout = layout,
                   .vertices = &host_vertices,
                   .vertex_count = vertices.count};
  // The result is the stride of the converted vertices, which may differ from the guest's. Zero
  // means that there was nothing to convert.
  data.stride = tracker.ConvertUserVertices(vertices.address, vertices.count, vertices.stride,
                                            *layout, host_vertices);
  if (!data.stride) return drop("its call brings no vertices");
  if (!indices) return data;

  std::vector<uint8_t>& host_indices = recording_.user_arrays.Next();
  if (!tracker.CopyUserIndices(indices->address, draw.range.count, indices->index_size, strips,
                               host_indices)) {
    return drop("its call brings no indices");
  }
  data.indices = &host_indices;
  data.index_size = indices->index_size;
  return data;
}

void Renderer::Session::Record(const CommandRecord& record) {
  MakeRoom();
  DispatchRecord(record);
}

void Renderer::Session::RecordTarget(const RenderTargetCommand& command) {
  const auto& [address, object] = command.surface;
  // Follows the recording and not the worker, which may still be at an earlier target. Unbinding
  // target 0 keeps the last size, which is reported with a shader cache miss.
  if (command.index == 0 && address) recorded_target_size_ = {object.width(), object.height()};
  Record(command);
}

void Renderer::Session::RecordResolve(ResolveCommand command) {
  if (command.dest_texture) {
    ResourceTracker& tracker = ResourceTracker::Get();
    const TextureFetchDesc destination = DecodeTextureFetch(command.destination);
    // The tracker is asked while the resolve is recorded, and its answers travel with the command
    // to the thread that executes it.
    command.writes_before = tracker.WatchResolve(destination);
    command.writeback = tracker.WantResolveWriteback(destination);
  }
  Record(command);
  // The guest is about to read the pixels that the resolve writes back.
  if (command.writeback) WaitForWorker();
}

// Has a full recording executed, and the rest of the frame without the worker: the recording's
// arrays would move while it reads them.
void Renderer::Session::MakeRoom() {
  // Nothing needs to be done in a synchronous frame, where no worker reads the arrays.
  if (!async_this_frame_ || !recording_.is_full()) return;
  WaitForWorker();
  // Cleared only after the wait, because WaitForWorker returns at once when the flag is false.
  async_this_frame_ = false;
  if (static Once once; once.Take()) {
    ZUB_WARN(Gpu, "qx4_d3d9: command buffer full ({} draws) -- rest of frame runs synchronously",
             recording_.snapshots.size());
  }
}

void Renderer::Session::DispatchRecord(const CommandRecord& record) {
  recording_.records.push_back(record);
  // The record is in place before the worker hears of it. Publish takes a count and the executor
  // an index: with five records, 5 is published, or record 4 is executed here.
  if (async_this_frame_) return worker_.Publish(recording_.records.size());
  executor_.ExecuteCommand(recording_, recording_.records.size() - 1);
  recording_.DropExecuted();
}

void Renderer::Session::WaitForWorker() {
  if (!async_this_frame_) return;
  // Begin returns the work that was being timed, which is resumed below, so the wait is not
  // charged to it.
  const FrameProfiler::Work interrupted = profiler_.Begin(FrameProfiler::kWaiting);
  worker_.WaitUntilIdle();
  profiler_.Begin(interrupted);
}

// The end of a frame

void Renderer::Session::Present() {
  // From here on this thread uses the executor and the device itself, so every recorded command
  // has to be finished.
  WaitForWorker();
  executor_.EndFrame();
  profiler_.Begin(FrameProfiler::kOther);
  // The overlay sets device states without the executor's knowledge. If it drew, the cached states
  // no longer match the device.
  if (Overlay::Get().Draw(executor_.picker())) executor_.InvalidateStateCache();
  profiler_.Begin(FrameProfiler::kPresenting);
  device_->PresentEx(nullptr, nullptr, nullptr, nullptr, 0);
  // The profiler reads the recording and the frame's mode, so this must come before ResetFrame
  // clears both.
  profiler_.EndFrame(recording_, async_this_frame_, worker_.TakeIdleNs());
  ResetFrame();

  // Counts first, so the summary comes with frames 600, 1200 and so on, not with the first.
  if (++frames_presented_ % kFramesPerSummary != 0) return;
  ZUB_INFO(Gpu, "qx4_d3d9: frame {}, draws {}/{} submitted, {} shader-cache misses",
           frames_presented_, executor_.draws_executed(), draws_submitted_,
           shaders_.cache_misses());
  ResourceTracker::Get().LogCacheStats();
}

// Needs an idle worker, as it empties the arrays that the worker reads and rewinds the worker to
// match. The flags are read here only, so a change takes effect with the next frame and not in the
// middle of one. This also ends the synchronous mode that a full recording has caused.
void Renderer::Session::ResetFrame() {
  recording_.Reset();
  shaders_.ForgetShaders();
  worker_.Rewind();
  async_this_frame_ = FLAGS(qx4_d3d9_async);
  profiler_.Enable(FLAGS(qx4_d3d9_profile));
}

}  // namespace qx4::d3d9
