// The course of a frame, and of each kind of draw.

#include "execution/command_executor.h"

#include <algorithm>
#include <bit>

#include "d3d9/resources/primitives.h"
#include "d3d9/timing.h"
#include "override_support.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// The counter is tested before it is raised, so the 1st, 2001st and 4001st failures are logged.
constexpr uint64_t kFailuresPerMessage = 2000;

// Joins the call operators of several lambdas in one object, from which std::visit picks by the
// record's type. A record type without a handler does not compile.
template <class... Handlers>
struct Overloaded : Handlers... {
  using Handlers::operator()...;
};
template <class... Handlers>
Overloaded(Handlers...) -> Overloaded<Handlers...>;

}  // namespace

void ReportDroppedDraw(const char* reason) {
  // The key is the address of the reason, not its text. A buffer that is filled anew with other
  // text would count as reported already.
  static OncePerKey reported(32);
  if (reported.Take(reinterpret_cast<uintptr_t>(reason))) {
    ZUB_WARN(Gpu, "qx4_d3d9: draw dropped: {}", reason);
  }
}

// Members are built in the order of their declaration, not of this list. state_ has to stay
// declared before targets_ and picker_, which are given a reference to it.
CommandExecutor::CommandExecutor(IDirect3DDevice9Ex& device, Extent output_size,
                                 uint32_t max_anisotropy, FrameProfiler& profiler)
    : device_(device),
      max_anisotropy_(max_anisotropy),
      profiler_(profiler),
      state_(device),
      targets_(device, state_, output_size),
      constants_(device, profiler),
      aids_(device, profiler),
      picker_(device, state_) {}

void CommandExecutor::BeginFrame() {
  // Arming comes first, because the aids are told whether the picker is busy in this frame.
  picker_.ArmIfRequested();
  aids_.BeginFrame(picker_.is_busy());
  device_.BeginScene();
}

void CommandExecutor::EndFrame() {
  picker_.Collect();
  device_.EndScene();
  targets_.ShowFrontBuffer();
  // The textures are bound anew in the next frame, where the same fetch constants may stand for
  // others.
  bound_textures_.sampler_mask = 0;
}

// The three memories have to go together. If the bound textures were kept, BindTextures would skip
// a matching draw and nothing would be set again.
void CommandExecutor::InvalidateStateCache() {
  state_.Invalidate();
  constants_.Forget();
  // No draw with textures matches a mask of 0, and one without textures returns from BindTextures
  // before the comparison.
  bound_textures_.sampler_mask = 0;
}

void CommandExecutor::ExecuteCommand(const DrawRecording& recording, size_t record) {
  // Draw commands hold an index into the recording's snapshots. The result refers into the
  // recording, which has to stay unchanged until the command is done.
  const auto draw_of = [&](const auto& command) -> const DrawStateSnapshot& {
    return recording.snapshots[command.snapshot];
  };
  std::visit(
      Overloaded{[&](const DrawCommand& draw) { ExecuteDraw(draw_of(draw)); },
                 [&](const VertexDrawCommand& draw) { DrawVertices(draw_of(draw)); },
                 [&](const UserDrawCommand& draw) { DrawUserData(draw_of(draw), draw.data); },
                 [&](const ClearCommand& clear) { targets_.Clear(clear); },
                 [&](const ResolveCommand& resolve) { ExecuteResolve(resolve); },
                 [&](const RenderTargetCommand& bind) { targets_.Bind(bind); },
                 [&](const DepthStencilCommand& bind) { targets_.Bind(bind); }},
      recording.records[record]);
}

void CommandExecutor::ExecuteResolve(const ResolveCommand& command) {
  targets_.ResolveCopy(command);
  // Stands between the two steps, so that no value remembered from before the copy can hold back a
  // setting that the clear or a later draw makes.
  InvalidateStateCache();
  targets_.ResolveClear(command);
}

// Runs the device call between the picker's two calls, and EndDraw follows even when the call
// fails. A failed draw is not counted as executed.
template <class Call>
HRESULT CommandExecutor::IssueDraw(const DrawStateSnapshot& draw, Primitives primitives,
                                   Call call) {
  picker_.BeginDraw(draw, targets_.color_surface());
  const HRESULT result = call(primitives.type, primitives.count);
  picker_.EndDraw();
  draws_executed_ += SUCCEEDED(result);
  return result;
}

