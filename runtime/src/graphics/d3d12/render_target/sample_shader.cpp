/*
 * Emits the DXBC pieces from which a shader that reads render target samples is put together.
 * Declarations and instructions go through two writers into shader_, so resources can be declared
 * at any time before Assemble. A typical path turns a place in one surface into a tile and a place
 * in that tile, then into a place in another surface or a buffer address, loads the sample there
 * and packs it into guest words. EndCode has to come after the last instruction and before
 * Assemble, and temps_ lends the scratch registers throughout.
 */
#include "render_target/sample_shader.h"

#include "render_target/target_formats.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics::d3d12 {
namespace {

using dxbc::ResourceDimension;
using dxbc::ReturnType;
using xenos::ColorTargetFormat;
using xenos::DepthRenderTargetFormat;
using xenos::MsaaSamples;
using Numbers = DxbcShaderTranslator;

// The gamma and 7e3 conversions loop over these components only. Alpha is always a plain fraction
// and is converted apart.
constexpr uint32_t kRedGreenBlue = 3;
// Widths in bits, from the lowest component of the word to the highest.
constexpr std::array<uint32_t, 4> kBytes{8, 8, 8, 8};
constexpr std::array<uint32_t, 4> kTens{10, 10, 10, 2};

ResourceDimension DimensionOf(MsaaSamples msaa) {
  return msaa == MsaaSamples::k1X ? ResourceDimension::kTexture2D : ResourceDimension::kTexture2DMs;
}

uint32_t ComponentCount(SampleFormat format) {
  return format.is_depth ? 1 : xenos::kColorTargetComponentCount[format.format];
}

}  // namespace

// Tiles are measured in host samples: a scale of 2 by 2 doubles both the columns and the rows of a
// tile, and all the place arithmetic below follows from that.
SampleShader::SampleShader(dxbc::ProgramType type, uint32_t global_flags,
                           const RenderTargetSettings& settings)
    : settings_(settings),
      tile_width_(xenos::kEdramTileWidthSamples * settings.scale.x),
      tile_height_(xenos::kEdramTileHeightSamples * settings.scale.y) {
  shader_.type = type;
  // This promises the driver that all declared resources are bound, so whoever runs the shader has
  // to bind each of them.
  shader_.resources.compiler_flags |= dxbc::kCompileAllResourcesBound;
  shader_.resources.types = {{"dword", dxbc::ComponentType::kUint, 1}};
  declare.EmitDclGlobalFlags(global_flags);
}

DxbcRegister SampleShader::DeclareConstant(std::string_view name, uint32_t slot) {
  auto& buffers = shader_.resources.constant_buffers;
  // The id is the index in the list, so it has to be taken before the push. It numbers the
  // declarations, while the slot is the register that the root signature binds.
  const auto id = static_cast<uint32_t>(buffers.size());
  // The buffer is 16 bytes long because constant buffers consist of four-word vectors. Only the
  // first word is used.
  buffers.push_back({name, slot, 16, {{name, 0, sizeof(uint32_t), 0}}});
  declare.EmitDclConstantBuffer(dxbc::Range::Single(id, slot), 1);
  return dxbc::Constant(id, slot, 0).x();
}

DxbcRegister SampleShader::DeclareResource(std::string_view name, uint32_t slot,
                                           ResourceDimension dimension, ReturnType type,
                                           uint32_t components) {
  auto& bindings = shader_.resources.bindings;
  const auto range = dxbc::Range::Single(static_cast<uint32_t>(bindings.size()), slot);
  bindings.push_back({name, dxbc::BindingType::kTexture, range, dimension, type, components});
  declare.EmitDclResource(range, dimension, type);
  return dxbc::Resource(range.id, slot);
}

void SampleShader::DeclareTexture(Surface& surface, std::string_view name, uint32_t slot) {
  // An integer view hands over the bits unconverted, which the 16-bit and 32-bit cases of
  // PackColor and UnpackColor rely on.
  const ReturnType type = HasIntegerView(surface.format) ? ReturnType::kUint : ReturnType::kFloat;
  surface.texture =
      DeclareResource(name, slot, DimensionOf(surface.msaa), type, ComponentCount(surface.format));
}

void SampleShader::DeclareStencil(Surface& surface, std::string_view name, uint32_t slot) {
  // Two components, because the host's stencil views hold the stencil in the second one.
  surface.stencil = DeclareResource(name, slot, DimensionOf(surface.msaa), ReturnType::kUint, 2);
}

