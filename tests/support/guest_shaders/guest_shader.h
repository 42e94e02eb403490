// A guest shader from its text to its translation, which the CPU's executor can run.
#pragma once

#include <array>
#include <bit>
#include <functional>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "shader/container.h"
#include "shader_executor.h"
#include "zub/graphics/fetch_constants.h"
#include "zub/graphics/pipeline/shader/dxbc_translator.h"

namespace guest_shaders {

using namespace zub::graphics;
using Configuration = DxbcShaderTranslator::Configuration;
using Float4 = std::array<float, 4>;
using Word4 = shader_executor::Vector;
using shader_executor::Lane;

inline Word4 Words(const Float4& value) { return std::bit_cast<Word4>(value); }
inline Float4 Floats(const Word4& value) { return std::bit_cast<Float4>(value); }

// The system constants of a draw that changes nothing, tests nothing and has one sample.
SystemConstants PlainSystemConstants();

// All that shaders read and write, but for their inputs and outputs.
struct DrawState {
  void SetVertexBuffer(uint32_t constant, uint32_t address, xenos::Endian endian = {});
  void SetTexture(uint32_t constant, const xenos::TextureFetchConstant& texture);

  SystemConstants system = PlainSystemConstants();
  std::array<Float4, kUcodeFloatConstantCount> floats{};
  struct {
    std::array<uint32_t, 8> bools;
    std::array<xenos::LoopConstant, 32> loops;
  } flow{};
  std::array<uint32_t, 192> fetch{};
  std::vector<uint32_t> memory = std::vector<uint32_t>(64);
  std::vector<uint32_t> edram = std::vector<uint32_t>(64);
  std::function<shader_executor::Texture(const DxbcShader::TextureBinding&)> textures;
};

class GuestShader {
 public:
  // Throws where the translation is valid and the device cannot read it.
  GuestShader(xenos::ShaderType type, std::span<const uint32_t> ucode, ShaderModificationBits key,
              const Configuration& configuration = {});

  // Keys of translations with the given interpolators, and with 64 registers for relative
  // addresses.
  static ShaderModificationBits VertexKey(uint32_t interpolators = 0);
  static ShaderModificationBits PixelKey(uint32_t interpolators = 0);
  static GuestShader Vertex(std::string_view text, ShaderModificationBits key = VertexKey(),
                            const Configuration& configuration = {});
  static GuestShader Pixel(std::string_view text, ShaderModificationBits key = PixelKey(),
                           const Configuration& configuration = {});

  const DxbcShader& shader() const { return *shader_; }
  const Shader::Translation& translation() const { return *translation_; }
  const platform::shader::Container& container() const { return container_; }
  const platform::shader::Program& program() const { return program_; }

  // What the constant buffer of a register holds for this shader.
  std::vector<Word4> Constants(CbufferRegister buffer, const DrawState& state) const;

  void Run(DrawState& state, std::span<Lane> lanes) const;
  Lane RunVertex(DrawState& state, uint32_t vertex_id = 0) const;

 private:
  std::unique_ptr<DxbcShader> shader_;
  Shader::Translation* translation_;
  platform::shader::Container container_;
  platform::shader::Program program_;
};

// Runs a program that was not translated from a guest shader.
void RunProgram(const platform::shader::Program& program, DrawState& state, std::span<Lane> lanes);

}  // namespace guest_shaders
