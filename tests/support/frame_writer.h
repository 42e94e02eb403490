// Stands in for the GPU's command processor: gives a presenter frames from memory.
#pragma once

#include <cstdint>
#include <functional>

#include "zub/ui/d3d12/d3d12_presenter.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::test {

// Uploads generated pixels to a Direct3D 12 texture through one command list that is used again
// and again. Refresh asks the presenter for its guest output and hands the texture to Write, which
// fills an upload buffer and records the copy through Run. Run waits for the GPU before it
// returns, so temporary resources of the caller may be released right afterwards. The provider is
// held by reference and must outlive the writer.
class FrameWriter {
 public:
  // Gives a pixel: ten bits each of red, green and blue, from the lowest.
  using Pixels = std::function<uint32_t(uint32_t x, uint32_t y)>;

  explicit FrameWriter(const ui::d3d12::D3D12Provider& provider) : provider_(provider) {
    ID3D12Device* const device = provider.GetDevice();
    device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                   IID_PPV_ARGS(allocator_.ReleaseAndGetAddressOf()));
    // A new command list is open for recording, so the first Run can record without a reset.
    device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator_.Get(), nullptr,
                              IID_PPV_ARGS(list_.ReleaseAndGetAddressOf()));
    tracker_.Initialize(device, provider.GetDirectQueue());
  }

  // Records, executes and waits.
  void Run(const std::function<void(ID3D12GraphicsCommandList&)>& record) {
    record(*list_);
    list_->Close();
    ID3D12CommandList* const list = list_.Get();
    provider_.GetDirectQueue()->ExecuteCommandLists(1, &list);
    tracker_.AdvanceSubmission();
    tracker_.WaitForEndedSubmissions();
    // An allocator may be reset only when the GPU has finished with its commands, hence the wait
    // before. The list is then opened again for the next Run.
    allocator_->Reset();
    list_->Reset(allocator_.Get(), nullptr);
  }

  // Fills a texture of 32-bit pixels that is in the state of guest output.
  void Write(ID3D12Resource* image, const Pixels& pixels) {
    namespace util = ui::d3d12::util;
    const D3D12_RESOURCE_DESC desc = image->GetDesc();
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
    UINT64 size;
    // The copy needs rows aligned to 256 bytes: a row of 100 pixels has 400 bytes but takes 512 in
    // the buffer. That is why rows are found by RowPitch and not by the width.
    provider_.GetDevice()->GetCopyableFootprints(&desc, 0, 1, 0, &layout, nullptr, nullptr, &size);
    const auto buffer = util::CreateUploadBuffer(provider_, size);
    uint8_t* const mapping = util::MapForWriting(buffer.Get());
    for (uint32_t y = 0; y < desc.Height; ++y) {
      auto* const row = reinterpret_cast<uint32_t*>(mapping + y * layout.Footprint.RowPitch);
      for (uint32_t x = 0; x < desc.Width; ++x) row[x] = pixels(x, y);
    }
    Run([&](ID3D12GraphicsCommandList& list) {
      constexpr auto kState = ui::d3d12::D3D12Presenter::kGuestOutputState;
      const auto destination = util::SubresourceLocation(image, 0);
      const auto source = util::FootprintLocation(buffer.Get(), layout);
      util::Transition(list, image, kState, D3D12_RESOURCE_STATE_COPY_DEST);
      list.CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
      // Back to the state it came in, which the next Write names as its starting state.
      util::Transition(list, image, D3D12_RESOURCE_STATE_COPY_DEST, kState);
    });
  }

  bool Refresh(ui::Presenter& presenter, ui::PixelSize size, const Pixels& pixels) {
    using Context = ui::d3d12::D3D12Presenter::D3D12GuestOutputRefreshContext;
    return presenter.RefreshGuestOutput(size.width, size.height, size.width, size.height,
                                        [&](auto& context) {
                                          // The cast holds only for a Direct3D 12 presenter;
                                          // another kind must not be passed to Refresh.
                                          Write(static_cast<Context&>(context).resource(), pixels);
                                          return true;
                                        });
  }

 private:
  const ui::d3d12::D3D12Provider& provider_;
  platform::ComPtr<ID3D12CommandAllocator> allocator_;
  platform::ComPtr<ID3D12GraphicsCommandList> list_;
  ui::d3d12::D3D12SubmissionTracker tracker_;
};

}  // namespace zub::test
