// Instructions as text. Every space counts: dumps of one shader have to compare equal.

#include <span>
#include <string_view>

#include "zub/core/text_buffer.h"
#include "zub/graphics/pipeline/shader/ucode_info.h"

namespace zub::graphics {
namespace {

using Addressing = InstructionStorageAddressingMode;

constexpr std::string_view kInstructionIndent = "   ";
// Leads the scalar half when it is printed below a vector half.
constexpr std::string_view kSecondLineIndent = "              + ";
// Indexed by component selector: 0 to 3 pick a component, 4 and 5 the constants 0 and 1.
constexpr std::string_view kSelectorLetters = "xyzw01";
// Both name lists are indexed by enum value, so their order has to follow the enums.
constexpr const char* kFilterNames[] = {"point", "linear", "basemap", "keep"};
constexpr const char* kAnisoFilterNames[] = {"disabled", "max1to1",  "max2to1", "max4to1",
                                             "max8to1",  "max16to1", "keep"};

// All three texts are six characters wide, so that names line up whether or not there is a
// predicate.
void WritePredicateColumn(TextBuffer& out, bool is_predicated, bool condition) {
  out.Append(!is_predicated ? "      " : condition ? " (p0) " : "(!p0) ");
}

// A bool constant condition leaves the column blank; it is written after the name instead.
void WritePredicateColumn(TextBuffer& out, const UcodeCondition& on) {
  WritePredicateColumn(out, on.type == UcodeConditionType::kPredicate, on.condition);
}

void WriteBoolConstant(TextBuffer& out, const UcodeCondition& on) {
  out.AppendFormat("{}b{}", on.condition ? "" : "!", on.bool_constant_index);
}

// A bool constant puts a "c" before the name: constant 3 expected false and target 12 give "ccall
// !b3, L12". With a predicate expected true the line is " (p0) call L12".
void WriteBranch(TextBuffer& out, std::string_view name, const UcodeCondition& on,
                 uint32_t target) {
  WritePredicateColumn(out, on);
  if (on.type == UcodeConditionType::kBoolConstant) {
    out.AppendFormat("c{} ", name);
    WriteBoolConstant(out, on);
    out.Append(", ");
  } else {
    out.AppendFormat("{} ", name);
  }
  out.AppendFormat("L{}\n", target);
}

// Index 5 becomes "5", "[5+aL]" or "[5+a0]" depending on the addressing.
void WriteIndex(TextBuffer& out, uint32_t index, Addressing addressing) {
  if (addressing == Addressing::kAbsolute) return out.AppendFormat("{}", index);
  out.AppendFormat("[{}+{}]", index, addressing == Addressing::kLoopRelative ? "aL" : "a0");
}

void WriteFilter(TextBuffer& out, std::string_view name, xenos::TextureFilter filter) {
  // The instruction overrides nothing here, so there is nothing to print.
  if (filter == xenos::TextureFilter::kUseFetchConstant) return;
  out.AppendFormat(", {}={}", name, kFilterNames[static_cast<uint32_t>(filter)]);
}

// Both halves of an ALU instruction go through here and repeat the same predicate. A clamped mul
// may read " (p0) mul_sat r1, r2, c3". The line break is included, so the next half starts on a
// new line.
void WriteAluHalf(TextBuffer& out, const UcodeAluInfo& alu, std::string_view name,
                  const UcodeResult& result, std::span<const UcodeOperand> operands) {
  WritePredicateColumn(out, alu.is_predicated, alu.predicate_condition);
  out.Append(name);
  out.Append(result.is_clamped ? "_sat " : " ");
  result.Disassemble(out);
  for (const UcodeOperand& operand : operands) {
    out.Append(", ");
    operand.Disassemble(out);
  }
  out.Append('\n');
}

}  // namespace

// Targets with a number print it after the name, as in r3 or oC0, while those such as oPos or
// oDepth stand alone.
void UcodeResult::Disassemble(TextBuffer& out) const {
  struct Name {
    std::string_view text;
    bool is_indexed;
  };
  // By InstructionStorageTarget.
  constexpr Name kNames[] = {{"", false},     {"r", true},     {"o", true},
                             {"oPos", false}, {"oPts", false}, {"eA", false},
                             {"eM", true},    {"oC", true},    {"oDepth", false}};
  const Name& name = kNames[static_cast<uint32_t>(storage_target)];
  out.Append(name.text);
  if (name.is_indexed) WriteIndex(out, storage_index, storage_addressing_mode);

  // A full write in plain order needs no suffix. Otherwise each position shows its source or "_"
  // if it is not written: mask 0b0101 with components x, y, 1, w gives ".x_1_". An empty mask
  // shortens to "._".
  if (encoded_write_mask == 0b1111 && components == kSelectXyzw) return;
  if (encoded_write_mask == 0) return out.Append("._");
  out.Append('.');
  for (uint32_t i = 0; i < 4; ++i) {
    out.Append(encoded_write_mask >> i & 1 ? kSelectorLetters[components[i]] : '_');
  }
}

void UcodeOperand::Disassemble(TextBuffer& out) const {
  if (is_negated) out.Append('-');
  if (storage_source == InstructionStorageSource::kRegister) out.Append('r');
  if (storage_source == InstructionStorageSource::kFloatConstant) out.Append('c');
  if (is_absolute_value) out.Append("_abs");
  // The brackets keep the number apart from "_abs", giving r_abs[7]. For relative addressing
  // WriteIndex already adds them, as in r_abs[7+aL].
  if (is_absolute_value && storage_addressing_mode == Addressing::kAbsolute) {
    out.AppendFormat("[{}]", storage_index);
  } else {
    WriteIndex(out, storage_index, storage_addressing_mode);
  }

  // The suffix is dropped only for four components in plain order. An operand with fewer always
  // shows them, so a single x prints as ".x".
  if (component_count == 4 && components == kSelectXyzw) return;
  out.Append('.');
  for (uint32_t i = 0; i < component_count; ++i) out.Append(kSelectorLetters[components[i]]);
}

// A predicate goes in the column before the name, a bool constant after it.
void UcodeExecInfo::Disassemble(TextBuffer& out) const {
  WritePredicateColumn(out, *this);
  out.Append(opcode_name);
  if (type == UcodeConditionType::kBoolConstant) {
    out.Append(' ');
    WriteBoolConstant(out, *this);
    // The comma is needed only after a bool constant: "!b2, Yield=true" against a plain "
    // Yield=true".
    if (is_yield) out.Append(',');
  }
  if (is_yield) out.Append(" Yield=true");
  if (!is_predicate_clean) out.Append("    // PredicateClean=false");
  out.Append('\n');
}

void UcodeLoopStartInfo::Disassemble(TextBuffer& out) const {
  // The leading blanks fill the predicate column, as the start of a loop has no predicate.
  out.AppendFormat("      loop i{}, L{}{}\n", loop_constant_index, loop_body_address,
                   is_repeat ? ", Repeat=true" : "");
}

void UcodeLoopEndInfo::Disassemble(TextBuffer& out) const {
  // The column is filled only if the loop can be left on the predicate, as in "(!p0) endloop i1,
  // L4".
  WritePredicateColumn(out, is_predicated_break, condition);
  out.AppendFormat("endloop i{}, L{}\n", loop_constant_index, loop_body_address);
}

void UcodeCallInfo::Disassemble(TextBuffer& out) const {
  WriteBranch(out, "call", *this, target_address);
}

void UcodeReturnInfo::Disassemble(TextBuffer& out) const { out.Append("      ret\n"); }

void UcodeJumpInfo::Disassemble(TextBuffer& out) const {
  WriteBranch(out, "jmp", *this, target_address);
}

// Only a memory export prints its size. The same alloc type is called interpolators in a vertex
// shader and colors in a pixel shader.
void UcodeAllocInfo::Disassemble(TextBuffer& out) const {
  out.Append("      alloc ");
  switch (alloc_type) {
    case AllocType::kNone:
      break;
    case AllocType::kPosition:
      out.Append("position");
      break;
    case AllocType::kInterpolatorsOrColors:
      out.Append(is_vertex_shader ? "interpolators" : "colors");
      break;
    case AllocType::kMemory:
      out.AppendFormat("export = {}", size);
      break;
  }
  out.Append('\n');
}

void UcodeVertexFetchInfo::Disassemble(TextBuffer& out) const {
  out.Append(kInstructionIndent);
  WritePredicateColumn(out, is_predicated, predicate_condition);
  out.AppendFormat("{} ", opcode_name);
  result.Disassemble(out);
  // A mini fetch shares its source, constant and stride with the full fetch before it, so these
  // are printed only for the full one. The constant is subtracted as int, so one past the last
  // would print as a negative number instead of wrapping.
  if (!is_mini_fetch) {
    out.Append(", ");
    operands[0].Disassemble(out);
    // The guest's tools count these constants from the top.
    out.AppendFormat(", vf{}", int{xenos::kVertexFetchConstantCount - 1} - int(fetch_constant()));
    if (is_index_rounded) out.Append(", RoundIndex=true");
  }
  if (exp_adjust) out.AppendFormat(", ExpAdjust={}", exp_adjust);
  if (offset_words) out.AppendFormat(", Offset={}", offset_words);
  // A format missing from the table prints as its number, and a missing format 0 is left out.
  if (const VertexFormatInfo* info = FindVertexFormat(format)) {
    out.AppendFormat(", DataFormat={}", info->name);
  } else if (const auto number = static_cast<uint32_t>(format)) {
    out.AppendFormat(", DataFormat={}", number);
  }
  if (!is_mini_fetch && stride_words) out.AppendFormat(", Stride={}", stride_words);
  if (is_signed) out.Append(", Signed=true");
  if (is_integer) out.Append(", NumFormat=integer");
  // The field holds one less than the count: 3 prints as 4, and 0 is left out.
  if (prefetch_count) out.AppendFormat(", PrefetchCount={}", prefetch_count + 1);
  out.Append('\n');
}

void UcodeTextureFetchInfo::Disassemble(TextBuffer& out) const {
  out.Append(kInstructionIndent);
  WritePredicateColumn(out, is_predicated, predicate_condition);
  out.Append(opcode_name);
  // For an unknown operation the name is all that is printed, because its other fields could not
  // be interpreted.
  if (!is_known()) return out.Append('\n');

  out.Append(' ');
  // Operations without a fetch constant print neither a result nor a tf number, only their source
  // operand.
  if (has_fetch_constant()) {
    result.Disassemble(out);
    out.Append(", ");
  }
  operands[0].Disassemble(out);
  if (has_fetch_constant()) out.AppendFormat(", tf{}", fetch_constant());

  // From here on only settings that differ from the usual ones are printed, which keeps ordinary
  // fetches short.
  if (!fetch_valid_only) out.Append(", FetchValidOnly=false");
  if (unnormalized_coordinates) out.Append(", UnnormalizedTextureCoords=true");
  WriteFilter(out, "MagFilter", mag_filter);
  WriteFilter(out, "MinFilter", min_filter);
  WriteFilter(out, "MipFilter", mip_filter);
  // Has its own enum and names, so WriteFilter cannot be used, but the fetch constant's setting is
  // left out in the same way.
  if (aniso_filter != xenos::AnisoFilter::kUseFetchConstant) {
    out.AppendFormat(", AnisoFilter={}", kAnisoFilterNames[static_cast<uint32_t>(aniso_filter)]);
  }
  WriteFilter(out, "VolMagFilter", vol_mag_filter);
  WriteFilter(out, "VolMinFilter", vol_min_filter);
  if (!use_computed_lod) out.Append(", UseComputedLOD=false");
  if (use_register_lod) out.Append(", UseRegisterLOD=true");
  if (use_register_gradients) out.Append(", UseRegisterGradients=true");
  // {:g} drops trailing zeros, so 0.5 prints as "0.5" and -1.0 as "-1".
  if (lod_bias != 0) out.AppendFormat(", LODBias={:g}", lod_bias);
  if (offset_x != 0) out.AppendFormat(", OffsetX={:g}", offset_x);
  // An offset is shown only if the texture has that axis. The comparisons rely on the order of the
  // DataDimension enum: whatever comes after k3D shows a z offset too.
  if (offset_y != 0 && dimension >= xenos::DataDimension::k2D) {
    out.AppendFormat(", OffsetY={:g}", offset_y);
  }
  if (offset_z != 0 && dimension >= xenos::DataDimension::k3D) {
    out.AppendFormat(", OffsetZ={:g}", offset_z);
  }
  out.Append('\n');
}

// A half that is the default nop is left out, so an instruction takes one line or two. A scalar
// half alone follows the normal indent, and the "+" appears only below a vector half.
void UcodeAluInfo::Disassemble(TextBuffer& out) const {
  const bool has_vector = !IsVectorOpDefaultNop();
  const bool has_scalar = !IsScalarOpDefaultNop();
  out.Append(kInstructionIndent);
  if (has_vector) {
    WriteAluHalf(out, *this, vector_opcode_name, vector_and_constant_result,
                 {vector_operands.data(), vector_operand_count});
  }
  if (has_vector && has_scalar) out.Append(kSecondLineIndent);
  if (has_scalar) {
    WriteAluHalf(out, *this, scalar_opcode_name, scalar_result,
                 {scalar_operands.data(), scalar_operand_count});
  }
  // With both halves left out the instruction still gets a line, so that the text has an entry for
  // every ALU instruction, with its predicate.
  if (!has_vector && !has_scalar) {
    WritePredicateColumn(out, is_predicated, predicate_condition);
    out.Append("nop\n");
  }
}

}  // namespace zub::graphics
