// Finds the textures of a short effect: those that were not bound while it was off the screen, and
// that come and go with it.
#pragma once

#include <cstdint>
#include <vector>

#include "d3d9/texture_fetch.h"

namespace qx4::d3d9 {

struct NewcomerRecord {
  uint32_t address;
  uint32_t width;
  uint32_t height;
  xenos::TextureFormat format;
  uint32_t sampler;
  uint64_t last_frame;
  uint32_t appearances = 1;
  uint64_t frames_bound = 1;
};

class TextureNewcomers {
 public:
  void LearnBaseline(uint32_t frames);
  void CountDownBaseline();

  bool is_active() const { return baseline_frames_left_ || baseline_ready_; }
  void Record(const TextureFetchDesc& fetch, uint32_t sampler, uint64_t frame);
  void Report() const;

 private:
  uint32_t baseline_frames_left_ = 0;
  bool baseline_ready_ = false;
  std::vector<uint32_t> baseline_;  // addresses of textures; sorted once they are complete
  std::vector<NewcomerRecord> newcomers_;
};

}  // namespace qx4::d3d9
