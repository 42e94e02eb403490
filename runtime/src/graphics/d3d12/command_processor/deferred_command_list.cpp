/*
 * Keeps D3D12 commands in memory to be replayed later into a real command list. The recording
 * methods turn their arguments into a command struct, and Append places it in a stream of 64-bit
 * words behind a header with its replay function and its length, followed by any items of varying
 * number. Execute walks the stream from header to header and calls the functions in the order of
 * recording. Values behind pointers are copied while recording, but D3D12 objects are kept as bare
 * pointers, so they have to live until the replay.
 */
#include "zub/graphics/d3d12/deferred_command_list.h"

#include <algorithm>
#include <array>
#include <new>

#include "deferred_commands.h"

namespace zub::graphics::d3d12 {
namespace {

using namespace deferred;

uint32_t Count(const auto& items) { return static_cast<uint32_t>(items.size()); }

// Commands keep such an array rather than the span, whose memory may be gone by the time of the
// replay.
template <class T>
std::array<T, 4> ToArray(std::span<const T, 4> items) {
  return {items[0], items[1], items[2], items[3]};
}

}  // namespace

// The capacity is given in bytes and the stream counts words of 8, so 100 bytes reserve 12 words.
// It is no limit, as the stream grows when more is recorded.
DeferredCommandList::DeferredCommandList(size_t initial_capacity) {
  stream_.reserve(initial_capacity / sizeof(uint64_t));
}

// Replays without changing the stream. `list1` may be null, in which case the commands that need
// the newer interface are left out.
void DeferredCommandList::Execute(ID3D12GraphicsCommandList& list,
                                  ID3D12GraphicsCommandList1* list1) const {
  // The target starts without a pipeline, so draws and dispatches are skipped until a command has
  // set one.
  Target target{list, list1};
  for (size_t at = 0; at < stream_.size();) {
    const auto* header = reinterpret_cast<const Header*>(&stream_[at]);
    // The command lies right behind its header, and the function stored there knows its type.
    header->replay(header + 1, target);
    // The length includes the header, so this lands on the next one. A wrong length would make the
    // walk read payload as a header.
    at += header->words;
  }
}

// Returns the place of the payload, which holds only until the next command is added, because the
// stream may move when it grows. Words of 8 bytes keep headers aligned, but also mean that a
// payload can't count on more than that alignment.
void* DeferredCommandList::AppendCommand(Replay replay, size_t payload_size) {
  // Rounds up to whole words. With a header of 16 bytes, a payload of 12 gives (16 + 12 + 7) / 8 =
  // 4 words, of which the last 4 bytes are padding.
  const size_t words = (sizeof(Header) + payload_size + sizeof(uint64_t) - 1) / sizeof(uint64_t);
  // New words are zero, and Append relies on this for the zeros that it leaves behind the items.
  for (size_t i = 0; i < words; ++i) stream_.push_back(0);
  // Builds the header at the start of the new words, and steps over it to the payload.
  return new (stream_.data() + stream_.size() - words) Header{replay, words} + 1;
}

// Stores a command, its items directly behind it, and room for `zeros` more bytes, which stay
// zero. The items must start at `command + 1`, since that is where the replay looks for them.
template <class Command, class Item>
void DeferredCommandList::Append(const Command& command, std::span<const Item> items,
                                 size_t zeros) {
  // A lambda without captures becomes a plain function pointer, which lets a stream of bytes
  // remember the type of each command.
  constexpr Replay kReplay = [](const void* stored, Target& to) {
    static_cast<const Command*>(stored)->Replay(to);
  };
  // The whole size is asked for at once, so the items can be copied afterwards without the stream
  // moving under the stored command.
  auto* stored =
      new (AppendCommand(kReplay, sizeof command + items.size_bytes() + zeros)) Command(command);
  std::ranges::copy(items, reinterpret_cast<Item*>(stored + 1));
}

void DeferredCommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                D3D12_CLEAR_FLAGS flags, float depth,
                                                uint8_t stencil,
                                                std::span<const D3D12_RECT> rectangles) {
  // The count is stored beside the copied rectangles. With none, the replay passes null and the
  // whole view is cleared.
  Append(ClearDepthStencil{view, flags, depth, stencil, Count(rectangles)}, rectangles);
}

void DeferredCommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                std::span<const float, 4> color,
                                                std::span<const D3D12_RECT> rectangles) {
  Append(ClearRenderTarget{view, ToArray(color), Count(rectangles)}, rectangles);
}

// The GPU handle has to belong to the heap that is set when the command is replayed, not when it
// is recorded.
void DeferredCommandList::ClearUnorderedAccessViewUint(
    D3D12_GPU_DESCRIPTOR_HANDLE view_in_current_heap, D3D12_CPU_DESCRIPTOR_HANDLE view,
    ID3D12Resource* resource, std::span<const uint32_t, 4> values,
    std::span<const D3D12_RECT> rectangles) {
  Append(ClearUnorderedAccess{view_in_current_heap, view, resource, ToArray(values),
                              Count(rectangles)},
         rectangles);
}

