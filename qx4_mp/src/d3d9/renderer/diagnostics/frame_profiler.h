// Where the renderer's time goes: the PROF lines of the log, every 60 frames.
//
// Counters are plain numbers, each group written by one thread and read while the worker is idle.
#pragma once

#include <array>
#include <cstdint>

#include "diagnostics/input_stability.h"
#include "recording/draw_recording.h"

namespace qx4::d3d9 {

class FrameProfiler {
 public:
  static constexpr size_t kDirtyMaskCount = std::tuple_size_v<decltype(GuestDevice::dirty_masks)>;

  struct Binds {
    void Count(bool was_skipped) {
      ++all;
      skipped += was_skipped;
    }

    uint64_t all, skipped;
  };
  // By the recording thread.
  struct Recorded {
    PerStage<uint64_t> skipped_constants;
    uint64_t gathers, gathered_constants, literals_ns, gather_ns;
    uint64_t memo_lookups, memo_hits, hash_ns, lookup_ns;
    std::array<uint64_t, kDirtyMaskCount> clear_masks, unchanged_masks;
    uint64_t contiguous_draws;
    uint64_t before_draws_ns, between_draws_ns, after_draws_ns;  // the guest's own work
  };
  // By the executing one.
  struct Executed {
    uint64_t draws;
    uint64_t viewport_ns, shaders_ns, indices_ns, streams_ns, textures_ns, states_ns, draw_ns;
    uint64_t present_ns;
    uint64_t shader_binding_ns, layout_ns, vertex_buffers_ns;
    uint64_t constants_ns, defs_ns, defs;
    Binds declarations, streams, texture_binds;
    uint64_t samplers;
    uint64_t isolated_draws;
  };
  struct FrameTimes {
    uint64_t whole_ns, blocked_ns, recording_ns;
    uint64_t constant_deltas;  // draws before which the guest has changed constants
  };

  // Between frames. Also for the tracker.
  void Enable(bool enabled);
  bool enabled() const { return enabled_; }

  // An indexed draw's way through the recording thread, in this order.
  void NoteDirtyMasks(const GuestDevice& device) {
    if (enabled_) dirty_masks_ = device.dirty_masks;
  }
  void BeginRecordedDraw(const DrawRange& range) {
    if (enabled_) CountDraw(range);
  }
  void EndCapture() {
    if (enabled_) frame.recording_ns += Lap();
  }
  void EndRecordedDraw() {
    if (enabled_) Lap();
  }

  // Before the frame is presented, and after.
  void EndFrame(const DrawRecording& recording);
  void CountFrame(bool used_worker, uint64_t worker_idle_ns);

  Recorded recorded{};
  Executed executed{};
  FrameTimes frame{};
  InputStability stability;

 private:
  struct Period {
    uint32_t frames;
    uint64_t whole_ns, blocked_ns, worker_idle_ns;
    FrameTimes worst_frame;
  };

  // The recording thread's time since the last call.
  uint64_t Lap();
  void CountDraw(const DrawRange& range);
  void BeginPeriod();

  double PerFrame(uint64_t total) const { return static_cast<double>(total) / period_.frames; }
  double MsPerFrame(uint64_t total_ns) const { return PerFrame(total_ns) / 1e6; }
  void Report(bool used_worker);
  void ReportTextures(const ResourceProfile::Textures& textures) const;
  void ReportShaders() const;
  void ReportVertices(const ResourceProfile::VertexBuffers& buffers) const;
  void ReportThreads(bool used_worker) const;
  void ReportStability();
  void ReportPhases() const;

  bool enabled_ = false;
  Period period_{};
  uint64_t frame_end_ns_ = 0;
  uint64_t lap_start_ns_ = 0;
  bool frame_has_draws_ = false;
  DrawRange last_range_{};
  std::array<be_u64, kDirtyMaskCount> dirty_masks_{}, last_dirty_masks_{};
};

}  // namespace qx4::d3d9
