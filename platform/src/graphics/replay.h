// Plays recorded command lists into the driver.
//
// Images stay in the general layout, so documented barriers become plain memory barriers, and those
// that follow each other become one. Rendering begins with the first draw that needs it, and goes
// on until something comes in between: on a software driver each beginning and each barrier costs
// more than a small draw. For the same reason no state is set again that has not changed.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "commands.h"
#include "pipeline.h"
#include "submission.h"

namespace platform::graphics {

class Replay {
 public:
  Replay(Device& device, Submission& submission);

  void Run(const CommandStream& list);
  // Leaves what was written visible to the processor.
  void Finish();

  // False when the driver had no memory for a command.
  bool succeeded() const { return !failed_; }

 private:
  static constexpr size_t kTargets = D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT;

  // The root signature and arguments of draws, or of dispatches.
  struct Root {
    const RootSignature* signature = nullptr;
    std::array<UINT64, kMaximumRootSize> arguments{};
    std::array<uint32_t, kMaximumRootSize> constants{};
    // The constants' present copies, by parameter.
    std::array<Submission::Constants, kMaximumRootSize> copies{};
    bool has_changed = true;

    // What the driver has been given.
    const Pipeline* pipeline = nullptr;
    std::vector<DescriptorData> descriptors;
    std::vector<shader::BufferRange> raw_buffers;
  };

  // The targets of the next draw, or those that are rendered to.
  struct Attachments {
    std::array<VkImageView, kTargets> colors{};
    VkImageView depth_stencil = VK_NULL_HANDLE;
    VkExtent2D extent{};

    // Whether rendering to these reaches all of the target.
    bool Cover(const TargetView& target) const;
    friend bool operator==(const Attachments& a, const Attachments& b) {
      return a.colors == b.colors && a.depth_stencil == b.depth_stencil &&
             a.extent.width == b.extent.width && a.extent.height == b.extent.height;
    }
  };

  // A target that is to be cleared before anything else happens to it.
  struct Clear {
    TargetView target;
    VkImageAspectFlags aspects;
    VkClearValue value;
  };

  void InitializeNewMemory();
  void ClearCompressed(const Image& image);
  void ResetState();

  void Do(const command::Draw& draw);
  void Do(const command::DrawIndexed& draw);
  void Do(const command::Dispatch& dispatch);
  void Do(const command::CopyBuffer& copy);
  void Do(const command::CopyTexture& copy);
  void Do(const command::CopyResource& copy);
  void Do(const command::SetTargets& set, const Descriptor* views);
  void Do(const command::SetHeaps& set);
  void Do(const command::SetRootSignature& set);
  void Do(const command::SetRootArgument& set);
  void Do(const command::SetRootConstants& set, const uint32_t* values);
  void Do(const command::ClearDepthStencil& clear, const D3D12_RECT* rectangles);
  void Do(const command::ClearTarget& clear, const D3D12_RECT* rectangles);
  void Do(const command::BeginQuery& query);
  void Do(const command::EndQuery& query);
  void Do(const command::ResolveQueries& resolve);
  void EndOpenQuery();

  // False when there is nothing to draw with or to.
  bool PrepareDraw();
  bool ChooseTargets();
  void SetDrawState();
  void BindVertexBuffers();
  bool BindIndexBuffer(uint32_t start, uint32_t& count);
  bool BindRoot(Root& root, const Pipeline& pipeline, VkPipelineBindPoint point);
  DescriptorData Gather(Root& root, const BoundRegister& bound);
  shader::BufferRange GatherRawBuffer(const Root& root, const BoundRegister& bound);
  const Descriptor* FindDescriptor(const Root& root, const BoundRegister& bound) const;
  const Buffer* FindBuffer(D3D12_GPU_VIRTUAL_ADDRESS address);

  void BeginRendering();
  void EndRendering();
  void ClearTargetView(const Descriptor& view, VkImageAspectFlags aspects,
                       const VkClearValue& value, const D3D12_RECT* rectangles, uint32_t count);
  void ClearAttachment(const TargetView& target, VkImageAspectFlags aspects,
                       const VkClearValue& value, const D3D12_RECT* rectangles, uint32_t count);
  // Rendering that is about to begin clears its targets itself.
  void RunClears(const Attachments* beginning);
  const Clear* FindClear(VkImageView view) const;
  // To be called before every command that is no draw.
  void LeaveRendering();
  void WaitForWrites();
  void WaitForRendering();
  void EmitBarrier();

  Device& device_;
  Submission& submission_;
  VkCommandBuffer commands_;
  bool failed_ = false;

  Pipeline* pipeline_ = nullptr;
  Root graphics_;
  Root compute_;
  const DescriptorHeap* view_heap_ = nullptr;
  const DescriptorHeap* sampler_heap_ = nullptr;

  const command::BeginQuery* open_query_ = nullptr;  // in the list that is being run

  D3D12_PRIMITIVE_TOPOLOGY topology_ = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  D3D12_INDEX_BUFFER_VIEW index_buffer_{};
  std::array<D3D12_VERTEX_BUFFER_VIEW, 32> vertex_buffers_{};
  D3D12_VIEWPORT viewport_{};
  D3D12_RECT scissor_{};
  std::array<float, 4> blend_factor_{1, 1, 1, 1};
  uint32_t stencil_reference_ = 0;
  std::array<TargetView, kTargets> targets_{};
  TargetView depth_stencil_{};

  bool targets_changed_ = true;
  bool vertex_buffers_changed_ = true;
  bool draw_state_changed_ = true;

  // What the driver has been given.
  VkPipeline bound_graphics_ = VK_NULL_HANDLE;
  VkPipeline bound_compute_ = VK_NULL_HANDLE;
  std::optional<VkViewport> set_viewport_;
  std::optional<VkRect2D> set_scissor_;
  std::optional<std::array<float, 4>> set_blend_factor_;
  std::optional<uint32_t> set_stencil_reference_;
  std::optional<VkPrimitiveTopology> set_topology_;
  std::optional<bool> set_restart_;
  struct IndexBinding {
    VkBuffer buffer;
    VkDeviceSize offset;
    VkIndexType type;
    friend bool operator==(const IndexBinding&, const IndexBinding&) = default;
  };
  std::optional<IndexBinding> set_index_buffer_;

  Attachments wanted_;
  TargetFormats wanted_formats_;
  Attachments rendering_to_;
  bool is_rendering_ = false;
  std::vector<Clear> clears_;

  bool barrier_wanted_ = false;
  bool has_rendered_ = false;  // since the last barrier

  std::vector<DescriptorData> gathered_;
  std::vector<shader::BufferRange> gathered_ranges_;

  uint64_t addresses_version_ = 0;
  std::array<const Buffer*, 8> recent_buffers_{};
  size_t next_recent_ = 0;
};

}  // namespace platform::graphics
