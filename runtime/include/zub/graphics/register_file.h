// The state of the GPU: one flat array of words in host order.
//
// The command thread and, through the register window, guest threads use it without a lock, so a
// register is always read and written whole. The window does not reach the shader constants.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <cstring>

#include "zub/graphics/fetch_constants.h"
#include "zub/graphics/registers.h"

namespace zub::graphics {

inline constexpr uint32_t kGpuRegisterCount = 0x5003;

struct RegisterInfo {
  enum class Type : uint32_t { kDword, kFloat };

  Type type;
  const char* name;
};

struct IndexBufferInfo {
  // What swaps 32 bits cannot swap the halves of two indices.
  xenos::Endian index_endian() const {
    return format == xenos::IndexFormat::kInt16 ? xenos::EndianOf16BitIndices(endianness)
                                                : endianness;
  }

  xenos::IndexFormat format;
  xenos::Endian endianness;
  uint32_t count;  // that the draw takes
  uint32_t guest_base;
  uint64_t length;  // bytes
};

class RegisterFile {
 public:
  // Null for an index without a name.
  static const RegisterInfo* GetRegisterInfo(uint32_t index);

  uint32_t operator[](uint32_t index) const { return At(index).load(std::memory_order_relaxed); }
  void Set(uint32_t index, uint32_t value) { At(index).store(value, std::memory_order_relaxed); }

  // A register as its fields, or as a float.
  template <class T>
  T Get(uint32_t index = T::kIndex) const {
    return std::bit_cast<T>((*this)[index]);
  }

  reg::ColorInfo GetColorInfo(uint32_t target) const {
    return Get<reg::ColorInfo>(reg::kColorInfoRegisters[target]);
  }
  reg::BlendControl GetBlendControl(uint32_t target) const {
    return Get<reg::BlendControl>(reg::kBlendControlRegisters[target]);
  }
  reg::ConstantRange GetConstantRange(xenos::ShaderType type) const {
    return Get<reg::ConstantRange>(type == xenos::ShaderType::kVertex ? reg::SQ_VS_CONST
                                                                      : reg::SQ_PS_CONST);
  }

  // The index buffer of a draw that has one.
  IndexBufferInfo GetIndexBuffer() const {
    const auto draw = Get<reg::DrawInitiator>();
    const auto buffer = Get<reg::DmaSize>();
    const uint32_t index_size = xenos::IndexSize(draw.index_format);
    return {.format = draw.index_format,
            .endianness = buffer.endian,
            .count = draw.index_count,
            .guest_base = (*this)[reg::VGT_DMA_BASE] & ~(index_size - 1),
            .length = uint64_t{buffer.index_count} * index_size};
  }

  template <class T = std::array<float, 4>>
  T GetFloatConstant(uint32_t index) const {
    return GetConstant<T>(reg::SHADER_CONSTANT_000_X, index);
  }
  xenos::VertexFetchConstant GetVertexFetchConstant(uint32_t index) const {
    return GetConstant<xenos::VertexFetchConstant>(reg::SHADER_CONSTANT_FETCH_00_0, index);
  }
  xenos::TextureFetchConstant GetTextureFetchConstant(uint32_t index) const {
    return GetConstant<xenos::TextureFetchConstant>(reg::SHADER_CONSTANT_FETCH_00_0, index);
  }
  bool GetBoolConstant(uint32_t index) const {
    return values_[reg::SHADER_CONSTANT_BOOL_000_031 + index / 32] >> index % 32 & 1;
  }
  xenos::LoopConstant GetLoopConstant(uint32_t index) const {
    return GetConstant<xenos::LoopConstant>(reg::SHADER_CONSTANT_LOOP_00, index);
  }

  // All registers, for copies of whole blocks.
  uint32_t* data() { return values_.data(); }
  const uint32_t* data() const { return values_.data(); }

 private:
  std::atomic_ref<uint32_t> At(uint32_t index) const {
    return std::atomic_ref(const_cast<uint32_t&>(values_[index]));
  }

  template <class T>
  T GetConstant(reg::Index block, uint32_t index) const {
    T constant;
    std::memcpy(&constant, &values_[block + index * (sizeof(T) / 4)], sizeof(T));
    return constant;
  }

  std::array<uint32_t, kGpuRegisterCount> values_{};
};

}  // namespace zub::graphics