void SampleShader::EndCode() {
  a.EmitRet();
  // The number of temporaries is known only when all code has been emitted. The separate writer
  // still puts it among the declarations.
  declare.EmitDclTemps(temps_.count());
}

std::vector<uint32_t> SampleShader::Assemble() const {
  std::vector<uint32_t> container;
  AssembleDxbcContainer(shader_, container);
  return container;
}

void SampleShader::SplitPlace(Register tile, Register place, Source pitch) {
  const DxbcScratch position(temps_);
  // One division gives both results: the quotient is the tile's column and row, and the remainder
  // stays in `place` as the place in the tile.
  a.EmitUDiv(position["xy"], place["xy"], place, {tile_width_, tile_height_});
  // With a pitch of 10, column 2 and row 1 give tile 1 * 10 + 2 = 12. It is counted from the
  // surface's first tile, and no base is added.
  a.EmitUMad(tile, position.y(), pitch, position.x());
}

void SampleShader::JoinPlace(Register place, Source tile, Source pitch) {
  const DxbcScratch position(temps_);
  // Wraps a tile number that has run past either end of the EDRAM. The mask needs the tile count
  // to be a power of two.
  a.EmitAnd(position.x(), tile, xenos::kEdramTileCount - 1);
  // Few GPUs divide integers quickly. The middle of a tile is far from any whole quotient.
  a.EmitMov(position.y(), pitch);
  // The swizzle puts the tile into z and the pitch into w, so one instruction converts both.
  a.EmitUtoF(position["zw"], position["xxxy"]);
  // For tile 20 and pitch 10, 20.5 / 10 = 2.05 gives row 2. Without the half, a quotient slightly
  // below 2 would be cut to row 1.
  a.EmitAdd(position.z(), position.z(), 0.5f);
  a.EmitDiv(position.z(), position.z(), position.w());
  a.EmitFtoU(position.y(), position.z());
  // The column is what remains: tile 12 with pitch 10 is in row 1, and 12 - 10 leaves column 2.
  a.EmitIMad(position.x(), position.y(), -pitch, position.x());
  a.EmitUMad(place["xy"], position, {tile_width_, tile_height_}, place);
}

void SampleShader::ExchangeTileHalves(Register place) {
  const auto half = static_cast<int32_t>(tile_width_ / 2);
  const DxbcScratch step(temps_);
  // The comparison gives all ones or zero, which selects the step. If a tile is 80 columns wide,
  // column 10 moves to 50 and column 50 to 10, so a second call undoes the first.
  a.EmitULt(step.x(), place.x(), half);
  a.EmitMovc(step.x(), step.x(), half, -half);
  a.EmitIAdd(place.x(), place.x(), step.x());
}

void SampleShader::WordAddress(Register address, Source tile, Source place) {
  // `address` is written before `place` is read, so the two must not share a register. For tiles
  // of 80 by 16, tile 1 and place (5, 2) give (1 * 16 + 2) * 80 + 5 = 1445.
  a.EmitAnd(address, tile, xenos::kEdramTileCount - 1);
  a.EmitUMad(address, address, tile_height_, place.y());
  a.EmitUMad(address, address, tile_width_, place.x());
}

void SampleShader::LoadSample(Register sample, const Surface& surface, Source place) {
  // The texel in xy, and its sample or level in w. The host numbers samples to the right first, and
  // has the upper one of two as the second.
  const DxbcScratch texel(temps_);
  // A 64-bit texel covers two columns of words, so columns 6 and 7 both load texel 3. PackSample
  // then gives both of its words.
  a.EmitUShr(texel["xy"], place, {surface.format.is_64bpp(), 0});
  if (surface.msaa == MsaaSamples::k1X) {
    a.EmitMov(texel.w(), 0);
  } else if (surface.msaa == MsaaSamples::k2X) {
    // Two samples lie one above the other, so the row's lowest bit tells them apart. Without
    // native 2x they are samples 0 and 3 of four: the upper is 0 and the lower 3.
    a.EmitAnd(texel.w(), texel.y(), 1);
    a.EmitMovc(texel.w(), texel.w(), settings_.msaa_2x_native ? 0 : 3,
               settings_.msaa_2x_native ? 1 : 0);
    a.EmitUShr(texel.y(), texel.y(), 1);
  } else {
    // The sample's number is the column's low bit plus twice the row's. Column 5 and row 3 are
    // sample 3 of texel (2, 1).
    a.EmitAnd(texel.w(), texel.x(), 1);
    a.EmitBfi(texel.w(), 1, 1, texel.y(), texel.w());
    a.EmitUShr(texel["xy"], texel, 1);
  }

  const auto load = [&](Register components, Register view) {
    if (surface.msaa == MsaaSamples::k1X) {
      // Here w is read as the mip level, which is why it was set to zero above.
      a.EmitLd(components, texel, 0b1011, view);
    } else {
      a.EmitLdMs(components, texel, 0b0011, view, texel.w());
    }
  };
  if (surface.texture)
    load(sample.Mask(dxbc::FirstComponents(ComponentCount(surface.format))), *surface.texture);
  // Only y is written, so the depth in x survives. A view that was not declared leaves its
  // component unset.
  if (surface.stencil) load(sample.y(), *surface.stencil);
}

