// The kinds of ownership transfers, and what their shaders are given.
#pragma once

#include <bit>
#include <cstdint>

#include "zub/graphics/d3d12/render_target_settings.h"

namespace zub::graphics::d3d12 {

enum class TransferMode : uint32_t {
  kColorAsDepth,
  kColorCopy,
  kDepthCopy,
  kDepthAsColor,
  // Where shaders cannot write the stencil reference, stencil is cleared and then set bit by bit.
  kColorStencilBit,
  kDepthStencilBit,
  kColorAsDepthWithHostDepth,
  kDepthCopyWithHostDepth,
};

enum class TransferOutput { kColor, kDepth, kStencilBit };

// A root signature has some of these parameters, in this order.
enum class TransferRootParameter : uint32_t {
  kStencilBitMaskConstant,
  kColorSourceTable,
  kDepthSourceTable,
  kStencilSourceTable,
  kAddressConstant,
  kHostDepthSourceTable,
  kHostDepthAddressConstant,
};
inline constexpr uint32_t kTransferRootParameterCount = 7;

// The register of a parameter's constant buffer or texture.
constexpr uint32_t RegisterOf(TransferRootParameter parameter) {
  constexpr uint32_t kRegisters[kTransferRootParameterCount] = {0, 0, 1, 2, 1, 3, 2};
  return kRegisters[static_cast<uint32_t>(parameter)];
}

// The value of a kind has a bit for each of its parameters.
enum class TransferRootSignatureKind : uint32_t {
  kColor = 0x12,
  kDepth = 0x14,
  kDepthStencil = 0x1C,
  kColorIntoStencilBit = 0x13,
  kStencilIntoStencilBit = 0x19,
  kColorWithHostDepth = 0x72,
  kDepthWithHostDepth = 0x74,
  kDepthStencilWithHostDepth = 0x7C,
};

constexpr bool Has(TransferRootSignatureKind kind, TransferRootParameter parameter) {
  return static_cast<uint32_t>(kind) >> static_cast<uint32_t>(parameter) & 1;
}

constexpr uint32_t IndexIn(TransferRootSignatureKind kind, TransferRootParameter parameter) {
  return std::popcount(static_cast<uint32_t>(kind) &
                       ((1u << static_cast<uint32_t>(parameter)) - 1));
}

// Leads from a tile of the destination to the same tile in a source. Pitches are tiles in a row.
struct TransferAddress {
  uint32_t destination_pitch : 10;
  uint32_t source_pitch : 10;
  uint32_t base_difference : 12;  // the destination's less the source's; it wraps
};
static_assert(sizeof(TransferAddress) == sizeof(uint32_t));

struct TransferPipelineKey {
  uint32_t word() const { return std::bit_cast<uint32_t>(*this); }

  TransferOutput output() const { return info().output; }
  TransferRootSignatureKind root_signature(const RenderTargetSettings& settings) const {
    return settings.native_stencil_output ? info().with_stencil_reference : info().root_signature;
  }
  SampleFormat destination() const {
    return {output() != TransferOutput::kColor, destination_format};
  }
  SampleFormat source() const {
    return {!Has(info().root_signature, TransferRootParameter::kColorSourceTable), source_format};
  }

  xenos::MsaaSamples destination_msaa : 2;
  uint32_t destination_format : 4;
  xenos::MsaaSamples source_msaa : 2;
  xenos::MsaaSamples host_depth_msaa : 2;
  uint32_t source_format : 4;
  uint32_t host_depth_is_copy : 1;  // it is the destination's own, in the EDRAM buffer
  TransferMode mode : 3;
  uint32_t unused_18 : 14;

 private:
  struct ModeInfo {
    TransferOutput output;
    TransferRootSignatureKind root_signature;
    TransferRootSignatureKind with_stencil_reference;
  };

  ModeInfo info() const {
    using enum TransferRootSignatureKind;
    static constexpr ModeInfo kModes[] = {
        {TransferOutput::kDepth, kColor, kColor},
        {TransferOutput::kColor, kColor, kColor},
        {TransferOutput::kDepth, kDepth, kDepthStencil},
        {TransferOutput::kColor, kDepthStencil, kDepthStencil},
        {TransferOutput::kStencilBit, kColorIntoStencilBit, kColorIntoStencilBit},
        {TransferOutput::kStencilBit, kStencilIntoStencilBit, kStencilIntoStencilBit},
        {TransferOutput::kDepth, kColorWithHostDepth, kColorWithHostDepth},
        {TransferOutput::kDepth, kDepthWithHostDepth, kDepthStencilWithHostDepth},
    };
    return kModes[static_cast<uint32_t>(mode)];
  }
};
static_assert(sizeof(TransferPipelineKey) == sizeof(uint32_t));

}  // namespace zub::graphics::d3d12
