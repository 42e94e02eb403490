/*
 * Gives the general texture cache its Direct3D 12 side: it creates the host resources, has the
 * loader fill them from guest memory and brings them into the state in which shaders read them. A
 * request first lets the base class deal with the bindings, then queues barriers for the textures
 * bound. Calls for scaled-resolve memory are passed on to an object that exists only if the
 * resolution is scaled. Formats that the host lacks are gathered in unsupported_features_ and
 * reported by EndFrame.
 */
#include "zub/graphics/d3d12/texture_cache.h"

#include <algorithm>
#include <bit>

#include "descriptors.h"
#include "loader.h"
#include "scaled_resolve_memory.h"
#include "texture.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/pipeline/texture/flags.h"
#include "zub/graphics/register_file.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using xenos::DataDimension;

// Both read states at once, so that a texture can go from pixel shaders to other stages without a
// barrier.
constexpr D3D12_RESOURCE_STATES kShaderResource =
    D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE | D3D12_RESOURCE_STATE_PIXEL_SHADER_RESOURCE;

}  // namespace

bool D3D12TextureCache::FitResolutionScaleToDevice(ResolutionScale& scale,
                                                   const ui::d3d12::D3D12Provider& provider) {
  const auto fits = [&] {
    // One less than the size, as the highest address is what counts: 2 GiB need 31 bits, not 32.
    // The 4.5 GiB of 3x3 need 33.
    const uint32_t needed_bits = std::bit_width(ScaledResolveMemory::SizeAt(scale) - 1);
    return !scale.is_scaled() || (provider.GetTiledResourcesTier() > 0 &&
                                  needed_bits <= provider.GetMaxGpuVirtualAddressBitsPerResource());
  };
  // True if the scale could stay. Otherwise the larger factor, or x if they are equal, is lowered
  // one step at a time: with 32 address bits 3x3 becomes 2x3, whose 3 GiB fit. A resolution that
  // is not scaled passes on any device, which ends the loop.
  if (fits()) return true;
  while (!fits()) --(scale.x < scale.y ? scale.y : scale.x);
  return false;
}

// The loader gets a bare pointer to the scaled memory, so scaled_memory_ has to be initialized
// before loader_ and must outlive it.
D3D12TextureCache::D3D12TextureCache(const RegisterFile& registers,
                                     D3D12SharedMemory& shared_memory, ResolutionScale scale,
                                     D3D12CommandProcessor& command_processor,
                                     bool bindless_resources_used)
    : TextureCache(registers, shared_memory, scale),
      command_processor_(command_processor),
      provider_(command_processor.provider()),
      scaled_memory_(scale.is_scaled()
                         ? std::make_unique<ScaledResolveMemory>(command_processor, scale)
                         : nullptr),
      loader_(std::make_unique<TextureLoader>(command_processor, shared_memory,
                                              scaled_memory_.get(), bindless_resources_used)),
      descriptors_(
          std::make_unique<TextureDescriptors>(command_processor, bindless_resources_used)) {}

// Textures give their descriptors back when they die, so they must go while descriptors_ still
// exists; when the base class is destroyed, the members are already gone.
D3D12TextureCache::~D3D12TextureCache() { DestroyAllTextures(); }

bool D3D12TextureCache::Initialize() {
  return loader_->Initialize() && descriptors_->CreateNullViews();
}

// Submissions and frames

void D3D12TextureCache::DropAllTextures() {
  // Textures first: their destructors release descriptors, which has to happen before the pages
  // go.
  TextureCache::DropAllTextures();
  descriptors_->ReleasePages();
}

void D3D12TextureCache::OnSubmissionBegin(uint64_t submission) {
  TextureCache::OnSubmissionBegin(submission);
  if (scaled_memory_) scaled_memory_->OnSubmissionBegin();
}

void D3D12TextureCache::OnFrameBegin() {
  TextureCache::OnFrameBegin();
  unsupported_features_.fill(0);
}

void D3D12TextureCache::MarkUnsupported(const TextureKey& key, UnsupportedFeature feature) {
  // One set of feature bits for each guest format, so a format that fails many times in a frame is
  // reported once.
  unsupported_features_[static_cast<uint32_t>(key.format)] |= feature;
}

void D3D12TextureCache::EndFrame() {
  if (std::ranges::all_of(unsupported_features_, [](uint8_t features) { return !features; })) {
    return;
  }
  ZUB_ERROR(Gpu, "Unsupported texture formats used in the frame:");
  for (uint32_t format = 0; format < unsupported_features_.size(); ++format) {
    const uint8_t features = unsupported_features_[format];
    if (!features) continue;
    ZUB_ERROR(Gpu, "* {}{}{}{}", GetTextureFormatTraits(xenos::TextureFormat{format}).name,
              features & kResource ? " resource" : "", features & kUnsignedView ? " unsigned" : "",
              features & kSignedView ? " signed" : "");
  }
  unsupported_features_.fill(0);
}

