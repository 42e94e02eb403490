/*
 * Turns a recorded command list into driver commands. Run walks through the stream in order;
 * commands that set state mostly store it and raise a flag, and the next draw brings the driver up
 * to date in PrepareDraw. Rendering decides where renderings, clears and barriers go, so commands
 * tell it what they are about to do before they record anything. A draw that can't be carried out
 * is dropped and the replay goes on, while a failure of the driver is remembered in a flag that
 * Run reports at the end.
 */
#include "replay.h"

#include <algorithm>
#include <cstring>

#include "copies.h"
#include "device.h"
#include "diagnostics.h"
#include "query_heap.h"
#include "resource.h"

namespace platform::graphics {
namespace {

// The type has to match the pipeline's, and the Vulkan topology is set as dynamic state.
struct Topology {
  VkPrimitiveTopology vulkan;
  D3D12_PRIMITIVE_TOPOLOGY_TYPE type;
};

constexpr Topology TopologyOf(D3D12_PRIMITIVE_TOPOLOGY topology) {
  switch (topology) {
    case D3D_PRIMITIVE_TOPOLOGY_UNDEFINED:
      // Vulkan knows no undefined topology, so points stand in. The type stays undefined and does
      // not match a pipeline made for points, lines, triangles or patches.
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

// Integer targets are cleared to integers within their range; fractions are cut off.
VkClearValue ClearValueOf(const float* color, shader::ComponentType components) {
  VkClearValue value{};
  for (int i = 0; i < 4; ++i) {
    // Only a NaN differs from itself. It becomes zero, because a clamp lets it through and its
    // conversion to an integer is undefined.
    const double component = color[i] == color[i] ? color[i] : 0.0;
    switch (components) {
      case shader::ComponentType::kUint:
        // Clamped as double, which holds 4294967295 exactly; a float would round it up to a value
        // out of range. So 2.7 becomes 2 and -1 becomes 0.
        value.color.uint32[i] =
            static_cast<uint32_t>(std::clamp(component, 0.0, double{0xFFFFFFFF}));
        break;
      case shader::ComponentType::kSint:
        value.color.int32[i] =
            static_cast<int32_t>(std::clamp(component, -2147483648.0, 2147483647.0));
        break;
      default:
        // Float targets get the color as it came, without clamping.
        value.color.float32[i] = color[i];
        break;
    }
  }
  return value;
}

}  // namespace

Replay::Replay(Device& device, Submission& submission)
    : device_(device),
      submission_(submission),
      commands_(submission.commands()),
      rendering_(submission.rendering()),
      buffers_(device.memory().addresses),
      root_arguments_(device, submission, buffers_) {}

// Goes on after a failure and returns false at the end if there was one.
bool Replay::Run(const CommandStream& list) {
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
        Copy(commands_, rendering_, at.Get<command::CopyBuffer>());
        break;
      case Op::kCopyTexture:
        Do(at.Get<command::CopyTexture>());
        break;
      case Op::kCopyResource:
        Copy(commands_, rendering_, at.Get<command::CopyResource>());
        break;
      case Op::kSetTopology:
        topology_ = at.Get<command::SetTopology>().topology;
        draw_state_changed_ = true;
        break;
      case Op::kSetIndexBuffer:
        // Needs no flag: BindIndexBuffer compares the binding at each indexed draw.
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
        // Setting the same pipeline again costs nothing. Another one may draw to other targets,
        // read other vertex buffers and treat strips differently, so all three are looked at anew.
        if (pipeline != pipeline_) {
          pipeline_ = pipeline;
          targets_changed_ = true;
          vertex_buffers_changed_ = true;
          draw_state_changed_ = true;
        }
        break;
      }
      case Op::kBarrier:
        rendering_.Barrier();
        break;
      case Op::kSetHeaps:
        root_arguments_.Do(at.Get<command::SetHeaps>());
        break;
      case Op::kSetRootSignature:
        root_arguments_.Do(at.Get<command::SetRootSignature>());
        break;
      case Op::kSetRootArgument:
        root_arguments_.Do(at.Get<command::SetRootArgument>());
        break;
      case Op::kSetRootConstants:
        root_arguments_.Do(at.Get<command::SetRootConstants>(),
                           at.Items<command::SetRootConstants, uint32_t>());
        break;
      case Op::kClearDepthStencil:
        Do(at.Get<command::ClearDepthStencil>(),
           at.Items<command::ClearDepthStencil, D3D12_RECT>());
        break;
      case Op::kClearTarget:
        Do(at.Get<command::ClearTarget>(), at.Items<command::ClearTarget, D3D12_RECT>());
        break;
      case Op::kBeginQuery:
        // The reader is passed by value, so looking ahead does not move this loop's place.
        Do(at.Get<command::BeginQuery>(), at);
        break;
      case Op::kEndQuery:
        Do(at.Get<command::EndQuery>());
        break;
      case Op::kResolveQueries:
        Do(at.Get<command::ResolveQueries>());
        break;
    }
  }
  // The open query points into the list, so it must not outlast this call.
  EndOpenQuery();
  return !failed_;
}

