// One walk through a shader's microcode, which gathers what translators and draws need to know of
// it and writes its disassembly on the way. It cannot fail: what lies outside the microcode is left
// out, and the translator reports it.

#include <algorithm>

#include "zub/core/flags.h"
#include "zub/core/log.h"
#include "zub/core/text_buffer.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace zub::graphics {
namespace {

using Addressing = InstructionStorageAddressingMode;

// Bits run on from word to word: in a bitmap of 64-bit words, bit 70 is bit 6 of word 1. A bit
// past the end is dropped.
template <class Word, size_t kCount>
void SetBit(std::array<Word, kCount>& bitmap, uint32_t bit) {
  constexpr uint32_t kWordBits = 8 * sizeof(Word);
  // A vertex fetch can name one constant more than there are.
  if (bit / kWordBits < kCount) bitmap[bit / kWordBits] |= Word{1} << bit % kWordBits;
}

}  // namespace

// State that lasts for one walk only and is handed down through the Analyze and Gather methods.
// What outlives the walk goes into the shader's own members.
struct Shader::AnalysisWalk {
  TextBuffer& text;
  // The latest vertex fetch that was not a mini fetch, as raw words; the mini fetches after it are
  // parsed together with it.
  UcodeInstruction previous_full_fetch;
  // How many different fetch constants the texture fetches have named so far, which is also the
  // next free binding index.
  uint32_t texture_count = 0;
};

// Does its work once: a later call returns without touching `disassembly`. The totals and the
// memory exports are worked out after the walk, because they need what all instructions have
// gathered.
void Shader::AnalyzeUcode(TextBuffer& disassembly) {
  if (is_ucode_analyzed()) return;

  // Has to precede the walk, which prints a label on reaching it, while the jump or loop end that
  // names it may come later.
  FindControlFlowBoundAndLabels();
  disassembly.Reset();
  AnalysisWalk walk{disassembly};
  for (uint32_t i = 0; i < cf_instruction_count(); ++i) AnalyzeControlFlowInstruction(i, walk);
  ucode_disassembly_ = disassembly.to_string();

  ConstantRegisterMap& constants = constant_register_map_;
  // A relative address may reach any constant, so all count as used. Packed indices then equal the
  // constants' own: 70 has 64 set bits in word 0 and 6 below it in word 1. This has to come before
  // the count below.
  if (constants.float_dynamic_addressing) constants.float_bitmap.fill(UINT64_MAX);
  for (const uint64_t word : constants.float_bitmap) constants.float_count += std::popcount(word);

  // What a subroutine leaves behind is not followed: it may be anything.
  for (uint32_t i = 0; i < memexport_eM_per_cf_.size(); ++i) {
    const bool is_call =
        ReadControlFlowInstruction(ucode_data_, i).opcode() == ControlFlowOpcode::kCall;
    // An instruction that wrote no eM register passes an empty mask, which ends the propagation at
    // once. Without any eM write in the shader, the array is empty and this loop does not run.
    PropagatePendingMemExports(i,
                               is_call ? memexport_eM_written_ : memexport_eM_per_cf_[i].written);
  }
  // Stored after all the results above, with release order, so that a thread that sees the flag
  // through an acquiring load sees them too.
  is_ucode_analyzed_.store(true, std::memory_order_release);

  const std::string dump_folder = cvar::GetFlagString("dump_shaders");
  if (!dump_folder.empty() && !ucode_data_.empty()) DumpUcode(dump_folder);
}

// Three words hold either a pair of control flow instructions or one ALU or fetch instruction, and
// exec addresses count in the same units. The control flow ends where the lowest address named by
// an exec begins. The bound starts at the whole microcode and shrinks while the loop runs: with 30
// words it is 10 pairs, and an exec of address 4 in the first pair cuts it to 4, so that 8
// instructions are read.
void Shader::FindControlFlowBoundAndLabels() {
  cf_pair_index_bound_ = ucode_data_.size() / 3;
  for (uint32_t pair = 0; pair < cf_pair_index_bound_; ++pair) {
    for (const uint32_t index : {2 * pair, 2 * pair + 1}) {
      const UcodeControlFlowInstruction instruction =
          ReadControlFlowInstruction(ucode_data_, index);
      if (instruction.is_exec()) {
        cf_pair_index_bound_ =
            std::min<uint32_t>(cf_pair_index_bound_, instruction.As<UcodeExec>().address);
      }
      // Targets are not checked against the bound. One that lies outside is never reached by the
      // walk, so no label is printed for it.
      if (instruction.has_target()) label_addresses_.insert(instruction.target());
    }
  }
}

