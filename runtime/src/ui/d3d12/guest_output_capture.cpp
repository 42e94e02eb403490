/*
 * Copies a frame from GPU memory into an image with 8 bits per channel. ReadGuestOutput makes a
 * readback buffer with the frame's copy layout, CopyAndWait has the GPU fill it, and Convert then
 * repacks the rows. The steps can't be reordered, since the buffer may be read only after the
 * fence has confirmed the copy. The image is written last, so a failure leaves it as it was.
 */
#include "guest_output_capture.h"

#include <span>

#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_presenter.h"
#include "zub/ui/d3d12/d3d12_submission_tracker.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::ui::d3d12 {
namespace {

// Mirrors one pixel in memory, with red in the lowest ten bits; the bit-fields have to keep this
// order.
struct FramePixel {
  uint32_t red : 10;
  uint32_t green : 10;
  uint32_t blue : 10;
  uint32_t alpha : 2;
};
static_assert(sizeof(FramePixel) == 4);

// Scales with rounding, as the cast alone would cut off: 1023 gives 255, and 512 gives 127.6,
// which becomes 128.
uint8_t To8Bits(uint32_t value) { return static_cast<uint8_t>(value * (255.0f / 1023) + 0.5f); }

// The fixed false result lets callers log and give up in one statement.
bool Fail(const char* what) {
  ZUB_ERROR(Core, "D3D12Presenter: Failed to {}", what);
  return false;
}

bool CopyAndWait(const D3D12Provider& provider, ID3D12Resource* frame,
                 const D3D12_TEXTURE_COPY_LOCATION& destination) {
  ID3D12Device* const device = provider.GetDevice();
  ComPtr<ID3D12CommandAllocator> allocator;
  if (FAILED(device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT,
                                            IID_PPV_ARGS(allocator.ReleaseAndGetAddressOf())))) {
    return Fail("create the guest output capturing command allocator");
  }
  ComPtr<ID3D12GraphicsCommandList> list;
  if (FAILED(device->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, allocator.Get(), nullptr,
                                       IID_PPV_ARGS(list.ReleaseAndGetAddressOf())))) {
    return Fail("create the guest output capturing command list");
  }

  constexpr D3D12_RESOURCE_STATES kUsualState = D3D12Presenter::kGuestOutputState;
  const D3D12_TEXTURE_COPY_LOCATION source = util::SubresourceLocation(frame, 0);
  // The frame must be in its usual state when the list runs, and is put back into it so that later
  // users of the frame need no barrier for the capture.
  util::Transition(*list, frame, kUsualState, D3D12_RESOURCE_STATE_COPY_SOURCE);
  list->CopyTextureRegion(&destination, 0, 0, 0, &source, nullptr);
  util::Transition(*list, frame, D3D12_RESOURCE_STATE_COPY_SOURCE, kUsualState);
  if (FAILED(list->Close())) return Fail("close the guest output capturing command list");

  D3D12SubmissionTracker tracker;
  // The fence is made before anything is executed, so a failure here leaves no work on the GPU
  // that still uses the local list and allocator.
  if (!tracker.Initialize(device, provider.GetDirectQueue())) return false;
  ID3D12CommandList* const commands = list.Get();
  provider.GetDirectQueue()->ExecuteCommandLists(1, &commands);
  // The signal is queued behind the copy, so reaching it proves that the copy is finished.
  if (!tracker.AdvanceSubmission()) return Fail("signal the guest output capturing fence");
  if (!tracker.WaitForEndedSubmissions()) return Fail("await the guest output capturing fence");
  return true;
}

void Convert(const uint8_t* rows, const D3D12_SUBRESOURCE_FOOTPRINT& layout, CapturedImage& image) {
  image.width = layout.Width;
  image.height = layout.Height;
  image.stride = uint64_t{image.width} * 4;
  image.pixels.resize(image.stride * image.height);
  uint8_t* out = image.pixels.data();
  for (uint32_t y = 0; y < image.height; ++y) {
    // Source rows are stepped by the padded pitch, while the output is packed: at a width of 1000,
    // rows begin 4096 bytes apart here and 4000 in the image. The frame's alpha is replaced by
    // full opacity.
    const auto* row = reinterpret_cast<const FramePixel*>(rows + size_t{y} * layout.RowPitch);
    for (const FramePixel& pixel : std::span(row, image.width)) {
      *out++ = To8Bits(pixel.red);
      *out++ = To8Bits(pixel.green);
      *out++ = To8Bits(pixel.blue);
      *out++ = 0xFF;
    }
  }
}

}  // namespace

bool ReadGuestOutput(const D3D12Provider& provider, ID3D12Resource* frame, CapturedImage& image) {
  const util::CopyLayout layout = util::CopyLayoutOf(provider.GetDevice(), *frame);
  const ComPtr<ID3D12Resource> buffer = util::CreateReadbackBuffer(provider, layout.size);
  if (!buffer) return Fail("create the guest output capture buffer");
  if (!CopyAndWait(provider, frame, util::FootprintLocation(buffer.Get(), layout.footprint))) {
    return false;
  }

  const uint8_t* const rows = util::MapForReading(buffer.Get());
  if (!rows) return Fail("map the guest output capture buffer");
  Convert(rows, layout.footprint.Footprint, image);
  return true;
}

}  // namespace zub::ui::d3d12
