/*
 * Checks the calls of a Direct3D 12 command list and records them as commands in a stream; no
 * Vulkan function is called here. A CommandAllocator owns the streams and lends one to the list
 * that Reset opens, one open list at a time, until Close or the list's destructor ends the
 * recording. A call with wrong arguments goes to Fail, which drops that command and sets an error,
 * and recording continues. Close is where the caller learns of it.
 */
#include "command_list.h"

#include <algorithm>
#include <array>

#include "diagnostics.h"
#include "pipeline.h"
#include "platform/rounding.h"
#include "query_heap.h"
#include "resource.h"
#include "root_signature.h"

namespace platform::graphics {
namespace {

constexpr UINT kMaximumVertexBuffers = 32;

bool IsWritten(D3D12_RESOURCE_STATES state) {
  // States are flags that can be combined, and a single writing one among them is enough.
  return state & (D3D12_RESOURCE_STATE_RENDER_TARGET | D3D12_RESOURCE_STATE_UNORDERED_ACCESS |
                  D3D12_RESOURCE_STATE_DEPTH_WRITE | D3D12_RESOURCE_STATE_COPY_DEST);
}

// In the common state a resource may have been written by copies before.
bool IsOnlyRead(D3D12_RESOURCE_STATES state) {
  // The common state is zero, so the test for writing flags alone would take it for a reading
  // state.
  return state != D3D12_RESOURCE_STATE_COMMON && !IsWritten(state);
}

bool IsInside(UINT64 offset, UINT64 size, const Resource& buffer) {
  const UINT64 end = buffer.shape().desc.Width;
  // Compares with what is left after the offset, because offset plus size could wrap around. In a
  // buffer of 256 bytes, 64 bytes at 192 fit and 65 do not; nothing at 256 fits, too. Textures
  // have no buffer and always fail.
  return buffer.buffer() && offset <= end && size <= end - offset;
}

// What a location names: a part of a texture, or of a buffer that stands for one. Without an extent
// there is nothing.
struct CopyPlace {
  VkExtent3D extent{};
  uint32_t block_bytes = 0;
  const Format* format = nullptr;
  VkImageAspectFlags aspect = 0;  // none in buffers
  uint32_t samples = 1;
};

// Whatever is wrong with a location yields an empty place, and CopyTextureRegion turns that into
// one failure by its extent of zero.
CopyPlace PlaceOf(const D3D12_TEXTURE_COPY_LOCATION& location) {
  const auto* resource = static_cast<const Resource*>(location.pResource);
  if (!resource) return {};
  if (location.Type == D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT) {
    const D3D12_PLACED_SUBRESOURCE_FOOTPRINT& placed = location.PlacedFootprint;
    const D3D12_SUBRESOURCE_FOOTPRINT& footprint = placed.Footprint;
    const Format* format = FindFormat(footprint.Format);
    // Empty footprints have to go here, since one row is subtracted from their count below.
    if (!format || !resource->buffer() || !footprint.Width || !footprint.Height ||
        !footprint.Depth || footprint.RowPitch % D3D12_TEXTURE_DATA_PITCH_ALIGNMENT ||
        placed.Offset % D3D12_TEXTURE_DATA_PLACEMENT_ALIGNMENT) {
      return {};
    }
    // Rows of blocks, not of texels, through all slices. The products are made in 64 bits, as 32
    // could overflow.
    const UINT64 rows = UINT64{format->RowsFor(footprint.Height)} * footprint.Depth;
    const UINT64 row_size = UINT64{format->ColumnsFor(footprint.Width)} * format->block_bytes;
    // The last row needs its own bytes but not the whole pitch. With texels of 4 bytes, 100 by 4
    // of them at a pitch of 512 take 3 * 512 + 400 = 1936 bytes, so a buffer of that size is
    // enough.
    if (row_size > footprint.RowPitch ||
        !IsInside(placed.Offset, footprint.RowPitch * (rows - 1) + row_size, *resource)) {
      return {};
    }
    return {{footprint.Width, footprint.Height, footprint.Depth}, format->block_bytes, format};
  }
  if (!resource->image()) return {};
  const ResourceShape& shape = resource->shape();
  const UINT planes = shape.format->has_stencil() ? 2 : 1;
  // Stencil is a plane of its own and doubles the count: 4 levels and 2 layers with stencil make
  // 16 subresources, 0 to 15.
  if (location.SubresourceIndex >= shape.desc.MipLevels * shape.layers() * planes) return {};
  const Subresource place = SubresourceAt(shape, location.SubresourceIndex);
  return {shape.Extent(place.level), shape.BlockBytes(place.plane), shape.format,
          resource->AspectOf(place.plane), shape.desc.SampleDesc.Count};
}

// Bits are copied as they are, and buffers have no samples. Pairs of texels only go into textures.
bool CanCopy(const CopyPlace& to, const CopyPlace& from) {
  // Two textures must agree in their aspect, so depth does not go into colour. A buffer on one
  // side takes the aspect of the other, and two buffers are refused.
  const bool fits = to.aspect && from.aspect ? to.aspect == from.aspect : to.aspect || from.aspect;
  // The width of a block matters beside its bytes: a compressed block of 4 by 4 texels and a
  // single texel can both have 8 bytes.
  return fits && to.block_bytes == from.block_bytes &&
         to.format->block_width == from.format->block_width && to.samples == from.samples &&
         (to.aspect || !to.format->is_paired());
}

}  // namespace

HRESULT CommandAllocator::Reset() {
  // Clearing the streams would pull the commands from under a list that is being recorded or
  // executed.
  if (is_recording_ || executions_) {
    Explain("a command allocator is reset while its lists are in use");
    return E_FAIL;
  }
  // Streams from used_ on were not lent since the last reset. The cleared ones stay in the vector
  // and serve the next lists.
  for (size_t i = 0; i < used_; ++i) streams_[i]->Clear();
  used_ = 0;
  return S_OK;
}

CommandStream* CommandAllocator::BeginList() {
  // Tests and sets in one step, so when two lists ask at once, one of them gets null.
  if (is_recording_.exchange(true)) return nullptr;
  if (used_ == streams_.size()) streams_.push_back(std::make_unique<CommandStream>());
  // The vector holds pointers, so a stream that was lent keeps its address when the vector grows.
  return streams_[used_++].get();
}

CommandList::~CommandList() {
  // A list that is destroyed while open would otherwise keep its allocator from being reset or
  // used by another list.
  if (is_open_) allocator_->EndList();
}

void CommandList::Fail(const char* reason) {
  Explain(reason);
  // Stays set until the next successful Reset, whatever is recorded after it.
  error_ = true;
}

// The list is closed even when this reports an error, and can be reset then. Closing it a second
// time gives E_FAIL.
HRESULT CommandList::Close() {
  if (!is_open_) return E_FAIL;
  is_open_ = false;
  allocator_->EndList();
  return error_ ? E_INVALIDARG : S_OK;
}

HRESULT CommandList::Reset(ID3D12CommandAllocator* allocator, ID3D12PipelineState* initial_state) {
  if (is_open_) return E_FAIL;
  if (!allocator) return E_INVALIDARG;
  auto* own = static_cast<CommandAllocator*>(allocator);
  // Nothing in the list changes before the allocator has agreed, so after a failed Reset it is
  // closed as before.
  CommandStream* stream = own->BeginList();
  if (!stream) {
    Explain("an allocator serves one open command list at a time");
    return E_INVALIDARG;
  }
  allocator_ = own;
  stream_ = stream;
  is_open_ = true;
  error_ = false;
  // Has to come after the new stream is in place, because it records a command.
  if (initial_state) SetPipelineState(initial_state);
  return S_OK;
}

void CommandList::DrawInstanced(UINT vertex_count, UINT instance_count, UINT start_vertex,
                                UINT start_instance) {
  Record(command::Draw{vertex_count, instance_count, start_vertex, start_instance});
}

void CommandList::DrawIndexedInstanced(UINT index_count, UINT instance_count, UINT start_index,
                                       INT base_vertex, UINT start_instance) {
  Record(
      command::DrawIndexed{index_count, instance_count, start_index, base_vertex, start_instance});
}

void CommandList::Dispatch(UINT groups_x, UINT groups_y, UINT groups_z) {
  constexpr UINT kMaximumGroups = 65535;
  // The limit of Direct3D 12 for each direction. Zero groups are let through.
  if (std::max({groups_x, groups_y, groups_z}) > kMaximumGroups) {
    return Fail("a dispatch has more than 65,535 groups in a direction");
  }
  Record(command::Dispatch{groups_x, groups_y, groups_z});
}

void CommandList::CopyBufferRegion(ID3D12Resource* destination, UINT64 destination_offset,
                                   ID3D12Resource* source, UINT64 source_offset, UINT64 size) {
  auto* to = static_cast<Resource*>(destination);
  auto* from = static_cast<Resource*>(source);
  if (!to || !from || !IsInside(destination_offset, size, *to) ||
      !IsInside(source_offset, size, *from)) {
    return Fail("a copy is outside its buffers");
  }
  // Tested after the bounds, so an empty copy outside its buffers still fails. Vulkan does not
  // allow copies of size zero.
  if (size == 0) return;
  Record(command::CopyBuffer{to, destination_offset, from, source_offset, size});
}

void CommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION* destination, UINT x, UINT y,
                                    UINT z, const D3D12_TEXTURE_COPY_LOCATION* source,
                                    const D3D12_BOX* source_box) {
  if (!destination || !source) return Fail("a texture copy has no location");
  const CopyPlace to_place = PlaceOf(*destination);
  const CopyPlace from_place = PlaceOf(*source);
  const VkExtent3D& to = to_place.extent;
  const VkExtent3D& from = from_place.extent;
  const D3D12_BOX whole{0, 0, 0, from.width, from.height, from.depth};
  D3D12_BOX box = source_box ? *source_box : whole;
  // An empty place fails here on either side: the source by its width, the destination because no
  // x is below a width of 0. From here on both formats can be read, and x, y and z are below the
  // destination's extent, so the subtractions further down cannot wrap.
  if (from.width == 0 || box.right > from.width || box.bottom > from.height ||
      box.back > from.depth || x >= to.width || y >= to.height || z >= to.depth) {
    return Fail("a texture copy is outside what it copies");
  }
  const UINT block_width = from_place.format->block_width;
  const UINT block_height = from_place.format->block_height();
  // Copies start at whole blocks: with blocks of 4 by 4 an x of 8 is right and 6 is not.
  if (!CanCopy(to_place, from_place) || x % block_width || y % block_height ||
      box.left % block_width || box.top % block_height) {
    return Fail("a texture copy has no texture, or its sides differ in their blocks");
  }
  // An empty or reversed box copies nothing and is no error. It has to leave before its sides are
  // subtracted, as they are unsigned.
  if (box.left >= box.right || box.top >= box.bottom || box.front >= box.back) return;
  // The footprints of compressed levels are whole blocks, which may stand out.
  if (box.right - box.left > RoundUp(to.width, block_width) - x ||
      box.bottom - box.top > RoundUp(to.height, block_height) - y ||
      box.back - box.front > to.depth - z) {
    return Fail("a texture copy does not fit into its destination");
  }
  // Cuts off what stood out, so that the box ends with the level: in the example it becomes 2
  // texels wide. Depth has no blocks and was compared exactly.
  box.right = std::min(box.right, box.left + to.width - x);
  box.bottom = std::min(box.bottom, box.top + to.height - y);
  Record(command::CopyTexture{
      *destination,
      *source,
      {static_cast<int32_t>(x), static_cast<int32_t>(y), static_cast<int32_t>(z)},
      box});
}

