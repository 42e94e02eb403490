/*
 * Splits each frame's time into kinds of work and logs averages for periods of 60 frames. Switch
 * closes one span of time and opens the next, while the recording and executing code adds to the
 * public counters. EndFrame folds the frame into the period and, when the period is full, reports
 * and clears it. The resource tracker and the stability check keep their own tallies, which are
 * taken out at each report. Enabling has to start all of these together, or the first period would
 * mix in older counts.
 */
#include "diagnostics/frame_profiler.h"

#include <utility>

#include "d3d9/renderer/flags.h"
#include "d3d9/timing.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kFramesPerPeriod = 60;
constexpr double kMebibyte = 1 << 20;

// A period without any calls or draws gives 0 here instead of a division by zero.
double Ratio(uint64_t part, uint64_t whole) {
  return whole ? static_cast<double>(part) / whole : 0;
}
double Percent(uint64_t part, uint64_t whole) { return 100 * Ratio(part, whole); }
double Ms(uint64_t ns) { return ns / 1e6; }

}  // namespace

// Measuring

void FrameProfiler::Enable(bool enabled) {
  // Passed on with every call, even if nothing changes. The rest runs only on the way from off to
  // on, so enabling twice does not cut a period short.
  ResourceTracker::Get().SetProfiling(enabled);
  if (std::exchange(enabled_, enabled) || !enabled) return;
  // Drops what was counted before: counters that cost nothing run all the time.
  ResourceTracker::Get().TakeProfile();
  stability.TakeTallies();
  BeginPeriod();
  frame_ = {};
  work_ = kGuestWork;
  // Without this, the first span would reach back to whenever the profiler was last in use.
  work_start_ns_ = NowNs();
}

void FrameProfiler::BeginPeriod() {
  recorded = {};
  executed = {};
  period_ = {};
}

// Returns the work that was going on, so that a caller can go back to it afterwards.
FrameProfiler::Work FrameProfiler::Switch(Work next) {
  const uint64_t now = NowNs();
  // One reading of the clock both ends the old span and starts the new one. The spans therefore
  // leave no gaps, and their sum is the whole frame.
  const uint64_t ns = now - std::exchange(work_start_ns_, now);
  const Work last = std::exchange(work_, next);
  frame_.work_ns[last] += ns;
  frame_.whole_ns += ns;
  if (last != kGuestWork) return last;
  // Guest work is sorted by what follows it. With 2 ms of it, a recording, 3 ms, another
  // recording, 4 ms and then the present, 2 ms count as before the draws, 3 ms as between them and
  // 4 ms as after them. Any switch to something other than recording counts as after, wherever in
  // the frame it happens.
  if (next != kRecording) {
    period_.after_draws_ns += ns;
  } else {
    (std::exchange(frame_.has_draws, true) ? period_.between_draws_ns : period_.before_draws_ns) +=
        ns;
  }
  return last;
}

// Expects dirty_masks_ to hold the masks of this very draw.
void FrameProfiler::CountRecordedDraw(const DrawRange& range) {
  if (!enabled_) return;
  // A draw is contiguous if it could be joined to the one before: after start 300 and count 60,
  // the next has to start at 360 and have the same primitive type.
  period_.contiguous_draws += range.start == last_range_.start + last_range_.count &&
                              range.primitive_type == last_range_.primitive_type;
  last_range_ = range;
  // Counts draws, not constants: one for a draw where either stage has something dirty.
  frame_.constant_deltas += dirty_masks_[kVertexStage] || dirty_masks_[kPixelStage];
  for (size_t i = 0; i < kDirtyMaskCount; ++i) {
    // The two counts overlap, as a mask that is zero for two draws in a row is both clear and
    // unchanged.
    period_.clear_masks[i] += dirty_masks_[i] == 0u;
    period_.unchanged_masks[i] += dirty_masks_[i] == last_dirty_masks_[i];
  }
  last_dirty_masks_ = dirty_masks_;
}

