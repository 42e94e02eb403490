// The renderer's life, and its entry points: they read their arguments and refuse what cannot be
// drawn.

#include "renderer.h"

#include "d3d9/guest_memory.h"
#include "d3d9/resources/primitives.h"
#include "d3d9/resources/wild_range.h"
#include "d3d9/timing.h"
#include "overlay/overlay.h"
#include "override_support.h"
#include "recording/constant_binding_store.h"
#include "session.h"
#include "shaders/shader_cache.h"
#include "zub/app/runtime.h"
#include "zub/core/log.h"
#include "zub/ui/app_context.h"

namespace qx4::d3d9 {
namespace {

constexpr uint64_t kNsBetweenAttempts = 5'000'000'000;
constexpr uint32_t kWideIndexFormat = 1 << 2;
// Bounds the keys that are handed to OncePerKey, as the guest's type can be any number.
constexpr uint32_t kReportedPrimitiveTypes = 32;

bool HasPrimitives(const DrawRange& range) {
  return PrimitiveCount(range.primitive_type, range.count) != 0;
}

bool IsNewlyUnsupported(xenos::PrimitiveType type, OncePerKey& reported) {
  const auto number = static_cast<uint32_t>(type);
  // Take comes last, so a supported type or a number out of range does not use up a report.
  return !MapPrimitiveType(type) && number < kReportedPrimitiveTypes && reported.Take(number);
}

// No value means that there is no readable rectangle. Clear passes that on, while Resolve puts an
// empty rectangle in its place.
std::optional<RECT> ReadRect(uint32_t address) {
  const auto* const rect = GuestRecordAt<GuestRect>(address);
  if (!rect) return std::nullopt;
  return RECT{rect->left, rect->top, rect->right, rect->bottom};
}

// The surface object at the address. Nothing when there is no object at all; an empty surface for
// address 0, which unbinds.
std::optional<SurfaceDesc> ReadSurface(uint32_t address) {
  if (!address) return SurfaceDesc{};
  const auto* const surface = GuestRecordAt<GuestSurface>(address);
  if (surface) return SurfaceDesc{address, *surface};
  ReportWildRange("surface", address, sizeof(GuestSurface));
  return std::nullopt;
}

POINT ReadPoint(uint32_t address) {
  const auto* const point = GuestRecordAt<GuestPoint>(address);
  // Without a readable point the origin is used.
  return point ? POINT{point->x, point->y} : POINT{};
}

Vector ReadColor(uint32_t address) {
  const auto* const color = GuestRecordAt<GuestVector>(address);
  return color ? ToHost(*color) : Vector{};
}

}  // namespace

// Its life

Renderer& Renderer::Get() {
  static Renderer renderer;
  return renderer;
}

// What the shutdown uses is made first, to be destroyed last.
Renderer::Renderer() {
  Overlay::Get();
  ResourceTracker::Get();
  ShaderCache::Get();
}

// If a shutdown has already happened, this one finds no session and changes nothing.
Renderer::~Renderer() { Shutdown(); }

bool Renderer::EnsureDevice() {
  // These tests read atomics without the mutex, which keeps frequent calls cheap. Initialize
  // decides again under the lock.
  if (has_device_) return true;
  if (is_shut_down_ || NowNs() < next_attempt_ns_) return false;
  const auto initialize = [this] { Initialize(FindOutputWindow()); };
  zub::Runtime* const runtime = zub::Runtime::instance();
  if (zub::ui::WindowedAppContext* const ui = runtime ? runtime->host().app_context : nullptr) {
    // The calling thread blocks until the UI thread is done. It must not hold device_mutex_ here,
    // because Initialize locks it on the UI thread and both would wait forever.
    ui->CallInUIThreadSynchronous(initialize);
  } else {
    initialize();
  }
  // The wait is counted from the end of the attempt, so a slow failure is still followed by the
  // full five seconds. After a success the value no longer matters, since has_device_ is tested
  // first.
  next_attempt_ns_ = NowNs() + kNsBetweenAttempts;
  return has_device_;
}

zub::ui::Window* Renderer::FindOutputWindow() {
  zub::Runtime* const runtime = zub::Runtime::instance();
  return runtime ? runtime->host().window : nullptr;
}

bool Renderer::Initialize(zub::ui::Window* window) {
  const std::lock_guard lock(device_mutex_);
  // Another thread may have made the session, or shut the renderer down, between the caller's test
  // and this lock.
  if (session_ || is_shut_down_) return has_device_;
  if (!ShaderCache::Get().Load()) {
    ZUB_ERROR(Gpu, "qx4_d3d9: shader cache unavailable; every draw would miss");
    // A cache that does not load is final, unlike a window or device that fails to open, which
    // leaves the flag clear for another attempt.
    is_shut_down_ = true;
    return false;
  }
  // The callback locks device_mutex_, which is held here and is not recursive, so it must not run
  // before Initialize has returned.
  if (auto output = OutputWindow::Open(window, [this] { Shutdown(); })) {
    session_ = Session::Open(std::move(output));
  }
  has_device_ = session_ != nullptr;
  return has_device_;
}

void Renderer::Shutdown() {
  const std::lock_guard lock(device_mutex_);
  // Set under the same lock that Initialize takes, so no session can be made after this one is
  // gone.
  is_shut_down_ = true;
  has_device_ = false;
  // The session's destructor waits for the worker. Calls from other threads are held off by the
  // lock meanwhile, and find no session afterwards.
  session_.reset();
}

IDirect3DDevice9Ex* Renderer::device() {
  // The lock ends with this call, so whoever uses the pointer has to make sure that no shutdown
  // comes in between.
  const std::lock_guard lock(device_mutex_);
  return session_ ? session_->device() : nullptr;
}

template <class Call>
void Renderer::WithSession(Call call) {
  // Held for the whole call, which lets the guest's threads into the session one at a time. The
  // call must not enter another method of the renderer that locks, as the mutex is not recursive.
  const std::lock_guard lock(device_mutex_);
  if (session_) call(*session_);
}

// Draws

void Renderer::CaptureDirtyMasks(uint32_t device_address) {
  const auto* const device = GuestRecordAt<GuestDevice>(device_address);
  if (!device) return;
  ConstantBindingStore& bindings = ConstantBindingStore::Find(device_address);
  // The bindings are brought up to date even without a session. Only the session's own part is
  // skipped then.
  for (const Stage stage : kStages) bindings.ClearDirty(stage, device->dirty_masks[stage]);
  WithSession([&](Session& session) { session.CaptureDirtyMasks(*device); });
}

void Renderer::DrawIndexed(uint32_t device, xenos::PrimitiveType type, int32_t base_vertex,
                           uint32_t start_index, uint32_t index_count) {
  // This only warns, and the test for primitives below is what ends a call. The static belongs to
  // this method, so Draw reports the same type on its own.
  if (static OncePerKey reported(kReportedPrimitiveTypes); IsNewlyUnsupported(type, reported)) {
    ZUB_WARN(Gpu,
             "qx4_d3d9: DrawIndexed SKIPPED: unsupported Xenos primitive type {} ({} indices) -- "
             "these draws never render",
             type, index_count);
  }
  const DrawRange range = {type, base_vertex, start_index, index_count};
  if (!HasPrimitives(range)) return;
  WithSession([&](Session& session) { session.DrawIndexed(device, range); });
}

void Renderer::Draw(uint32_t device, xenos::PrimitiveType type, uint32_t start_vertex,
                    uint32_t vertex_count) {
  if (static OncePerKey reported(kReportedPrimitiveTypes); IsNewlyUnsupported(type, reported)) {
    ZUB_WARN(Gpu,
             "qx4_d3d9: Draw SKIPPED: unsupported Xenos primitive type {} ({} vertices) -- these "
             "draws never render",
             type, vertex_count);
  }
  const DrawRange range = {.primitive_type = type, .start = start_vertex, .count = vertex_count};
  if (!HasPrimitives(range)) return;
  WithSession([&](Session& session) { session.DrawVertices(device, range); });
}

void Renderer::DrawIndexedUP(uint32_t device, xenos::PrimitiveType type, uint32_t vertex_count,
                             uint32_t index_count, uint32_t indices, uint32_t index_format,
                             uint32_t vertices, uint32_t stride) {
  // The start stays 0, because the caller's index array begins at the first index to draw.
  const DrawRange range = {.primitive_type = type, .count = index_count};
  // The primitives follow from the index count, so an empty vertex array needs a test of its own.
  if (!HasPrimitives(range) || !vertex_count) return;
  WithSession([&](Session& session) {
    // Only bit 2 of the format is looked at: 6 gives indices of 4 bytes, 1 gives indices of 2
    // bytes.
    session.DrawUserVertices(device, range, {vertices, vertex_count, stride},
                             UserIndices{indices, index_format & kWideIndexFormat ? 4u : 2u});
  });
}

void Renderer::DrawUP(uint32_t device, xenos::PrimitiveType type, uint32_t vertex_count,
                      uint32_t vertices, uint32_t stride) {
  if (!vertex_count) return;
  const DrawRange range = {.primitive_type = type, .count = vertex_count};
  WithSession([&](Session& session) {
    // Tested inside the session, unlike in the other draws, so that a draw without primitives
    // still counts as submitted. One without vertices has already returned and does not.
    if (HasPrimitives(range)) {
      return session.DrawUserVertices(device, range, {vertices, vertex_count, stride},
                                      std::nullopt);
    }
    session.CountSubmittedDraw();
    if (static Once once; once.Take()) {
      ZUB_INFO(Gpu, "qx4_d3d9: DrawUP prim_type {} (rect list?) not translated yet", type);
    }
  });
}

// Targets

void Renderer::Clear(uint32_t flags, uint32_t rect, uint32_t color, float depth, uint32_t stencil) {
  // The guest's records are read here, on the calling thread. The command holds their values and
  // not their addresses, so the guest may reuse the memory at once.
  const ClearCommand command = {flags, ReadRect(rect), {ReadColor(color), depth, stencil}};
  WithSession([&](Session& session) { session.Record(command); });
}

void Renderer::Resolve(uint32_t dest_texture, uint32_t source_rect, uint32_t dest_point,
                       uint32_t flags, uint32_t clear_color, float clear_depth,
                       uint32_t clear_stencil) {
  ResolveCommand command = {.flags = flags,
                            .area = {ReadRect(source_rect).value_or(RECT{}), ReadPoint(dest_point)},
                            .values = {ReadColor(clear_color), clear_depth, clear_stencil}};
  // The fetch words are copied while the texture is known to be readable. Without a texture the
  // resolve is recorded all the same, with its area and clear values but no destination.
  if (const auto* const texture = GuestRecordAt<GuestTexture>(dest_texture)) {
    command.dest_texture = dest_texture;
    command.destination = texture->fetch;
  }
  WithSession([&](Session& session) { session.RecordResolve(command); });
}

void Renderer::SetRenderTarget(uint32_t index, uint32_t surface) {
  // The index comes from the guest and can be anything, so one past the last colour target is
  // ignored.
  if (index >= xenos::kColorTargetCount) return;
  const std::optional<SurfaceDesc> target = ReadSurface(surface);
  // An unreadable surface leaves the earlier target bound, whereas address 0 yields an empty
  // surface and goes on to unbind it.
  if (!target) return;
  WithSession([&](Session& session) { session.RecordTarget({index, *target}); });
}

void Renderer::SetDepthStencilSurface(uint32_t surface) {
  const std::optional<SurfaceDesc> target = ReadSurface(surface);
  if (!target) return;
  WithSession([&](Session& session) { session.Record(DepthStencilCommand{*target}); });
}

void Renderer::InvalidateRange(uint32_t address, uint32_t length) {
  WithSession([&](Session& session) {
    // Draws recorded before this call have to be executed before the tracker gives up what they
    // use.
    session.WaitForWorker();
    ResourceTracker::Get().InvalidateRange(address, length);
  });
}

// Frames

void Renderer::Present() {
  WithSession([](Session& session) { session.Present(); });
}

void Renderer::BeginFrame() {
  WithSession([](Session& session) { session.BeginFrame(); });
}

}  // namespace qx4::d3d9
