// Counts what becomes of the guest's draws and resolves, frame by frame. With
// `qx4_gpu_probe_logging` it tells about some of them.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "zub/core/log_limits.h"
#include "zub/graphics/register_file.h"

namespace zub::graphics {
class CommandProcessor;
}

namespace zub::graphics::d3d12 {

struct Draw;
struct Swap;

// `words` keeps the fetch constant as raw words beside the separate fields.
struct ProbeTexture {
  uint32_t slot;
  uint32_t address;
  uint32_t width;
  uint32_t height;
  uint32_t format;
  xenos::TextureFetchConstant::Words words;
};

struct FrameProbeColorDraw {
  struct Rect {
    uint32_t width, height, x, y;
  };

  uint64_t issue;
  uint64_t call;
  uint32_t indexed;
  uint32_t rt_bits;
  uint32_t mask;
  Rect viewport;
  Rect scissor;
  uint32_t textures;
  uint32_t guest_indices;
  uint32_t host_vertices;
  uint64_t vs;
  uint64_t ps;
  uint32_t texture_count;
  std::array<ProbeTexture, 4> fetches;
};

// Holds plain values throughout, so that `ClearFrame` can zero the whole by assigning `{}`. The
// fields have no initialisers of their own, so an instance has to be made with `{}` as `frame_`
// is.
struct FrameProbeStats {
  struct Resolve {
    uint32_t address;
    uint32_t length;
  };
  struct LastColorDraw {
    uint32_t rt_bits;
    uint32_t mask;
    FrameProbeColorDraw::Rect viewport;
    FrameProbeColorDraw::Rect scissor;
    uint32_t textures;
    ProbeTexture fetch0;
    uint64_t vs;
    uint64_t ps;
  };

  uint64_t calls;
  uint64_t issued;
  uint64_t skipped;
  uint64_t dropped;
  uint64_t copy_packets;
  uint64_t resolves;
  uint64_t frontbuffer_resolves;
  uint64_t indexed;
  uint64_t color_draws;
  uint64_t large_color_draws;
  uint64_t thin_color_draws;
  uint64_t color_vertices;
  uint64_t depth_only;
  uint64_t memexport;

  // There is room for eight resolves; the last one has a field of its own.
  std::array<Resolve, 8> first_resolves;
  Resolve last_resolve;
  bool last_resolve_succeeded;

  LastColorDraw last_color_draw;
  // The latest draws of colour that were large or thin.
  std::array<FrameProbeColorDraw, 32> color_ring;
  // The ring has 32 places, so after a 33rd write in one frame it can no longer hold them all.
  uint64_t color_ring_writes;
};

class FrameProbes {
 public:
  // Both arguments are kept as references and must outlive the probes.
  FrameProbes(const CommandProcessor& processor, const RegisterFile& regs)
      : processor_(processor), regs_(regs) {}

  // Refers to the live counts, which `ClearFrame` zeroes: copy what has to last longer.
  const FrameProbeStats& frame() const { return frame_; }

  // The draw's index.
  uint64_t CountDrawCall() {
    // The frame's count starts again with each `ClearFrame`, but `calls_` does not, so an index
    // stays unique over frames. The first draw gets 1.
    ++frame_.calls;
    return ++calls_;
  }
  // `IssueDraw` has counted such a packet as a call already, before it looks at the EDRAM mode.
  void CountCopyPacket() { ++frame_.copy_packets; }

  void ReportDroppedDraw(const Draw& draw, const char* reason);
  void ReportSkippedDraw(const Draw& draw, const char* reason);
  void LogIssuedDraw(const Draw& draw);

  void CountResolve(bool succeeded, uint32_t address, uint32_t length);
  // Logs samples of what a resolve hands back to the guest.
  void Qx4LogResolveReadbackSamples(uint32_t address, std::span<const uint32_t> words);

  // The swap's index.
  uint64_t CountSwap() { return ++swaps_; }
  static bool IsProbeSwap(uint64_t index);
  void LogSwap(const Swap& swap) const;
  // The running indices and the log counters go on.
  void ClearFrame() { frame_ = {}; }

 private:
  ProbeTexture DescribeTexture(uint32_t slot) const;
  FrameProbeColorDraw DescribeColorDraw(const Draw& draw) const;
  void CountColorDraw(const Draw& draw);
  void LogCompositeTarget(const Draw& draw);

  const CommandProcessor& processor_;
  const RegisterFile& regs_;
  FrameProbeStats frame_{};

  uint64_t calls_ = 0;
  uint64_t swaps_ = 0;
  LogCounter<128, 1000> issued_;
  LogCounter<128, 1000> skipped_;
  LogCounter<128, 1000> dropped_;
  LogCounter<32, 240> composite_draws_;
  std::array<LogCounter<16, 120>, 8> readbacks_;  // for each of the title's known targets
};

}  // namespace zub::graphics::d3d12
