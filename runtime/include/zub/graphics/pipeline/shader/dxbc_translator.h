// Translates guest shaders to DXBC of shader model 5.1.
//
// Of a draw's state only the modification is built in; for the rest the code branches on the system
// constants, so that one translation serves many draws. A pixel shader ends in one of two ways: it
// hands its colours to host render targets, or it does the output merger's work itself, on the
// guest's EDRAM behind a rasterizer-ordered view ("ROV").
//
// A translator serves one translation at a time; threads that translate have one each.
//
// Each group of members below has a source file of the name given.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "zub/core/text_buffer.h"
#include "zub/graphics/dxbc/code_writer.h"
#include "zub/graphics/dxbc/container.h"
#include "zub/graphics/dxbc/temps.h"
#include "zub/graphics/pipeline/shader/dxbc_bindings.h"
#include "zub/graphics/pipeline/shader/modification.h"
#include "zub/graphics/pipeline/shader/shader.h"
#include "zub/graphics/resolution_scale.h"

namespace zub::graphics {

namespace rov {
struct Half;
}

class DxbcShaderTranslator {
  using Reg = DxbcRegister;
  using Src = DxbcSrcOperand;

 public:
  struct Configuration {
    uint32_t gpu_vendor_id = 0;
    bool bindless = false;
    bool rov_edram = false;
    bool pwl_gamma_in_shader = false;  // for host render targets that hold gamma colours
    bool native_2x_msaa = false;
    ResolutionScale scale;
    bool force_source_map = false;

    // The axes that are scaled, as a mask of the components x and y.
    uint32_t scaled_axes() const { return (scale.x > 1) | (scale.y > 1) << 1; }
  };

  explicit DxbcShaderTranslator(const Configuration& configuration);
  DxbcShaderTranslator(const DxbcShaderTranslator&) = delete;

  // `register_count`: how many registers a shader gets that addresses them relatively.
  static uint64_t GetDefaultVertexShaderModification(
      uint32_t register_count, HostVertexShaderKind kind = HostVertexShaderKind::kVertex);
  static uint64_t GetDefaultPixelShaderModification(uint32_t register_count);

  // Fills the translation, and says whether it is valid.
  bool TranslateAnalyzedShader(Shader::Translation& translation);

  // The pixel shader of draws that have none: with the ROV, depth and stencil still need one.
  std::vector<uint8_t> BuildEmptyPixelShader();

  // dxbc_number_formats: the guest's own number formats, for every generator of shaders.
  //
  // All registers are single components. The target may be the source. Temporaries differ from each
  // other and from both, except that a decoder's source and target may be among them.
  static void EmitPwlGammaToLinear(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                                   bool source_pre_saturated, const Reg& temp1, const Reg& temp2);
  // The source lies in 0 to 1. The target may be `temp1`.
  static void EmitLinearToPwlGamma(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                                   const Reg& temp1, const Reg& temp2);
  static void EmitDecode7e3(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                            uint32_t source_shift, const Reg& temp1, const Reg& temp2);
  static void EmitEncode7e3(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                            const Reg& temp);
  // The source lies in 0 to 31.875.
  static void EmitEncode7e3Unclamped(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                                     const Reg& temp);
  // Guest depth reaches up to 2 and the host's only to 1: with `remap`, the float is half of it.
  static void EmitDecode20e4(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                             uint32_t source_shift, const Reg& temp1, const Reg& temp2,
                             bool remap_to_0_to_0_5);
  static void EmitEncode20e4(DxbcCodeWriter& a, const Reg& target, const Reg& source,
                             const Reg& temp, bool round, bool remap_from_0_to_0_5);

  // These two take whole registers.
  // Three colours of `color_bits` each, and alpha in the rest of the word.
  static void EmitDecodeUnorm(DxbcCodeWriter& a, const Reg& color, const DxbcSrcOperand& word,
                              uint32_t color_bits);
  // Packs one component above the other, from the lowest bit of x on. A width of 0 ends the list.
  static void EmitPackComponents(DxbcCodeWriter& a, const Reg& element,
                                 const std::array<uint32_t, 4>& widths);

