// A guest shader: its microcode, what one walk through that finds out, and its translations.
//
// A shader has a translation for each modification, a key whose bits only the translator knows.
// Nothing here is locked: once the analysis is done its results never change, and whoever adds
// translations does so on one thread at a time.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "zub/graphics/pipeline/shader/ucode_info.h"

namespace zub::graphics {

namespace reg {
struct ContextMisc;
struct ProgramControl;
}  // namespace reg

struct TranslationError {
  bool is_fatal = false;
  std::string message;
};

// The constants that a shader reads, a bit for each.
struct ConstantRegisterMap {
  std::array<uint64_t, 4> float_bitmap{};
  uint32_t loop_bitmap = 0;
  std::array<uint32_t, 8> bool_bitmap{};
  std::array<uint32_t, 3> vertex_fetch_bitmap{};
  uint32_t float_count = 0;
  bool float_dynamic_addressing = false;  // then every float constant counts as read

  // A translation is given only the float constants that it reads, in ascending order.
  std::optional<uint32_t> GetPackedFloatIndex(uint32_t constant) const;
};

class Shader {
 public:
  // The paths of the binary file and of the disassembly. Empty for a file that was not written.
  using DumpPaths = std::pair<std::filesystem::path, std::filesystem::path>;

  class Translation {
   public:
    Translation(Shader& shader, uint64_t modification)
        : shader_(shader), modification_(modification) {}
    virtual ~Translation() = default;

    Shader& shader() const { return shader_; }
    uint64_t modification() const { return modification_; }
    // Any thread may ask. When true, all results of the translation are in place.
    bool is_translated() const { return is_translated_.load(std::memory_order_acquire); }
    bool is_valid() const { return is_valid_; }
    const std::vector<TranslationError>& errors() const { return errors_; }
    const std::vector<uint8_t>& translated_binary() const { return translated_binary_; }
    const std::string& host_disassembly() const { return host_disassembly_; }
    void set_host_disassembly(std::string text) { host_disassembly_ = std::move(text); }

    DumpPaths Dump(const std::filesystem::path& folder, std::string_view prefix) const;

   private:
    friend class DxbcShaderTranslator;

    Shader& shader_;
    uint64_t modification_;
    bool is_valid_ = false;
    std::atomic<bool> is_translated_ = false;
    std::vector<TranslationError> errors_;
    std::vector<uint8_t> translated_binary_;
    std::string host_disassembly_;
  };

  struct VertexAttribute {
    uint32_t fetch_instruction_address;
    UcodeVertexFetchInfo fetch_instr;
  };

  struct VertexBinding {
    uint32_t binding_index;
    uint32_t fetch_constant;
    uint32_t stride_words;
    std::vector<VertexAttribute> attributes;
  };

  // One for each instruction; those with the same fetch constant share their index.
  struct TextureBinding {
    uint32_t binding_index;
    uint32_t fetch_constant;
    UcodeTextureFetchInfo fetch_instr;
  };

  // Masks of the registers eM0 to eM4, whose data reach memory at the next alloc or at the end.
  struct ControlFlowMemExports {
    uint8_t pending_before = 0;  // on some path to the instruction
    uint8_t written = 0;
  };

  static constexpr uint32_t kNoParamGenInterpolator = UINT32_MAX;
  static constexpr uint32_t kNotInStorage = UINT32_MAX;

  // `swap`: the words are big-endian, as they are in guest memory.
  Shader(xenos::ShaderType type, uint64_t ucode_data_hash, const uint32_t* ucode_words,
         size_t word_count, bool swap = true);
  Shader(const Shader&) = delete;
  virtual ~Shader() = default;

  xenos::ShaderType type() const { return type_; }
  const std::vector<uint32_t>& ucode_data() const { return ucode_data_; }
  uint64_t ucode_data_hash() const { return ucode_data_hash_; }

  // How many of an exec's instructions the microcode holds: all, unless it is damaged.
  uint32_t CountPresentInstructions(const UcodeExecInfo& exec) const;

  // Analyses the microcode, the first time only. `disassembly` is scratch space.
  void AnalyzeUcode(TextBuffer& disassembly);
  bool is_ucode_analyzed() const { return is_ucode_analyzed_.load(std::memory_order_acquire); }

