#include "zub/graphics/d3d12/deferred_command_list.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

#include "zub/core/bits.h"

namespace zub::graphics::d3d12 {

enum class DeferredCommandList::Command : uint32_t {
  kClearDepthStencilView,
  kClearRenderTargetView,
  kClearUnorderedAccessViewUint,
  kCopyBufferRegion,
  kCopyResource,
  kCopyTexture,
  kCopyTextureRegion,
  kDispatch,
  kDrawIndexedInstanced,
  kDrawInstanced,
  kBeginQuery,
  kEndQuery,
  kResolveQueryData,
  kIASetIndexBuffer,
  kIASetPrimitiveTopology,
  kIASetVertexBuffers,
  kOMSetBlendFactor,
  kOMSetRenderTargets,
  kOMSetStencilRef,
  kResourceBarrier,
  kRSSetScissorRect,
  kRSSetViewport,
  kSetComputeRoot32BitConstants,
  kSetGraphicsRoot32BitConstants,
  kSetComputeRootConstantBufferView,
  kSetGraphicsRootConstantBufferView,
  kSetComputeRootDescriptorTable,
  kSetGraphicsRootDescriptorTable,
  kSetComputeRootShaderResourceView,
  kSetGraphicsRootShaderResourceView,
  kSetComputeRootSignature,
  kSetGraphicsRootSignature,
  kSetComputeRootUnorderedAccessView,
  kSetGraphicsRootUnorderedAccessView,
  kSetDescriptorHeaps,
  kSetPipelineState,
  kSetPipelineStateByReference,
  kSetSamplePositions,
  kBeginEvent,
  kEndEvent,
  kSetMarker,
};

namespace {

// The payloads. Where one has a `count`, as many items follow it.

struct ClearDepthStencilCall {
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  D3D12_CLEAR_FLAGS flags;
  float depth;
  uint8_t stencil;
  uint32_t count;
};
struct ClearRenderTargetCall {
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  std::array<float, 4> color;
  uint32_t count;
};
struct ClearUnorderedAccessCall {
  D3D12_GPU_DESCRIPTOR_HANDLE view_in_current_heap;
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  ID3D12Resource* resource;
  std::array<uint32_t, 4> values;
  uint32_t count;
};
struct CopyBufferCall {
  ID3D12Resource* destination;
  uint64_t destination_offset;
  ID3D12Resource* source;
  uint64_t source_offset;
  uint64_t size;
};
struct CopyResourceCall {
  ID3D12Resource* destination;
  ID3D12Resource* source;
};
struct CopyTextureCall {
  D3D12_TEXTURE_COPY_LOCATION destination;
  D3D12_TEXTURE_COPY_LOCATION source;
};
struct CopyTextureRegionCall {
  D3D12_TEXTURE_COPY_LOCATION destination;
  uint32_t x, y, z;
  D3D12_TEXTURE_COPY_LOCATION source;
  D3D12_BOX box;
  bool has_box;
};
struct DispatchCall {
  uint32_t x, y, z;
};
struct DrawIndexedCall {
  uint32_t index_count;
  uint32_t instance_count;
  uint32_t start_index;
  int32_t base_vertex;
  uint32_t start_instance;
};
struct DrawCall {
  uint32_t vertex_count;
  uint32_t instance_count;
  uint32_t start_vertex;
  uint32_t start_instance;
};
struct QueryCall {
  ID3D12QueryHeap* heap;
  D3D12_QUERY_TYPE type;
  uint32_t index;
};
struct ResolveQueryCall {
  ID3D12QueryHeap* heap;
  D3D12_QUERY_TYPE type;
  uint32_t first;
  uint32_t query_count;
  ID3D12Resource* destination;
  uint64_t destination_offset;
};
struct VertexBuffersCall {
  uint32_t start_slot;
  uint32_t count;
};
struct RenderTargetsCall {
  uint8_t render_target_count;
  bool single_handle_to_range;
  bool has_depth_stencil;
  std::array<D3D12_CPU_DESCRIPTOR_HANDLE, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> render_targets;
  D3D12_CPU_DESCRIPTOR_HANDLE depth_stencil;
};
struct alignas(D3D12_RESOURCE_BARRIER) BarriersCall {
  uint32_t count;
};
struct RootConstantsCall {
  uint32_t parameter;
  uint32_t count;
  uint32_t first_value;
};
struct RootArgumentCall {
  uint32_t parameter;
  uint64_t value;  // an address, or a descriptor's handle
};
struct DescriptorHeapsCall {
  ID3D12DescriptorHeap* view_heap;
  ID3D12DescriptorHeap* sampler_heap;
};
struct SamplePositionsCall {
  uint32_t samples_per_pixel;
  uint32_t pixel_count;  // the positions of all their samples follow
};
struct TextCall {
  uint32_t count;  // without the terminating zero, which follows too
};

constexpr uint32_t kOneByteText = 1;

template <class T>
uint32_t Count(std::span<const T> items) {
  return static_cast<uint32_t>(items.size());
}

template <class T>
std::array<T, 4> ToArray(std::span<const T, 4> items) {
  return {items[0], items[1], items[2], items[3]};
}

template <class Payload>
const Payload& As(const void* payload) {
  return *static_cast<const Payload*>(payload);
}

template <class Item, class Payload>
const Item* ItemsAfter(const Payload& payload) {
  return reinterpret_cast<const Item*>(&payload + 1);
}

// None at all means the whole view.
template <class Payload>
const D3D12_RECT* Rectangles(const Payload& payload) {
  return payload.count ? ItemsAfter<D3D12_RECT>(payload) : nullptr;
}

}  // namespace

DeferredCommandList::DeferredCommandList(size_t initial_capacity) {
  stream_.reserve(initial_capacity / sizeof(uint64_t));
}

void* DeferredCommandList::AppendCommand(Command command, size_t payload_size) {
  const size_t words = (payload_size + sizeof(uint64_t) - 1) / sizeof(uint64_t);
  stream_.push_back(static_cast<uint32_t>(command) | uint64_t{words} << 32);
  for (size_t i = 0; i < words; ++i) stream_.push_back(0);
  return stream_.data() + stream_.size() - words;
}

template <class Payload, class Item>
void DeferredCommandList::Append(Command command, const Payload& payload,
                                 std::span<const Item> items) {
  auto* stored = new (AppendCommand(command, sizeof payload + items.size_bytes())) Payload(payload);
  std::ranges::copy(items, reinterpret_cast<Item*>(stored + 1));
}

void DeferredCommandList::AppendText(Command command, std::string_view text) {
  auto* stored = new (AppendCommand(command, sizeof(TextCall) + text.size() + 1))
      TextCall{static_cast<uint32_t>(text.size())};
  std::ranges::copy(text, reinterpret_cast<char*>(stored + 1));
}

void DeferredCommandList::ClearDepthStencilView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                D3D12_CLEAR_FLAGS flags, float depth,
                                                uint8_t stencil,
                                                std::span<const D3D12_RECT> rectangles) {
  Append(Command::kClearDepthStencilView,
         ClearDepthStencilCall{view, flags, depth, stencil, Count(rectangles)}, rectangles);
}

