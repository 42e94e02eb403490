// Turns shaders in DXBC containers into SPIR-V modules for the graphics device, and takes those
// that are SPIR-V already.
//
// Where a translated shader expects things:
//
// - Constant buffers, textures, typed buffers and samplers are descriptors of set 0. Each stage's
//   are numbered without gaps from `first_binding` on, in the order of Shader::bindings, which tell
//   the registers that they stand for. What the root signature keeps as root constants is a
//   constant buffer like any other.
// - Raw buffers have no descriptor, because a storage buffer can be too small for the whole guest
//   memory: the shader takes a BufferRange for each from the push constants, and does the bounds
//   tests itself.
// - Ranges of textures and of samplers, which are chosen by index, are parts of two arrays in the
//   sets behind that one. The shader takes the place of each range's first register from the push
//   constants.
// - Between stages, and from the vertex buffers, a signature element travels in the location that
//   has the number of its register, starting at the lowest component of its mask. Colour output n
//   is location n.
// - Clip space is Direct3D's: the viewport's height has to be negative.
//
// A SPIR-V module keeps to the same rules, with its registers in the numbers of its bindings: those
// of a class count from kFirstBinding on. Its root constants are constant buffers too, and it has
// neither raw buffers nor ranges.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace platform::shader {

// Numbered as in the container.
enum class Stage : uint8_t { kPixel, kVertex, kGeometry, kHull, kDomain, kCompute };

enum class RegisterClass : uint8_t {
  kConstantBuffer,   // b
  kResource,         // t
  kUnorderedAccess,  // u
  kSampler,          // s
};

enum class BindingType : uint8_t {
  kUniformBuffer,
  kSampledImage,
  kUniformTexelBuffer,
  kStorageTexelBuffer,
  kStorageImage,
  kSampler,
  kRawBuffer,     // a BufferRange in the push constants
  kTextureArray,  // the place in the array, in the push constants
  kSamplerArray,
};

enum class ArrayKind : uint8_t { kTextures, kSamplers };
inline constexpr size_t kArrayKinds = 2;

constexpr bool IsArray(BindingType type) {
  return type == BindingType::kTextureArray || type == BindingType::kSamplerArray;
}
constexpr ArrayKind ArrayKindOf(BindingType type) {
  return type == BindingType::kSamplerArray ? ArrayKind::kSamplers : ArrayKind::kTextures;
}
constexpr uint32_t SetNumberOf(ArrayKind kind) { return 1 + static_cast<uint32_t>(kind); }
// Indices end here, however large a heap is.
constexpr uint32_t LengthOf(ArrayKind kind) { return kind == ArrayKind::kSamplers ? 2048 : 262144; }

enum class ViewDimension : uint8_t { kNone, kBuffer, k2D, k2DMultisampled, k2DArray, k3D, kCube };

// What a component holds, in textures, typed buffers and signatures.
enum class ComponentType : uint8_t { kNone, kUint, kSint, kFloat };

// By RegisterClass: where a SPIR-V module's bindings begin. Its descriptor set is the space.
inline constexpr uint32_t kFirstBinding[] = {0, 100, 200, 300};

struct Binding {
  RegisterClass registers;
  BindingType type;
  ViewDimension dimension;   // textures and typed buffers
  ComponentType components;  // textures and typed buffers
  uint32_t space;
  uint32_t register_index;
  uint32_t place;  // the binding's number, or the offset in the push constants
  uint32_t size;   // of a constant buffer, in bytes, as far as the shader knows it
};

// A raw buffer in the push constants. At least 16 bytes have to be readable at the address, also
// when nothing is bound and the size is 0.
struct BufferRange {
  uint64_t address;
  uint32_t size;
  uint32_t reserved;
};

// 0 for what is a descriptor.
constexpr uint32_t PushedSize(BindingType type) {
  if (type == BindingType::kRawBuffer) return sizeof(BufferRange);
  return IsArray(type) ? sizeof(uint32_t) : 0;
}

// Direct3D's numbers.
enum class SystemValue : uint32_t {
  kNone = 0,
  kPosition = 1,
  kClipDistance = 2,
  kCullDistance = 3,
  kVertexId = 6,
  kIsFrontFace = 9,
  kSampleIndex = 10,
};

// Of elements that have no register: depth, coverage and stencil outputs.
inline constexpr uint32_t kNoSignatureRegister = 0xFFFFFFFF;

struct SignatureElement {
  std::string semantic;  // without its index
  uint32_t semantic_index;
  SystemValue system_value;
  ComponentType components;
  uint32_t register_index;
  uint8_t mask;
  uint8_t used_mask;  // input: components read; output: components never written
};

struct Options {
  uint32_t first_binding = 0;
  uint32_t push_offset = 0;           // of the stage's push constants, a multiple of 8
  bool keeps_special_floats = false;  // the driver can be told to heed infinities, NaN and -0
};

struct Shader {
  std::string error;  // why there is no translation; empty when all is well
  Stage stage = Stage::kPixel;
  std::vector<uint32_t> spirv;  // entry point "main"
  std::vector<Binding> bindings;
  std::vector<SignatureElement> inputs;
  std::vector<SignatureElement> outputs;
  uint32_t input_control_points = 0;  // hull and domain shaders
  bool runs_per_sample = false;       // a pixel shader that needs sample shading
  bool is_ordered = false;            // one with a rasterizer-ordered view
};

// Takes any bytes: what is damaged or not supported is answered with an error. Of SPIR-V modules
// only what a pipeline links is looked at; their code is passed on as it is.
Shader Translate(std::span<const uint8_t> code, const Options& options = {});

}  // namespace platform::shader
