// Writes a shader's token stream: a call for each declaration and instruction.
//
//   a.EmitMul(Saturate(r["xy"]), Input(0), {0.5f, 2.0f});  // mul_sat r0.xy, v0, l(0.5, 2.0)
//
// What a shader has to declare is known once its instructions are: generators keep two writers, on
// two arrays and one record of statistics, and container.h joins them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

#include "zub/graphics/dxbc/container.h"
#include "zub/graphics/dxbc/operand.h"
#include "zub/graphics/dxbc/tokens.h"

namespace zub::graphics {

// Appends the tokens of a model 5.1 shader to a vector that the caller owns, with a record of
// statistics beside it. Most named calls only pick an opcode and hand their operands to one of the
// shape functions, which callers may also use directly. The order of calls is the order of the
// program, so whoever opens an if, a loop or a switch has to close it with the matching end call.
// The writer's only members are two references, so it keeps no list of open blocks.
class DxbcCodeWriter {
  using Dest = const DxbcDestOperand&;
  using Src = const DxbcSrcOperand&;
  using Op = dxbc::Opcode;

 public:
  // Both arguments are kept by reference and have to outlive the writer.
  DxbcCodeWriter(std::vector<uint32_t>& code, DxbcStatistics& statistics)
      : code_(code), statistics_(statistics) {}

  // Declarations. Those that answer give the position of their count in the code.
  void EmitDclGlobalFlags(uint32_t flags);
  // `vectors` counts registers of four words. With the default access the shader may index the
  // buffer by literals only; an index from a register needs dynamic access.
  void EmitDclConstantBuffer(dxbc::Range range, uint32_t vectors,
                             dxbc::ConstantAccess access = dxbc::ConstantAccess::kImmediate);
  void EmitDclSampler(dxbc::Range range);
  void EmitDclResource(dxbc::Range range, dxbc::ResourceDimension dimension, dxbc::ReturnType type);
  void EmitDclResourceRaw(dxbc::Range range);
  void EmitDclUavTyped(dxbc::Range range, dxbc::ResourceDimension dimension, dxbc::ReturnType type,
                       uint32_t flags = 0);
  void EmitDclUavRaw(dxbc::Range range);
  void EmitDclInput(Dest input);
  // Sgv is for values that the hardware generates, such as a vertex index; Siv is for values that
  // it also interprets, such as a position.
  void EmitDclInputSgv(Dest input, dxbc::SystemValue value);
  void EmitDclInputSiv(Dest input, dxbc::SystemValue value);
  void EmitDclInputPs(dxbc::Interpolation interpolation, Dest input);
  void EmitDclInputPsSgv(Dest input, dxbc::SystemValue value);
  void EmitDclInputPsSiv(dxbc::Interpolation interpolation, Dest input, dxbc::SystemValue value);
  void EmitDclOutput(Dest output);
  void EmitDclOutputSiv(Dest output, dxbc::SystemValue value);
  void EmitDclOutputs(std::span<const dxbc::SignatureElement> signature);
  // The count may be a placeholder until the instructions are written, and then be replaced at the
  // returned position. That is an index and not a pointer, so it survives growth of the vector,
  // but not an insertion in front of it.
  size_t EmitDclTemps(uint32_t count);
  // Unlike plain temporaries, the elements of such an array can be addressed by a register.
  void EmitDclIndexableTemp(uint32_t array, uint32_t elements, uint32_t components);
  void EmitDclInputControlPointCount(uint32_t count);
  void EmitDclTessellatorDomain(dxbc::TessellatorDomain domain);
  void EmitDclInputPrimitive(dxbc::InputPrimitive primitive);
  void EmitDclStream(Dest stream);
  void EmitDclOutputTopology(dxbc::OutputTopology topology);
  size_t EmitDclMaxOutputVertexCount(uint32_t count);
  void EmitDclThreadGroup(uint32_t x, uint32_t y, uint32_t z);

  // Shows in disassembly.
  void EmitComment(std::string_view text);