void DeferredCommandList::ClearRenderTargetView(D3D12_CPU_DESCRIPTOR_HANDLE view,
                                                std::span<const float, 4> color,
                                                std::span<const D3D12_RECT> rectangles) {
  Append(Command::kClearRenderTargetView,
         ClearRenderTargetCall{view, ToArray(color), Count(rectangles)}, rectangles);
}

void DeferredCommandList::ClearUnorderedAccessViewUint(
    D3D12_GPU_DESCRIPTOR_HANDLE view_in_current_heap, D3D12_CPU_DESCRIPTOR_HANDLE view,
    ID3D12Resource* resource, std::span<const uint32_t, 4> values,
    std::span<const D3D12_RECT> rectangles) {
  Append(Command::kClearUnorderedAccessViewUint,
         ClearUnorderedAccessCall{view_in_current_heap, view, resource, ToArray(values),
                                  Count(rectangles)},
         rectangles);
}

void DeferredCommandList::CopyBufferRegion(ID3D12Resource* destination, uint64_t destination_offset,
                                           ID3D12Resource* source, uint64_t source_offset,
                                           uint64_t size) {
  Append(Command::kCopyBufferRegion,
         CopyBufferCall{destination, destination_offset, source, source_offset, size});
}

void DeferredCommandList::CopyResource(ID3D12Resource* destination, ID3D12Resource* source) {
  Append(Command::kCopyResource, CopyResourceCall{destination, source});
}

