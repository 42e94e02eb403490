// A draw of the guest as the runtime writes it: raw vertices in the guest's byte order, a geometry
// shader that completes rectangles, programs with jumps, and the registers and tables that all of
// them share.
#include <bit>
#include <cstring>

#include "graphics_test.h"
#include "shader_assembler.h"

namespace {

using namespace test_device;

// The vertex id is offset and clamped by cb0[1], then the loop steers itself by r5.y: 0 fetches 16
// bytes at the base in cb3[0] plus 16 times the index, 4 copies the last two words to o0, and -1
// matches no case, so that the break behind the switch ends the loop. Where the low bits of
// cb3[0].y are 2, both exchanges run: 0x0000803F becomes 0x00003F80 by bytes, then 0x3F800000 by
// halves, which is 1.0.
constexpr const char* kVertexShader = R"(
dcl_constantbuffer cb0[29]
dcl_constantbuffer cb3[48]
dcl_resource_raw t0
dcl_uav_raw u0
dcl_input_sgv v0.x uint vertex_id
dcl_output o0.xyzw
dcl_output_siv o1.xyzw position
dcl_output o2.x
dcl_temps 9
mov r2, l(0, 0, 0, 0)
mov r5, l(0, 0, 0, 0)
mov o0, l(0, 0, 0, 0)
ine r0.x, v0.x, cb0[0].w
and r0.x, v0.x, r0.x
switch cb0[1].x
case l(1)
case l(2)
and r0.y, r0.x, l(0x00FF00FF)
ushr r0.x, r0.x, l(8)
and r0.x, r0.x, l(0x00FF00FF)
umad r0.x, r0.y, l(256), r0.x
break
endswitch
iadd r0.x, r0.x, cb0[1].y
and r0.x, r0.x, l(0x00FFFFFF)
umax r0.x, r0.x, cb0[1].z
umin r0.x, r0.x, cb0[1].w
utof r0.x, r0.x
loop
switch r5.y
case l(0)
round_ni r8.w, r0.x
ftoi r8.w, r8.w
and r4.w, cb3[0].x, l(0xFFFFFFFC)
imad r8.w, r8.w, l(16), r4.w
and r4.x, cb0[0].x, l(1)
if_z r4.x
ld_raw r4, r8.w, t0
else
ld_raw r4, r8.w, u0
endif
and r7.x, cb3[0].y, l(3)
switch r7.x
case l(1)
case l(2)
and r6, r4, l(0x00FF00FF, 0x00FF00FF, 0x00FF00FF, 0x00FF00FF)
ushr r4, r4, l(8, 8, 8, 8)
and r4, r4, l(0x00FF00FF, 0x00FF00FF, 0x00FF00FF, 0x00FF00FF)
umad r4, r6, l(256, 256, 256, 256), r4
break
endswitch
switch r7.x
case l(2)
case l(3)
ushr r6, r4, l(16, 16, 16, 16)
bfi r4, l(16, 16, 16, 16), l(16, 16, 16, 16), r4, r6
break
endswitch
mov r2.xy, r4.xy
mov r2.zw, l(0, 0, 0.5, 1.0)
mov r5.y, l(4)
continue
break
case l(4)
mov o0, r4.zwzw
mov r5.y, l(-1)
continue
break
endswitch
break
endloop
and r1.x, cb0[0].x, l(8)
if_z r1.x
div r2.w, l(1.0), r2.w
endif
mul r2.xyz, r2.xyz, cb0[8].xyz
mad r2.xyz, cb0[9].xyz, r2.w, r2.xyz
mov o1, r2
mov o2.x, l(-1.0)
ret
)";