 private:
  // Inputs and outputs in the order of their registers, and which of them the code has read.
  struct Interface {
    uint32_t interpolator_mask = 0;  // the interpolators come first
    uint32_t point_coordinates = 0;  // pixel shaders
    uint32_t position = 0;
    uint32_t front_face = 0;      // pixel shaders: x, with the sample's index in y
    uint32_t first_distance = 0;  // vertex shaders
    uint32_t point_size = 0;      // vertex shaders

    uint32_t position_used = 0;
    bool front_face_used = false;
    uint32_t domain_location_used = 0;
    bool control_point_index_used = false;
  };

  // Temporaries that a shader has no need for stay null.
  struct SystemTemps {
    Reg position;
    Reg point;  // size, edge flag, kill

    // The coverage word (see dxbc_rov.h), then the addresses of the pixel's first sample: in the
    // depth buffer, and in colour buffers of 32 and of 64 bits that would begin at 0.
    Reg rov_state;
    // The exported depth in x. With the ROV also the depth's slopes, or each sample's new word.
    Reg depth;
    std::array<Reg, xenos::kColorTargetCount> colors;

    Reg export_state;  // whether this invocation exports; the mask of the eM that have data
    Reg export_address;
    std::array<Reg, kUcodeMemExportDataCount> export_data;

    Reg scratch;  // the value of a vector operation or a fetch, until it is stored
    Reg previous_scalar;
    Reg program_counter;
    Reg predicate;
    Reg address;           // a0
    Reg loop_index_stack;  // aL in x, those of the enclosing loops behind it
    Reg loop_count_stack;
    Reg gradients_h;
    Reg register_lod;
    Reg gradients_v;
    Reg vertex_address;  // of the last full fetch
    Reg backward_jumps_left;
  };

  // The ifs that are open: one for a run of execs, and in it one for a run of instructions.
  struct OpenConditions {
    UcodeCondition exec;
    std::optional<bool> instruction_predicate;
    bool predicate_written = false;  // since the exec's was opened
  };

  enum class Comparison { kEqual, kNotEqual, kGreater, kGreaterEqual };

  struct TextureFetch;
  struct TextureSampling;

  // dxbc_program: the walk through the microcode. `pending_eM` masks the eM registers that may hold
  // data which have not reached memory yet.
  Shader::Translation& current_translation() const { return *current_translation_; }
  const Shader& current_shader() const { return current_translation_->shader(); }
  bool is_vertex_shader() const { return current_shader().type() == xenos::ShaderType::kVertex; }
  bool is_pixel_shader() const { return !is_vertex_shader(); }
  // Notes an error. The translation goes on; after a fatal error it will not be valid.
  void EmitTranslationError(std::string_view message, bool is_fatal);
  void TranslateControlFlow();
  void DispatchControlFlowInstruction(UcodeControlFlowInstruction instruction);
  void TranslateExecInstructions(const UcodeExecInfo& exec);
  void TranslateFetchInstruction(const UcodeInstruction& instruction);
  uint8_t GetPendingMemExports() const;

  // dxbc_translator: the course of a translation, and the guest's registers.
  void ResetState();
  uint32_t GetModificationRegisterCount() const;
  void BeginTranslation();
  void AllocateMemoryExportTemps();
  void AllocateProgramTemps();
  void EmitShaderEnd();
  std::vector<uint8_t> FinishTranslation();
  void AfterTranslation();

