// What the steps of a texture instruction share.
#pragma once

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {

// Where the code finds the fields of a xenos::TextureFetchConstant.
namespace texture_constant {

struct Field {
  uint32_t word;
  uint32_t shift;
  uint32_t width;
};

constexpr uint32_t kWords = 6;
constexpr uint32_t kSizeWord = 2;
constexpr Field kExpAdjust{3, 13, 6};
constexpr Field kVolumeMagLinear{4, 0, 1};
constexpr Field kVolumeMinLinear{4, 1, 1};
constexpr Field kLodBias{4, 12, 10};
constexpr Field kDimension{5, 9, 2};

}  // namespace texture_constant

struct DxbcShaderTranslator::TextureFetch {
  const UcodeTextureFetchInfo& instruction;
  uint32_t used;  // the channels to leave in the scratch temporary

  // In texels. For a 3D instruction, w tells a 3D texture (all ones) from a stacked one, whose z is
  // the count of its layers.
  Reg size;
  // As the host's sampling wants them. w is free.
  Reg coordinates;

  uint32_t constant() const { return instruction.fetch_constant(); }
  bool is_3d() const { return instruction.dimension == xenos::DataDimension::k3D; }
  bool is_cube() const { return instruction.dimension == xenos::DataDimension::kCube; }
  Reg is_volume() const { return size.w(); }

  // The coordinates that run across texels: a cube's z names the face.
  uint32_t axes() const {
    return dxbc::FirstComponents(is_cube() ? 2 : instruction.operands[0].component_count);
  }

  // In texels, and 0 for all when the level of detail is asked for.
  std::array<float, 4> offsets() const;
  bool has_offsets() const { return instruction.opcode != FetchOpcode::kGetTextureComputedLod; }

  // Of the constant's byte in its word of `yv_texture_swizzled_signs`.
  uint32_t signs_shift() const { return constant() % 4 * 8; }
};

}  // namespace zub::graphics