// The fourth corner lies opposite the right angle.
constexpr const char* kRectangles = R"(
dcl_input v[3][0].xyzw
dcl_input_siv v[3][1].xyzw position
dcl_temps 2
dcl_input_primitive 3
dcl_output_topology 5
dcl_output o0.xyzw
dcl_output_siv o1.xyzw position
dcl_max_output 4
ne r0, v[0][1], v[0][1]
or r0.xy, r0.xy, r0.zw
or r0.x, r0.x, r0.y
retc_nz r0.x
add r0.xy, v[2][1].xy, -v[1][1].xy
dp2 r0.x, r0, r0
add r0.zw, v[0][1].xxxy, -v[2][1].xxxy
dp2 r0.y, r0.zwzw, r0.zwzw
add r1.xy, v[1][1].xy, -v[0][1].xy
dp2 r0.z, r1, r1
lt r0.w, r0.y, r0.x
lt r0.x, r0.z, r0.x
and r0.x, r0.w, r0.x
if_nz r0.x
mov r0.xyz, l(0, 1, 2, 0)
else
lt r0.x, r0.z, r0.y
movc r0.xyz, r0.x, l(1, 2, 0, 0), l(2, 0, 1, 0)
endif
mov o0, v[r0.x][0]
mov o1, v[r0.x][1]
emit_stream m0
mov o0, v[r0.y][0]
mov o1, v[r0.y][1]
emit_stream m0
mov o0, v[r0.z][0]
mov o1, v[r0.z][1]
emit_stream m0
add r1, v[r0.y][0], -v[r0.x][0]
add r1, r1, v[r0.z][0]
mov o0, r1
add r1, v[r0.y][1], -v[r0.x][1]
add r1, r1, v[r0.z][1]
mov o1, r1
emit_stream m0
cut_stream m0
ret
)";

// One pass of the loop samples level 0 of layer 0, then r5.y = -1 leaves it. The branch on
// cb0[14].x would discard pixels of even x and narrow the coverage mask; the test leaves that
// constant at 0, so every pixel keeps the full mask.
constexpr const char* kPixelShader = R"(
dcl_constantbuffer cb0[29]
dcl_sampler s0
dcl_resource t1 2darray float
dcl_input_ps v0.xyzw linear
dcl_input_ps_siv v1.xyzw noperspective position
dcl_output o0.xyzw
dcl_output oMask
dcl_temps 6
mov r3, l(0, 0, 0, 0)
mov r5, l(0, 0, 0, 0)
mov r0, v0
loop
switch r5.y
case l(0)
mov r1.xy, r0.xy
mov r1.z, l(0)
sample_l r3, r1, t1, s0, l(0)
mov r5.y, l(-1)
continue
break
endswitch
break
endloop
mov oMask, l(0xFFFFFFFF)
if_nz cb0[14].x
ftou r2.xy, v1.xy
and r2.z, r2.x, l(1)
discard_z r2.z
mov oMask, r2.z
endif
mul r3, r3, cb0[15].x
mov o0, r3
ret
)";

// In bytes. It must be a multiple of 4, because the vertex shader clears the low two bits of the
// address it is given.
constexpr UINT kVerticesOffset = 256;

ComPtr<ID3D12RootSignature> CreateGuestRootSignature(TestDevice& gpu) {
  // The last number is the place in the table: t0 comes first and u0 follows it, so both views
  // must lie side by side in the heap.
  const D3D12_DESCRIPTOR_RANGE memory[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, 1}};
  // This one is t1, since t0 in the same register space is already the guest's memory.
  const D3D12_DESCRIPTOR_RANGE textures{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 1, 0, 0};
  const D3D12_DESCRIPTOR_RANGE samplers{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1, 0, 0, 0};
  const auto constants = [](UINT number, D3D12_SHADER_VISIBILITY visibility) {
    return D3D12_ROOT_PARAMETER{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
                                .Descriptor = {number, 0},
                                .ShaderVisibility = visibility};
  };
  const auto table = [](UINT count, const D3D12_DESCRIPTOR_RANGE* ranges,
                        D3D12_SHADER_VISIBILITY visibility) {
    return D3D12_ROOT_PARAMETER{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                                .DescriptorTable = {count, ranges},
                                .ShaderVisibility = visibility};
  };
  // The order here gives the indices that the draw binds by: 0 is b3, 3 is b0, 5 the memory, 6 the
  // texture and 7 the sampler. Register b1 may appear twice because the two parameters are visible
  // to different stages. The shaders declare none of b1 and b2, so the test leaves parameters 1, 2
  // and 4 unset.
  const D3D12_ROOT_PARAMETER parameters[] = {
      constants(3, D3D12_SHADER_VISIBILITY_ALL),
      constants(1, D3D12_SHADER_VISIBILITY_VERTEX),
      constants(1, D3D12_SHADER_VISIBILITY_PIXEL),
      constants(0, D3D12_SHADER_VISIBILITY_ALL),
      constants(2, D3D12_SHADER_VISIBILITY_ALL),
      table(2, memory, D3D12_SHADER_VISIBILITY_ALL),
      table(1, &textures, D3D12_SHADER_VISIBILITY_PIXEL),
      table(1, &samplers, D3D12_SHADER_VISIBILITY_PIXEL),
  };
  return gpu.CreateRootSignature(parameters);
}