  Reg AllocateSystemTemp(uint32_t zero_mask = 0);
  Reg GuestRegister(uint32_t index, InstructionStorageAddressingMode addressing =
                                        InstructionStorageAddressingMode::kAbsolute) const;
  DxbcOperandIndex GuestIndex(uint32_t index, InstructionStorageAddressingMode addressing) const;
  // May push a temporary, which the caller's DxbcTempScope gives back.
  Src LoadGuestOperand(const UcodeOperand& operand, uint32_t used_components);
  std::optional<Reg> PrepareGuestResult(const UcodeResult& result, bool may_write_export_address);
  void StoreGuestResult(const UcodeResult& result, const Src& value,
                        bool may_write_export_address = false);
  Reg SystemFlags() { return bindings_.System(&SystemConstants::yv_flags); }
  // Opens an if on one of the `yv_flags`.
  void EmitIfSystemFlag(uint32_t flag, const Reg& temp, bool is_set = true);
  // Swaps the bytes in the halves of words if `mode` is 8-in-16 or 8-in-32, and the halves if it is
  // 8-in-32 or 16-in-32. `temp` needs the components that `words` write.
  void EmitEndianSwap(std::span<const Reg> words, const Src& mode, const Reg& temp);

  // The comment is written when the ifs before the instruction have been closed.
  template <class Info>
  void SetSourceMapText(const Info& instruction) {
    if (!source_map_) return;
    source_map_text_.Reset();
    instruction.Disassemble(source_map_text_);
  }
  void EmitSourceMapComment();

  // dxbc_control_flow
  bool UsesSwitchControlFlow() const;
  bool HasBackwardJumps() const;
  void EmitProgramStart();
  void EmitProgramExit();
  void EmitProgramEnd();
  void EmitDispatch(uint32_t label);
  void EmitJumpToLabel(uint32_t label);
  void OpenExecCondition(const UcodeCondition& condition);
  void CloseExecConditions();
  void UpdateInstructionPredicate(bool is_predicated, bool condition);
  void CloseInstructionPredicate();
  void OnLabel(uint32_t cf_index);
  void OnExecBegin(const UcodeExecInfo& exec);
  void OnExecEnd(const UcodeExecInfo& exec);
  void OnLoopStart(const UcodeLoopStartInfo& loop);
  void OnLoopEnd(const UcodeLoopEndInfo& loop);
  void OnJump(const UcodeJumpInfo& jump);
  void OnAlloc(const UcodeAllocInfo& alloc, uint8_t pending_eM);

  // dxbc_alu
  void OnAluInstruction(const UcodeAluInfo& alu, uint8_t pending_eM);
  void EmitGuestMul(const Reg& product, const Src& a, const Src& b, uint32_t same_components);
  void EmitGuestMinMax(const Reg& result, bool is_max, const Src& a, const Src& b,
                       uint32_t same_components);
  void EmitCompare(const Reg& result, Comparison comparison, const Src& a, const Src& b);
  void EmitAddressLoad(const Src& value, bool round);
  void EmitConditionalPixelKill(const Src& condition, uint8_t pending_eM);

  // dxbc_alu_vector. Answers with the value as the result is to read it.
  Src EmitAluVectorOp(const UcodeAluInfo& alu, uint8_t pending_eM);
  void EmitDotProduct(uint32_t count, const Src& a, const Src& b, uint32_t same_components);
  void EmitCube(const Src& direction);
  void EmitMax4(const Src& a);
  void EmitPredicatePush(Comparison comparison, bool has_value, const Src& a, const Src& b);
  void EmitVectorKill(Comparison comparison, const Src& a, const Src& b, uint8_t pending_eM);

  // dxbc_alu_scalar
  void EmitAluScalarOp(const UcodeAluInfo& alu, uint8_t pending_eM);
  void EmitClampedInfinity();
  void EmitFlushedInfinity();
  void EmitMulByPreviousScalarIfLit(const Src& a, const Src& b);

  // dxbc_vertex_fetch
  void OnVertexFetch(const UcodeVertexFetchInfo& fetch);
  void EmitVertexAddress(const UcodeVertexFetchInfo& fetch);
  void EmitVertexLoad(const UcodeVertexFetchInfo& fetch, uint32_t words);
  void EmitVertexWordLoads(uint32_t words, Reg address, const Reg& memory);
  void EmitVertexUnpack(const UcodeVertexFetchInfo& fetch, const VertexFormatInfo& format,
                        uint32_t components);

