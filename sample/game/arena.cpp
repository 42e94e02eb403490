/*
 * Puts the courtyard's fixed meshes into the world once, and adds the two that change to each
 * frame. The banner and the board are copies of meshes from a zone: the banner has its own
 * vertices, computed anew for each drawing, and the board its own texture, repainted only when the
 * score differs from the one it shows.
 */
#include "game/arena.h"

#include "engine/common.h"
#include "engine/image_cache.h"
#include "engine/renderer.h"
#include "engine/zones.h"
#include "game/layout.h"

namespace sample {
namespace {

struct State {
  Ptr<const Mesh> slack_banner;
  Mesh banner;  // with vertices of its own
  Mesh board;   // with a texture of its own
  Ptr<be_u32> board_pixels;
  be_s32 shown_score;
};
constexpr Global<State, Owner::kArena> state;

// Its two sides have the same vertices, one after the other.
void WaveBanner() {
  const uint32_t count = state->banner.vertices.size / sizeof(MeshVertex);
  const auto* const slack = AtPhysical<MeshVertex>(state->slack_banner->vertices.address);
  auto* const waving = AtPhysical<MeshVertex>(state->banner.vertices.address);
  for (uint32_t i = 0; i < count; ++i) {
    MeshVertex vertex = slack[i];
    // Nothing moves where x is 0; at x = 2.2, the banner's length, the cloth swings by 0.22.
    // Starting from the slack vertices each time keeps the waves from adding up.
    const float reach = 0.22f * vertex.position.x / kBannerLength;
    const float phase = 3.4f * vertex.position.x + 1.1f * vertex.position.y - 4 * Com_Time();
    const float side = i < count / 2 ? 1 : -1;
    vertex.position.z = reach * std::sin(phase);
    // The slope of the wave along x gives the normal, and the second half of the vertices, the
    // other side, gets it reversed.
    vertex.normal =
        MeshVertex::PackNormal(Normalized({-3.4f * reach * std::cos(phase), 0, 1}) * side);
    waving[i] = vertex;
  }
}

// Four digits of three by five lamps.
bool IsLampLit(uint32_t score, uint32_t column, uint32_t row) {
  constexpr uint32_t kDigits[] = {075557, 026227, 071747, 071717, 055711,
                                  074717, 074757, 071111, 075757, 075717};
  constexpr uint32_t kPlaces[] = {1000, 100, 10, 1};
  if (row < 1 || row > 5 || column % 4 == 3) return false;
  // Each octal digit is a row, the top one first. For score 120, column 9 and row 1, the place is
  // 10 and the digit 2, 071747; the shift is 13, within the leading 7, so the lamp is lit.
  return kDigits[score / kPlaces[column / 4] % 10] >> (3 * (5 - row) + 2 - column % 4) & 1;
}

void ShowScore(uint32_t score) {
  constexpr uint32_t kLampSize = 4;
  constexpr uint32_t kInset = 2;
  // The delayed copy of an earlier score may still be reading these pixels.
  ImageCache_WaitFence();
  for (uint32_t y = 0; y < kImageHeight; ++y) {
    for (uint32_t x = 0; x < kImageWidth; ++x) {
      const uint32_t across = (x + kImageWidth - kInset) % kImageWidth;
      const uint32_t down = (y + kImageHeight - kInset) % kImageHeight;
      const bool is_lit = IsLampLit(score, across / kLampSize, down / kLampSize);
      state->board_pixels[y * kImageWidth + x] = is_lit ? 0xFFFFC850 : 0xFF1C1A18;
    }
  }
  ImageCache_DmaCopyDelayed(AtPhysical<be_u32>(state->board.texture.address()), state->board_pixels,
                            kImageSize);
  state->shown_score = score;
}

}  // namespace

void Arena_Init() {
  for (const char* const name : {"stonework", "walls", "floor"}) R_AddToWorld(DB_Find<Mesh>(name));

  state->slack_banner = DB_Find<Mesh>("banner");
  state->banner = *state->slack_banner;
  state->banner.vertices.address = PhysicalAddressOf(AllocatePhysical(state->banner.vertices.size));

  state->board = *DB_Find<Mesh>("board");
  state->board.texture = R_MakeTexture(
      {.width = kImageWidth, .height = kImageHeight, .format = Format::k8888, .is_tiled = false});
  state->board_pixels = static_cast<be_u32*>(AllocatePhysical(kImageSize));
  // No count of hits matches this, so the first drawing paints the board.
  state->shown_score = -1;
  ImageCache_DmaCopy(AtPhysical<be_u32>(state->board.texture.address()),
                     ImageCache_GetDefaultPixels(), kImageSize, false);
}

void Arena_Draw(uint32_t score) {
  WaveBanner();
  R_AddModel(&state->banner, Placed({0, kPoleHeight - 0.15f, 0}, 0.35f));
  if (static_cast<int32_t>(score) != state->shown_score) ShowScore(score);
  R_AddModel(&state->board, Placed({}), {1, 1, 1, 1});
}

}  // namespace sample
