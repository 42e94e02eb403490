// A shader for the runtime's cache of precompiled shaders, in the layout that
// zub/graphics/d3d12/qx4_native_shader_cache.h describes.
#pragma once

#include <vector>

#include "zub/graphics/dxbc/code_writer.h"
#include "zub/graphics/dxbc/container.h"
#include "zub/graphics/dxbc/temps.h"

namespace sample::precompiled {

namespace dxbc = zub::graphics::dxbc;
using Register = zub::graphics::DxbcRegister;
using Source = zub::graphics::DxbcSrcOperand;

class Twin {
 public:
  // Interpolators are the outputs or inputs from 0 on.
  Twin(dxbc::ProgramType type, uint32_t interpolator_count);

  Register Temp() { return temps_.Push(); }
  // The guest's float constant.
  Register Constant(uint32_t index) const;

  // For vertex shaders: the address of the vertex in stream 0, and its words in the host's order.
  // The sample's draws begin at vertex 0, and have no indices or those of 16 bits.
  Register VertexAddress(uint32_t stride_in_words);
  Register Fetch(const Register& address, uint32_t first_word, uint32_t word_count);
  // From the guest's clip space to the host's.
  void WritePosition(const Register& position);

  // For pixel shaders: with the level chosen as usual, and from the first level.
  Register Sample(uint32_t slot, const Source& place);
  void SampleFirstLevel(const Register& result, uint32_t slot, const Source& place,
                        dxbc::TexelOffset offset = {});

  std::vector<uint32_t> Finish();

 private:
  zub::graphics::DxbcShaderParts parts_;

 public:
  zub::graphics::DxbcCodeWriter a{parts_.instructions, parts_.statistics};

 private:
  struct Lookup {
    Register place, texture, sampler;
  };
  Lookup BeginLookup(uint32_t slot, const Source& place);
  bool is_vertex() const { return parts_.type == dxbc::ProgramType::kVertex; }

  const uint32_t interpolator_count_;
  zub::graphics::DxbcTempStack temps_;
};

struct TwinOfFile {
  const char* file;  // in sample/shaders
  std::vector<uint32_t> container;
};
std::vector<TwinOfFile> WriteTwins();

}  // namespace sample::precompiled