void Replay::Do(const command::CopyTexture& copy) {
  if (!TexelPairs::AreExpandedBy(copy)) return Copy(commands_, rendering_, copy);
  failed_ |= !device_.texel_pairs().Copy(submission_, rendering_, copy);
  // That copy records commands of its own, so the compute pipeline and the pushed values are taken
  // as unknown and set again when next needed.
  bound_compute_ = VK_NULL_HANDLE;
  root_arguments_.ForgetPushed();
}

// Targets

void Replay::Do(const command::SetTargets& set, const Descriptor* views) {
  // A view that is no target, or whose texture is gone, becomes an empty target, which
  // ChooseTargets passes over.
  const auto target = [](const Descriptor& view) {
    return view.kind == Descriptor::Kind::kTarget && view.is_alive() ? view.target : TargetView{};
  };
  // The depth-stencil view comes first in the items, and color target i follows at 1 + i.
  depth_stencil_ = target(views[0]);
  // Slots beyond the new count are emptied, so targets of an earlier call don't stay bound.
  targets_.fill({});
  for (UINT i = 0; i < set.count; ++i) targets_[i] = target(views[1 + i]);
  targets_changed_ = true;
}

void Replay::Do(const command::ClearTarget& clear, const D3D12_RECT* rectangles) {
  rendering_.Clear(clear.view, VK_IMAGE_ASPECT_COLOR_BIT,
                   ClearValueOf(clear.color, clear.view.target.components),
                   {rectangles, clear.count});
}

void Replay::Do(const command::ClearDepthStencil& clear, const D3D12_RECT* rectangles) {
  VkImageAspectFlags aspects = 0;
  if (clear.flags & D3D12_CLEAR_FLAG_DEPTH) aspects |= VK_IMAGE_ASPECT_DEPTH_BIT;
  if (clear.flags & D3D12_CLEAR_FLAG_STENCIL) aspects |= VK_IMAGE_ASPECT_STENCIL_BIT;
  // Vulkan takes depth values from 0 to 1 unless an extension lifts the limit.
  const float depth = std::clamp(clear.depth, 0.0f, 1.0f);
  rendering_.Clear(clear.view, aspects, {.depthStencil = {depth, clear.stencil}},
                   {rectangles, clear.count});
}

// Draws and dispatches

bool Replay::PrepareDraw() {
  if (!pipeline_ || pipeline_->is_compute() || !root_arguments_.CanBind(*pipeline_)) return false;
  // A refused viewport leaves the flag raised, so the next draw checks it again.
  if (draw_state_changed_ && !HasViewport()) return false;
  if (TopologyOf(topology_).type != pipeline_->topology_type()) return false;
  if (targets_changed_ && !BindPipeline()) return false;
  // Without attachments nothing else gives the rendering a size.
  if (!has_attachments_) attachments_.extent = GrowDrawnExtent();
  rendering_.RenderTo(attachments_);
  if (draw_state_changed_) SetDrawState();
  if (vertex_buffers_changed_) BindVertexBuffers();
  return BindRootArguments();
}

bool Replay::HasViewport() const {
  // Written as a negation so that a NaN is refused too.
  if (!(viewport_.Width > 0 && viewport_.Height > 0)) return false;
  const VkPhysicalDeviceLimits& limits = device_.vulkan().limits();
  // Start and end both have to lie within the driver's bounds: if those ended at 32767, a start of
  // 32000 with a size of 1000 would not fit.
  const auto fits = [&](float start, float size, uint32_t largest) {
    return size <= largest && start >= limits.viewportBoundsRange[0] &&
           start + size <= limits.viewportBoundsRange[1];
  };
  if (fits(viewport_.TopLeftX, viewport_.Width, limits.maxViewportDimensions[0]) &&
      fits(viewport_.TopLeftY, viewport_.Height, limits.maxViewportDimensions[1])) {
    return true;
  }
  Explain("a draw is dropped: its viewport is too large for the driver");
  return false;
}

