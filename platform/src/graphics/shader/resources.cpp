/*
 * Declares a shader's resources in SPIR-V and emits the code that reaches them. The constructor
 * declares everything: descriptors for most resources, and push constants that hold the addresses
 * of raw buffers and the starts of descriptor ranges. The Load methods and RawWord come later,
 * find a resource by its operand and emit the access. Indices from the shader are bounded in the
 * emitted code before they are used.
 */
#include "shader/resources.h"

#include <spirv/unified1/GLSL.std.450.h>

#include <algorithm>
#include <cstddef>

namespace platform::shader {

using spv::Decoration;
using spv::Op;
using spv::StorageClass;

namespace {

constexpr uint32_t kVectorSize = 16;
constexpr uint32_t kWordSize = 4;

constexpr uint32_t Number(auto value) { return static_cast<uint32_t>(value); }

}  // namespace

// Entry i of `program.resources`, `resources_` and `bindings` is the same resource. Find and
// DeclarePushConstants rely on this, so `bindings` has to be empty on entry. The entries point at
// the declarations, which therefore must not move afterwards.
Resources::Resources(SpirvBuilder& builder, const Program& program, const Options& options,
                     std::vector<Binding>& bindings)
    : b_(builder), program_(program) {
  uint32_t next_binding = options.first_binding;
  for (const ResourceDeclaration& declaration : program.resources) {
    Resource& resource = resources_.emplace_back(Resource{&declaration, TypeOf(declaration)});
    Binding& binding = bindings.emplace_back(Binding{
        .registers = declaration.registers,
        .type = resource.binding,
        .dimension = declaration.dimension,
        .components = declaration.components,
        .space = declaration.space,
        .register_index = declaration.first_register,
        .size = declaration.vectors * kVectorSize,
    });
    // `place` has two meanings: a binding number here, or an offset in the push constants, which
    // DeclarePushConstants fills in for raw buffers and arrays.
    if (!PushedSize(binding.type)) binding.place = next_binding++;
    // A raw buffer is reached through its address and has no descriptor.
    if (!declaration.raw) DeclareDescriptor(resource, binding.place);
  }
  DeclarePushConstants(options.push_offset, bindings);
}

// The order matters: a raw buffer is one whatever its register class, and a range is an array
// whatever its dimension. Only single resources are told apart by class and dimension.
BindingType Resources::TypeOf(const ResourceDeclaration& declaration) const {
  if (declaration.raw) return BindingType::kRawBuffer;
  if (declaration.is_range()) {
    return declaration.registers == RegisterClass::kSampler ? BindingType::kSamplerArray
                                                            : BindingType::kTextureArray;
  }
  const bool is_buffer = declaration.dimension == ViewDimension::kBuffer;
  switch (declaration.registers) {
    case RegisterClass::kConstantBuffer:
      return BindingType::kUniformBuffer;
    case RegisterClass::kSampler:
      return BindingType::kSampler;
    case RegisterClass::kResource:
      return is_buffer ? BindingType::kUniformTexelBuffer : BindingType::kSampledImage;
    case RegisterClass::kUnorderedAccess:
      break;
  }
  return is_buffer ? BindingType::kStorageTexelBuffer : BindingType::kStorageImage;
}

void Resources::DeclareConstantBuffer(Resource& resource) {
  // SPIR-V does not allow an array of length 0, so an empty buffer is declared with one row.
  // LoadConstant still compares with the declared 0 and gives zeros.
  const uint32_t element[] = {b_.Uint(4), b_.Constant(std::max(resource.declaration->vectors, 1u))};
  const Id vectors = b_.NewType(Op::OpTypeArray, element);
  b_.Decorate(vectors, Decoration::ArrayStride, {kVectorSize});
  const uint32_t members[] = {vectors};
  const Id block = b_.NewType(Op::OpTypeStruct, members);
  b_.Decorate(block, Decoration::Block);
  b_.DecorateMember(block, 0, Decoration::Offset, {0});
  resource.variable = b_.Global(StorageClass::Uniform, block);
}

// The ranges of a kind are all variables of one binding, whatever their textures' dimensions.
void Resources::DeclareDescriptor(Resource& resource, uint32_t place) {
  const ResourceDeclaration& declaration = *resource.declaration;
  const bool is_array = IsArray(resource.binding);
  if (declaration.registers == RegisterClass::kConstantBuffer) {
    DeclareConstantBuffer(resource);
  } else {
    // Kept for LoadDescriptor, which needs the type of one element and not that of the array.
    // Constant buffers do without it, as LoadConstant reads single rows.
    resource.type = declaration.registers == RegisterClass::kSampler
                        ? b_.Type(Op::OpTypeSampler, {})
                        : ImageType(declaration);
    resource.variable =
        b_.Global(StorageClass::UniformConstant,
                  is_array ? b_.Type(Op::OpTypeRuntimeArray, {resource.type}) : resource.type);
  }
  if (is_array) {
    b_.Capability(spv::Capability::RuntimeDescriptorArray);
    b_.Capability(spv::Capability::SampledImageArrayDynamicIndexing);
  }
  if (declaration.is_ordered) b_.Decorate(resource.variable, Decoration::Coherent);
  // An array is binding 0 in the set of its kind; a single resource is in set 0 under its own
  // number.
  b_.Decorate(resource.variable, Decoration::DescriptorSet,
              {is_array ? SetNumberOf(ArrayKindOf(resource.binding)) : 0});
  b_.Decorate(resource.variable, Decoration::Binding, {is_array ? 0 : place});
}

Id Resources::ImageType(const ResourceDeclaration& declaration) {
  const bool is_storage = declaration.registers == RegisterClass::kUnorderedAccess;
  spv::Dim dimension = spv::Dim::Dim2D;
  switch (declaration.dimension) {
    case ViewDimension::kBuffer:
      dimension = spv::Dim::Buffer;
      b_.Capability(is_storage ? spv::Capability::ImageBuffer : spv::Capability::SampledBuffer);
      break;
    case ViewDimension::k3D:
      dimension = spv::Dim::Dim3D;
      break;
    case ViewDimension::kCube:
      dimension = spv::Dim::Cube;
      break;
    // Arrays and multisampled textures are two-dimensional as well; separate operands of the type
    // mark them below.
    default:
      break;
  }
  Id component = b_.Float();
  if (declaration.components == ComponentType::kUint) component = b_.Uint();
  if (declaration.components == ComponentType::kSint) component = b_.Int();
  if (is_storage) {
    // Without this capability SPIR-V forbids writes to a storage image whose format is Unknown.
    b_.Capability(spv::Capability::StorageImageWriteWithoutFormat);
  }
  constexpr uint32_t kNoDepth = 0;
  const uint32_t is_array = declaration.dimension == ViewDimension::k2DArray;
  const uint32_t is_multisampled = declaration.dimension == ViewDimension::k2DMultisampled;
  const auto format = HoldsWords(declaration) ? spv::ImageFormat::R32ui : spv::ImageFormat::Unknown;
  // The operand before the format says how the image is used: 1 with a sampler or fetches, 2 as a
  // storage image.
  return b_.Type(Op::OpTypeImage, {component, Number(dimension), kNoDepth, is_array,
                                   is_multisampled, is_storage ? 2u : 1u, Number(format)});
}

// { Words* address; uint size; } for each raw buffer, where BufferRange has them; then a uint for
// each range.
void Resources::DeclarePushConstants(uint32_t offset, std::vector<Binding>& bindings) {
  Words members;
  Words offsets;
  // Raw buffers go first. Their members begin with a 64-bit address, and the single uints of the
  // ranges would disturb its alignment if they stood in between.
  for (const bool is_raw : {true, false}) {
    for (size_t i = 0; i < bindings.size(); ++i) {
      const BindingType type = bindings[i].type;
      if (is_raw ? type != BindingType::kRawBuffer : !IsArray(type)) continue;
      // Taken before the members are added, so it names the resource's first one. Two raw buffers
      // and one range get 0, 2 and 4, because a raw buffer has two members.
      resources_[i].member = Number(members.size());
      bindings[i].place = offset;
      if (is_raw) {
        members.insert(members.end(), {WordsPointer(), b_.Uint()});
        offsets.insert(offsets.end(), {offset, offset + Number(offsetof(BufferRange, size))});
      } else {
        members.push_back(b_.Uint());
        offsets.push_back(offset);
      }
      offset += PushedSize(type);
    }
  }
  // Without members there is no block, and `push_constants_` stays unset; no resource would then
  // ask for it.
  if (members.empty()) return;
  const Id block = b_.NewType(Op::OpTypeStruct, members);
  b_.Decorate(block, Decoration::Block);
  for (uint32_t i = 0; i < offsets.size(); ++i) {
    b_.DecorateMember(block, i, Decoration::Offset, {offsets[i]});
  }
  push_constants_ = b_.Global(StorageClass::PushConstant, block);
}

// Made on first use and then shared by all raw buffers. RawWord reads `words_pointer_` directly,
// which works because DeclarePushConstants has called this for each raw buffer.
Id Resources::WordsPointer() {
  if (words_pointer_) return words_pointer_;
  b_.Capability(spv::Capability::PhysicalStorageBufferAddresses);
  const uint32_t element[] = {b_.Uint()};
  const Id array = b_.NewType(Op::OpTypeRuntimeArray, element);
  b_.Decorate(array, Decoration::ArrayStride, {kWordSize});
  const uint32_t content[] = {array};
  const Id words = b_.NewType(Op::OpTypeStruct, content);
  b_.Decorate(words, Decoration::Block);
  b_.DecorateMember(words, 0, Decoration::Offset, {0});
  return words_pointer_ = b_.Pointer(StorageClass::PhysicalStorageBuffer, words);
}

// The distance between the pointers is the index that both lists share. The operand has to be
// declared, since a null result of FindResource would give a meaningless index.
const Resources::Resource& Resources::Find(const Operand& operand) const {
  return resources_[program_.FindResource(operand) - program_.resources.data()];
}

// Gives zeros for a row outside the buffer. With 4 rows, row 7 is replaced by 0, row 0 is read,
// and the second select drops what was read.
Id Resources::LoadConstant(const Operand& operand, Id row) {
  const Resource& buffer = Find(operand);
  const Id size = b_.Constant(buffer.declaration->vectors);
  const Id in_range = b_.Emit(Op::OpULessThan, b_.Bool(), {row, size});
  // The row has to be replaced before the access, because selecting the result afterwards would
  // not undo a read outside the buffer.
  const Id safe_row = b_.Emit(Op::OpSelect, b_.Uint(), {in_range, row, b_.Constant(0u)});
  const Id address = b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::Uniform, b_.Uint(4)),
                             {buffer.variable, b_.Constant(0u), safe_row});
  const Id value = b_.Emit(Op::OpLoad, b_.Uint(4), {address});
  return b_.Emit(Op::OpSelect, b_.Uint(4), {in_range, value, b_.Constant(0u, 4)});
}

