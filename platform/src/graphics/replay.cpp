#include "replay.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "device.h"
#include "diagnostics.h"
#include "query_heap.h"
#include "resource.h"

namespace platform::graphics {
namespace {

using shader::BindingType;

constexpr VkImageAspectFlags kColor = VK_IMAGE_ASPECT_COLOR_BIT;
constexpr VkImageAspectFlags kDepth = VK_IMAGE_ASPECT_DEPTH_BIT;
constexpr VkImageAspectFlags kStencil = VK_IMAGE_ASPECT_STENCIL_BIT;

struct Topology {
  VkPrimitiveTopology vulkan;
  D3D12_PRIMITIVE_TOPOLOGY_TYPE type;
};

constexpr Topology TopologyOf(D3D12_PRIMITIVE_TOPOLOGY topology) {
  switch (topology) {
    case D3D_PRIMITIVE_TOPOLOGY_UNDEFINED:
      return {VK_PRIMITIVE_TOPOLOGY_POINT_LIST, D3D12_PRIMITIVE_TOPOLOGY_TYPE_UNDEFINED};
    case D3D_PRIMITIVE_TOPOLOGY_POINTLIST:
      return {VK_PRIMITIVE_TOPOLOGY_POINT_LIST, D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT};
    case D3D_PRIMITIVE_TOPOLOGY_LINELIST:
      return {VK_PRIMITIVE_TOPOLOGY_LINE_LIST, D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE};
    case D3D_PRIMITIVE_TOPOLOGY_LINESTRIP:
      return {VK_PRIMITIVE_TOPOLOGY_LINE_STRIP, D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE};
    case D3D_PRIMITIVE_TOPOLOGY_LINELIST_ADJ:
      return {VK_PRIMITIVE_TOPOLOGY_LINE_LIST_WITH_ADJACENCY, D3D12_PRIMITIVE_TOPOLOGY_TYPE_LINE};
    case D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST:
      return {VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST, D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE};
    case D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP:
      return {VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP, D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE};
    default:
      return {VK_PRIMITIVE_TOPOLOGY_PATCH_LIST, D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH};
  }
}

constexpr bool IsStrip(VkPrimitiveTopology topology) {
  return topology == VK_PRIMITIVE_TOPOLOGY_LINE_STRIP ||
         topology == VK_PRIMITIVE_TOPOLOGY_TRIANGLE_STRIP;
}

// What lies outside of the target does not count.
VkRect2D RectangleOf(const D3D12_RECT& rectangle, uint32_t width, uint32_t height) {
  const int32_t left = std::clamp<int32_t>(rectangle.left, 0, width);
  const int32_t top = std::clamp<int32_t>(rectangle.top, 0, height);
  const int32_t right = std::clamp<int32_t>(rectangle.right, left, width);
  const int32_t bottom = std::clamp<int32_t>(rectangle.bottom, top, height);
  return {{left, top}, {static_cast<uint32_t>(right - left), static_cast<uint32_t>(bottom - top)}};
}

// Integer targets are cleared to integers within their range; fractions are cut off.
VkClearValue ClearValueOf(const float* color, shader::ComponentType components) {
  VkClearValue value{};
  for (int i = 0; i < 4; ++i) {
    const double component = color[i] == color[i] ? color[i] : 0.0;
    switch (components) {
      case shader::ComponentType::kUint:
        value.color.uint32[i] =
            static_cast<uint32_t>(std::clamp(component, 0.0, double{0xFFFFFFFF}));
        break;
      case shader::ComponentType::kSint:
        value.color.int32[i] =
            static_cast<int32_t>(std::clamp(component, -2147483648.0, 2147483647.0));
        break;
      default:
        value.color.float32[i] = color[i];
        break;
    }
  }
  return value;
}

template <class T>
bool HaveSameBytes(const std::vector<T>& a, const std::vector<T>& b) {
  return a.size() == b.size() &&
         (a.empty() || !std::memcmp(a.data(), b.data(), a.size() * sizeof(T)));
}

}  // namespace

Replay::Replay(Device& device, Submission& submission)
    : device_(device), submission_(submission), commands_(submission.commands()) {
  // The submissions before this one may still run.
  barrier_wanted_ = true;
  InitializeNewMemory();
}

void Replay::InitializeNewMemory() {
  const std::vector<NewMemory> memory = device_.TakeNewMemory();
  std::vector<VkImageMemoryBarrier2> barriers;
  std::vector<std::pair<std::shared_ptr<Image>, const NewMemory*>> images;
  for (const NewMemory& each : memory) {
    if (std::shared_ptr<Buffer> buffer = each.buffer.lock()) {
      vkCmdFillBuffer(commands_, buffer->handle(), 0, VK_WHOLE_SIZE, 0);
      submission_.Keep(std::move(buffer));
    }
    std::shared_ptr<Image> image = each.image.lock();
    if (!image) continue;
    barriers.push_back({
        .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2,
        .dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
        .dstAccessMask = VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT,
        .oldLayout = VK_IMAGE_LAYOUT_UNDEFINED,
        .newLayout = VK_IMAGE_LAYOUT_GENERAL,
        .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
        .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
        .image = image->handle(),
        .subresourceRange = {each.aspects, 0, VK_REMAINING_MIP_LEVELS, 0,
                             VK_REMAINING_ARRAY_LAYERS},
    });
    images.emplace_back(std::move(image), &each);
  }
  if (images.empty()) return;
  const VkDependencyInfo dependency{
      .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
      .imageMemoryBarrierCount = static_cast<uint32_t>(barriers.size()),
      .pImageMemoryBarriers = barriers.data(),
  };
  vkCmdPipelineBarrier2(commands_, &dependency);
  for (auto& [image, each] : images) {
    const VkImageSubresourceRange range{each->aspects, 0, VK_REMAINING_MIP_LEVELS, 0,
                                        VK_REMAINING_ARRAY_LAYERS};
    const bool is_compressed = image->info().format >= VK_FORMAT_BC1_RGB_UNORM_BLOCK &&
                               image->info().format <= VK_FORMAT_BC7_SRGB_BLOCK;
    if (each->zeroed && is_compressed) {
      ClearCompressed(*image);
    } else if (each->zeroed && each->aspects & kColor) {
      const VkClearColorValue zero{};
      vkCmdClearColorImage(commands_, image->handle(), VK_IMAGE_LAYOUT_GENERAL, &zero, 1, &range);
    } else if (each->zeroed && !(each->aspects & kColor)) {
      const VkClearDepthStencilValue zero{};
      vkCmdClearDepthStencilImage(commands_, image->handle(), VK_IMAGE_LAYOUT_GENERAL, &zero, 1,
                                  &range);
    }
    submission_.Keep(std::move(image));
  }
}

// The driver clears no compressed textures, so they are copied from a buffer of zeros.
void Replay::ClearCompressed(const Image& image) {
  constexpr uint32_t kBlockSize = 4;
  constexpr uint32_t kLargestBlock = 16;
  const VkImageCreateInfo& info = image.info();
  const auto blocks = [](uint32_t texels) { return (texels + kBlockSize - 1) / kBlockSize; };
  const VkDeviceSize size = VkDeviceSize{blocks(info.extent.width)} * blocks(info.extent.height) *
                            info.extent.depth * kLargestBlock;
  std::shared_ptr<Buffer> zeros = Buffer::Create(device_.memory(), MemoryKind::kUpload, size);
  if (!zeros) {
    failed_ = true;
    return;
  }
  std::memset(zeros->data(), 0, size);
  std::vector<VkBufferImageCopy> regions;
  for (uint32_t level = 0; level < info.mipLevels; ++level) {
    for (uint32_t layer = 0; layer < info.arrayLayers; ++layer) {
      regions.push_back({
          .imageSubresource = {kColor, level, layer, 1},
          .imageExtent = {std::max(info.extent.width >> level, 1u),
                          std::max(info.extent.height >> level, 1u),
                          std::max(info.extent.depth >> level, 1u)},
      });
    }
  }
  vkCmdCopyBufferToImage(commands_, zeros->handle(), image.handle(), VK_IMAGE_LAYOUT_GENERAL,
                         static_cast<uint32_t>(regions.size()), regions.data());
  submission_.Keep(std::move(zeros));
}

void Replay::Run(const CommandStream& list) {
  ResetState();
  for (CommandStream::Reader at(list); at.has_more(); at.Skip()) {
    switch (at.op()) {
      case Op::kDraw:
        Do(at.Get<command::Draw>());
        break;
      case Op::kDrawIndexed:
        Do(at.Get<command::DrawIndexed>());
        break;
      case Op::kDispatch:
        Do(at.Get<command::Dispatch>());
        break;
      case Op::kCopyBuffer:
        Do(at.Get<command::CopyBuffer>());
        break;
      case Op::kCopyTexture:
        Do(at.Get<command::CopyTexture>());
        break;
      case Op::kCopyResource:
        Do(at.Get<command::CopyResource>());
        break;
      case Op::kSetTopology:
        topology_ = at.Get<command::SetTopology>().topology;
        draw_state_changed_ = true;
        break;
      case Op::kSetIndexBuffer:
        index_buffer_ = at.Get<command::SetIndexBuffer>().view;
        break;
      case Op::kSetVertexBuffers: {
        const auto& set = at.Get<command::SetVertexBuffers>();
        std::copy_n(at.Items<command::SetVertexBuffers, D3D12_VERTEX_BUFFER_VIEW>(), set.count,
                    vertex_buffers_.begin() + set.first);
        vertex_buffers_changed_ = true;
        break;
      }
      case Op::kSetViewport:
        viewport_ = at.Get<command::SetViewport>().viewport;
        draw_state_changed_ = true;
        break;
      case Op::kSetScissor:
        scissor_ = at.Get<command::SetScissor>().rectangle;
        draw_state_changed_ = true;
        break;
      case Op::kSetBlendFactor:
        std::copy_n(at.Get<command::SetBlendFactor>().factor, 4, blend_factor_.begin());
        draw_state_changed_ = true;
        break;
      case Op::kSetStencilReference:
        stencil_reference_ = at.Get<command::SetStencilReference>().reference;
        draw_state_changed_ = true;
        break;
      case Op::kSetTargets:
        Do(at.Get<command::SetTargets>(), at.Items<command::SetTargets, Descriptor>());
        break;
      case Op::kSetPipeline: {
        Pipeline* pipeline = at.Get<command::SetPipeline>().pipeline;
        if (pipeline != pipeline_) {
          pipeline_ = pipeline;
          targets_changed_ = true;
          vertex_buffers_changed_ = true;
          draw_state_changed_ = true;
        }
        break;
      }
      case Op::kBarrier:
        if (!clears_.empty()) LeaveRendering();
        barrier_wanted_ = true;
        break;
      case Op::kSetHeaps:
        Do(at.Get<command::SetHeaps>());
        break;
      case Op::kSetRootSignature:
        Do(at.Get<command::SetRootSignature>());
        break;
      case Op::kSetRootArgument:
        Do(at.Get<command::SetRootArgument>());
        break;
      case Op::kSetRootConstants:
        Do(at.Get<command::SetRootConstants>(), at.Items<command::SetRootConstants, uint32_t>());
        break;
      case Op::kClearDepthStencil:
        Do(at.Get<command::ClearDepthStencil>(),
           at.Items<command::ClearDepthStencil, D3D12_RECT>());
        break;
      case Op::kClearTarget:
        Do(at.Get<command::ClearTarget>(), at.Items<command::ClearTarget, D3D12_RECT>());
        break;
      case Op::kBeginQuery:
        Do(at.Get<command::BeginQuery>());
        break;
      case Op::kEndQuery:
        Do(at.Get<command::EndQuery>());
        break;
      case Op::kResolveQueries:
        Do(at.Get<command::ResolveQueries>());
        break;
    }
  }
  EndOpenQuery();
  LeaveRendering();
  barrier_wanted_ = true;
}

// A list inherits nothing from the one before it. What the driver has been given stays there.
void Replay::ResetState() {
  pipeline_ = nullptr;
  for (Root* root : {&graphics_, &compute_}) {
    root->signature = nullptr;
    root->arguments.fill(0);
    root->constants.fill(0);
    root->copies.fill({});
    root->has_changed = true;
  }
  view_heap_ = nullptr;
  sampler_heap_ = nullptr;
  topology_ = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  index_buffer_ = {};
  vertex_buffers_.fill({});
  viewport_ = {};
  scissor_ = {};
  blend_factor_ = {1, 1, 1, 1};
  stencil_reference_ = 0;
  targets_.fill({});
  depth_stencil_ = {};
  targets_changed_ = true;
  vertex_buffers_changed_ = true;
  draw_state_changed_ = true;
}

void Replay::Finish() {
  LeaveRendering();
  const VkMemoryBarrier2 barrier{
      .sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
      .srcStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .srcAccessMask = VK_ACCESS_2_MEMORY_WRITE_BIT,
      .dstStageMask = VK_PIPELINE_STAGE_2_HOST_BIT,
      .dstAccessMask = VK_ACCESS_2_HOST_READ_BIT,
  };
  const VkDependencyInfo dependency{
      .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
      .memoryBarrierCount = 1,
      .pMemoryBarriers = &barrier,
  };
  vkCmdPipelineBarrier2(commands_, &dependency);
}

// Order

void Replay::EmitBarrier() {
  const VkMemoryBarrier2 barrier{
      .sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
      .srcStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .srcAccessMask = VK_ACCESS_2_MEMORY_WRITE_BIT,
      .dstStageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT,
      .dstAccessMask = VK_ACCESS_2_MEMORY_READ_BIT | VK_ACCESS_2_MEMORY_WRITE_BIT,
  };
  const VkDependencyInfo dependency{
      .sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
      .memoryBarrierCount = 1,
      .pMemoryBarriers = &barrier,
  };
  vkCmdPipelineBarrier2(commands_, &dependency);
  barrier_wanted_ = false;
  has_rendered_ = false;
}

void Replay::WaitForWrites() {
  if (barrier_wanted_) EmitBarrier();
}

// Rendering to the same texture once more is not in order by itself.
void Replay::WaitForRendering() {
  barrier_wanted_ |= has_rendered_;
  WaitForWrites();
  has_rendered_ = true;
}

void Replay::LeaveRendering() {
  EndRendering();
  RunClears(nullptr);
  WaitForWrites();
}

// Rendering

void Replay::Do(const command::SetTargets& set, const Descriptor* views) {
  const auto target = [](const Descriptor& view) {
    return view.kind == Descriptor::Kind::kTarget && view.is_alive() ? view.target : TargetView{};
  };
  depth_stencil_ = target(views[0]);
  targets_.fill({});
  for (UINT i = 0; i < set.count; ++i) targets_[i] = target(views[1 + i]);
  targets_changed_ = true;
}

bool Replay::Attachments::Cover(const TargetView& target) const {
  return extent.width == target.width && extent.height == target.height &&
         (target.view == depth_stencil ||
          std::find(colors.begin(), colors.end(), target.view) != colors.end());
}

// A draw renders to those of the bound targets that its pipeline knows.
bool Replay::ChooseTargets() {
  wanted_ = {};
  wanted_formats_ = {};
  VkExtent2D extent{~0u, ~0u};
  const auto attach = [&](const TargetView& target) {
    if (target.samples != pipeline_->samples()) return false;
    extent = {std::min(extent.width, target.width), std::min(extent.height, target.height)};
    return true;
  };
  for (size_t i = 0; i < kTargets; ++i) {
    if (!targets_[i].view || !pipeline_->targets().colors[i]) continue;
    if (!attach(targets_[i])) return false;
    wanted_.colors[i] = targets_[i].view;
    wanted_formats_.colors[i] = targets_[i].format;
  }
  if (depth_stencil_.view && pipeline_->targets().depth_stencil) {
    if (!attach(depth_stencil_)) return false;
    wanted_.depth_stencil = depth_stencil_.view;
    wanted_formats_.depth_stencil = depth_stencil_.format;
  }
  wanted_.extent = extent;
  return true;
}

void Replay::BeginRendering() {
  EndRendering();
  RunClears(&wanted_);
  WaitForRendering();

  std::array<VkRenderingAttachmentInfo, kTargets> colors;
  uint32_t color_count = 0;
  const auto attachment = [&](VkImageView view, VkImageAspectFlags aspects) {
    const Clear* clear = view ? FindClear(view) : nullptr;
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
  for (size_t i = 0; i < kTargets; ++i) {
    colors[i] = attachment(wanted_.colors[i], kColor);
    if (wanted_.colors[i]) color_count = i + 1;
  }
  const VkRenderingAttachmentInfo depth = attachment(wanted_.depth_stencil, kDepth);
  const VkRenderingAttachmentInfo stencil = attachment(wanted_.depth_stencil, kStencil);
  const bool has_stencil = wanted_.depth_stencil && depth_stencil_.aspects & kStencil;
  const VkRenderingInfo info{
      .sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
      .renderArea = {{0, 0}, wanted_.extent},
      .layerCount = 1,
      .colorAttachmentCount = color_count,
      .pColorAttachments = colors.data(),
      .pDepthAttachment = wanted_.depth_stencil ? &depth : nullptr,
      .pStencilAttachment = has_stencil ? &stencil : nullptr,
  };
  vkCmdBeginRendering(commands_, &info);
  clears_.clear();
  rendering_to_ = wanted_;
  is_rendering_ = true;
}

void Replay::EndRendering() {
  if (is_rendering_) vkCmdEndRendering(commands_);
  is_rendering_ = false;
}

void Replay::Do(const command::ClearTarget& clear, const D3D12_RECT* rectangles) {
  ClearTargetView(clear.view, kColor, ClearValueOf(clear.color, clear.view.target.components),
                  rectangles, clear.count);
}

void Replay::Do(const command::ClearDepthStencil& clear, const D3D12_RECT* rectangles) {
  VkImageAspectFlags aspects = 0;
  if (clear.flags & D3D12_CLEAR_FLAG_DEPTH) aspects |= kDepth;
  if (clear.flags & D3D12_CLEAR_FLAG_STENCIL) aspects |= kStencil;
  const float depth = std::clamp(clear.depth, 0.0f, 1.0f);
  ClearTargetView(clear.view, aspects, {.depthStencil = {depth, clear.stencil}}, rectangles,
                  clear.count);
}

void Replay::ClearTargetView(const Descriptor& view, VkImageAspectFlags aspects,
                             const VkClearValue& value, const D3D12_RECT* rectangles,
                             uint32_t count) {
  if (view.kind != Descriptor::Kind::kTarget || !view.is_alive()) return;
  const TargetView& target = view.target;
  aspects &= target.aspects;
  if (!target.view || !aspects) return;

  if (is_rendering_ && !barrier_wanted_ && rendering_to_.Cover(target)) {
    return ClearAttachment(target, aspects, value, rectangles, count);
  }
  // What is drawn next has to come after it, also when it goes to another view of the texture.
  EndRendering();
  if (count == 0) {
    // Left to the rendering that begins with it, as most do.
    const auto known = std::find_if(clears_.begin(), clears_.end(), [&](const Clear& each) {
      return each.target.view == target.view;
    });
    if (known == clears_.end()) {
      clears_.push_back({target, aspects, value});
      return;
    }
    if (aspects & kColor) known->value = value;
    if (aspects & kDepth) known->value.depthStencil.depth = value.depthStencil.depth;
    if (aspects & kStencil) known->value.depthStencil.stencil = value.depthStencil.stencil;
    known->aspects |= aspects;
    return;
  }

  const Attachments wanted = std::exchange(wanted_, {});
  const TargetView depth_stencil = depth_stencil_;
  (aspects & kColor ? wanted_.colors[0] : wanted_.depth_stencil) = target.view;
  if (!(aspects & kColor)) depth_stencil_ = target;
  wanted_.extent = {target.width, target.height};
  BeginRendering();
  ClearAttachment(target, aspects, value, rectangles, count);
  EndRendering();
  wanted_ = wanted;
  depth_stencil_ = depth_stencil;
}

void Replay::ClearAttachment(const TargetView& target, VkImageAspectFlags aspects,
                             const VkClearValue& value, const D3D12_RECT* rectangles,
                             uint32_t count) {
  const auto color =
      std::find(rendering_to_.colors.begin(), rendering_to_.colors.end(), target.view);
  const VkClearAttachment clear{
      aspects, aspects & kColor ? static_cast<uint32_t>(color - rendering_to_.colors.begin()) : 0,
      value};
  const VkExtent2D extent = rendering_to_.extent;
  const D3D12_RECT whole{0, 0, static_cast<LONG>(extent.width), static_cast<LONG>(extent.height)};
  for (uint32_t i = 0; i < std::max(count, 1u); ++i) {
    const VkClearRect area{RectangleOf(count ? rectangles[i] : whole, extent.width, extent.height),
                           0, 1};
    if (!area.rect.extent.width || !area.rect.extent.height) continue;
    vkCmdClearAttachments(commands_, 1, &clear, 1, &area);
  }
}

const Replay::Clear* Replay::FindClear(VkImageView view) const {
  const auto found = std::find_if(clears_.begin(), clears_.end(),
                                  [&](const Clear& clear) { return clear.target.view == view; });
  return found == clears_.end() ? nullptr : &*found;
}

void Replay::RunClears(const Attachments* beginning) {
  std::erase_if(clears_, [&](const Clear& clear) {
    const TargetView& target = clear.target;
    if (beginning && beginning->Cover(target)) return false;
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
    WaitForRendering();
    vkCmdBeginRendering(commands_, &info);
    vkCmdEndRendering(commands_);
    return true;
  });
}

// Draws and dispatches

bool Replay::PrepareDraw() {
  if (!pipeline_ || pipeline_->is_compute() || !graphics_.signature) return false;
  if (viewport_.Width <= 0 || viewport_.Height <= 0) return false;
  if (TopologyOf(topology_).type != pipeline_->topology_type()) return false;
  if (targets_changed_) {
    if (!ChooseTargets()) {
      Explain("a draw is dropped: its pipeline and its targets differ in their samples");
      return false;
    }
    const VkPipeline variant = pipeline_->For(wanted_formats_);
    if (!variant) {
      failed_ = true;
      return false;
    }
    if (variant != bound_graphics_) {
      vkCmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_GRAPHICS, variant);
      bound_graphics_ = variant;
    }
    targets_changed_ = false;
  }
  const bool has_targets = wanted_.extent.width != ~0u;
  if (!has_targets) {
    // Draws may be there for what their shaders write to buffers.
    const VkPhysicalDeviceLimits& limits = device_.vulkan().limits();
    const VkRect2D area =
        RectangleOf(scissor_, limits.maxFramebufferWidth, limits.maxFramebufferHeight);
    wanted_.extent = {std::max(area.offset.x + area.extent.width, 1u),
                      std::max(area.offset.y + area.extent.height, 1u)};
    targets_changed_ = true;
  }
  if (!is_rendering_ || barrier_wanted_ || wanted_ != rendering_to_) BeginRendering();
  if (draw_state_changed_) SetDrawState();
  if (vertex_buffers_changed_) BindVertexBuffers();
  return BindRoot(graphics_, *pipeline_, VK_PIPELINE_BIND_POINT_GRAPHICS);
}

void Replay::SetDrawState() {
  draw_state_changed_ = false;
  // Upwards is upwards: the host's clip space stands on its head.
  const VkViewport viewport{viewport_.TopLeftX,
                            viewport_.TopLeftY + viewport_.Height,
                            viewport_.Width,
                            -viewport_.Height,
                            std::clamp(viewport_.MinDepth, 0.0f, 1.0f),
                            std::clamp(viewport_.MaxDepth, 0.0f, 1.0f)};
  if (!set_viewport_ || std::memcmp(&*set_viewport_, &viewport, sizeof viewport)) {
    vkCmdSetViewport(commands_, 0, 1, &viewport);
    set_viewport_ = viewport;
  }
  constexpr uint32_t kFar = 32768;
  const VkRect2D scissor = RectangleOf(scissor_, kFar, kFar);
  if (!set_scissor_ || std::memcmp(&*set_scissor_, &scissor, sizeof scissor)) {
    vkCmdSetScissor(commands_, 0, 1, &scissor);
    set_scissor_ = scissor;
  }
  if (set_blend_factor_ != blend_factor_) {
    vkCmdSetBlendConstants(commands_, blend_factor_.data());
    set_blend_factor_ = blend_factor_;
  }
  if (set_stencil_reference_ != stencil_reference_) {
    vkCmdSetStencilReference(commands_, VK_STENCIL_FACE_FRONT_AND_BACK, stencil_reference_);
    set_stencil_reference_ = stencil_reference_;
  }
  const VkPrimitiveTopology topology = TopologyOf(topology_).vulkan;
  if (set_topology_ != topology) {
    vkCmdSetPrimitiveTopology(commands_, topology);
    set_topology_ = topology;
  }
  const bool restarts = pipeline_->cuts_strips() && IsStrip(topology);
  if (set_restart_ != restarts) {
    vkCmdSetPrimitiveRestartEnable(commands_, restarts);
    set_restart_ = restarts;
  }
}

const Buffer* Replay::FindBuffer(D3D12_GPU_VIRTUAL_ADDRESS address) {
  if (!address) return nullptr;
  const BufferAddresses& addresses = device_.memory().addresses;
  const uint64_t version = addresses.version();
  if (version != addresses_version_) {
    addresses_version_ = version;
    recent_buffers_.fill(nullptr);
  }
  for (const Buffer* buffer : recent_buffers_) {
    if (buffer && address - buffer->address() < buffer->size()) return buffer;
  }
  const Buffer* buffer = addresses.Find(address);
  recent_buffers_[next_recent_++ % recent_buffers_.size()] = buffer;
  return buffer;
}

void Replay::BindVertexBuffers() {
  vertex_buffers_changed_ = false;
  for (const VkVertexInputBindingDescription& binding : pipeline_->vertex_buffers()) {
    const D3D12_VERTEX_BUFFER_VIEW& view = vertex_buffers_[binding.binding];
    const Buffer* buffer = FindBuffer(view.BufferLocation);
    const VkBuffer handle = buffer ? buffer->handle() : VK_NULL_HANDLE;
    const VkDeviceSize offset = buffer ? view.BufferLocation - buffer->address() : 0;
    const VkDeviceSize size =
        buffer ? std::min<VkDeviceSize>(view.SizeInBytes, buffer->size() - offset) : 0;
    const VkDeviceSize stride = view.StrideInBytes;
    vkCmdBindVertexBuffers2(commands_, binding.binding, 1, &handle, &offset, &size, &stride);
  }
}

// Indices behind the buffer's end would all name the first vertex, so they draw nothing.
bool Replay::BindIndexBuffer(uint32_t start, uint32_t& count) {
  const Buffer* buffer = FindBuffer(index_buffer_.BufferLocation);
  if (!buffer) return false;
  const bool is_short = index_buffer_.Format == DXGI_FORMAT_R16_UINT;
  const uint32_t index_size = is_short ? 2 : 4;
  const IndexBinding binding{buffer->handle(), index_buffer_.BufferLocation - buffer->address(),
                             is_short ? VK_INDEX_TYPE_UINT16 : VK_INDEX_TYPE_UINT32};
  if (binding.offset % index_size) return false;
  const uint64_t available =
      std::min<uint64_t>(index_buffer_.SizeInBytes, buffer->size() - binding.offset) / index_size;
  if (start >= available) return false;
  count = static_cast<uint32_t>(std::min<uint64_t>(count, available - start));
  if (set_index_buffer_ != binding) {
    vkCmdBindIndexBuffer(commands_, binding.buffer, binding.offset, binding.type);
    set_index_buffer_ = binding;
  }
  return true;
}

void Replay::Do(const command::Draw& draw) {
  if (!draw.vertex_count || !draw.instance_count || !PrepareDraw()) return;
  vkCmdDraw(commands_, draw.vertex_count, draw.instance_count, draw.start_vertex,
            draw.start_instance);
}

void Replay::Do(const command::DrawIndexed& draw) {
  uint32_t count = draw.index_count;
  if (!count || !draw.instance_count || !PrepareDraw()) return;
  if (!BindIndexBuffer(draw.start_index, count)) return;
  vkCmdDrawIndexed(commands_, count, draw.instance_count, draw.start_index, draw.base_vertex,
                   draw.start_instance);
}

void Replay::Do(const command::Dispatch& dispatch) {
  if (!pipeline_ || !pipeline_->is_compute() || !compute_.signature || !dispatch.x || !dispatch.y ||
      !dispatch.z) {
    return;
  }
  LeaveRendering();
  const VkPipeline pipeline = pipeline_->For({});
  if (pipeline != bound_compute_) {
    vkCmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_COMPUTE, pipeline);
    bound_compute_ = pipeline;
  }
  if (!BindRoot(compute_, *pipeline_, VK_PIPELINE_BIND_POINT_COMPUTE)) return;
  vkCmdDispatch(commands_, dispatch.x, dispatch.y, dispatch.z);
}

