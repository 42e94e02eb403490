/*
 * Runs EDRAM operations on the device through the render-target cache, next to a model of the same
 * memory. Fill puts the same words into both; binding, depth draws and resolves touch the device
 * alone, so a test has to apply their effect to the model itself before it compares. Device work
 * is passed to the guest GPU's Run, and Take opens the submission and binds the targets that the
 * following draw relies on. Drawing and compute share one root signature, and what they create
 * locally is kept alive until the submission is over.
 */
#include "device_edram.h"

#include <gtest/gtest.h>

#include "shaders/fill_buffer_cs.h"
#include "shaders/fill_target_ps.h"
#include "shaders/float_clear_vs.h"
#include "shaders/precise_depth_ps.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

// Indices into the parameter array of MakeRootSignature, so both have to keep the same order.
enum Parameter : uint32_t { kConstants, kWords, kEdram };

constexpr uint32_t kResolveVertices = 0x1000;

}  // namespace

// The members depend on each other in the order of their declaration: the cache comes from the
// processor, the scale from the cache and the model's size from the scale.
DeviceEdram::DeviceEdram(test::GuestGpu& gpu)
    : gpu_(gpu),
      processor_(gpu.processor()),
      cache_(processor_.render_target_cache()),
      scale_(cache_.draw_resolution_scale()),
      model_(scale_),
      root_signature_(MakeRootSignature()) {}

// In a surface of one tile's pitch, the words of the EDRAM follow each other row by row.
void DeviceEdram::Fill(const std::function<uint32_t()>& next_word) {
  const GuestSurface surface{.base_tile = kFirstTile, .pitch = xenos::kEdramTileWidthSamples};
  // 32 tiles of 16 rows make 512 rows of 80 samples. Unscaled, that is 40960 words from word 2032
  // * 1280 = 2600960 on; after 20480 of them the EDRAM's 2621440 words are used up and the modulo
  // below continues at word 0.
  const uint32_t height = kTileCount * xenos::kEdramTileHeightSamples;
  const auto first = static_cast<uint32_t>(model_.WordOf(surface, 0, 0, 0));
  std::vector<uint32_t> words(surface.pitch * height * scale_.area());
  for (size_t i = 0; i < words.size(); ++i) {
    words[i] = model_.words[(first + i) % model_.words.size()] = next_word();
  }

  Take({surface}, height);
  gpu_.Run([&] {
    // With rasterizer-ordered views the EDRAM is a buffer that a compute shader can write
    // directly. Otherwise its contents live in host render targets, and the words have to be drawn
    // into the one that Take bound.
    if (cache_.RenderTargetPathInUse() == RenderTargetPath::kRov) return CopyWords(words, first);
    DrawWords(words, surface, height);
  });
}

void DeviceEdram::Take(std::initializer_list<GuestSurface> surfaces, uint32_t height) {
  gpu_.Run([&] {
    const auto [depth_control, color_mask] = SetDraw(processor_.register_file(), surfaces, height);
    // A failed ASSERT leaves just this lambda. The test is marked as failed, but the caller still
    // goes on to its next step.
    ASSERT_TRUE(processor_.BeginSubmission(true));
    ASSERT_TRUE(cache_.Update(true, depth_control, color_mask, vertex_shader_, nullptr));
  });
}

void DeviceEdram::DrawPreciseDepth(const GuestSurface& surface, uint32_t height,
                                   D3D12_COMPARISON_FUNC test, uint8_t stencil) {
  // The stencil test passes everywhere, so the depth test alone decides: where it fails the old
  // stencil stays, where it passes the reference value is written. Both faces get this because
  // nothing is culled.
  constexpr D3D12_DEPTH_STENCILOP_DESC kMark{D3D12_STENCIL_OP_KEEP, D3D12_STENCIL_OP_KEEP,
                                             D3D12_STENCIL_OP_REPLACE,
                                             D3D12_COMPARISON_FUNC_ALWAYS};
  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = DescribePipeline(precise_depth_ps);
  desc.DepthStencilState = {TRUE, D3D12_DEPTH_WRITE_MASK_ALL, test, TRUE, 0xFF, 0xFF, kMark, kMark};
  desc.DSVFormat = cache_.HostFormatForDepthRenderTarget(surface.format.depth());
  // Format and sample count have to be those of the bound depth target, or the draw is invalid.
  desc.SampleDesc.Count = cache_.settings().HostSampleCount(surface.msaa);
  Take({surface}, height);
  gpu_.Run([&] {
    processor_.recorder().BindInternalGraphicsRootSignature(root_signature_.Get());
    processor_.recorder().ApplyStencilReference(stencil);
    Draw(desc, surface.pitch, height);
  });
}

