// Gives a sample of one host render target what another holds at the same place of the EDRAM.
//
// Between different formats the way leads through the guest's words. Between equal ones the host's
// values are copied, with whatever precision they have beyond the guest's.

#include "render_target/generated_shaders.h"
#include "render_target/sample_shader.h"
#include "render_target/target_formats.h"

namespace zub::graphics::d3d12 {
namespace {

using dxbc::ComponentType;
using dxbc::SystemValue;
using xenos::MsaaSamples;
using enum TransferRootParameter;

// The input registers, which DeclareInputs has to declare in the same places.
constexpr DxbcRegister kPosition = dxbc::Input(0)["xy"];
constexpr DxbcRegister kSampleIndex = dxbc::Input(1).x();

class TransferShader : SampleShader {
 public:
  // Members are initialized in the order of their declaration, so `destination_` has to stay ahead
  // of `host_depth_`, which takes its format from it.
  TransferShader(TransferPipelineKey key, const RenderTargetSettings& settings)
      : SampleShader(dxbc::ProgramType::kPixel, dxbc::kGlobalRefactoringAllowed, settings),
        key_(key),
        kind_(key.root_signature(settings)),
        destination_(key.destination()),
        source_{key.source(), key.source_msaa},
        host_depth_{destination_, key.host_depth_msaa} {}

  // The declarations come first because they fill in the textures and constants that the code then
  // reads. The destination's place comes next, as every load starts from it.
  std::vector<uint32_t> Generate() {
    DeclareResources();
    DeclareInputs();
    DeclareOutputs();

    FindDestinationPlace();
    // Stencil bits take the second way even between equal formats, since their mask is tested
    // against a packed word.
    if (source_.format == destination_ && key_.output() != TransferOutput::kStencilBit) {
      CopySample();
    } else {
      ConvertSample();
    }
    EndCode();
    return Assemble();
  }

 private:
  bool writes_stencil_reference() const {
    return key_.output() == TransferOutput::kDepth && settings_.native_stencil_output;
  }

  // Declares just what the root signature's kind has a bit for, so shader and signature cannot
  // disagree.
  void DeclareResources() {
    if (Has(kind_, kStencilBitMaskConstant)) {
      stencil_mask_ =
          DeclareConstant("yv_transfer_stencil_mask", RegisterOf(kStencilBitMaskConstant));
    }
    // Every kind has this parameter, so it needs no test.
    address_ = DeclareConstant("yv_transfer_address", RegisterOf(kAddressConstant));
    if (Has(kind_, kHostDepthAddressConstant)) {
      host_depth_address_ =
          DeclareConstant("yv_transfer_host_depth_address", RegisterOf(kHostDepthAddressConstant));
    }

    if (Has(kind_, kColorSourceTable)) {
      DeclareTexture(source_, "yv_transfer_color", RegisterOf(kColorSourceTable));
    }
    if (Has(kind_, kDepthSourceTable)) {
      DeclareTexture(source_, "yv_transfer_depth", RegisterOf(kDepthSourceTable));
    }
    if (Has(kind_, kStencilSourceTable)) {
      DeclareStencil(source_, "yv_transfer_stencil", RegisterOf(kStencilSourceTable));
    }
    if (!Has(kind_, kHostDepthSourceTable)) return;
    constexpr std::string_view kName = "yv_transfer_host_depth";
    constexpr uint32_t kSlot = RegisterOf(kHostDepthSourceTable);
    // The copy is read from a buffer of words, not from a texture, and so is addressed differently
    // in LoadHostDepth.
    if (key_.host_depth_is_copy) {
      host_depth_.texture = DeclareResource(kName, kSlot, dxbc::ResourceDimension::kBuffer,
                                            dxbc::ReturnType::kUint, 1);
    } else {
      DeclareTexture(host_depth_, kName, kSlot);
    }
  }

  void DeclareInputs() {
    shader_.inputs.push_back({"SV_Position", 0, SystemValue::kPosition, ComponentType::kFloat, 0,
                              0b1111, kPosition.mask});
    declare.EmitDclInputPsSiv(dxbc::Interpolation::kLinearNoPerspective, kPosition,
                              SystemValue::kPosition);
    // Reading the sample index makes the shader run for each sample, which a target with one
    // sample does not need.
    if (key_.destination_msaa == MsaaSamples::k1X) return;
    shader_.inputs.push_back({"SV_SampleIndex", 0, SystemValue::kSampleIndex, ComponentType::kUint,
                              1, kSampleIndex.mask, kSampleIndex.mask});
    declare.EmitDclInputPsSgv(kSampleIndex, SystemValue::kSampleIndex);
  }