void FrameProfiler::EndFrame(const DrawRecording& recording, bool used_worker,
                             uint64_t worker_idle_ns) {
  if (!enabled_) return;
  // The profiler's own work goes under kOther, so that it is not taken for the guest's.
  Begin(kOther);
  stability.EndFrame();
  if (FLAGS(qx4_d3d9_record) && recording.draw_count()) {
    ZUB_INFO(Gpu, "qx4_d3d9: PROF/record {} draws, {} constant deltas, {:.2f} MB, {:.2f} ms",
             recording.draw_count(), frame_.constant_deltas, recording.used_bytes() / kMebibyte,
             Ms(frame_.work_ns[kRecording]));
  }
  for (size_t work = 0; work < kWorkCount; ++work) period_.work_ns[work] += frame_.work_ns[work];
  period_.whole_ns += frame_.whole_ns;
  period_.worker_idle_ns += worker_idle_ns;
  // Keeps the whole frame and not only its length, so that the waiting and recording times in the
  // report belong to that same frame.
  if (frame_.whole_ns > period_.worst_frame.whole_ns) period_.worst_frame = frame_;
  frame_ = {};
  if (++period_.frames == kFramesPerPeriod) {
    // Has to come before BeginPeriod, which clears the counters and the number of frames that the
    // report divides by.
    Report(used_worker);
    BeginPeriod();
  }
  Begin(kGuestWork);
}

// Reporting

void FrameProfiler::Report(bool used_worker) {
  // Taken once and handed to the reports below, so that all their figures cover the same period.
  const ResourceProfile resources = ResourceTracker::Get().TakeProfile();
  ReportTextures(resources.textures);
  ReportShaders();
  ReportVertices(resources.vertex_buffers);

  const ResourceProfile::LargestTextures& lod = resources.largest_textures;
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/lod calls={:.0f} no_surface={:.0f} fresh={:.1f} adopt={:.1f} "
           "equal={:.1f} (same={:.1f} diff={:.1f}) substitute={:.1f} per frame",
           PerFrame(lod.calls), PerFrame(lod.without_draw_key), PerFrame(lod.fresh),
           PerFrame(lod.adopted), PerFrame(lod.equal), PerFrame(lod.equal_same),
           PerFrame(lod.equal_other), PerFrame(lod.substituted));
  if (executed.isolated_draws) {
    ZUB_INFO(Gpu, "qx4_d3d9: PROF/blendmatch {:.1f} draws/frame match the isolate filter",
             PerFrame(executed.isolated_draws));
  }
  ZUB_INFO(Gpu, "qx4_d3d9: PROF/shmemo {:.1f}% hit of {:.0f} resolves/frame",
           Percent(recorded.memo_hits, recorded.memo_lookups), PerFrame(recorded.memo_lookups));

  ReportThreads(used_worker);
  ReportStability();
  ReportPhases();
}

void FrameProfiler::ReportTextures(const ResourceProfile::Textures& textures) const {
  // The last figure is the average for one rebuild: 4,000,000 ns over 20 rebuilds is 4,000,000 /
  // 20,000 = 200 us.
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/tex lookup={:.2f} upload={:.2f} ms/frame over {:.1f} rebuilds/frame | "
           "stage={:.2f} decode={:.2f} mipgen={:.2f} commit={:.2f} ms | {:.0f} us/rebuild",
           MsPerFrame(textures.lookup_ns), MsPerFrame(textures.upload_ns),
           PerFrame(textures.rebuilds), MsPerFrame(textures.stage_ns),
           MsPerFrame(textures.decode_ns), MsPerFrame(textures.mipgen_ns),
           MsPerFrame(textures.commit_ns), Ratio(textures.upload_ns, 1000 * textures.rebuilds));
  // Bytes per nanosecond are the same as GB/s, so the speed needs no factor: 3,000,000 bytes in
  // 1,500,000 ns are 2.0 GB/s. It counts decoding time only, without staging or committing.
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/tex why: new={:.1f} layout={:.1f} dirty={:.1f} zero={:.1f} per frame | "
           "{:.2f} MB/frame decoded ({:.1f} GB/s effective)",
           PerFrame(textures.because_new), PerFrame(textures.because_layout),
           PerFrame(textures.because_dirty), PerFrame(textures.because_zero),
           PerFrame(textures.decoded_bytes) / kMebibyte,
           Ratio(textures.decoded_bytes, textures.decode_ns));
}