bool DeviceEdram::Resolve(const GuestResolve& resolve) {
  bool resolved = false;
  gpu_.Run([&] {
    SetResolve(processor_.register_file(), gpu_.kernel.memory, kResolveVertices, resolve);
    uint32_t address, length;
    // The resolve is skipped when no submission can be opened, and the result is then false. The
    // written address and length are not passed on.
    resolved =
        processor_.BeginSubmission(true) &&
        cache_.Resolve(graphics::GuestMemoryReader(gpu_.kernel.memory), processor_.shared_memory(),
                       processor_.texture_cache(), address, length);
  });
  return resolved;
}

std::vector<uint8_t> DeviceEdram::Download(uint32_t address, uint32_t size) {
  if (!scale_.is_scaled()) return gpu_.Download(address, size);
  std::vector<uint8_t> bytes;
  gpu_.Run([&] {
    D3D12TextureCache& textures = processor_.texture_cache();
    ASSERT_TRUE(processor_.BeginSubmission(true));
    // At a higher resolution the resolved data is in a separate buffer. Its memory has to be
    // committed and the range made current before GetCurrentScaledResolveRange can describe it,
    // and the buffer has to be a copy source before it is read back.
    ASSERT_TRUE(textures.EnsureScaledResolveMemoryCommitted(address, size, 0));
    ASSERT_TRUE(textures.MakeScaledResolveRangeCurrent(address, size, 0));
    textures.SetScaledResolveBufferState(D3D12_RESOURCE_STATE_COPY_SOURCE);
    const auto range = textures.GetCurrentScaledResolveRange();
    bytes = gpu_.Download(range.buffer, range.offset, range.length);
  });
  return bytes;
}

void DeviceEdram::DrawWords(const std::vector<uint32_t>& words, const GuestSurface& surface,
                            uint32_t height) {
  const auto [words_view, edram_view] = MakeViews(words);
  const uint32_t width = surface.pitch * scale_.x;
  DeferredCommandList& list = processor_.recorder().list();
  // The root signature comes before its arguments, since changing it invalidates the ones already
  // set.
  processor_.recorder().BindInternalGraphicsRootSignature(root_signature_.Get());
  list.SetGraphicsRoot32BitConstants(kConstants, 1, &width, 0);
  list.SetGraphicsRootDescriptorTable(kWords, words_view.gpu);
  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc = DescribePipeline(fill_target_ps);
  desc.NumRenderTargets = 1;
  desc.RTVFormats[0] = DXGI_FORMAT_R8G8B8A8_UNORM;
  Draw(desc, surface.pitch, height);
}

void DeviceEdram::CopyWords(const std::vector<uint32_t>& words, uint32_t first) {
  const auto [words_view, edram_view] = MakeViews(words);
  const uint32_t constants[] = {first, static_cast<uint32_t>(model_.words.size())};
  const auto pipeline =
      util::MakeComputePipelineState(processor_.provider().GetDevice(), fill_buffer_cs,
                                     sizeof fill_buffer_cs, root_signature_.Get());
  ASSERT_TRUE(pipeline);
  DeferredCommandList& list = processor_.recorder().list();
  list.SetComputeRootSignature(root_signature_.Get());
  list.SetComputeRoot32BitConstants(kConstants, std::size(constants), constants, 0);
  list.SetComputeRootDescriptorTable(kWords, words_view.gpu);
  list.SetComputeRootDescriptorTable(kEdram, edram_view.gpu);
  processor_.recorder().BindInternalPipeline(pipeline.Get());
  processor_.recorder().FlushQueuedBarriers();
  // One group for every 64 words, 640 unscaled. The division loses nothing because Fill passes a
  // multiple of 40960 words.
  list.Dispatch(static_cast<uint32_t>(words.size() / 64), 1, 1);
  // The list is only recorded here, so the pipeline has to outlive this function's reference to
  // it.
  processor_.ReleaseAfterCurrentSubmission(pipeline.Get());
}