void DeferredCommandList::CopyTexture(const D3D12_TEXTURE_COPY_LOCATION& destination,
                                      const D3D12_TEXTURE_COPY_LOCATION& source) {
  Append(Command::kCopyTexture, CopyTextureCall{destination, source});
}

void DeferredCommandList::CopyTextureRegion(const D3D12_TEXTURE_COPY_LOCATION& destination,
                                            uint32_t x, uint32_t y, uint32_t z,
                                            const D3D12_TEXTURE_COPY_LOCATION& source,
                                            const D3D12_BOX* source_box) {
  Append(Command::kCopyTextureRegion,
         CopyTextureRegionCall{destination, x, y, z, source, source_box ? *source_box : D3D12_BOX{},
                               source_box != nullptr});
}

void DeferredCommandList::Dispatch(uint32_t groups_x, uint32_t groups_y, uint32_t groups_z) {
  Append(Command::kDispatch, DispatchCall{groups_x, groups_y, groups_z});
}

void DeferredCommandList::DrawIndexedInstanced(uint32_t index_count, uint32_t instance_count,
                                               uint32_t start_index, int32_t base_vertex,
                                               uint32_t start_instance) {
  Append(Command::kDrawIndexedInstanced,
         DrawIndexedCall{index_count, instance_count, start_index, base_vertex, start_instance});
}

void DeferredCommandList::DrawInstanced(uint32_t vertex_count, uint32_t instance_count,
                                        uint32_t start_vertex, uint32_t start_instance) {
  Append(Command::kDrawInstanced,
         DrawCall{vertex_count, instance_count, start_vertex, start_instance});
}

void DeferredCommandList::BeginQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index) {
  Append(Command::kBeginQuery, QueryCall{heap, type, index});
}

void DeferredCommandList::EndQuery(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type, uint32_t index) {
  Append(Command::kEndQuery, QueryCall{heap, type, index});
}

void DeferredCommandList::ResolveQueryData(ID3D12QueryHeap* heap, D3D12_QUERY_TYPE type,
                                           uint32_t first, uint32_t count,
                                           ID3D12Resource* destination,
                                           uint64_t destination_offset) {
  Append(Command::kResolveQueryData,
         ResolveQueryCall{heap, type, first, count, destination, destination_offset});
}

void DeferredCommandList::IASetIndexBuffer(const D3D12_INDEX_BUFFER_VIEW& view) {
  Append(Command::kIASetIndexBuffer, view);
}

void DeferredCommandList::IASetPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  Append(Command::kIASetPrimitiveTopology, topology);
}

void DeferredCommandList::IASetVertexBuffers(uint32_t start_slot,
                                             std::span<const D3D12_VERTEX_BUFFER_VIEW> views) {
  Append(Command::kIASetVertexBuffers, VertexBuffersCall{start_slot, Count(views)}, views);
}

void DeferredCommandList::OMSetBlendFactor(std::span<const float, 4> blend_factor) {
  Append(Command::kOMSetBlendFactor, ToArray(blend_factor));
}

void DeferredCommandList::OMSetRenderTargets(uint32_t count,
                                             const D3D12_CPU_DESCRIPTOR_HANDLE* render_targets,
                                             bool single_handle_to_range,
                                             const D3D12_CPU_DESCRIPTOR_HANDLE* depth_stencil) {
  RenderTargetsCall call{
      static_cast<uint8_t>(count), single_handle_to_range, depth_stencil != nullptr, {}, {}};
  std::copy_n(render_targets, single_handle_to_range ? std::min(count, 1u) : count,
              call.render_targets.begin());
  if (depth_stencil) call.depth_stencil = *depth_stencil;
  Append(Command::kOMSetRenderTargets, call);
}

void DeferredCommandList::OMSetStencilRef(uint32_t reference) {
  Append(Command::kOMSetStencilRef, reference);
}

void DeferredCommandList::ResourceBarrier(std::span<const D3D12_RESOURCE_BARRIER> barriers) {
  Append(Command::kResourceBarrier, BarriersCall{Count(barriers)}, barriers);
}

void DeferredCommandList::RSSetScissorRect(const D3D12_RECT& rectangle) {
  Append(Command::kRSSetScissorRect, rectangle);
}

void DeferredCommandList::RSSetViewport(const D3D12_VIEWPORT& viewport) {
  Append(Command::kRSSetViewport, viewport);
}