// Root arguments

void Replay::Do(const command::SetHeaps& set) {
  if (view_heap_ == set.views && sampler_heap_ == set.samplers) return;
  view_heap_ = set.views;
  sampler_heap_ = set.samplers;
  graphics_.has_changed = true;
  compute_.has_changed = true;
}

void Replay::Do(const command::SetRootSignature& set) {
  Root& root = set.is_compute ? compute_ : graphics_;
  if (root.signature == set.root_signature) return;
  // All arguments are lost with the signature that they were for.
  root.signature = set.root_signature;
  root.arguments.fill(0);
  root.constants.fill(0);
  root.copies.fill({});
  root.has_changed = true;
}

void Replay::Do(const command::SetRootArgument& set) {
  Root& root = set.is_compute ? compute_ : graphics_;
  if (root.arguments[set.parameter] == set.value) return;
  root.arguments[set.parameter] = set.value;
  root.has_changed = true;
}

void Replay::Do(const command::SetRootConstants& set, const uint32_t* values) {
  Root& root = set.is_compute ? compute_ : graphics_;
  if (!root.signature) return;
  const RootSignature::Constants constants = root.signature->ConstantsOf(set.parameter);
  if (set.first + set.count > constants.count) return;
  uint32_t* place = &root.constants[constants.first + set.first];
  if (std::equal(values, values + set.count, place)) return;
  std::copy_n(values, set.count, place);
  root.copies[set.parameter] = {};
  root.has_changed = true;
}

