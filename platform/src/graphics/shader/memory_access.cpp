/*
 * Translates instructions that reach textures, typed views and raw buffers into SPIR-V. Emit
 * chooses the handler by opcode; the handler reads addresses and values through the operands, gets
 * the image or the buffer word from the resources, and emits the access. Texture results pass
 * through one common step that applies swizzle and mask, while raw buffers are handled word by
 * word with a range check on each. Formats and dimensions come from the texture's declaration, not
 * from the instruction.
 */
#include "shader/memory_access.h"

#include <array>
#include <bit>

#include "shader/registers.h"

namespace platform::shader {

using spv::Op;

namespace {

constexpr uint32_t kWordSize = 4;
// SPIR-V wants the alignment itself as a further operand behind this flag, so kWordSize follows it
// in loads and stores.
constexpr auto kAligned = static_cast<uint32_t>(spv::MemoryAccessMask::Aligned);

constexpr uint32_t Number(spv::ImageOperandsMask mask) { return static_cast<uint32_t>(mask); }

// A mask of the lowest components: a count of 3 gives 0b111.
constexpr uint8_t FirstComponents(uint32_t count) { return (1 << count) - 1; }

constexpr uint32_t CoordinateCount(ViewDimension dimension) {
  switch (dimension) {
    case ViewDimension::kBuffer:
      return 1;
    case ViewDimension::k2D:
    case ViewDimension::k2DMultisampled:
      return 2;
    // Arrays land here as well: x, y and the layer make three.
    default:
      return 3;
  }
}

// The layer of an array has no gradient and no offset.
constexpr uint32_t DirectionCount(ViewDimension dimension) {
  return dimension == ViewDimension::k2DArray ? 2 : CoordinateCount(dimension);
}

constexpr Kind KindOf(ComponentType components) {
  switch (components) {
    case ComponentType::kFloat:
      return Kind::kFloat;
    case ComponentType::kSint:
      return Kind::kInt;
    default:
      return Kind::kUint;
  }
}

bool HasOffset(const Instruction& instruction) {
  return instruction.texel_offset != std::array<int8_t, 3>{};
}

}  // namespace

// False means that the opcode is not handled here and nothing was emitted. A read whose
// destination mask is empty emits nothing either, but counts as handled.
bool MemoryAccess::Emit(const Instruction& instruction) {
  const bool has_result = instruction.operands[0].mask != 0;
  switch (instruction.opcode) {
    case Opcode::kSampleL:
    case Opcode::kSampleD:
      if (has_result) Sample(instruction);
      return true;
    case Opcode::kLod:
      if (has_result) QueryLod(instruction);
      return true;
    case Opcode::kLd:
    case Opcode::kLdMs:
    case Opcode::kLdUavTyped:
      if (has_result) LoadTexel(instruction);
      return true;
    case Opcode::kLdRaw:
      if (has_result) LoadRaw(instruction);
      return true;
    case Opcode::kStoreUavTyped:
      StoreTexel(instruction);
      return true;
    case Opcode::kStoreRaw:
      StoreRaw(instruction);
      return true;
    case Opcode::kAtomicAnd:
      ChangeRaw(Op::OpAtomicAnd, instruction);
      return true;
    case Opcode::kAtomicOr:
      ChangeRaw(Op::OpAtomicOr, instruction);
      return true;
    default:
      return false;
  }
}

// Picks the components that the destination wants of what the texture, operand 2, gave.
void MemoryAccess::WriteTexel(const Instruction& instruction, Id texel, Kind kind) {
  const Operand& destination = instruction.operands[0];
  // The value goes through Kind::kUint whatever the texture holds, so that one path serves float,
  // signed and unsigned texels. It needs four components, because the swizzle may pick any of
  // them.
  operands_.Write(destination,
                  SelectComponents(b_, operands_.Cast(texel, kind, Kind::kUint, 4),
                                   destination.mask, instruction.operands[2].swizzle),
                  Kind::kBits, instruction.saturate);
}

Texture MemoryAccess::LoadTexture(const Operand& operand) {
  return resources_.LoadTexture(operand, operands_.IndexValue(operand.indices[1]));
}

// SPIR-V requires an OpSampledImage to stand in the same block as its use, so it is made anew for
// each instruction and must not be kept.
Id MemoryAccess::SampledImage(const Texture& texture, const Operand& sampler) {
  return b_.Emit(
      Op::OpSampledImage, b_.Type(Op::OpTypeSampledImage, {texture.image_type}),
      {texture.image, resources_.LoadSampler(sampler, operands_.IndexValue(sampler.indices[1]))});
}

Id MemoryAccess::TexelOffset(const Instruction& instruction, uint32_t count) {
  Words parts;
  for (uint32_t i = 0; i < count; ++i) {
    // Constants, because ConstOffset accepts nothing else.
    parts.push_back(b_.Constant(int32_t{instruction.texel_offset[i]}));
  }
  return b_.ConstantComposite(b_.Int(count), parts);
}

void MemoryAccess::Sample(const Instruction& instruction) {
  const auto& operands = instruction.operands;
  const Texture texture = LoadTexture(operands[2]);
  const ViewDimension dimension = texture.declaration->dimension;
  const uint8_t directions = FirstComponents(DirectionCount(dimension));
  Words arguments{
      SampledImage(texture, operands[3]),
      operands_.Read(operands[1], FirstComponents(CoordinateCount(dimension)), Kind::kFloat)};
  // The place of the flags word, kept so that the offset's flag can be added once the other
  // arguments stand behind it.
  const size_t flags = arguments.size();
  if (instruction.opcode == Opcode::kSampleL) {
    arguments.push_back(Number(spv::ImageOperandsMask::Lod));
    arguments.push_back(operands_.Read(operands[4], 1, Kind::kFloat));
  } else {
    arguments.push_back(Number(spv::ImageOperandsMask::Grad));
    arguments.push_back(operands_.Read(operands[4], directions, Kind::kFloat));
    arguments.push_back(operands_.Read(operands[5], directions, Kind::kFloat));
  }
  // The arguments must follow in the order of their flag bits, so the offset comes after the level
  // or the gradients. SPIR-V allows no offset on cubes.
  if (HasOffset(instruction) && dimension != ViewDimension::kCube) {
    arguments[flags] |= Number(spv::ImageOperandsMask::ConstOffset);
    arguments.push_back(TexelOffset(instruction, DirectionCount(dimension)));
  }
  const Kind kind = KindOf(texture.declaration->components);
  WriteTexel(instruction,
             b_.Emit(Op::OpImageSampleExplicitLod, operands_.TypeOf(kind, 4), arguments), kind);
}

// x: the level that would be read, y: the same before it is clamped.
void MemoryAccess::QueryLod(const Instruction& instruction) {
  const auto& operands = instruction.operands;
  // The query depends on derivatives between neighbouring pixels, which other stages lack. They
  // get zeros, one for each component in the mask: 0b1011 makes three.
  if (program_.stage != Stage::kPixel) {
    const uint32_t count = std::popcount(operands[0].mask);
    return operands_.Write(operands[0], b_.Constant(0u, count), Kind::kUint);
  }
  b_.Capability(spv::Capability::ImageQuery);
  const Texture texture = LoadTexture(operands[2]);
  // The layer is left out, as the query takes directions only.
  const uint8_t directions = FirstComponents(DirectionCount(texture.declaration->dimension));
  const Id levels = b_.Emit(
      Op::OpImageQueryLod, b_.Float(2),
      {SampledImage(texture, operands[3]), operands_.Read(operands[1], directions, Kind::kFloat)});
  const Id zero = b_.Constant(0.0f);
  // The query gives two values. The zeros fill z and w, since WriteTexel expects four components.
  WriteTexel(instruction, b_.Construct(b_.Float(4), {levels, zero, zero}), Kind::kFloat);
}

void MemoryAccess::LoadTexel(const Instruction& instruction) {
  const auto& operands = instruction.operands;
  const Texture texture = LoadTexture(operands[2]);
  const ViewDimension dimension = texture.declaration->dimension;
  const uint32_t count = CoordinateCount(dimension);
  Id coordinates = operands_.Read(operands[1], FirstComponents(count), Kind::kInt);
  // Added to the coordinates by hand, so the same code serves fetches and image reads: (10, 20)
  // with the offset (-1, 1) reads (9, 21).
  if (HasOffset(instruction)) {
    coordinates =
        b_.Emit(Op::OpIAdd, b_.Int(count), {coordinates, TexelOffset(instruction, count)});
  }
  Words arguments{texture.image, coordinates};
  Op op = Op::OpImageFetch;
  // Typed views are read as storage images, which take no level. The capability is needed when the
  // image's type names no format.
  if (instruction.opcode == Opcode::kLdUavTyped) {
    op = Op::OpImageRead;
    if (!HoldsWords(*texture.declaration)) {
      b_.Capability(spv::Capability::StorageImageReadWithoutFormat);
    }
  } else if (dimension == ViewDimension::k2DMultisampled) {
    arguments.push_back(Number(spv::ImageOperandsMask::Sample));
    arguments.push_back(operands_.Read(operands[3], 1, Kind::kInt));
  } else if (dimension != ViewDimension::kBuffer) {
    // The level comes in the address's fourth component, behind up to three coordinates. Buffers
    // have no levels, and multisampled textures take a sample number instead.
    constexpr uint8_t kLevel = 0x8;
    arguments.push_back(Number(spv::ImageOperandsMask::Lod));
    arguments.push_back(operands_.Read(operands[1], kLevel, Kind::kInt));
  }
  const Kind kind = KindOf(texture.declaration->components);
  WriteTexel(instruction, b_.Emit(op, operands_.TypeOf(kind, 4), arguments), kind);
}

// The texture is operand 0 here, not 2. All four components are written, and the value is read in
// the kind that the view declares, since the image's type must match it.
void MemoryAccess::StoreTexel(const Instruction& instruction) {
  const auto& operands = instruction.operands;
  const Texture texture = LoadTexture(operands[0]);
  const uint8_t coordinates = FirstComponents(CoordinateCount(texture.declaration->dimension));
  b_.EmitVoid(
      Op::OpImageWrite,
      {texture.image, operands_.Read(operands[1], coordinates, Kind::kInt),
       operands_.Read(operands[2], kAllComponents, KindOf(texture.declaration->components))});
}

// A raw buffer's byte address as the number of a word.
Id MemoryAccess::WordIndex(const Operand& address) {
  // Byte 20 is word 5. The lowest two bits drop out, so an address between words means the word
  // that it lies in.
  return b_.Emit(Op::OpShiftRightLogical, b_.Uint(),
                 {operands_.Read(address, 1, Kind::kUint), b_.Constant(2u)});
}

Resources::Word MemoryAccess::RawWord(const Operand& buffer, Id first, uint32_t number) {
  return resources_.RawWord(buffer, b_.Emit(Op::OpIAdd, b_.Uint(), {first, b_.Constant(number)}));
}

// The swizzle picks which words are read, not components of a finished vector. With the mask
// 0b0101 and a plain swizzle, the words at first and first + 2 are loaded, and the result has two
// components.
void MemoryAccess::LoadRaw(const Instruction& instruction) {
  const Operand& destination = instruction.operands[0];
  const Operand& buffer = instruction.operands[2];
  const Id first = WordIndex(instruction.operands[1]);
  Words parts;
  for (uint32_t i = 0; i < 4; ++i) {
    if (!(destination.mask >> i & 1)) continue;
    const Resources::Word word = RawWord(buffer, first, buffer.swizzle[i]);
    const Id value = b_.Emit(Op::OpLoad, b_.Uint(), {word.address, kAligned, kWordSize});
    // The load itself runs in either case; the select then puts zero in place of a word out of
    // range. Each word is judged alone, so a read across the end keeps its valid part.
    parts.push_back(b_.Emit(Op::OpSelect, b_.Uint(), {word.in_range, value, b_.Constant(0u)}));
  }
  operands_.Write(destination, b_.Construct(b_.Uint(parts.size()), parts), Kind::kUint);
}

void MemoryAccess::StoreRaw(const Instruction& instruction) {
  const Operand& buffer = instruction.operands[0];
  const uint32_t count = std::popcount(buffer.mask);
  if (count == 0) return;
  const Id first = WordIndex(instruction.operands[1]);
  // The read packs the chosen components together, so value i belongs to word first + i.
  const Id values = operands_.Read(instruction.operands[2], buffer.mask, Kind::kUint);
  for (uint32_t i = 0; i < count; ++i) {
    const Id value = b_.Extract(b_.Uint(), values, count, i);
    const Resources::Word word = RawWord(buffer, first, i);
    // A store cannot be undone by a select afterwards as a load's result can, so it has to stand
    // in a branch.
    b_.When(word.in_range, [&] {
      b_.EmitVoid(Op::OpStore, {word.address, value, kAligned, kWordSize});
    });
  }
}

void MemoryAccess::ChangeRaw(Op op, const Instruction& instruction) {
  const auto& operands = instruction.operands;
  const Resources::Word word = resources_.RawWord(operands[0], WordIndex(operands[1]));
  const Id value = operands_.Read(operands[2], 1, Kind::kUint);
  // Scope and memory semantics are ids of constants in SPIR-V, not literal numbers. Zero semantics
  // make the change atomic but order no other memory accesses around it.
  const Id device = b_.Constant(static_cast<uint32_t>(spv::Scope::Device));
  const Id relaxed = b_.Constant(0u);
  // The old value that the atomic returns is dropped. Out of range, nothing is changed.
  b_.When(word.in_range, [&] { b_.Emit(op, b_.Uint(), {word.address, device, relaxed, value}); });
}

}  // namespace platform::shader
