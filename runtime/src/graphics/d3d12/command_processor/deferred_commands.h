// The commands of a deferred command list: what each keeps, and the call that it becomes.
//
// Where one has a `count`, as many items follow it in the stream.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <tuple>

#include "platform/d3d12.h"

namespace zub::graphics::d3d12::deferred {

using List = ID3D12GraphicsCommandList;

// What the commands are played into.
struct Target {
  // A null pipeline is not passed to D3D12, which leaves the former one set there. The flag makes
  // up for this by holding back draws and dispatches, so that they don't run with the wrong
  // pipeline.
  void SetPipeline(ID3D12PipelineState* pipeline) {
    has_pipeline = pipeline != nullptr;
    if (pipeline) list.SetPipelineState(pipeline);
  }

  List& list;
  // Null where the newer interface is not to be had; commands that need it check this.
  ID3D12GraphicsCommandList1* list1;
  bool has_pipeline = false;
};

// Finds the items that Append has copied behind the command. `Item` must be the type that was
// recorded, and the size of the command must be a multiple of its alignment.
template <class Item, class Command>
const Item* ItemsAfter(const Command* command) {
  return reinterpret_cast<const Item*>(command + 1);
}

// The rectangles after a command. A command without any means the whole view.
template <class Command>
const D3D12_RECT* RectanglesAfter(const Command* command) {
  return command->count ? ItemsAfter<D3D12_RECT>(command) : nullptr;
}

// A call that takes nothing but its fields, in their order.
template <auto kCall>
struct Plain;

// Takes the argument types from the signature of the D3D12 method, so values are converted when
// recorded and not in the replay. Pointers are kept as they are, which makes this unfit for
// methods that take arrays or structs by address.
template <class... Arguments, void (List::*kCall)(Arguments...)>
struct Plain<kCall> {
  explicit Plain(Arguments... arguments) : arguments(arguments...) {}

  void Replay(Target& to) const {
    std::apply([&](Arguments... each) { (to.list.*kCall)(each...); }, arguments);
  }

  std::tuple<Arguments...> arguments;
};

// A call that is left out while there is no pipeline.
template <auto kCall>
struct Work : Plain<kCall> {
  using Plain<kCall>::Plain;

  // Whether there is a pipeline is decided in the replay, since one bound by reference may have
  // been null while recording.
  void Replay(Target& to) const {
    if (to.has_pipeline) Plain<kCall>::Replay(to);
  }
};

struct ClearDepthStencil {
  void Replay(Target& to) const {
    to.list.ClearDepthStencilView(view, flags, depth, stencil, count, RectanglesAfter(this));
  }

  D3D12_CPU_DESCRIPTOR_HANDLE view;
  D3D12_CLEAR_FLAGS flags;
  float depth;
  uint8_t stencil;
  uint32_t count;
};

struct ClearRenderTarget {
  void Replay(Target& to) const {
    to.list.ClearRenderTargetView(view, color.data(), count, RectanglesAfter(this));
  }

  D3D12_CPU_DESCRIPTOR_HANDLE view;
  std::array<float, 4> color;
  uint32_t count;
};

struct ClearUnorderedAccess {
  // The array is part of the command, so the pointer passed here stays good for the length of the
  // call.
  void Replay(Target& to) const {
    to.list.ClearUnorderedAccessViewUint(view_in_current_heap, view, resource, values.data(), count,
                                         RectanglesAfter(this));
  }

  D3D12_GPU_DESCRIPTOR_HANDLE view_in_current_heap;
  D3D12_CPU_DESCRIPTOR_HANDLE view;
  ID3D12Resource* resource;
  std::array<uint32_t, 4> values;
  uint32_t count;
};

struct CopySubresource {
  void Replay(Target& to) const {
    to.list.CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
  }

  D3D12_TEXTURE_COPY_LOCATION destination;
  D3D12_TEXTURE_COPY_LOCATION source;
};

struct CopyRegion {
  void Replay(Target& to) const {
    // D3D12 takes null for the whole source, so the box is passed only if one was recorded.
    to.list.CopyTextureRegion(&destination, x, y, z, &source, has_box ? &box : nullptr);
  }

  D3D12_TEXTURE_COPY_LOCATION destination;
  uint32_t x, y, z;
  D3D12_TEXTURE_COPY_LOCATION source;
  D3D12_BOX box;
  bool has_box;
};

struct IndexBuffer {
  void Replay(Target& to) const {
    // D3D12 takes null to unbind the index buffer.
    to.list.IASetIndexBuffer(view.Format != DXGI_FORMAT_UNKNOWN ? &view : nullptr);
  }

