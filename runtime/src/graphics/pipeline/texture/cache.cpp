/*
 * Keeps host textures for the guest's fetch constants and brings their data up to date before a
 * draw. RequestTextures turns each constant that is out of sync into a key, finds or creates its
 * texture, and queues the outdated parts, which are then loaded together. The map owns the
 * textures while bindings hold plain pointers, so bindings have to be cleared before textures are
 * destroyed. A failed creation leaves a null pointer and a failed load leaves its parts outdated;
 * clearing the bindings leads to another try. Ranges resolved at a higher resolution are
 * remembered, and they decide whether a texture is scaled.
 */
#include "zub/graphics/pipeline/texture/cache.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "scaled_resolve_pages.h"
#include "zub/core/bits.h"
#include "zub/core/clock.h"
#include "zub/graphics/pipeline/texture/flags.h"
#include "zub/graphics/register_file.h"

namespace zub::graphics {
namespace {

using ByteRange = SharedMemory::ByteRange;

constexpr int32_t kLargestScale = 7;
constexpr uint64_t kMebibyte = 1 << 20;

// Loads read whole units of this size.
constexpr uint32_t kLoadUnitLog2 = 4;

// The length is rounded up to whole units, so 100 bytes become 112. Upload and commit both use
// this range, or a load could read past what was prepared.
ByteRange LoadRangeOf(const TextureCache::Texture& texture, TextureCache::Part part) {
  const auto [start, length] = texture.RangeOf(part);
  return {start, static_cast<uint32_t>(RoundUp(length, 1 << kLoadUnitLog2))};
}

// A start beyond the end gives an empty range. Comparing with the space that is left avoids the
// overflow that start + length could have.
ByteRange ClampToMemory(uint32_t start, uint32_t length) {
  start = std::min(start, SharedMemory::kBufferSize);
  return {start, std::min(length, SharedMemory::kBufferSize - start)};
}

}  // namespace

TextureCache::TextureCache(const RegisterFile& registers, SharedMemory& shared_memory,
                           ResolutionScale scale)
    : registers_(registers), shared_memory_(shared_memory), scale_(scale) {
  // Without scaling this pointer stays null, and the functions that use it test for that.
  if (scale.is_scaled()) scaled_pages_ = std::make_unique<ScaledResolvePages>(shared_memory);
}

// Defined here because destroying the page tracker needs its complete type, which the include
// above provides.
TextureCache::~TextureCache() = default;

bool TextureCache::ReadDrawResolutionScaleFlags(ResolutionScale& scale) {
  // The common flag fills in for an axis whose own flag is at its default. With resolution_scale
  // at 3 and only the y flag set, to 2, the scale is 3x2.
  const auto read = [](const char* axis_flag, int32_t value) {
    const bool follows_both =
        cvar::IsFlagNonDefault("resolution_scale") && !cvar::IsFlagNonDefault(axis_flag);
    return follows_both ? FLAGS(resolution_scale) : value;
  };
  const int32_t wanted_x = read("draw_resolution_scale_x", FLAGS(draw_resolution_scale_x));
  const int32_t wanted_y = read("draw_resolution_scale_y", FLAGS(draw_resolution_scale_y));
  scale.x = std::clamp(wanted_x, 1, kLargestScale);
  scale.y = std::clamp(wanted_y, 1, kLargestScale);
  // Only a scale that is too large is reported. A wanted 9 becomes 7 and returns false, while 0
  // becomes 1 and returns true.
  return wanted_x <= kLargestScale && wanted_y <= kLargestScale;
}

// Lifetimes

void TextureCache::DropAllTextures() {
  // This tells OnBindingsChanged while the textures still exist; DestroyAllTextures does not call
  // it.
  ResetBindings();
  DestroyAllTextures();
}

void TextureCache::DestroyAllTextures() {
  bindings_.fill({});
  textures_.clear();
}

void TextureCache::OnSubmissionBegin(uint64_t submission) {
  submission_ = submission;
  submission_millis_ = thread::TickCountMillis();
}

// Textures that could not be made or loaded get another try in each frame.
void TextureCache::OnFrameBegin() { ResetBindings(); }

void TextureCache::OnSubmissionCompleted(uint64_t completed_submission) {
  // Scaling raises both limits by one allowance for each unit of area beyond the first: none at an
  // area of 1, three at 4.
  const uint64_t for_scale =
      uint64_t{scale_.area() - 1} * FLAGS(texture_cache_memory_limit_render_to_texture);
  const uint64_t soft_limit = (for_scale + FLAGS(texture_cache_memory_limit_soft)) * kMebibyte;
  const uint64_t hard_limit = (for_scale + FLAGS(texture_cache_memory_limit_hard)) * kMebibyte;
  const uint64_t lifetime = uint64_t{1000} * FLAGS(texture_cache_memory_limit_soft_lifetime);
  const uint64_t now = thread::TickCountMillis();
  const auto must_go = [&](const Texture& texture) {
    // The GPU may still be reading the texture, so even the hard limit does not remove it.
    if (texture.last_usage_submission_ > completed_submission) return false;
    // Above the hard limit age does not matter. Between the limits only textures unused for the
    // whole lifetime go.
    return host_memory_usage_ > hard_limit ||
           (host_memory_usage_ > soft_limit && texture.last_usage_millis_ + lifetime <= now);
  };
  // Looks before resetting, so that a submission that evicts nothing keeps its bindings. Only the
  // front is tested, which relies on usage_ having the longest unused texture there.
  if (usage_.empty() || !must_go(*usage_.front())) return;
  ResetBindings();
  do {
    // The loop relies on the destruction of a texture to take it off usage_ and to lower
    // host_memory_usage_; otherwise it would not move on.
    textures_.erase(textures_.find(usage_.front()->key()));
  } while (!usage_.empty() && must_go(*usage_.front()));
}

// Bindings

void TextureCache::ResetBindings() {
  uint32_t reset_mask = 0;
  for (uint32_t i = 0; i < kBindingCount; ++i) {
    // A binding with a valid key but no texture is reset too, which is what gives a failed
    // creation its next try.
    if (!bindings_[i].key.is_valid) continue;
    bindings_[i] = {};
    reset_mask |= 1u << i;
  }
  // Clearing these bits makes the next RequestTextures look the bindings up again.
  bindings_in_sync_ &= ~reset_mask;
  if (reset_mask) OnBindingsChanged(reset_mask);
}

void TextureCache::RequestTextures(uint32_t used_mask) {
  // Which bindings use an outdated texture is not known, so all are looked up again.
  if (has_outdated_texture_ && has_outdated_texture_.exchange(false)) ResetBindings();

  uint32_t changed_mask = 0;
  // Takes the lowest set bit and clears it with left - 1. With 0b1011 used and 0b0010 in sync,
  // constants 0 and 3 are visited.
  for (uint32_t left = used_mask & ~bindings_in_sync_; left; left &= left - 1) {
    const uint32_t fetch_constant = std::countr_zero(left);
    if (UpdateBinding(fetch_constant)) changed_mask |= 1u << fetch_constant;
  }
  // Failed lookups count as in sync as well, so they are not repeated for every draw.
  bindings_in_sync_ |= used_mask;
  // Loading waits until all lookups are done, so that the ranges can be uploaded in one call.
  if (!load_requests_.empty()) LoadQueuedTextures();
  if (changed_mask) OnBindingsChanged(changed_mask);
}

bool TextureCache::UpdateBinding(uint32_t fetch_constant) {
  const xenos::TextureFetchConstant fetch = registers_.GetTextureFetchConstant(fetch_constant);
  const auto [key, signs] = BindingInfoFromFetchConstant(fetch);
  TextureBinding& binding = bindings_[fetch_constant];
  // Emptying the binding first means that the early return below leaves nothing of the old texture
  // behind.
  const TextureBinding old = std::exchange(binding, {});
  if (!key.is_valid) return old.key.is_valid;

  binding = {key, ComposeHostSwizzle(fetch.swizzle, HostSwizzleForFormat(key)), signs};
  // With the same key the old pointer can stay, even a null one. Outdated textures do not slip
  // through, as RequestTextures resets the bindings for them first.
  const bool has_same_key = key == old.key;
  if (!HasSeparateSignedFormat(key)) {
    binding.texture = has_same_key ? old.texture : FindAndQueueTexture(key);
  } else {
    // Signs are set per component, so a texture can need both versions at once. Each is kept or
    // looked up on its own.
    if (signs.any_not_signed()) {
      const bool had_it = has_same_key && old.signs.any_not_signed();
      binding.texture = had_it ? old.texture : FindAndQueueTexture(key);
    }
    if (signs.any_signed()) {
      TextureKey signed_key = key;
      signed_key.signed_separate = true;
      const bool had_it = has_same_key && old.signs.any_signed();
      binding.texture_signed = had_it ? old.texture_signed : FindAndQueueTexture(signed_key);
    }
  }
  return !has_same_key || binding.host_swizzle != old.host_swizzle ||
         signs.any_signed() != old.signs.any_signed() ||
         signs.any_not_signed() != old.signs.any_not_signed();
}

// Finding

TextureCache::Texture* TextureCache::FindOrCreateTexture(TextureKey key) {
  // Has to be settled before the lookup, because it is part of the key: scaled and unscaled
  // versions are different textures.
  key.scaled_resolve = IsMadeOfScaledResolves(key);
  const std::optional<TextureKey> fitted = FitToHost(key);
  if (!fitted) return nullptr;
  // The search uses the fitted key, as that is the one under which textures are stored.
  if (const auto found = textures_.find(*fitted); found != textures_.end()) {
    return found->second.get();
  }
  std::unique_ptr<Texture> texture = CreateHostTexture(*fitted);
  if (!texture) {
    fitted->LogAction("Failed to create");
    return nullptr;
  }
  texture->LogAction("Created");
  // The map holds owning pointers, so the returned address stays valid when the map grows.
  return textures_.emplace(*fitted, std::move(texture)).first->second.get();
}

// Resolves write only tiled textures.
bool TextureCache::IsMadeOfScaledResolves(const TextureKey& key) const {
  if (!scaled_pages_ || !key.tiled || !SupportsScaledResolveLoad(key)) return false;
  const texture_layout::GuestTextureLayout layout = key.ComputeGuestLayout();
  return IsRangeScaledResolved(key.base_address(), layout.base.level_extent) ||
         IsRangeScaledResolved(key.mip_address(), layout.mips_extent);
}

// A texture that is too large gives up its scale first, and then its first level.
std::optional<TextureKey> TextureCache::FitToHost(TextureKey key) const {
  // With a host limit of 16384, a width of 8192 at scale 3 would be 24576, so the scale is dropped
  // and 8192 fits. If the second level does not fit either, there is no texture.
  const auto fits = [this](const TextureKey& tried) {
    const ResolutionScale scale = ScaleOf(tried);
    return std::max(tried.width() * scale.x, tried.height() * scale.y) <=
               MaxHostWidthHeight(tried.dimension) &&
           tried.depth_or_layers() <= MaxHostDepthOrArraySize(tried.dimension);
  };
  if (fits(key)) return key;
  key.scaled_resolve = false;
  if (fits(key)) return key;
  const std::optional<TextureKey> level = key.SecondLevel();
  return level && fits(*level) ? level : std::nullopt;
}

// Loading

TextureCache::Texture* TextureCache::FindAndQueueTexture(const TextureKey& key) {
  Texture* texture = FindOrCreateTexture(key);
  if (!texture) return nullptr;
  // The parts are taken from the texture here, so a load that fails has to give them back with
  // MakeOutdated.
  const Parts parts = texture->TakeOutdatedParts();
  if (parts.mask) load_requests_.push_back({texture, parts});
  return texture;
}

void TextureCache::LoadQueuedTextures() {
  // One upload for all requests is tried first. Only if it fails is each request uploaded alone.
  const bool has_all = UploadRangesOf(load_requests_);
  for (const TextureLoadRequest& request : load_requests_) {
    // One texture that reaches outside memory must not cost the others theirs.
    if (!(has_all || UploadRangesOf({&request, 1})) || !ExecuteLoadRequest(request)) {
      request.texture->MakeOutdated(request.parts);
    }
  }
  load_requests_.clear();
}

// Loads one texture at once, without the queue. Having nothing outdated counts as success.
bool TextureCache::LoadTextureData(Texture& texture) {
  const TextureLoadRequest request{&texture, texture.TakeOutdatedParts()};
  if (!request.parts.mask) return true;
  if (UploadRangesOf({&request, 1}) && ExecuteLoadRequest(request)) return true;
  texture.MakeOutdated(request.parts);
  return false;
}

bool TextureCache::UploadRangesOf(std::span<const TextureLoadRequest> requests) {
  // The list is a member reused by each call, so a call discards the ranges of the one before.
  load_ranges_.clear();
  for (const auto& [texture, parts] : requests) {
    for (const Part part : kParts) {
      if (parts.Has(part)) load_ranges_.push_back(LoadRangeOf(*texture, part));
    }
  }
  return shared_memory_.EnsureRangesUploaded(load_ranges_);
}

bool TextureCache::ExecuteLoadRequest(const TextureLoadRequest& request) {
  Texture& texture = *request.texture;
  for (const Part part : kParts) {
    if (!texture.key().scaled_resolve || !request.parts.Has(part)) continue;
    const auto [start, length] = LoadRangeOf(texture, part);
    // Scaled data lies in memory of its own, which must be committed before the upload reads it.
    if (!EnsureScaledResolveMemoryCommitted(start, length, kLoadUnitLog2)) return false;
  }
  if (!UploadGuestTextureData(texture, request.parts)) return false;
  texture.LogAction("Loaded");
  return true;
}

// Resolves

void TextureCache::MarkRangeAsResolved(uint32_t start, uint32_t length) {
  if (!length) return;
  // The start wraps around the size of memory, but a range that runs past the end is cut off and
  // does not continue at the beginning.
  const ByteRange range = ClampToMemory(start % SharedMemory::kBufferSize, length);
  // The pages are marked last, and under the same lock: those that the host refuses to watch are
  // reported as written by the CPU, and after that a guest may really write.
  const GlobalLock lock = AcquireGlobalMutex();
  shared_memory_.RangeWrittenByGpu(range.start, range.length);
  if (scaled_pages_) scaled_pages_->Mark(range);
}

// Unlike in MarkRangeAsResolved the start does not wrap: one outside memory gives an empty range
// and the answer false.
bool TextureCache::IsRangeScaledResolved(uint32_t start, uint32_t length) const {
  const ByteRange range = ClampToMemory(start, length);
  return scaled_pages_ && range.length && scaled_pages_->HasAny(range);
}

}  // namespace zub::graphics