void CommandList::CopyResource(ID3D12Resource* destination, ID3D12Resource* source) {
  auto* to = static_cast<Resource*>(destination);
  auto* from = static_cast<Resource*>(source);
  if (!to || !from) return Fail("a copy has no resource");
  const D3D12_RESOURCE_DESC& a = to->shape().desc;
  const D3D12_RESOURCE_DESC& b = from->shape().desc;
  const Format* to_format = to->shape().format;
  const Format* from_format = from->shape().format;
  // Formats may differ as long as their blocks are alike, since bits are copied unchanged. The
  // dimensions are compared first, so the formats are read only when both resources are of the
  // same kind.
  if (a.Dimension != b.Dimension || a.Width != b.Width || a.Height != b.Height ||
      a.DepthOrArraySize != b.DepthOrArraySize || a.MipLevels != b.MipLevels ||
      a.SampleDesc.Count != b.SampleDesc.Count || to->aspects() != from->aspects() ||
      (to_format && (to_format->block_bytes != from_format->block_bytes ||
                     to_format->block_width != from_format->block_width))) {
    return Fail("resources that are copied whole differ");
  }
  Record(command::CopyResource{to, from});
}

void CommandList::IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  Record(command::SetTopology{topology});
}

void CommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW* view) {
  // No view is recorded as one of zeros, which leaves no index buffer bound.
  Record(command::SetIndexBuffer{view ? *view : D3D12_INDEX_BUFFER_VIEW{}});
}

