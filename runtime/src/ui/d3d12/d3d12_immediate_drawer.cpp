/*
 * Draws batches of 2D triangles and lines, with or without a texture, into the command list of a
 * UI draw. BeginUIDraw takes over the submission numbers, frees what the GPU is done with and
 * resets the bound state; BeginDrawBatch then uploads vertices and indices, and SubmitDraw binds
 * what has changed and draws. Textures are created outside the command list and wait in
 * pending_uploads_ until a draw can record their copies. The submission numbers decide throughout
 * when a resource or a page may be released or used again.
 */
#include "d3d12_immediate_drawer.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <utility>

#include "d3d12_swap_chain.h"
#include "shaders/immediate_ps.h"
#include "shaders/immediate_vs.h"
#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_presenter.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::ui::d3d12 {
namespace {

// The values are indices into the root signature, so their order has to match the parameters array
// in CreatePipelines.
enum RootParameter : UINT { kTexture, kSampler, kCoordinateSpace };

constexpr uint32_t kViewPageSize = 2048;

constexpr DXGI_FORMAT kTextureFormat = DXGI_FORMAT_R8G8B8A8_UNORM;
constexpr uint32_t kTexelSize = 4;

constexpr UINT kOne = D3D12_SHADER_COMPONENT_MAPPING_FORCE_VALUE_1;
// Reads through a null view give 0. Forcing each component to 1 makes a draw without a texture
// read opaque white instead, with the same pipeline.
constexpr UINT kWhiteMapping = D3D12_ENCODE_SHADER_4_COMPONENT_MAPPING(kOne, kOne, kOne, kOne);

// A sampler's index in the heap.
constexpr uint32_t kLinearSamplerBit = 1;
constexpr uint32_t kRepeatSamplerBit = 2;
// One sampler for each combination of the two bits: 3, for example, is linear and repeating.
constexpr uint32_t kSamplerCount = 4;

constexpr D3D12_INPUT_ELEMENT_DESC kVertexLayout[] = {
    {"POSITION", 0, DXGI_FORMAT_R32G32_FLOAT, 0, offsetof(ImmediateDrawerVertex, x)},
    {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, offsetof(ImmediateDrawerVertex, u)},
    {"COLOR", 0, DXGI_FORMAT_R8G8B8A8_UNORM, 0, offsetof(ImmediateDrawerVertex, color)},
};

// Color is mixed by the source's alpha: at 0.25 a quarter comes from the source and three quarters
// from the target. The alpha values themselves are added up.
constexpr D3D12_RENDER_TARGET_BLEND_DESC kBlendByAlpha{
    .BlendEnable = TRUE,
    .SrcBlend = D3D12_BLEND_SRC_ALPHA,
    .DestBlend = D3D12_BLEND_INV_SRC_ALPHA,
    .BlendOp = D3D12_BLEND_OP_ADD,
    .SrcBlendAlpha = D3D12_BLEND_ONE,
    .DestBlendAlpha = D3D12_BLEND_ONE,
    .BlendOpAlpha = D3D12_BLEND_OP_ADD,
    .RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL,
};

// Copies the items into upload memory that stays reserved for the submission. The result is empty
// when the pool has no space, and the callers must check for that.
template <class T>
UploadSpace Upload(D3D12UploadBufferPool& pool, uint64_t submission, std::span<const T> items) {
  const UploadSpace space = pool.AcquireUploadSpace(submission, items.size_bytes(), alignof(T));
  if (space) std::ranges::copy(items, reinterpret_cast<T*>(space.data));
  return space;
}

}  // namespace

