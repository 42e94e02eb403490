// One texture: when it was used, and whether guest memory has changed since it was loaded.

#include <utility>

#include "zub/core/global_mutex.h"
#include "zub/graphics/pipeline/texture/cache.h"

namespace zub::graphics {

// A new texture starts with its non-empty parts outdated and no watches, so the first
// TakeOutdatedParts hands them out for loading. Without track_usage it stays out of the usage
// list, and MarkAsUsed does nothing.
TextureCache::Texture::Texture(TextureCache& cache, const TextureKey& key,
                               uint64_t host_memory_usage, bool track_usage)
    : cache_(cache),
      key_(key),
      guest_layout_(key.ComputeGuestLayout()),
      host_memory_usage_(host_memory_usage),
      last_usage_submission_(cache.submission_),
      last_usage_millis_(cache.submission_millis_) {
  cache_.host_memory_usage_ += host_memory_usage_;
  if (track_usage) usage_place_ = cache_.usage_.insert(cache_.usage_.end(), this);
  for (const Part part : kParts) {
    if (RangeOf(part).length) outdated_mask_ |= Parts::BitOf(part);
  }
}

TextureCache::Texture::~Texture() {
  // Removes the watches first, as a callback could otherwise reach a destroyed texture.
  MakeOutdated({Parts::BitOf(Part::kBase) | Parts::BitOf(Part::kMips)});
  if (usage_place_) cache_.usage_.erase(*usage_place_);
  cache_.host_memory_usage_ -= host_memory_usage_;
}

SharedMemory::ByteRange TextureCache::Texture::RangeOf(Part part) const {
  if (part == Part::kBase) return {key_.base_address(), guest_layout_.base.level_extent};
  return {key_.mip_address(), guest_layout_.mips_extent};
}

void TextureCache::Texture::MarkAsUsed() {
  // Once per submission is enough. Moving to the end keeps the list ordered from least to most
  // recently used, and splice leaves usage_place_ valid.
  if (!usage_place_ || last_usage_submission_ >= cache_.submission_) return;
  last_usage_submission_ = cache_.submission_;
  last_usage_millis_ = cache_.submission_millis_;
  cache_.usage_.splice(cache_.usage_.end(), cache_.usage_, *usage_place_);
}

// The caller must load what it gets, since the bits are already cleared. The watches are added
// under the same lock, so a write that comes after this call marks the part outdated again.
TextureCache::Parts TextureCache::Texture::TakeOutdatedParts() {
  if (!outdated_mask_) return {};
  const GlobalLock lock = AcquireGlobalMutex();
  const Parts parts{outdated_mask_.exchange(0)};
  for (const Part part : kParts) {
    if (!parts.Has(part)) continue;
    const auto index = static_cast<uint32_t>(part);
    const auto [start, length] = RangeOf(part);
    watches_[index] =
        cache_.shared_memory_.AddRangeWatch(start, length, WatchCallback, this, index, 0);
  }
  return parts;
}

void TextureCache::Texture::MakeOutdated(Parts parts) {
  const GlobalLock lock = AcquireGlobalMutex();
  outdated_mask_ |= parts.mask;
  for (const Part part : kParts) {
    SharedMemory::RangeWatchHandle& watch = watches_[static_cast<uint32_t>(part)];
    if (parts.Has(part) && watch) {
      // Emptying the handle keeps the watch from being removed twice.
      cache_.shared_memory_.RemoveRangeWatch(std::exchange(watch, nullptr));
    }
  }
}

void TextureCache::Texture::WatchCallback(GlobalLock&, void* context, uint64_t part, uint64_t,
                                          bool) {
  auto& texture = *static_cast<Texture*>(context);
  // Drops the handle, so that MakeOutdated does not try to remove a watch that has fired.
  texture.watches_[part] = nullptr;
  texture.outdated_mask_ |= Parts::BitOf(static_cast<Part>(part));
  texture.cache_.has_outdated_texture_ = true;
}

}  // namespace zub::graphics