void FrameProfiler::ReportShaders() const {
  // Everything in percent here is relative to the executed draws, including the masks, which are
  // counted while recording.
  const auto share = [&](uint64_t draws) { return Percent(draws, executed.draws); };
  ZUB_INFO(Gpu, "qx4_d3d9: PROF/const skipped vs={:.0f}% ps={:.0f}% of {:.0f} draws/frame",
           share(recorded.skipped_constants[kVertexStage]),
           share(recorded.skipped_constants[kPixelStage]), PerFrame(executed.draws));
  const auto& clear = period_.clear_masks;
  const auto& same = period_.unchanged_masks;
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/dirty clear%: m0={:.0f} m1={:.0f} m2={:.0f} m3={:.0f} m4={:.0f} | "
           "unchanged%: m0={:.0f} m1={:.0f} m2={:.0f} m3={:.0f} m4={:.0f} | contiguous draws "
           "{:.0f}%",
           share(clear[0]), share(clear[1]), share(clear[2]), share(clear[3]), share(clear[4]),
           share(same[0]), share(same[1]), share(same[2]), share(same[3]), share(same[4]),
           share(period_.contiguous_draws));
  ZUB_INFO(Gpu, "qx4_d3d9: PROF/shd outer hash={:.2f} lookup={:.2f} bind+upload={:.2f} ms/frame",
           MsPerFrame(recorded.hash_ns), MsPerFrame(recorded.lookup_ns),
           MsPerFrame(executed.shader_binding_ns));

  // The time is put together from both sides: literals and read are measured while recording,
  // window and defs while executing. The averages at the end are for one gather, not for one draw.
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/shd literals={:.2f} read={:.2f} window={:.2f} defs={:.2f} ms/frame | "
           "{:.0f} uploads/frame, {:.1f} regs + {:.1f} defs each",
           MsPerFrame(recorded.literals_ns), MsPerFrame(recorded.gather_ns),
           MsPerFrame(executed.constants_ns), MsPerFrame(executed.defs_ns),
           PerFrame(recorded.gathers), Ratio(recorded.gathered_constants, recorded.gathers),
           Ratio(executed.defs, recorded.gathers));
}

void FrameProfiler::ReportVertices(const ResourceProfile::VertexBuffers& buffers) const {
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/vb layout={:.2f} buffer={:.2f} ms/frame | inside buffer: fast={:.2f} "
           "hash={:.2f} convert={:.2f} ms over {:.0f} calls, {:.1f} hashes ({:.2f} MB) {:.1f} "
           "converts ({:.2f} MB) per frame",
           MsPerFrame(executed.layout_ns), MsPerFrame(executed.vertex_buffers_ns),
           MsPerFrame(buffers.fast_ns), MsPerFrame(buffers.check_ns), MsPerFrame(buffers.fill_ns),
           PerFrame(buffers.calls), PerFrame(buffers.checks),
           PerFrame(buffers.checked_bytes) / kMebibyte, PerFrame(buffers.fills),
           PerFrame(buffers.filled_bytes) / kMebibyte);
  ZUB_INFO(Gpu, "qx4_d3d9: PROF/vb dynamic converts {:.1f} of {:.1f} per frame",
           PerFrame(buffers.dynamic_fills), PerFrame(buffers.fills));
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/vtx decl skipped {:.1f}% of {:.0f} | stream skipped {:.1f}% of {:.0f} "
           "per frame",
           Percent(executed.declarations.skipped, executed.declarations.all),
           PerFrame(executed.declarations.all),
           Percent(executed.streams.skipped, executed.streams.all), PerFrame(executed.streams.all));
}

