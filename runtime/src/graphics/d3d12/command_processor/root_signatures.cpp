/*
 * Builds the root signatures that draws are recorded with. With bindless resources, Initialize
 * makes all of them: one for guest shaders without tessellation, one with it, and one for
 * precompiled shaders. Without them, GetRootSignature makes one the first time a combination of
 * binding counts turns up and keeps it in a map behind a mutex. A parameter's position is an
 * agreement with the code that sets it, so the arrays here must keep the order of the BindfulRoot,
 * BindlessRoot and PrecompiledRoot indices, and the optional tables that of
 * GetRootExtraParameterIndices.
 */
#include "command_processor/root_signatures.h"

#include <span>
#include <vector>

#include "zub/core/log.h"
#include "zub/graphics/d3d12/descriptor_handles.h"
#include "zub/graphics/pipeline/shader/dxbc_shader.h"
#include "zub/graphics/pipeline/shader/system_constants.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

constexpr auto kAll = D3D12_SHADER_VISIBILITY_ALL;
constexpr auto kPixel = D3D12_SHADER_VISIBILITY_PIXEL;
constexpr auto kSrv = D3D12_DESCRIPTOR_RANGE_TYPE_SRV;
constexpr auto kUav = D3D12_DESCRIPTOR_RANGE_TYPE_UAV;
constexpr auto kSampler = D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER;
// D3D12 reads this count as a range without an upper end, which lets shaders index any slot from
// the range's start on.
constexpr uint32_t kUnbounded = UINT32_MAX;

struct BindingCounts {
  // A draw may have no pixel shader; a null pointer then counts as no bindings.
  explicit BindingCounts(const DxbcShader* shader)
      : textures(shader ? static_cast<uint32_t>(shader->host_texture_bindings().size()) : 0),
        samplers(shader ? static_cast<uint32_t>(shader->host_sampler_bindings().size()) : 0) {}

  // Both counts in 15 bits.
  uint32_t Key() const { return textures | samplers << 8; }

  // Key leaves 8 bits for the textures and 7 for the samplers, so counts above 255 and 127 would
  // run into their neighbours.
  uint32_t textures;
  uint32_t samplers;
};

// A tessellated draw runs the guest's vertex shader as the domain shader.
D3D12_SHADER_VISIBILITY VertexVisibility(bool tessellated) {
  return tessellated ? D3D12_SHADER_VISIBILITY_DOMAIN : D3D12_SHADER_VISIBILITY_VERTEX;
}

D3D12_ROOT_PARAMETER Descriptor(D3D12_ROOT_PARAMETER_TYPE type, uint32_t shader_register,
                                uint32_t space, D3D12_SHADER_VISIBILITY visibility) {
  return {.ParameterType = type,
          .Descriptor = {shader_register, space},
          .ShaderVisibility = visibility};
}

// Constant buffers are root descriptors: a draw sets their GPU address directly and takes nothing
// from a heap.
D3D12_ROOT_PARAMETER Constants(CbufferRegister buffer, D3D12_SHADER_VISIBILITY visibility) {
  return Descriptor(D3D12_ROOT_PARAMETER_TYPE_CBV, static_cast<uint32_t>(buffer), 0, visibility);
}

D3D12_ROOT_PARAMETER Table(std::span<const D3D12_DESCRIPTOR_RANGE> ranges,
                           D3D12_SHADER_VISIBILITY visibility = kAll) {
  // Only a pointer to the ranges is stored, so they have to outlive the call to Create.
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
          .DescriptorTable = {static_cast<UINT>(ranges.size()), ranges.data()},
          .ShaderVisibility = visibility};
}

// All textures of the bindless heap, for a table that begins with the heap.
constexpr D3D12_DESCRIPTOR_RANGE HeapTextures(auto space) {
  // Register 0 falls on heap slot kFirstTexture, so a shader's index is the heap index less that.
  // Several of these ranges may cover the same slots, as each lies in its own register space.
  return {kSrv, kUnbounded, 0, static_cast<uint32_t>(space),
          static_cast<uint32_t>(SystemView::kFirstTexture)};
}

// The last field is the place in the table, so the descriptors must be written in this order. The
// EDRAM view comes last so that it can be cut off.
constexpr D3D12_DESCRIPTOR_RANGE kSharedMemoryAndEdram[] = {
    {kSrv, 1, kSharedMemorySrvRegister, 0, 0},
    {kUav, 1, kSharedMemoryUavRegister, 0, 1},
    {kUav, 1, kEdramUavRegister, 0, 2},
};

