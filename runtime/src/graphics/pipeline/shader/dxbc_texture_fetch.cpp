// Texture instructions, up to the coordinates that the host samples at.
//
// One translation serves whatever textures are bound, so it reads their sizes and kinds from the
// fetch constants. A 3D instruction may find a stacked texture there, which is an array of 2D ones
// to the host.

#include "dxbc_texture_fetch.h"

#include "zub/core/flags.h"

ZUB_FLAG_BOOL(draw_resolution_scaled_texture_offsets, true, "GPU/Shader",
              "Scale texture offsets with draw resolution")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::graphics {
namespace {

using Sys = SystemConstants;
using xenos::DataDimension;

// Guests sample exactly on the edges between texels and count on getting the one after the edge.
// This much keeps rounding from deciding otherwise, and is too little for a filter to show.
constexpr float kEdgeBias = 3.0f / 2048;

constexpr uint32_t kAllSigned = 0b01'01'01'01;

// The readings of a fetch constant's size word.
struct SizeFields {
  std::array<uint32_t, 4> widths;
  std::array<uint32_t, 4> shifts;
};
constexpr SizeFields kSize1D{{24}, {0}};
constexpr SizeFields kSize2D{{13, 13, 6}, {0, 13, 26}};
constexpr SizeFields kSize3D{{11, 11, 10}, {0, 11, 22}};

}  // namespace

std::array<float, 4> DxbcShaderTranslator::TextureFetch::offsets() const {
  if (!has_offsets()) return {};
  // A weight is the distance from the centre of the texel before.
  const float bias = kEdgeBias - (instruction.opcode == FetchOpcode::kGetTextureWeights ? 0.5f : 0);
  return {instruction.offset_x + bias, instruction.offset_y + bias,
          instruction.offset_z + (is_cube() ? 0 : bias), 0};
}

void DxbcShaderTranslator::OnTextureFetch(const UcodeTextureFetchInfo& instruction) {
  SetSourceMapText(instruction);
  UpdateInstructionPredicate(instruction.is_predicated, instruction.predicate_condition);

  const UcodeOperand& operand = instruction.operands[0];
  switch (instruction.opcode) {
    case FetchOpcode::kSetTextureLod:
      return EmitTextureStateSet(system_.register_lod, operand);
    case FetchOpcode::kSetTextureGradientsH:
      return EmitTextureStateSet(system_.gradients_h, operand);
    case FetchOpcode::kSetTextureGradientsV:
      return EmitTextureStateSet(system_.gradients_v, operand);
    default:
      break;
  }

  const uint32_t produced = GetProducedChannels(instruction);
  if (!produced) return StoreGuestResult(instruction.result, 0.0f);

  EmitTextureOperation(instruction, produced);
  const Reg& value = system_.scratch;
  const Reg absent = value.Mask(instruction.result.GetUsedResultChannels() & ~produced);
  if (absent.mask) a_.EmitMov(absent, 0.0f);
  StoreGuestResult(instruction.result, value);
}

// The channels that the result uses and the host can give.
uint32_t DxbcShaderTranslator::GetProducedChannels(const UcodeTextureFetchInfo& instruction) {
  const uint32_t channels = instruction.GetNonZeroResultComponents();
  if (!channels) return 0;
  switch (instruction.opcode) {
    case FetchOpcode::kGetTextureBorderColorFraction:
      EmitTranslationError("getBCF is unimplemented", false);
      return 0;
    case FetchOpcode::kGetTextureComputedLod:
      if (instruction.use_computed_lod && !instruction.use_register_gradients &&
          is_pixel_shader()) {
        return channels;
      }
      EmitTranslationError("getCompTexLOD used with explicit LOD or gradients - contradicts MSDN",
                           false);
      return 0;
    case FetchOpcode::kGetTextureWeights:
      return channels & 0b0111;  // not the weight between levels
    default:
      return channels;
  }
}

void DxbcShaderTranslator::EmitTextureOperation(const UcodeTextureFetchInfo& instruction,
                                                uint32_t used) {
  if (instruction.opcode == FetchOpcode::kGetTextureGradients) {
    return EmitGetGradients(instruction.operands[0], used);
  }
  const DxbcScratch size(temps_);
  const DxbcScratch coordinates(temps_);
  const TextureFetch fetch{instruction, used, size, coordinates};
  EmitTextureSize(fetch);
  if (instruction.opcode == FetchOpcode::kGetTextureWeights) return EmitGetWeights(fetch);

  EmitTextureCoordinates(fetch);
  if (instruction.opcode == FetchOpcode::kGetTextureComputedLod) return EmitGetComputedLod(fetch);
  EmitTextureSample(fetch);
}

void DxbcShaderTranslator::EmitTextureStateSet(const Reg& state, const UcodeOperand& operand) {
  const DxbcTempScope operand_scope(temps_);
  a_.EmitMov(state, LoadGuestOperand(operand, dxbc::FirstComponents(operand.component_count)));
}

// (ds/dx, ds/dy, dt/dx, dt/dy)
void DxbcShaderTranslator::EmitGetGradients(const UcodeOperand& operand, uint32_t used) {
  const DxbcTempScope operand_scope(temps_);
  const Src st = LoadGuestOperand(operand, (used & 0b0011 ? 0b01 : 0) | (used & 0b1100 ? 0b10 : 0));
  const Reg& value = system_.scratch;
  if (used & 0b0101) a_.EmitDerivRtxCoarse(value.Mask(used & 0b0101), st["xxyy"]);
  if (used & 0b1010) a_.EmitDerivRtyCoarse(value.Mask(used & 0b1010), st["xxyy"]);
}

DxbcRegister DxbcShaderTranslator::TextureFetchConstantWord(const TextureFetch& fetch,
                                                            uint32_t word) {
  return bindings_.FetchConstantWord(fetch.constant() * texture_constant::kWords + word);
}

DxbcRegister DxbcShaderTranslator::TextureSignsWord(const TextureFetch& fetch) {
  const uint32_t word = fetch.constant() / 4;
  return bindings_.System(&Sys::yv_texture_swizzled_signs, word / 4)[word % 4];
}

// Loads the texture's size, only along the axes on which texels and normalised coordinates meet.
void DxbcShaderTranslator::EmitTextureSize(const TextureFetch& fetch) {
  const bool in_texels = fetch.instruction.unnormalized_coordinates;
  uint32_t axes = 0;
  if (fetch.instruction.opcode == FetchOpcode::kGetTextureWeights) {
    if (!in_texels) axes = fetch.used;
  } else {
    if (in_texels || fetch.has_offsets()) axes = fetch.axes();
    if (fetch.is_3d()) axes |= 0b0100;
  }
  if (!axes) return;

  const Reg size = fetch.size.Mask(axes);
  const auto extract = [&](const SizeFields& fields) {
    a_.EmitUBfe(size, fields.widths, fields.shifts,
                TextureFetchConstantWord(fetch, texture_constant::kSizeWord));
  };
  if (fetch.is_3d()) {
    const auto [word, shift, width] = texture_constant::kDimension;
    a_.EmitUBfe(fetch.is_volume(), width, shift, TextureFetchConstantWord(fetch, word));
    a_.EmitIEq(fetch.is_volume(), fetch.is_volume(), DataDimension::k3D);
    a_.EmitIfNz(fetch.is_volume());
    extract(kSize3D);
    a_.EmitElse();
    extract(kSize2D);
    a_.EmitEndIf();
  } else {
    extract(fetch.instruction.dimension == DataDimension::k1D ? kSize1D : kSize2D);
  }
  a_.EmitIAdd(size, size, 1);
  a_.EmitUtoF(size, size);
}

// A texture that was resolved from a render target has more texels than the guest knows of. Offsets
// and weights are of those then.
uint32_t DxbcShaderTranslator::GetResolutionScaledAxes() const {
  return FLAGS(draw_resolution_scaled_texture_offsets) ? configuration_.scaled_axes() : 0;
}

void DxbcShaderTranslator::EmitIfResolutionScaled(const TextureFetch& fetch, const Reg& temp) {
  a_.EmitAnd(temp, bindings_.System(&Sys::yv_textures_resolution_scaled), 1u << fetch.constant());
  a_.EmitIfNz(temp);
}

void DxbcShaderTranslator::EmitGetWeights(const TextureFetch& fetch) {
  const DxbcTempScope operand_scope(temps_);
  const bool in_texels = fetch.instruction.unnormalized_coordinates;
  const Reg value = system_.scratch.Mask(fetch.used);
  Src position = LoadGuestOperand(fetch.instruction.operands[0], fetch.used);

  if (const uint32_t scaled_axes = GetResolutionScaledAxes() & fetch.used) {
    if (in_texels) {
      a_.EmitMov(value, position);
      position = value;
    }
    const Reg texels = (in_texels ? value : fetch.size).Mask(scaled_axes);
    EmitIfResolutionScaled(fetch, value.w());
    a_.EmitMul(texels, texels, {float(configuration_.scale.x), float(configuration_.scale.y)});
    a_.EmitEndIf();
  }

  if (in_texels) {
    a_.EmitAdd(value, position, fetch.offsets());
  } else {
    a_.EmitMad(value, position, fetch.size, fetch.offsets());
  }
  a_.EmitFrc(value, value);
}

void DxbcShaderTranslator::EmitTextureCoordinates(const TextureFetch& fetch) {
  const DxbcTempScope operand_scope(temps_);
  const UcodeOperand& guest = fetch.instruction.operands[0];
  const Src operand = LoadGuestOperand(guest, dxbc::FirstComponents(guest.component_count));
  const Reg& coordinates = fetch.coordinates;

  if (fetch.has_offsets()) {
    EmitOffsetCoordinates(fetch, operand);
  } else {
    a_.EmitMov(coordinates.Mask(fetch.axes()), operand);
  }

  // The host wants everything normalised but the layer of an array.
  if (fetch.instruction.unnormalized_coordinates) {
    a_.EmitDiv(coordinates.Mask(fetch.axes() & 0b0011), coordinates, fetch.size);
    if (fetch.is_3d()) {
      a_.EmitIfNz(fetch.is_volume());
      a_.EmitDiv(coordinates.z(), coordinates.z(), fetch.size.z());
      a_.EmitEndIf();
    }
  } else if (fetch.is_3d()) {
    a_.EmitIfZ(fetch.is_volume());
    a_.EmitMad(coordinates.z(), operand.z(), fetch.size.z(), fetch.offsets()[2]);
    a_.EmitEndIf();
  }

  if (fetch.is_cube()) {
    EmitCubeDirection(fetch, operand.z());
  } else if (!fetch.is_3d()) {
    a_.EmitMov(coordinates.Mask(0b0111 & ~fetch.axes()), 0.0f);
  }
}

// The host's own offsets know no halves of texels.
void DxbcShaderTranslator::EmitOffsetCoordinates(const TextureFetch& fetch, const Src& operand) {
  const Reg& coordinates = fetch.coordinates;
  Src offsets = fetch.offsets();
  if (!fetch.instruction.unnormalized_coordinates) {
    a_.EmitDiv(coordinates.Mask(fetch.axes()), offsets, fetch.size);
    offsets = coordinates;
  }

  const Reg scaled = coordinates.Mask(fetch.axes() & GetResolutionScaledAxes());
  const Reg unscaled = coordinates.Mask(fetch.axes() & ~scaled.mask);
  if (scaled.mask) {
    const Src texel{1.0f / configuration_.scale.x, 1.0f / configuration_.scale.y};
    EmitIfResolutionScaled(fetch, coordinates.w());
    a_.EmitMad(scaled, offsets, texel, operand);
    a_.EmitElse();
    a_.EmitAdd(scaled, operand, offsets);
    a_.EmitEndIf();
  }
  if (unscaled.mask) a_.EmitAdd(unscaled, operand, offsets);
}

// The guest gives a face, and s and t from 1 to 2 on it. This undoes its cube instruction.
void DxbcShaderTranslator::EmitCubeDirection(const TextureFetch& fetch, const Src& face) {
  const Reg& v = fetch.coordinates;
  const Reg axis = v.z();
  const Reg is_negative = v.w();
  const float face_offset = fetch.offsets()[2];

  a_.EmitMad(v["xy"], v, 2.0f, -3.0f);
  if (face_offset != 0) a_.EmitAdd(v.z(), face, face_offset);
  a_.EmitFtoU(v.z(), face_offset != 0 ? v.z() : face);
  a_.EmitUMin(v.z(), v.z(), 5);
  a_.EmitUBfe(v["zw"], {0, 0, 2, 1}, {0, 0, 1, 0}, v.z());

  a_.EmitSwitch(axis);
  a_.EmitCase(0);
  a_.EmitMov(v.y(), -v.y());
  a_.EmitMovc(v.z(), is_negative, v.x(), -v.x());
  a_.EmitMovc(v.x(), is_negative, -1.0f, 1.0f);
  a_.EmitBreak();
  a_.EmitCase(1);
  a_.EmitMovc(v.z(), is_negative, -v.y(), v.y());
  a_.EmitMovc(v.y(), is_negative, -1.0f, 1.0f);
  a_.EmitBreak();
  a_.EmitDefault();
  a_.EmitMovc(v.x(), is_negative, -v.x(), v.x());
  a_.EmitMov(v.y(), -v.y());
  a_.EmitMovc(v.z(), is_negative, -1.0f, 1.0f);
  a_.EmitBreak();
  a_.EmitEndSwitch();
}

void DxbcShaderTranslator::EmitGetComputedLod(const TextureFetch& fetch) {
  // With any other filter between levels, the host would round its answer.
  const Reg sampler =
      LoadSampler(fetch, xenos::TextureFilter::kLinear, fetch.instruction.aniso_filter);

  // A texture whose components are all signed has no unsigned view.
  const DxbcScratch t(temps_);
  const Reg has_unsigned = t.x();
  a_.EmitUBfe(has_unsigned, 8, fetch.signs_shift(), TextureSignsWord(fetch));
  a_.EmitINe(has_unsigned, has_unsigned, kAllSigned);

  // A view's y is the level before it is clamped.
  const auto ask = [&](const Reg& view) {
    a_.EmitLod(system_.scratch.x(), fetch.coordinates, 3, view.y(), sampler);
  };
  const auto ask_either_view = [&](DataDimension dimension) {
    const uint32_t unsigned_view =
        bindings_.RegisterTextureBinding(fetch.constant(), dimension, false);
    const uint32_t signed_view =
        bindings_.RegisterTextureBinding(fetch.constant(), dimension, true);
    if (bindings_.bindless()) {
      a_.EmitMovc(t.y(), has_unsigned, bindings_.TextureDescriptorIndex(unsigned_view),
                  bindings_.TextureDescriptorIndex(signed_view));
      return ask(bindings_.BindlessTexture(unsigned_view, t.y()));
    }
    a_.EmitIfNz(has_unsigned);
    ask(bindings_.Texture(unsigned_view));
    a_.EmitElse();
    ask(bindings_.Texture(signed_view));
    a_.EmitEndIf();
  };

  if (!fetch.is_3d()) return ask_either_view(fetch.instruction.dimension);
  a_.EmitIfNz(fetch.is_volume());
  ask_either_view(DataDimension::k3D);
  a_.EmitElse();
  ask_either_view(DataDimension::k2D);
  a_.EmitEndIf();
}

}  // namespace zub::graphics
