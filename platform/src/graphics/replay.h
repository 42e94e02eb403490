// Plays a recorded command list into the driver. No state is set again that has not changed: on a
// software driver that costs more than a small draw.
#pragma once

#include <array>
#include <optional>

#include "commands.h"
#include "pipeline.h"
#include "rendering.h"
#include "root_arguments.h"
#include "submission.h"

namespace platform::graphics {

class Replay {
 public:
  Replay(Device& device, Submission& submission);

  // To be called once. False when the driver had no memory for a command.
  bool Run(const CommandStream& list);

 private:
  void Do(const command::Draw& draw);
  void Do(const command::DrawIndexed& draw);
  void Do(const command::Dispatch& dispatch);
  void Do(const command::CopyTexture& copy);
  void Do(const command::SetTargets& set, const Descriptor* views);
  void Do(const command::ClearDepthStencil& clear, const D3D12_RECT* rectangles);
  void Do(const command::ClearTarget& clear, const D3D12_RECT* rectangles);
  void Do(const command::BeginQuery& query, CommandStream::Reader next);
  void Do(const command::EndQuery& query);
  void Do(const command::ResolveQueries& resolve);
  template <class Record>
  void Count(Record&& record);
  void StartQuery();
  void FinishQuery();
  void EndOpenQuery();

  // False when there is nothing to draw with or to.
  bool PrepareDraw();
  bool HasViewport() const;
  bool BindPipeline();
  bool ChooseTargets(TargetFormats& formats);
  VkExtent2D GrowDrawnExtent();
  bool BindRootArguments();
  void SetDrawState();
  void BindVertexBuffers();
  bool BindIndexBuffer(uint32_t start, uint32_t& count);

  Device& device_;
  Submission& submission_;
  VkCommandBuffer commands_;
  Rendering& rendering_;
  RecentBuffers buffers_;
  RootArguments root_arguments_;

  bool failed_ = false;
  const command::BeginQuery* open_query_ = nullptr;
  bool counts_one_draw_ = false;

  // What the list has set.
  Pipeline* pipeline_ = nullptr;
  D3D12_PRIMITIVE_TOPOLOGY topology_ = D3D_PRIMITIVE_TOPOLOGY_UNDEFINED;
  D3D12_INDEX_BUFFER_VIEW index_buffer_{};
  std::array<D3D12_VERTEX_BUFFER_VIEW, 32> vertex_buffers_{};
  D3D12_VIEWPORT viewport_{};
  D3D12_RECT scissor_{};
  std::array<float, 4> blend_factor_{1, 1, 1, 1};
  uint32_t stencil_reference_ = 0;
  std::array<TargetView, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> targets_{};
  TargetView depth_stencil_{};

  bool targets_changed_ = true;
  bool vertex_buffers_changed_ = true;
  bool draw_state_changed_ = true;

  // What its draws render to.
  Attachments attachments_;
  bool has_attachments_ = false;
  VkExtent2D drawn_extent_{1, 1};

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
};

}  // namespace platform::graphics