const Descriptor* Replay::FindDescriptor(const Root& root, const BoundRegister& bound) const {
  const DescriptorHeap* heap = bound.type == BindingType::kSampler ? sampler_heap_ : view_heap_;
  const UINT64 table = root.arguments[bound.source.parameter];
  const Descriptor* descriptor = heap && table ? heap->Find(table, bound.source.offset) : nullptr;
  return descriptor && descriptor->is_alive() ? descriptor : nullptr;
}

// What is missing or of another kind than the shader declares is bound as nothing, which reads 0.
DescriptorData Replay::Gather(Root& root, const BoundRegister& bound) {
  DescriptorData data;
  std::memset(&data, 0, sizeof data);
  const Source& source = bound.source;
  const Descriptor* descriptor =
      source.kind == Source::Kind::kTable ? FindDescriptor(root, bound) : nullptr;
  const auto is = [&](Descriptor::Kind kind, bool is_storage) {
    return descriptor && descriptor->kind == kind && descriptor->dimension == bound.dimension &&
           descriptor->is_float == bound.is_float && descriptor->is_storage == is_storage;
  };
  const VkDeviceSize alignment = device_.vulkan().limits().minUniformBufferOffsetAlignment;
  switch (bound.type) {
    case BindingType::kUniformBuffer:
      data.buffer = {VK_NULL_HANDLE, 0, VK_WHOLE_SIZE};
      if (source.kind == Source::Kind::kConstants) {
        Submission::Constants& copy = root.copies[source.parameter];
        if (!copy.buffer) {
          copy = submission_.AllocateConstants();
          if (!copy.buffer) break;
          std::memset(copy.data, 0, kMaximumRootSize * sizeof(uint32_t));
          std::copy_n(&root.constants[source.offset], source.count,
                      static_cast<uint32_t*>(copy.data));
        }
        data.buffer = {copy.buffer, copy.offset,
                       std::min<VkDeviceSize>(kMaximumRootSize * sizeof(uint32_t), bound.size)};
      } else if (source.kind == Source::Kind::kAddress) {
        const UINT64 address = root.arguments[source.parameter];
        const Buffer* buffer = FindBuffer(address);
        if (!buffer) break;
        const VkDeviceSize offset = address - buffer->address();
        if (offset % alignment) break;
        data.buffer = {buffer->handle(), offset,
                       std::min<VkDeviceSize>(buffer->size() - offset, bound.size)};
      } else if (descriptor && descriptor->kind == Descriptor::Kind::kConstants) {
        const Descriptor::Constants& constants = descriptor->constants;
        if (constants.offset % alignment || !constants.size) break;
        data.buffer = {constants.buffer, constants.offset,
                       std::min<VkDeviceSize>(constants.size, bound.size)};
      }
      break;
    case BindingType::kSampledImage:
    case BindingType::kStorageImage:
      data.image.imageLayout = VK_IMAGE_LAYOUT_GENERAL;
      if (is(Descriptor::Kind::kImage, bound.type == BindingType::kStorageImage)) {
        data.image.imageView = descriptor->image;
      }
      break;
    case BindingType::kUniformTexelBuffer:
    case BindingType::kStorageTexelBuffer:
      if (is(Descriptor::Kind::kBuffer, bound.type == BindingType::kStorageTexelBuffer)) {
        data.texels = descriptor->buffer.texels;
      }
      break;
    case BindingType::kSampler:
      data.image.sampler = source.kind == Source::Kind::kStaticSampler ? source.sampler
                           : descriptor && descriptor->kind == Descriptor::Kind::kSampler
                               ? descriptor->sampler
                               : device_.default_sampler();
      break;
    case BindingType::kRawBuffer:
      break;
  }
  return data;
}

