/*
 * Separates textures that belong to a passing effect from those that are always around. For a
 * number of frames it only collects the addresses that are bound; after that, each address outside
 * this baseline gets a record of how often it shows up. `CountDownBaseline` has to be called once
 * a frame, as it ends the learning and sorts the addresses for the lookups in `Record`.
 */
#include "d3d9/resources/diagnostics/newcomers.h"

#include <algorithm>
#include <functional>

#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr size_t kMaxReported = 25;
constexpr uint64_t kLongestGapInAnAppearance = 2;  // frames

}  // namespace

// Drops an earlier baseline and its newcomers, so learning can be started again at any time.
void TextureNewcomers::LearnBaseline(uint32_t frames) {
  *this = {};
  baseline_frames_left_ = frames;
  ZUB_INFO(Gpu, "qx4_d3d9: NEWTEX learning baseline over {} frames -- keep the effect OFF screen",
           frames);
}

void TextureNewcomers::CountDownBaseline() {
  // Goes on only in the call that brings the count from 1 to 0. Later calls stop at the first
  // test, so the baseline is completed once.
  if (!baseline_frames_left_ || --baseline_frames_left_) return;
  std::ranges::sort(baseline_);
  baseline_.erase(std::unique(baseline_.begin(), baseline_.end()), baseline_.end());
  baseline_ready_ = true;
  ZUB_INFO(Gpu, "qx4_d3d9: NEWTEX baseline is {} addresses -- now reporting newcomers",
           baseline_.size());
}

void TextureNewcomers::Record(const TextureFetchDesc& fetch, uint32_t sampler, uint64_t frame) {
  const uint32_t address = fetch.base_address;
  if (baseline_frames_left_) return baseline_.push_back(address);
  if (std::ranges::binary_search(baseline_, address)) return;
  const auto known = std::ranges::find(newcomers_, address, &NewcomerRecord::address);
  if (known == newcomers_.end()) {
    return newcomers_.push_back({address, fetch.width, fetch.height, fetch.format, sampler, frame});
  }
  // After a bind in frame 10, one in frame 12 still belongs to the same appearance, while one in
  // frame 13 starts a new one. `last_frame` must be updated last, as both counters compare with
  // its old value.
  known->appearances += known->last_frame + kLongestGapInAnAppearance < frame;
  known->frames_bound += known->last_frame != frame;
  known->last_frame = frame;
}

void TextureNewcomers::Report() const {
  std::vector<NewcomerRecord> ranked = newcomers_;
  // Sorts a copy, and stably, so that equal counts stay in the order of their first bind.
  std::ranges::stable_sort(ranked, std::greater{}, &NewcomerRecord::appearances);
  ZUB_INFO(Gpu, "qx4_d3d9: EFFECTS {} newcomers since baseline, ranked by appearances",
           ranked.size());
  ranked.resize(std::min(ranked.size(), kMaxReported));
  for (const NewcomerRecord& record : ranked) {
    ZUB_INFO(Gpu, "qx4_d3d9: EFFECTS {:08X} {}x{} fmt={} sampler={} appearances={} frames_bound={}",
             record.address, record.width, record.height, record.format, record.sampler,
             record.appearances, record.frames_bound);
  }
}

}  // namespace qx4::d3d9
