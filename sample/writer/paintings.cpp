/*
 * Computes the game's textures from formulas. Each painter gives Picture::Paint a size and a
 * function from a place (u, v) to a colour. Masonry, stone and sky get their roughness from
 * Clouds, which sums layers of Noise, which blends values of Random. Random hashes whole numbers
 * and keeps no state, so each run paints the same.
 */
#include "writer/paintings.h"

#include "engine/renderer.h"

namespace sample::writer {
namespace {

// A random number from 0 to 1.
float Random(int x, int y, int seed) {
  // Unsigned arithmetic wraps, so large and negative numbers are allowed. The 16 bits kept can
  // give both 0 and 1.
  uint32_t bits = x * 0x9E3779B1u ^ y * 0x85EBCA77u ^ seed * 0xC2B2AE3Du;
  bits = (bits ^ bits >> 15) * 0x2C1B3C6Du;
  bits = (bits ^ bits >> 12) * 0x297A2D39u;
  return ((bits ^ bits >> 15) & 0xFFFF) / 65535.0f;
}

// Noise from -1 to 1, with `bumps` bumps across the unit square, and repeating beyond it.
float Noise(float u, float v, int bumps) {
  // A cast would round towards zero; floor puts -0.25 in cell -1, 0.75 across. The sky asks for
  // such places.
  const int x = std::floor(u * bumps);
  const int y = std::floor(v * bumps);
  const float across = SmoothStep(0, 1, u * bumps - x);
  const float down = SmoothStep(0, 1, v * bumps - y);
  const auto corner = [bumps](int x, int y) {
    // The sign survives %, so with 5 bumps -1 becomes (-1 + 5) % 5 = 4.
    return Random((x % bumps + bumps) % bumps, (y % bumps + bumps) % bumps, bumps);
  };
  return 2 * Mix(Mix(corner(x, y), corner(x + 1, y), across),
                 Mix(corner(x, y + 1), corner(x + 1, y + 1), across), down) -
         1;
}

// Doubling keeps the bumps whole, so the sum still repeats at the edges. It can pass 1: six
// octaves with a roughness of 0.75 reach up to 1.64.
float Clouds(float u, float v, int bumps, int octaves, float roughness) {
  float sum = 0;
  for (float weight = 0.5f; octaves-- > 0; weight *= roughness, bumps *= 2) {
    sum += weight * Noise(u, v, bumps);
  }
  return sum;
}

Rgba Opaque(Vec3 color) { return {color.x, color.y, color.z, 1}; }

struct Masonry {
  int columns, rows;
  float joint;  // half its width, in the picture's own measure
  Vec3 one, other, mortar;
};

// Every other row is shifted by half a stone. Edges are worn, and lighter on top.
Picture PaintMasonry(const Masonry& masonry) {
  return Picture::Paint(512, 512, [&](float u, float v) {
    const int row = v * masonry.rows;
    const float along = u * masonry.columns + 0.5f * (row % 2);
    // A stone pushed over the right edge becomes column 0 again and so matches its other half when
    // the picture repeats. Only an even number of rows keeps the shift alternating there too.
    const int column = static_cast<int>(along) % masonry.columns;
    const float across = along - std::floor(along);
    const float down = v * masonry.rows - row;
    // The divisions turn parts of a stone into parts of the picture, so joints are equally wide
    // both ways: 0.02 / 4 and 0.05 / 10 are both 0.005.
    const float edge = std::min(std::min(across, 1 - across) / masonry.columns,
                                std::min(down, 1 - down) / masonry.rows) +
                       0.003f * Clouds(u, v, 32, 3, 0.6f);
    const float bevel = 1 - SmoothStep(masonry.joint, 4 * masonry.joint, edge);
    const float light = 0.94f + 0.14f * Random(column, row, 1) + 0.13f * Clouds(u, v, 8, 6, 0.75f) +
                        bevel * (down < 0.15f ? 0.04f : -0.12f);
    const Vec3 stone = Mix(masonry.one, masonry.other, Random(column, row, 2)) * light;
    return Opaque(
        Mix(masonry.mortar, stone, SmoothStep(0.5f * masonry.joint, 1.5f * masonry.joint, edge)));
  });
}

}  // namespace

Picture PaintFlagstones() {
  return PaintMasonry(
      {4, 4, 0.004f, {0.66f, 0.63f, 0.58f}, {0.60f, 0.59f, 0.58f}, {0.36f, 0.35f, 0.30f}});
}

Picture PaintBricks() {
  return PaintMasonry(
      {4, 10, 0.004f, {0.76f, 0.65f, 0.53f}, {0.70f, 0.56f, 0.47f}, {0.52f, 0.45f, 0.38f}});
}

Picture PaintStone() {
  return Picture::Paint(256, 256, [](float u, float v) {
    return Opaque(Vec3{0.82f, 0.78f, 0.70f} * (1 + 0.1f * Clouds(u, v, 4, 6, 0.75f)));
  });
}

// u makes a whole turn, so the left and right edges meet. The second angle falls from a quarter
// turn at v = 0 to 0 at v = 1.
Vec3 SkyDirection(float u, float v) {
  return Direction(-2 * kHalfTurn * u, (1 - v) * kHalfTurn / 2);
}

Picture PaintSky() {
  return Picture::Paint(1024, 256, [](float u, float v) {
    const Vec3 direction = SkyDirection(u, v);
    // Without the clamp, the even powers below would light a second halo opposite the sun.
    const float near_sun = std::max(Dot(direction, SunDirection()), 0.0f);
    Vec3 color =
        Mix(Vec3{0.76f, 0.83f, 0.90f}, {0.24f, 0.44f, 0.78f}, std::pow(direction.y, 0.55f));
    // The clouds are a ceiling, seen from below.
    const float reach = 0.3f / (direction.y + 0.22f);
    // Reach is 1.36 at the horizon and 0.25 overhead, so the clouds crowd together far away.
    const float cloud = Clouds(direction.x * reach, direction.z * reach, 5, 5, 0.55f);
    const Vec3 shade =
        Mix(Vec3{0.88f, 0.88f, 0.89f}, {0.72f, 0.75f, 0.82f}, SmoothStep(0.2f, 0.6f, cloud));
    color = Mix(color, shade,
                0.9f * SmoothStep(0.05f, 0.42f, cloud) * SmoothStep(0, 0.2f, direction.y));
    const float halo = 0.35f * std::pow(near_sun, 10) + 0.6f * std::pow(near_sun, 160);
    return Opaque(Mix(color, {1, 0.96f, 0.86f}, halo));
  });
}

Picture PaintTarget() {
  return Picture::Paint(256, 256, [](float u, float v) {
    const float radius = 2 * std::hypot(u - 0.5f, v - 0.5f);
    constexpr Vec3 kRed = {0.86f, 0.16f, 0.12f};
    constexpr Vec3 kCream = {0.98f, 0.96f, 0.90f};
    constexpr Vec3 kRings[] = {kRed, kCream, kRed, kCream};
    Vec3 color = {1, 0.78f, 0.2f};
    float start = 0.2f;
    for (const Vec3 ring : kRings) {
      // Each ring covers all that is outside its start, so they go from the inside out: 0.2, 0.41,
      // 0.62, 0.83.
      color = Mix(color, ring, SmoothStep(start - 0.008f, start + 0.008f, radius));
      start += 0.21f;
    }
    return Opaque(color);
  });
}

Picture PaintBanner() {
  return Picture::Paint(256, 256, [](float u, float v) {
    const float from_middle = std::abs(v - 0.5f);
    const float diamond = 1.7f * std::abs(u - 0.5f) + from_middle;
    const auto band = [](float value, float from, float to) {
      // The swapped bounds make this step fall where the first one rises.
      return SmoothStep(from - 0.006f, from + 0.006f, value) *
             SmoothStep(to + 0.006f, to - 0.006f, value);
    };
    // diamond is at least from_middle, so the bands never overlap and gold stays within 1. The -1
    // fills the inner diamond whole.
    const float gold =
        band(from_middle, 0.39f, 0.43f) + band(diamond, 0.2f, 0.27f) + band(diamond, -1, 0.1f);
    return Opaque(Mix(Vec3{0.10f, 0.36f, 0.52f}, {1, 0.78f, 0.28f}, gold));
  });
}

Picture PaintSpot() {
  return Picture::Paint(128, 128, [](float u, float v) {
    // The clamp keeps the corners, which lie beyond the circle, from a negative alpha. Halfway out
    // the alpha is 0.125.
    const float inside = std::max(1 - 2 * std::hypot(u - 0.5f, v - 0.5f), 0.0f);
    return Rgba{1, 1, 1, inside * inside * inside};
  });
}

Picture PaintWhite() {
  return Picture::Paint(32, 32, [](float, float) { return Rgba{1, 1, 1, 1}; });
}

}  // namespace sample::writer
