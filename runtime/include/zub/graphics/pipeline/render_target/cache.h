// The guest's render targets are windows onto one memory, the EDRAM, and it freely looks at the
// same tiles through another format, pitch or sample count. The host has a texture for each such
// view.
//
// The cache knows which of them holds each tile's contents. A draw takes the tiles that it can
// reach for its own targets, and the back end first copies what their last owners had.
//
// Where pixel shaders write one buffer in the EDRAM's layout, there is nothing to copy: owners then
// only tell when a draw reinterprets what another has written since the last barrier.
//
// Only the command thread comes here.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "zub/core/flags.h"
#include "zub/graphics/draw_extent_estimator.h"
#include "zub/graphics/pipeline/render_target/key.h"
#include "zub/graphics/pipeline/render_target/tile_ownership.h"
#include "zub/graphics/pipeline/render_target/tile_rects.h"
#include "zub/graphics/register_file.h"
#include "zub/graphics/resolve_info.h"

ZUB_DECLARE_BOOL(snorm16_render_target_full_range);
ZUB_DECLARE_BOOL(direct_host_resolve);

namespace zub::graphics {

enum class RenderTargetPath : uint32_t {
  kRtvDsv,  // host render targets
  kRov,     // pixel shaders read and write the EDRAM buffer, in the rasteriser's order
};

// How such a pixel shader stores a colour.
struct RovColorPackInfo {
  std::array<float, 4> clamp;         // colour low, alpha low, colour high, alpha high; NaN: none
  std::array<uint32_t, 2> keep_mask;  // the bits of the two words that stay
};

class RenderTargetCache {
 public:
  // Depth, then the colour targets.
  static constexpr uint32_t kSlotCount = 1 + xenos::kColorTargetCount;
  static constexpr uint32_t kDepthSlot = 0;

  class RenderTarget {
   public:
    virtual ~RenderTarget() = default;

    RenderTargetKey key() const { return key_; }

   protected:
    explicit RenderTarget(RenderTargetKey key) : key_(key) {}

   private:
    const RenderTargetKey key_;
  };

  // Tiles to be copied into a target before it is used. They do not wrap.
  struct OwnershipTransfer {
    bool operator==(const OwnershipTransfer&) const = default;

    uint32_t start_tile;
    uint32_t end_tile;
    RenderTarget* source;
    // A target with more precise depth, which is taken where the source has the same for the guest.
    // It may be the destination.
    RenderTarget* host_depth_source;
  };

  // A target, or none, and what it has to get first.
  struct Destination {
    RenderTarget* render_target = nullptr;
    std::vector<OwnershipTransfer> transfers;
    PixelRect overwritten{};  // by the draw or the clear that follows: it needs no contents
  };

  struct ResolveClear {
    PixelRect rect;
    std::array<Destination, 2> targets;  // depth and colour
  };

  struct ResolveSpanOwner {
    RenderTarget* render_target;
    SpanRun run;
  };

  using Slots = std::array<RenderTarget*, kSlotCount>;

  RenderTargetCache(const RenderTargetCache&) = delete;
  RenderTargetCache& operator=(const RenderTargetCache&) = delete;
  virtual ~RenderTargetCache() = default;

  // `write_mask` has red in bit 0.
  static RovColorPackInfo ComputeInterlockColorPackInfo(xenos::ColorTargetFormat format,
                                                        uint32_t write_mask);

  virtual RenderTargetPath RenderTargetPathInUse() const = 0;
  ResolutionScale draw_resolution_scale() const { return scale_; }

  // Called before every draw. False when the draw cannot be done. Only colour needs a pixel shader.
  virtual bool Update(bool is_rasterization_done, reg::DepthControl normalized_depth_control,
                      uint32_t normalized_color_mask, const Shader& vertex_shader,
                      const Shader* pixel_shader);

  // A bit for each slot that has a target, and the formats of their keys. Slots that the draw does
  // not use may keep theirs from earlier draws.
  uint32_t GetBoundHostRenderTargets(std::array<uint32_t, kSlotCount>* formats = nullptr) const;
  void InvalidateBoundRenderTargets() { bound_valid_ = false; }

  // Called when the GPU has finished with those targets.
  void DropUnownedRenderTargets();