// Position and texture coordinates of three corners, in the guest's byte order.
std::vector<uint32_t> GuestMemory() {
  // Each row of four is x, y, u, v. The right angle is at the second corner: the squared sides are
  // 4, 4 and 8, and the longest joins the first and third. The geometry shader therefore picks the
  // order 1, 2, 0 and adds the corner (-1, -1) + (1, 1) - (-1, 1) = (1, -1), with texture
  // coordinates (1, 1), which fills the target.
  constexpr float kVertices[] = {1, 1, 1, 0, -1, 1, 0, 0, -1, -1, 0, 1};
  std::vector<uint32_t> words(256);
  for (size_t i = 0; i < std::size(kVertices); ++i) {
    // The offset is in bytes and the vector holds words, so the first value lands in word 64. 1.0
    // is stored as 0x0000803F, which the vertex shader turns back.
    words[kVerticesOffset / 4 + i] = __builtin_bswap32(std::bit_cast<uint32_t>(kVertices[i]));
  }
  return words;
}

// Four words make one register of cb0, so word 4 * n + c is component c of cb0[n]. What stays 0
// matters too: bit 0 of cb0[0].x makes the vertex shader read t0 and not u0, and bit 3 makes it
// invert w, which is 1 here.
std::vector<uint32_t> SystemConstants() {
  std::vector<uint32_t> system(29 * 4);
  // cb0[0].w is the vertex id that the shader replaces by 0. No vertex of this draw has it.
  system[3] = ~0u;
  // cb0[1].w is the upper limit of the index. Left at 0, it would turn every vertex into the first
  // one.
  system[7] = 0xFFFFFF;
  // The scale of the position, cb0[8].xyz; with 0 all corners would fall together.
  for (int i = 0; i < 3; ++i) system[8 * 4 + i] = std::bit_cast<uint32_t>(1.0f);
  // The pixel shader multiplies its colour by cb0[15].x, so 1.0 leaves the texels as they are.
  system[15 * 4] = std::bit_cast<uint32_t>(1.0f);
  return system;
}

