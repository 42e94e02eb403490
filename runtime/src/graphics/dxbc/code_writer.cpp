/*
 * Turns calls for shader declarations and instructions into tokens at the end of code_ and counts
 * them in statistics_ on the way. An emitter begins a Statement through Declare or Instruct and
 * chains operands and words onto it in the order in which they are encoded. The opcode token goes
 * in first without a length, which the Statement's destructor adds when the chain is over.
 * Operands encode themselves, and the emitter tells each source which components are read and
 * whether its literals are integers. EmitComment writes its tokens without a Statement.
 */
#include "zub/graphics/dxbc/code_writer.h"

#include "opcode_kinds.h"
#include "text_words.h"

namespace zub::graphics {
namespace {

using dxbc::FirstComponents;
using dxbc::OperandType;

constexpr uint32_t kSaturate = 1 << 13;
constexpr uint32_t kTestNonZero = 1 << 18;
constexpr uint32_t kExtended = 1u << 31;

// What a declaration says in its opcode token.
template <typename T>
constexpr uint32_t Control(T value) {
  // The opcode takes the low 11 bits, so the value starts at bit 11: 3 becomes 0x1800.
  return static_cast<uint32_t>(value) << 11;
}

constexpr uint32_t InEveryComponent(dxbc::ReturnType type) {
  // One return type of four bits for each of x, y, z and w: 5 becomes 0x5555. A type above 15
  // would run into its neighbour.
  return static_cast<uint32_t>(type) * 0x1111;
}

}  // namespace

// A declaration or instruction in the making. Its opcode token gets the length when it ends.
class DxbcCodeWriter::Statement {
 public:
  // The start is kept as an index, since growing the vector may move its storage.
  Statement(std::vector<uint32_t>& code, uint32_t opcode_token) : code_(code), start_(code.size()) {
    code_.push_back(opcode_token);
  }
  // A copy would add the length a second time in its own destructor. Declare and Instruct can
  // still return a Statement by value, because a returned temporary is constructed in place.
  Statement(const Statement&) = delete;
  Statement& operator=(const Statement&) = delete;
  // The length counts the opcode token too, so a lone opcode has length 1. It is ORed in, so bits
  // 24 to 30 must be clear until now, and it has to stay below 128 because bit 31 is kExtended.
  ~Statement() { code_[start_] |= static_cast<uint32_t>(code_.size() - start_) << 24; }

  template <typename T>
  Statement& Word(T word) {
    code_.push_back(static_cast<uint32_t>(word));
    return *this;
  }

  // Must come before the operands, as the extended token belongs right behind the opcode token.
  Statement& Offset(dxbc::TexelOffset offset) {
    if (!offset.u && !offset.v && !offset.w) return *this;
    code_[start_] |= kExtended;
    // The low bit marks the token as one of texel offsets. Each offset keeps its low four bits in
    // two's complement, which covers -8 to 7: u = -1 and v = 2 give 0x5E01.
    return Word(1 | (offset.u & 0xF) << 9 | (offset.v & 0xF) << 13 | (offset.w & 0xF) << 17);
  }

  Statement& Write(Dest destination) {
    destination.Encode(code_);
    return *this;
  }

  Statement& Read(Src source, DxbcSrcOperand::Use use = {}) {
    source.Encode(code_, use);
    return *this;
  }

  // Addresses of texels and the views that are read have a swizzle even for one component.
  Statement& ReadVector(Src source, uint32_t components) {
    return Read(source, {.components = components, .integer = true, .force_swizzle = true});
  }

  // The flag matters for registers whose components differ between declarations and instructions,
  // such as the input coverage.
  Statement& Declared(Dest operand) {
    operand.Encode(code_, true);
    return *this;
  }

  Statement& Declared(OperandType type, dxbc::Range range) {
    // The indices are the range's id and its bounds, both inclusive. Without in_declaration a
    // sampler would be encoded as having no components.
    return Read(dxbc::Register(type, range.id, range.first, range.last),
                {.components = dxbc::kAllComponents, .in_declaration = true});
  }

