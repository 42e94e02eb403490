/*
 * Builds vertex and pixel shaders as DXBC containers, instruction by instruction. The constructor
 * fixes the stage and the number of interpolators; then the other methods append code and hand
 * registers to one another, as when an address from VertexAddress goes to Fetch. Finish closes the
 * code, declares what the stage binds and assembles the container. It comes last and once, since
 * it appends to the same parts and needs the final count of temporaries.
 */
#include "precompiled_shaders/twin.h"

#include <cstddef>

#include "zub/graphics/d3d12/qx4_native_shader_cache.h"

namespace sample::precompiled {
namespace {

using Native = zub::graphics::d3d12::PrecompiledShaderConstants;
using dxbc::Range;

constexpr uint32_t kSpace = 4;
// Vertex and pixel constants share id 0 but lie in registers 0 and 1. A shader declares only the
// one of its stage, so the ids do not clash.
constexpr Range kVertexConstants = {0, 0, 0, kSpace};
constexpr Range kPixelConstants = {0, 1, 1, kSpace};
constexpr Range kShaderConstants = {1, 2, 2, kSpace};
constexpr Range kFetchConstants = {2, 3, 3, kSpace};
constexpr Range kMemory = {0, 0, 0, kSpace};
constexpr Range kTextures = Range::Unbounded(0, 0);
constexpr Range kSamplers = Range::Unbounded(0, 3);

constexpr uint32_t kGuestConstantsSize = 256 * 16;
constexpr uint32_t kFetchConstantsSize = 96 * 8;
// The last of the 96 entries of 8 bytes, at byte 760.
constexpr uint32_t kStreamZeroOffset = 95 * 8;
// Skips the whole first group of texture indices; lookups of flat textures read the second.
constexpr uint32_t kFlatTexturesOffset =
    offsetof(Native, texture_indices) + sizeof(Native::texture_indices[0]);

// The division rounds down, so a value read as a whole vector must begin at a multiple of 16.
Register VectorAt(const Range& buffer, uint32_t offset) {
  return dxbc::Constant(buffer.id, buffer.first, offset / 16);
}

// Byte 760, for example, is in vector 760 / 16 = 47, component 190 % 4 = 2, which is z.
Register WordAt(const Range& buffer, uint32_t offset) {
  return VectorAt(buffer, offset)[offset / 4 % 4];
}

}  // namespace

Twin::Twin(dxbc::ProgramType type, uint32_t interpolator_count)
    : interpolator_count_(interpolator_count) {
  parts_.type = type;
}

Register Twin::Constant(uint32_t index) const {
  return VectorAt(is_vertex() ? kVertexConstants : kPixelConstants, 16 * index);
}

Register Twin::VertexAddress(uint32_t stride_in_words) {
  const Register t = Temp();
  const Register index = dxbc::Input(0).x();
  // Swaps the low two bytes of the index: 0x1234 becomes 0x12, then 0x34 is inserted above it to
  // give 0x3412. The swapped index is taken only if vertex_index_endian is not zero.
  a.EmitUShr(t.x(), index, 8);
  a.EmitBfi(t.x(), 8, 8, index, t.x());
  a.EmitMovc(t.x(), WordAt(kShaderConstants, offsetof(Native, vertex_index_endian)), t.x(), index);
  // The low two bits of the fetch constant are not part of the address. With a stride of 5 words,
  // vertex 3 begins 3 * 20 = 60 bytes after the base.
  a.EmitAnd(t.y(), WordAt(kFetchConstants, kStreamZeroOffset), ~3u);
  a.EmitUMad(t.x(), t.x(), 4 * stride_in_words, t.y());
  return t.x();
}

Register Twin::Fetch(const Register& address, uint32_t first_word, uint32_t word_count) {
  const Register words = Temp().Mask(dxbc::FirstComponents(word_count));
  const Register t = Temp().Mask(words.mask);
  a.EmitIAdd(t.x(), address, 4 * first_word);
  a.EmitLdRaw(words, t.x(), dxbc::Resource(kMemory.id, kMemory.first));
  // Reverses the bytes of each word, as guest memory is big-endian. From 0x11223344, t gets
  // 0x00220044 and words 0x00110033; the multiply-add makes 0x22114433, and exchanging its halves
  // gives 0x44332211.
  a.EmitAnd(t, words, 0x00FF00FF);
  a.EmitUShr(words, words, 8);
  a.EmitAnd(words, words, 0x00FF00FF);
  a.EmitUMad(t, t, 0x100, words);
  a.EmitUShr(words, t, 16);
  a.EmitBfi(words, 16, 16, t, words);
  // Only the first word_count components have been written, though the mask now names all four.
  return words.Mask(dxbc::kAllComponents);
}

void Twin::WritePosition(const Register& position) {
  // Position takes the register right after the interpolators, as Finish declares it.
  const Register output = dxbc::Output(interpolator_count_);
  const Register scaled = Temp();
  a.EmitMul(scaled["xyz"], position, VectorAt(kShaderConstants, offsetof(Native, ndc_scale)));
  // The offset is multiplied by w because the division by w comes later. With x = 4, w = 2, scale
  // 0.5 and offset 0.25 this gives 2.5, and 2.5 / 2 = 1.25 equals 4 / 2 * 0.5 + 0.25.
  a.EmitMad(output["xyz"], VectorAt(kShaderConstants, offsetof(Native, ndc_offset)), position.w(),
            scaled);
  a.EmitMov(output.w(), position.w());
}

// Flat textures are arrays of one layer.
Twin::Lookup Twin::BeginLookup(uint32_t slot, const Source& place) {
  const Register in_layer = Temp();
  const Register indices = Temp();
  a.EmitMov(in_layer["xy"], place);
  a.EmitMov(in_layer.z(), 0.0f);
  // The slot selects no texture itself: it finds an index in the native constants, which then
  // selects from the unbounded range. Samplers work the same way.
  a.EmitMov(indices.x(), WordAt(kShaderConstants, kFlatTexturesOffset + 4 * slot));
  a.EmitMov(indices.y(), WordAt(kShaderConstants, offsetof(Native, sampler_indices) + 4 * slot));
  return {in_layer, dxbc::Resource(kTextures.id, dxbc::Relative(indices.x())),
          dxbc::Sampler(kSamplers.id, dxbc::Relative(indices.y()))};
}

Register Twin::Sample(uint32_t slot, const Source& place) {
  const Lookup lookup = BeginLookup(slot, place);
  const Register across = Temp();
  const Register down = Temp();
  const Register result = Temp();
  // The mip level follows from how the place changes between neighbouring pixels, so this suits
  // pixel shaders only. SampleFirstLevel needs no derivatives.
  a.EmitDerivRtxCoarse(across["xy"], place);
  a.EmitDerivRtyCoarse(down["xy"], place);
  a.EmitSampleD(result, lookup.place, 3, lookup.texture, lookup.sampler, across, down, 2);
  return result;
}

void Twin::SampleFirstLevel(const Register& result, uint32_t slot, const Source& place,
                            dxbc::TexelOffset offset) {
  const Lookup lookup = BeginLookup(slot, place);
  a.EmitSampleL(result, lookup.place, 3, lookup.texture, lookup.sampler, 0.0f, offset);
}

std::vector<uint32_t> Twin::Finish() {
  using enum dxbc::SystemValue;
  a.EmitRet();
  zub::graphics::DxbcCodeWriter declare(parts_.declarations, parts_.statistics);
  dxbc::ResourceDefinition& resources = parts_.resources;
  const auto add_buffer = [&](std::string_view name, const Range& range, uint32_t size) {
    declare.EmitDclConstantBuffer(range, size / 16);
    resources.constant_buffers.push_back({name, range.first, size});
  };
  declare.EmitDclGlobalFlags(0);
  add_buffer("guest", is_vertex() ? kVertexConstants : kPixelConstants, kGuestConstantsSize);
  add_buffer("native", kShaderConstants, sizeof(Native));

  // What the vertex stage puts out the pixel stage takes in, with the same semantics and
  // registers, so both must be made with matching counts.
  dxbc::Signature& interpolators = is_vertex() ? parts_.outputs : parts_.inputs;
  for (uint32_t i = 0; i < interpolator_count_; ++i) {
    interpolators.push_back(
        {.semantic = "TEXCOORD", .index = i, .register_number = i, .read_mask = 0b1111});
  }
  if (is_vertex()) {
    add_buffer("fetch", kFetchConstants, kFetchConstantsSize);
    declare.EmitDclResourceRaw(kMemory);
    resources.bindings = {{"memory", dxbc::BindingType::kRawBuffer, kMemory}};
    declare.EmitDclInputSgv(dxbc::Input(0).x(), kVertexId);
    parts_.inputs = {{"SV_VertexID", 0, kVertexId, dxbc::ComponentType::kUint, 0, 1, 1}};
    for (uint32_t i = 0; i < interpolator_count_; ++i) declare.EmitDclOutput(dxbc::Output(i));
    declare.EmitDclOutputSiv(dxbc::Output(interpolator_count_), kPosition);
    parts_.outputs.push_back({.semantic = "SV_Position",
                              .system_value = kPosition,
                              .register_number = interpolator_count_});
  } else {
    constexpr auto kArray = dxbc::ResourceDimension::kTexture2DArray;
    declare.EmitDclSampler(kSamplers);
    declare.EmitDclResource(kTextures, kArray, dxbc::ReturnType::kFloat);
    resources.compiler_flags |= dxbc::kCompileUnboundedTables;
    resources.bindings = {
        {"samplers", dxbc::BindingType::kSampler, kSamplers},
        {"textures", dxbc::BindingType::kTexture, kTextures, kArray, dxbc::ReturnType::kFloat, 4}};
    for (uint32_t i = 0; i < interpolator_count_; ++i) {
      declare.EmitDclInputPs(dxbc::Interpolation::kLinear, dxbc::Input(i));
    }
    declare.EmitDclOutput(dxbc::Output(0));
    parts_.outputs = {{.semantic = "SV_Target", .register_number = 0}};
  }
  // Declarations have a writer of their own, so this can wait until all code has been emitted and
  // the count is final.
  declare.EmitDclTemps(temps_.count());

  std::vector<uint32_t> container;
  AssembleDxbcContainer(parts_, container);
  return container;
}

}  // namespace sample::precompiled