D3D12ImmediateDrawer::D3D12ImmediateDrawer(const D3D12Provider& provider)
    : provider_(provider),
      vertex_pool_(provider),
      view_pool_(provider.GetDevice(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, kViewPageSize) {}

// The GPU may still be reading the pipelines, heaps and buffers, so the wait comes before they go.
// Textures belong to the caller and may live longer than the drawer: clearing their pointer keeps
// their destructors from calling back into it.
D3D12ImmediateDrawer::~D3D12ImmediateDrawer() {
  if (presenter()) WaitForDraws();
  for (D3D12ImmediateTexture* texture : textures_) {
    texture->drawer = nullptr;
    texture->resource.Reset();
  }
}

bool D3D12ImmediateDrawer::Initialize() { return CreatePipelines() && CreateSamplers(); }

bool D3D12ImmediateDrawer::CreatePipelines() {
  const D3D12_DESCRIPTOR_RANGE texture{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1};
  const D3D12_DESCRIPTOR_RANGE sampler{D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1};
  const D3D12_ROOT_PARAMETER parameters[] = {
      util::TableParameter(&texture, D3D12_SHADER_VISIBILITY_PIXEL),
      util::TableParameter(&sampler, D3D12_SHADER_VISIBILITY_PIXEL),
      util::ConstantsParameter(0, 2, D3D12_SHADER_VISIBILITY_VERTEX),
  };
  root_signature_ = util::CreateRootSignature(
      provider_, {.NumParameters = std::size(parameters),
                  .pParameters = parameters,
                  .Flags = D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT});
  if (!root_signature_) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to create the root signature");
    return false;
  }

  D3D12_GRAPHICS_PIPELINE_STATE_DESC desc =
      D3D12SwapChain::PipelineDesc(root_signature_.Get(), immediate_vs, immediate_ps);
  desc.BlendState.RenderTarget[0] = kBlendByAlpha;
  desc.InputLayout = {kVertexLayout, std::size(kVertexLayout)};
  ID3D12Device* const device = provider_.GetDevice();
  triangle_pipeline_ = util::MakeGraphicsPipelineState(device, desc);
  if (!triangle_pipeline_) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to create the triangle pipeline");
    return false;
  }
  // The description is used a second time with just the topology type changed, because a pipeline
  // is created for one type of primitive. BindPipeline has to pair each topology with its
  // pipeline.
  desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE;
  line_pipeline_ = util::MakeGraphicsPipelineState(device, desc);
  if (!line_pipeline_) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to create the line pipeline");
    return false;
  }
  return true;
}

bool D3D12ImmediateDrawer::CreateSamplers() {
  ID3D12Device* const device = provider_.GetDevice();
  sampler_heap_ =
      util::CreateDescriptorHeap(device, D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER, kSamplerCount,
                                 D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE);
  if (!sampler_heap_) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to create the sampler descriptor heap");
    return false;
  }
  for (uint32_t i = 0; i < kSamplerCount; ++i) {
    const D3D12_FILTER filter =
        i & kLinearSamplerBit ? D3D12_FILTER_MIN_MAG_MIP_LINEAR : D3D12_FILTER_MIN_MAG_MIP_POINT;
    const D3D12_TEXTURE_ADDRESS_MODE mode =
        i & kRepeatSamplerBit ? D3D12_TEXTURE_ADDRESS_MODE_WRAP : D3D12_TEXTURE_ADDRESS_MODE_CLAMP;
    const D3D12_SAMPLER_DESC desc{
        .Filter = filter, .AddressU = mode, .AddressV = mode, .AddressW = mode, .MaxAnisotropy = 1};
    device->CreateSampler(&desc, provider_.OffsetSamplerDescriptor(
                                     sampler_heap_->GetCPUDescriptorHandleForHeapStart(), i));
  }
  return true;
}

// Needs a presenter, which is why the destructor asks for one first.
void D3D12ImmediateDrawer::WaitForDraws() {
  static_cast<D3D12Presenter*>(presenter())->WaitForUISubmissionFromUIThread(current_submission_);
}

// Forgets the submissions of this presenter: the next one counts its own from the start.
void D3D12ImmediateDrawer::DetachFromPresenter() {
  // Has to come first: what follows drops resources and marks that the GPU may still depend on
  // until the wait is over.
  WaitForDraws();
  // An old number would be compared with those of the next presenter. A texture last used in
  // submission 500 would be held back until the new count got that far; with 0 it can go at once.
  for (D3D12ImmediateTexture* texture : textures_) texture->last_use = 0;
  deferred_releases_.clear();
  vertex_pool_.ResetSubmissionMarks();
  view_pool_.ResetSubmissionMarks();
  current_submission_ = completed_submission_ = 0;
}

