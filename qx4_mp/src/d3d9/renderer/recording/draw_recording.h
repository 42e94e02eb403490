// A frame's calls of the guest, in their order, with all that they need of its memory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <variant>
#include <vector>

#include "recording/draw_state.h"

namespace qx4::d3d9 {

struct ClearValues {
  Vector color{};  // red, green, blue, alpha
  float depth = 0;
  uint32_t stencil = 0;
};

// A draw from the guest's buffers, with indices.
struct DrawCommand {
  uint32_t snapshot;
};

// A draw from the guest's buffers, without indices.
struct VertexDrawCommand {
  uint32_t snapshot;
};

// Geometry that a draw's call has brought along, as the device takes it. The guest may rewrite its
// own at once.
struct UserData {
  Primitives primitives;
  const VertexLayout* layout;
  const std::vector<uint8_t>* vertices;
  uint32_t vertex_count;
  uint32_t stride;
  const std::vector<uint8_t>* indices = nullptr;  // null for a draw without indices
  uint32_t index_size = 0;
};

struct UserDrawCommand {
  uint32_t snapshot;
  UserData data;
};

struct ClearCommand {
  static constexpr uint32_t kColorTargets = 0x0F, kDepth = 0x10, kStencil = 0x20;

  uint32_t flags;
  std::optional<RECT> rect;
  ClearValues values;
};

struct ResolveCommand {
  static constexpr uint32_t kClearsColor = 0x100, kClearsDepth = 0x200;

  uint32_t flags;
  uint32_t dest_texture;  // 0 when the call only clears
  TextureFetchWords destination{};
  ResolveArea area;
  ClearValues values;
  uint64_t writes_before = 0;  // see ResourceTracker::WatchResolve
  bool writeback = false;
};

// These two commands bind a surface, or unbind the target when they have none.
struct RenderTargetCommand {
  uint32_t index;
  SurfaceDesc surface;
};

struct DepthStencilCommand {
  SurfaceDesc surface;
};

using CommandRecord = std::variant<DrawCommand, VertexDrawCommand, UserDrawCommand, ClearCommand,
                                   ResolveCommand, RenderTargetCommand, DepthStencilCommand>;

// The constants of a frame's draws. They never move, and the arena's pages serve frame after frame.
// The last constants that were allocated outlive a reset, up to the next allocation.
class ConstantArena {
 public:
  std::span<Vector> Allocate(size_t count);
  void Reset();
  size_t used_bytes() const { return open_pages_ * sizeof(Page); }

 private:
  static constexpr size_t kPageSize = 0x4000;
  using Page = std::array<Vector, kPageSize>;

  std::vector<std::unique_ptr<Page>> pages_;
  size_t open_pages_ = 0;
  size_t fill_ = 0;
};

// The geometry that a frame's draws have brought along. The arrays never move, and serve frame
// after frame.
class UserArrays {
 public:
  // The next array to fill, once the one before has its contents.
  std::vector<uint8_t>& Next() {
    if (used_) filled_bytes_ += arrays_[used_ - 1].size();
    if (used_ == arrays_.size()) arrays_.emplace_back();
    return arrays_[used_++];
  }
  void Reset() { used_ = filled_bytes_ = 0; }
  size_t used_bytes() const { return filled_bytes_; }

 private:
  std::deque<std::vector<uint8_t>> arrays_;
  size_t used_ = 0;
  size_t filled_bytes_ = 0;  // the bytes of all arrays but the last
};

struct DrawRecording {
  static constexpr size_t kSnapshotLimit = 0x8000;
  static constexpr size_t kRecordLimit = 0xC000;
  static constexpr size_t kUserByteLimit = 0x8000000;

  void Reset();
  // Called when all records are executed. The next draw gets the same memory, which is still in the
  // CPU's cache.
  void DropExecuted();
  size_t draw_count() const { return dropped_snapshots + snapshots.size(); }
  // Until the recording is full, snapshots and records stay in place, and another thread may read
  // them.
  bool is_full() const {
    return snapshots.size() >= kSnapshotLimit || records.size() >= kRecordLimit ||
           user_arrays.used_bytes() >= kUserByteLimit;
  }
  size_t used_bytes() const;

  std::vector<DrawStateSnapshot> snapshots;
  std::vector<CommandRecord> records;
  PerStage<ConstantArena> arenas;
  UserArrays user_arrays;
  size_t dropped_snapshots = 0;
};

}  // namespace qx4::d3d9