// The pipeline's form depends on what it draws to.
bool Replay::BindPipeline() {
  TargetFormats formats;
  // On failure the attachments are half filled, but the targets still count as changed, so no draw
  // uses them before they are chosen again.
  if (!ChooseTargets(formats)) {
    Explain("a draw is dropped: its pipeline and its targets differ in their samples");
    return false;
  }
  const VkPipeline variant = pipeline_->For(formats);
  if (!variant) {
    // A missing variant is a failure of the driver, so it fails the whole replay and not just this
    // draw.
    failed_ = true;
    return false;
  }
  if (variant != bound_graphics_) {
    vkCmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_GRAPHICS, variant);
    bound_graphics_ = variant;
  }
  targets_changed_ = false;
  draw_state_changed_ = true;  // the scissor ends with the targets
  return true;
}

// A draw renders to those of the bound targets that its pipeline knows.
bool Replay::ChooseTargets(TargetFormats& formats) {
  // Starts at the largest extent, so that the first target sets it and others can only shrink it:
  // 1920 by 1080 with 1024 by 2048 gives 1024 by 1080.
  attachments_ = {.extent = {~0u, ~0u}, .samples = pipeline_->samples()};
  has_attachments_ = false;
  const auto attach = [&](const TargetView& target, VkImageView& view, VkFormat& format) {
    view = target.view;
    format = target.format;
    VkExtent2D& extent = attachments_.extent;
    extent = {std::min(extent.width, target.width), std::min(extent.height, target.height)};
    has_attachments_ = true;
    // All targets need the pipeline's sample count, or the draw is dropped.
    return target.samples == pipeline_->samples();
  };
  for (size_t i = 0; i < targets_.size(); ++i) {
    // An undefined format is zero, so a slot that the pipeline does not draw to is skipped. A slot
    // without a target keeps an undefined format, and the variant is made for that.
    if (!targets_[i].view || !pipeline_->targets().colors[i]) continue;
    if (!attach(targets_[i], attachments_.colors[i], formats.colors[i])) return false;
  }
  if (!depth_stencil_.view || !pipeline_->targets().depth_stencil) return true;
  attachments_.has_stencil = depth_stencil_.aspects & VK_IMAGE_ASPECT_STENCIL_BIT;
  return attach(depth_stencil_, attachments_.depth_stencil, formats.depth_stencil);
}

// Without targets, draws are there for what their shaders write to buffers. Their area never
// shrinks, since rendering has to begin anew with each.
VkExtent2D Replay::GrowDrawnExtent() {
  const VkPhysicalDeviceLimits& limits = device_.vulkan().limits();
  // Clipped to the largest framebuffer that the driver allows, since a scissor may be far larger.
  const VkRect2D area = Clip(scissor_, {limits.maxFramebufferWidth, limits.maxFramebufferHeight});
  // The area starts at the origin, so it has to reach the scissor's far edges: a scissor from 100
  // to 300 needs a width of 300, and a later one that ends at 200 keeps it.
  drawn_extent_ = {std::max(area.offset.x + area.extent.width, drawn_extent_.width),
                   std::max(area.offset.y + area.extent.height, drawn_extent_.height)};
  return drawn_extent_;
}

// Arguments that CanBind refuses just drop the draw or dispatch; a failure here fails the replay.
bool Replay::BindRootArguments() {
  if (root_arguments_.Bind(*pipeline_)) return true;
  failed_ = true;
  return false;
}