  // Flow. A condition is the first component of its swizzle.
  void EmitIfNz(Src condition) { EmitConditionalOp(Op::kIf, condition, true); }
  // The test looks at bits and not at a float's value: -0.0 is 0x80000000 and so counts as
  // non-zero.
  void EmitIfZ(Src condition) { EmitConditionalOp(Op::kIf, condition, false); }
  void EmitIf(bool non_zero, Src condition) { EmitConditionalOp(Op::kIf, condition, non_zero); }
  void EmitElse() { EmitPlainOp(Op::kElse); }
  void EmitEndIf() { EmitPlainOp(Op::kEndIf); }
  void EmitLoop() { EmitPlainOp(Op::kLoop); }
  void EmitBreak() { EmitPlainOp(Op::kBreak); }
  void EmitContinue() { EmitPlainOp(Op::kContinue); }
  void EmitEndLoop() { EmitPlainOp(Op::kEndLoop); }
  // Switch and case have no test for zero, so the false passed here and below selects nothing.
  void EmitSwitch(Src selector) { EmitConditionalOp(Op::kSwitch, selector, false); }
  void EmitCase(Src literal) { EmitConditionalOp(Op::kCase, literal, false); }
  void EmitDefault() { EmitPlainOp(Op::kDefault); }
  void EmitEndSwitch() { EmitPlainOp(Op::kEndSwitch); }
  void EmitRet() { EmitPlainOp(Op::kRet); }
  void EmitRetcNz(Src condition) { EmitConditionalOp(Op::kRetc, condition, true); }
  void EmitRetcZ(Src condition) { EmitConditionalOp(Op::kRetc, condition, false); }
  void EmitDiscardNz(Src condition) { EmitConditionalOp(Op::kDiscard, condition, true); }
  void EmitDiscardZ(Src condition) { EmitConditionalOp(Op::kDiscard, condition, false); }

  // Moves keep every bit.
  void EmitMov(Dest d, Src a) { EmitUnaryOp(Op::kMov, d, a); }
  // Each component chooses for itself, a where the test has any bit set and b elsewhere. A test of
  // (all ones, 0) with a = (1, 2) and b = (3, 4) gives (1, 4).
  void EmitMovc(Dest d, Src test, Src a, Src b) { EmitTernaryOp(Op::kMovc, d, test, a, b); }

  // Floats. Comparisons give 0 or all ones; min and max prefer a number to NaN.
  void EmitAdd(Dest d, Src a, Src b) { EmitBinaryOp(Op::kAdd, d, a, b); }
  void EmitMul(Dest d, Src a, Src b) { EmitBinaryOp(Op::kMul, d, a, b); }
  void EmitDiv(Dest d, Src a, Src b) { EmitBinaryOp(Op::kDiv, d, a, b); }
  void EmitMin(Dest d, Src a, Src b) { EmitBinaryOp(Op::kMin, d, a, b); }
  void EmitMax(Dest d, Src a, Src b) { EmitBinaryOp(Op::kMax, d, a, b); }
  void EmitEq(Dest d, Src a, Src b) { EmitBinaryOp(Op::kEq, d, a, b); }
  // This is the one comparison that holds for NaN; the others give 0, so Ge is not the inverse of
  // Lt. For a > b, call EmitLt with the sources swapped.
  void EmitNe(Dest d, Src a, Src b) { EmitBinaryOp(Op::kNe, d, a, b); }
  void EmitLt(Dest d, Src a, Src b) { EmitBinaryOp(Op::kLt, d, a, b); }
  void EmitGe(Dest d, Src a, Src b) { EmitBinaryOp(Op::kGe, d, a, b); }
  void EmitMad(Dest d, Src a, Src b, Src c) { EmitTernaryOp(Op::kMad, d, a, b, c); }
  // The fraction is measured from the floor, so -0.25 gives 0.75.
  void EmitFrc(Dest d, Src a) { EmitUnaryOp(Op::kFrc, d, a); }
  // The three round to nearest even, down, and towards zero: -2.5 gives -2, -3 and -2, while -1.7
  // gives -2, -2 and -1.
  void EmitRoundNe(Dest d, Src a) { EmitUnaryOp(Op::kRoundNe, d, a); }
  void EmitRoundNi(Dest d, Src a) { EmitUnaryOp(Op::kRoundNi, d, a); }
  void EmitRoundZ(Dest d, Src a) { EmitUnaryOp(Op::kRoundZ, d, a); }
  // Exp and Log are to base 2: Exp of 3 is 8.
  void EmitExp(Dest d, Src a) { EmitUnaryOp(Op::kExp, d, a); }
  void EmitLog(Dest d, Src a) { EmitUnaryOp(Op::kLog, d, a); }
  void EmitRcp(Dest d, Src a) { EmitUnaryOp(Op::kRcp, d, a); }
  void EmitRsq(Dest d, Src a) { EmitUnaryOp(Op::kRsq, d, a); }
  void EmitSqrt(Dest d, Src a) { EmitUnaryOp(Op::kSqrt, d, a); }
  // Derivatives are differences within a block of 2x2 pixels, so they belong in pixel shaders. A
  // coarse one may be the same for the whole block.
  void EmitDerivRtxCoarse(Dest d, Src a) { EmitUnaryOp(Op::kDerivRtxCoarse, d, a); }
  void EmitDerivRtyCoarse(Dest d, Src a) { EmitUnaryOp(Op::kDerivRtyCoarse, d, a); }
  void EmitDerivRtxFine(Dest d, Src a) { EmitUnaryOp(Op::kDerivRtxFine, d, a); }
  // The one sum goes to every component in the destination's mask. The mask therefore can't tell
  // how many source components are read, and the dimensions are passed instead.
  void EmitDp2(Dest d, Src a, Src b) { EmitDotProduct(Op::kDp2, 2, d, a, b); }
  void EmitDp4(Dest d, Src a, Src b) { EmitDotProduct(Op::kDp4, 4, d, a, b); }
  void EmitSinCos(Dest sine, Dest cosine, Src a) {
    EmitTwoDestUnaryOp(Op::kSinCos, sine, cosine, a);
  }