// Textures

std::unique_ptr<ImmediateTexture> D3D12ImmediateDrawer::CreateTexture(uint32_t width,
                                                                      uint32_t height,
                                                                      ImmediateDrawerFilter filter,
                                                                      bool repeat,
                                                                      const uint8_t* pixels) {
  auto texture = std::make_unique<D3D12ImmediateTexture>(width, height);
  std::optional<TextureUpload> upload = PrepareUpload(width, height, pixels);
  // The caller gets a texture object even on failure. It has no resource and no drawer, so it is
  // drawn as white and its destructor has nothing to report.
  if (!upload) return texture;
  texture->drawer = this;
  texture->resource = upload->texture;
  texture->sampler = (repeat ? kRepeatSamplerBit : 0) |
                     (filter == ImmediateDrawerFilter::kLinear ? kLinearSamplerBit : 0);
  textures_.push_back(texture.get());
  pending_uploads_.push_back(std::move(*upload));
  return texture;
}

// Creates the texture and fills an upload buffer, but records no commands, so it works outside a
// draw. The pixels are copied before it returns and need not be kept by the caller. They must be
// tightly packed, with 4 bytes each.
std::optional<D3D12ImmediateDrawer::TextureUpload> D3D12ImmediateDrawer::PrepareUpload(
    uint32_t width, uint32_t height, const uint8_t* pixels) const {
  const D3D12_RESOURCE_DESC desc = util::Texture2DDesc(kTextureFormat, width, height);
  TextureUpload upload{
      .texture = util::CreateGpuResource(provider_, desc, D3D12_RESOURCE_STATE_COPY_DEST)};
  if (!upload.texture) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to create a {}x{} texture", width, height);
    return std::nullopt;
  }
  const util::CopyLayout layout = util::CopyLayoutOf(provider_.GetDevice(), *upload.texture);
  upload.footprint = layout.footprint;
  upload.buffer = util::CreateUploadBuffer(provider_, layout.size);
  if (!upload.buffer) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to create an upload buffer for a {}x{} texture",
              width, height);
    return std::nullopt;
  }
  uint8_t* const mapping = util::MapForWriting(upload.buffer.Get());
  if (!mapping) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to map an upload buffer for a {}x{} texture",
              width, height);
    return std::nullopt;
  }
  const size_t row_size = size_t{width} * kTexelSize;
  // Rows are copied one by one because Direct3D 12 aligns the row pitch to 256 bytes. A row of 100
  // pixels takes 400 bytes in the source and 512 in the buffer.
  for (size_t y = 0; y < height; ++y) {
    std::memcpy(mapping + upload.footprint.Offset + y * upload.footprint.Footprint.RowPitch,
                pixels + y * row_size, row_size);
  }
  upload.buffer->Unmap(0, nullptr);
  return upload;
}

D3D12ImmediateDrawer::D3D12ImmediateTexture::~D3D12ImmediateTexture() {
  if (drawer) drawer->ForgetTexture(*this);
}

void D3D12ImmediateDrawer::ForgetTexture(D3D12ImmediateTexture& texture) {
  std::erase(textures_, &texture);
  // A submission that is still running may read the texture, so a reference is kept until that one
  // is completed. A texture that was not drawn needs none here: its upload holds its own
  // references.
  if (texture.last_use > completed_submission_) {
    deferred_releases_.push_back({texture.resource, texture.last_use});
  }
}

// Records the waiting copies, which have to precede the first draw that samples the textures. The
// barriers are gathered and issued in a single call after the last copy.
void D3D12ImmediateDrawer::FlushPendingTextureUploads() {
  if (pending_uploads_.empty()) return;
  std::vector<D3D12_RESOURCE_BARRIER> barriers;
  for (const TextureUpload& upload : pending_uploads_) {
    const auto destination = util::SubresourceLocation(upload.texture.Get(), 0);
    const auto source = util::FootprintLocation(upload.buffer.Get(), upload.footprint);
    command_list().CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
    barriers.push_back(util::TransitionBarrier(upload.texture.Get(), D3D12_RESOURCE_STATE_COPY_DEST,
                                               D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE));
    // A command list holds no references to its resources. These two keep the texture and the
    // buffer until the copy has run, even if the caller destroys the texture sooner.
    deferred_releases_.push_back({upload.texture, current_submission_});
    deferred_releases_.push_back({upload.buffer, current_submission_});
  }
  pending_uploads_.clear();
  command_list().ResourceBarrier(barriers.size(), barriers.data());
}