// Sends only what differs from the values last set in this command buffer. The viewport starts at
// its lower edge and goes up: a top of 0 and a height of 720 become 720 and -720.
void Replay::SetDrawState() {
  draw_state_changed_ = false;
  // The height is negative because the host's clip space stands on its head.
  const VkViewport viewport{viewport_.TopLeftX,
                            viewport_.TopLeftY + viewport_.Height,
                            viewport_.Width,
                            -viewport_.Height,
                            std::clamp(viewport_.MinDepth, 0.0f, 1.0f),
                            std::clamp(viewport_.MaxDepth, 0.0f, 1.0f)};
  // Comparing bytes works because the structure has no padding; a value that was not set yet
  // counts as different.
  if (!set_viewport_ || std::memcmp(&*set_viewport_, &viewport, sizeof viewport)) {
    vkCmdSetViewport(commands_, 0, 1, &viewport);
    set_viewport_ = viewport;
  }
  // Vulkan refuses negative scissor offsets. The result depends on the attachments' extent, so it
  // is worked out again when the targets change.
  const VkRect2D scissor = Clip(scissor_, attachments_.extent);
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
  // An index of all ones cuts strips alone; in a list it stays an ordinary index.
  const bool restarts = pipeline_->cuts_strips() && IsStrip(topology);
  if (set_restart_ != restarts) {
    vkCmdSetPrimitiveRestartEnable(commands_, restarts);
    set_restart_ = restarts;
  }
}

void Replay::BindVertexBuffers() {
  vertex_buffers_changed_ = false;
  // Goes through the bindings that the pipeline reads, which is why a new pipeline has to raise
  // the flag again.
  for (const VkVertexInputBindingDescription& binding : pipeline_->vertex_buffers()) {
    const D3D12_VERTEX_BUFFER_VIEW& view = vertex_buffers_[binding.binding];
    // Views name an address, while the driver wants a buffer and an offset: a view at 0x10400 in a
    // buffer at 0x10000 has offset 0x400. An address in no known buffer binds a null handle with
    // size 0.
    const Buffer* buffer = buffers_.Find(view.BufferLocation);
    const VkBuffer handle = buffer ? buffer->handle() : VK_NULL_HANDLE;
    const VkDeviceSize offset = buffer ? view.BufferLocation - buffer->address() : 0;
    // The view may claim more than the buffer holds, so its size is cut at the buffer's end.
    const VkDeviceSize size =
        buffer ? std::min<VkDeviceSize>(view.SizeInBytes, buffer->size() - offset) : 0;
    const VkDeviceSize stride = view.StrideInBytes;
    vkCmdBindVertexBuffers2(commands_, binding.binding, 1, &handle, &offset, &size, &stride);
  }
}

// Indices behind the buffer's end would all name the first vertex, so they draw nothing.
bool Replay::BindIndexBuffer(uint32_t start, uint32_t& count) {
  const Buffer* buffer = buffers_.Find(index_buffer_.BufferLocation);
  if (!buffer) return false;
  const bool is_short = index_buffer_.Format == DXGI_FORMAT_R16_UINT;
  const uint32_t index_size = is_short ? 2 : 4;
  const IndexBinding binding{buffer->handle(), index_buffer_.BufferLocation - buffer->address(),
                             is_short ? VK_INDEX_TYPE_UINT16 : VK_INDEX_TYPE_UINT32};
  // Vulkan wants the offset to be a multiple of the index size.
  if (binding.offset % index_size) return false;
  // The smaller of view and buffer counts: 100 bytes of 16-bit indices hold 50, so a draw of 30
  // from index 40 is cut to 10.
  const uint64_t available =
      std::min<uint64_t>(index_buffer_.SizeInBytes, buffer->size() - binding.offset) / index_size;
  // Also keeps the subtraction below from wrapping around.
  if (start >= available) return false;
  count = static_cast<uint32_t>(std::min<uint64_t>(count, available - start));
  if (set_index_buffer_ != binding) {
    vkCmdBindIndexBuffer(commands_, binding.buffer, binding.offset, binding.type);
    set_index_buffer_ = binding;
  }
  return true;
}

template <class Record>
void Replay::Count(Record&& record) {
  // Callers have prepared the draw already, so a query for one draw begins and ends within that
  // draw's rendering. A query over several draws is open by now, and nothing is added here.
  const bool is_counted_alone = open_query_ && counts_one_draw_;
  if (is_counted_alone) StartQuery();
  record();
  if (is_counted_alone) FinishQuery();
}

void Replay::Do(const command::Draw& draw) {
  // PrepareDraw comes last, so an empty draw does not begin a rendering.
  if (!draw.vertex_count || !draw.instance_count || !PrepareDraw()) return;
  Count([&] {
    vkCmdDraw(commands_, draw.vertex_count, draw.instance_count, draw.start_vertex,
              draw.start_instance);
  });
}

