// Swap chains. Their buffers are textures like any other: a frame is copied to the window when it
// is presented, so that no window server decides which buffer comes next, and without one the
// frames can still be read.
#pragma once

#include <mutex>
#include <optional>
#include <vector>

#include "com_object.h"
#include "platform/dxgi.h"
#include "platform/ranked_mutex.h"
#include "resource.h"
#include "window_images.h"

namespace platform::graphics {

class CommandQueue;

class SwapChain final : public ComObject<IDXGISwapChain3, IDXGISwapChain1> {
 public:
  static HRESULT Create(CommandQueue& queue, HWND window, const DXGI_SWAP_CHAIN_DESC1& desc,
                        ComPtr<SwapChain>* swap_chain);

  SwapChain(CommandQueue& queue, PresentationSurface& surface);

  HRESULT Present(UINT sync_interval, UINT flags) override;
  HRESULT GetBuffer(UINT index, REFIID id, void** surface) override;
  HRESULT ResizeBuffers(UINT buffer_count, UINT width, UINT height, DXGI_FORMAT format,
                        UINT flags) override;
  UINT GetCurrentBackBufferIndex() override { return current_; }

 private:
  struct Frame {
    UINT buffer;
    FrameChange change;
  };

  ~SwapChain() override;

  // Leaves the present ones where it fails.
  HRESULT CreateBuffers(const DXGI_SWAP_CHAIN_DESC1& desc);
  void Show(const Frame& frame);
  void RepeatLastFrame();

  ComPtr<CommandQueue> queue_;
  PresentationSurface& surface_;
  DXGI_SWAP_CHAIN_DESC1 desc_{};
  std::vector<ComPtr<Resource>> buffers_;
  UINT current_ = 0;
  // The window's thread repeats frames while another presents.
  RankedMutex<std::mutex> present_mutex_{72, "a swap chain's"};
  std::optional<Frame> last_frame_;
  std::unique_ptr<WindowImages> window_;
};

}  // namespace platform::graphics
