// The course of a translation, and how the guest's operands and results become the host's.
//
// Guest registers are the first temporaries. Where a shader addresses them relatively they are the
// indexable array x0, which only moves can read and write.

#include "zub/graphics/pipeline/shader/dxbc_translator.h"

#include "dxbc_rov.h"
#include "zub/core/flags.h"

ZUB_FLAG_BOOL(dxbc_switch, true, "GPU/Shader", "Use switch statements in DXBC")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
ZUB_FLAG_BOOL(dxbc_source_map, false, "GPU/Shader", "Generate source maps for DXBC")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::graphics {
namespace {

using Addressing = InstructionStorageAddressingMode;
using dxbc::kAllComponents;
using Sys = SystemConstants;

// One bit for each interpolator; the shift needs their count to stay below 32.
constexpr uint32_t kAllInterpolators = (1u << kUcodeInterpolatorCount) - 1;

}  // namespace

DxbcShaderTranslator::DxbcShaderTranslator(const Configuration& configuration)
    : configuration_(configuration),
      source_map_(configuration.force_source_map || FLAGS(dxbc_source_map)),
      bindings_(configuration.bindless) {
  // Starting capacities to spare reallocation, not limits.
  parts_.instructions.reserve(8192);
  shader_container_.reserve(16384);
}

uint64_t DxbcShaderTranslator::GetDefaultVertexShaderModification(uint32_t register_count,
                                                                  HostVertexShaderKind kind) {
  ShaderModificationBits bits;
  // Keeps every interpolator, so that PrepareGuestResult drops none for want of a bit in the mask.
  // ResetState reads the packed value back from the translation.
  bits.vertex.interpolator_mask = kAllInterpolators;
  bits.vertex.dynamic_register_count = register_count;
  bits.vertex.host_vertex_shader_kind = kind;
  return bits.value;
}

uint64_t DxbcShaderTranslator::GetDefaultPixelShaderModification(uint32_t register_count) {
  ShaderModificationBits bits;
  bits.pixel.interpolator_mask = kAllInterpolators;
  bits.pixel.dynamic_register_count = register_count;
  return bits.value;
}

std::vector<uint8_t> DxbcShaderTranslator::BuildEmptyPixelShader() {
  Shader shader(xenos::ShaderType::kPixel, 0, nullptr, 0);
  shader.AnalyzeUcode(source_map_text_);
  Shader::Translation& translation = *shader.FindOrAddTranslation(0);
  // Makes BeginTranslation and EmitShaderEnd leave out the guest program and its temporaries. It
  // has to be cleared again afterwards, as ResetState doesn't touch it and the next translation
  // would lose its program.
  depth_only_pixel_shader_ = true;
  TranslateAnalyzedShader(translation);
  depth_only_pixel_shader_ = false;
  // Copied out, because the translation goes away with the local shader.
  return translation.translated_binary();
}

// Clears what the previous translation left, above all the registers in `system_`, which would
// otherwise name temporaries that now serve something else. `temps_` is missing here because
// BeginTranslation replaces it once the register count matters.
void DxbcShaderTranslator::ResetState() {
  errors_.clear();
  previous_full_vertex_fetch_ = {};
  parts_.declarations.clear();
  parts_.instructions.clear();
  parts_.statistics = {};
  modification_.value = current_translation().modification();
  uses_switch_ = UsesSwitchControlFlow();
  bindings_ = DxbcBindings(configuration_.bindless);
  interface_ = {};
  system_ = {};
  open_ = {};
}

uint32_t DxbcShaderTranslator::GetModificationRegisterCount() const {
  return is_vertex_shader() ? modification_.vertex.dynamic_register_count
                            : modification_.pixel.dynamic_register_count;
}

void DxbcShaderTranslator::BeginTranslation() {
  // System temporaries start behind the guest's: with 12 guest registers the first is r12. When
  // the guest's are in x0 instead, numbering starts at 0.
  temps_ = DxbcTempStack(current_shader().uses_register_dynamic_addressing() ? 0 : register_count_);
  is_vertex_shader() ? PlanVertexShader() : PlanPixelShader();
  if (current_shader().memexport_eM_written()) AllocateMemoryExportTemps();
  // Allocation emits the zeroing moves too, so it has to come before EmitProgramStart, outside of
  // the guest's control flow.
  if (!depth_only_pixel_shader_) AllocateProgramTemps();

  is_vertex_shader() ? StartVertexOrDomainShader() : EmitPixelShaderPrologue();
  if (!depth_only_pixel_shader_) EmitProgramStart();
}

void DxbcShaderTranslator::AllocateMemoryExportTemps() {
  // Only y needs zeroing, as it gathers a bit for each data register written. x is filled by the
  // next instruction.
  system_.export_state = AllocateSystemTemp(0b0010);
  // A signed extract of one bit gives all ones or 0, ready to be used as a condition.
  a_.EmitIBfe(system_.export_state.x(), 1, std::countr_zero(kSysFlagSharedMemoryIsUav),
              SystemFlags());
  system_.export_address = AllocateSystemTemp(kAllComponents);
  for (uint32_t i = 0; i < kUcodeMemExportDataCount; ++i) {
    // Registers that the analysis found unwritten get no temporary. PrepareGuestResult relies on
    // the same analysis and doesn't check again.
    if (current_shader().memexport_eM_written() >> i & 1) {
      system_.export_data[i] = AllocateSystemTemp(kAllComponents);
    }
  }
}

void DxbcShaderTranslator::AllocateProgramTemps() {
  // Not zeroed, unlike the rest: it carries a value from one step to the next within an
  // instruction, while the others hold state that the guest may read before setting it.
  system_.scratch = AllocateSystemTemp();

  const Reg flow = AllocateSystemTemp(kAllComponents);
  system_.previous_scalar = flow.x();
  system_.program_counter = flow.y();
  system_.predicate = flow.z();
  system_.address = flow.w();
  system_.loop_index_stack = AllocateSystemTemp(kAllComponents);
  system_.loop_count_stack = AllocateSystemTemp(kAllComponents);

  const Reg first_fetch_state = AllocateSystemTemp(kAllComponents);
  // Gradients take three channels, so the fourth holds an unrelated scalar. Writes to either must
  // stay within their mask.
  system_.gradients_h = first_fetch_state["xyz"];
  system_.register_lod = first_fetch_state.w();
  const Reg second_fetch_state = AllocateSystemTemp(kAllComponents);
  system_.gradients_v = second_fetch_state["xyz"];
  system_.vertex_address = second_fetch_state.w();
}

void DxbcShaderTranslator::EmitShaderEnd() {
  // Skipped under the same condition as EmitProgramStart, so that the two stay paired. Exports
  // still pending are written before the epilogue.
  if (!depth_only_pixel_shader_) EmitProgramEnd();
  EmitMemoryExport(current_shader().memexport_eM_pending_at_end());
  is_vertex_shader() ? EmitVertexShaderEpilogue() : EmitPixelShaderEpilogue();
  a_.EmitRet();
}

std::vector<uint8_t> DxbcShaderTranslator::FinishTranslation() {
  // Has to come before the bindings are described, since emitting code is what registers them.
  EmitShaderEnd();

  parts_.type = GetProgramType();
  parts_.resources = bindings_.Describe(current_shader().constant_register_map());
  parts_.feature_flags = bindings_.GetFeatureFlags(parts_.type);
  WriteInputSignature();
  WritePatchConstantSignature();
  WriteOutputSignature();
  WriteShaderCode();
  AssembleDxbcContainer(parts_, shader_container_);

  const auto* bytes = reinterpret_cast<const uint8_t*>(shader_container_.data());
  // The container is counted in 32-bit words, the result in bytes. The copy leaves the container
  // free for the next translation.
  return {bytes, bytes + shader_container_.size() * sizeof(uint32_t)};
}

void DxbcShaderTranslator::AfterTranslation() {
  // The plain Shader of BuildEmptyPixelShader fails this cast, so nothing is published for it. For
  // the others the first publication stays, and bindings of a later translation that differed
  // would go unnoticed.
  auto* shader = dynamic_cast<DxbcShader*>(&current_translation().shader());
  if (!shader || !current_translation().is_valid()) return;
  shader->PublishBindings(bindings_.textures(), bindings_.samplers());
}

// Pushed without a scope of its own, so it lasts for the whole translation only when no
// DxbcTempScope is open around the call.
DxbcRegister DxbcShaderTranslator::AllocateSystemTemp(uint32_t zero_mask) {
  const Reg temp = temps_.Push();
  if (zero_mask) a_.EmitMov(temp.Mask(zero_mask), 0);
  return temp;
}

DxbcOperandIndex DxbcShaderTranslator::GuestIndex(uint32_t index, Addressing addressing) const {
  if (addressing == Addressing::kAbsolute) return index;
  const bool by_loop = addressing == Addressing::kLoopRelative;
  // The index is a base: 4 with an address of 3 reaches element 7.
  return dxbc::Relative(by_loop ? system_.loop_index_stack.x() : system_.address, index);
}

DxbcRegister DxbcShaderTranslator::GuestRegister(uint32_t index, Addressing addressing) const {
  // Without relative addressing the mode can be ignored. With it, absolute accesses go to x0 as
  // well, because all guest registers are there.
  if (!current_shader().uses_register_dynamic_addressing()) return dxbc::Temp(index);
  return dxbc::IndexableTemp(0, GuestIndex(index, addressing));
}

// May leave a temporary on the stack, so callers open a DxbcTempScope first and keep it while they
// use the operand.
DxbcSrcOperand DxbcShaderTranslator::LoadGuestOperand(const UcodeOperand& operand,
                                                      uint32_t used_components) {
  if (!used_components) return 0.0f;

  // Places that are not used repeat the first that is.
  uint32_t swizzle = 0;
  // For an unswizzled operand of which y and z are used, this gives yyzy. Components that nobody
  // asked for are thus neither named nor copied from x0.
  for (uint32_t i = 0; i < 4; ++i) {
    const uint32_t place = used_components >> i & 1 ? i : std::countr_zero(used_components);
    swizzle |= operand.GetComponent(place) << 2 * i;
  }

  const Addressing addressing = operand.storage_addressing_mode;
  Reg storage;
  if (operand.storage_source == InstructionStorageSource::kFloatConstant) {
    const auto row =
        current_shader().constant_register_map().GetPackedFloatIndex(operand.storage_index);
    // A constant that the map doesn't hold reads as 0.
    if (!row) return 0.0f;
    storage = bindings_.FloatConstant(GuestIndex(*row, addressing));
  } else if (current_shader().uses_register_dynamic_addressing()) {
    storage = temps_.Push();
    // The copy is needed because other instructions can't read x0. Sign and absolute value are
    // applied later, where the operand is used.
    a_.EmitMov(storage.Mask(dxbc::SwizzleMask(swizzle)),
               GuestRegister(operand.storage_index, addressing));
  } else {
    storage = GuestRegister(operand.storage_index);
  }

  Src source = storage.Swizzle(swizzle);
  source.absolute = operand.is_absolute_value;
  source.negate = operand.is_negated;
  return source;
}

// Finds the register, and notes that it is written where that matters later.
std::optional<DxbcRegister> DxbcShaderTranslator::PrepareGuestResult(
    const UcodeResult& result, bool may_write_export_address) {
  const uint32_t index = result.storage_index;
  switch (result.storage_target) {
    case InstructionStorageTarget::kNone:
      break;
    case InstructionStorageTarget::kRegister:
      return GuestRegister(index, result.storage_addressing_mode);
    case InstructionStorageTarget::kInterpolator:
      // An interpolator outside the mask has no output, so the write is dropped. The remaining
      // ones are packed: with 0, 1 and 3 in the mask, 3 goes to output 2.
      if (!(interface_.interpolator_mask >> index & 1)) break;
      return dxbc::Output(CountInterpolatorsBelow(index));
    case InstructionStorageTarget::kPosition:
      return system_.position;
    case InstructionStorageTarget::kPointSizeEdgeFlagKillVertex:
      return system_.point;
    case InstructionStorageTarget::kExportAddress:
      // Only an address whose stream the analysis knows lies in memory that the draw has prepared.
      if (!may_write_export_address || !current_shader().memexport_eM_written()) break;
      return system_.export_address;
    case InstructionStorageTarget::kExportData:
      // This is emitted code, so under a branch the bit is set only when the write really runs.
      // The colour case below works the same way.
      a_.EmitOr(system_.export_state.y(), system_.export_state.y(), 1u << index);
      return system_.export_data[index];
    case InstructionStorageTarget::kColor:
      if (configuration_.rov_edram) {
        a_.EmitOr(system_.rov_state.x(), system_.rov_state.x(), rov::ColorWritten(index));
      }
      return system_.colors[index];
    case InstructionStorageTarget::kDepth:
      return system_.depth;
  }
  return std::nullopt;
}

void DxbcShaderTranslator::StoreGuestResult(const UcodeResult& result, const Src& value,
                                            bool may_write_export_address) {
  const uint32_t written = result.GetUsedWriteMask();
  // Leaves before PrepareGuestResult, which would otherwise mark a target as written.
  if (!written) return;
  const std::optional<Reg> dest = PrepareGuestResult(result, may_write_export_address);
  if (!dest) return;

  // Splits the result into copied and constant components. For (y, 0, 1, x) the first move writes
  // x and w, the second y and z. Copying first keeps the constants from overwriting a source that
  // shares the register.
  uint32_t constants = 0;
  uint32_t swizzle = 0;
  std::array<float, 4> constant_values{};
  for (uint32_t i = 0; i < 4; ++i) {
    const uint32_t selector = result.components[i];
    if (selector < kSelectZero) {
      swizzle |= selector << 2 * i;
    } else {
      constants |= 1u << i;
      constant_values[i] = selector == kSelectOne ? 1.0f : 0.0f;
    }
  }
  // Depth is clamped even if the guest doesn't ask for it. The constants need no clamping, being 0
  // or 1.
  const bool saturate =
      result.is_clamped || result.storage_target == InstructionStorageTarget::kDepth;
  if (written & ~constants) {
    a_.EmitMov(Saturate(dest->Mask(written & ~constants), saturate), value.Swizzle(swizzle));
  }
  if (written & constants) a_.EmitMov(dest->Mask(written & constants), constant_values);

  // Compared as integers, negative sizes and NaN of either sign end up in the range too.
  if (result.storage_target == InstructionStorageTarget::kPointSizeEdgeFlagKillVertex &&
      written & 1) {
    const Reg size = system_.point.x();
    // Positive floats sort like their bits. -1.0 is 0xBF800000, a negative integer, and ends at
    // the minimum; a NaN of 0x7FC00000 lies above any finite size and ends at the maximum.
    a_.EmitIMax(size, bindings_.System(&Sys::yv_point_vertex_diameter_min), size);
    a_.EmitIMin(size, bindings_.System(&Sys::yv_point_vertex_diameter_max), size);
  }
}

// Overwrites `temp` and opens a block that the caller has to close. If `flag` has several bits,
// any one of them counts as set.
void DxbcShaderTranslator::EmitIfSystemFlag(uint32_t flag, const Reg& temp, bool is_set) {
  a_.EmitAnd(temp, SystemFlags(), flag);
  a_.EmitIf(is_set, temp);
}

void DxbcShaderTranslator::EmitEndianSwap(std::span<const Reg> words, const Src& mode,
                                          const Reg& temp) {
  constexpr uint32_t kEvenBytes = 0x00FF00FF;
  // A full byte swap passes both switches. 0x11223344 becomes 0x22114433 here and 0x44332211 in
  // the second one; k16in32 takes the second alone and gives 0x33441122. Other modes change
  // nothing. `mode` is read twice, so it must not be in `temp` or among the words.
  a_.EmitSwitch(mode);
  a_.EmitCase(xenos::Endian::k8in16);
  a_.EmitCase(xenos::Endian::k8in32);
  for (const Reg& word : words) {
    a_.EmitAnd(temp, word, kEvenBytes);
    a_.EmitUShr(word, word, 8);
    a_.EmitAnd(word, word, kEvenBytes);
    // The multiplication shifts left by 8, and since the two parts share no bits, the addition
    // joins them.
    a_.EmitUMad(word, temp, 256, word);
  }
  a_.EmitBreak();
  a_.EmitEndSwitch();

  a_.EmitSwitch(mode);
  a_.EmitCase(xenos::Endian::k8in32);
  a_.EmitCase(xenos::Endian::k16in32);
  for (const Reg& word : words) {
    a_.EmitUShr(temp, word, 16);
    a_.EmitBfi(word, 16, 16, word, temp);
  }
  a_.EmitBreak();
  a_.EmitEndSwitch();
}

void DxbcShaderTranslator::EmitSourceMapComment() {
  // Without source maps nothing is emitted, whatever text was set.
  if (!source_map_) return;
  std::string_view text = source_map_text_.to_string_view();
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with('\n')) text.remove_suffix(1);
  if (!text.empty()) a_.EmitComment(text);
}

}  // namespace zub::graphics