void CommandList::IASetVertexBuffers(UINT start_slot, UINT count,
                                     const D3D12_VERTEX_BUFFER_VIEW* views) {
  // The first test keeps the subtraction from wrapping. From slot 30 on, 2 buffers are accepted
  // and 3 are not.
  if (start_slot > kMaximumVertexBuffers || count > kMaximumVertexBuffers - start_slot) {
    return Fail("there are 32 vertex buffers");
  }
  // Without views the slots are emptied, by recording as many views of zeros.
  const std::array<D3D12_VERTEX_BUFFER_VIEW, kMaximumVertexBuffers> none{};
  Record(command::SetVertexBuffers{start_slot, count},
         std::span(views ? views : none.data(), count));
}

void CommandList::RSSetViewports(UINT count, const D3D12_VIEWPORT* viewports) {
  // The first viewport is the one that counts; without any, an empty one is recorded.
  Record(command::SetViewport{count ? *viewports : D3D12_VIEWPORT{}});
}

void CommandList::RSSetScissorRects(UINT count, const D3D12_RECT* rectangles) {
  Record(command::SetScissor{count ? *rectangles : D3D12_RECT{}});
}

void CommandList::OMSetBlendFactor(const FLOAT* blend_factor) {
  // Direct3D 12 takes a missing factor as ones.
  command::SetBlendFactor factor{{1, 1, 1, 1}};
  if (blend_factor) std::copy_n(blend_factor, 4, factor.factor);
  Record(factor);
}