void SampleShader::PackSample(Register sample, const Surface& surface) {
  if (!surface.format.is_depth) return PackColor(sample, surface.format.color());
  // With only the stencil declared, the result is the bare stencil value and not a whole depth
  // word.
  if (!surface.texture) return a.EmitMov(sample.x(), sample.y());
  EncodeDepth(sample.x(), surface.format.depth());
  // Depth goes into the upper 24 bits and stencil into the lower 8: 0xFFFFFF and 0x01 make
  // 0xFFFFFF01.
  a.EmitBfi(sample.x(), 24, 8, sample.x(), surface.stencil ? DxbcSrcOperand(sample.y()) : 0);
}

void SampleShader::PackColor(Register color, ColorTargetFormat format) {
  const DxbcScratch t(temps_);
  switch (format) {
    case ColorTargetFormat::k_8_8_8_8_GAMMA:
      // The encoding truncates. A code that was decoded into 16 bits may lie a little below its
      // place, and has to come back as itself.
      a.EmitAdd(Saturate(color["xyz"]), color, 1.0f / 65535);
      for (uint32_t i = 0; i < kRedGreenBlue; ++i)
        Numbers::EmitLinearToPwlGamma(a, color[i], color[i], t.x(), t.y());
      // The encoded components are fractions again, and alpha was never gamma encoded, so all four
      // are packed like the linear format.
      [[fallthrough]];
    case ColorTargetFormat::k_8_8_8_8:
      // The conversion to integers truncates, so adding a half rounds to the nearest: 0.7 becomes
      // 179.0 and 0.701 becomes 179.255, both 179.
      a.EmitMad(color, color, 255.0f, 0.5f);
      a.EmitFtoU(color, color);
      return Numbers::EmitPackComponents(a, color, kBytes);
    case ColorTargetFormat::k_2_10_10_10:
    case ColorTargetFormat::k_2_10_10_10_AS_10_10_10_10:
      a.EmitMad(color, color, {1023.0f, 1023.0f, 1023.0f, 3.0f}, 0.5f);
      a.EmitFtoU(color, color);
      return Numbers::EmitPackComponents(a, color, kTens);
    case ColorTargetFormat::k_2_10_10_10_FLOAT:
    case ColorTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16:
      for (uint32_t i = 0; i < kRedGreenBlue; ++i)
        Numbers::EmitEncode7e3(a, color[i], color[i], t.x());
      // A float target can hold alpha outside 0 to 1. An alpha of 1.5 would become 5, which does
      // not fit into two bits.
      a.EmitMov(Saturate(color.w()), color.w());
      a.EmitMad(color.w(), color.w(), 3.0f, 0.5f);
      a.EmitFtoU(color.w(), color.w());
      return Numbers::EmitPackComponents(a, color, kTens);
    case ColorTargetFormat::k_16_16:
    case ColorTargetFormat::k_16_16_FLOAT:
      return a.EmitBfi(color.x(), 16, 16, color.y(), color.x());
    case ColorTargetFormat::k_16_16_16_16:
    case ColorTargetFormat::k_16_16_16_16_FLOAT:
      // Both words are made at once: x takes components x and y, and y takes z and w, the second
      // of each pair in the upper half.
      return a.EmitBfi(color["xy"], 16, 16, color["yw"], color["xz"]);
    case ColorTargetFormat::k_32_FLOAT:
    case ColorTargetFormat::k_32_32_FLOAT:
      return;
  }
}