// Drawing

ID3D12GraphicsCommandList& D3D12ImmediateDrawer::command_list() const {
  return static_cast<D3D12UIDrawContext*>(draw_context())->command_list();
}

void D3D12ImmediateDrawer::BeginUIDraw(UIDrawContext& context, float width, float height) {
  // Has to come first, because command_list() and the coordinate size below depend on the context
  // and the dimensions given here.
  StartDraw(&context, width, height);
  const auto& d3d12_context = static_cast<D3D12UIDrawContext&>(context);
  current_submission_ = d3d12_context.current_submission();
  completed_submission_ = d3d12_context.completed_submission();

  // With submission 7 completed, releases marked 7 or lower go and those marked 8 stay.
  std::erase_if(deferred_releases_, [this](const DeferredRelease& each) {
    return each.last_use <= completed_submission_;
  });
  FlushPendingTextureUploads();
  view_pool_.RecycleCompletedPages(completed_submission_);
  vertex_pool_.RecycleCompletedPages(completed_submission_);

  const D3D12_VIEWPORT viewport{.Width = static_cast<float>(context.render_target_width()),
                                .Height = static_cast<float>(context.render_target_height()),
                                .MaxDepth = 1};
  // The shader gets the reciprocals, so that it can scale by multiplying: with a width of 1280, a
  // coordinate of 640 times 1/1280 is 0.5.
  const float size_inverse[] = {1 / coordinate_width(), 1 / coordinate_height()};
  command_list().RSSetViewports(1, &viewport);
  command_list().SetGraphicsRootSignature(root_signature_.Get());
  command_list().SetGraphicsRoot32BitConstants(kCoordinateSpace, 2, size_inverse, 0);
  // What earlier draws bound is not relied on in this command list. Without the reset, the
  // comparisons in the Bind methods would skip state that has not been set here.
  bound_ = {};
}

void D3D12ImmediateDrawer::BeginDrawBatch(const ImmediateDrawerBatch& batch) {
  const UploadSpace vertices = Upload(vertex_pool_, current_submission_, batch.vertices);
  if (!vertices) {
    ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to get a buffer for {} vertices",
              batch.vertices.size());
    return;
  }
  const D3D12_VERTEX_BUFFER_VIEW vertex_view{vertices.gpu_address, static_cast<UINT>(vertices.size),
                                             sizeof(ImmediateDrawerVertex)};
  command_list().IASetVertexBuffers(0, 1, &vertex_view);

  batch_has_indices_ = !batch.indices.empty();
  if (batch_has_indices_) {
    const UploadSpace indices = Upload(vertex_pool_, current_submission_, batch.indices);
    if (!indices) {
      ZUB_ERROR(Core, "D3D12ImmediateDrawer: Failed to get a buffer for {} indices",
                batch.indices.size());
      return;
    }
    const D3D12_INDEX_BUFFER_VIEW index_view{indices.gpu_address, static_cast<UINT>(indices.size),
                                             DXGI_FORMAT_R16_UINT};
    command_list().IASetIndexBuffer(&index_view);
  }
  // Set last, so that a failed upload above does not open the batch. SubmitDraw draws nothing
  // while it is closed.
  batch_open_ = true;
}