void CommandList::OMSetStencilRef(UINT reference) {
  Record(command::SetStencilReference{reference});
}

// The descriptors are read now: callers may write others into their places at once.
void CommandList::OMSetRenderTargets(UINT count, const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                                     BOOL single_handle_to_range,
                                     const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) {
  if (count > D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT) return Fail("there are 8 render targets");
  // Depth and stencil come first, render target i at 1 + i. Places without a handle stay empty
  // descriptors, so the targets behind them keep their numbers.
  std::array<Descriptor, 1 + D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> views{};
  if (depth_stencil && depth_stencil->ptr) views[0] = At(*depth_stencil);
  for (UINT i = 0; i < count; ++i) {
    // With a single handle the targets lie side by side in a heap: target 2 is two descriptors
    // behind the first. Otherwise each has its own handle.
    const D3D12_CPU_DESCRIPTOR_HANDLE handle =
        single_handle_to_range
            ? D3D12_CPU_DESCRIPTOR_HANDLE{render_targets[0].ptr + i * sizeof(Descriptor)}
            : render_targets[i];
    if (handle.ptr) views[1 + i] = At(handle);
  }
  // The descriptor for depth is always among them, even when empty, so 2 targets make 3
  // descriptors.
  Record(command::SetTargets{count}, std::span<const Descriptor>(views.data(), 1 + count));
}