void Shader::AnalyzeControlFlowInstruction(uint32_t cf_index, AnalysisWalk& walk) {
  TextBuffer& text = walk.text;
  if (label_addresses_.contains(cf_index)) {
    text.AppendFormat("                label L{}\n", cf_index);
  }
  // Shown as the pair and the half of it: instruction 7 is 3.1.
  text.AppendFormat("/* {:4d}.{} */ ", cf_index / 2, cf_index % 2);

  const UcodeControlFlowInstruction instruction = ReadControlFlowInstruction(ucode_data_, cf_index);
  switch (instruction.opcode()) {
    case ControlFlowOpcode::kNop:
      text.Append("      cnop\n");
      break;
    case ControlFlowOpcode::kLoopStart: {
      const UcodeLoopStartInfo loop = ParseControlFlowLoopStart(instruction, cf_index);
      loop.Disassemble(text);
      constant_register_map_.loop_bitmap |= 1u << loop.loop_constant_index;
      break;
    }
    case ControlFlowOpcode::kLoopEnd: {
      const UcodeLoopEndInfo loop = ParseControlFlowLoopEnd(instruction, cf_index);
      loop.Disassemble(text);
      constant_register_map_.loop_bitmap |= 1u << loop.loop_constant_index;
      break;
    }
    // The walk does not enter the subroutine here. It takes control flow instructions in the order
    // of their indices, so the subroutine's own are met in their place.
    case ControlFlowOpcode::kCall: {
      const UcodeCallInfo call = ParseControlFlowCall(instruction, cf_index);
      call.Disassemble(text);
      GatherConditionInformation(call);
      break;
    }
    case ControlFlowOpcode::kReturn:
      ParseControlFlowReturn(instruction, cf_index).Disassemble(text);
      break;
    case ControlFlowOpcode::kJump: {
      const UcodeJumpInfo jump = ParseControlFlowJump(instruction, cf_index);
      jump.Disassemble(text);
      GatherConditionInformation(jump);
      break;
    }
    case ControlFlowOpcode::kAlloc:
      ParseControlFlowAlloc(instruction, cf_index, type_ == xenos::ShaderType::kVertex)
          .Disassemble(text);
      break;
    case ControlFlowOpcode::kIgnored:
      break;
    // All opcodes not named above are parsed as execs, so a new kind of control flow instruction
    // needs its own case.
    default:
      AnalyzeExecInstruction(ParseControlFlowAnyExec(instruction, cf_index), walk);
  }
}

void Shader::AnalyzeExecInstruction(const UcodeExecInfo& exec, AnalysisWalk& walk) {
  exec.Disassemble(walk.text);
  GatherConditionInformation(exec);
  // An exec may claim more instructions than the microcode holds; only those present are read.
  for (uint32_t i = 0; i < CountPresentInstructions(exec); ++i) {
    const uint32_t address = exec.instruction_address + i;
    walk.text.AppendFormat("/* {:4d}   */ ", address);
    if (exec.is_serialized(i)) walk.text.Append("         serialize\n             ");
    // The exec says which of its instructions are fetches. Only for those do the instruction's own
    // words tell vertex from texture fetches.
    if (!exec.is_fetch(i)) {
      GatherAluInstructionInformation(address, exec.index, walk);
    } else if (ReadInstruction(ucode_data_, address).is_vertex_fetch()) {
      GatherVertexFetchInformation(address, walk);
    } else {
      GatherTextureFetchInformation(address, walk);
    }
  }
}

void Shader::GatherConditionInformation(const UcodeCondition& condition) {
  // The other condition types name no bool constant, so there is nothing to mark.
  if (condition.type != UcodeConditionType::kBoolConstant) return;
  SetBit(constant_register_map_.bool_bitmap, condition.bool_constant_index);
}