void DeferredCommandList::CopyBufferRegion(ID3D12Resource* destination, uint64_t destination_offset,
                                           ID3D12Resource* source, uint64_t source_offset,
                                           uint64_t size) {
  Append(
      Plain<&List::CopyBufferRegion>(destination, destination_offset, source, source_offset, size));
}

void DeferredCommandList::CopyResource(ID3D12Resource* destination, ID3D12Resource* source) {
  Append(Plain<&List::CopyResource>(destination, source));
}

// Copies a whole subresource to the origin of the destination, which spares the command the
// offsets and the box that CopyTextureRegion keeps.
void DeferredCommandList::CopyTexture(const D3D12_TEXTURE_COPY_LOCATION& destination,
                                      const D3D12_TEXTURE_COPY_LOCATION& source) {
  Append(CopySubresource{destination, source});
}

void DeferredCommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION& destination,
                                            uint32_t x, uint32_t y, uint32_t z,
                                            const D3D12_TEXTURE_COPY_LOCATION& source,
                                            const D3D12_BOX* source_box) {
  // The box is copied by value, with a flag that tells the replay whether to pass it or null.
  // Without the flag, a missing box would look like an empty one, which copies nothing.
  Append(CopyRegion{destination, x, y, z, source, source_box ? *source_box : D3D12_BOX{},
                    source_box != nullptr});
}

// Recorded as Work, like the two draws below, so that it is left out of the replay while no
// pipeline is set.
void DeferredCommandList::Dispatch(uint32_t groups_x, uint32_t groups_y, uint32_t groups_z) {
  Append(Work<&List::Dispatch>(groups_x, groups_y, groups_z));
}

void DeferredCommandList::DrawIndexedInstanced(uint32_t index_count, uint32_t instance_count,
                                               uint32_t start_index, int32_t base_vertex,
                                               uint32_t start_instance) {
  Append(Work<&List::DrawIndexedInstanced>(index_count, instance_count, start_index, base_vertex,
                                           start_instance));
}

void DeferredCommandList::DrawInstanced(uint32_t vertex_count, uint32_t instance_count,
                                        uint32_t start_vertex, uint32_t start_instance) {
  Append(Work<&List::DrawInstanced>(vertex_count, instance_count, start_vertex, start_instance));
}

void DeferredCommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index) {
  Append(Plain<&List::BeginQuery>(heap, type, index));
}

void DeferredCommandList::EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index) {
  Append(Plain<&List::EndQuery>(heap, type, index));
}

void DeferredCommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type,
                                           uint32_t first, uint32_t count,
                                           ID3D12Resource* destination,
                                           uint64_t destination_offset) {
  Append(Plain<&List::ResolveQueryData>(heap, type, first, count, destination, destination_offset));
}

// A view with an unknown format stands for no index buffer, and becomes null in the replay.
void DeferredCommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view) {
  Append(IndexBuffer{view});
}

void DeferredCommandList::IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  Append(Plain<&List::IASetPrimitiveTopology>(topology));
}

// The views are copied behind the command, so the caller's array may go away after the call. Slots
// run on from `start_slot`: two views from slot 3 fill 3 and 4.
void DeferredCommandList::IASetVertexBuffers(uint32_t start_slot,
                                             std::span<const D3D12_VERTEX_BUFFER_VIEW> views) {
  Append(VertexBuffers{start_slot, Count(views)}, views);
}

void DeferredCommandList::OMSetBlendFactor(std::span<const float, 4> blend_factor) {
  Append(BlendFactor{ToArray(blend_factor)});
}

// `count` must not be above D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT, which is 8, because the
// handles are copied into an array of that size.
void DeferredCommandList::OMSetRenderTargets(uint32_t count,
                                             const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                                             bool single_handle_to_range,
                                             const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) {
  RenderTargets call{
      static_cast<uint8_t>(count), single_handle_to_range, depth_stencil != nullptr, {}, {}};
  // With a single handle to a range, the caller's array has just one handle, however many targets
  // it covers. A count of 4 then copies 1 handle but is still replayed as 4, and a count of 0
  // reads nothing.
  std::copy_n(render_targets, single_handle_to_range ? std::min(count, 1u) : count,
              call.render_targets.begin());
  if (depth_stencil) call.depth_stencil = *depth_stencil;
  Append(call);
}

void DeferredCommandList::OMSetStencilRef(uint32_t reference) {
  Append(Plain<&List::OMSetStencilRef>(reference));
}

// The barriers are copied, so the recorder can clear its queue right after this call.
void DeferredCommandList::ResourceBarrier(std::span<const D3D12_RESOURCE_BARRIER> barriers) {
  Append(Barriers{Count(barriers)}, barriers);
}