// Requests

void D3D12TextureCache::RequestTextures(uint32_t used_mask) {
  TextureCache::RequestTextures(used_mask);
  // Each step clears the lowest bit set, so a mask of 0b10100 visits bindings 2 and 4.
  for (uint32_t left = used_mask; left; left &= left - 1) {
    const TextureBinding& used = binding(std::countr_zero(left));
    for (Texture* any : {used.texture, used.texture_signed}) {
      if (!any) continue;
      auto& texture = static_cast<D3D12Texture&>(*any);
      // Whether a shader will want the 2D wrapper is not known yet, and when it is, no load can be
      // recorded any more.
      if (used.key.is_3d()) GetOrCreate3DAs2DWrapper(texture);
      texture.UseAs(kShaderResource, command_processor_.recorder());
    }
  }
}

std::optional<D3D12TextureCache::SwapTexture> D3D12TextureCache::RequestSwapTexture() {
  const xenos::TextureFetchConstant fetch = registers().GetTextureFetchConstant(0);
  const TextureKey key = BindingInfoFromFetchConstant(fetch).key;
  if (!key.is_valid || key.dimension != DataDimension::k2D || !key.base_page) return std::nullopt;
  SwapTexture swap{.view = {.Format = HostFormatOf(key, provider_).unsigned_view,
                            .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D,
                            .Texture2D = {.MipLevels = 1}},
                   .format = key.format,
                   .width = key.width(),
                   .height = key.height()};
  uint32_t format_swizzle = HostSwizzleForFormat(key);
  // If the render target cache has a texture for this key, that one is shown and nothing is loaded
  // from guest memory.
  if (const auto resolved = command_processor_.render_target_cache().FindResolvedTexture(key)) {
    swap.resource = resolved->resource;
    // This replaces the swizzle of the format: with 2, 1, 0, 3 red and blue are each read from the
    // other's place.
    if (resolved->has_exchanged_red_and_blue) format_swizzle = MakeSwizzle(2, 1, 0, 3);
  } else {
    auto* texture = static_cast<D3D12Texture*>(FindOrCreateTexture(key));
    // The load comes before the barrier: it copies into the texture, which must be a copy
    // destination for that, so the state for shaders has to be asked for afterwards.
    if (!texture || !LoadTextureData(*texture)) return std::nullopt;
    texture->UseAs(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE, command_processor_.recorder());
    swap.resource = texture->resource();
    swap.scale = ScaleOf(texture->key());
  }
  swap.view.Shader4ComponentMapping =
      ComponentMappingOf(ComposeHostSwizzle(fetch.swizzle, format_swizzle));
  return swap;
}

// Host textures

bool D3D12TextureCache::HasSeparateSignedFormat(const TextureKey& key) const {
  return NeedsSignedCopy(key.format);
}

bool D3D12TextureCache::SupportsScaledResolveLoad(const TextureKey& key) const {
  return loader_->CanLoadScaled(HostFormatOf(key, provider_).load_shader);
}

uint32_t D3D12TextureCache::HostSwizzleForFormat(const TextureKey& key) const {
  return HostSwizzleOf(key.format);
}

uint32_t D3D12TextureCache::MaxHostWidthHeight(DataDimension dimension) const {
  switch (dimension) {
    case DataDimension::k3D:
      return D3D12_REQ_TEXTURE3D_U_V_OR_W_DIMENSION;
    case DataDimension::kCube:
      return D3D12_REQ_TEXTURECUBE_DIMENSION;
    default:
      return D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;
  }
}

uint32_t D3D12TextureCache::MaxHostDepthOrArraySize(DataDimension dimension) const {
  switch (dimension) {
    case DataDimension::k3D:
      return D3D12_REQ_TEXTURE3D_U_V_OR_W_DIMENSION;
    case DataDimension::kCube:
      // Only whole cubes count: 2048 layers hold 341 of them, which is 2046 faces.
      return D3D12_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION / 6 * 6;
    default:
      return D3D12_REQ_TEXTURE2D_ARRAY_AXIS_DIMENSION;
  }
}

std::unique_ptr<TextureCache::Texture> D3D12TextureCache::CreateHostTexture(const TextureKey& key) {
  return CreateTexture(key, false);
}

