// The shaders that depend on formats, sample counts and the resolution scale, and are therefore
// written when they are needed.
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "render_target/transfer_key.h"

namespace zub::graphics::d3d12 {

// The pixel shader of an ownership transfer.
std::vector<uint32_t> GenerateTransferShader(TransferPipelineKey key,
                                             const RenderTargetSettings& settings);

struct DumpPipelineKey {
  static DumpPipelineKey Of(RenderTargetKey key) {
    return DumpPipelineKey{.msaa = key.msaa, .format = key.format, .depth = key.depth};
  }

  uint32_t word() const { return std::bit_cast<uint32_t>(*this); }
  SampleFormat sample_format() const { return {depth != 0, format}; }

  xenos::MsaaSamples msaa : 2;
  uint32_t format : 4;
  uint32_t depth : 1;
  uint32_t unused_7 : 25;
};
static_assert(sizeof(DumpPipelineKey) == sizeof(uint32_t));

// Constants of the dump shader, in b0.
struct DumpOffsets {
  uint32_t first_tile : 12;  // of the dispatch; not wrapped at the EDRAM's end
  uint32_t source_base_tile : 11;
  uint32_t unused_23 : 9;
};

// Constants of the dump shader, in b1: pitches, as tiles in a row.
struct DumpPitches {
  uint32_t span : 10;
  uint32_t source : 10;
  uint32_t unused_20 : 12;
};

// A compute shader that reads t0, stencil from t1, and writes u0, whose elements have four words. A
// thread dumps one element, and a group as many as an unscaled tile has.
std::vector<uint32_t> GenerateDumpShader(DumpPipelineKey key, const RenderTargetSettings& settings);

}  // namespace zub::graphics::d3d12
