// Sampling, from the host's coordinates to the guest's texel.
//
// Each component of a guest texture has a sign mode of its own, while a host view has one for all.
// So there is an unsigned and a signed view, and those that some component needs are sampled.

#include "dxbc_texture_fetch.h"

namespace zub::graphics {
namespace {

using xenos::DataDimension;
using xenos::TextureFilter;
using xenos::TextureSign;

// The constant's bias is a signed field of 10 bits that counts in 1/32 of a level, so 48 stands
// for 1.5 levels.
constexpr float kLodBiasUnit = 1.0f / 32;
// The lowest exponent bit of a float. Added n times to the bits of 1.0, as integers, it gives 2 to
// the power of n.
constexpr uint32_t kFloatExponentOne = 1u << 23;

}  // namespace

// The registers of one sample. In `state`, the two sign summaries and the layer factor must
// survive EmitSampleViews, which may overwrite `temp`.
struct DxbcShaderTranslator::TextureSampling {
  bool has_lod;        // else the base level is sampled
  bool has_gradients;  // then they carry the level of detail
  Reg sampler;

  Reg gradients_h;
  Reg gradients_v;
  Reg is_signed;  // for each component
  Reg state;

  // Shares a register with the horizontal gradient, whose writes are masked for that reason.
  // EmitTextureGradients replaces the level with a scale, so it can't be read as a level after
  // that.
  Reg lod() const { return gradients_h.w(); }
  Reg all_signed() const { return state.x(); }
  Reg any_signed() const { return state.y(); }
  Reg layer_factor() const { return state.z(); }
  Reg temp() const { return state.w(); }
};

// The level comes first, as it scales the gradients. The gradients come before the layer is
// rounded, since they derive from the unrounded coordinate and help to choose the filter between
// layers. Sign conversion waits until views and layers are merged, and the exponent applies to the
// converted value.
void DxbcShaderTranslator::EmitTextureSample(const TextureFetch& fetch) {
  const UcodeTextureFetchInfo& instruction = fetch.instruction;
  const Reg texel = system_.scratch.Mask(fetch.used);
  // Only pixel shaders have derivatives. Elsewhere a level is computed just from gradients that
  // the shader has set.
  const bool computes_lod =
      instruction.use_computed_lod && (is_pixel_shader() || instruction.use_register_gradients);
  const bool has_lod = instruction.mip_filter != TextureFilter::kBaseMap;

  const DxbcTempScope scope(temps_);
  const Reg signs = temps_.Push().Mask(fetch.used);
  const TextureSampling sampling{
      .has_lod = has_lod,
      .has_gradients = has_lod && computes_lod,
      .sampler =
          LoadSampler(fetch, instruction.mip_filter,
                      computes_lod ? instruction.aniso_filter : xenos::AnisoFilter::kDisabled),
      .gradients_h = temps_.Push(),
      .gradients_v = temps_.Push(),
      .is_signed = temps_.Push().Mask(fetch.used),
      .state = temps_.Push(),
  };
  if (sampling.has_lod) EmitTextureLod(fetch, sampling);
  if (sampling.has_gradients) EmitTextureGradients(fetch, sampling);

  const uint32_t shift = fetch.signs_shift();
  // Two bits for each component. Constant 5 has its byte at bit 8 of the second word, so x is in
  // bits 8 and 9, and w in bits 14 and 15.
  a_.EmitUBfe(signs, 2, {shift, shift + 2, shift + 4, shift + 6}, TextureSignsWord(fetch));
  a_.EmitIEq(sampling.is_signed, signs, TextureSign::kSigned);
  EmitSignSummary(fetch, sampling);

  a_.EmitMov(texel, 0.0f);
  if (fetch.is_3d()) {
    a_.EmitIfNz(fetch.is_volume());
    EmitSampleViews(fetch, sampling, DataDimension::k3D, texel);
    a_.EmitElse();
    // Must precede the rounding: it needs the fraction of the layer, and may shift the layer by
    // half.
    const bool may_blend_layers = EmitLayerFactor(fetch, sampling);
    // The host would take the nearest layer.
    a_.EmitRoundNi(fetch.coordinates.z(), fetch.coordinates.z());
    EmitSampleViews(fetch, sampling, DataDimension::k2D, texel);
    if (may_blend_layers) EmitSampleNextLayer(fetch, sampling);
    a_.EmitEndIf();
  } else {
    EmitSampleViews(fetch, sampling, instruction.dimension, texel);
  }
  EmitSignConversion(fetch, signs);

  const auto [word, exp_shift, width] = texture_constant::kExpAdjust;
  const Reg power = sampling.temp();
  a_.EmitIBfe(power, width, exp_shift, TextureFetchConstantWord(fetch, word));
  // Integer arithmetic on the bits of 1.0. An exponent of -2 gives 0x3F800000 - 0x01000000 =
  // 0x3E800000, which is 0.25. With 6 signed bits the exponent can't leave the range of normal
  // floats.
  a_.EmitIMad(power, power, kFloatExponentOne, 1.0f);
  a_.EmitMul(texel, texel, power);
}

// The bias of the fetch constant, that of the instruction, and the level that the shader has set.
void DxbcShaderTranslator::EmitTextureLod(const TextureFetch& fetch,
                                          const TextureSampling& sampling) {
  const UcodeTextureFetchInfo& instruction = fetch.instruction;
  const Reg lod = sampling.lod();
  const auto [word, shift, width] = texture_constant::kLodBias;
  a_.EmitIBfe(lod, width, shift, TextureFetchConstantWord(fetch, word));
  a_.EmitItoF(lod, lod);
  if (instruction.use_register_lod) {
    // With 48 in the constant, 2 in the register and an instruction bias of 1, the level is 1.5 +
    // 2 + 1 = 4.5.
    a_.EmitMad(lod, lod, kLodBiasUnit, system_.register_lod);
    if (instruction.lod_bias != 0) a_.EmitAdd(lod, lod, instruction.lod_bias);
  } else if (instruction.lod_bias != 0) {
    a_.EmitMad(lod, lod, kLodBiasUnit, instruction.lod_bias);
  } else {
    a_.EmitMul(lod, lod, kLodBiasUnit);
  }
}

// The host takes gradients or a bias, not both: longer gradients stand for the bias.
void DxbcShaderTranslator::EmitTextureGradients(const TextureFetch& fetch,
                                                const TextureSampling& sampling) {
  const UcodeTextureFetchInfo& instruction = fetch.instruction;
  const uint32_t components = dxbc::FirstComponents(instruction.operands[0].component_count);
  const Reg h = sampling.gradients_h.Mask(components);
  const Reg v = sampling.gradients_v.Mask(components);
  const Reg scale = sampling.lod();
  // The host takes the logarithm of the gradients' length, so a bias of 1 becomes a factor of 2
  // and moves the result by one level.
  a_.EmitExp(scale, sampling.lod());

  if (!instruction.use_register_gradients) {
    // These coordinates are already in the host's units, so unlike gradients from registers they
    // need no division by the size.
    a_.EmitDerivRtxCoarse(h, fetch.coordinates);
    a_.EmitMul(h, h, scale);
    a_.EmitDerivRtyCoarse(v, fetch.coordinates);
    a_.EmitMul(v, v, scale);
  } else {
    a_.EmitMul(h, system_.gradients_h, scale);
    a_.EmitMul(v, system_.gradients_v, scale);
    if (instruction.unnormalized_coordinates && !fetch.is_cube()) {
      a_.EmitDiv(h.Mask(components & 0b0011), h, fetch.size);
      a_.EmitDiv(v.Mask(components & 0b0011), v, fetch.size);
    }
    // For a stacked texture z stays in layers, which is what EmitLayerFactor compares with 1.
    if (instruction.unnormalized_coordinates && fetch.is_3d()) {
      a_.EmitIfNz(fetch.is_volume());
      a_.EmitDiv(h.z(), h.z(), fetch.size.z());
      a_.EmitDiv(v.z(), v.z(), fetch.size.z());
      a_.EmitEndIf();
    }
  }

  // A 1D texture is sampled with two gradient components, and the mask above has left y unwritten.
  if (instruction.dimension == DataDimension::k1D) {
    a_.EmitMov(h.y(), 0.0f);
    a_.EmitMov(v.y(), 0.0f);
  }
}

DxbcRegister DxbcShaderTranslator::LoadSampler(const TextureFetch& fetch, TextureFilter mip_filter,
                                               xenos::AnisoFilter aniso_filter) {
  const uint32_t binding =
      bindings_.RegisterSamplerBinding(fetch.constant(), fetch.instruction.mag_filter,
                                       fetch.instruction.min_filter, mip_filter, aniso_filter);
  if (!bindings_.bindless()) return bindings_.Sampler(binding);
  // The index occupies w until the last sample. Load the sampler after EmitTextureCoordinates,
  // which uses w for its own steps.
  a_.EmitMov(fetch.coordinates.w(), bindings_.SamplerDescriptorIndex(binding));
  return bindings_.BindlessSampler(fetch.coordinates.w());
}

// The guest filters between the layers of a stacked texture, the host does not. This finds how much
// of the next layer belongs in the texel; it answers false when that never is any.
bool DxbcShaderTranslator::EmitLayerFactor(const TextureFetch& fetch,
                                           const TextureSampling& sampling) {
  const UcodeTextureFetchInfo& instruction = fetch.instruction;
  const TextureFilter mag = instruction.vol_mag_filter;
  // Without gradients everything counts as magnified.
  const TextureFilter min = sampling.has_gradients ? instruction.vol_min_filter : mag;
  const auto may_be_linear = [](TextureFilter filter) {
    return filter == TextureFilter::kLinear || filter == TextureFilter::kUseFetchConstant;
  };
  // Nothing has been emitted yet, and the caller then leaves out the second layer altogether.
  if (!may_be_linear(mag) && !may_be_linear(min)) return false;

  const Reg is_linear = sampling.temp();
  const auto choose = [&](TextureFilter filter, texture_constant::Field field) {
    if (filter == TextureFilter::kUseFetchConstant) {
      a_.EmitUBfe(is_linear, field.width, field.shift, TextureFetchConstantWord(fetch, field.word));
    } else {
      a_.EmitMov(is_linear, filter == TextureFilter::kLinear);
    }
  };
  // Two filters that both defer to the fetch constant still need the comparison, because they read
  // different bits of it.
  if (!sampling.has_gradients || (mag == TextureFilter::kLinear && min == mag)) {
    choose(mag, texture_constant::kVolumeMagLinear);
  } else {
    // The same register holds the rate, then the comparison, then the choice of filter. Each is
    // consumed before the next one replaces it.
    const Reg layers_per_pixel = sampling.temp();
    a_.EmitMax(layers_per_pixel, Abs(sampling.gradients_h.z()), Abs(sampling.gradients_v.z()));
    // Derivatives of the host's coordinates are in layers already.
    if (instruction.use_register_gradients && !instruction.unnormalized_coordinates) {
      // A normalised gradient of 0.25 across 8 layers is 2 layers per pixel, so the minification
      // filter applies. Exactly 1 still counts as magnified.
      a_.EmitMul(layers_per_pixel, layers_per_pixel, fetch.size.z());
    }
    a_.EmitLt(sampling.temp(), 1.0f, layers_per_pixel);
    a_.EmitIfZ(sampling.temp());
    choose(mag, texture_constant::kVolumeMagLinear);
    a_.EmitElse();
    choose(min, texture_constant::kVolumeMinLinear);
    a_.EmitEndIf();
  }

  const Reg layer = fetch.coordinates.z();
  a_.EmitMov(sampling.layer_factor(), 0.0f);
  a_.EmitIfNz(is_linear);
  // Layer n has its centre at n + 0.5. A coordinate of 2.25 becomes 1.75: the caller rounds it
  // down to layer 1, and 0.75 of layer 2 is blended in.
  a_.EmitAdd(layer, layer, -0.5f);
  a_.EmitFrc(sampling.layer_factor(), layer);
  a_.EmitEndIf();
  return true;
}

void DxbcShaderTranslator::EmitSignSummary(const TextureFetch& fetch,
                                           const TextureSampling& sampling) {
  // Needs at least one used channel, which OnTextureFetch ensures by returning early. Unused
  // channels are left out, so their signs never cause a sample.
  const uint32_t first = std::countr_zero(fetch.used);
  a_.EmitMov(sampling.state["xy"], sampling.is_signed[first]);
  for (uint32_t i = first + 1; i < 4; ++i) {
    if (!(fetch.used >> i & 1)) continue;
    a_.EmitAnd(sampling.all_signed(), sampling.all_signed(), sampling.is_signed[i]);
    a_.EmitOr(sampling.any_signed(), sampling.any_signed(), sampling.is_signed[i]);
  }
}

void DxbcShaderTranslator::EmitSampleViews(const TextureFetch& fetch,
                                           const TextureSampling& sampling, DataDimension dimension,
                                           const Reg& texel) {
  const auto sample = [&](const Reg& dest, bool is_signed) {
    // Both views are registered whatever is bound, since the signs are known only when the shader
    // runs.
    const uint32_t binding =
        bindings_.RegisterTextureBinding(fetch.constant(), dimension, is_signed);
    if (bindings_.bindless()) {
      a_.EmitMov(sampling.temp(), bindings_.TextureDescriptorIndex(binding));
    }
    const Reg view = bindings_.bindless() ? bindings_.BindlessTexture(binding, sampling.temp())
                                          : bindings_.Texture(binding);
    if (sampling.has_gradients) {
      a_.EmitSampleD(dest, fetch.coordinates, 3, view, sampling.sampler, sampling.gradients_h,
                     sampling.gradients_v, dimension <= DataDimension::k2D ? 2 : 3);
    } else {
      // Three coordinates serve 1D and 2D as well, because EmitTextureCoordinates has zeroed those
      // that the instruction lacks.
      a_.EmitSampleL(dest, fetch.coordinates, 3, view, sampling.sampler,
                     sampling.has_lod ? Src(sampling.lod()) : 0.0f);
    }
  };

  // The unsigned view is skipped when no used component needs it, and the signed one likewise
  // below. With mixed signs both are sampled and the movc picks for each component.
  a_.EmitIfZ(sampling.all_signed());
  sample(texel, false);
  a_.EmitEndIf();

  const DxbcScratch signed_texel(temps_);
  a_.EmitIfNz(sampling.any_signed());
  sample(signed_texel.Mask(fetch.used), true);
  a_.EmitMovc(texel, sampling.is_signed, signed_texel, texel);
  a_.EmitEndIf();
}

void DxbcShaderTranslator::EmitSampleNextLayer(const TextureFetch& fetch,
                                               const TextureSampling& sampling) {
  const Reg texel = system_.scratch.Mask(fetch.used);
  const DxbcScratch temp(temps_);
  const Reg next = temp.Mask(fetch.used);
  // `next` may include this x, so the test has to be consumed before the sample overwrites it.
  a_.EmitNe(temp.x(), sampling.layer_factor(), 0.0f);
  a_.EmitIfNz(temp.x());
  // Past the last layer the host clamps the index, so the texel blends with itself.
  a_.EmitAdd(fetch.coordinates.z(), fetch.coordinates.z(), 1.0f);
  EmitSampleViews(fetch, sampling, DataDimension::k2D, next);
  a_.EmitAdd(next, next, -texel);
  // From 0.2 towards 0.6 with a factor of 0.75 gives 0.2 + 0.4 * 0.75 = 0.5.
  a_.EmitMad(texel, next, sampling.layer_factor(), texel);
  a_.EmitEndIf();
}

void DxbcShaderTranslator::EmitSignConversion(const TextureFetch& fetch, const Reg& signs) {
  const DxbcScratch t(temps_);
  for (uint32_t i = 0; i < 4; ++i) {
    if (!(fetch.used >> i & 1)) continue;
    const Reg component = system_.scratch[i];
    // Modes without a case keep the sampled value; for signed components the view has already
    // converted it. The biased mode maps 0 to 1 onto -1 to 1, so 0.75 becomes 0.5.
    a_.EmitSwitch(signs[i]);
    a_.EmitCase(TextureSign::kUnsignedBiased);
    a_.EmitMad(component, component, 2.0f, -1.0f);
    a_.EmitBreak();
    a_.EmitCase(TextureSign::kGamma);
    EmitPwlGammaToLinear(a_, component, component, false, t.x(), t.y());
    a_.EmitBreak();
    a_.EmitEndSwitch();
  }
}

}  // namespace zub::graphics