void DeferredCommandList::SetComputeRoot32BitConstants(uint32_t parameter, uint32_t count,
                                                       const void* values, uint32_t first_value) {
  Append(Command::kSetComputeRoot32BitConstants, RootConstantsCall{parameter, count, first_value},
         std::span(static_cast<const std::byte*>(values), count * sizeof(uint32_t)));
}

void DeferredCommandList::SetGraphicsRoot32BitConstants(uint32_t parameter, uint32_t count,
                                                        const void* values, uint32_t first_value) {
  Append(Command::kSetGraphicsRoot32BitConstants, RootConstantsCall{parameter, count, first_value},
         std::span(static_cast<const std::byte*>(values), count * sizeof(uint32_t)));
}

void DeferredCommandList::SetComputeRootConstantBufferView(uint32_t parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Command::kSetComputeRootConstantBufferView, RootArgumentCall{parameter, address});
}

void DeferredCommandList::SetGraphicsRootConstantBufferView(uint32_t parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Command::kSetGraphicsRootConstantBufferView, RootArgumentCall{parameter, address});
}

void DeferredCommandList::SetComputeRootDescriptorTable(uint32_t parameter,
                                                        D3D12_GPU_DESCRIPTOR_HANDLE base) {
  Append(Command::kSetComputeRootDescriptorTable, RootArgumentCall{parameter, base.ptr});
}

void DeferredCommandList::SetGraphicsRootDescriptorTable(uint32_t parameter,
                                                         D3D12_GPU_DESCRIPTOR_HANDLE base) {
  Append(Command::kSetGraphicsRootDescriptorTable, RootArgumentCall{parameter, base.ptr});
}

void DeferredCommandList::SetComputeRootShaderResourceView(uint32_t parameter,
                                                           D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Command::kSetComputeRootShaderResourceView, RootArgumentCall{parameter, address});
}

void DeferredCommandList::SetGraphicsRootShaderResourceView(uint32_t parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Command::kSetGraphicsRootShaderResourceView, RootArgumentCall{parameter, address});
}

void DeferredCommandList::SetComputeRootSignature(ID3D12RootSignature* root_signature) {
  Append(Command::kSetComputeRootSignature, root_signature);
}

void DeferredCommandList::SetGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  Append(Command::kSetGraphicsRootSignature, root_signature);
}

void DeferredCommandList::SetComputeRootUnorderedAccessView(uint32_t parameter,
                                                            D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Command::kSetComputeRootUnorderedAccessView, RootArgumentCall{parameter, address});
}

void DeferredCommandList::SetGraphicsRootUnorderedAccessView(uint32_t parameter,
                                                             D3D12_GPU_VIRTUAL_ADDRESS address) {
  Append(Command::kSetGraphicsRootUnorderedAccessView, RootArgumentCall{parameter, address});
}

void DeferredCommandList::SetDescriptorHeaps(ID3D12DescriptorHeap* view_heap,
                                             ID3D12DescriptorHeap* sampler_heap) {
  Append(Command::kSetDescriptorHeaps, DescriptorHeapsCall{view_heap, sampler_heap});
}

void DeferredCommandList::SetPipelineState(ID3D12PipelineState* pipeline) {
  Append(Command::kSetPipelineState, pipeline);
}

void DeferredCommandList::SetPipelineStateByReference(
    const std::atomic<ID3D12PipelineState*>& pipeline) {
  Append(Command::kSetPipelineStateByReference, &pipeline);
}

void DeferredCommandList::SetSamplePositions(uint32_t samples_per_pixel, uint32_t pixel_count,
                                             const D3D12_SAMPLE_POSITION* positions) {
  Append(Command::kSetSamplePositions, SamplePositionsCall{samples_per_pixel, pixel_count},
         std::span(positions, samples_per_pixel * pixel_count));
}

void DeferredCommandList::BeginEvent(std::string_view text) {
  AppendText(Command::kBeginEvent, text);
}

void DeferredCommandList::EndEvent() { AppendCommand(Command::kEndEvent, 0); }

void DeferredCommandList::SetMarker(std::string_view text) {
  AppendText(Command::kSetMarker, text);
}