  // The results of the analysis.
  const std::string& ucode_disassembly() const { return ucode_disassembly_; }
  const std::vector<VertexBinding>& vertex_bindings() const { return vertex_bindings_; }
  const std::vector<TextureBinding>& texture_bindings() const { return texture_bindings_; }
  const ConstantRegisterMap& constant_register_map() const { return constant_register_map_; }
  const std::set<uint32_t>& label_addresses() const { return label_addresses_; }
  uint32_t cf_pair_index_bound() const { return cf_pair_index_bound_; }
  uint32_t cf_instruction_count() const { return 2 * cf_pair_index_bound_; }
  uint32_t register_static_address_bound() const { return register_static_address_bound_; }
  uint32_t writes_interpolators() const { return writes_interpolators_; }
  uint32_t writes_point_size_edge_flag_kill_vertex() const {
    return writes_point_size_edge_flag_kill_vertex_;
  }
  bool writes_point_size() const { return writes_point_size_edge_flag_kill_vertex_ & 0b001; }
  bool writes_kill_vertex() const { return writes_point_size_edge_flag_kill_vertex_ & 0b100; }
  uint32_t writes_color_targets() const { return writes_color_targets_; }
  bool writes_color_target(uint32_t target) const { return writes_color_targets_ >> target & 1; }
  bool uses_register_dynamic_addressing() const { return uses_register_dynamic_addressing_; }
  bool kills_pixels() const { return kills_pixels_; }
  bool uses_texture_fetch_results() const { return uses_texture_fetch_results_; }
  bool writes_depth() const { return writes_depth_; }
  // Empty for a shader that exports no memory.
  const std::vector<ControlFlowMemExports>& memexport_eM_per_cf() const {
    return memexport_eM_per_cf_;
  }
  uint8_t memexport_eM_written() const { return memexport_eM_written_; }
  uint8_t memexport_eM_pending_at_end() const { return memexport_eM_pending_at_end_; }
  const std::set<uint32_t>& memexport_stream_constants() const {
    return memexport_stream_constants_;
  }

  // The interpolators that a pixel shader can read. The register that gets the generated parameters
  // is none of them; its number goes to `param_gen_interpolator`.
  uint32_t ComputeInterpolatorMask(reg::ProgramControl program_control,
                                   reg::ContextMisc context_misc,
                                   uint32_t& param_gen_interpolator) const;

  const std::unordered_map<uint64_t, std::unique_ptr<Translation>>& translations() const {
    return translations_;
  }
  Translation* FindOrAddTranslation(uint64_t modification, bool* is_new = nullptr);
  void RemoveTranslation(uint64_t modification) { translations_.erase(modification); }

  // The generation of the storage file that has the microcode: it is stored once in each.
  uint32_t ucode_storage_index() const { return ucode_storage_index_; }
  void set_ucode_storage_index(uint32_t index) { ucode_storage_index_ = index; }

  DumpPaths DumpUcode(const std::filesystem::path& folder) const;

 protected:
  virtual std::unique_ptr<Translation> CreateTranslation(uint64_t modification);

 private:
  struct AnalysisWalk;

  void FindControlFlowBoundAndLabels();
  void AnalyzeControlFlowInstruction(uint32_t cf_index, AnalysisWalk& walk);
  void AnalyzeExecInstruction(const UcodeExecInfo& exec, AnalysisWalk& walk);
  void GatherConditionInformation(const UcodeCondition& condition);
  void GatherVertexFetchInformation(uint32_t address, AnalysisWalk& walk);
  void GatherTextureFetchInformation(uint32_t address, AnalysisWalk& walk);
  void GatherAluInstructionInformation(uint32_t address, uint32_t cf_index, AnalysisWalk& walk);
  void GatherOperandInformation(const UcodeOperand& operand);
  void GatherFetchResultInformation(const UcodeResult& result);
  void GatherResultInformation(const UcodeResult& result, uint32_t cf_index);
  void GatherRegisterInformation(uint32_t index, InstructionStorageAddressingMode addressing);
  void PropagatePendingMemExports(uint32_t first_cf_index, uint8_t eM_mask);

  xenos::ShaderType type_;
  std::vector<uint32_t> ucode_data_;
  uint64_t ucode_data_hash_;

  std::atomic<bool> is_ucode_analyzed_ = false;
  std::string ucode_disassembly_;
  std::vector<VertexBinding> vertex_bindings_;
  std::vector<TextureBinding> texture_bindings_;
  ConstantRegisterMap constant_register_map_;
  std::set<uint32_t> label_addresses_;
  uint32_t cf_pair_index_bound_ = 0;
  uint32_t register_static_address_bound_ = 0;
  uint32_t writes_interpolators_ = 0;
  uint32_t writes_point_size_edge_flag_kill_vertex_ = 0;
  uint32_t writes_color_targets_ = 0;
  bool uses_register_dynamic_addressing_ = false;
  bool kills_pixels_ = false;
  bool uses_texture_fetch_results_ = false;
  bool writes_depth_ = false;
  std::vector<ControlFlowMemExports> memexport_eM_per_cf_;
  uint8_t memexport_eM_written_ = 0;
  uint8_t memexport_eM_pending_at_end_ = 0;
  std::set<uint32_t> memexport_stream_constants_;

  std::unordered_map<uint64_t, std::unique_ptr<Translation>> translations_;
  uint32_t ucode_storage_index_ = kNotInStorage;
};

}  // namespace zub::graphics