  void DeclareOutputs() {
    if (key_.output() == TransferOutput::kColor) {
      // The type must be that of the view: an integer view needs integers from the shader.
      const auto type = HasIntegerView(destination_) ? ComponentType::kUint : ComponentType::kFloat;
      shader_.outputs.push_back({.semantic = "SV_Target", .type = type, .register_number = 0});
      declare.EmitDclOutput(dxbc::Output(0));
    }
    if (key_.output() == TransferOutput::kDepth) {
      shader_.outputs.push_back({.semantic = "SV_Depth", .mask = 1});
      declare.EmitDclOutput(dxbc::kOutputDepth);
    }
    if (writes_stencil_reference()) {
      shader_.outputs.push_back(
          {.semantic = "SV_StencilRef", .type = ComponentType::kUint, .mask = 1});
      declare.EmitDclOutput(dxbc::kOutputStencil);
      // The stencil reference is an optional feature of the host, and a shader using it has to say
      // so.
      shader_.feature_flags = dxbc::kFeatureStencilReference;
    }
  }

  // The reverse of what LoadSample does.
  void FindDestinationPlace() {
    const DxbcScratch t(temps_);
    // Positions are at pixel centres, and the conversion cuts off the fraction: 100.5 becomes 100.
    a.EmitFtoU(place_, kPosition);
    if (key_.destination_msaa == MsaaSamples::k2X) {
      // Two samples lie one above the other, so y becomes 2 * y plus 0 or 1. With native 2x the
      // host's sample 0 is the lower one and the index is swapped. Otherwise any index but 0 means
      // the lower one.
      a.EmitMovc(t.x(), kSampleIndex, settings_.msaa_2x_native ? 0 : 1,
                 settings_.msaa_2x_native ? 1 : 0);
      a.EmitUMad(place_.y(), place_.y(), 2, t.x());
    } else if (key_.destination_msaa == MsaaSamples::k4X) {
      // Bit 0 of the index goes right and bit 1 down: sample 3 of pixel (5, 7) is at (11, 15).
      a.EmitUBfe(t["xy"], 1, {0, 1}, kSampleIndex);
      a.EmitUMad(place_, place_, 2, t);
    }
    // Places are counted in 32-bit words across, and such a sample takes two: x of 5 becomes 10.
    if (destination_.is_64bpp()) a.EmitIShl(place_.x(), place_.x(), 1);
    // The lowest 10 bits of the address are the destination's pitch, as laid out in
    // TransferAddress.
    a.EmitUBfe(t.x(), 10, 0, address_);
    SplitPlace(tile_, place_, t.x());
  }

  // Where a surface has the destination's sample. `address` is a TransferAddress.
  void FindPlaceIn(Register place, const Surface& surface, Source address) {
    const DxbcScratch t(temps_);
    const DxbcRegister pitch = t.x(), tile = t.y();
    // Takes the source's pitch from bit 10 on and the difference of the bases from bit 20 on. With
    // bases 100 and 90 the difference is 10, so the destination's tile 3 is the source's tile 13.
    a.EmitUBfe(t["xy"], {10, 12}, {10, 20}, address);
    a.EmitIAdd(tile, tile, tile_);
    // A copy is changed, since `place_` is needed again for other surfaces.
    a.EmitMov(place["xy"], place_);
    // Colour and depth have the halves of a tile in opposite order, so the exchange is needed only
    // when going from one to the other.
    if (surface.format.is_depth != destination_.is_depth) ExchangeTileHalves(place);
    JoinPlace(place, tile, pitch);
  }

  // The same scratch register holds first the place and then the sample loaded from it.
  void CopySample() {
    const DxbcScratch sample(temps_);
    FindPlaceIn(sample, source_, address_);
    LoadSample(sample, source_, sample);
    if (key_.output() == TransferOutput::kColor) {
      const uint32_t present =
          dxbc::FirstComponents(xenos::kColorTargetComponentCount[destination_.format]);
      a.EmitMov(dxbc::Output(0).Mask(present), sample);
      if (present != dxbc::kAllComponents) {
        // All four components are declared as output, so those that the format lacks are written
        // as 0.
        a.EmitMov(dxbc::Output(0).Mask(dxbc::kAllComponents & ~present), 0);
      }
      return;
    }
    a.EmitMov(dxbc::kOutputDepth, sample.x());
    if (writes_stencil_reference()) a.EmitMov(dxbc::kOutputStencil, sample.y());
  }