// Binds and draws one call of the open batch. A call without a scissor area, a view or a supported
// primitive is dropped. BindTexture has to run before BindSampler, as it forgets the bound sampler
// when it changes the heaps.
void D3D12ImmediateDrawer::SubmitDraw(const ImmediateDrawerCall& call) {
  if (!batch_open_ || !BindScissor(call)) return;
  // Textures may have been created since BeginUIDraw, and their copies must be recorded before
  // this draw.
  FlushPendingTextureUploads();

  auto* const texture = static_cast<D3D12ImmediateTexture*>(call.texture);
  if (!BindTexture(texture ? texture->resource.Get() : nullptr)) return;
  // Marked once the texture is bound, even if the pipeline is refused below. This keeps the
  // resource alive for the submission, so that no new texture can take its address and pass for
  // the bound one.
  if (texture) texture->last_use = current_submission_;
  BindSampler(texture ? texture->sampler : 0);
  if (!BindPipeline(call.primitive)) return;

  if (batch_has_indices_) {
    command_list().DrawIndexedInstanced(call.count, 1, call.first_index, call.base_vertex, 0);
  } else {
    // Without indices base_vertex is the first vertex to draw, and first_index has no meaning.
    command_list().DrawInstanced(call.count, 1, call.base_vertex, 0);
  }
}

bool D3D12ImmediateDrawer::BindScissor(const ImmediateDrawerCall& call) {
  int32_t x, y, width, height;
  if (!ComputeScissorPixels(call, &x, &y, &width, &height)) return false;
  // The rectangle wants edges and not sizes: x 10 and width 20 give a right edge of 30.
  const D3D12_RECT scissor{x, y, x + width, y + height};
  if (std::exchange(bound_.scissor, scissor) != scissor) {
    command_list().RSSetScissorRects(1, &scissor);
  }
  return true;
}

// Makes the texture, or white for null, readable by the shader. The view already bound is reused
// if the texture and the heap are both unchanged; otherwise a new descriptor is written, and those
// of earlier draws stay untouched for the GPU.
bool D3D12ImmediateDrawer::BindTexture(ID3D12Resource* texture) {
  uint32_t index;
  // The same texture asks for 0 new descriptors, but still for 1 if the page it was written to is
  // no longer current.
  const uint64_t heap = view_pool_.Request(current_submission_, bound_.view_heap,
                                           texture == bound_.texture ? 0 : 1, 1, index);
  if (heap == D3D12DescriptorHeapPool::kNoGeneration) return false;
  if (heap == bound_.view_heap && texture == bound_.texture) return true;

  if (heap != bound_.view_heap) {
    // Both heaps are named even though just one has changed, because each call replaces the whole
    // set.
    ID3D12DescriptorHeap* const heaps[] = {view_pool_.GetCurrentPageHeap(), sampler_heap_.Get()};
    command_list().SetDescriptorHeaps(std::size(heaps), heaps);
    bound_.view_heap = heap;
    bound_.sampler.reset();  // a change of heaps unbinds the tables
  }
  bound_.texture = texture;
  util::WriteTexture2DSrv(
      provider_.GetDevice(),
      provider_.OffsetViewDescriptor(view_pool_.GetCurrentPageCpuStart(), index), texture,
      kTextureFormat, texture ? D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING : kWhiteMapping);
  command_list().SetGraphicsRootDescriptorTable(
      kTexture, provider_.OffsetViewDescriptor(view_pool_.GetCurrentPageGpuStart(), index));
  return true;
}

void D3D12ImmediateDrawer::BindSampler(uint32_t sampler) {
  if (std::exchange(bound_.sampler, sampler) == sampler) return;
  command_list().SetGraphicsRootDescriptorTable(
      kSampler, provider_.OffsetSamplerDescriptor(
                    sampler_heap_->GetGPUDescriptorHandleForHeapStart(), sampler));
}

bool D3D12ImmediateDrawer::BindPipeline(ImmediateDrawerPrimitive primitive) {
  const bool lines = primitive == ImmediateDrawerPrimitive::kLineList;
  if (!lines && primitive != ImmediateDrawerPrimitive::kTriangleList) return false;
  const D3D_PRIMITIVE_TOPOLOGY topology =
      lines ? D3D_PRIMITIVE_TOPOLOGY_LINELIST : D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
  // Topology and pipeline change together, so comparing the topology is enough for both. Anything
  // else that sets either of them has to keep bound_ in step.
  if (std::exchange(bound_.topology, topology) != topology) {
    command_list().IASetPrimitiveTopology(topology);
    command_list().SetPipelineState(lines ? line_pipeline_.Get() : triangle_pipeline_.Get());
  }
  return true;
}

}  // namespace zub::ui::d3d12
