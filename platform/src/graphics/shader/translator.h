// Turns shaders in DXBC containers into SPIR-V modules for the graphics device.
//
// Where a translated shader expects things:
//
// - Constant buffers, textures, typed buffers and samplers are descriptors of one set. Each stage's
//   are numbered without gaps from `first_binding` on, in the order of Shader::bindings, which tell
//   the registers that they stand for. What the root signature keeps as root constants is a
//   constant buffer like any other.
// - Raw buffers have no descriptor, because a storage buffer can be too small for the whole guest
//   memory: the shader takes a BufferRange for each from the push constants, and does the bounds
//   tests itself.
// - Between stages, and from the vertex buffers, a signature element travels in the location that
//   has the number of its register, starting at the lowest component of its mask. Colour output n
//   is location n.
// - Clip space is Direct3D's: the viewport's height has to be negative.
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
  kSampler,
  kRawBuffer,  // a BufferRange in the push constants
};

enum class ViewDimension : uint8_t { kNone, kBuffer, k2D, k2DMultisampled, k2DArray, k3D, kCube };

// What a component holds, in textures, typed buffers and signatures.
enum class ComponentType : uint8_t { kNone, kUint, kSint, kFloat };

// The number of registers in an unbounded range.
inline constexpr uint32_t kUnbounded = 0xFFFFFFFF;

struct Binding {
  RegisterClass registers;
  BindingType type;
  ViewDimension dimension;   // textures and typed buffers
  ComponentType components;  // textures and typed buffers
  uint32_t space;
  uint32_t first_register;
  uint32_t register_count;  // 1, or the length of the descriptor array
  uint32_t place;  // the binding's number; of a raw buffer the offset in the push constants
  uint32_t size;   // bytes that the shader declares of a constant buffer
};

// A raw buffer in the push constants. At least 16 bytes have to be readable at the address, also
// when nothing is bound and the size is 0.
struct BufferRange {
  uint64_t address;
  uint32_t size;
  uint32_t reserved;
};

// Direct3D's numbers.
enum class SystemValue : uint32_t {
  kNone = 0,
  kPosition = 1,
  kClipDistance = 2,
  kCullDistance = 3,
  kVertexId = 6,
  kPrimitiveId = 7,
  kIsFrontFace = 9,
  kSampleIndex = 10,
  kQuadEdgeFactor = 11,
  kQuadInsideFactor = 12,
  kTriangleEdgeFactor = 13,
  kTriangleInsideFactor = 14,
};

struct SignatureElement {
  std::string semantic;  // without its index
  uint32_t semantic_index;
  SystemValue system_value;
  ComponentType components;
  uint32_t register_index;  // 0xFFFFFFFF for depth, coverage and stencil outputs
  uint8_t mask;
  uint8_t used_mask;  // input: components read; output: components never written
};

struct Options {
  uint32_t descriptor_set = 0;
  uint32_t first_binding = 0;
  uint32_t push_offset = 0;  // of the stage's first BufferRange, a multiple of 8
};

struct Shader {
  std::string error;  // why there is no translation; empty when all is well
  Stage stage;
  std::vector<uint32_t> spirv;  // entry point "main"
  std::vector<Binding> bindings;
  std::vector<SignatureElement> inputs;
  std::vector<SignatureElement> outputs;
  std::vector<SignatureElement> patch_constants;
  uint32_t input_control_points;  // hull and domain shaders
  bool runs_per_sample;           // a pixel shader that needs sample shading
};

// Takes any bytes: what is damaged or not supported is answered with an error.
Shader Translate(std::span<const uint8_t> container, const Options& options = {});

}  // namespace platform::shader
