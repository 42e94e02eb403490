/*
 * Assembles and translates guest shaders, and runs the result on the CPU against a DrawState. The
 * constructor takes microcode through analysis, translation and parsing to a program. Run then
 * supplies the constant buffers and textures that the program declares and hands over to
 * RunWithMemory, which adds the shared memory and the EDRAM and copies what was written back to
 * the state. Programs from elsewhere enter through RunProgram and share that last step.
 */
#include "guest_shader.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "microcode_assembler/microcode_assembler.h"

namespace guest_shaders {
namespace {

using platform::shader::RegisterClass;
using platform::shader::ResourceDeclaration;

// Where a bindless texture lies in the heap: anywhere but at its place in the list.
constexpr uint32_t kFirstDescriptor = 100;

// The size of T has to be a multiple of 16 bytes, as the division drops a remainder that the copy
// would still write. The 192 words of fetch constants make 48 rows.
template <class T>
std::vector<Word4> Rows(const T& constants) {
  std::vector<Word4> rows(sizeof constants / sizeof(Word4));
  std::memcpy(rows.data(), &constants, sizeof constants);
  return rows;
}

// A raw resource is the shared memory, and a typed one for writing is the EDRAM. Writes go to
// copies, so the state changes only once the run is over.
void RunWithMemory(const platform::shader::Program& program, shader_executor::Resources& resources,
                   DrawState& state, std::span<Lane> lanes) {
  std::vector<uint32_t>* written_memory = nullptr;
  std::vector<Word4>* edram = nullptr;
  for (const ResourceDeclaration& declared : program.resources) {
    const bool is_uav = declared.registers == RegisterClass::kUnorderedAccess;
    if (declared.raw && is_uav) {
      written_memory = &(resources.raw_outputs[declared.id] = state.memory);
    } else if (declared.raw) {
      // A draw binds the shared memory either for reading or for writing.
      if (!(state.system.yv_flags & kSysFlagSharedMemoryIsUav)) {
        resources.raw_views[declared.id] = state.memory;
      }
    } else if (is_uav) {
      shader_executor::Texture& buffer = resources.typed_outputs[declared.id];
      buffer.width = state.edram.size();
      // A word becomes the first component of a texel, and only that component is taken back after
      // the run.
      for (const uint32_t word : state.edram) buffer.texels.push_back({word});
      edram = &buffer.texels;
    }
  }
  shader_executor::Run(program, resources, lanes);
  if (written_memory) state.memory = *written_memory;
  for (size_t i = 0; edram && i < edram->size(); ++i) state.edram[i] = (*edram)[i][0];
}

}  // namespace

SystemConstants PlainSystemConstants() {
  constexpr auto kAlways = static_cast<uint32_t>(xenos::CompareFunction::kAlways);
  return {.yv_flags = kSysFlagWNotReciprocal | kAlways << kSysFlagAlphaTestFunctionShift,
          .yv_line_loop_closing_index = UINT32_MAX,
          .yv_vertex_index_min_max = {0, xenos::kVertexIndexMask},
          .yv_ndc_scale = {1, 1, 1},
          .yv_color_exp_bias = {1, 1, 1, 1}};
}

void DrawState::SetVertexBuffer(uint32_t constant, uint32_t address, xenos::Endian endian) {
  // The record holds the address in words, so the lowest two bits are lost: 0x100 becomes 0x40.
  const xenos::VertexFetchConstant buffer{xenos::FetchConstantType::kVertex, address / 4, endian,
                                          0xFFFFF};
  // `constant` counts records of this type, but textures share the same words. A texture constant
  // takes six words and a vertex constant two, so texture constant 1 overlaps vertex constants 3
  // to 5.
  std::memcpy(&fetch[constant * sizeof buffer / 4], &buffer, sizeof buffer);
}

void DrawState::SetTexture(uint32_t constant, const xenos::TextureFetchConstant& texture) {
  std::memcpy(&fetch[constant * sizeof texture / 4], &texture, sizeof texture);
}

// translation_ points to what shader_ owns, so shader_ has to be initialised first. Moving a
// GuestShader keeps the pointer valid, because the DxbcShader stays where it is.
GuestShader::GuestShader(xenos::ShaderType type, std::span<const uint32_t> ucode,
                         ShaderModificationBits key, const Configuration& configuration)
    : shader_(std::make_unique<DxbcShader>(type, 0, ucode.data(), ucode.size(), false)),
      translation_(shader_->FindOrAddTranslation(key.value)) {
  zub::TextBuffer text;
  shader_->AnalyzeUcode(text);
  // A failed translation doesn't throw here. The container and the program stay empty, and Run
  // throws with the first error.
  if (!DxbcShaderTranslator(configuration).TranslateAnalyzedShader(*translation_)) return;

  std::string error = ReadContainer(translation_->translated_binary(), container_);
  if (error.empty()) error = ReadProgram(container_.code, program_);
  if (!error.empty()) throw std::runtime_error(error + "\n" + shader_->ucode_disassembly());
}

ShaderModificationBits GuestShader::VertexKey(uint32_t interpolators) {
  ShaderModificationBits key;
  // One bit for each interpolator: 1 is interpolator 0 alone, 3 is 0 and 1.
  key.vertex.interpolator_mask = interpolators;
  key.vertex.dynamic_register_count = kUcodeTempRegisterCount;
  return key;
}

ShaderModificationBits GuestShader::PixelKey(uint32_t interpolators) {
  ShaderModificationBits key;
  key.pixel.interpolator_mask = interpolators;
  key.pixel.dynamic_register_count = kUcodeTempRegisterCount;
  return key;
}

GuestShader GuestShader::Vertex(std::string_view text, ShaderModificationBits key,
                                const Configuration& configuration) {
  return {xenos::ShaderType::kVertex, microcode::Assemble(text), key, configuration};
}

GuestShader GuestShader::Pixel(std::string_view text, ShaderModificationBits key,
                               const Configuration& configuration) {
  return {xenos::ShaderType::kPixel, microcode::Assemble(text), key, configuration};
}

std::vector<Word4> GuestShader::Constants(CbufferRegister buffer, const DrawState& state) const {
  std::vector<Word4> rows;
  switch (buffer) {
    case CbufferRegister::kSystemConstants:
      return Rows(state.system);
    case CbufferRegister::kBoolLoopConstants:
      return Rows(state.flow);
    case CbufferRegister::kFetchConstants:
      return Rows(state.fetch);
    case CbufferRegister::kFloatConstants:
      // Only the constants that the shader uses get a row, in rising order. With c252, c253 and
      // c254 in use, they are rows 0, 1 and 2; c252 is bit 60 of the bitmap's word 3.
      for (uint32_t i = 0; i < kUcodeFloatConstantCount; ++i) {
        if (shader_->constant_register_map().float_bitmap[i / 64] >> i % 64 & 1) {
          rows.push_back(Words(state.floats[i]));
        }
      }
      break;
    case CbufferRegister::kDescriptorIndices:
      // Makes 25 rows in which entry n is 100 + n, the descriptor under which Run files the
      // texture with bindless index n. Indices from 100 on have no entry.
      for (uint32_t i = kFirstDescriptor; i < 2 * kFirstDescriptor; i += 4) {
        rows.push_back({i, i + 1, i + 2, i + 3});
      }
  }
  return rows;
}

void GuestShader::Run(DrawState& state, std::span<Lane> lanes) const {
  if (!translation_->is_valid()) throw std::runtime_error(translation_->errors().front().message);
  const auto& textures = shader_->host_texture_bindings();
  shader_executor::Resources resources;
  for (const ResourceDeclaration& declared : program_.resources) {
    if (declared.registers == RegisterClass::kConstantBuffer) {
      resources.constants[declared.id] = Constants(CbufferRegister{declared.first_register}, state);
      // Fits the rows to the size that the program declares, with zeros for those that the state
      // doesn't fill.
      resources.constants[declared.id].resize(declared.vectors);
    }
    // Raw and writable resources are left to RunWithMemory.
    if (declared.registers != RegisterClass::kResource || declared.raw) continue;
    if (!declared.is_range()) {
      // A single texture is found by its register, and `at` throws if no binding belongs to it.
      resources.textures[declared.id] =
          state.textures(textures.at(declared.first_register - kFirstTextureSrvRegister));
      continue;
    }
    // The register spaces of textures are numbered as their dimensions are.
    for (const DxbcShader::TextureBinding& texture : textures) {
      // A range takes in every texture of its dimension, each under its own descriptor.
      if (texture.dimension != xenos::DataDimension{declared.space}) continue;
      const uint32_t descriptor = kFirstDescriptor + texture.bindless_descriptor_index;
      resources.indexed_textures[{declared.space, descriptor}] = state.textures(texture);
    }
  }
  RunWithMemory(program_, resources, state, lanes);
}

Lane GuestShader::RunVertex(DrawState& state, uint32_t vertex_id) const {
  Lane lane;
  lane.inputs[0][0][0] = vertex_id;
  Run(state, {&lane, 1});
  return lane;
}

void RunProgram(const platform::shader::Program& program, DrawState& state, std::span<Lane> lanes) {
  shader_executor::Resources resources;
  // Only the system constants are bound, under id 0, and no textures, so the program can't count
  // on more.
  resources.constants[0] = Rows(state.system);
  RunWithMemory(program, resources, state, lanes);
}

}  // namespace guest_shaders