shader::BufferRange Replay::GatherRawBuffer(const Root& root, const BoundRegister& bound) {
  const shader::BufferRange empty{device_.empty_buffer().address(), 0, 0};
  if (bound.source.kind == Source::Kind::kAddress) {
    const UINT64 address = root.arguments[bound.source.parameter];
    const Buffer* buffer = FindBuffer(address);
    if (!buffer) return empty;
    const uint64_t size = buffer->address() + buffer->size() - address;
    return {address, static_cast<uint32_t>(std::min<uint64_t>(size, 0xFFFFFFFC)), 0};
  }
  const Descriptor* descriptor = FindDescriptor(root, bound);
  const bool is_storage = bound.registers == shader::RegisterClass::kUnorderedAccess;
  if (!descriptor || descriptor->kind != Descriptor::Kind::kBuffer ||
      descriptor->is_storage != is_storage) {
    return empty;
  }
  return {descriptor->buffer.address, descriptor->buffer.size, 0};
}

bool Replay::BindRoot(Root& root, const Pipeline& pipeline, VkPipelineBindPoint point) {
  const bool is_new_layout = root.pipeline != &pipeline;
  if (!root.has_changed && !is_new_layout) return true;

  gathered_.clear();
  for (const BoundRegister& bound : pipeline.descriptors()) {
    gathered_.push_back(Gather(root, bound));
  }
  if (!gathered_.empty() && (is_new_layout || !HaveSameBytes(gathered_, root.descriptors))) {
    const VkDescriptorSet set = submission_.AllocateSet(pipeline.set_layout());
    if (!set) {
      failed_ = true;
      return false;
    }
    vkUpdateDescriptorSetWithTemplate(device_.vulkan(), set, pipeline.set_template(),
                                      gathered_.data());
    vkCmdBindDescriptorSets(commands_, point, pipeline.layout(), 0, 1, &set, 0, nullptr);
    root.descriptors.swap(gathered_);
  }

  gathered_ranges_.clear();
  for (const BoundRegister& bound : pipeline.raw_buffers()) {
    gathered_ranges_.push_back(GatherRawBuffer(root, bound));
  }
  if (!gathered_ranges_.empty() &&
      (is_new_layout || !HaveSameBytes(gathered_ranges_, root.raw_buffers))) {
    vkCmdPushConstants(commands_, pipeline.layout(), pipeline.push_stages(), 0,
                       static_cast<uint32_t>(gathered_ranges_.size() * sizeof(shader::BufferRange)),
                       gathered_ranges_.data());
    root.raw_buffers.swap(gathered_ranges_);
    // Draws and dispatches share them.
    Root& other = &root == &graphics_ ? compute_ : graphics_;
    other.raw_buffers.clear();
    other.has_changed = true;
  }
  root.pipeline = &pipeline;
  root.has_changed = false;
  return true;
}

