/*
 * Sets up a complete Direct3D 12 draw for two shader stages, runs it, and reads back the render
 * target, the shared memory and the EDRAM. The constructor prepares everything: the pipeline comes
 * first, because that step also creates the descriptor heaps that the views then fill slot by
 * slot. The root signature, the order of the constant buffers and the order of the views describe
 * one layout, so a change to one has to be made in the others. The DrawState is only read; what a
 * draw writes stays in device buffers.
 */
#include "device_draw.h"

#include "device_resources.h"

namespace guest_shaders {
namespace {

using namespace test_device;
using platform::shader::ViewDimension;

// Slots 0 and 1 of the view heap are the shared memory and the EDRAM for writing. From slot 2 on
// come the views for reading, the shared memory before the textures.
constexpr UINT kUavCount = 2;
constexpr UINT kFirstTextureView = kUavCount + kFirstTextureSrvRegister;

// The constant buffers are the first root parameters. The tables of views and of samplers follow.
constexpr CbufferRegister kBuffers[] = {
    CbufferRegister::kSystemConstants, CbufferRegister::kFloatConstants,
    CbufferRegister::kBoolLoopConstants, CbufferRegister::kFetchConstants};
// Each of the two stages has four buffers of its own, at root parameters 0 to 3 and 4 to 7. That
// makes the views parameter 8 and the samplers 9.
constexpr UINT kViewTable = 2 * std::size(kBuffers);

// Picks the first stage that uses a texture. Without one it answers an empty shader, static so
// that the reference stays valid, and callers loop over no bindings.
const DxbcShader& ShaderWithTextures(const DrawDescription& draw) {
  static const DxbcShader kNone(xenos::ShaderType::kPixel, 0, nullptr, 0);
  for (const GuestShader* guest : {draw.vertex.guest, draw.pixel.guest}) {
    if (guest && guest->shader().used_texture_mask()) return guest->shader();
  }
  return kNone;
}

// A filter that is left to the fetch constant is taken to be "point".
D3D12_SAMPLER_DESC DescribeSampler(const DxbcShader::SamplerBinding& sampler) {
  const auto linear = [](xenos::TextureFilter filter) {
    return filter == xenos::TextureFilter::kLinear;
  };
  // D3D12_FILTER has the minifying filter at bit 4, the magnifying one at bit 2 and the mip filter
  // at bit 0. Linear, linear and point make 0x14, which is MIN_MAG_LINEAR_MIP_POINT.
  const UINT filter = linear(sampler.min_filter) << 4 | linear(sampler.mag_filter) << 2 |
                      linear(sampler.mip_filter);
  return {.Filter = static_cast<D3D12_FILTER>(filter),
          .AddressU = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .AddressV = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .AddressW = D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
          .MaxLOD = 16};
}

}  // namespace

// r0.x starts as the vertex index. Then r0.x is 2 for vertex 1 and r0.y is 2 for vertex 2, else 0.
// Doubling, subtracting 1 and negating y puts the corners at (-1, 1), (3, 1) and (-1, -3). Vertex
// 1 carries c252 + 2 * c253 at x = 3, so the right edge of the target, halfway at x = 1, gets c252
// + c253.
GuestShader FullScreenVertexShader() {
  return GuestShader::Vertex(R"(
    exece
      seq r1, r1, r1                // 1
      add r2, r1, r1                // 2
      max r1.y, r2, r2
      seq r0.xy, r0.x, r1           // is it vertex 1, is it vertex 2
      mul r0.xy, r0, r2
      mad r3, r0.x, c253, c252
      mad o0, r0.y, c254, r3
      mad r0.xy, r0, r2, -r1.x
      max oPos.xy01, r0, r0
      max oPos._y__, -r0, -r0
  )",
                             GuestShader::VertexKey(1));
}