auto Create(const ui::d3d12::D3D12Provider& provider,
            std::span<const D3D12_ROOT_PARAMETER> parameters,
            D3D12_ROOT_SIGNATURE_FLAGS flags = D3D12_ROOT_SIGNATURE_FLAG_NONE) {
  return ui::d3d12::util::CreateRootSignature(
      provider, {static_cast<UINT>(parameters.size()), parameters.data(), 0, nullptr, flags});
}

}  // namespace

RootExtraParameterIndices GetRootExtraParameterIndices(const DxbcShader& vertex_shader,
                                                       const DxbcShader* pixel_shader) {
  // Stages without textures or samplers get no table, and the later ones move up. With 2 pixel
  // textures, no pixel samplers, 1 vertex texture and 1 vertex sampler, the indices are
  // kFirstStageTable, kNone, then kFirstStageTable + 1 and + 2.
  const BindingCounts vertex(&vertex_shader), pixel(pixel_shader);
  uint32_t next = BindfulRoot::kFirstStageTable;
  const auto take = [&](uint32_t count) {
    return count ? next++ : RootExtraParameterIndices::kNone;
  };
  // A braced list is evaluated from left to right, so the tables are numbered in this order and
  // next, read last, is the total number of parameters.
  return {take(pixel.textures), take(pixel.samplers), take(vertex.textures), take(vertex.samplers),
          next};
}

bool RootSignatures::Initialize() {
  // Signatures without bindless resources depend on the shaders, so they wait for
  // GetRootSignature.
  if (!bindless_) return true;
  bindless_plain_ = CreateBindless(false);
  if (!bindless_plain_) {
    ZUB_ERROR(Gpu,
              "Failed to create the global root signature for bindless resources, the version for "
              "use without tessellation");
    return false;
  }
  bindless_tessellated_ = CreateBindless(true);
  if (!bindless_tessellated_) {
    ZUB_ERROR(Gpu,
              "Failed to create the global root signature for bindless resources, the version for "
              "use with tessellation");
    return false;
  }
  precompiled_ = CreatePrecompiled();
  if (!precompiled_) {
    ZUB_ERROR(Gpu, "Failed to create the QX4 native shader root signature");
    return false;
  }
  return true;
}

ID3D12RootSignature* RootSignatures::GetRootSignature(const DxbcShader& vertex_shader,
                                                      const DxbcShader* pixel_shader,
                                                      bool tessellated) {
  // Needs no lock, as GetRootSignature only reads these two.
  if (bindless_) return (tessellated ? bindless_tessellated_ : bindless_plain_).Get();

  const BindingCounts vertex(&vertex_shader), pixel(pixel_shader);
  // Held during creation too, so that two threads asking for the same combination do not both
  // build it.
  const std::lock_guard lock(bindful_mutex_);
  // Shaders with equal counts share a signature. Pixel 3 textures and 2 samplers give 3 + 512 =
  // 515, one vertex texture adds 32768, for a key of 33283; tessellation sets bit 30 on top.
  Signature& signature = bindful_[pixel.Key() | vertex.Key() << 15 | uint32_t{tessellated} << 30];
  // After a failure the entry stays empty, so the next call tries again, and this one returns
  // null.
  if (!signature) signature = CreateBindful(vertex_shader, pixel_shader, tessellated);
  if (!signature) {
    ZUB_ERROR(Gpu,
              "Failed to create a root signature with {} pixel textures, {} pixel samplers, {} "
              "vertex textures and {} vertex samplers",
              pixel.textures, pixel.samplers, vertex.textures, vertex.samplers);
  }
  return signature.Get();
}