// Copies

void Replay::Do(const command::CopyBuffer& copy) {
  LeaveRendering();
  const VkBufferCopy region{copy.source_offset, copy.destination_offset, copy.size};
  vkCmdCopyBuffer(commands_, copy.source->buffer()->handle(), copy.destination->buffer()->handle(),
                  1, &region);
}

void Replay::Do(const command::CopyTexture& copy) {
  LeaveRendering();
  const auto* from = static_cast<const Resource*>(copy.source.pResource);
  const auto* to = static_cast<const Resource*>(copy.destination.pResource);
  const VkExtent3D extent{copy.box.right - copy.box.left, copy.box.bottom - copy.box.top,
                          copy.box.back - copy.box.front};
  const VkOffset3D from_offset{static_cast<int32_t>(copy.box.left),
                               static_cast<int32_t>(copy.box.top),
                               static_cast<int32_t>(copy.box.front)};
  const auto layers = [](const Resource& texture, const D3D12_TEXTURE_COPY_LOCATION& location) {
    const Subresource place = SubresourceAt(texture.shape(), location.SubresourceIndex);
    return VkImageSubresourceLayers{texture.AspectOf(place.plane), place.level, place.layer, 1};
  };
  if (from->image() && to->image()) {
    const VkImageCopy region{layers(*from, copy.source), from_offset, layers(*to, copy.destination),
                             copy.destination_offset, extent};
    vkCmdCopyImage(commands_, from->image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                   to->image()->handle(), VK_IMAGE_LAYOUT_GENERAL, 1, &region);
    return;
  }

  // One side is a buffer, whose rows and slices are as far apart as its footprint says.
  const bool is_upload = to->image() != nullptr;
  const Resource& texture = is_upload ? *to : *from;
  const Resource& buffer = is_upload ? *from : *to;
  const D3D12_PLACED_SUBRESOURCE_FOOTPRINT& placed =
      (is_upload ? copy.source : copy.destination).PlacedFootprint;
  const VkOffset3D in_buffer = is_upload ? from_offset : copy.destination_offset;
  const Format& format = *FindFormat(placed.Footprint.Format);
  const uint64_t rows = format.BlocksFor(placed.Footprint.Height);
  const uint64_t row = in_buffer.z * rows + in_buffer.y / format.block_size;
  const VkBufferImageCopy region{
      .bufferOffset =
          placed.Offset + row * placed.Footprint.RowPitch +
          uint64_t{static_cast<uint32_t>(in_buffer.x)} / format.block_size * format.block_bytes,
      .bufferRowLength = placed.Footprint.RowPitch / format.block_bytes * format.block_size,
      .bufferImageHeight = static_cast<uint32_t>(rows * format.block_size),
      .imageSubresource = layers(texture, is_upload ? copy.destination : copy.source),
      .imageOffset = is_upload ? copy.destination_offset : from_offset,
      .imageExtent = extent,
  };
  if (is_upload) {
    vkCmdCopyBufferToImage(commands_, buffer.buffer()->handle(), texture.image()->handle(),
                           VK_IMAGE_LAYOUT_GENERAL, 1, &region);
  } else {
    vkCmdCopyImageToBuffer(commands_, texture.image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                           buffer.buffer()->handle(), 1, &region);
  }
}

