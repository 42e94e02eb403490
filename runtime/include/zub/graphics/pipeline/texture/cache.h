// The host's copies of the guest's textures.
//
// Before a draw the fetch constants that it uses become bindings: each is decoded into a key, the
// texture of that key is found or made, and what is outdated of it is loaded. Textures watch their
// guest memory; those that were not used for the longest time go when they take too much of the
// host's.
//
// All of it belongs to the command thread, but for what watches change: they run on the thread that
// writes, under GlobalMutex.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "zub/graphics/pipeline/texture/key.h"
#include "zub/graphics/resolution_scale.h"
#include "zub/graphics/shared_memory.h"

namespace zub::graphics {

class RegisterFile;
class ScaledResolvePages;

class TextureCache {
 public:
  using TextureKey = graphics::TextureKey;

  static constexpr uint32_t kBindingCount = xenos::kTextureFetchConstantCount;

  // The base level and the mips lie at two addresses, and are loaded and watched apart.
  enum class Part : uint32_t { kBase, kMips };
  static constexpr Part kParts[] = {Part::kBase, Part::kMips};

  struct Parts {
    uint32_t mask = 0;

    static constexpr uint32_t BitOf(Part part) { return 1u << static_cast<uint32_t>(part); }
    bool Has(Part part) const { return mask & BitOf(part); }
  };

  class Texture {
   public:
    Texture(const Texture&) = delete;
    Texture& operator=(const Texture&) = delete;
    virtual ~Texture();

    const TextureKey& key() const { return key_; }
    const texture_layout::GuestTextureLayout& guest_layout() const { return guest_layout_; }
    // The guest memory of a part. Empty for one that the texture does not have.
    SharedMemory::ByteRange RangeOf(Part part) const;

    // Called whenever commands for the texture are recorded.
    void MarkAsUsed();
    void LogAction(std::string_view action) const { key_.LogAction(action, &guest_layout_); }

   protected:
    // Without `track_usage` the memory limits never evict the texture: its owner decides.
    Texture(TextureCache& cache, const TextureKey& key, uint64_t host_memory_usage,
            bool track_usage);

   private:
    friend class TextureCache;

    // Takes the parts that have to be loaded. They count as loaded from now on, and are watched, so
    // that a write during the load is not missed.
    Parts TakeOutdatedParts();
    // Called after a load that failed.
    void MakeOutdated(Parts parts);
    static void WatchCallback(GlobalLock& lock, void* texture, uint64_t part, uint64_t, bool);

    TextureCache& cache_;
    const TextureKey key_;
    const texture_layout::GuestTextureLayout guest_layout_;
    const uint64_t host_memory_usage_;

    uint64_t last_usage_submission_;
    uint64_t last_usage_millis_;
    std::optional<std::list<Texture*>::iterator> usage_place_;

    // Changed under GlobalMutex. A part is outdated or watched, never both.
    std::atomic<uint32_t> outdated_mask_ = 0;
    std::array<SharedMemory::RangeWatchHandle, std::size(kParts)> watches_{};
  };

  struct TextureBinding {
    TextureKey key{};  // all zero when the fetch constant gives no texture
    uint32_t host_swizzle = kSwizzleOfZeros;
    SwizzledSigns signs;
    Texture* texture = nullptr;
    Texture* texture_signed = nullptr;  // only of formats with a separate signed copy

    bool is_resolution_scaled() const {
      return (texture && texture->key().scaled_resolve) ||
             (texture_signed && texture_signed->key().scaled_resolve);
    }
  };

  struct BindingInfo {
    TextureKey key{};
    SwizzledSigns signs;
  };

  virtual ~TextureCache();

  // Reads the scale. False when a flag asks for more than the largest one, which is taken instead.
  static bool ReadDrawResolutionScaleFlags(ResolutionScale& scale);
  static BindingInfo BindingInfoFromFetchConstant(const xenos::TextureFetchConstant& fetch);

  ResolutionScale draw_resolution_scale() const { return scale_; }