DeviceDraw::DeviceDraw(TestDevice& gpu, const DrawDescription& draw, const DrawState& state)
    : gpu_(gpu), draw_(draw) {
  CreatePipeline();
  CreateConstants(state);
  CreateViews(state);
  // target_ stays null then, and Run binds no target.
  if (draw.target == DXGI_FORMAT_UNKNOWN) return;
  target_ = gpu.CreateTexture(
      TextureDesc(draw.target, draw.width, draw.height, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
  targets_ = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
  gpu->CreateRenderTargetView(target_.Get(), nullptr, targets_.At(0).cpu);
}

void DeviceDraw::CreatePipeline() {
  std::vector<D3D12_ROOT_PARAMETER> parameters;
  // Both stages use the same registers, and only the visibility keeps their buffers apart.
  for (const auto stage : {D3D12_SHADER_VISIBILITY_VERTEX, D3D12_SHADER_VISIBILITY_PIXEL}) {
    for (const CbufferRegister buffer : kBuffers) {
      parameters.push_back({.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
                            .Descriptor = {static_cast<UINT>(buffer), 0},
                            .ShaderVisibility = stage});
    }
  }
  const DxbcShader& textured = ShaderWithTextures(draw_);
  const UINT srvs = kFirstTextureSrvRegister + textured.host_texture_bindings().size();
  // The parameters only point to these ranges, which have to live until the root signature is
  // created. The last number is a range's offset in the table.
  const D3D12_DESCRIPTOR_RANGE views[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, kUavCount, 0, 0, 0},
                                          {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, srvs, 0, 0, kUavCount}};
  const D3D12_DESCRIPTOR_RANGE samplers{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER,
                                        DxbcShader::kMaxSamplerBindings};
  parameters.push_back(
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, .DescriptorTable = {2, views}});
  parameters.push_back({.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                        .DescriptorTable = {1, &samplers}});
  root_signature_ = gpu_.CreateRootSignature(parameters);
  views_ = gpu_.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kUavCount + srvs);
  samplers_ = gpu_.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, samplers.NumDescriptors);

  auto desc =
      PlainPipeline(root_signature_.Get(), draw_.vertex.code, draw_.pixel.code, draw_.target);
  // Has to agree with the topology that Run sets.
  if (draw_.points) desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT;
  if (draw_.target == DXGI_FORMAT_UNKNOWN) {
    desc.NumRenderTargets = 0;
    desc.RasterizerState.ForcedSampleCount = 1;
  }
  pipeline_ = gpu_.CreatePipeline(desc);
}

void DeviceDraw::CreateConstants(const DrawState& state) {
  // In the order of the root parameters, since Run binds constants_[i] to parameter i.
  for (const Stage& stage : {draw_.vertex, draw_.pixel}) {
    for (const CbufferRegister buffer : kBuffers) {
      std::vector<Word4> rows;
      if (stage.guest) rows = stage.guest->Constants(buffer, state);
      // A root constant buffer view carries no size, so every buffer is filled up with zeros to
      // the same length. A stage without a guest shader gets zeros alone.
      rows.resize(kUcodeFloatConstantCount);
      constants_.push_back(gpu_.CreateUpload(Bytes(rows)));
    }
  }
}

DeviceDraw::Resource DeviceDraw::CreateWritable(const std::vector<uint32_t>& words,
                                                DXGI_FORMAT format) {
  // Shaders can't write to an upload heap, so the words are copied to a default one. The upload is
  // released on return, and the copy has to be finished by then.
  const Resource upload = gpu_.CreateUpload(Bytes(words));
  const Resource buffer = gpu_.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, Bytes(words).size(),
                                            D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  gpu_.Run([&](ID3D12GraphicsCommandList& list) { list.CopyResource(buffer.Get(), upload.Get()); });
  // Elements are 32-bit words in both formats, but a typeless view needs the raw flag.
  const D3D12_UNORDERED_ACCESS_VIEW_DESC view{
      .Format = format,
      .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
      .Buffer = {.NumElements = static_cast<UINT>(words.size()),
                 .Flags = format == DXGI_FORMAT_R32_TYPELESS ? D3D12_BUFFER_UAV_FLAG_RAW
                                                             : D3D12_BUFFER_UAV_FLAG_NONE}};
  gpu_->CreateUnorderedAccessView(buffer.Get(), nullptr, &view, views_.Next().cpu);
  return buffer;
}