void CommandList::SetPipelineState(ID3D12PipelineState* pipeline) {
  Record(command::SetPipeline{static_cast<Pipeline*>(pipeline)});
}

// Where nothing was written and nothing will be, there is nothing to wait for.
void CommandList::ResourceBarrier(UINT count, const D3D12_RESOURCE_BARRIER* barriers) {
  // The type is tested first, because Transition is part of a union and holds nothing for other
  // barriers, which always count as ordering writes. Going from shader resource to copy source
  // records nothing; coming from render target does.
  const bool orders_writes = std::any_of(barriers, barriers + count, [](const auto& barrier) {
    return barrier.Type != D3D12_RESOURCE_BARRIER_TYPE_TRANSITION ||
           !IsOnlyRead(barrier.Transition.StateBefore) ||
           !IsOnlyRead(barrier.Transition.StateAfter);
  });
  // One command without details stands for the whole batch, however many barriers it has.
  if (orders_writes) Record(command::Barrier{});
}

void CommandList::SetDescriptorHeaps(UINT count, ID3D12DescriptorHeap* const* heaps) {
  // Both kinds are set anew: the one that the caller leaves out becomes null.
  command::SetHeaps set{};
  for (UINT i = 0; i < count; ++i) {
    auto* heap = static_cast<DescriptorHeap*>(heaps[i]);
    if (!heap || !(heap->GetDesc().Flags & D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE)) {
      // Leaves before anything is recorded, so the heaps from earlier calls stay in force.
      return Fail("shaders cannot see a descriptor heap");
    }
    const bool holds_samplers = heap->GetDesc().Type == D3D12_DESCRIPTOR_HEAP_TYPE_SAMPLER;
    (holds_samplers ? set.samplers : set.views) = heap;
  }
  Record(set);
}

void CommandList::SetComputeRootSignature(ID3D12RootSignature* root_signature) {
  // The flag tells the compute side from the graphics side, here and in the other root commands.
  // The two have separate signatures and arguments.
  Record(command::SetRootSignature{true, static_cast<const RootSignature*>(root_signature)});
}

void CommandList::SetGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  Record(command::SetRootSignature{false, static_cast<const RootSignature*>(root_signature)});
}

void CommandList::SetRootArgument(bool is_compute, UINT parameter, UINT64 value) {
  // The limit is the largest size of a signature, not what the current one has.
  if (parameter >= kMaximumRootSize) return Fail("a root parameter does not exist");
  Record(command::SetRootArgument{is_compute, parameter, value});
}

// This and the seven methods below differ in their side and in the kind of argument. The kind is
// not recorded: a table's handle and a buffer's address are both plain 64-bit values.
void CommandList::SetComputeRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
  SetRootArgument(true, parameter, base.ptr);
}
void CommandList::SetGraphicsRootDescriptorTable(UINT parameter, D3D12_GPU_DESCRIPTOR_HANDLE base) {
  SetRootArgument(false, parameter, base.ptr);
}
void CommandList::SetComputeRootConstantBufferView(UINT parameter,
                                                   D3D12_GPU_VIRTUAL_ADDRESS address) {
  SetRootArgument(true, parameter, address);
}
void CommandList::SetGraphicsRootConstantBufferView(UINT parameter,
                                                    D3D12_GPU_VIRTUAL_ADDRESS address) {
  SetRootArgument(false, parameter, address);
}
void CommandList::SetComputeRootShaderResourceView(UINT parameter,
                                                   D3D12_GPU_VIRTUAL_ADDRESS address) {
  SetRootArgument(true, parameter, address);
}
void CommandList::SetGraphicsRootShaderResourceView(UINT parameter,
                                                    D3D12_GPU_VIRTUAL_ADDRESS address) {
  SetRootArgument(false, parameter, address);
}
void CommandList::SetComputeRootUnorderedAccessView(UINT parameter,
                                                    D3D12_GPU_VIRTUAL_ADDRESS address) {
  SetRootArgument(true, parameter, address);
}
void CommandList::SetGraphicsRootUnorderedAccessView(UINT parameter,
                                                     D3D12_GPU_VIRTUAL_ADDRESS address) {
  SetRootArgument(false, parameter, address);
}