Texture Resources::LoadTexture(const Operand& operand, Id number) {
  const Resource& texture = Find(operand);
  // `number` counts only for ranges; a single texture ignores it.
  return {texture.declaration, texture.type, LoadDescriptor(texture, number)};
}

Id Resources::LoadSampler(const Operand& operand, Id number) {
  return LoadDescriptor(Find(operand), number);
}

// Indices are the same for a whole draw, as the documentation asks of those without a mark.
Id Resources::LoadDescriptor(const Resource& resource, Id number) {
  if (!IsArray(resource.binding)) return b_.Emit(Op::OpLoad, resource.type, {resource.variable});
  // `in_range` is a position within the range, not a condition. With a first register of 8 and a
  // pushed start of 100, register 10 is position 2 and descriptor 102.
  const Id in_range =
      b_.Emit(Op::OpISub, b_.Uint(), {number, b_.Constant(resource.declaration->first_register)});
  const Id in_heap = b_.Emit(Op::OpIAdd, b_.Uint(), {LoadPushed(resource, 0, b_.Uint()), in_range});
  // Keeps the index within the array that holds all descriptors of this kind.
  const Id index = b_.Glsl(GLSLstd450UMin, b_.Uint(),
                           {in_heap, b_.Constant(LengthOf(ArrayKindOf(resource.binding)) - 1)});
  const Id address =
      b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::UniformConstant, resource.type),
              {resource.variable, index});
  return b_.Emit(Op::OpLoad, resource.type, {address});
}