void Replay::Do(const command::CopyResource& copy) {
  LeaveRendering();
  if (copy.source->buffer()) {
    const VkBufferCopy region{0, 0, copy.source->buffer()->size()};
    vkCmdCopyBuffer(commands_, copy.source->buffer()->handle(),
                    copy.destination->buffer()->handle(), 1, &region);
    return;
  }
  const ResourceShape& shape = copy.source->shape();
  std::vector<VkImageCopy> regions;
  for (uint32_t level = 0; level < shape.desc.MipLevels; ++level) {
    const VkImageSubresourceLayers layers{copy.source->aspects(), level, 0, shape.layers()};
    regions.push_back({layers, {}, layers, {}, shape.Extent(level)});
  }
  vkCmdCopyImage(commands_, copy.source->image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                 copy.destination->image()->handle(), VK_IMAGE_LAYOUT_GENERAL,
                 static_cast<uint32_t>(regions.size()), regions.data());
}

// Queries

void Replay::Do(const command::BeginQuery& query) {
  EndOpenQuery();
  // Its last result may still be on its way.
  barrier_wanted_ = true;
  LeaveRendering();
  vkCmdResetQueryPool(commands_, query.heap->pool(), query.index, 1);
  vkCmdBeginQuery(commands_, query.heap->pool(), query.index, VK_QUERY_CONTROL_PRECISE_BIT);
  query.heap->has_result()[query.index] = false;
  open_query_ = &query;
}

