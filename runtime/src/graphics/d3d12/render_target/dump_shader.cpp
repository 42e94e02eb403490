// Writes the samples of a host render target into the EDRAM buffer, as the guest has them.

#include "render_target/generated_shaders.h"
#include "render_target/sample_shader.h"

namespace zub::graphics::d3d12 {
namespace {

// Has to be a power of two, since Dump divides by it with a shift.
constexpr uint32_t kWordsPerThread = 4;

class DumpShader : SampleShader {
 public:
  DumpShader(DumpPipelineKey key, const RenderTargetSettings& settings)
      : SampleShader(dxbc::ProgramType::kCompute, dxbc::kGlobalAllResourcesBound, settings),
        source_{key.sample_format(), key.msaa} {}

  std::vector<uint32_t> Generate() {
    Declare();
    Dump();
    EndCode();
    // RenderTargetDumps::Dump relies on this size when it multiplies tiles by the scale: at 2 x 2,
    // a tile takes four groups.
    declare.EmitDclThreadGroup(xenos::kEdramTileWidthSamples / kWordsPerThread,
                               xenos::kEdramTileHeightSamples, 1);
    return Assemble();
  }

 private:
  static constexpr DxbcRegister kEdram = dxbc::Uav(0, 0);

  // The registers b0, b1, t0, t1 and u0 have to agree with the root signatures from
  // RenderTargetDumps::Initialize, where t1 exists only for depth.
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
                              kWordsPerThread};
    shader_.resources.bindings.push_back(edram);
    declare.EmitDclUavTyped(edram.range, edram.dimension, edram.return_type);
    declare.EmitDclInput(dxbc::kThreadId["xy"]);
  }

  void Dump() {
    const DxbcScratch r(temps_);
    const DxbcRegister place = r["xy"], tile = r.z(), address = r.w();

    // The fields of DumpOffsets and DumpPitches.
    const DxbcScratch fields(temps_);
    const DxbcRegister first_tile = fields.x(), source_base = fields.y();
    const DxbcRegister span_pitch = fields.z(), source_pitch = fields.w();
    a.EmitUBfe(fields["xy"], {12, 11}, {0, 12}, offsets_);
    // The first two offsets belong to x and y, which are not written. z takes bits 0 to 9, the
    // span's pitch, and w takes bits 10 to 19, the source's.
    a.EmitUBfe(fields["zw"], 10, {0, 0, 0, 10}, pitches_);

    // Turns the thread's number into the place of its first word: thread (3, 2) starts at word
    // (12, 2).
    a.EmitUMul(dxbc::kNull, place, dxbc::kThreadId, {kWordsPerThread, 1});
    SplitPlace(tile, place, span_pitch);
    a.EmitIAdd(tile, tile, first_tile);
    WordAddress(address, tile, place);
    // Goes from words to elements: word 12 lies in element 3.
    a.EmitUShr(address, address, std::countr_zero(kWordsPerThread));

    // The address is already worked out, so this changes only where the source is read, not where
    // the words are stored.
    if (source_.format.is_depth) ExchangeTileHalves(place);
    // Makes the tile relative to the source's base: 2050 less 2040 gives 10. This relies on
    // first_tile not being wrapped.
    a.EmitIAdd(tile, tile, -source_base);
    JoinPlace(place, tile, source_pitch);

    const DxbcScratch words(temps_);
    LoadWords(words, place);
    a.EmitStoreUavTyped(kEdram, address, 1, words);
  }

  // Loads a thread's four words. They lie in one half of a tile, so in the source too they follow
  // each other.
  void LoadWords(Register words, Register place) {
    const uint32_t sample_words = source_.format.is_64bpp() ? 2 : 1;
    const DxbcScratch sample(temps_);
    // The steps are in words: 64bpp samples are loaded at 0 and 2, 32bpp ones at 0, 1, 2 and 3.
    for (uint32_t word = 0; word < kWordsPerThread; word += sample_words) {
      a.EmitIAdd(sample["xy"], place, {word, 0});
      LoadSample(sample, source_, sample);
      PackSample(sample, source_);
      // For the second 64bpp sample, the mask of two components moves up by 2 to zw, and the xyxy
      // swizzle brings both words there.
      a.EmitMov(words.Mask(dxbc::FirstComponents(sample_words) << word),
                sample_words == 2 ? sample["xyxy"] : sample.x());
    }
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
