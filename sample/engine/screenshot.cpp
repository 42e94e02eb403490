#include "engine/screenshot.h"

#include "engine/common.h"
#include "engine/renderer.h"
#include "engine/saves.h"

namespace sample {
namespace {

constexpr uint32_t kTexelSizeLog2 = 2;
constexpr uint32_t kLongestHeader = 32;

struct State {
  Texture texture;
  Ptr<char> file;
};
constexpr Global<State, Owner::kScreenshot> state;

// Not the display's own texture: the title's renderer soon stops writing back what is resolved in
// every frame. And it never swaps red and blue when it does.
void Allocate(uint32_t width, uint32_t height) {
  state->texture = R_MakeTexture(
      {.width = width, .height = height, .format = Format::k8888, .swaps_red_and_blue = false});
  state->file = static_cast<char*>(AllocatePhysical(kLongestHeader + 3 * width * height));
}

// False if nothing came: a runtime may keep resolves on the host's GPU.
bool ResolveAndWait(const Texture* texture) {
  const std::span texels(AtPhysical<uint32_t>(texture->address()),
                         texture->pitch() * AlignUp(texture->height(), kTileSide));
  std::ranges::fill(texels, 0);
  D3DDevice_ResolveColor(R_Device(), 0, nullptr, texture, nullptr);
  R_Device()->ring.WaitUntilIdle();
  return std::ranges::any_of(texels, std::identity());
}

// Returns the file's size.
uint32_t EncodePpm(const Texture& texture, char* file) {
  char* out =
      file + _snprintf(file, kLongestHeader, "P6 %u %u 255\n", texture.width(), texture.height());
  for (uint32_t y = 0; y < texture.height(); ++y) {
    for (uint32_t x = 0; x < texture.width(); ++x) {
      const uint32_t texel = *AtPhysical<be_u32>(
          texture.address() + TiledOffset(x, y, texture.pitch(), kTexelSizeLog2));
      for (const int shift : {0, 8, 16}) *out++ = texel >> shift;
    }
  }
  return out - file;
}

}  // namespace

void R_SaveScreenshot() {
  if (!state->file) Allocate(R_DisplayTarget().surface.width(), R_DisplayTarget().surface.height());
  if (!ResolveAndWait(&state->texture)) return Sys_Print("the GPU gives no screenshot back");
  const bool is_saved = Save_WriteScreenshot(state->file, EncodePpm(state->texture, state->file));
  Sys_Print(is_saved ? "the screenshot is saved" : "the screenshot cannot be saved");
}

}  // namespace sample