void Replay::Do(const command::EndQuery& query) {
  if (open_query_ && open_query_->heap == query.heap && open_query_->index == query.index) {
    EndOpenQuery();
  }
}

void Replay::EndOpenQuery() {
  if (!open_query_) return;
  LeaveRendering();
  vkCmdEndQuery(commands_, open_query_->heap->pool(), open_query_->index);
  open_query_->heap->has_result()[open_query_->index] = true;
  open_query_ = nullptr;
}

void Replay::Do(const command::ResolveQueries& resolve) {
  LeaveRendering();
  const VkBuffer destination = resolve.destination->buffer()->handle();
  const std::vector<bool>& has_result = resolve.heap->has_result();
  for (uint32_t i = 0; i < resolve.count;) {
    const bool is_known = has_result[resolve.first + i];
    uint32_t end = i + 1;
    while (end < resolve.count && has_result[resolve.first + end] == is_known) ++end;
    const VkDeviceSize offset = resolve.offset + i * sizeof(uint64_t);
    if (is_known) {
      vkCmdCopyQueryPoolResults(commands_, resolve.heap->pool(), resolve.first + i, end - i,
                                destination, offset, sizeof(uint64_t),
                                VK_QUERY_RESULT_64_BIT | VK_QUERY_RESULT_WAIT_BIT);
    } else {
      vkCmdFillBuffer(commands_, destination, offset, (end - i) * sizeof(uint64_t), 0);
    }
    i = end;
  }
}

}  // namespace platform::graphics
