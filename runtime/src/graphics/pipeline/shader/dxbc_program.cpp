// The walk through an analysed shader in program order. Each parsed instruction goes to the
// function that writes its code.

#include <algorithm>

#include "zub/core/log.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace zub::graphics {
namespace {

// Drives the translation of one analyzed shader: it sets up the state, walks the control flow
// instructions by index, and hands each parsed instruction to an On handler. An exec goes through
// a second walk over its ALU and fetch instructions. The position in cf_index_ and the last full
// vertex fetch are members, since later steps depend on them. Errors are gathered along the way
// without stopping the walk, and only fatal ones make the result invalid.
uint8_t GetWrittenMemExports(const UcodeResult& result) {
  // Gives one bit per export data register, and none if the write mask is empty, as then nothing
  // is stored.
  const bool is_data = result.storage_target == InstructionStorageTarget::kExportData;
  return is_data && result.encoded_write_mask ? 1u << result.storage_index : 0;
}

}  // namespace

// Without analysis this returns false and leaves the translation untouched. Otherwise it is marked
// as translated even when a fatal error makes it invalid, so the two flags have to be checked
// separately.
bool DxbcShaderTranslator::TranslateAnalyzedShader(Shader::Translation& translation) {
  const Shader& shader = translation.shader();
  if (!shader.is_ucode_analyzed()) {
    ZUB_ERROR(Gpu, "AnalyzeUcode must be done on the shader before translation");
    return false;
  }

  current_translation_ = &translation;
  ResetState();
  register_count_ = shader.register_static_address_bound();
  if (shader.uses_register_dynamic_addressing()) {
    // A dynamic index may reach beyond the static bound, so the registers the modification asks
    // for count too, and there is at least one.
    register_count_ = std::max({register_count_, GetModificationRegisterCount(), 1u});
  }

  BeginTranslation();
  TranslateControlFlow();
  translation.translated_binary_ = FinishTranslation();
  // Taken after FinishTranslation, so that errors reported there still count for validity.
  translation.errors_ = std::move(errors_);
  translation.is_valid_ = std::ranges::none_of(translation.errors_, &TranslationError::is_fatal);
  AfterTranslation();
  // Set last, because other threads take it as the sign that everything is in place.
  translation.is_translated_.store(true, std::memory_order_release);
  return translation.is_valid_;
}

// Only records and logs the error. The caller must itself return or carry on with something
// usable.
void DxbcShaderTranslator::EmitTranslationError(std::string_view message, bool is_fatal) {
  errors_.push_back({is_fatal, std::string(message)});
  ZUB_ERROR(Gpu, "Shader translation {}error: {}", is_fatal ? "fatal " : "", message);
}

void DxbcShaderTranslator::TranslateControlFlow() {
  const Shader& shader = current_shader();
  for (cf_index_ = 0; cf_index_ < shader.cf_instruction_count(); ++cf_index_) {
    // The label comes before the instruction's own code, so that a jump to this index runs it.
    if (shader.label_addresses().contains(cf_index_)) OnLabel(cf_index_);
    DispatchControlFlowInstruction(ReadControlFlowInstruction(shader.ucode_data(), cf_index_));
  }
}

void DxbcShaderTranslator::DispatchControlFlowInstruction(UcodeControlFlowInstruction instruction) {
  // The instruction is still dispatched. The walk ends before such an index, so it never gets an
  // OnLabel call.
  if (instruction.has_target() && instruction.target() >= current_shader().cf_instruction_count()) {
    EmitTranslationError("Control flow target outside the program", false);
  }
  switch (instruction.opcode()) {
    case ControlFlowOpcode::kNop:
    case ControlFlowOpcode::kIgnored:
    case ControlFlowOpcode::kReturn:  // from calls, which are not translated
      return;
    case ControlFlowOpcode::kLoopStart:
      return OnLoopStart(ParseControlFlowLoopStart(instruction, cf_index_));
    case ControlFlowOpcode::kLoopEnd:
      return OnLoopEnd(ParseControlFlowLoopEnd(instruction, cf_index_));
    case ControlFlowOpcode::kCall:
      return EmitTranslationError("Subroutine calls are unimplemented", false);
    case ControlFlowOpcode::kJump:
      return OnJump(ParseControlFlowJump(instruction, cf_index_));
    case ControlFlowOpcode::kAlloc:
      return OnAlloc(ParseControlFlowAlloc(instruction, cf_index_, is_vertex_shader()),
                     GetPendingMemExports());
    // Any opcode not listed above is parsed as some form of exec.
    default:
      return TranslateExecInstructions(ParseControlFlowAnyExec(instruction, cf_index_));
  }
}

void DxbcShaderTranslator::TranslateExecInstructions(const UcodeExecInfo& exec) {
  const Shader& shader = current_shader();
  // Instructions beyond the end of the microcode are reported, and the loop reads only those
  // present.
  const uint32_t count = shader.CountPresentInstructions(exec);
  if (count < exec.instruction_count) {
    EmitTranslationError("Exec instructions outside the microcode", false);
  }

  OnExecBegin(exec);
  // Starts with the exports pending before this exec and grows with each ALU instruction. Each one
  // sees only earlier writes: if the first writes eM0 and the second eM1, the second is given just
  // bit 0.
  uint8_t pending_eM = GetPendingMemExports();
  for (uint32_t i = 0; i < count; ++i) {
    const UcodeInstruction instruction =
        ReadInstruction(shader.ucode_data(), exec.instruction_address + i);
    if (exec.is_fetch(i)) {
      TranslateFetchInstruction(instruction);
      continue;
    }
    const UcodeAluInfo alu = ParseAluInstruction(instruction, shader.type());
    OnAluInstruction(alu, pending_eM);
    pending_eM |= GetWrittenMemExports(alu.vector_and_constant_result) |
                  GetWrittenMemExports(alu.scalar_result);
  }
  OnExecEnd(exec);
}

void DxbcShaderTranslator::TranslateFetchInstruction(const UcodeInstruction& instruction) {
  if (!instruction.is_vertex_fetch()) {
    const UcodeTextureFetchInfo fetch = ParseTextureFetchInstruction(instruction);
    // Not fatal: the fetch still goes to its handler.
    if (!fetch.is_known()) EmitTranslationError("Unknown fetch operation", false);
    return OnTextureFetch(fetch);
  }

  const UcodeVertexFetchInfo fetch =
      ParseVertexFetchInstruction(instruction, previous_full_vertex_fetch_);
  if (fetch.fetch_constant() >= xenos::kVertexFetchConstantCount) {
    return EmitTranslationError("Unknown vertex fetch constant", true);
  }
  // A mini fetch is parsed with the help of the last full one, so it must not replace it. A fetch
  // rejected above is not remembered either.
  if (!fetch.is_mini_fetch) previous_full_vertex_fetch_ = instruction;
  OnVertexFetch(fetch);
}

// Looks up the entry for cf_index_, so it is meaningful only during the walk in
// TranslateControlFlow. An empty table means that nothing is pending.
uint8_t DxbcShaderTranslator::GetPendingMemExports() const {
  const auto& exports = current_shader().memexport_eM_per_cf();
  return exports.empty() ? 0 : exports[cf_index_].pending_before;
}

}  // namespace zub::graphics