// Draws a 4 by 4 texture over a target of the same size, so that each pixel centre meets a texel
// centre and the result must equal the texture byte for byte. A wrong address, byte order, fourth
// corner or binding would show as a difference.
TEST_F(GraphicsTest, GuestRectanglesAreDrawnAsTheRuntimeWritesThem) {
  constexpr UINT kSize = 4;
  TestDevice& gpu = device();
  const auto root = CreateGuestRootSignature(gpu);
  const auto vertex = shader_assembler::Assemble("vs", kVertexShader);
  const auto geometry = shader_assembler::Assemble("gs", kRectangles);
  const auto pixel = shader_assembler::Assemble("ps", kPixelShader);
  auto desc = PlainPipeline(root.Get(), Code(vertex), Code(pixel));
  desc.GS = Code(geometry);
  const auto pipeline = gpu.CreatePipeline(desc);
  ASSERT_TRUE(pipeline);

  const auto guest_memory = gpu.CreateUpload(Bytes(GuestMemory()));
  std::vector<uint32_t> fetch(48 * 4);
  // The low two bits are set on purpose: the shader has to mask them off to arrive at 256.
  fetch[0] = kVerticesOffset | 3;
  fetch[1] = 2;  // bytes are exchanged in words
  const auto fetch_constants = gpu.CreateUpload(Bytes(fetch));
  const auto system_constants = gpu.CreateUpload(Bytes(SystemConstants()));
  std::vector<uint32_t> texels(kSize * kSize);
  // Each texel differs from the others, and no channel carries into the next: the last, i = 15, is
  // 0xFF964B0F.
  for (uint32_t i = 0; i < texels.size(); ++i) texels[i] = 0xFF000000 | i * 0x0A0501;
  const auto texture =
      gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kSize, kSize), Bytes(texels));

  // Place 0 is the raw memory and place 2 the texture. Place 1 belongs to u0 and is not written,
  // as the constants keep the shader from reading there.
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 3);
  // A raw view has to be typeless and counts in words: 256 of them are the whole 1024 bytes.
  const D3D12_SHADER_RESOURCE_VIEW_DESC raw{
      .Format = DXGI_FORMAT_R32_TYPELESS,
      .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Buffer = {.NumElements = 256, .Flags = D3D12_BUFFER_SRV_FLAG_RAW},
  };
  gpu->CreateShaderResourceView(guest_memory.Get(), &raw, views.At(0).cpu);
  // The shader declares t1 as an array, so the view must be one too, though it has a single layer.
  const D3D12_SHADER_RESOURCE_VIEW_DESC array{
      .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Texture2DArray = {.MipLevels = 1, .ArraySize = 1},
  };
  gpu->CreateShaderResourceView(texture.Get(), &array, views.At(2).cpu);
  Descriptors sampler_views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, 1);
  // The filter left at zero is point sampling, without which neighbouring texels could mix.
  const D3D12_SAMPLER_DESC sampler{.AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
                                   .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
                                   .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP};
  gpu->CreateSampler(&sampler, sampler_views.At(0).cpu);
  const auto target = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kSize, kSize,
                                                    D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
  Descriptors targets = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
  gpu->CreateRenderTargetView(target.Get(), nullptr, targets.At(0).cpu);

  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const D3D12_VIEWPORT viewport{0, 0, kSize, kSize, 0, 1};
    const D3D12_RECT scissor{0, 0, kSize, kSize};
    const D3D12_CPU_DESCRIPTOR_HANDLE view = targets.At(0).cpu;
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get(), sampler_views.heap.Get()};
    // The heaps come before the tables, whose handles point into them.
    list.SetDescriptorHeaps(2, heaps);
    list.OMSetRenderTargets(1, &view, FALSE, nullptr);
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.SetPipelineState(pipeline.Get());
    // The root signature comes before the root arguments, which are set by its indices.
    list.SetGraphicsRootSignature(root.Get());
    list.SetGraphicsRootConstantBufferView(0, fetch_constants->GetGPUVirtualAddress());
    list.SetGraphicsRootConstantBufferView(3, system_constants->GetGPUVirtualAddress());
    list.SetGraphicsRootDescriptorTable(5, views.At(0).gpu);
    list.SetGraphicsRootDescriptorTable(6, views.At(2).gpu);
    list.SetGraphicsRootDescriptorTable(7, sampler_views.At(0).gpu);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    // No vertex buffer is bound: the ids 0 to 2 are all that the vertex shader gets. The single
    // triangle becomes a strip of four corners.
    list.DrawInstanced(3, 1, 0, 0);
  });
  const std::vector<uint8_t> drawn =
      gpu.ReadTexture(target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET);
  // memcmp gives 0, and so false, when the bytes are equal.
  EXPECT_FALSE(std::memcmp(drawn.data(), texels.data(), drawn.size()));
}

}  // namespace
