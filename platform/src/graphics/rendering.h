// What a submission renders to, and the order between its commands.
//
// Images stay in the general layout, so documented barriers become plain memory barriers, and those
// that follow each other become one. Rendering begins with the first draw that needs it, and goes
// on until something comes in between: on a software driver each beginning and each barrier costs
// more than a small draw.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "descriptors.h"

namespace platform::graphics {

struct Attachments {
  std::array<VkImageView, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> colors{};
  VkImageView depth_stencil = VK_NULL_HANDLE;
  bool has_stencil = false;
  VkExtent2D extent{};
  VkSampleCountFlagBits
      samples{};  // all draws of one rendering have the same, also without targets

  // Whether rendering to these reaches all of the target.
  bool Cover(const TargetView& target) const;
  friend bool operator==(const Attachments& a, const Attachments& b) {
    return a.colors == b.colors && a.depth_stencil == b.depth_stencil &&
           a.extent.width == b.extent.width && a.extent.height == b.extent.height &&
           a.samples == b.samples;
  }
};

// The part of a rectangle that lies inside of the extent.
VkRect2D Clip(const D3D12_RECT& rectangle, VkExtent2D extent);

// A part of a buffer, or one of a texture's subresources, that a copy writes.
struct CopyTarget {
  const Resource* resource;
  uint64_t first;
  uint64_t size;
};

class Rendering {
 public:
  explicit Rendering(VkCommandBuffer commands) : commands_(commands) {}

  // What comes next waits for all that was written.
  void Barrier();
  // Chooses the targets of the next draw.
  void RenderTo(const Attachments& attachments);
  // To be called before every command that is no draw.
  void Leave();
  // The same before copies. Those to one place keep their order: there is no documented barrier
  // between them.
  void LeaveToCopy(const CopyTarget& target);
  // Leaves what was written visible to the processor. The next submission can follow.
  void Finish();

  // `rectangles`: none for the whole target.
  void Clear(const Descriptor& view, VkImageAspectFlags aspects, const VkClearValue& value,
             std::span<const D3D12_RECT> rectangles);

 private:
  // A target that is to be cleared before anything else happens to it.
  struct PendingClear {
    const Life* texture;
    TargetView target;
    VkImageAspectFlags aspects;
    VkClearValue value;
  };

  void Begin(const Attachments& attachments);
  void End();
  void ClearAttachment(const TargetView& target, VkImageAspectFlags aspects,
                       const VkClearValue& value, std::span<const D3D12_RECT> rectangles);
  void ClearLater(const Descriptor& view, VkImageAspectFlags aspects, const VkClearValue& value);
  PendingClear* FindClear(VkImageView view);
  // Rendering that is about to begin clears its targets itself.
  void RunClears(const Attachments* beginning);
  void WaitForWrites();
  void WaitForRendering();

  VkCommandBuffer commands_;
  Attachments attachments_;
  bool is_rendering_ = false;
  std::vector<PendingClear> clears_;
  std::vector<CopyTarget> copies_;  // since the last barrier
  bool barrier_wanted_ = true;      // the submissions before this one may still run
  bool has_rendered_ = false;       // since the last barrier
};

}  // namespace platform::graphics