// `field` counts from the resource's first member: 0 is a raw buffer's address or a range's start,
// 1 is a raw buffer's size. `type` has to be that member's own type.
Id Resources::LoadPushed(const Resource& resource, uint32_t field, Id type) {
  const Id pointer = b_.Pointer(StorageClass::PushConstant, type);
  const Id address =
      b_.Emit(Op::OpAccessChain, pointer, {push_constants_, b_.Constant(resource.member + field)});
  return b_.Emit(Op::OpLoad, type, {address});
}

// `index` counts words. The caller has to heed `in_range`: an index outside yields the address of
// word 0, where a store would change a word that the shader did not name.
Resources::Word Resources::RawWord(const Operand& operand, Id index) {
  const Resource& buffer = Find(operand);
  const Id words = LoadPushed(buffer, 0, words_pointer_);
  // The pushed size is in bytes, and a partial word at the end does not count: 10 bytes are 2
  // words, so index 2 is outside.
  const Id size = b_.Emit(Op::OpShiftRightLogical, b_.Uint(),
                          {LoadPushed(buffer, 1, b_.Uint()), b_.Constant(2u)});
  Word word;
  word.in_range = b_.Emit(Op::OpULessThan, b_.Bool(), {index, size});
  const Id safe_index = b_.Emit(Op::OpSelect, b_.Uint(), {word.in_range, index, b_.Constant(0u)});
  word.address =
      b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::PhysicalStorageBuffer, b_.Uint()),
              {words, b_.Constant(0u), safe_index});
  return word;
}

}  // namespace platform::shader
