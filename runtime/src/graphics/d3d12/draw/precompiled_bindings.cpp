/*
 * Gathers the registers, texture indices and sampler indices of a draw into one constant block and
 * binds it with the float and fetch constants at the PrecompiledRoot parameters. Both shader
 * stages add to the same block, whose places are chosen by fetch constant. Everything is looked up
 * and uploaded before the first root binding is recorded, so a failure leaves the recorder as it
 * was.
 */
#include "draw/precompiled_bindings.h"

#include <bit>

#include "command_processor/descriptor_heaps.h"
#include "command_processor/root_signatures.h"
#include "draw/constant_buffers.h"
#include "draw/draw.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/qx4_native_shader_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"

namespace zub::graphics::d3d12 {
namespace {

constexpr uint32_t kFetchConstantCount = PrecompiledShaderConstants::kFetchConstantCount;

// A missing shader adds no bits. One without a native blob gets the mask of a default
// NativeDxilBlob.
uint32_t SpecConstantMask(const Shader* shader) {
  if (!shader) return 0;
  return GetQx4NativeDxilBlob(shader->ucode_data_hash())
      .value_or(NativeDxilBlob{})
      .spec_constant_mask;
}

PrecompiledShaderConstants MakeConstants(const RegisterFile& regs, const SystemConstants& system,
                                         const Draw& draw) {
  const xenos::CompareFunction alpha_test = GetAlphaTestFunction(regs.Get<reg::ColorControl>());
  uint32_t flags = kSpecConstant0;
  // A function of kAlways passes every pixel, so a disabled alpha test and one that cannot reject
  // anything both leave the flag out.
  if (alpha_test != xenos::CompareFunction::kAlways) flags |= kSpecConstantAlphaTest;

  // A flag survives only if the mask of at least one of the two shaders contains it. The alpha
  // test function and reference are filled in regardless.
  PrecompiledShaderConstants block{
      .bool_constants = regs[reg::SHADER_CONSTANT_BOOL_000_031],
      .alpha_test_reference = regs.Get<float>(reg::RB_ALPHA_REF),
      .flags = flags & (SpecConstantMask(draw.vertex_shader) | SpecConstantMask(draw.pixel_shader)),
      .alpha_test_function = static_cast<uint32_t>(alpha_test),
      .vertex_index_endian = system.yv_vertex_index_endian,
      .ndc_scale = system.yv_ndc_scale,
      .ndc_offset = system.yv_ndc_offset};
  for (uint32_t i = 0; i < xenos::kLoopConstantCount; ++i) {
    const auto bytes = std::bit_cast<std::array<int8_t, 4>>(regs.GetLoopConstant(i));
    // The first byte is unsigned and the other three are signed. A constant of 0x00FF0010 has the
    // bytes 10, 00, FF, 00 from the lowest up, which gives 16, 0, -1, 0.
    block.loop_constants[i] = {static_cast<uint8_t>(bytes[0]), bytes[1], bytes[2], bytes[3]};
  }
  return block;
}

// Works out places relative to kFirstTexture. The lower bound on the index also keeps that
// subtraction from wrapping around to a huge value.
bool AddTextures(D3D12TextureCache& textures, const DxbcShader& shader,
                 PrecompiledShaderConstants& block) {
  constexpr auto kFirstTexture = static_cast<uint32_t>(SystemView::kFirstTexture);
  for (const DxbcShader::TextureBinding& binding : shader.host_texture_bindings()) {
    const uint32_t index = textures.GetBindingBindlessSrvIndex(binding);
    if (binding.fetch_constant >= kFetchConstantCount || index < kFirstTexture) return false;
    // The signed and the unsigned view share the place, and one of them is usually null.
    uint32_t& place =
        block.texture_indices[static_cast<size_t>(binding.dimension)][binding.fetch_constant];
    const bool is_null = index < static_cast<uint32_t>(SystemView::kCount);
    // Null views lie below kCount. One is stored only while the place is still 0, and a real view
    // replaces whatever is there, so the order of the signed and unsigned bindings does not matter
    // when one of them is null.
    if (!is_null || place == 0) place = index - kFirstTexture;
  }
  return true;
}

bool AddSamplers(D3D12TextureCache& textures, BindlessSamplerHeap& heap, const DxbcShader& shader,
                 PrecompiledShaderConstants& block) {
  for (const DxbcShader::SamplerBinding& binding : shader.host_sampler_bindings()) {
    if (binding.fetch_constant >= kFetchConstantCount) return false;
    const auto key = textures.ComputeSamplerKey(binding);
    const auto index =
        heap.FindOrAdd(key, [&](auto handle) { textures.WriteSamplerDescriptor(key, handle); });
    if (!index) {
      ZUB_ERROR(Gpu, "QX4 native shader: bindless sampler heap overflow");
      return false;
    }
    // Samplers are placed by fetch constant alone, so when two bindings share a constant the later
    // one stays.
    block.sampler_indices[binding.fetch_constant] = *index;
  }
  return true;
}

}  // namespace

bool UpdateQx4NativeBindings(D3D12CommandProcessor& processor, DescriptorHeaps& heaps,
                             ConstantBuffers& constants, const Draw& draw,
                             ID3D12RootSignature* root_signature) {
  PrecompiledShaderConstants block =
      MakeConstants(processor.register_file(), constants.system_constants(), draw);
  D3D12TextureCache& textures = processor.texture_cache();
  // The pixel shader may be null; its textures and samplers are then left out, but its float
  // constants are still uploaded below.
  for (const D3D12Shader* shader : {draw.vertex_shader, draw.pixel_shader}) {
    if (shader && !(AddTextures(textures, *shader, block) &&
                    AddSamplers(textures, heaps.bindless_samplers(), *shader, block))) {
      return false;
    }
  }

  // The float registers are split in half: the vertex stage reads from constant 000 and the pixel
  // stage from 256.
  constexpr uint32_t kStageRegisters = kFloatRegisterCount / 2;
  const auto vertex_floats = constants.UploadRegisters(reg::SHADER_CONSTANT_000_X, kStageRegisters);
  const auto pixel_floats = constants.UploadRegisters(reg::SHADER_CONSTANT_256_X, kStageRegisters);
  const auto fetch =
      constants.UploadRegisters(reg::SHADER_CONSTANT_FETCH_00_0, xenos::kFetchRegisterCount);
  // The block has to be uploaded after the loop above, which is what fills in its indices.
  const auto block_address = constants.Upload(&block, sizeof block);
  if (!vertex_floats || !pixel_floats || !fetch || !block_address) return false;

  CommandRecorder& recorder = processor.recorder();
  // Comes before the other bindings, because in D3D12 a change of root signature invalidates the
  // root arguments set earlier.
  recorder.BindGuestRootSignature(root_signature);
  recorder.BindRootConstantBuffer(PrecompiledRoot::kVertexFloatConstants, vertex_floats);
  recorder.BindRootConstantBuffer(PrecompiledRoot::kPixelFloatConstants, pixel_floats);
  recorder.BindRootConstantBuffer(PrecompiledRoot::kShaderConstants, block_address);
  recorder.BindRootConstantBuffer(PrecompiledRoot::kFetchConstants, fetch);
  recorder.BindRootShaderResource(PrecompiledRoot::kSharedMemory,
                                  processor.shared_memory().buffer_gpu_address());
  recorder.BindRootTable(PrecompiledRoot::kSamplerHeap, heaps.bindless_samplers().gpu_start());
  recorder.BindRootTable(PrecompiledRoot::kViewHeap, heaps.bindless_views()[0].gpu);
  return true;
}

}  // namespace zub::graphics::d3d12