  void ConvertSample() {
    const DxbcScratch words(temps_);
    LoadWords(words);
    switch (key_.output()) {
      case TransferOutput::kColor:
        UnpackColor(words, words, destination_.color());
        return a.EmitMov(dxbc::Output(0), words);
      case TransferOutput::kDepth:
        return WriteDepth(words.x());
      case TransferOutput::kStencilBit:
        a.EmitAnd(words.x(), words.x(), stencil_mask_);
        // Samples without the bit are dropped. For the others the pipeline's write mask sets just
        // this bit, which is why stencil has to be cleared beforehand.
        return a.EmitDiscardZ(words.x());
    }
  }

  // Loads as many words as a sample of the destination has.
  void LoadWords(Register words) {
    const DxbcScratch place(temps_);
    FindPlaceIn(place, source_, address_);
    LoadSample(words, source_, place);
    PackSample(words, source_);
    if (source_.format.is_64bpp() == destination_.is_64bpp()) return;

    // A destination of 32 bits has half of a source sample. The lowest bit of x tells which: at x
    // of 5 it is the second word of the sample that begins at 4.
    if (source_.format.is_64bpp()) {
      a.EmitAnd(place.x(), place.x(), 1);
      a.EmitMovc(words.x(), place.x(), words.y(), words.x());
      return;
    }
    const DxbcScratch second(temps_);
    // A destination of 64 bits needs two source samples side by side. Its x was doubled and is
    // even, so setting the lowest bit leads to the second: 10, then 11.
    a.EmitOr(place.x(), place.x(), 1);
    LoadSample(second, source_, place);
    PackSample(second, source_);
    a.EmitMov(words.y(), second.x());
  }

  // `word` is a packed guest sample, with depth above 8 bits of stencil.
  void WriteDepth(Register word) {
    if (writes_stencil_reference()) a.EmitAnd(dxbc::kOutputStencil, word, 0xFF);
    const DxbcScratch t(temps_);
    const DxbcRegister guest = t.x(), depth = t.y(), unchanged = t.z();
    // Both components get the 24-bit depth. One is decoded for output, and the other stays as it
    // is for the comparison below.
    a.EmitUShr(t["xy"], word, 8);
    DecodeDepth(depth, destination_.depth());

    // If the guest has not changed the depth since the host had it more precisely, that is taken: a
    // second pass over the same triangles has to find equal values.
    if (host_depth_.texture) {
      const DxbcScratch host(temps_);
      LoadHostDepth(host);
      a.EmitMov(unchanged, host.x());
      // The host's depth is rounded to the guest's format just for the comparison. Equal numbers
      // mean that the guest's word still comes from this depth, and the unrounded value is
      // written.
      EncodeDepth(unchanged, destination_.depth());
      a.EmitIEq(unchanged, unchanged, guest);
      a.EmitMovc(depth, unchanged, host.x(), depth);
    }
    a.EmitMov(dxbc::kOutputDepth, depth);
  }

  void LoadHostDepth(Register depth) {
    if (key_.host_depth_is_copy) {
      // The copy is laid out as the destination itself, so the tile and place are used directly,
      // without an address constant.
      WordAddress(depth.x(), tile_, place_);
      a.EmitLd(depth.x(), depth.x(), 0b0001, *host_depth_.texture);
    } else {
      // This surface has the destination's format, so no halves are exchanged, but its base, pitch
      // and sample count may differ.
      FindPlaceIn(depth, host_depth_, host_depth_address_);
      LoadSample(depth, host_depth_, depth);
    }
  }

  const TransferPipelineKey key_;
  const TransferRootSignatureKind kind_;
  const SampleFormat destination_;
  // Not constant, unlike the formats, because declaring the resources fills in their textures.
  Surface source_;
  Surface host_depth_;
  DxbcRegister stencil_mask_;
  DxbcRegister address_;
  DxbcRegister host_depth_address_;

  // The sample that is drawn: its tile, counted from the destination's base, and its place in it.
  const DxbcScratch destination_sample_{temps_};
  // These name parts of the scratch register above, which therefore has to be declared before them
  // and is held as long as the shader is being made.
  const DxbcRegister place_ = destination_sample_["xy"];
  const DxbcRegister tile_ = destination_sample_.z();
};

}  // namespace

// The key and the settings alone determine the shader.
std::vector<uint32_t> GenerateTransferShader(TransferPipelineKey key,
                                             const RenderTargetSettings& settings) {
  return TransferShader(key, settings).Generate();
}

}  // namespace zub::graphics::d3d12
