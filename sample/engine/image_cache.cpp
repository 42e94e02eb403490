#include "engine/image_cache.h"

#include "engine/renderer.h"

namespace sample {
namespace {

// The title reads these two.
constexpr Variable<be_u32, 0x84138004> pending_copies;
constexpr Variable<be_u32, 0x84138020> fence;

struct State {
  Ptr<be_u32> default_pixels;
};
constexpr Global<State, Owner::kImageCache> state;

void Copy(be_u32* to, const be_u32* from, uint32_t size) {
  D3DDevice_WriteMemory(R_Device(), to, {from, size / 4});
  *fence = R_Device()->ring.InsertFence();
  *pending_copies += 1;
}

}  // namespace

// What an image shows before its own pixels have come.
const be_u32* ImageCache_GetDefaultPixels_body() {
  if (!state->default_pixels) {
    state->default_pixels = static_cast<be_u32*>(AllocatePhysical(kImageSize));
    std::fill_n(state->default_pixels.get(), kImageSize / 4, 0xFF202020);
  }
  return state->default_pixels;
}

void ImageCache_DmaCopy_body(be_u32* to, const be_u32* from, uint32_t size, bool waits) {
  Copy(to, from, size);
  if (waits) ImageCache_WaitFence();
}

void ImageCache_DmaCopyDelayed_body(be_u32* to, const be_u32* from, uint64_t offset_and_size) {
  Copy(to + (offset_and_size >> 32) / 4, from, static_cast<uint32_t>(offset_and_size));
}

// Waits for the copies. Answers whether there were any.
bool ImageCache_WaitFence_body() {
  if (*pending_copies == 0) return false;
  R_Device()->ring.WaitForFence(*fence);
  *pending_copies = 0;
  return true;
}

}  // namespace sample
