// Where the renderer's time goes: the PROF lines of the log, every 60 frames.
//
// The recording thread says what it begins to do, and has all of its time counted. What the steps
// of recording and of executing cost is added up by those who take them, in one group of totals for
// each thread; these are read while the worker is idle.
#pragma once

#include <array>
#include <cstdint>

#include "diagnostics/input_stability.h"
#include "recording/draw_recording.h"

namespace qx4::d3d9 {

class FrameProfiler {
 public:
  // `kOther` is the renderer's own work on the guest's thread, such as draws that no worker
  // executes.
  enum Work : uint8_t { kGuestWork, kRecording, kWaiting, kPresenting, kOther, kWorkCount };

  struct Binds {
    void Count(bool was_skipped) {
      ++all;
      skipped += was_skipped;
    }

    uint64_t all, skipped;
  };
  // Added up by the shader resolver.
  struct Recorded {
    PerStage<uint64_t> skipped_constants;
    uint64_t gathers, gathered_constants, literals_ns, gather_ns;
    uint64_t memo_lookups, memo_hits, hash_ns, lookup_ns;
  };
  // Added up by the command executor and its parts.
  struct Executed {
    uint64_t draws;
    uint64_t viewport_ns, shaders_ns, indices_ns, streams_ns, textures_ns, states_ns, draw_ns;
    uint64_t shader_binding_ns, layout_ns, vertex_buffers_ns;
    uint64_t constants_ns, defs_ns, defs;
    Binds declarations, streams, texture_binds;
    uint64_t samplers;
    uint64_t isolated_draws;
  };

  // Called between frames. Enables the resource tracker's measuring, too.
  void Enable(bool enabled);
  bool enabled() const { return enabled_; }

  // The time since the last call goes to the work that ends, which is returned.
  Work Begin(Work work) { return enabled_ ? Switch(work) : work_; }
  // Called before the guest's library clears the masks. They count for the next recorded draw.
  void NoteDirtyMasks(const GuestDevice& device) {
    if (enabled_) dirty_masks_ = device.dirty_masks;
  }
  void CountRecordedDraw(const DrawRange& range);
  // Called after the frame was presented.
  void EndFrame(const DrawRecording& recording, bool used_worker, uint64_t worker_idle_ns);

  Recorded recorded{};
  Executed executed{};
  InputStability stability;

 private:
  static constexpr size_t kDirtyMaskCount = std::tuple_size_v<decltype(GuestDevice::dirty_masks)>;
  using WorkTimes = std::array<uint64_t, kWorkCount>;

  struct Frame {
    WorkTimes work_ns;
    uint64_t whole_ns;
    bool has_draws;
    uint64_t constant_deltas;  // draws before which the guest has changed constants
  };
  struct Period {
    uint32_t frames;
    WorkTimes work_ns;
    uint64_t whole_ns, worker_idle_ns;
    uint64_t before_draws_ns, between_draws_ns, after_draws_ns;  // of the guest's work
    std::array<uint64_t, kDirtyMaskCount> clear_masks, unchanged_masks;
    uint64_t contiguous_draws;
    Frame worst_frame;
  };

  Work Switch(Work next);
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
  Work work_ = kGuestWork;
  uint64_t work_start_ns_ = 0;
  Frame frame_{};
  Period period_{};
  DrawRange last_range_{};
  std::array<be_u64, kDirtyMaskCount> dirty_masks_{}, last_dirty_masks_{};
};

}  // namespace qx4::d3d9
