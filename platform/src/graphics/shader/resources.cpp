#include "shader/resources.h"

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

Resources::Resources(SpirvBuilder& builder, const Program& program, const Options& options,
                     std::vector<Binding>& bindings)
    : b_(builder), program_(program) {
  uint32_t next_binding = options.first_binding;
  uint32_t next_range = options.push_offset;
  for (const ResourceDeclaration& declaration : program.resources) {
    Resource resource{.declaration = &declaration};
    Binding binding{
        .registers = declaration.registers,
        .type = TypeOf(declaration),
        .dimension = declaration.dimension,
        .components = declaration.components,
        .space = declaration.space,
        .register_index = declaration.first_register,
        .size = declaration.vectors * kVectorSize,
    };
    if (declaration.raw) {
      binding.place = next_range;
      next_range += sizeof(BufferRange);
    } else {
      binding.place = next_binding++;
      if (declaration.registers == RegisterClass::kConstantBuffer) {
        DeclareConstantBuffer(resource);
      } else if (declaration.registers == RegisterClass::kSampler) {
        resource.type = b_.Type(Op::OpTypeSampler, {});
        resource.variable = b_.Global(StorageClass::UniformConstant, resource.type);
      } else {
        DeclareTexture(resource);
      }
      b_.Decorate(resource.variable, Decoration::DescriptorSet, {options.descriptor_set});
      b_.Decorate(resource.variable, Decoration::Binding, {binding.place});
    }
    resources_.push_back(resource);
    bindings.push_back(binding);
  }
  if (next_range != options.push_offset) {
    std::vector<uint32_t> offsets;
    for (size_t i = 0; i < bindings.size(); ++i) {
      if (bindings[i].type != BindingType::kRawBuffer) continue;
      resources_[i].member = 2 * offsets.size();
      offsets.push_back(bindings[i].place);
    }
    DeclareRawBuffers(offsets);
  }
}

BindingType Resources::TypeOf(const ResourceDeclaration& declaration) const {
  if (declaration.raw) return BindingType::kRawBuffer;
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
  const uint32_t element[] = {b_.Uint(4), b_.Constant(std::max(resource.declaration->vectors, 1u))};
  const Id vectors = b_.NewType(Op::OpTypeArray, element);
  b_.Decorate(vectors, Decoration::ArrayStride, {kVectorSize});
  const uint32_t members[] = {vectors};
  const Id block = b_.NewType(Op::OpTypeStruct, members);
  b_.Decorate(block, Decoration::Block);
  b_.DecorateMember(block, 0, Decoration::Offset, {0});
  resource.variable = b_.Global(StorageClass::Uniform, block);
}

void Resources::DeclareTexture(Resource& resource) {
  const ResourceDeclaration& declaration = *resource.declaration;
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
    default:
      break;
  }
  Id component = b_.Float();
  if (declaration.components == ComponentType::kUint) component = b_.Uint();
  if (declaration.components == ComponentType::kSint) component = b_.Int();
  if (is_storage) {
    b_.Capability(spv::Capability::StorageImageWriteWithoutFormat);
  }
  constexpr uint32_t kNoDepth = 0;
  const uint32_t is_array = declaration.dimension == ViewDimension::k2DArray;
  const uint32_t is_multisampled = declaration.dimension == ViewDimension::k2DMultisampled;
  resource.type =
      b_.Type(Op::OpTypeImage, {component, Number(dimension), kNoDepth, is_array, is_multisampled,
                                is_storage ? 2u : 1u, Number(spv::ImageFormat::Unknown)});
  resource.variable = b_.Global(StorageClass::UniformConstant, resource.type);
}

// struct { Words* address; uint size; } for each, where BufferRange has them.
void Resources::DeclareRawBuffers(const std::vector<uint32_t>& offsets) {
  b_.Capability(spv::Capability::PhysicalStorageBufferAddresses);
  const uint32_t element[] = {b_.Uint()};
  const Id array = b_.NewType(Op::OpTypeRuntimeArray, element);
  b_.Decorate(array, Decoration::ArrayStride, {kWordSize});
  const uint32_t content[] = {array};
  const Id words = b_.NewType(Op::OpTypeStruct, content);
  b_.Decorate(words, Decoration::Block);
  b_.DecorateMember(words, 0, Decoration::Offset, {0});
  words_pointer_ = b_.Pointer(StorageClass::PhysicalStorageBuffer, words);

  Words members;
  for (size_t i = 0; i < offsets.size(); ++i) {
    members.insert(members.end(), {words_pointer_, b_.Uint()});
  }
  const Id block = b_.NewType(Op::OpTypeStruct, members);
  b_.Decorate(block, Decoration::Block);
  for (uint32_t i = 0; i < offsets.size(); ++i) {
    b_.DecorateMember(block, 2 * i, Decoration::Offset, {offsets[i]});
    b_.DecorateMember(block, 2 * i + 1, Decoration::Offset,
                      {offsets[i] + static_cast<uint32_t>(offsetof(BufferRange, size))});
  }
  push_constants_ = b_.Global(StorageClass::PushConstant, block);
}

const Resources::Resource& Resources::Find(const Operand& operand) const {
  return resources_[program_.FindResource(operand) - program_.resources.data()];
}

Id Resources::LoadConstant(const Operand& operand, Id row) {
  const Resource& buffer = Find(operand);
  const Id size = b_.Constant(buffer.declaration->vectors);
  const Id in_range = b_.Emit(Op::OpULessThan, b_.Bool(), {row, size});
  const Id safe_row = b_.Emit(Op::OpSelect, b_.Uint(), {in_range, row, b_.Constant(0u)});
  const Id address = b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::Uniform, b_.Uint(4)),
                             {buffer.variable, b_.Constant(0u), safe_row});
  const Id value = b_.Emit(Op::OpLoad, b_.Uint(4), {address});
  return b_.Emit(Op::OpSelect, b_.Uint(4), {in_range, value, b_.Constant(0u, 4)});
}

Texture Resources::LoadTexture(const Operand& operand) {
  const Resource& texture = Find(operand);
  return {texture.declaration, texture.type, b_.Emit(Op::OpLoad, texture.type, {texture.variable})};
}

Id Resources::LoadSampler(const Operand& operand) {
  const Resource& sampler = Find(operand);
  return b_.Emit(Op::OpLoad, sampler.type, {sampler.variable});
}

Id Resources::LoadRange(const Resource& resource, uint32_t field, Id type) {
  const Id pointer = b_.Pointer(StorageClass::PushConstant, type);
  const Id address =
      b_.Emit(Op::OpAccessChain, pointer, {push_constants_, b_.Constant(resource.member + field)});
  return b_.Emit(Op::OpLoad, type, {address});
}

Resources::Word Resources::RawWord(const Operand& operand, Id index) {
  const Resource& buffer = Find(operand);
  const Id words = LoadRange(buffer, 0, words_pointer_);
  const Id size = b_.Emit(Op::OpShiftRightLogical, b_.Uint(),
                          {LoadRange(buffer, 1, b_.Uint()), b_.Constant(2u)});
  Word word;
  word.in_range = b_.Emit(Op::OpULessThan, b_.Bool(), {index, size});
  const Id safe_index = b_.Emit(Op::OpSelect, b_.Uint(), {word.in_range, index, b_.Constant(0u)});
  word.address =
      b_.Emit(Op::OpAccessChain, b_.Pointer(StorageClass::PhysicalStorageBuffer, b_.Uint()),
              {words, b_.Constant(0u), safe_index});
  return word;
}

}  // namespace platform::shader