 private:
  std::vector<uint32_t>& code_;
  const size_t start_;
};

DxbcCodeWriter::Statement DxbcCodeWriter::Declare(Op opcode, uint32_t controls) {
  // The counter is a pointer to a member of the statistics, null for opcodes that have none.
  if (const dxbc::Counter counter = dxbc::CounterOf(opcode)) ++(statistics_.*counter);
  return Statement(code_, static_cast<uint32_t>(opcode) | controls);
}

// Adds to the total of instructions on top of the opcode's own counter, so a declaration has to go
// through Declare instead.
DxbcCodeWriter::Statement DxbcCodeWriter::Instruct(Op opcode, uint32_t controls) {
  ++statistics_.instructions;
  return Declare(opcode, controls);
}

// The flags are ORed in unshifted, so they must already stand at their places in the opcode token.
void DxbcCodeWriter::EmitDclGlobalFlags(uint32_t flags) { Declare(Op::kDclGlobalFlags, flags); }

void DxbcCodeWriter::EmitDclConstantBuffer(dxbc::Range range, uint32_t vectors,
                                           dxbc::ConstantAccess access) {
  Declare(Op::kDclConstantBuffer, Control(access))
      .Declared(OperandType::kConstantBuffer, range)
      .Word(vectors)
      .Word(range.space);
}

void DxbcCodeWriter::EmitDclSampler(dxbc::Range range) {
  Declare(Op::kDclSampler).Declared(OperandType::kSampler, range).Word(range.space);
}

void DxbcCodeWriter::EmitDclResource(dxbc::Range range, dxbc::ResourceDimension dimension,
                                     dxbc::ReturnType type) {
  Declare(Op::kDclResource, Control(dimension))
      .Declared(OperandType::kResource, range)
      .Word(InEveryComponent(type))
      .Word(range.space);
}

void DxbcCodeWriter::EmitDclResourceRaw(dxbc::Range range) {
  Declare(Op::kDclResourceRaw).Declared(OperandType::kResource, range).Word(range.space);
}

void DxbcCodeWriter::EmitDclUavTyped(dxbc::Range range, dxbc::ResourceDimension dimension,
                                     dxbc::ReturnType type, uint32_t flags) {
  // Unlike the dimension, the flags are not shifted: they come as bits of the opcode token.
  Declare(Op::kDclUavTyped, Control(dimension) | flags)
      .Declared(OperandType::kUnorderedAccess, range)
      .Word(InEveryComponent(type))
      .Word(range.space);
}

void DxbcCodeWriter::EmitDclUavRaw(dxbc::Range range) {
  Declare(Op::kDclUavRaw).Declared(OperandType::kUnorderedAccess, range).Word(range.space);
}

void DxbcCodeWriter::EmitDclInput(Dest input) { Declare(Op::kDclInput).Declared(input); }

void DxbcCodeWriter::EmitDclInputSgv(Dest input, dxbc::SystemValue value) {
  Declare(Op::kDclInputSgv).Declared(input).Word(value);
}

void DxbcCodeWriter::EmitDclInputSiv(Dest input, dxbc::SystemValue value) {
  Declare(Op::kDclInputSiv).Declared(input).Word(value);
}

void DxbcCodeWriter::EmitDclInputPs(dxbc::Interpolation interpolation, Dest input) {
  Declare(Op::kDclInputPs, Control(interpolation)).Declared(input);
}

void DxbcCodeWriter::EmitDclInputPsSgv(Dest input, dxbc::SystemValue value) {
  // These values take no interpolation from the caller and are declared constant.
  Declare(Op::kDclInputPsSgv, Control(dxbc::Interpolation::kConstant)).Declared(input).Word(value);
}

void DxbcCodeWriter::EmitDclInputPsSiv(dxbc::Interpolation interpolation, Dest input,
                                       dxbc::SystemValue value) {
  Declare(Op::kDclInputPsSiv, Control(interpolation)).Declared(input).Word(value);
}

void DxbcCodeWriter::EmitDclOutput(Dest output) { Declare(Op::kDclOutput).Declared(output); }

void DxbcCodeWriter::EmitDclOutputSiv(Dest output, dxbc::SystemValue value) {
  Declare(Op::kDclOutputSiv).Declared(output).Word(value);
}

// Declares one output for each element, in the order of the signature. An element with a system
// value needs the form that names it in an extra word.
void DxbcCodeWriter::EmitDclOutputs(std::span<const dxbc::SignatureElement> signature) {
  for (const dxbc::SignatureElement& element : signature) {
    const DxbcRegister output = dxbc::Output(element.register_number).Mask(element.mask);
    if (element.system_value == dxbc::SystemValue::kNone) {
      EmitDclOutput(output);
    } else {
      EmitDclOutputSiv(output, element.system_value);
    }
  }
}

// Returns the index of the count in code_, so that it can be replaced once the number of
// temporaries is known. Whoever does so must bring statistics_.temps up to date as well.
size_t DxbcCodeWriter::EmitDclTemps(uint32_t count) {
  statistics_.temps = count;
  Declare(Op::kDclTemps).Word(count);
  // The count is the last word, since ending the statement changes its first token and appends
  // nothing.
  return code_.size() - 1;
}

void DxbcCodeWriter::EmitDclIndexableTemp(uint32_t array, uint32_t elements, uint32_t components) {
  // Summed over the arrays, while the count of plain temporaries is simply set. Two arrays of 4
  // and 8 elements give 12.
  statistics_.temp_array_elements += elements;
  Declare(Op::kDclIndexableTemp).Word(array).Word(elements).Word(components);
}

void DxbcCodeWriter::EmitDclInputControlPointCount(uint32_t count) {
  statistics_.input_control_points = count;
  // The count fits in the opcode token's control bits, so no word follows.
  Declare(Op::kDclInputControlPointCount, Control(count));
}

void DxbcCodeWriter::EmitDclTessellatorDomain(dxbc::TessellatorDomain domain) {
  statistics_.tessellator_domain = static_cast<uint32_t>(domain);
  Declare(Op::kDclTessellatorDomain, Control(domain));
}

void DxbcCodeWriter::EmitDclInputPrimitive(dxbc::InputPrimitive primitive) {
  statistics_.input_primitive = static_cast<uint32_t>(primitive);
  Declare(Op::kDclInputPrimitive, Control(primitive));
}

void DxbcCodeWriter::EmitDclStream(Dest stream) { Declare(Op::kDclStream).Declared(stream); }

void DxbcCodeWriter::EmitDclOutputTopology(dxbc::OutputTopology topology) {
  statistics_.output_topology = static_cast<uint32_t>(topology);
  Declare(Op::kDclOutputTopology, Control(topology));
}

// Returns the index of the count in code_, like EmitDclTemps. The statistics keep the number
// passed here.
size_t DxbcCodeWriter::EmitDclMaxOutputVertexCount(uint32_t count) {
  statistics_.max_output_vertices = count;
  Declare(Op::kDclMaxOutputVertexCount).Word(count);
  return code_.size() - 1;
}

void DxbcCodeWriter::EmitDclThreadGroup(uint32_t x, uint32_t y, uint32_t z) {
  Declare(Op::kDclThreadGroup).Word(x).Word(y).Word(z);
}

// A comment's length is a word of its own, since it may be too long for the opcode token's field.
void DxbcCodeWriter::EmitComment(std::string_view text) {
  code_.push_back(static_cast<uint32_t>(Op::kCustomData));
  // The length includes the opcode and this word itself: a text of three words gives 5.
  code_.push_back(2 + dxbc::TextWords(text));
  dxbc::AppendText(code_, text);
}

void DxbcCodeWriter::EmitSampleL(Dest d, Src address, uint32_t dimensions, Src resource,
                                 Src sampler, Src lod, dxbc::TexelOffset offset) {
  // The view's swizzle covers the components that the destination computes, so its positions line
  // up with the write mask.
  Instruct(Op::kSampleL)
      .Offset(offset)
      .Write(d)
      .Read(address, {FirstComponents(dimensions)})
      .ReadVector(resource, d.ComputedComponents())
      .Read(sampler)
      .Read(lod);
}

void DxbcCodeWriter::EmitSampleD(Dest d, Src address, uint32_t dimensions, Src resource,
                                 Src sampler, Src x_gradient, Src y_gradient,
                                 uint32_t gradient_dimensions, dxbc::TexelOffset offset) {
  // A gradient may have fewer components than the address, as for an array, whose layer has no
  // gradient. The swizzled form depends on the address: with more than one dimension it is used
  // even for a gradient of one component.
  const DxbcSrcOperand::Use gradient{.components = FirstComponents(gradient_dimensions),
                                     .force_swizzle = dimensions > 1};
  Instruct(Op::kSampleD)
      .Offset(offset)
      .Write(d)
      .Read(address, {FirstComponents(dimensions)})
      .ReadVector(resource, d.ComputedComponents())
      .Read(sampler)
      .Read(x_gradient, gradient)
      .Read(y_gradient, gradient);
}

void DxbcCodeWriter::EmitLod(Dest d, Src address, uint32_t dimensions, Src resource, Src sampler) {
  // The view is read without a forced swizzle here, so a destination of one component gets the
  // form that selects a single one.
  Instruct(Op::kLod)
      .Write(d)
      .Read(address, {FirstComponents(dimensions)})
      .Read(resource, {d.ComputedComponents()})
      .Read(sampler);
}

// Takes a mask instead of a number of dimensions, because the components may have gaps: 0xB reads
// x, y and w. The skipped position repeats the first component that is read.
void DxbcCodeWriter::EmitLd(Dest d, Src address, uint32_t address_mask, Src resource,
                            dxbc::TexelOffset offset) {
  Instruct(Op::kLd)
      .Offset(offset)
      .Write(d)
      .ReadVector(address, address_mask)
      .ReadVector(resource, d.ComputedComponents());
}

void DxbcCodeWriter::EmitLdMs(Dest d, Src address, uint32_t address_mask, Src resource, Src sample,
                              dxbc::TexelOffset offset) {
  Instruct(Op::kLdMs)
      .Offset(offset)
      .Write(d)
      .ReadVector(address, address_mask)
      .ReadVector(resource, d.ComputedComponents())
      .Read(sample, {.integer = true});
}

void DxbcCodeWriter::EmitLdUavTyped(Dest d, Src address, uint32_t dimensions, Src uav) {
  Instruct(Op::kLdUavTyped)
      .Write(d)
      .ReadVector(address, FirstComponents(dimensions))
      .ReadVector(uav, d.ComputedComponents());
}

void DxbcCodeWriter::EmitStoreUavTyped(Dest uav, Src address, uint32_t dimensions, Src value) {
  Instruct(Op::kStoreUavTyped)
      .Write(uav)
      .ReadVector(address, FirstComponents(dimensions))
      .Read(value, {uav.write_mask});
}

void DxbcCodeWriter::EmitLdRaw(Dest d, Src byte_address, Src view) {
  Instruct(Op::kLdRaw)
      .Write(d)
      .Read(byte_address, {.integer = true})
      .ReadVector(view, FirstComponents(std::popcount(d.write_mask)));
}

void DxbcCodeWriter::EmitStoreRaw(Dest uav, Src byte_address, Src value) {
  Instruct(Op::kStoreRaw)
      .Write(uav)
      .Read(byte_address, {.integer = true})
      .Read(value, {.components = uav.write_mask, .integer = true});
}

void DxbcCodeWriter::EmitAtomicOp(Op opcode, Dest uav, Src byte_address, Src value) {
  // The mask is cleared because the operand only names the view: with mask 0 its token carries no
  // component bits.
  Instruct(opcode)
      .Write(DxbcRegister{uav.address}.Mask(0))
      .Read(byte_address, {.integer = true})
      .Read(value, {.integer = true});
}

void DxbcCodeWriter::EmitEmitStream(Dest stream) { Instruct(Op::kEmitStream).Write(stream); }

void DxbcCodeWriter::EmitCutStream(Dest stream) { Instruct(Op::kCutStream).Write(stream); }

void DxbcCodeWriter::EmitUnaryOp(Op opcode, Dest d, Src a) {
  EmitComponentwise(opcode, {&d}, {&a});
  // CounterOf has no counter for moves, as it sees the opcode alone. A move that reads or writes
  // an indexable array counts as an array instruction, any other as a move.
  if (opcode != Op::kMov) return;
  const bool indexable = d.address.type == OperandType::kIndexableTemp ||
                         a.address.type == OperandType::kIndexableTemp;
  ++(indexable ? statistics_.array_instructions : statistics_.moves);
}

void DxbcCodeWriter::EmitBinaryOp(Op opcode, Dest d, Src a, Src b) {
  EmitComponentwise(opcode, {&d}, {&a, &b});
}

void DxbcCodeWriter::EmitTernaryOp(Op opcode, Dest d, Src a, Src b, Src c) {
  EmitComponentwise(opcode, {&d}, {&a, &b, &c});
}

void DxbcCodeWriter::EmitQuaternaryOp(Op opcode, Dest d, Src a, Src b, Src c, Src e) {
  EmitComponentwise(opcode, {&d}, {&a, &b, &c, &e});
}

void DxbcCodeWriter::EmitTwoDestUnaryOp(Op opcode, Dest d0, Dest d1, Src a) {
  EmitComponentwise(opcode, {&d0, &d1}, {&a});
}

void DxbcCodeWriter::EmitTwoDestBinaryOp(Op opcode, Dest d0, Dest d1, Src a, Src b) {
  EmitComponentwise(opcode, {&d0, &d1}, {&a, &b});
}

void DxbcCodeWriter::EmitConditionalOp(Op opcode, Src condition, bool non_zero) {
  // One opcode serves both tests: the bit set means that the condition holds when it is not zero,
  // the bit clear when it is zero.
  Instruct(opcode, non_zero ? kTestNonZero : 0).Read(condition, {.integer = true});
}

void DxbcCodeWriter::EmitPlainOp(Op opcode) { Instruct(opcode); }

void DxbcCodeWriter::EmitComponentwise(Op opcode,
                                       std::initializer_list<const DxbcDestOperand*> destinations,
                                       std::initializer_list<const DxbcSrcOperand*> sources) {
  // Each source is read in the components that at least one destination computes. If one
  // destination writes x and the other z, the mask is 0x5 and both are read. A null destination
  // adds nothing to it.
  DxbcSrcOperand::Use use{.integer = dxbc::ReadsIntegers(opcode)};
  uint32_t controls = 0;
  for (const DxbcDestOperand* destination : destinations) {
    use.components |= destination->ComputedComponents();
    // Saturation is one bit for the whole instruction, so a single destination that asks for it is
    // enough.
    if (destination->saturate) controls = kSaturate;
  }
  Statement instruction = Instruct(opcode, controls);
  // Destinations come before sources, each in the order of the list. The lists hold pointers to
  // the caller's parameters, which outlive this call.
  for (const DxbcDestOperand* destination : destinations) instruction.Write(*destination);
  for (const DxbcSrcOperand* source : sources) instruction.Read(*source, use);
}

void DxbcCodeWriter::EmitDotProduct(Op opcode, uint32_t dimensions, Dest d, Src a, Src b) {
  // A dot product reads by its dimensions and not by the write mask: with four dimensions it reads
  // x to w even when only x is written.
  const DxbcSrcOperand::Use use{FirstComponents(dimensions)};
  Instruct(opcode, d.saturate ? kSaturate : 0).Write(d).Read(a, use).Read(b, use);
}

}  // namespace zub::graphics