  // Signed integers.
  void EmitIAdd(Dest d, Src a, Src b) { EmitBinaryOp(Op::kIAdd, d, a, b); }
  void EmitIMin(Dest d, Src a, Src b) { EmitBinaryOp(Op::kIMin, d, a, b); }
  void EmitIMax(Dest d, Src a, Src b) { EmitBinaryOp(Op::kIMax, d, a, b); }
  void EmitIEq(Dest d, Src a, Src b) { EmitBinaryOp(Op::kIEq, d, a, b); }
  void EmitINe(Dest d, Src a, Src b) { EmitBinaryOp(Op::kINe, d, a, b); }
  void EmitILt(Dest d, Src a, Src b) { EmitBinaryOp(Op::kILt, d, a, b); }
  // Shifts use the low five bits of the amount: shifting by 32 leaves the value unchanged and does
  // not clear it.
  void EmitIShl(Dest d, Src a, Src b) { EmitBinaryOp(Op::kIShl, d, a, b); }
  void EmitIMad(Dest d, Src a, Src b, Src c) { EmitTernaryOp(Op::kIMad, d, a, b, c); }

  // Unsigned integers.
  void EmitUMin(Dest d, Src a, Src b) { EmitBinaryOp(Op::kUMin, d, a, b); }
  void EmitUMax(Dest d, Src a, Src b) { EmitBinaryOp(Op::kUMax, d, a, b); }
  void EmitULt(Dest d, Src a, Src b) { EmitBinaryOp(Op::kULt, d, a, b); }
  void EmitUGe(Dest d, Src a, Src b) { EmitBinaryOp(Op::kUGe, d, a, b); }
  void EmitUShr(Dest d, Src a, Src b) { EmitBinaryOp(Op::kUShr, d, a, b); }
  void EmitUMad(Dest d, Src a, Src b, Src c) { EmitTernaryOp(Op::kUMad, d, a, b, c); }
  // The high word comes first: 0x80000000 times 4 gives high 2 and low 0.
  void EmitUMul(Dest high, Dest low, Src a, Src b) {
    EmitTwoDestBinaryOp(Op::kUMul, high, low, a, b);
  }
  // 17 by 5 gives 3 and 2. Division by zero sets both results to all ones.
  void EmitUDiv(Dest quotient, Dest remainder, Src a, Src b) {
    EmitTwoDestBinaryOp(Op::kUDiv, quotient, remainder, a, b);
  }

  // Bits. EmitFirstBitHi counts from the top.
  void EmitAnd(Dest d, Src a, Src b) { EmitBinaryOp(Op::kAnd, d, a, b); }
  void EmitOr(Dest d, Src a, Src b) { EmitBinaryOp(Op::kOr, d, a, b); }
  void EmitXor(Dest d, Src a, Src b) { EmitBinaryOp(Op::kXor, d, a, b); }
  void EmitNot(Dest d, Src a) { EmitUnaryOp(Op::kNot, d, a); }
  void EmitBfRev(Dest d, Src a) { EmitUnaryOp(Op::kBfRev, d, a); }
  // 0x00010000 gives 15, and 31 - 15 = 16 is the bit's usual number. A source of 0 gives all ones,
  // which has to be handled before subtracting.
  void EmitFirstBitHi(Dest d, Src a) { EmitUnaryOp(Op::kFirstBitHi, d, a); }
  void EmitFirstBitLo(Dest d, Src a) { EmitUnaryOp(Op::kFirstBitLo, d, a); }
  // Width 8 and offset 4 take 0xBC from 0xABCD. Only five bits of the width count, so 32 acts as 0
  // and gives 0.
  void EmitUBfe(Dest d, Src width, Src offset, Src a) {
    EmitTernaryOp(Op::kUBfe, d, width, offset, a);
  }
  // As above, but the field's top bit is extended: the same 0xBC becomes -68.
  void EmitIBfe(Dest d, Src width, Src offset, Src a) {
    EmitTernaryOp(Op::kIBfe, d, width, offset, a);
  }
  // Width 8, offset 8 and field 0xAB turn 0x11223344 into 0x1122AB44. A width of 32 acts as 0 and
  // returns `into` unchanged.
  void EmitBfi(Dest d, Src width, Src offset, Src field, Src into) {
    EmitQuaternaryOp(Op::kBfi, d, width, offset, field, into);
  }