void FrameProfiler::ReportThreads(bool used_worker) const {
  // Without a worker there is no waiting between threads to report, so the division of the guest's
  // own time is logged instead.
  if (!used_worker) {
    ZUB_INFO(Gpu,
             "qx4_d3d9: PROF/defer guest work: pre-draw={:.2f} between-draws={:.2f} "
             "post-draw={:.2f} ms/frame",
             MsPerFrame(period_.before_draws_ns), MsPerFrame(period_.between_draws_ns),
             MsPerFrame(period_.after_draws_ns));
    return;
  }
  const Frame& worst = period_.worst_frame;
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/hitch worst frame {:.1f} ms ({:.1f} ms of it blocked on the worker, "
           "{:.1f} ms recording)",
           Ms(worst.whole_ns), Ms(worst.work_ns[kWaiting]), Ms(worst.work_ns[kRecording]));
  const uint64_t waited = period_.work_ns[kWaiting];
  const uint64_t starved = period_.worker_idle_ns;
  // A side is named only if its time is more than twice the other's, so at most one of the tests
  // below can hold. With 300 ms waited and 100 ms starved it is the worker; with 150 and 100 it
  // stays at both.
  const char* limit = "both roughly equally";
  if (waited > 2 * starved) limit = "TRANSLATION (worker)";
  if (starved > 2 * waited) limit = "the GUEST THREAD (game logic + recording)";
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/bound guest waited {:.2f} ms/frame for the worker, worker starved "
           "{:.2f} ms/frame -- limited by {}",
           MsPerFrame(waited), MsPerFrame(starved), limit);
}

void FrameProfiler::ReportStability() {
  // Indexed by kind, so the order has to follow that of the tallies.
  constexpr const char* kNames[InputStability::kKindCount] = {"vertex", "index", "ucode"};
  // Taking the tallies also starts them anew, which is why this report is not const.
  const auto tallies = stability.TakeTallies();
  for (size_t kind = 0; kind < tallies.size(); ++kind) {
    const auto& [within, across] = tallies[kind];
    // The first pair of counts gives the unchanged inputs, but the second gives the changed ones,
    // which are the rare case to look for when something is to be kept across frames.
    ZUB_INFO(Gpu,
             "qx4_d3d9: PROF/stability {:<6} in-frame {:.2f}% unchanged ({} of {}) | CROSS-FRAME "
             "{:.2f}% unchanged ({} changed of {})",
             kNames[kind], Percent(within.unchanged, within.checked), within.unchanged,
             within.checked, Percent(across.unchanged, across.checked),
             across.checked - across.unchanged, across.checked);
  }
}

void FrameProfiler::ReportPhases() const {
  const Executed& e = executed;
  ZUB_INFO(Gpu, "qx4_d3d9: PROF/bind skipped {:.1f}% of {:.0f} texture binds/frame",
           Percent(e.texture_binds.skipped, e.texture_binds.all), PerFrame(e.texture_binds.all));
  // Presenting is measured as a span of the frame, whereas the other phases come from the
  // executing side's counters.
  const uint64_t present_ns = period_.work_ns[kPresenting];
  const uint64_t phases_ns = e.viewport_ns + e.shaders_ns + e.indices_ns + e.streams_ns +
                             e.textures_ns + e.states_ns + e.draw_ns + present_ns;
  // The draws are divided as integers, so 1259 draws in 60 frames show as 20. The last figure is
  // what remains of the frame after the phases are taken off, so a phase missing from the sum
  // would turn up there.
  ZUB_INFO(Gpu,
           "qx4_d3d9: PROF/frame draws={} | viewport={:.2f} shaders={:.2f} indices={:.2f} "
           "streams={:.2f} textures={:.2f} states={:.2f} draw={:.2f} present={:.2f} ms "
           "samp/draw={:.1f} | FRAME={:.2f} outside={:.2f}",
           e.draws / period_.frames, MsPerFrame(e.viewport_ns), MsPerFrame(e.shaders_ns),
           MsPerFrame(e.indices_ns), MsPerFrame(e.streams_ns), MsPerFrame(e.textures_ns),
           MsPerFrame(e.states_ns), MsPerFrame(e.draw_ns), MsPerFrame(present_ns),
           Ratio(e.samplers, e.draws), MsPerFrame(period_.whole_ns),
           MsPerFrame(period_.whole_ns) - MsPerFrame(phases_ns));
}

}  // namespace qx4::d3d9
