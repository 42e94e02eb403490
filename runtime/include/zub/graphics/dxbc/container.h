// The container in which Direct3D takes a shader: its code, what it binds, and the signatures by
// which stages are linked. A generator describes these, and the layout is made here.
//
// Names are borrowed: they have to last until the container is assembled.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "zub/graphics/dxbc/tokens.h"

namespace zub::graphics {
namespace dxbc {

enum class ComponentType : uint32_t { kUint = 1, kFloat = 3 };

struct SignatureElement {
  static constexpr uint32_t kNoRegister = UINT32_MAX;  // depth, coverage and stencil outputs

  std::string_view semantic;
  uint32_t index = 0;
  SystemValue system_value = SystemValue::kNone;
  ComponentType type = ComponentType::kFloat;
  uint32_t register_number = kNoRegister;
  uint32_t mask = 0b1111;
  uint32_t read_mask = 0;  // of an input; an output is always written whole
};

using Signature = std::vector<SignatureElement>;

// Clip and then cull distances, four to a register: an element for each kind that a register holds.
Signature DistanceElements(uint32_t first_register, uint32_t clip_count, uint32_t cull_count);

// A scalar or a vector, or an array of them.
struct VariableType {
  std::string_view name;
  ComponentType components;
  uint32_t columns;
  uint32_t elements = 0;  // 0: no array
};

struct Variable {
  std::string_view name;
  uint32_t offset;
  uint32_t size;
  uint32_t type;  // its place in ResourceDefinition::types
  bool used = true;
};

struct ConstantBuffer {
  std::string_view name;
  uint32_t slot;
  uint32_t size;
  std::vector<Variable> variables;
};

enum class BindingType : uint32_t {
  kTexture = 2,  // or a typed buffer
  kSampler = 3,
  kTypedUav = 4,
  kRawBuffer = 7,
  kRawUav = 8,
};

struct Binding {
  std::string_view name;
  BindingType type;
  Range range;
  // The members that follow describe textures and typed UAVs.
  ResourceDimension dimension = ResourceDimension::kBuffer;
  ReturnType return_type = ReturnType::kNone;
  uint32_t components = 1;
};

// What a compiler would have been told, for tools that ask.
inline constexpr uint32_t kCompileDefault = 0x2500;  // no preshader, flow control, strict IEEE
inline constexpr uint32_t kCompileUnboundedTables = 0x100000;
inline constexpr uint32_t kCompileAllResourcesBound = 0x200000;

struct ResourceDefinition {
  uint32_t compiler_flags = kCompileDefault;
  std::vector<VariableType> types;
  std::vector<ConstantBuffer> constant_buffers;  // by the id of their range
  std::vector<Binding> bindings;                 // samplers, then resources, then UAVs
};

// What a shader needs of the device.
inline constexpr uint64_t kFeatureUavsAtEveryStage = 0x4;
inline constexpr uint64_t kFeatureStencilReference = 0x200;
inline constexpr uint64_t kFeatureRasterizerOrderedViews = 0x1000;

}  // namespace dxbc

// A shader of model 5.1, piece by piece.
struct DxbcShaderParts {
  dxbc::ProgramType type = dxbc::ProgramType::kPixel;
  dxbc::ResourceDefinition resources;
  dxbc::Signature inputs;
  dxbc::Signature patch_constants;  // only of a domain shader
  dxbc::Signature outputs;
  std::vector<uint32_t> declarations;
  std::vector<uint32_t> instructions;
  std::optional<uint64_t> feature_flags;  // none: no chunk for them
  DxbcStatistics statistics{};
};

// Replaces what `container` holds, and keeps its storage.
void AssembleDxbcContainer(const DxbcShaderParts& shader, std::vector<uint32_t>& container);

// The checksum of a whole container, whatever stands in the checksum's place.
void CalculateDxbcChecksum(const void* container, uint32_t size, uint32_t checksum[4]);

}  // namespace zub::graphics