  // dxbc_texture_fetch
  void OnTextureFetch(const UcodeTextureFetchInfo& instruction);
  uint32_t GetProducedChannels(const UcodeTextureFetchInfo& instruction);
  void EmitTextureOperation(const UcodeTextureFetchInfo& instruction, uint32_t used);
  void EmitTextureStateSet(const Reg& state, const UcodeOperand& operand);
  void EmitGetGradients(const UcodeOperand& operand, uint32_t used);
  void EmitTextureSize(const TextureFetch& fetch);
  uint32_t GetResolutionScaledAxes() const;
  void EmitIfResolutionScaled(const TextureFetch& fetch, const Reg& temp);
  void EmitGetWeights(const TextureFetch& fetch);
  void EmitTextureCoordinates(const TextureFetch& fetch);
  void EmitOffsetCoordinates(const TextureFetch& fetch, const Src& operand);
  void EmitCubeDirection(const TextureFetch& fetch, const Src& face);
  void EmitGetComputedLod(const TextureFetch& fetch);
  Reg TextureFetchConstantWord(const TextureFetch& fetch, uint32_t word);
  Reg TextureSignsWord(const TextureFetch& fetch);

  // dxbc_texture_sampling
  void EmitTextureSample(const TextureFetch& fetch);
  void EmitTextureLod(const TextureFetch& fetch, const TextureSampling& sampling);
  void EmitTextureGradients(const TextureFetch& fetch, const TextureSampling& sampling);
  Reg LoadSampler(const TextureFetch& fetch, xenos::TextureFilter mip_filter,
                  xenos::AnisoFilter aniso_filter);
  bool EmitLayerFactor(const TextureFetch& fetch, const TextureSampling& sampling);
  void EmitSignSummary(const TextureFetch& fetch, const TextureSampling& sampling);
  void EmitSampleViews(const TextureFetch& fetch, const TextureSampling& sampling,
                       xenos::DataDimension dimension, const Reg& texel);
  void EmitSampleNextLayer(const TextureFetch& fetch, const TextureSampling& sampling);
  void EmitSignConversion(const TextureFetch& fetch, const Reg& signs);

  // dxbc_memory_export
  void EmitMemoryExport(uint8_t eM_mask);
  void EmitIfExportAddressIsValid();
  void EmitExportPacking(std::span<const Reg> data, const Reg& format);
  void FlushNanToZero(std::span<const Reg> data, uint32_t components);
  void EmitExportFixedPoint(std::span<const Reg> data, const std::array<uint32_t, 4>& widths,
                            const Src& is_signed, const Src& is_integer);
  void EmitExportByteOrder(std::span<const Reg> data, const Src& size_log2, const Reg& flip);
  void EmitExportStore(uint32_t eM, const Src& size_log2, const Src& flip);

  // dxbc_vertex_shader
  void PlanVertexShader();
  void StartVertexOrDomainShader();
  void EmitVertexIndexLoad();
  void EmitVertexIndexAdjust(const Reg& index);
  void EmitDomainInputs();
  void EmitVertexShaderEpilogue();

  // dxbc_pixel_shader
  bool IsEarlyDepthStencilForced() const;
  bool ConvertsDepthToFloat24() const;
  bool IsShadedPerSample() const;
  bool ExportsFromFirstSample() const;
  bool OutputsDepthLessEqual() const;
  bool TestsAlpha() const;
  Reg PositionInput(uint32_t components);
  Reg FrontFaceInput();
  void PlanPixelShader();
  void EmitPixelShaderPrologue();
  void EmitParameterGeneration(uint32_t guest_register);
  void EmitMemoryExportRestriction();

  // dxbc_pixel_output
  void EmitPixelShaderEpilogue();
  void EmitAlphaTest();
  void EmitAlphaToMask();
  void EmitAlphaToMaskSample(bool is_first, uint32_t sample, float threshold, const Src& dither,
                             float dither_scale, const Reg& coverage, const Reg& temp);
  void EmitRenderTargetColorOutputs();
  void EmitRenderTargetDepthOutput();

