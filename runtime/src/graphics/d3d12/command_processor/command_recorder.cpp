/*
 * Records into a deferred D3D12 command list while leaving out calls that would set what is
 * already set. The Apply and Bind methods compare their argument with a cached state and write to
 * the list on a change, so the cache stays true as long as that state goes through them. Barriers
 * gather in a queue of their own and reach the list in one call from FlushQueuedBarriers, which
 * has to run before the work that depends on them.
 */
#include "zub/graphics/d3d12/command_recorder.h"

#include <cstring>
#include <utility>

namespace zub::graphics::d3d12 {
namespace {

// Keeps `value`, and tells whether its bytes are new to the list.
template <class T>
bool Change(std::optional<T>& known, const T& value) {
  // An empty optional counts as a change. The comparison is by bytes, so 0.0f and -0.0f differ,
  // while a NaN equals another of the same bits.
  if (known && std::memcmp(&*known, &value, sizeof value) == 0) return false;
  known = value;
  return true;
}

}  // namespace

void CommandRecorder::Reset() {
  list_.Reset();
  // The cache has to be forgotten along with the list, or the first Apply or Bind after a reset
  // could be taken for a repeat and dropped.
  state_ = {};
}

bool CommandRecorder::QueueTransitionBarrier(ID3D12Resource* resource, D3D12_RESOURCE_STATES before,
                                             D3D12_RESOURCE_STATES after, uint32_t subresource) {
  // D3D12 does not accept a transition between equal states, so none is queued, and false tells
  // the caller so.
  if (before == after) return false;
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_TRANSITION,
                       .Flags = D3D12_RESOURCE_BARRIER_FLAG_NONE,
                       .Transition = {resource, subresource, before, after}});
  return true;
}

void CommandRecorder::QueueAliasingBarrier(ID3D12Resource* before, ID3D12Resource* after) {
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_ALIASING,
                       .Flags = D3D12_RESOURCE_BARRIER_FLAG_NONE,
                       .Aliasing = {before, after}});
}

void CommandRecorder::QueueUavBarrier(ID3D12Resource* resource) {
  barriers_.push_back({.Type = D3D12_RESOURCE_BARRIER_TYPE_UAV,
                       .Flags = D3D12_RESOURCE_BARRIER_FLAG_NONE,
                       .UAV = {resource}});
}

void CommandRecorder::FlushQueuedBarriers() {
  if (barriers_.empty()) return;
  list_.ResourceBarrier(barriers_);
  barriers_.clear();
}

void CommandRecorder::ApplyViewport(const D3D12_VIEWPORT& viewport) {
  if (Change(state_.viewport, viewport)) list_.RSSetViewport(viewport);
}

void CommandRecorder::ApplyScissorRect(const D3D12_RECT& rectangle) {
  if (Change(state_.scissor, rectangle)) list_.RSSetScissorRect(rectangle);
}

void CommandRecorder::ApplyBlendFactor(const std::array<float, 4>& blend_factor) {
  if (Change(state_.blend_factor, blend_factor)) list_.OMSetBlendFactor(blend_factor);
}

void CommandRecorder::ApplyStencilReference(uint32_t reference) {
  if (Change(state_.stencil_reference, reference)) list_.OMSetStencilRef(reference);
}

void CommandRecorder::ApplyPrimitiveTopology(D3D12_PRIMITIVE_TOPOLOGY topology) {
  if (std::exchange(state_.topology, topology) != topology) list_.IASetPrimitiveTopology(topology);
}

void CommandRecorder::BindInternalPipeline(ID3D12PipelineState* pipeline) {
  if (std::exchange(state_.internal_pipeline, pipeline) == pipeline) return;
  // Both kinds of pipeline fill the same slot of the list, so binding one forgets the other. After
  // internal A, guest B and A again, the second A is recorded, because B has cleared the cached
  // one.
  state_.guest_pipeline = nullptr;
  list_.SetPipelineState(pipeline);
}

void CommandRecorder::BindGuestPipeline(const std::atomic<ID3D12PipelineState*>& pipeline) {
  // This compares the address of the atomic and not the pipeline in it, which may still change
  // before the list is replayed.
  if (std::exchange(state_.guest_pipeline, &pipeline) == &pipeline) return;
  state_.internal_pipeline = nullptr;
  list_.SetPipelineStateByReference(pipeline);
}

void CommandRecorder::BindDescriptorHeaps(ID3D12DescriptorHeap* view_heap,
                                          ID3D12DescriptorHeap* sampler_heap) {
  if (state_.view_heap == view_heap && state_.sampler_heap == sampler_heap) return;
  state_.view_heap = view_heap;
  state_.sampler_heap = sampler_heap;
  // Setting heaps leaves every table undefined, also those in a heap that stays.
  state_.known_root_arguments = 0;
  list_.SetDescriptorHeaps(view_heap, sampler_heap);
}

void CommandRecorder::BindInternalGraphicsRootSignature(ID3D12RootSignature* root_signature) {
  BindGuestRootSignature(root_signature);
  // Cleared here too, since the call above returns early when the signature is already bound and
  // would then leave the arguments marked as known.
  state_.known_root_arguments = 0;
}

void CommandRecorder::BindGuestRootSignature(ID3D12RootSignature* root_signature) {
  if (std::exchange(state_.root_signature, root_signature) == root_signature) return;
  // A new root signature leaves the root arguments of the old one undefined, so they have to be
  // set again.
  state_.known_root_arguments = 0;
  list_.SetGraphicsRootSignature(root_signature);
}

}  // namespace zub::graphics::d3d12
