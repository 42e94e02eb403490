// Writes the samples of a host render target into the EDRAM buffer, as the guest has them.

#include "render_target/generated_shaders.h"
#include "render_target/sample_shader.h"

namespace zub::graphics::d3d12 {
namespace {

class DumpShader : SampleShader {
 public:
  DumpShader(DumpPipelineKey key, const RenderTargetSettings& settings)
      : SampleShader(dxbc::ProgramType::kCompute, dxbc::kGlobalAllResourcesBound, settings),
        source_{key.sample_format(), key.msaa} {}

  std::vector<uint32_t> Generate() {
    Declare();
    Dump();
    EndCode();
    declare.EmitDclThreadGroup(kDumpGroupWidth, xenos::kEdramTileHeightSamples, 1);
    return Assemble();
  }

 private:
  static constexpr DxbcRegister kEdram = dxbc::Uav(0, 0);

  void Declare() {
    offsets_ = DeclareConstant("yv_edram_dump_offsets", 0);
    pitches_ = DeclareConstant("yv_edram_dump_pitches", 1);
    DeclareTexture(source_, "yv_edram_dump_source", 0);
    if (source_.format.is_depth) DeclareStencil(source_, "yv_edram_dump_stencil", 1);

    const dxbc::Binding edram{"yv_edram",
                              dxbc::BindingType::kTypedUav,
                              dxbc::Range::Single(0, 0),
                              dxbc::ResourceDimension::kBuffer,
                              dxbc::ReturnType::kUint,
                              source_.format.is_64bpp() ? 2u : 1u};
    shader_.resources.bindings.push_back(edram);
    declare.EmitDclUavTyped(edram.range, edram.dimension, edram.return_type);
    declare.EmitDclInput(dxbc::kThreadId["xy"]);
  }

  void Dump() {
    const bool is_64bpp = source_.format.is_64bpp();
    const DxbcScratch r(temps_);
    const DxbcRegister place = r["xy"], tile = r.z(), address = r.w();

    // The fields of DumpOffsets and DumpPitches.
    const DxbcScratch fields(temps_);
    const DxbcRegister first_tile = fields.x(), source_base = fields.y();
    const DxbcRegister span_pitch = fields.z(), source_pitch = fields.w();
    a.EmitUBfe(fields["xy"], {12, 11}, {0, 12}, offsets_);
    a.EmitUBfe(fields["zw"], 10, {0, 0, 0, 10}, pitches_);

    a.EmitIShl(place, dxbc::kThreadId, {is_64bpp, 0});
    SplitPlace(tile, place, span_pitch);
    a.EmitIAdd(tile, tile, first_tile);
    WordAddress(address, tile, place);
    if (is_64bpp) a.EmitUShr(address, address, 1);

    if (source_.format.is_depth) ExchangeTileHalves(place);
    a.EmitIAdd(tile, tile, -source_base);
    JoinPlace(place, tile, source_pitch);

    const DxbcScratch sample(temps_);
    LoadSample(sample, source_, place);
    PackSample(sample, source_);
    a.EmitStoreUavTyped(kEdram, address, 1, is_64bpp ? sample["xy"] : sample.x());
  }

  Surface source_;
  DxbcRegister offsets_;
  DxbcRegister pitches_;
};

}  // namespace

std::vector<uint32_t> GenerateDumpShader(DumpPipelineKey key,
                                         const RenderTargetSettings& settings) {
  return DumpShader(key, settings).Generate();
}

}  // namespace zub::graphics::d3d12
