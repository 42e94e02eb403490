// The constant buffers, views and samplers of one DXBC translation.
//
// Asking for an operand is what binds it: ranges get their ids in the order of first use, and in
// the end exactly those are declared. Their registers are fixed, see system_constants.h.
#pragma once

#include <bitset>
#include <cstdint>
#include <string>
#include <vector>

#include "zub/graphics/dxbc/code_writer.h"
#include "zub/graphics/dxbc/container.h"
#include "zub/graphics/pipeline/shader/dxbc_shader.h"
#include "zub/graphics/pipeline/shader/system_constants.h"

namespace zub::graphics {

class DxbcBindings {
 public:
  explicit DxbcBindings(bool bindless) : bindless_(bindless) {}

  bool bindless() const { return bindless_; }

  // The variable's components from x on, the last one repeated. `row` is for variables that fill
  // several registers.
  template <class T>
  DxbcRegister System(T SystemConstants::*variable, uint32_t row = 0) {
    static constexpr SystemConstants kLayout{};
    const auto offset = reinterpret_cast<const char*>(&(kLayout.*variable)) -
                        reinterpret_cast<const char*>(&kLayout);
    return SystemAt(offset / sizeof(uint32_t), sizeof(T) / sizeof(uint32_t), row);
  }

  DxbcRegister FloatConstant(DxbcOperandIndex row);
  DxbcRegister BoolConstantWord(uint32_t constant);
  DxbcRegister LoopConstant(uint32_t constant);
  // A word of the block that the vertex and the texture fetch constants share.
  DxbcRegister FetchConstantWord(uint32_t word);

  DxbcRegister SharedMemorySrv();
  DxbcRegister SharedMemoryUav();
  DxbcRegister EdramUav();

  // Both answer with the binding's index. When their list is full, its last binding has to do.
  uint32_t RegisterTextureBinding(uint32_t fetch_constant, xenos::DataDimension dimension,
                                  bool is_signed);
  uint32_t RegisterSamplerBinding(uint32_t fetch_constant, xenos::TextureFilter mag_filter,
                                  xenos::TextureFilter min_filter, xenos::TextureFilter mip_filter,
                                  xenos::AnisoFilter aniso_filter);

  // These two are for translations without bindless resources.
  DxbcRegister Texture(uint32_t binding);
  DxbcRegister Sampler(uint32_t binding) const { return dxbc::Sampler(binding, binding); }

  // With bindless resources, a binding is an index into a heap, which has to be brought into a
  // temporary.
  DxbcRegister TextureDescriptorIndex(uint32_t binding);
  DxbcRegister SamplerDescriptorIndex(uint32_t binding);
  DxbcRegister BindlessTexture(uint32_t binding, const DxbcRegister& descriptor_index);
  DxbcRegister BindlessSampler(const DxbcRegister& descriptor_index) const;

  const std::vector<DxbcShader::TextureBinding>& textures() const { return textures_; }
  const std::vector<DxbcShader::SamplerBinding>& samplers() const { return samplers_; }

  // The names in the result last as long as this object.
  dxbc::ResourceDefinition Describe(const ConstantRegisterMap& constants) const;
  void Declare(DxbcCodeWriter& a, const ConstantRegisterMap& constants) const;
  uint64_t GetFeatureFlags(dxbc::ProgramType type) const;

 private:
  struct Srv {
    enum class Kind { kSharedMemory, kTexture, kBindlessTextures } kind;
    uint32_t texture_binding = 0;
    xenos::DataDimension bindless_dimension{};

    bool operator==(const Srv&) const = default;
  };

  DxbcRegister SystemAt(uint32_t first_word, uint32_t words, uint32_t row);
  DxbcRegister Constant(CbufferRegister buffer, DxbcOperandIndex row);
  DxbcRegister ConstantWord(CbufferRegister buffer, uint32_t word);
  uint32_t NextDescriptorIndex() const;

  uint32_t CountRows(CbufferRegister buffer, const ConstantRegisterMap& constants) const;
  dxbc::ConstantBuffer DescribeBuffer(CbufferRegister buffer,
                                      const ConstantRegisterMap& constants) const;
  dxbc::Binding DescribeSrv(uint32_t id) const;
  std::vector<dxbc::Binding> DescribeBindings() const;

  bool bindless_;

  // In these lists an entry's place is the id of its range.
  std::vector<CbufferRegister> cbuffers_{CbufferRegister::kSystemConstants};
  std::vector<Srv> srvs_;
  std::vector<uint32_t> uav_registers_;

  // Which variables the shader reads, by their first word.
  std::bitset<sizeof(SystemConstants) / sizeof(uint32_t)> system_constants_used_;

  std::vector<DxbcShader::TextureBinding> textures_;
  std::vector<DxbcShader::SamplerBinding> samplers_;
  std::vector<std::string> texture_names_;
  std::vector<std::string> sampler_names_;
};

}  // namespace zub::graphics