  // dxbc_rov_output
  uint32_t EdramTileWidth() const;
  uint32_t EdramTileSize() const;
  void EmitRovPrologue();
  void EmitRovAddresses();
  void EmitRovExchangeSamples(const Reg& result, const Src& samples);
  void EmitRovCoverageOutput();
  void EmitRovPixelOutput();
  void EmitRovDeferredDepthStencilWrites();
  void EmitRovColorTarget(uint32_t target);
  void EmitRovColorSample(uint32_t target, const Reg& packed, const Src& is_64bpp);
  Reg RovKeepMask(uint32_t target);
  Reg RovFormatFlags(uint32_t target);
  Reg RovBlendControl(uint32_t target);
  void EmitRovClamp(uint32_t target, const Reg& value);
  void EmitRovClampIfFixedPoint(uint32_t target, const rov::Half& half, const Reg& value);

  // dxbc_rov_depth_stencil
  bool IsRovDepthStencilEarly() const;
  void EmitRovDepthStencilTest();
  void EmitRovSampleDepth(uint32_t sample, const Reg& depth, const Src& slopes, const Src& center);
  void EmitDepthToStoredFormat(const Reg& target, const Reg& source, const Reg& temp);
  void EmitRovSampleTest(uint32_t sample, const Reg& word);
  void EmitRovStencilTest(uint32_t sample, const Reg& word, const Reg& stored);
  void EmitRovSampleStep(uint32_t sample);

  // dxbc_rov_blending
  void EmitRovBlend(uint32_t target, const rov::Half& half, const Reg& color);
  void EmitRovWeightedSum(uint32_t target, const rov::Half& half, const Reg& dest);
  void EmitRovBlendTerm(uint32_t target, const rov::Half& half, const Reg& dest, const Src& code,
                        const Reg& value, const Reg& term);
  void EmitRovBlendColorFactor(const Reg& source, const Reg& dest, const Reg& factor);
  void EmitRovBlendAlphaFactor(const Reg& source, const Reg& dest, const Reg& factor);

  // dxbc_rov_formats. `packed` has the low word in x and the high one in y.
  void EmitEdramColorEncode(uint32_t target, const Reg& color, const Reg& packed);
  void EmitEdramColorDecode(uint32_t target, const Reg& packed, const Reg& color);

  // dxbc_interface: signatures and declarations.
  dxbc::ProgramType GetProgramType() const;
  uint32_t CountInterpolatorsBelow(uint32_t interpolator) const;
  dxbc::Signature DescribeInterpolators() const;
  dxbc::Signature DescribeDistances() const;
  void WriteInputSignature();
  void WritePatchConstantSignature();
  void WriteOutputSignature();
  void WriteShaderCode();
  void DeclareDomain(DxbcCodeWriter& a);
  void DeclareVertexShaderInterface(DxbcCodeWriter& a);
  void DeclarePixelShaderInterface(DxbcCodeWriter& a);

  const Configuration configuration_;
  const bool source_map_;
  bool depth_only_pixel_shader_ = false;

  // These keep their storage from one translation to the next.
  DxbcShaderParts parts_;
  DxbcCodeWriter a_{parts_.instructions, parts_.statistics};
  std::vector<uint32_t> shader_container_;
  TextBuffer source_map_text_;

  Shader::Translation* current_translation_ = nullptr;
  std::vector<TranslationError> errors_;
  uint32_t register_count_ = 0;
  uint32_t cf_index_ = 0;
  UcodeInstruction previous_full_vertex_fetch_;

  ShaderModificationBits modification_;
  bool uses_switch_ = false;  // the flag may change, a translation must not
  DxbcBindings bindings_;
  Interface interface_;
  DxbcTempStack temps_;
  SystemTemps system_;
  OpenConditions open_;
};

}  // namespace zub::graphics