  // A render target's height in guest pixels: as many rows as the EDRAM and a host texture have
  // room for.
  uint32_t ComputeRenderTargetHeight(uint32_t pitch_tiles, xenos::MsaaSamples msaa) const;

  void CollectResolveSpanOwners(TileSpan span, std::vector<ResolveSpanOwner>& owners) const;

 protected:
  RenderTargetCache(const RegisterFile& register_file, const GuestMemoryReader& memory_reader,
                    ResolutionScale scale);

  // k_8_8_8_8 when gamma targets share its resources.
  virtual xenos::ColorTargetFormat GammaRenderTargetResourceFormat() const = 0;
  virtual uint32_t MaxHostRenderTargetWidth() const = 0;
  virtual uint32_t MaxHostRenderTargetHeight() const = 0;
  virtual std::unique_ptr<RenderTarget> CreateRenderTarget(RenderTargetKey key) = 0;
  // Whether a host target of the format holds more precise depth than the guest's.
  virtual bool HostDepthEncodingDiffers(xenos::DepthRenderTargetFormat format) const = 0;
  virtual void RequestInterlockBarrier() {}
  // Whether the GPU has written to the range what guest memory may not have.
  virtual bool IsNewerOnGpu(uint32_t /*address*/, uint32_t /*length*/) const { return false; }

  const RegisterFile& register_file() const { return register_file_; }
  const TileOwnership& tile_ownership() const { return ownership_; }

  // After Update on the host path: the draw's own targets, and all that are to be bound.
  const std::array<Destination, kSlotCount>& last_used() const { return last_used_; }
  const Slots& bound() const { return bound_; }

  // Hands the cleared tiles to their targets. False when there is nothing to clear.
  bool PrepareHostRenderTargetsResolveClear(const draw_util::ResolveInfo& info,
                                            ResolveClear& clear);

  // One target that covers and now owns the whole EDRAM, 16 tiles to a row; or null.
  RenderTarget* PrepareEdramSnapshotRenderTarget(xenos::ColorTargetFormat format);

  void ResetTileOwnership() { ownership_.Reset(); }
  void DiscardAllRenderTargets();

 private:
  class DrawTargets;

  bool is_host_path() const { return RenderTargetPathInUse() == RenderTargetPath::kRtvDsv; }
  uint32_t ColorResourceFormat(xenos::ColorTargetFormat format) const;

  // Null, also later, when it could not be made.
  RenderTarget* GetOrCreateRenderTarget(RenderTargetKey key);
  RenderTarget* FindRenderTarget(RenderTargetKey key) const;

  // `offset` counts from the target's base.
  void TakeOwnership(RenderTargetKey target, uint32_t offset, uint32_t length,
                     std::vector<OwnershipTransfer>* transfers);
  void CollectTransfers(RenderTargetKey target, uint32_t start, uint32_t end, bool keeps_host_depth,
                        std::vector<OwnershipTransfer>& transfers) const;
  // Drops the transfers of tiles that are overwritten as a whole.
  static void SetOverwritten(Destination& destination, const PixelRect& rect);

  // A key without base and format, or nothing for a surface that cannot be drawn to.
  std::optional<RenderTargetKey> ReadSurface(reg::SurfaceInfo info) const;
  DrawTargets PickTargets(RenderTargetKey surface, reg::DepthControl depth_control,
                          uint32_t color_mask) const;
  void TakeRovTiles(const DrawTargets& targets);
  bool TakeHostTiles(const DrawTargets& targets);
  bool BoundSetServes(RenderTargetKey surface) const;
  void ForgetBoundRenderTargets();
  void SpareOverwrittenContents(reg::DepthControl depth_control, uint32_t color_mask,
                                const Shader& vertex_shader, const Shader* pixel_shader);

  bool CanClearSurface(uint32_t pitch_tiles, xenos::MsaaSamples msaa) const;

  const RegisterFile& register_file_;
  const ResolutionScale scale_;
  DrawExtentEstimator draw_extent_estimator_;

  std::unordered_map<uint32_t, std::unique_ptr<RenderTarget>> render_targets_;  // by key
  TileOwnership ownership_;

  std::array<Destination, kSlotCount> last_used_;
  // The bound targets. They outlive draws that use fewer slots, which spares pipelines and
  // bindings.
  Slots bound_{};
  bool bound_valid_ = false;
};

}  // namespace zub::graphics