void DeferredCommandList::RSSetScissorRect(const D3D12_RECT& rectangle) {
  Append(Scissor{rectangle});
}

void DeferredCommandList::RSSetViewport(const D3D12_VIEWPORT& viewport) {
  Append(Viewport{viewport});
}

// `count` is in 32-bit values and `values` is copied as bytes, so 3 constants take 12 bytes behind
// the command. `first_value` is an offset in the root parameter and does not skip any of the
// source.
void DeferredCommandList::SetComputeRoot32BitConstants(uint32_t parameter, uint32_t count,
                                                       const void* values, uint32_t first_value) {
  Append(RootConstants<&List::SetComputeRoot32BitConstants>{parameter, count, first_value},
         std::span(static_cast<const std::byte*>(values), count * sizeof(uint32_t)));
}

void DeferredCommandList::SetGraphicsRoot32BitConstants(uint32_t parameter, uint32_t count,
                                                        const void* values, uint32_t first_value) {
  Append(RootConstants<&List::SetGraphicsRoot32BitConstants>{parameter, count, first_value},
         std::span(static_cast<const std::byte*>(values), count * sizeof(uint32_t)));
}

void DeferredCommandList::SetComputeRootConstantBufferView(uint32_t parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Plain<&List::SetComputeRootConstantBufferView>(parameter, address));
}

void DeferredCommandList::SetGraphicsRootConstantBufferView(uint32_t parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Plain<&List::SetGraphicsRootConstantBufferView>(parameter, address));
}

// Stores the handle and not the descriptors, so the table must stay in place in its heap until the
// GPU has used it.
void DeferredCommandList::SetComputeRootDescriptorTable(uint32_t parameter,
                                                        D3D12_GPU_DESCRIPTOR_HANDLE base) {
  Append(Plain<&List::SetComputeRootDescriptorTable>(parameter, base));
}

void DeferredCommandList::SetGraphicsRootDescriptorTable(uint32_t parameter,
                                                         D3D12_GPU_DESCRIPTOR_HANDLE base) {
  Append(Plain<&List::SetGraphicsRootDescriptorTable>(parameter, base));
}

void DeferredCommandList::SetComputeRootShaderResourceView(uint32_t parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Plain<&List::SetComputeRootShaderResourceView>(parameter, address));
}

void DeferredCommandList::SetGraphicsRootShaderResourceView(uint32_t parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Plain<&List::SetGraphicsRootShaderResourceView>(parameter, address));
}

void DeferredCommandList::SetComputeRootSignature(ID3D12RootSignature* root_signature) {
  Append(Plain<&List::SetComputeRootSignature>(root_signature));
}

void DeferredCommandList::SetGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  Append(Plain<&List::SetGraphicsRootSignature>(root_signature));
}

void DeferredCommandList::SetComputeRootUnorderedAccessView(uint32_t parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Plain<&List::SetComputeRootUnorderedAccessView>(parameter, address));
}

void DeferredCommandList::SetGraphicsRootUnorderedAccessView(uint32_t parameter,
                                                             D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Plain<&List::SetGraphicsRootUnorderedAccessView>(parameter, address));
}

// Either heap may be null; the replay then passes on just those that are there.
void DeferredCommandList::SetDescriptorHeaps(ID3D12DescriptorHeap* view_heap,
                                             ID3D12DescriptorHeap* sampler_heap) {
  Append(Heaps{view_heap, sampler_heap});
}

void DeferredCommandList::SetPipelineState(ID3D12PipelineState* pipeline) {
  Append(Pipeline{pipeline});
}

// Keeps the address of the atomic and reads it during the replay, so a pipeline that is finished
// in between is still used. The atomic has to stay at its address until then.
void DeferredCommandList::SetPipelineStateByReference(
    const std::atomic<ID3D12PipelineState*>& pipeline) {
  Append(PipelineByReference{&pipeline});
}

// Positions are given for each sample of each pixel: 4 samples over 4 pixels copy 16 of them.
void DeferredCommandList::SetSamplePositions(uint32_t samples_per_pixel, uint32_t pixel_count,
                                             const D3D12_SAMPLE_POSITION* positions) {
  Append(SamplePositions{samples_per_pixel, pixel_count},
         std::span(positions, samples_per_pixel * pixel_count));
}

// The one extra byte is the terminating zero, which a string_view doesn't promise. SetMarker does
// the same.
void DeferredCommandList::BeginEvent(std::string_view text) {
  Append(Text<&List::BeginEvent>{Count(text)}, std::span(text), 1);
}

void DeferredCommandList::EndEvent() { Append(Plain<&List::EndEvent>()); }

void DeferredCommandList::SetMarker(std::string_view text) {
  Append(Text<&List::SetMarker>{Count(text)}, std::span(text), 1);
}

}  // namespace zub::graphics::d3d12
