/*
 * Puts renderings, clears and barriers into a command buffer as late as it can. Requests for a
 * barrier raise a flag, and clears of whole targets wait in a list; the next rendering or the next
 * other command settles both. Begin, Leave and Finish end the open rendering first, then run the
 * clears that are left, then emit the barrier, because neither the clears' own renderings nor
 * these barriers may lie within a rendering. No rendering is open while clears are pending.
 */
#include "rendering.h"

#include <algorithm>

namespace platform::graphics {
namespace {

constexpr VkImageAspectFlags kColor = VK_IMAGE_ASPECT_COLOR_BIT;
constexpr VkImageAspectFlags kDepth = VK_IMAGE_ASPECT_DEPTH_BIT;
constexpr VkImageAspectFlags kStencil = VK_IMAGE_ASPECT_STENCIL_BIT;

// Waits for every earlier command and makes its writes visible to the given stages and accesses.
void EmitBarrier(VkCommandBuffer commands, VkPipelineStageFlags2 stages, VkAccessFlags2 access) {
  const VkMemoryBarrier2 barrier{
      .sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
      .srcStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .srcAccessMask = VK_ACCESS_2_MEMORY_WRITE_BIT,
      .dstStageMask = stages,
      .dstAccessMask = access,
  };
  const VkDependencyInfo dependency{
      .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
      .memoryBarrierCount = 1,
      .pMemoryBarriers = &barrier,
  };
  vkCmdPipelineBarrier2(commands, &dependency);
}

}  // namespace

// The sizes have to be equal: attachments that differ in size render to the area they share, and a
// clear there would miss the rest of a larger target.
bool Attachments::Cover(const TargetView& target) const {
  return extent.width == target.width && extent.height == target.height &&
         (target.view == depth_stencil ||
          std::find(colors.begin(), colors.end(), target.view) != colors.end());
}

// The far edges are clamped to no less than the near ones, so an inverted rectangle becomes empty
// instead of wrapping around: left 50 and right 20 give a width of 0.
VkRect2D Clip(const D3D12_RECT& rectangle, VkExtent2D extent) {
  const int32_t left = std::clamp<int32_t>(rectangle.left, 0, extent.width);
  const int32_t top = std::clamp<int32_t>(rectangle.top, 0, extent.height);
  const int32_t right = std::clamp<int32_t>(rectangle.right, left, extent.width);
  const int32_t bottom = std::clamp<int32_t>(rectangle.bottom, top, extent.height);
  return {{left, top}, {static_cast<uint32_t>(right - left), static_cast<uint32_t>(bottom - top)}};
}

void Rendering::Barrier() {
  // Pending clears were asked for before this barrier, so they are recorded now, and the barrier
  // then covers their writes.
  if (!clears_.empty()) Leave();
  barrier_wanted_ = true;
}

void Rendering::WaitForWrites() {
  if (!barrier_wanted_) return;
  EmitBarrier(commands_, VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
              VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT);
  // One barrier answers all requests since the last one, and what was rendered or copied before it
  // no longer conflicts with anything.
  barrier_wanted_ = false;
  has_rendered_ = false;
  copies_.clear();
}

// Rendering to the same texture once more is not in order by itself.
void Rendering::WaitForRendering() {
  // The first rendering after a barrier passes freely; the second finds the flag set and asks for
  // a barrier itself.
  barrier_wanted_ |= has_rendered_;
  WaitForWrites();
  // Set last, because WaitForWrites may just have lowered it.
  has_rendered_ = true;
}

void Rendering::Leave() {
  End();
  RunClears(nullptr);
  WaitForWrites();
}

void Rendering::LeaveToCopy(const CopyTarget& target) {
  constexpr size_t kMostCopies = 64;  // that are worth looking through
  // Ranges are half open: a copy to bytes 0 to 256 and one that starts at 256 need no barrier, one
  // that starts at 255 does. A full list also asks for a barrier, which empties it.
  barrier_wanted_ |= copies_.size() == kMostCopies ||
                     std::any_of(copies_.begin(), copies_.end(), [&](const CopyTarget& copy) {
                       return copy.resource == target.resource &&
                              copy.first < target.first + target.size &&
                              target.first < copy.first + copy.size;
                     });
  Leave();
  // Added after Leave, whose barrier would otherwise forget this copy too.
  copies_.push_back(target);
}

void Rendering::Finish() {
  End();
  RunClears(nullptr);
  EmitBarrier(commands_, VK_PIPELINE_STAGE_2_HOST_BIT, VK_ACCESS_2_HOST_READ_BIT);
  // The barrier above serves reads by the processor alone, so commands that follow still need
  // their own.
  barrier_wanted_ = true;
}

void Rendering::RenderTo(const Attachments& attachments) {
  // A wanted barrier ends even a rendering with the same attachments, since it has to be emitted
  // between two renderings.
  if (!is_rendering_ || barrier_wanted_ || attachments != attachments_) Begin(attachments);
}

void Rendering::Begin(const Attachments& attachments) {
  End();
  // Clears of the new attachments stay in the list, to become load operations below; the others
  // run now.
  RunClears(&attachments);
  WaitForRendering();

  const auto attach = [&](VkImageView view, VkImageAspectFlags aspects) {
    const PendingClear* clear = view ? FindClear(view) : nullptr;
    // Decided for each aspect: after a clear of depth alone, depth is cleared and stencil is
    // loaded.
    const bool clears = clear && clear->aspects & aspects;
    return VkRenderingAttachmentInfo{
        .sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
        .imageView = view,
        .imageLayout = VK_IMAGE_LAYOUT_GENERAL,
        .loadOp = clears ? VK_ATTACHMENT_LOAD_OP_CLEAR : VK_ATTACHMENT_LOAD_OP_LOAD,
        .storeOp = VK_ATTACHMENT_STORE_OP_STORE,
        .clearValue = clears ? clear->value : VkClearValue{},
    };
  };
  std::array<VkRenderingAttachmentInfo, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> colors;
  uint32_t color_count = 0;
  for (uint32_t i = 0; i < colors.size(); ++i) {
    colors[i] = attach(attachments.colors[i], kColor);
    // Counts up to the last target in use, with null views in the gaps: targets in slots 0 and 2
    // give 3.
    if (attachments.colors[i]) color_count = i + 1;
  }
  const VkRenderingAttachmentInfo depth = attach(attachments.depth_stencil, kDepth);
  const VkRenderingAttachmentInfo stencil = attach(attachments.depth_stencil, kStencil);
  const VkRenderingInfo info{
      .sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
      .renderArea = {{0, 0}, attachments.extent},
      .layerCount = 1,
      .colorAttachmentCount = color_count,
      .pColorAttachments = colors.data(),
      .pDepthAttachment = attachments.depth_stencil ? &depth : nullptr,
      .pStencilAttachment = attachments.has_stencil ? &stencil : nullptr,
  };
  vkCmdBeginRendering(commands_, &info);
  // What RunClears left in the list has been done by the load operations.
  clears_.clear();
  attachments_ = attachments;
  is_rendering_ = true;
}

void Rendering::End() {
  if (is_rendering_) vkCmdEndRendering(commands_);
  is_rendering_ = false;
}

// Takes the cheapest of three ways: within the open rendering if that covers the target, later as
// a load operation if the whole target is cleared, or else in a short rendering of its own.
void Rendering::Clear(const Descriptor& view, VkImageAspectFlags aspects, const VkClearValue& value,
                      std::span<const D3D12_RECT> rectangles) {
  if (view.kind != Descriptor::Kind::kTarget || !view.is_alive()) return;
  const TargetView& target = view.target;
  // Aspects that the format lacks are dropped, such as stencil on a target with depth alone.
  aspects &= target.aspects;
  if (!target.view || !aspects) return;

  if (is_rendering_ && !barrier_wanted_ && attachments_.Cover(target)) {
    return ClearAttachment(target, aspects, value, rectangles);
  }
  // What is drawn next has to come after the clear, also when it goes to another view of the
  // texture.
  End();
  if (rectangles.empty()) return ClearLater(view, aspects, value);

  // A load operation clears the whole render area, so single rectangles need a rendering that
  // loads the target first.
  Attachments alone{.extent = {target.width, target.height}};
  if (aspects & kColor) {
    alone.colors[0] = target.view;
  } else {
    alone.depth_stencil = target.view;
    alone.has_stencil = target.aspects & kStencil;
  }
  Begin(alone);
  ClearAttachment(target, aspects, value, rectangles);
  End();
}

void Rendering::ClearAttachment(const TargetView& target, VkImageAspectFlags aspects,
                                const VkClearValue& value, std::span<const D3D12_RECT> rectangles) {
  VkClearAttachment clear{.aspectMask = aspects, .clearValue = value};
  if (aspects & kColor) {
    const auto& colors = attachments_.colors;
    // The driver wants the slot, not the view. Callers make sure that the target is attached, so
    // the search finds it.
    clear.colorAttachment = std::find(colors.begin(), colors.end(), target.view) - colors.begin();
  }
  const VkExtent2D extent = attachments_.extent;
  const D3D12_RECT whole{0, 0, static_cast<LONG>(extent.width), static_cast<LONG>(extent.height)};
  if (rectangles.empty()) rectangles = {&whole, 1};
  for (const D3D12_RECT& rectangle : rectangles) {
    const VkClearRect area{Clip(rectangle, extent), 0, 1};
    // Vulkan does not allow empty areas here.
    if (!area.rect.extent.width || !area.rect.extent.height) continue;
    vkCmdClearAttachments(commands_, 1, &clear, 1, &area);
  }
}

// Most clears are the beginning of a rendering, which does them itself.
void Rendering::ClearLater(const Descriptor& view, VkImageAspectFlags aspects,
                           const VkClearValue& value) {
  // Clears of one texture by several views keep their order.
  if (std::any_of(clears_.begin(), clears_.end(), [&](const PendingClear& clear) {
        return clear.texture == view.life && clear.target.view != view.target.view;
      })) {
    // Runs what is pending, so that this later clear is also recorded later.
    RunClears(nullptr);
  }
  PendingClear* known = FindClear(view.target.view);
  if (!known) {
    clears_.push_back({view.life, view.target, aspects, value});
    return;
  }
  // Clears through one view merge. Depth and stencil share one value but are replaced apart: depth
  // to 1, then stencil to 0, ends as one clear of both.
  if (aspects & kColor) known->value = value;
  if (aspects & kDepth) known->value.depthStencil.depth = value.depthStencil.depth;
  if (aspects & kStencil) known->value.depthStencil.stencil = value.depthStencil.stencil;
  known->aspects |= aspects;
}

// The pointer goes into the list and holds until the list changes.
Rendering::PendingClear* Rendering::FindClear(VkImageView view) {
  const auto found = std::find_if(clears_.begin(), clears_.end(), [&](const PendingClear& clear) {
    return clear.target.view == view;
  });
  return found == clears_.end() ? nullptr : &*found;
}

// With null, runs all pending clears. The open rendering must have been ended before, since each
// clear that runs here begins one.
void Rendering::RunClears(const Attachments* beginning) {
  std::erase_if(clears_, [&](const PendingClear& clear) {
    const TargetView& target = clear.target;
    if (beginning && beginning->Cover(target)) return false;
    // One description serves color, depth and stencil; the counts and pointers below choose where
    // it applies.
    const VkRenderingAttachmentInfo attachment{
        .sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
        .imageView = target.view,
        .imageLayout = VK_IMAGE_LAYOUT_GENERAL,
        .loadOp = VK_ATTACHMENT_LOAD_OP_CLEAR,
        .storeOp = VK_ATTACHMENT_STORE_OP_STORE,
        .clearValue = clear.value,
    };
    const VkRenderingInfo info{
        .sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
        .renderArea = {{0, 0}, {target.width, target.height}},
        .layerCount = 1,
        .colorAttachmentCount = clear.aspects & kColor ? 1u : 0u,
        .pColorAttachments = &attachment,
        .pDepthAttachment = clear.aspects & kDepth ? &attachment : nullptr,
        .pStencilAttachment = clear.aspects & kStencil ? &attachment : nullptr,
    };
    // Called for each clear, so two that run in a row have a barrier between them.
    WaitForRendering();
    vkCmdBeginRendering(commands_, &info);
    vkCmdEndRendering(commands_);
    return true;
  });
}

}  // namespace platform::graphics