  D3D12_INDEX_BUFFER_VIEW view;
};

struct VertexBuffers {
  void Replay(Target& to) const {
    to.list.IASetVertexBuffers(start_slot, count, ItemsAfter<D3D12_VERTEX_BUFFER_VIEW>(this));
  }

  uint32_t start_slot;
  uint32_t count;
};

struct BlendFactor {
  void Replay(Target& to) const { to.list.OMSetBlendFactor(factor.data()); }

  std::array<float, 4> factor;
};

struct RenderTargets {
  // `render_targets` may hold fewer handles than the count says: for a single handle to a range,
  // only the first is filled.
  void Replay(Target& to) const {
    to.list.OMSetRenderTargets(render_target_count, render_targets.data(), single_handle_to_range,
                               has_depth_stencil ? &depth_stencil : nullptr);
  }

  uint8_t render_target_count;
  bool single_handle_to_range;
  bool has_depth_stencil;
  std::array<D3D12_CPU_DESCRIPTOR_HANDLE, D3D12_SIMULTANEOUS_RENDER_TARGET_COUNT> render_targets;
  D3D12_CPU_DESCRIPTOR_HANDLE depth_stencil;
};

// The alignment pads the 4 bytes of the count to 8 on a 64-bit build, so that the barriers, which
// hold pointers, start on their own boundary.
struct alignas(D3D12_RESOURCE_BARRIER) Barriers {
  void Replay(Target& to) const {
    to.list.ResourceBarrier(count, ItemsAfter<D3D12_RESOURCE_BARRIER>(this));
  }

  uint32_t count;
};

struct Scissor {
  void Replay(Target& to) const { to.list.RSSetScissorRects(1, &rectangle); }

  D3D12_RECT rectangle;
};

struct Viewport {
  void Replay(Target& to) const { to.list.RSSetViewports(1, &viewport); }

  D3D12_VIEWPORT viewport;
};

template <auto kCall>
struct RootConstants {
  void Replay(Target& to) const {
    (to.list.*kCall)(parameter, count, ItemsAfter<std::byte>(this), first_value);
  }

  uint32_t parameter;
  uint32_t count;
  uint32_t first_value;
};

struct Heaps {
  void Replay(Target& to) const {
    // The heaps that exist must come first in the array. With only a sampler heap, it takes the
    // first place and the count is 1; with only a view heap, the null behind it is not counted;
    // with neither, the count is 0.
    ID3D12DescriptorHeap* const heaps[] = {view_heap ? view_heap : sampler_heap, sampler_heap};
    to.list.SetDescriptorHeaps((view_heap != nullptr) + (sampler_heap != nullptr), heaps);
  }

  ID3D12DescriptorHeap* view_heap;
  ID3D12DescriptorHeap* sampler_heap;
};

struct Pipeline {
  void Replay(Target& to) const { to.SetPipeline(pipeline); }

  ID3D12PipelineState* pipeline;
};

struct PipelineByReference {
  // Loads the atomic at this moment. If it still holds null, the work up to the next pipeline is
  // left out.
  void Replay(Target& to) const { to.SetPipeline(*pipeline); }

  const std::atomic<ID3D12PipelineState*>* pipeline;
};

struct SamplePositions {
  void Replay(Target& to) const {
    if (!to.list1) return;
    // The D3D12 method takes a pointer to non-const, although the positions are only input.
    auto* positions = const_cast<D3D12_SAMPLE_POSITION*>(ItemsAfter<D3D12_SAMPLE_POSITION>(this));
    // With both numbers zero, null is passed, which brings back the standard sample positions.
    to.list1->SetSamplePositions(samples_per_pixel, pixel_count,
                                 samples_per_pixel && pixel_count ? positions : nullptr);
  }

  uint32_t samples_per_pixel;
  uint32_t pixel_count;  // the positions of all their samples follow
};

template <auto kCall>
struct Text {
  // Passed as the metadata argument, to tell that the text has one byte for each character.
  static constexpr uint32_t kOneByteText = 1;

  // The size covers the terminating zero: a text of 4 characters has a count of 4 and is passed as
  // 5 bytes.
  void Replay(Target& to) const {
    (to.list.*kCall)(kOneByteText, ItemsAfter<char>(this), count + 1);
  }

  uint32_t count;  // without the terminating zero, which follows too
};

}  // namespace zub::graphics::d3d12::deferred