void SampleShader::UnpackColor(Register color, Source words, ColorTargetFormat format) {
  const DxbcScratch t(temps_);
  switch (format) {
    case ColorTargetFormat::k_8_8_8_8:
    case ColorTargetFormat::k_8_8_8_8_GAMMA:
      Numbers::EmitDecodeUnorm(a, color, words.x(), 8);
      if (format == ColorTargetFormat::k_8_8_8_8) return;
      for (uint32_t i = 0; i < kRedGreenBlue; ++i)
        Numbers::EmitPwlGammaToLinear(a, color[i], color[i], true, t.x(), t.y());
      return;
    case ColorTargetFormat::k_2_10_10_10:
    case ColorTargetFormat::k_2_10_10_10_AS_10_10_10_10:
      return Numbers::EmitDecodeUnorm(a, color, words.x(), 10);
    case ColorTargetFormat::k_2_10_10_10_FLOAT:
    case ColorTargetFormat::k_2_10_10_10_FLOAT_AS_16_16_16_16:
      a.EmitUBfe(color, kTens, {0, 10, 20, 30}, words.x());
      for (uint32_t i = 0; i < kRedGreenBlue; ++i)
        Numbers::EmitDecode7e3(a, color[i], color[i], 0, t.x(), t.y());
      a.EmitUtoF(color.w(), color.w());
      // The two bits of alpha are a fraction of 3, so 2 becomes about 0.667.
      return a.EmitMul(color.w(), color.w(), 1.0f / 3);
    case ColorTargetFormat::k_16_16:
    case ColorTargetFormat::k_16_16_FLOAT:
      // A field of width 0 gives zero, which fills the unused components. 0xABCD1234 gives 0x1234
      // in x and 0xABCD in y.
      return a.EmitUBfe(color, {16, 16, 0, 0}, {0, 16, 0, 0}, words.x());
    case ColorTargetFormat::k_16_16_16_16:
    case ColorTargetFormat::k_16_16_16_16_FLOAT:
      return a.EmitUBfe(color, 16, {0, 16, 0, 16}, words["xxyy"]);
    case ColorTargetFormat::k_32_FLOAT:
      // The zero masks clear the components that the format lacks, so that all four are defined.
      return a.EmitAnd(color, words.x(), {UINT32_MAX, 0, 0, 0});
    case ColorTargetFormat::k_32_32_FLOAT:
      return a.EmitAnd(color, words["xy"], {UINT32_MAX, UINT32_MAX, 0, 0});
  }
}

// The host's depth ends at 1 and the guest's floats just below 2: the host holds half of them.
void SampleShader::EncodeDepth(Register depth, DepthRenderTargetFormat format) {
  if (format == DepthRenderTargetFormat::kD24S8) {
    a.EmitMul(depth, depth, float{0xFFFFFF});
    // Rounds before the truncating conversion. Adding a half would fail near the top: 0xFFFFFF +
    // 0.5 has no exact float and becomes 0x1000000, which is beyond 24 bits.
    a.EmitRoundNe(depth, depth);
    a.EmitFtoU(depth, depth);
    return;
  }
  // What a pixel shader has converted is exact already.
  const bool round = settings_.depth_float24_round && !settings_.depth_float24_convert_in_ps;
  const DxbcScratch t(temps_);
  Numbers::EmitEncode20e4(a, depth, depth, t.x(), round, true);
}

void SampleShader::DecodeDepth(Register depth, DepthRenderTargetFormat format) {
  const DxbcScratch t(temps_);
  if (format == DepthRenderTargetFormat::kD24FS8) {
    Numbers::EmitDecode20e4(a, depth, depth, 0, t.x(), t.y(), true);
    return;
  }
  // The float nearest to n / (2^24 - 1) is the next one after n / 2^24. A division is not exact
  // enough to find it, and any other may come back from the target as another number.
  a.EmitUMin(t.x(), depth, 1);
  a.EmitUtoF(depth, depth);
  // Exact, because 24 bits fit into a float and the factor is a power of two.
  a.EmitMul(depth, depth, 0x1p-24f);
  // Adding 1 to the bits of a float gives the next one. 0xFFFFFF becomes the last float below 1
  // and then exactly 1, while t.x is 0 for a depth of 0 and leaves it at 0.
  a.EmitIAdd(depth, depth, t.x());
}

}  // namespace zub::graphics::d3d12