void DeviceDraw::CreateViews(const DrawState& state) {
  // Each call takes the next slot of the heap, so these two come first and in this order.
  memory_ = CreateWritable(state.memory, DXGI_FORMAT_R32_TYPELESS);
  edram_ = CreateWritable(state.edram, DXGI_FORMAT_R32_UINT);

  // A copy of its own: what a draw writes to memory_ doesn't show up in this view.
  read_only_.push_back(gpu_.CreateUpload(Bytes(state.memory)));
  const D3D12_SHADER_RESOURCE_VIEW_DESC raw{
      .Format = DXGI_FORMAT_R32_TYPELESS,
      .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Buffer = {.NumElements = static_cast<UINT>(state.memory.size()),
                 .Flags = D3D12_BUFFER_SRV_FLAG_RAW}};
  gpu_->CreateShaderResourceView(read_only_.back().Get(), &raw, views_.Next().cpu);

  const DxbcShader& textured = ShaderWithTextures(draw_);
  for (const DxbcShader::TextureBinding& texture : textured.host_texture_bindings()) {
    constexpr ViewDimension kViews[] = {
        {}, ViewDimension::k2DArray, ViewDimension::k3D, ViewDimension::kCube};
    // A descriptor doesn't keep its resource alive, so read_only_ holds the textures.
    read_only_.push_back(CreateView(gpu_, state.textures(texture),
                                    kViews[static_cast<uint32_t>(texture.dimension)],
                                    views_.Next().cpu));
  }
  for (const DxbcShader::SamplerBinding& sampler : textured.host_sampler_bindings()) {
    const D3D12_SAMPLER_DESC desc = DescribeSampler(sampler);
    gpu_->CreateSampler(&desc, samplers_.Next().cpu);
  }
}

// `binding` is a place in host_texture_bindings, whose order CreateViews follows.
D3D12_CPU_DESCRIPTOR_HANDLE DeviceDraw::TextureView(UINT binding) const {
  return views_.At(kFirstTextureView + binding).cpu;
}

DeviceDraw& DeviceDraw::Run() {
  gpu_.Run([&](ID3D12GraphicsCommandList& list) {
    const D3D12_VIEWPORT viewport{0, 0, float(draw_.width), float(draw_.height), 0, 1};
    const D3D12_RECT scissor{0, 0, LONG(draw_.width), LONG(draw_.height)};
    ID3D12DescriptorHeap* const heaps[] = {views_.heap.Get(), samplers_.heap.Get()};
    // Tables point into the heaps that are set, so this comes before them, as the root signature
    // comes before its parameters.
    list.SetDescriptorHeaps(2, heaps);
    if (target_) {
      const D3D12_CPU_DESCRIPTOR_HANDLE view = targets_.At(0).cpu;
      list.OMSetRenderTargets(1, &view, FALSE, nullptr);
    }
    list.RSSetViewports(1, &viewport);
    // Direct3D 12 always scissors, and without a rectangle nothing would be drawn.
    list.RSSetScissorRects(1, &scissor);
    list.SetPipelineState(pipeline_.Get());
    list.SetGraphicsRootSignature(root_signature_.Get());
    for (UINT i = 0; i < constants_.size(); ++i) {
      list.SetGraphicsRootConstantBufferView(i, constants_[i]->GetGPUVirtualAddress());
    }
    list.SetGraphicsRootDescriptorTable(kViewTable, views_.At(0).gpu);
    list.SetGraphicsRootDescriptorTable(kViewTable + 1, samplers_.At(0).gpu);
    list.IASetPrimitiveTopology(draw_.points ? D3D_PRIMITIVE_TOPOLOGY_POINTLIST
                                             : D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    list.DrawInstanced(draw_.vertices, 1, 0, 0);
  });
  return *this;
}

// Needs a draw with a target, and takes its bytes as four floats to a pixel, as in the default
// format.
std::vector<Float4> DeviceDraw::ReadTarget() {
  return As<Float4>(gpu_.ReadTexture(target_.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET));
}

// This is the buffer that shaders write, so a second Run starts from what the first one left.
std::vector<uint32_t> DeviceDraw::ReadMemory() { return As<uint32_t>(gpu_.Read(memory_.Get())); }
std::vector<uint32_t> DeviceDraw::ReadEdram() { return As<uint32_t>(gpu_.Read(edram_.Get())); }

}  // namespace guest_shaders