RootSignatures::Signature RootSignatures::CreateBindful(const DxbcShader& vertex_shader,
                                                        const DxbcShader* pixel_shader,
                                                        bool tessellated) const {
  using enum CbufferRegister;
  const auto vertex_stage = VertexVisibility(tessellated);
  // These six are in every signature, so kFirstStageTable must be the index right after them. Both
  // stages have their float constants in the same register; only the visibility keeps the two
  // buffers apart.
  std::vector<D3D12_ROOT_PARAMETER> parameters = {
      Constants(kFetchConstants, kAll),
      Constants(kFloatConstants, vertex_stage),
      Constants(kFloatConstants, kPixel),
      Constants(kSystemConstants, kAll),
      Constants(kBoolLoopConstants, kAll),
      Table(std::span(kSharedMemoryAndEdram).first(edram_is_rov_ ? 3 : 2)),
  };

  const BindingCounts vertex(&vertex_shader), pixel(pixel_shader);
  // In the order in which GetRootExtraParameterIndices numbers them. Changing one without the
  // other would bind tables to the wrong stage.
  const std::pair<D3D12_DESCRIPTOR_RANGE, D3D12_SHADER_VISIBILITY> tables[] = {
      {{kSrv, pixel.textures, kFirstTextureSrvRegister, 0, 0}, kPixel},
      {{kSampler, pixel.samplers, 0, 0, 0}, kPixel},
      {{kSrv, vertex.textures, kFirstTextureSrvRegister, 0, 0}, vertex_stage},
      {{kSampler, vertex.samplers, 0, 0, 0}, vertex_stage},
  };
  for (const auto& [range, visibility] : tables) {
    // Empty ranges are left out, matching kNone. The table points at the element in tables, not at
    // a copy, so it is still valid in Create.
    if (range.NumDescriptors) parameters.push_back(Table({&range, 1}, visibility));
  }
  return Create(provider_, parameters);
}

RootSignatures::Signature RootSignatures::CreateBindless(bool tessellated) const {
  using enum CbufferRegister;
  static constexpr D3D12_DESCRIPTOR_RANGE kSamplers[] = {{kSampler, kUnbounded, 0, 0, 0}};
  // The EDRAM view comes first so that subspan can drop it when it is not used. The other ranges
  // have fixed offsets from the start of the heap and do not move when it goes.
  static constexpr D3D12_DESCRIPTOR_RANGE kEdramAndTextures[] = {
      {kUav, 1, kEdramUavRegister, 0, static_cast<uint32_t>(SystemView::kEdramTypedUav)},
      HeapTextures(SrvSpace::kBindless2DArrays),
      HeapTextures(SrvSpace::kBindless3D),
      HeapTextures(SrvSpace::kBindlessCubes),
  };
  const auto vertex_stage = VertexVisibility(tessellated);
  // One parameter too many would not compile, but one too few would: the rest would be zeroed, so
  // a new index in BindlessRoot needs its entry here.
  const D3D12_ROOT_PARAMETER parameters[BindlessRoot::kCount] = {
      Constants(kFetchConstants, kAll),
      Constants(kFloatConstants, vertex_stage),
      Constants(kFloatConstants, kPixel),
      Constants(kDescriptorIndices, kPixel),
      Constants(kDescriptorIndices, vertex_stage),
      Constants(kSystemConstants, kAll),
      Constants(kBoolLoopConstants, kAll),
      Table(std::span(kSharedMemoryAndEdram).first(2)),
      Table(kSamplers),
      Table(std::span(kEdramAndTextures).subspan(edram_is_rov_ ? 0 : 1)),
  };
  return Create(provider_, parameters);
}

RootSignatures::Signature RootSignatures::CreatePrecompiled() const {
  // The unbounded texture ranges take up all texture registers of spaces 0 to 3, so the root SRV
  // in register 0 needs a space beyond them.
  constexpr uint32_t kSpace = 4;
  constexpr auto kCbv = D3D12_ROOT_PARAMETER_TYPE_CBV;
  constexpr auto kVertex = D3D12_SHADER_VISIBILITY_VERTEX;
  static constexpr D3D12_DESCRIPTOR_RANGE kSamplers[] = {{kSampler, kUnbounded, 0, 3, 0}};
  static constexpr D3D12_DESCRIPTOR_RANGE kTextures[] = {HeapTextures(3), HeapTextures(0),
                                                         HeapTextures(1), HeapTextures(2)};
  const D3D12_ROOT_PARAMETER parameters[PrecompiledRoot::kCount] = {
      Descriptor(kCbv, 0, kSpace, kVertex),
      Descriptor(kCbv, 1, kSpace, kPixel),
      Descriptor(kCbv, 2, kSpace, kAll),
      Descriptor(kCbv, 3, kSpace, kVertex),
      Descriptor(D3D12_ROOT_PARAMETER_TYPE_SRV, 0, kSpace, kVertex),
      Table(kSamplers),
      Table(kTextures),
  };
  // Only these shaders get the flag, which D3D12 requires for pipelines with an input layout.
  return Create(provider_, parameters,
                D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT);
}

}  // namespace zub::graphics::d3d12