void DeferredCommandList::Execute(ID3D12GraphicsCommandList& list,
                                  ID3D12GraphicsCommandList1* list1) const {
  ID3D12PipelineState* pipeline = nullptr;
  for (size_t at = 0; at < stream_.size(); at += 1 + HighHalf(stream_[at])) {
    const void* payload = stream_.data() + at + 1;
    switch (static_cast<Command>(LowHalf(stream_[at]))) {
      case Command::kClearDepthStencilView: {
        const auto& call = As<ClearDepthStencilCall>(payload);
        list.ClearDepthStencilView(call.view, call.flags, call.depth, call.stencil, call.count,
                                   Rectangles(call));
        break;
      }
      case Command::kClearRenderTargetView: {
        const auto& call = As<ClearRenderTargetCall>(payload);
        list.ClearRenderTargetView(call.view, call.color.data(), call.count, Rectangles(call));
        break;
      }
      case Command::kClearUnorderedAccessViewUint: {
        const auto& call = As<ClearUnorderedAccessCall>(payload);
        list.ClearUnorderedAccessViewUint(call.view_in_current_heap, call.view, call.resource,
                                          call.values.data(), call.count, Rectangles(call));
        break;
      }
      case Command::kCopyBufferRegion: {
        const auto& call = As<CopyBufferCall>(payload);
        list.CopyBufferRegion(call.destination, call.destination_offset, call.source,
                              call.source_offset, call.size);
        break;
      }
      case Command::kCopyResource: {
        const auto& call = As<CopyResourceCall>(payload);
        list.CopyResource(call.destination, call.source);
        break;
      }
      case Command::kCopyTexture: {
        const auto& call = As<CopyTextureCall>(payload);
        list.CopyTextureRegion(&call.destination, 0, 0, 0, &call.source, nullptr);
        break;
      }
      case Command::kCopyTextureRegion: {
        const auto& call = As<CopyTextureRegionCall>(payload);
        list.CopyTextureRegion(&call.destination, call.x, call.y, call.z, &call.source,
                               call.has_box ? &call.box : nullptr);
        break;
      }
      case Command::kDispatch: {
        const auto& call = As<DispatchCall>(payload);
        if (pipeline) list.Dispatch(call.x, call.y, call.z);
        break;
      }
      case Command::kDrawIndexedInstanced: {
        const auto& call = As<DrawIndexedCall>(payload);
        if (!pipeline) break;
        list.DrawIndexedInstanced(call.index_count, call.instance_count, call.start_index,
                                  call.base_vertex, call.start_instance);
        break;
      }
      case Command::kDrawInstanced: {
        const auto& call = As<DrawCall>(payload);
        if (!pipeline) break;
        list.DrawInstanced(call.vertex_count, call.instance_count, call.start_vertex,
                           call.start_instance);
        break;
      }
      case Command::kBeginQuery: {
        const auto& call = As<QueryCall>(payload);
        list.BeginQuery(call.heap, call.type, call.index);
        break;
      }
      case Command::kEndQuery: {
        const auto& call = As<QueryCall>(payload);
        list.EndQuery(call.heap, call.type, call.index);
        break;
      }
      case Command::kResolveQueryData: {
        const auto& call = As<ResolveQueryCall>(payload);
        list.ResolveQueryData(call.heap, call.type, call.first, call.query_count, call.destination,
                              call.destination_offset);
        break;
      }
      case Command::kIASetIndexBuffer: {
        const auto& call = As<D3D12_INDEX_BUFFER_VIEW>(payload);
        list.IASetIndexBuffer(call.Format != DXGI_FORMAT_UNKNOWN ? &call : nullptr);
        break;
      }
      case Command::kIASetPrimitiveTopology:
        list.IASetPrimitiveTopology(As<D3D12_PRIMITIVE_TOPOLOGY>(payload));
        break;
      case Command::kIASetVertexBuffers: {
        const auto& call = As<VertexBuffersCall>(payload);
        list.IASetVertexBuffers(call.start_slot, call.count,
                                ItemsAfter<D3D12_VERTEX_BUFFER_VIEW>(call));
        break;
      }
      case Command::kOMSetBlendFactor:
        list.OMSetBlendFactor(As<std::array<float, 4>>(payload).data());
        break;
      case Command::kOMSetRenderTargets: {
        const auto& call = As<RenderTargetsCall>(payload);
        list.OMSetRenderTargets(call.render_target_count, call.render_targets.data(),
                                call.single_handle_to_range,
                                call.has_depth_stencil ? &call.depth_stencil : nullptr);
        break;
      }
      case Command::kOMSetStencilRef:
        list.OMSetStencilRef(As<uint32_t>(payload));
        break;
      case Command::kResourceBarrier: {
        const auto& call = As<BarriersCall>(payload);
        list.ResourceBarrier(call.count, ItemsAfter<D3D12_RESOURCE_BARRIER>(call));
        break;
      }
      case Command::kRSSetScissorRect:
        list.RSSetScissorRects(1, &As<D3D12_RECT>(payload));
        break;
      case Command::kRSSetViewport:
        list.RSSetViewports(1, &As<D3D12_VIEWPORT>(payload));
        break;
      case Command::kSetComputeRoot32BitConstants: {
        const auto& call = As<RootConstantsCall>(payload);
        list.SetComputeRoot32BitConstants(call.parameter, call.count, ItemsAfter<std::byte>(call),
                                          call.first_value);
        break;
      }
      case Command::kSetGraphicsRoot32BitConstants: {
        const auto& call = As<RootConstantsCall>(payload);
        list.SetGraphicsRoot32BitConstants(call.parameter, call.count, ItemsAfter<std::byte>(call),
                                           call.first_value);
        break;
      }
      case Command::kSetComputeRootConstantBufferView: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetComputeRootConstantBufferView(call.parameter, call.value);
        break;
      }
      case Command::kSetGraphicsRootConstantBufferView: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetGraphicsRootConstantBufferView(call.parameter, call.value);
        break;
      }
      case Command::kSetComputeRootDescriptorTable: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetComputeRootDescriptorTable(call.parameter, {call.value});
        break;
      }
      case Command::kSetGraphicsRootDescriptorTable: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetGraphicsRootDescriptorTable(call.parameter, {call.value});
        break;
      }
      case Command::kSetComputeRootShaderResourceView: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetComputeRootShaderResourceView(call.parameter, call.value);
        break;
      }
      case Command::kSetGraphicsRootShaderResourceView: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetGraphicsRootShaderResourceView(call.parameter, call.value);
        break;
      }
      case Command::kSetComputeRootSignature:
        list.SetComputeRootSignature(As<ID3D12RootSignature*>(payload));
        break;
      case Command::kSetGraphicsRootSignature:
        list.SetGraphicsRootSignature(As<ID3D12RootSignature*>(payload));
        break;
      case Command::kSetComputeRootUnorderedAccessView: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetComputeRootUnorderedAccessView(call.parameter, call.value);
        break;
      }
      case Command::kSetGraphicsRootUnorderedAccessView: {
        const auto& call = As<RootArgumentCall>(payload);
        list.SetGraphicsRootUnorderedAccessView(call.parameter, call.value);
        break;
      }
      case Command::kSetDescriptorHeaps: {
        const auto& call = As<DescriptorHeapsCall>(payload);
        ID3D12DescriptorHeap* heaps[2] = {};
        uint32_t count = 0;
        if (call.view_heap) heaps[count++] = call.view_heap;
        if (call.sampler_heap) heaps[count++] = call.sampler_heap;
        list.SetDescriptorHeaps(count, heaps);
        break;
      }
      case Command::kSetPipelineState:
        pipeline = As<ID3D12PipelineState*>(payload);
        if (pipeline) list.SetPipelineState(pipeline);
        break;
      case Command::kSetPipelineStateByReference:
        pipeline = As<const std::atomic<ID3D12PipelineState*>*>(payload)->load();
        if (pipeline) list.SetPipelineState(pipeline);
        break;
      case Command::kSetSamplePositions: {
        const auto& call = As<SamplePositionsCall>(payload);
        if (!list1) break;
        auto* positions =
            const_cast<D3D12_SAMPLE_POSITION*>(ItemsAfter<D3D12_SAMPLE_POSITION>(call));
        list1->SetSamplePositions(call.samples_per_pixel, call.pixel_count,
                                  call.samples_per_pixel && call.pixel_count ? positions : nullptr);
        break;
      }
      case Command::kBeginEvent: {
        const auto& call = As<TextCall>(payload);
        list.BeginEvent(kOneByteText, ItemsAfter<char>(call), call.count + 1);
        break;
      }
      case Command::kEndEvent:
        list.EndEvent();
        break;
      case Command::kSetMarker: {
        const auto& call = As<TextCall>(payload);
        list.SetMarker(kOneByteText, ItemsAfter<char>(call), call.count + 1);
        break;
      }
    }
  }
}

}  // namespace zub::graphics::d3d12