void Shader::GatherVertexFetchInformation(uint32_t address, AnalysisWalk& walk) {
  const UcodeInstruction instruction = ReadInstruction(ucode_data_, address);
  const UcodeVertexFetchInfo fetch =
      ParseVertexFetchInstruction(instruction, walk.previous_full_fetch);
  fetch.Disassemble(walk.text);
  GatherFetchResultInformation(fetch.result);
  // Done before the return below, since a full fetch whose data goes unused still sets the address
  // for mini fetches after it. A mini fetch reuses that address, so its operands were gathered
  // with the full one.
  if (!fetch.is_mini_fetch) {
    walk.previous_full_fetch = instruction;
    for (const UcodeOperand& operand : fetch.operands) GatherOperandInformation(operand);
  }
  // A fetch that uses none of its data may still write its register, which is why the result was
  // gathered above, but it needs no binding.
  if (!fetch.result.GetUsedResultChannels()) return;

  // Even a mini fetch is filed under the constant in its own words.
  const uint32_t constant = instruction.As<UcodeVertexFetchInstruction>().fetch_constant();
  auto binding = std::ranges::find(vertex_bindings_, constant, &VertexBinding::fetch_constant);
  if (binding == vertex_bindings_.end()) {
    const auto index = static_cast<uint32_t>(vertex_bindings_.size());
    // The search ended at the end, so the new binding goes last and its index equals its position.
    // Its stride is that of the first fetch filed under the constant; later ones add only
    // attributes.
    binding = vertex_bindings_.insert(binding, {index, constant, fetch.stride_words});
  }
  binding->attributes.push_back({address, fetch});
}

void Shader::GatherTextureFetchInformation(uint32_t address, AnalysisWalk& walk) {
  const UcodeTextureFetchInfo fetch =
      ParseTextureFetchInstruction(ReadInstruction(ucode_data_, address));
  fetch.Disassemble(walk.text);
  GatherFetchResultInformation(fetch.result);
  for (size_t i = 0; i < fetch.operand_count; ++i) GatherOperandInformation(fetch.operands[i]);
  if (fetch.result.GetUsedResultChannels()) uses_texture_fetch_results_ = true;
  if (!fetch.has_fetch_constant()) return;

  const auto earlier =
      std::ranges::find(texture_bindings_, fetch.fetch_constant(), &TextureBinding::fetch_constant);
  // Each fetch gets an entry of its own, but those of one constant share an index: fetches of
  // constants 2, 5 and 2 get 0, 1 and 0.
  const uint32_t index =
      earlier != texture_bindings_.end() ? earlier->binding_index : walk.texture_count++;
  texture_bindings_.push_back({index, fetch.fetch_constant(), fetch});
}

void Shader::GatherAluInstructionInformation(uint32_t address, uint32_t cf_index,
                                             AnalysisWalk& walk) {
  const UcodeAluInfo alu = ParseAluInstruction(ReadInstruction(ucode_data_, address), type_);
  alu.Disassemble(walk.text);
  if (alu.GetChangedState() & kAluKills) kills_pixels_ = true;
  GatherResultInformation(alu.vector_and_constant_result, cf_index);
  GatherResultInformation(alu.scalar_result, cf_index);
  for (uint32_t i = 0; i < alu.vector_operand_count; ++i) {
    GatherOperandInformation(alu.vector_operands[i]);
  }
  for (uint32_t i = 0; i < alu.scalar_operand_count; ++i) {
    GatherOperandInformation(alu.scalar_operands[i]);
  }

  // Only a write of the export address can tell which stream constant a memory export uses. If it
  // can't be found, the error is logged and the analysis goes on.
  if (alu.vector_and_constant_result.storage_target != InstructionStorageTarget::kExportAddress) {
    return;
  }
  if (const std::optional<uint32_t> stream = alu.GetMemExportStreamConstant()) {
    memexport_stream_constants_.insert(*stream);
  } else {
    ZUB_ERROR(Gpu,
              "ShaderTranslator::GatherAluInstructionInformation: Couldn't extract memexport "
              "stream constant index");
  }
}

void Shader::GatherOperandInformation(const UcodeOperand& operand) {
  ConstantRegisterMap& constants = constant_register_map_;
  switch (operand.storage_source) {
    case InstructionStorageSource::kRegister:
      GatherRegisterInformation(operand.storage_index, operand.storage_addressing_mode);
      break;
    case InstructionStorageSource::kFloatConstant:
      if (operand.storage_addressing_mode == Addressing::kAbsolute) {
        SetBit(constants.float_bitmap, operand.storage_index);
      } else {
        // Which constants are read is not known here, so only the fact is kept, and AnalyzeUcode
        // marks them all after the walk.
        constants.float_dynamic_addressing = true;
      }
      break;
    case InstructionStorageSource::kVertexFetchConstant:
      SetBit(constants.vertex_fetch_bitmap, operand.storage_index);
      break;
    // Not marked in a bitmap: the texture bindings record these constants.
    case InstructionStorageSource::kTextureFetchConstant:
      break;
  }
}