void Replay::Do(const command::DrawIndexed& draw) {
  uint32_t count = draw.index_count;
  if (!count || !draw.instance_count || !PrepareDraw()) return;
  // Binds after PrepareDraw and may lower the count, so the command below has to use this local
  // count and not the recorded one.
  if (!BindIndexBuffer(draw.start_index, count)) return;
  Count([&] {
    vkCmdDrawIndexed(commands_, count, draw.instance_count, draw.start_index, draw.base_vertex,
                     draw.start_instance);
  });
}

void Replay::Do(const command::Dispatch& dispatch) {
  if (!pipeline_ || !pipeline_->is_compute() || !root_arguments_.CanBind(*pipeline_) ||
      !dispatch.x || !dispatch.y || !dispatch.z) {
    return;
  }
  // Dispatches are not allowed within a rendering, and a wanted barrier has to come before them.
  rendering_.Leave();
  // Compute pipelines draw to nothing, so the empty formats name their one variant.
  const VkPipeline pipeline = pipeline_->For({});
  if (pipeline != bound_compute_) {
    vkCmdBindPipeline(commands_, VK_PIPELINE_BIND_POINT_COMPUTE, pipeline);
    bound_compute_ = pipeline;
  }
  if (!BindRootArguments()) return;
  vkCmdDispatch(commands_, dispatch.x, dispatch.y, dispatch.z);
}

// Queries

// The driver has them begin and end within one rendering, or both outside. Several draws may go to
// several renderings; one draw has one.
void Replay::Do(const command::BeginQuery& query, CommandStream::Reader next) {
  // One query is open at a time; one that the list did not end is ended here.
  EndOpenQuery();
  QueryHeap& heap = *query.heap;
  open_query_ = &query;
  int draws = 0;
  // Looks ahead to the next end of a query, whichever query that is, and counts the draws before
  // it.
  for (; next.has_more() && next.op() != Op::kEndQuery; next.Skip()) {
    draws += next.op() == Op::kDraw || next.op() == Op::kDrawIndexed;
  }
  counts_one_draw_ = draws == 1;
  // A query over several draws, or over none, begins outside of renderings. Collect needs the
  // same, because a reset is not allowed within one.
  if (!counts_one_draw_ || heap.has_run(query.index)) rendering_.Leave();
  // A query has to be reset before it runs again, and Collect saves its old count first.
  if (heap.has_run(query.index)) heap.Collect(commands_, query.index, 1);
  if (!counts_one_draw_) StartQuery();
}

void Replay::Do(const command::EndQuery& query) {
  // An end that does not belong to the open query is ignored.
  if (open_query_ && open_query_->heap == query.heap && open_query_->index == query.index) {
    EndOpenQuery();
  }
}

void Replay::StartQuery() {
  vkCmdBeginQuery(commands_, open_query_->heap->pool(), open_query_->index,
                  VK_QUERY_CONTROL_PRECISE_BIT);
}

void Replay::FinishQuery() {
  vkCmdEndQuery(commands_, open_query_->heap->pool(), open_query_->index);
  // Without this mark Collect would neither copy the count nor reset the query.
  open_query_->heap->NoteRun(open_query_->index);
  open_query_ = nullptr;
}

void Replay::EndOpenQuery() {
  // A query for one draw was already finished with that draw.
  if (!open_query_) return;
  if (counts_one_draw_) {
    // Run empty, so that it counts zero; otherwise the buffer would keep the count of an earlier
    // run.
    StartQuery();  // its draw was dropped
  } else {
    // The query began outside of renderings, so it has to end outside too.
    rendering_.Leave();
  }
  FinishQuery();
}

void Replay::Do(const command::ResolveQueries& resolve) {
  QueryHeap& heap = *resolve.heap;
  // Counts take 8 bytes each: three queries from index 2 are read from byte 16, 24 bytes long.
  const VkBufferCopy region{resolve.first * sizeof(uint64_t), resolve.offset,
                            resolve.count * sizeof(uint64_t)};
  // An earlier resolve may still read the results that Collect is about to overwrite.
  rendering_.Barrier();
  rendering_.Leave();
  heap.Collect(commands_, resolve.first, resolve.count);
  // The copy below reads what Collect has just written, so it has to wait for it.
  rendering_.Barrier();
  rendering_.LeaveToCopy({resolve.destination, region.dstOffset, region.size});
  vkCmdCopyBuffer(commands_, heap.results(), resolve.destination->buffer()->handle(), 1, &region);
}

}  // namespace platform::graphics