std::unique_ptr<D3D12Texture> D3D12TextureCache::CreateTexture(const TextureKey& key,
                                                               bool is_wrapper) {
  const HostFormat format = HostFormatOf(key, provider_);
  // Without a host format there is nothing to create: the format is noted for EndFrame, and the
  // caller gets null.
  if (format.resource == DXGI_FORMAT_UNKNOWN) {
    MarkUnsupported(key, kResource);
    return nullptr;
  }
  const ResolutionScale scale = ScaleOf(key);
  // Only width and height grow with the scale: 1280x720 at 2x2 becomes 2560x1440, while the depth
  // or layer count below stays that of the guest.
  D3D12_RESOURCE_DESC desc =
      util::Texture2DDesc(format.resource, key.width() * scale.x, key.height() * scale.y);
  // Despite its 3D key a wrapper stays a 2D resource, since shaders are to read it as one.
  if (key.is_3d() && !is_wrapper) desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  desc.DepthOrArraySize = static_cast<UINT16>(key.depth_or_layers());
  desc.MipLevels = static_cast<UINT16>(key.mip_max_level + 1);
  ID3D12Device* device = provider_.GetDevice();
  // It begins with zeros: draws also show one that is never loaded, as it reaches outside memory.
  auto resource = util::CreateCommittedResource(
      device, D3D12_HEAP_TYPE_DEFAULT, D3D12_HEAP_FLAG_NONE, desc, D3D12Texture::kFirstState);
  if (!resource) return nullptr;
  return std::make_unique<D3D12Texture>(*this, key,
                                        device->GetResourceAllocationInfo(0, 1, &desc).SizeInBytes,
                                        !is_wrapper, std::move(resource), format, *descriptors_);
}

bool D3D12TextureCache::UploadGuestTextureData(Texture& texture, Parts parts) {
  // The cast holds because CreateHostTexture makes nothing but D3D12Texture objects.
  return loader_->Load(static_cast<D3D12Texture&>(texture), parts, ScaleOf(texture.key()));
}

// Answers the 2D wrapper, up to date and ready for shaders. One that has failed gets another try in
// the next frame, not with every draw.
D3D12Texture* D3D12TextureCache::GetOrCreate3DAs2DWrapper(D3D12Texture& texture) {
  // These names refer into the texture, which owns its wrapper, so what is set here lasts until
  // the next call.
  auto& [wrapper, failed_in_frame] = texture.wrapper();
  const uint64_t frame = command_processor_.frame_current();
  if (!FLAGS(gpu_3d_to_2d_texture) || failed_in_frame == frame) return nullptr;
  if (!wrapper) {
    // The wrapper's key stays that of a 3D texture, because its tiles in guest memory are not those
    // of a 2D one.
    TextureKey key = texture.key();
    // The wrapper stands for the first slice at the first level, so one of each is enough.
    key.depth_or_layers_minus_1 = 0;
    key.mip_max_level = 0;
    wrapper = CreateTexture(key, true);
    if (!wrapper) {
      ZUB_ERROR(Gpu, "D3D12TextureCache: Failed to create 3D-as-2D wrapper resource");
      failed_in_frame = frame;
      return nullptr;
    }
  }
  // Done on every call, also for a wrapper that already exists, since guest memory may have
  // changed after the last load.
  if (!LoadTextureData(*wrapper)) {
    ZUB_ERROR(Gpu, "D3D12TextureCache: Failed to load 3D-as-2D wrapper data");
    failed_in_frame = frame;
    return nullptr;
  }
  wrapper->UseAs(kShaderResource, command_processor_.recorder());
  return wrapper.get();
}

// Scaled-resolve memory

bool D3D12TextureCache::EnsureScaledResolveMemoryCommitted(uint32_t start, uint32_t length,
                                                           uint32_t length_alignment_log2) {
  // This and the calls below require a scaled resolution, as scaled_memory_ is null otherwise.
  return scaled_memory_->Commit(start, length, length_alignment_log2);
}

bool D3D12TextureCache::MakeScaledResolveRangeCurrent(uint32_t start, uint32_t length,
                                                      uint32_t length_alignment_log2) {
  return scaled_memory_->MakeCurrent(start, length, length_alignment_log2);
}

D3D12TextureCache::ScaledResolveRange D3D12TextureCache::GetCurrentScaledResolveRange() const {
  return scaled_memory_->current_range();
}

void D3D12TextureCache::CreateCurrentScaledResolveRangeUav(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                           uint32_t element_size_log2) const {
  // The view covers the range of the last successful MakeScaledResolveRangeCurrent, which must
  // belong to this submission.
  scaled_memory_->CreateUav(handle, element_size_log2);
}

void D3D12TextureCache::SetScaledResolveBufferState(D3D12_RESOURCE_STATES state) {
  // The state is that of the whole buffer that shows the current range, not of the range alone.
  scaled_memory_->SetBufferState(state);
}

void D3D12TextureCache::MarkScaledResolveUavWritten() { scaled_memory_->MarkUavWritten(); }

}  // namespace zub::graphics::d3d12