void CommandList::SetRootConstants(bool is_compute, UINT parameter, UINT count, const void* values,
                                   UINT first_value) {
  // The count is compared with the room behind the first value, as their sum could wrap.
  if (parameter >= kMaximumRootSize || first_value > kMaximumRootSize ||
      count > kMaximumRootSize - first_value) {
    return Fail("root constants do not exist");
  }
  // The values are taken as 32-bit words, whatever the caller keeps in them.
  Record(command::SetRootConstants{is_compute, parameter, first_value, count},
         std::span(static_cast<const uint32_t*>(values), count));
}

void CommandList::SetComputeRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                               UINT first_value) {
  SetRootConstants(true, parameter, count, values, first_value);
}
void CommandList::SetGraphicsRoot32BitConstants(UINT parameter, UINT count, const void* values,
                                                UINT first_value) {
  SetRootConstants(false, parameter, count, values, first_value);
}

void CommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view, D3D12_CLEAR_FLAGS flags,
                                        FLOAT depth, UINT8 stencil, UINT rectangle_count,
                                        const D3D12_RECT* rectangles) {
  if (!view.ptr) return Fail("a clear has no view");
  // The view's descriptor goes into the command itself, so its place in the heap may be reused
  // after the call. Without rectangles Direct3D 12 clears the whole view, and the pointer may then
  // be null.
  Record(command::ClearDepthStencil{At(view), flags, depth, stencil, rectangle_count},
         std::span(rectangles, rectangle_count));
}

void CommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view, const FLOAT* color,
                                        UINT rectangle_count, const D3D12_RECT* rectangles) {
  if (!view.ptr) return Fail("a clear has no view");
  command::ClearTarget clear{.view = At(view), .count = rectangle_count};
  // A colour always has four components, whatever the format of the view.
  std::copy_n(color, 4, clear.color);
  Record(clear, std::span(rectangles, rectangle_count));
}

void CommandList::ClearUnorderedAccessViewUint(D3D12_GPU_DESCRIPTOR_HANDLE,
                                               D3D12_CPU_DESCRIPTOR_HANDLE, ID3D12Resource*,
                                               const UINT*, UINT, const D3D12_RECT*) {
  Fail("unordered access views cannot be cleared");
}

void CommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) {
  auto* own = static_cast<QueryHeap*>(heap);
  // Occlusion queries that count samples are the one type accepted; binary occlusion and
  // timestamps are refused.
  if (!own || type != D3D12_QUERY_TYPE_OCCLUSION || index >= own->count()) {
    return Fail("a query does not exist");
  }
  Record(command::BeginQuery{own, index});
}

void CommandList::EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT index) {
  auto* own = static_cast<QueryHeap*>(heap);
  // Has the same conditions as BeginQuery, so a pair of calls with equal arguments is either
  // recorded or refused as a whole.
  if (!own || type != D3D12_QUERY_TYPE_OCCLUSION || index >= own->count()) {
    return Fail("a query does not exist");
  }
  Record(command::EndQuery{own, index});
}

void CommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, UINT first,
                                   UINT count, ID3D12Resource* destination,
                                   UINT64 destination_offset) {
  auto* own = static_cast<QueryHeap*>(heap);
  auto* to = static_cast<Resource*>(destination);
  // Each result takes 8 bytes, and their place must be a multiple of 8. In a heap of 16, 4 queries
  // from 12 on are accepted and need 32 bytes; 5 are refused, and the comparison with the rest of
  // the heap avoids a sum that could wrap.
  if (!own || !to || type != D3D12_QUERY_TYPE_OCCLUSION || first > own->count() ||
      count > own->count() - first || destination_offset % sizeof(UINT64) ||
      !IsInside(destination_offset, count * sizeof(UINT64), *to)) {
    return Fail("query results do not exist, or have no place");
  }
  Record(command::ResolveQueries{own, first, count, to, destination_offset});
}

}  // namespace platform::graphics