  virtual void DropAllTextures();
  virtual void OnSubmissionCompleted(uint64_t completed_submission);
  virtual void OnSubmissionBegin(uint64_t submission);
  virtual void OnFrameBegin();

  // Bindings. Masks have a bit for each fetch constant.

  void OnFetchConstantsWritten(uint32_t first, uint32_t last) {
    bindings_in_sync_ &= ~((~0u << first) & (~0u >> (kBindingCount - 1 - last)));
  }
  virtual void RequestTextures(uint32_t used_mask);
  const TextureBinding& binding(uint32_t fetch_constant) const { return bindings_[fetch_constant]; }
  uint32_t bindings_in_sync() const { return bindings_in_sync_; }

  // Resolves

  // Called for every range that a resolve writes.
  void MarkRangeAsResolved(uint32_t start, uint32_t length);
  bool IsRangeScaledResolved(uint32_t start, uint32_t length) const;
  virtual bool EnsureScaledResolveMemoryCommitted(uint32_t start, uint32_t length,
                                                  uint32_t length_alignment_log2) = 0;

 protected:
  TextureCache(const RegisterFile& registers, SharedMemory& shared_memory, ResolutionScale scale);

  const RegisterFile& registers() const { return registers_; }
  // How much larger the host's texture is than the guest's.
  ResolutionScale ScaleOf(const TextureKey& key) const {
    return key.scaled_resolve ? scale_ : ResolutionScale{};
  }

  // Null when the host cannot have the texture.
  Texture* FindOrCreateTexture(TextureKey key);
  bool LoadTextureData(Texture& texture);
  // Called by the back end's destructor, which its textures must not outlive. The back end is told
  // nothing.
  void DestroyAllTextures();

  virtual bool HasSeparateSignedFormat(const TextureKey& key) const = 0;
  virtual bool SupportsScaledResolveLoad(const TextureKey& key) const = 0;
  virtual uint32_t HostSwizzleForFormat(const TextureKey& key) const = 0;
  virtual uint32_t MaxHostWidthHeight(xenos::DataDimension dimension) const = 0;
  virtual uint32_t MaxHostDepthOrArraySize(xenos::DataDimension dimension) const = 0;
  virtual std::unique_ptr<Texture> CreateHostTexture(const TextureKey& key) = 0;
  // Loads parts from the shared memory, or from scaled memory, where they are by now.
  virtual bool UploadGuestTextureData(Texture& texture, Parts parts) = 0;
  virtual void OnBindingsChanged(uint32_t changed_mask) = 0;

 private:
  struct TextureLoadRequest {
    Texture* texture;
    Parts parts;
  };

  // Brings a binding up to date. True when the back end has to hear of the change.
  bool UpdateBinding(uint32_t fetch_constant);
  Texture* FindAndQueueTexture(const TextureKey& key);
  void LoadQueuedTextures();
  bool UploadRangesOf(std::span<const TextureLoadRequest> requests);
  bool ExecuteLoadRequest(const TextureLoadRequest& request);
  void ResetBindings();

  bool IsMadeOfScaledResolves(const TextureKey& key) const;
  std::optional<TextureKey> FitToHost(TextureKey key) const;

  const RegisterFile& registers_;
  SharedMemory& shared_memory_;
  const ResolutionScale scale_;
  std::unique_ptr<ScaledResolvePages> scaled_pages_;  // only when scaled

  std::array<TextureBinding, kBindingCount> bindings_;
  uint32_t bindings_in_sync_ = 0;
  std::atomic<bool> has_outdated_texture_ = false;

  std::list<Texture*> usage_;  // the one that was not used for the longest time first
  uint64_t host_memory_usage_ = 0;
  uint64_t submission_ = 0;
  uint64_t submission_millis_ = 0;
  std::unordered_map<TextureKey, std::unique_ptr<Texture>, TextureKey::Hash> textures_;

  // These lists outlive a call only to keep their storage.
  std::vector<TextureLoadRequest> load_requests_;
  std::vector<SharedMemory::ByteRange> load_ranges_;
};

}  // namespace zub::graphics