// The storage target is not looked at: a fetch result is taken to go to a register.
void Shader::GatherFetchResultInformation(const UcodeResult& result) {
  if (!result.GetUsedWriteMask()) return;
  GatherRegisterInformation(result.storage_index, result.storage_addressing_mode);
}

void Shader::GatherResultInformation(const UcodeResult& result, uint32_t cf_index) {
  const uint32_t written = result.GetUsedWriteMask();
  if (!written) return;
  switch (result.storage_target) {
    case InstructionStorageTarget::kRegister:
      GatherRegisterInformation(result.storage_index, result.storage_addressing_mode);
      break;
    case InstructionStorageTarget::kInterpolator:
      writes_interpolators_ |= 1u << result.storage_index;
      break;
    case InstructionStorageTarget::kPointSizeEdgeFlagKillVertex:
      // Collects the written components, not a storage index as the other targets do, because each
      // component has a meaning of its own.
      writes_point_size_edge_flag_kill_vertex_ |= written;
      break;
    case InstructionStorageTarget::kExportData:
      memexport_eM_written_ |= 1u << result.storage_index;
      // The first eM write makes an entry for every control flow instruction; for later ones the
      // size is already right and nothing changes.
      memexport_eM_per_cf_.resize(cf_instruction_count());
      memexport_eM_per_cf_[cf_index].written |= 1u << result.storage_index;
      break;
    case InstructionStorageTarget::kColor:
      writes_color_targets_ |= 1u << result.storage_index;
      break;
    case InstructionStorageTarget::kDepth:
      writes_depth_ = true;
      break;
    default:
      break;
  }
}

void Shader::GatherRegisterInformation(uint32_t index, Addressing addressing) {
  if (addressing == Addressing::kAbsolute) {
    // One past the highest register named directly, so register 5 gives 6. ComputeInterpolatorMask
    // starts from this count.
    register_static_address_bound_ = std::max(register_static_address_bound_, index + 1);
  } else {
    uses_register_dynamic_addressing_ = true;
  }
}

// Follows the data that an instruction leaves in eM registers along every path, up to the allocs
// and ends that write them to memory.
void Shader::PropagatePendingMemExports(uint32_t first_cf_index, uint8_t eM_mask) {
  // Instructions still to be visited, all with the same mask. The order doesn't matter, since
  // pending bits are only ever added.
  std::vector<uint32_t> reached{first_cf_index};
  // The first instruction finds its own data pending only when a loop leads back to it.
  for (bool is_first = true; !reached.empty(); is_first = false) {
    const uint32_t cf_index = reached.back();
    reached.pop_back();
    // Running or jumping past the last control flow instruction counts as the end of the shader.
    if (cf_index >= cf_instruction_count()) {
      memexport_eM_pending_at_end_ |= eM_mask;
      continue;
    }
    uint8_t& pending = memexport_eM_per_cf_[cf_index].pending_before;
    // Stops where all these bits are already pending, which is what ends the walk in a loop. If 4
    // writes eM0 and 5 leads back to 4, the second visit marks 4, and at 5 the bit is then found
    // set.
    if (!(eM_mask & ~pending)) continue;
    if (!is_first) pending |= eM_mask;

    const UcodeControlFlowInstruction instruction =
        ReadControlFlowInstruction(ucode_data_, cf_index);
    if (instruction.has_target()) reached.push_back(instruction.target());
    // An exec that ends the shader may be conditional. Its data is then pending at the end on one
    // path, and unless the opcode stops the walk below, it is followed on the other path as well.
    if (instruction.is_exec() && ParseControlFlowAnyExec(instruction, cf_index).is_end) {
      memexport_eM_pending_at_end_ |= eM_mask;
    }
    const ControlFlowOpcode opcode = instruction.opcode();
    // An alloc is marked as having data pending before it, but nothing is carried past it. A
    // return needs no following, because AnalyzeUcode starts at each call with all the eM
    // registers that the shader writes. A conditional jump goes both ways: its target was added
    // above, and the next instruction is added here.
    const bool stops =
        opcode == ControlFlowOpcode::kExecEnd || opcode == ControlFlowOpcode::kReturn ||
        opcode == ControlFlowOpcode::kAlloc ||
        (opcode == ControlFlowOpcode::kJump && instruction.As<UcodeBranch>().is_unconditional);
    if (!stops) reached.push_back(cf_index + 1);
  }
}

}  // namespace zub::graphics
