// The work, set up for the Direct3D 12 device.
#pragma once

#include <string>

#include "shader_assembler.h"
#include "work.h"

namespace bench {

// A shader as the guest's are translated: blocks, and jumps from each to the next.
inline std::vector<uint8_t> MakeOperations() {
  // r0 and r1 carry the values, and r2.x holds the label of the block to run next. The switch sits
  // in a loop, so each jump goes back through the loop's head.
  std::string text =
      "dcl_constantbuffer cb0[4]\ndcl_input_ps v0.xy linear\ndcl_output o0.xyzw\ndcl_temps 3\n"
      "mov r0, v0.xyxy\nmov r1, cb0[0]\nmov r2.x, l(0)\nloop\nswitch r2.x\ncase l(0)\n";
  for (int i = 0; i < 60; ++i) {
    // The 60 groups are cut into three blocks, labelled 0, 20 and 40. At i = 20 the text stores 20
    // in r2.x and continues, and the switch then enters case 20. The break after continue is not
    // reached.
    if (i == 20 || i == 40) {
      const std::string label = "l(" + std::to_string(i) + ")\n";
      text += "mov r2.x, " + label + "continue\nbreak\ncase " + label;
    }
    text +=
        "mad r0, r0, r1, cb0[1]\nmax r1, r1, r0.yzwx\nadd r0, r0, r1\nmul r1, r1, cb0[2]\n"
        "min r0, r0, cb0[3]\n";
  }
  // No case has the label -1 and there is no default, so the switch is passed over and the break
  // behind it leaves the loop. Without this the last block would run again without end.
  text += "mov r2.x, l(-1)\ncontinue\nbreak\nendswitch\nbreak\nendloop\n";
  return shader_assembler::Assemble("ps", text + "add o0, r0, r1\nret\n");
}

// Holds what the Direct3D 12 benchmarks share. A round calls Begin, sets a pipeline and its root
// arguments, draws, and ends with gpu.Execute. The one object is never deleted, so nothing is
// released while the program exits.
class Device {
 public:
  static Device& Get() {
    static Device& device = *new Device;
    return device;
  }

  // A command list that was reset keeps none of this state, so it is set in every drawing round.
  // Root arguments must follow this call, because it sets the root signature.
  void Begin() {
    ID3D12GraphicsCommandList& list = *gpu.list;
    const D3D12_VIEWPORT viewport{0, 0, kWidth, kHeight, 0, 1};
    const D3D12_RECT scissor{0, 0, kWidth, kHeight};
    const D3D12_CPU_DESCRIPTOR_HANDLE view = targets.At(0).cpu;
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get()};
    list.SetDescriptorHeaps(1, heaps);
    list.OMSetRenderTargets(1, &view, FALSE, nullptr);
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.SetGraphicsRootSignature(root_signature.Get());
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
  }

  TestDevice gpu;
  ComPtr<ID3D12Resource> target;
  // Descriptors hold no reference to their resources, so this list keeps the textures alive. Slot
  // i of the views shows textures[i].
  std::vector<ComPtr<ID3D12Resource>> textures;
  Descriptors targets;
  Descriptors views;
  ComPtr<ID3D12RootSignature> root_signature;
  ComPtr<ID3D12PipelineState> quads;
  ComPtr<ID3D12PipelineState> operations;
  ComPtr<ID3D12Resource> places;
  ComPtr<ID3D12Resource> operands;

 private:
  Device() {
    target = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kWidth, kHeight,
                                           D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
    targets = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
    gpu->CreateRenderTargetView(target.Get(), nullptr, targets.At(0).cpu);
    views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kTextures);
    for (UINT i = 0; i < kTextures; ++i) {
      // The product is formed first, and the upper byte keeps alpha full. Texture 1 is 0xFF0F0804,
      // which is red 4, green 8 and blue 15. Up to i = 17 the product stays below the alpha byte.
      const std::vector<uint32_t> texels(kTextureSize * kTextureSize, 0xFF000000 | i * 0x0F0804);
      textures.push_back(gpu.CreateTexture(
          TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kTextureSize, kTextureSize), Bytes(texels)));
      gpu->CreateShaderResourceView(textures.back().Get(), nullptr, views.At(i).cpu);
    }
    const D3D12_DESCRIPTOR_RANGE range{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0};
    // Both constant buffers are b0. Their separate visibility keeps them from clashing, so each
    // stage finds its own.
    const D3D12_ROOT_PARAMETER parameters[] = {
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
         .ShaderVisibility = D3D12_SHADER_VISIBILITY_VERTEX},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
         .ShaderVisibility = D3D12_SHADER_VISIBILITY_PIXEL},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {1, &range}},
    };
    // A sampler in the root signature needs no heap, which is why Begin sets only the heap of
    // views.
    const D3D12_STATIC_SAMPLER_DESC sampler{
        .Filter = D3D12_FILTER_MIN_MAG_MIP_LINEAR,
        .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
        .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
        .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
    };
    root_signature = gpu.CreateRootSignature(parameters, {&sampler, 1});
    // Both pipelines use the same root signature and vertex shader, so Begin serves either.
    quads = gpu.CreatePipeline(
        PlainPipeline(root_signature.Get(), Code(small_quad_vs), Code(textured_ps)));
    operations = gpu.CreatePipeline(
        PlainPipeline(root_signature.Get(), Code(small_quad_vs), Code(MakeOperations())));
    places = gpu.CreateUpload(MakePlaces());
    operands = gpu.CreateUpload(MakeOperands());
  }
};

}  // namespace bench