platform::ComPtr<ID3D12RootSignature> DeviceEdram::MakeRootSignature() const {
  const D3D12_DESCRIPTOR_RANGE words{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_DESCRIPTOR_RANGE edram{D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::ConstantsParameter(0, 2), util::TableParameter(&words), util::TableParameter(&edram)};
  return util::CreateRootSignature(processor_.provider(), {std::size(parameters), parameters});
}

// What is left out is zero: no targets, no depth test and no input layout. Callers add the formats
// and states of their own target.
D3D12_GRAPHICS_PIPELINE_STATE_DESC DeviceEdram::DescribePipeline(
    std::span<const uint32_t> pixel_shader) const {
  return {.pRootSignature = root_signature_.Get(),
          .VS = {float_clear_vs, sizeof float_clear_vs},
          .PS = {pixel_shader.data(), pixel_shader.size_bytes()},
          .BlendState = {.RenderTarget = {{.RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL}}},
          .SampleMask = UINT32_MAX,
          .RasterizerState = {.FillMode = D3D12_FILL_MODE_SOLID, .CullMode = D3D12_CULL_MODE_NONE},
          .PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE,
          .SampleDesc = {1, 0}};
}

// Takes guest sizes and scales them here, so callers must not scale them first. The single
// triangle has no vertex buffer; the vertex shader has to place its corners from the vertex index.
void DeviceEdram::Draw(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& desc, uint32_t width,
                       uint32_t height) {
  ComPtr<ID3D12PipelineState> pipeline;
  ASSERT_EQ(processor_.provider().GetDevice()->CreateGraphicsPipelineState(
                &desc, IID_PPV_ARGS(pipeline.ReleaseAndGetAddressOf())),
            S_OK);
  const D3D12_RECT rect{0, 0, static_cast<LONG>(width * scale_.x),
                        static_cast<LONG>(height * scale_.y)};
  processor_.recorder().ApplyViewport(
      {0, 0, static_cast<float>(rect.right), static_cast<float>(rect.bottom), 0, 1});
  // Direct3D 12 clips to the scissor rectangle at all times, so it has to be set along with the
  // viewport.
  processor_.recorder().ApplyScissorRect(rect);
  processor_.recorder().ApplyPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
  processor_.recorder().BindInternalPipeline(pipeline.Get());
  processor_.recorder().FlushQueuedBarriers();
  processor_.recorder().list().DrawInstanced(3, 1, 0, 0);
  processor_.ReleaseAfterCurrentSubmission(pipeline.Get());
}

std::array<DescriptorHandles, 2> DeviceEdram::MakeViews(const std::vector<uint32_t>& words) {
  const size_t size = words.size() * sizeof(uint32_t);
  const auto buffer = util::CreateUploadBuffer(processor_.provider(), size);
  std::memcpy(util::MapForWriting(buffer.Get()), words.data(), size);
  processor_.ReleaseAfterCurrentSubmission(buffer.Get());

  std::array<DescriptorHandles, 2> views;
  // EXPECT rather than ASSERT, which cannot be used in a function that returns a value.
  EXPECT_TRUE(processor_.AllocateTransientViewDescriptors(views));
  util::WriteTypedBufferSrv(processor_.provider().GetDevice(), views[0].cpu, buffer.Get(),
                            DXGI_FORMAT_R32_UINT, static_cast<uint32_t>(words.size()));
  cache_.CopyEdramTypedUavTo(views[1].cpu, 2);
  return views;
}

}  // namespace zub::graphics::d3d12
