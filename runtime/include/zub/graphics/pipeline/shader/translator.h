// The half of a shader translator that knows no host: it walks an analysed shader in program order
// and hands each parsed instruction to a hook, in which a back end writes its code.
//
// A translator serves one translation at a time; threads that translate have one each.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "zub/graphics/pipeline/shader/modification.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics {

class ShaderTranslator {
 public:
  virtual ~ShaderTranslator() = default;

  // `register_count`: how many registers a shader gets that addresses them relatively.
  virtual uint64_t GetDefaultVertexShaderModification(
      uint32_t register_count, HostVertexShaderKind kind = HostVertexShaderKind::kVertex) const;
  virtual uint64_t GetDefaultPixelShaderModification(uint32_t register_count) const;

  // Fills the translation, and says whether it is valid.
  bool TranslateAnalyzedShader(Shader::Translation& translation);

 protected:
  Shader::Translation& current_translation() const { return *current_translation_; }
  const Shader& current_shader() const { return current_translation_->shader(); }
  bool is_vertex_shader() const { return current_shader().type() == xenos::ShaderType::kVertex; }
  bool is_pixel_shader() const { return !is_vertex_shader(); }
  uint32_t register_count() const { return register_count_; }
  uint32_t cf_index() const { return cf_index_; }

  virtual void ResetState();
  virtual uint32_t GetModificationRegisterCount() const { return kUcodeTempRegisterCount; }
  // The translation goes on; after a fatal error it will not be valid.
  virtual void EmitTranslationError(std::string_view message, bool is_fatal);

  virtual void BeginTranslation() {}
  virtual std::vector<uint8_t> FinishTranslation() { return {}; }
  virtual void AfterTranslation() {}

  virtual void PreprocessControlFlow(std::vector<UcodeControlFlowInstruction>) {}
  virtual void OnLabel(uint32_t /*cf_index*/) {}
  virtual void OnControlFlowNop(uint32_t /*cf_index*/) {}
  virtual void OnControlFlowInstructionBegin(uint32_t /*cf_index*/) {}
  virtual void OnControlFlowInstructionEnd(uint32_t /*cf_index*/) {}
  virtual void OnExecBegin(const UcodeExecInfo&) {}
  virtual void OnExecEnd(const UcodeExecInfo&) {}
  virtual void OnLoopStart(const UcodeLoopStartInfo&) {}
  virtual void OnLoopEnd(const UcodeLoopEndInfo&) {}
  virtual void OnCall(const UcodeCallInfo&) {}
  virtual void OnReturn(const UcodeReturnInfo&) {}
  virtual void OnJump(const UcodeJumpInfo&) {}
  // The masks are of the eM registers that may hold data which have not reached memory yet.
  virtual void OnAlloc(const UcodeAllocInfo&, uint8_t /*pending_eM*/) {}
  virtual void OnVertexFetch(const UcodeVertexFetchInfo&) {}
  virtual void OnTextureFetch(const UcodeTextureFetchInfo&) {}
  virtual void OnAluInstruction(const UcodeAluInfo&, uint8_t /*pending_eM*/) {}

 private:
  void TranslateControlFlow();
  void DispatchControlFlowInstruction(UcodeControlFlowInstruction instruction);
  void TranslateExecInstructions(const UcodeExecInfo& exec);
  void TranslateFetchInstruction(const UcodeInstruction& instruction);
  uint8_t GetPendingMemExports() const;

  Shader::Translation* current_translation_ = nullptr;
  std::vector<TranslationError> errors_;
  uint32_t register_count_ = 0;
  uint32_t cf_index_ = 0;
  UcodeInstruction previous_full_vertex_fetch_;
};

}  // namespace zub::graphics