// The order of the steps matters: ApplyShaders uploads the correction that ApplyViewport leaves,
// BindTextures needs the sampler mask from ApplyShaders, and the vertex streams need the vertex
// range that the index lookup returns. A draw that is dropped on the way is missing from the
// profile's count.
void CommandExecutor::ExecuteDraw(const DrawStateSnapshot& draw) {
  const DrawRange& range = draw.range;
  FrameProfiler::Executed& times = profiler_.executed;
  aids_.LogFetchSequence(draw);
  Stopwatch stopwatch(profiler_.enabled());

  ApplyViewport(draw);
  stopwatch.Lap(times.viewport_ns);
  if (!ApplyShaders(draw)) return;
  stopwatch.Lap(times.shaders_ns);

  // In 64 bits the sum cannot wrap round and slip past the check. With 600 bytes of 2-byte indices
  // there are 300, so a start of 290 and a count of 12 end at 302 and drop the draw.
  const int64_t end = int64_t{range.start} + range.count;
  if (draw.indices.size && end > draw.indices.size / draw.indices.index_size) {
    return ReportDroppedDraw("it passes the end of its index buffer");
  }
  // The same split goes to the index lookup and to PrimitivesOf, so that the primitive count fits
  // the indices in the buffer.
  const std::optional<SplitStrips> strips = draw.split_strips();
  const auto [indices, first_index, named] =
      tracker_.GetIndexBuffer(draw.indices, ItemRange::Between(range.start, end), strips);
  if (!indices) return ReportDroppedDraw("no index buffer");
  state_.SetIndices(indices);
  stopwatch.Lap(times.indices_ns);

  // Indices count from the base vertex. With base 100 and named vertices from 10 to 50, the
  // streams have to cover 110 to 150. The device adds the base itself, so it gets the indices
  // unshifted.
  const int64_t base = range.base_vertex;
  const uint32_t vertices =
      BindVertexStreams(draw, ItemRange::Between(base + named.first, base + named.end));
  if (!vertices) return;
  stopwatch.Lap(times.streams_ns);
  if (profiler_.enabled()) profiler_.stability.SampleGeometry(draw, tracker_.last_vertex_source());

  BindTextures(draw);
  stopwatch.Lap(times.textures_ns);
  if (!ApplyRenderStates(draw)) return;
  stopwatch.Lap(times.states_ns);

  const Primitives primitives = PrimitivesOf(range.primitive_type, range.count, strips);
  const HRESULT result = IssueDraw(draw, primitives, [&](D3DPRIMITIVETYPE type, uint32_t count) {
    return device_.DrawIndexedPrimitive(type, range.base_vertex, 0, vertices, first_index, count);
  });
  if (FAILED(result) && failed_draws_++ % kFailuresPerMessage == 0) {
    ZUB_WARN(Gpu,
             "qx4_d3d9: DrawIndexedPrimitive failed ({:#x}) rt={}x{} prim={} verts={} -- {} so far",
             static_cast<uint32_t>(result), targets_.size().width, targets_.size().height,
             primitives.count, vertices, failed_draws_);
  }
  stopwatch.Lap(times.draw_ns);
  // Counts the draw even if the device refused it, unlike draws_executed_. A sampler mask of
  // 0b1011 adds 3 samplers.
  ++times.draws;
  times.samplers += std::popcount(sampler_usage_);
}

void CommandExecutor::DrawVertices(const DrawStateSnapshot& draw) {
  const int64_t end = int64_t{draw.range.start} + draw.range.count;
  ApplyViewport(draw);
  if (!ApplyShaders(draw)) return;
  const uint32_t vertices = BindVertexStreams(draw, ItemRange::Between(draw.range.start, end));
  if (!vertices) return;
  // The vertices are drawn in sequence, so the last one is known without reading indices: a start
  // of 4 and a count of 6 need 10 vertices in the shortest stream.
  if (end > vertices) return ReportDroppedDraw("it passes the end of its vertices");
  BindTextures(draw);
  if (!ApplyRenderStates(draw)) return;
  const Primitives primitives = PrimitivesOf(draw.range.primitive_type, draw.range.count);
  IssueDraw(draw, primitives, [&](D3DPRIMITIVETYPE type, uint32_t count) {
    return device_.DrawPrimitive(type, draw.range.start, count);
  });
}

// Vertices and indices come from the command's own memory, so this path looks up no buffers and
// applies the layout that the command brings.
void CommandExecutor::DrawUserData(const DrawStateSnapshot& draw, const UserData& data) {
  ApplyViewport(draw);
  if (!ApplyShaders(draw)) return;
  Apply(*data.layout);
  BindTextures(draw);
  if (!ApplyRenderStates(draw)) return;

  IssueDraw(draw, data.primitives, [&](D3DPRIMITIVETYPE type, uint32_t count) {
    const uint8_t* const vertices = data.vertices->data();
    if (!data.indices) return device_.DrawPrimitiveUP(type, count, vertices, data.stride);
    return device_.DrawIndexedPrimitiveUP(type, 0, data.vertex_count, count, data.indices->data(),
                                          data.index_size == 4 ? D3DFMT_INDEX32 : D3DFMT_INDEX16,
                                          vertices, data.stride);
  });
  // Direct3D clears stream 0, and after an indexed call the index buffer too, when it draws from
  // user memory. A shadow that still named them would make the next draw skip bindings it needs.
  state_.InvalidateStreamBindings();
}

}  // namespace qx4::d3d9
