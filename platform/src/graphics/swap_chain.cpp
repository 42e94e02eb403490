/*
 * Hands out a ring of textures to draw to and passes each presented one to the queue, to be copied
 * to the window. Present remembers the frame it showed, and the surface can ask for that frame
 * again through the repeater. Both paths meet in Show under one mutex. Resizing first forgets the
 * last frame and drains the queue, then replaces the buffers.
 */
#include "swap_chain.h"

#include <algorithm>

#include "command_queue.h"
#include "device.h"
#include "diagnostics.h"

namespace platform::graphics {

HRESULT SwapChain::Create(CommandQueue& queue, HWND window, const DXGI_SWAP_CHAIN_DESC1& desc,
                          ComPtr<SwapChain>* result) {
  if (desc.SwapEffect != DXGI_SWAP_EFFECT_FLIP_DISCARD || desc.SampleDesc.Count != 1 ||
      desc.Stereo) {
    Explain("a swap chain flips between buffers of one sample");
    return DXGI_ERROR_INVALID_CALL;
  }
  ComPtr<SwapChain> swap_chain = Make<SwapChain>(queue, *window);
  swap_chain->window_ = WindowImages::Create(queue, *window, desc.Scaling);
  // The result is written only after this succeeds; on failure the new swap chain is released
  // here.
  const HRESULT status = swap_chain->CreateBuffers(desc);
  if (FAILED(status)) return status;
  *result = std::move(swap_chain);
  return S_OK;
}

SwapChain::SwapChain(CommandQueue& queue, PresentationSurface& surface)
    : queue_(&queue), surface_(surface) {
  surface_.SetFrameRepeater([this] { RepeatLastFrame(); });
}

SwapChain::~SwapChain() {
  // The repeater holds a bare `this`, so it is taken away before the members go, and before Drain
  // so that it doesn't queue another frame behind it.
  surface_.SetFrameRepeater(nullptr);
  queue_->Drain();
}

// Nothing is drawn to that buffer before another one has been presented.
void SwapChain::RepeatLastFrame() {
  const std::lock_guard lock(present_mutex_);
  if (last_frame_) Show(*last_frame_);
}

HRESULT SwapChain::CreateBuffers(const DXGI_SWAP_CHAIN_DESC1& desc) {
  constexpr UINT kMaximumBuffers = 16;
  if (desc.BufferCount < 2 || desc.BufferCount > kMaximumBuffers) {
    Explain("a swap chain has between 2 and 16 buffers");
    return DXGI_ERROR_INVALID_CALL;
  }
  const D3D12_HEAP_PROPERTIES heap{.Type = D3D12_HEAP_TYPE_DEFAULT};
  const D3D12_RESOURCE_DESC texture{
      .Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
      .Width = desc.Width,
      .Height = desc.Height,
      .DepthOrArraySize = 1,
      .MipLevels = 1,
      .Format = desc.Format,
      .SampleDesc = {1, 0},
      .Flags = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
  };
  // Filled apart from the members, which change only once every buffer exists. During a resize the
  // old and the new set therefore take memory at the same time.
  std::vector<ComPtr<Resource>> buffers(desc.BufferCount);
  for (ComPtr<Resource>& buffer : buffers) {
    const HRESULT status =
        Resource::Create(queue_->device(), heap, D3D12_HEAP_FLAG_NONE, texture, &buffer);
    if (FAILED(status)) return status;
  }
  desc_ = desc;
  buffers_ = std::move(buffers);
  current_ = 0;
  return S_OK;
}

// Frames that wait for the display do so in the queue, which holds back whoever draws the next
// ones.
HRESULT SwapChain::Present(UINT sync_interval, UINT flags) {
  if (sync_interval > 1) return DXGI_ERROR_INVALID_CALL;
  if (FAILED(queue_->device().GetDeviceRemovedReason())) return DXGI_ERROR_DEVICE_REMOVED;
  // Interval 1 gives kAtBlank, whatever the flags. Interval 0 gives kAtOnce with the tearing flag
  // and kNewestAtBlank without it.
  const FrameChange change = sync_interval                        ? FrameChange::kAtBlank
                             : flags & DXGI_PRESENT_ALLOW_TEARING ? FrameChange::kAtOnce
                                                                  : FrameChange::kNewestAtBlank;
  {
    // Remembering and showing share one lock, so a repeat can't queue the older frame after this
    // one.
    const std::lock_guard lock(present_mutex_);
    last_frame_ = {current_, change};
    Show(*last_frame_);
  }
  // With three buffers the index goes 0, 1, 2, 0. It moves on even if there is no window to show
  // the frame in.
  current_ = (current_ + 1) % buffers_.size();
  return S_OK;
}

HRESULT SwapChain::GetBuffer(UINT index, REFIID id, void** surface) {
  if (surface) *surface = nullptr;
  if (index >= buffers_.size()) return DXGI_ERROR_INVALID_CALL;
  return Return(buffers_[index], id, surface);
}

HRESULT SwapChain::ResizeBuffers(UINT buffer_count, UINT width, UINT height, DXGI_FORMAT format,
                                 UINT flags) {
  // Release returns the count that is left, so the pair reads it without changing it. The vector
  // itself holds one reference; 2 or more means that someone else still has the buffer.
  const bool is_used = std::any_of(buffers_.begin(), buffers_.end(), [](const auto& buffer) {
    buffer->AddRef();
    return buffer->Release() > 1;
  });
  if (is_used) {
    Explain("a swap chain is resized while its buffers are in use");
    return DXGI_ERROR_INVALID_CALL;
  }
  {
    const std::lock_guard lock(present_mutex_);
    // The frame is an index into the buffers about to be replaced: index 2 would lie outside after
    // a resize from three to two. Clearing it before Drain also keeps the repeater from queueing
    // more.
    last_frame_.reset();
  }
  queue_->Drain();
  // A count of zero or an unknown format keeps the present value.
  DXGI_SWAP_CHAIN_DESC1 desc = desc_;
  if (buffer_count) desc.BufferCount = buffer_count;
  if (format != DXGI_FORMAT_UNKNOWN) desc.Format = format;
  // Without a size the buffers take the window's.
  VkExtent2D window{desc.Width, desc.Height};
  if (window_) window = window_->SizeFor(window);
  desc.Width = width ? width : window.width;
  desc.Height = height ? height : window.height;
  desc.Flags = flags;
  return CreateBuffers(desc);
}

// Callers hold present_mutex_.
void SwapChain::Show(const Frame& frame) {
  if (window_) queue_->Present(*window_, *buffers_[frame.buffer]->image(), frame.change);
}

}  // namespace platform::graphics