  // Conversions.
  void EmitFtoI(Dest d, Src a) { EmitUnaryOp(Op::kFtoI, d, a); }
  // FtoI and FtoU cut towards zero, clamp to the range and turn NaN into 0: -1.5 gives -1 signed,
  // but 0 unsigned.
  void EmitFtoU(Dest d, Src a) { EmitUnaryOp(Op::kFtoU, d, a); }
  void EmitItoF(Dest d, Src a) { EmitUnaryOp(Op::kItoF, d, a); }
  void EmitUtoF(Dest d, Src a) { EmitUnaryOp(Op::kUtoF, d, a); }
  // The half stands in the low 16 bits with zeros above, so 1.0 gives 0x3C00.
  void EmitF32toF16(Dest d, Src a) { EmitUnaryOp(Op::kF32toF16, d, a); }
  void EmitF16toF32(Dest d, Src a) { EmitUnaryOp(Op::kF16toF32, d, a); }

  // Textures. `dimensions` tells how many components of the address or the gradients are read;
  // loads take a mask instead, since the level of a texel stands in w.
  void EmitSampleL(Dest d, Src address, uint32_t dimensions, Src resource, Src sampler, Src lod,
                   dxbc::TexelOffset offset = {});
  // The two counts can differ: an array of 2D textures has three address components, the layer
  // among them, but gradients of two.
  void EmitSampleD(Dest d, Src address, uint32_t dimensions, Src resource, Src sampler,
                   Src x_gradient, Src y_gradient, uint32_t gradient_dimensions,
                   dxbc::TexelOffset offset = {});
  // Gives the clamped level in x and the unclamped one in y. It needs derivatives, hence a pixel
  // shader.
  void EmitLod(Dest d, Src address, uint32_t dimensions, Src resource, Src sampler);
  // For a 2D texture the mask is 0b1011: x, y and the level in w.
  void EmitLd(Dest d, Src address, uint32_t address_mask, Src resource,
              dxbc::TexelOffset offset = {});
  void EmitLdMs(Dest d, Src address, uint32_t address_mask, Src resource, Src sample,
                dxbc::TexelOffset offset = {});

  // Memory. The mask of a view that is written tells how many words are.
  void EmitLdUavTyped(Dest d, Src address, uint32_t dimensions, Src uav);
  void EmitStoreUavTyped(Dest uav, Src address, uint32_t dimensions, Src value);
  // Raw addresses have to be multiples of 4, in loads and stores alike: word 3 is at 12.
  void EmitLdRaw(Dest d, Src byte_address, Src view);
  void EmitStoreRaw(Dest uav, Src byte_address, Src value);
  // These atomics do not return the old value.
  void EmitAtomicAnd(Dest uav, Src byte_address, Src value) {
    EmitAtomicOp(Op::kAtomicAnd, uav, byte_address, value);
  }
  void EmitAtomicOr(Dest uav, Src byte_address, Src value) {
    EmitAtomicOp(Op::kAtomicOr, uav, byte_address, value);
  }

  // Geometry.
  void EmitEmitStream(Dest stream);
  // Ends the current strip, so the next emitted vertex starts a new one.
  void EmitCutStream(Dest stream);

  // The shapes of instructions, for callers who take the opcode from a table.
  void EmitUnaryOp(Op opcode, Dest d, Src a);
  // The opcode has to take exactly the operands of the shape; the parameter's type does not
  // enforce this.
  void EmitBinaryOp(Op opcode, Dest d, Src a, Src b);
  void EmitTernaryOp(Op opcode, Dest d, Src a, Src b, Src c);
  void EmitQuaternaryOp(Op opcode, Dest d, Src a, Src b, Src c, Src e);
  void EmitTwoDestUnaryOp(Op opcode, Dest d0, Dest d1, Src a);
  void EmitTwoDestBinaryOp(Op opcode, Dest d0, Dest d1, Src a, Src b);
  void EmitConditionalOp(Op opcode, Src condition, bool non_zero);

 private:
  class Statement;

  Statement Declare(Op opcode, uint32_t controls = 0);
  Statement Instruct(Op opcode, uint32_t controls = 0);
  void EmitPlainOp(Op opcode);
  // The lists hold pointers because an initializer list cannot hold references. The operands are
  // borrowed for the call.
  void EmitComponentwise(Op opcode, std::initializer_list<const DxbcDestOperand*> destinations,
                         std::initializer_list<const DxbcSrcOperand*> sources);
  void EmitDotProduct(Op opcode, uint32_t dimensions, Dest d, Src a, Src b);
  void EmitAtomicOp(Op opcode, Dest uav, Src byte_address, Src value);

  std::vector<uint32_t>& code_;
  DxbcStatistics& statistics_;
};

}  // namespace zub::graphics
