/*
 * Builds the meshes in code. AddGrid is at the bottom of all of them: it asks a function for each
 * point of a sheet and joins the points with triangles. Faces, boxes, turned outlines and balls
 * are such sheets, bent by their functions, and the Make functions put these together. Every
 * helper appends to the shape it is given, so one mesh can hold many parts.
 */
#include "writer/shapes.h"

#include <array>
#include <functional>

#include "game/layout.h"
#include "writer/paintings.h"

namespace sample::writer {
namespace {

// Colours fill the lower 24 bits of a vertex's colour; AddGrid puts the openness into the 8 bits
// above.
constexpr uint32_t kPlain = 0xFFFFFF;
constexpr uint32_t kIron = 0x484440;
constexpr float kWallThickness = 0.8f;

// The board, on the north wall.
constexpr float kBoardHalfWidth = 1.7f;
constexpr float kBoardBottom = 2.1f;
constexpr float kBoardTop = 3.8f;

struct Point {
  Vec3 position;
  Vec3 normal;
  float u, v;
  uint32_t color = kPlain;
  float openness = 1;
};

// A sheet of quads. To someone in front of it, `across` runs to the right and `down` down; both go
// from 0 to 1.
void AddGrid(Shape& shape, int columns, int rows,
             const std::function<Point(float across, float down)>& point_at) {
  // The shape may already hold other sheets, so indices count from here. They have 16 bits, which
  // limits a shape to 65,536 vertices.
  const int first = shape.vertices.size();
  for (int row = 0; row <= rows; ++row) {
    for (int column = 0; column <= columns; ++column) {
      const Point point =
          point_at(static_cast<float>(column) / columns, static_cast<float>(row) / rows);
      shape.vertices.push_back({point.position, MeshVertex::PackNormal(point.normal), point.u,
                                point.v, std::lround(point.openness * 255) << 24 | point.color});
      // The last row and column only close the quads before them and begin none.
      if (row == rows || column == columns) continue;
      const int corner = first + row * (columns + 1) + column;
      // With one column the steps are 0, 2, 1 and 1, 2, 3: top left, bottom left, top right, then
      // the other half. That is counter-clockwise from the front, as long as point_at keeps to
      // right and down.
      for (const int step : {0, columns + 1, 1, 1, columns + 1, columns + 2}) {
        shape.indices.push_back(corner + step);
      }
    }
  }
}

// How much of the sky a place sees: corners see less.
float Openness(float distance, float reach) { return Mix(0.6f, 1, SmoothStep(0, reach, distance)); }

// A flat face, with the texture laid over the world so that faces join up.
void AddFace(Shape& shape, Vec3 top_left, Vec3 right, Vec3 down, float texture_size,
             uint32_t color = kPlain, int columns = 1, int rows = 1) {
  AddGrid(shape, columns, rows, [&](float x, float y) {
    const Vec3 position = top_left + right * x + down * y;
    // With right along x and down along -y, this cross product gives +z, towards the viewer. The
    // openness reaches its full value 1.4 above the ground.
    return Point{position,
                 Normalized(Cross(down, right)),
                 Dot(position, Normalized(right)) / texture_size,
                 Dot(position, Normalized(down)) / texture_size,
                 color,
                 Openness(position.y + 0.2f, 1.6f)};
  });
}

void AddBox(Shape& shape, Vec3 middle, Vec3 half, float texture_size, uint32_t color = kPlain) {
  const Vec3 x = {half.x, 0, 0};
  const Vec3 y = {0, half.y, 0};
  const Vec3 z = {0, 0, half.z};
  // In each row, right x up gives out. AddFace gets its normal and the turn of its triangles from
  // these two, so a row that broke this would face inwards.
  const Vec3 faces[][3] = {{z, x, y},      {z * -1, x * -1, y}, {x, z * -1, y},
                           {x * -1, z, y}, {y, x, z * -1},      {y * -1, x, z}};
  for (const auto& [out, right, up] : faces) {
    // The vectors are half the box's size: the sum finds the top left corner, and the edges are
    // twice as long.
    AddFace(shape, middle + out - right + up, right * 2, up * -2, texture_size, color);
  }
}

struct Ring {
  float radius, y;
};

// Turns an outline, given from the top down, around an upright axis. Each band has its own normals.
void AddTurned(Shape& shape, Vec3 foot, std::initializer_list<Ring> outline, int sides,
               uint32_t color = kPlain) {
  // Each pair of neighbouring rings makes one band, so n rings give n - 1 bands.
  for (const Ring* top = outline.begin(); top + 1 != outline.end(); ++top) {
    const Ring& bottom = top[1];
    AddGrid(shape, sides, 1, [&](float across, float down) {
      // The first and the last column lie in the same place but have u = 0 and u = 1, so the
      // texture closes around the axis.
      const Vec3 out = Direction(2 * kHalfTurn * across, 0);
      const float radius = Mix(top->radius, bottom.radius, down);
      const Vec3 position = foot + out * radius + kUp * Mix(top->y, bottom.y, down);
      // At right angles to the outline. Two equal radii give a normal straight out; two equal
      // heights give one straight up if the radius grows, and straight down if it shrinks.
      const Vec3 normal =
          Normalized(out * (top->y - bottom.y) + kUp * (bottom.radius - top->radius));
      // A level band has no height to spread v over, so it takes its texture from x and z instead.
      const bool is_level = top->y == bottom.y;
      return Point{position,
                   normal,
                   is_level ? position.x / 2 : across,
                   is_level ? position.z / 2 : position.y / 2,
                   color,
                   Openness(position.y + 0.3f, 1.2f)};
    });
  }
}

void AddBall(Shape& shape, Vec3 middle, Vec3 radii, uint32_t color = kPlain) {
  AddGrid(shape, 16, 10, [&](float across, float down) {
    // The rows run from straight up to straight down. In the first and last row all points fall
    // together, and half of the triangles there have no area.
    const Vec3 out = Direction(2 * kHalfTurn * across, kHalfTurn * (0.5f - down));
    // The normal of a stretched ball is divided by the radii where the position is multiplied by
    // them. Scaled like the position, it would lean the wrong way.
    return Point{middle + Vec3{out.x * radii.x, out.y * radii.y, out.z * radii.z},
                 Normalized({out.x / radii.x, out.y / radii.y, out.z / radii.z}), across, down,
                 color};
  });
}

// For the north side and then the others: the way out to it, and the way along it, to the right.
void ForEachSide(const std::function<void(Vec3 out, Vec3 along)>& build) {
  for (const Vec3 out : {Vec3{0, 0, -1}, Vec3{1, 0, 0}, Vec3{0, 0, 1}, Vec3{-1, 0, 0}}) {
    // North gives east as along, and east gives south. So out + along points to a different corner
    // for each side, and what is built there comes once per corner.
    build(out, Cross(out, kUp));
  }
}

Vec3 Extent(Vec3 out, float depth, Vec3 along, float length, float height) {
  // AddBox wants half sizes without a sign, but out and along are negative on some sides. West
  // with a depth of 0.8, a length of 1.1 and a height of 0.7 gives 0.4, 0.35, 0.55.
  const Vec3 half = (out * depth + along * length + kUp * height) * 0.5f;
  return {std::abs(half.x), half.y, std::abs(half.z)};
}

void AddPillar(Shape& shape, Vec3 foot) {
  constexpr float kR = kPillarRadius;
  constexpr float kH = kPillarHeight;
  // The base ends at 0.24, where the shaft's last ring lies. The shaft's first ring meets the
  // underside of the top slab, 0.16 below the pillar's height.
  AddBox(shape, foot + kUp * 0.12f, {0.6f, 0.12f, 0.6f}, 2);
  AddTurned(shape, foot,
            {{kR + 0.12f, kH - 0.16f}, {kR - 0.07f, kH - 0.42f}, {kR, 0.46f}, {kR + 0.12f, 0.24f}},
            12);
  AddBox(shape, foot + kUp * (kH - 0.08f), {0.58f, 0.08f, 0.58f}, 2);
}

}  // namespace

Shape MakeFloor() {
  constexpr int kCells = 14;
  Shape shape;
  AddGrid(shape, kCells, kCells, [](float across, float down) {
    const Vec3 position = Vec3{2 * across - 1, 0, 2 * down - 1} * kYardHalfWidth;
    // The two factors multiply: 0.6 along a wall, 0.36 in a corner. Openness is kept per vertex,
    // so the floor needs its many cells to show this near the walls.
    const float openness = Openness(kYardHalfWidth - std::abs(position.x), 2) *
                           Openness(kYardHalfWidth - std::abs(position.z), 2);
    return Point{position, kUp, position.x / 4, position.z / 4, kPlain, openness};
  });
  return shape;
}

Shape MakeWalls() {
  constexpr float kTextureSize = 3.6f;
  constexpr float kMiddle = kYardHalfWidth + kWallThickness / 2;
  Shape shape;
  ForEachSide([&](Vec3 out, Vec3 along) {
    const Vec3 top = kUp * kWallHeight;
    const Vec3 length = along * (2 * kYardHalfWidth);
    // Three rows keep the darkening at the foot within the lowest third. With one it would stretch
    // up the whole wall.
    AddFace(shape, (out - along) * kYardHalfWidth + top, length, top * -1, kTextureSize, kPlain, 1,
            3);
    // The walls' outside is seen only by the sun, for shadows.
    constexpr float kOutside = kYardHalfWidth + kWallThickness;
    // From outside, right is the other way along, so this face starts at the opposite corner and
    // runs back.
    AddFace(shape, (out + along) * kOutside + top, along * (-2 * kOutside), top * -1, kTextureSize);
    // Thirteen blocks of 1.1 with gaps of 0.9. Their undersides are 0.15 above the wall, level
    // with the top of the ledge that MakeStonework lays there.
    for (float offset = -12; offset <= 12; offset += 2) {
      AddBox(shape, out * kMiddle + along * offset + kUp * (kWallHeight + 0.5f),
             Extent(out, kWallThickness, along, 1.1f, 0.7f), kTextureSize);
    }
    // The corner towers reach 0.4 into the yard and are 8.4 high, where MakeStonework puts their
    // slabs.
    AddBox(shape, (out + along) * (kYardHalfWidth + 1.2f) + kUp * 4.2f, {1.6f, 4.2f, 1.6f},
           kTextureSize);
  });
  return shape;
}

Shape MakeStonework() {
  Shape shape;
  for (const Pillar& pillar : kPillars) AddPillar(shape, {pillar.x, 0, pillar.z});
  ForEachSide([&](Vec3 out, Vec3 along) {
    // Each beam ends against the next one's side.
    for (const auto& [width, height, y] : {std::array{0.8f, 0.5f, 0.25f}, {1.1f, 0.14f, 0.57f}}) {
      // Moved along by half its width, a beam fills the corner at one end and stops at its
      // neighbour's inner side at the other, so no two overlap. The lower beam spans 0 to 0.5
      // above the pillars, the upper one 0.5 to 0.64.
      AddBox(shape, out * kColonnade + along * (width / 2) + kUp * (kPillarHeight + y),
             Extent(out, width, along, 2 * kColonnade, height), 2);
    }
    constexpr float kLength = 2 * kYardHalfWidth;
    AddBox(shape, out * kYardHalfWidth + kUp * 0.3f, Extent(out, 0.24f, along, kLength, 0.6f), 2);
    AddBox(shape, out * (kYardHalfWidth + kWallThickness / 2) + kUp * kWallHeight,
           Extent(out, kWallThickness + 0.4f, along, kLength, 0.3f), 2);
    AddBox(shape, (out + along) * (kYardHalfWidth + 1.2f) + kUp * 8.55f, {1.85f, 0.15f, 1.85f}, 2);
  });

  constexpr float kR = kPedestalRadius;
  constexpr float kH = kPedestalHeight;
  AddTurned(shape, {}, {{0, kH}, {kR - 0.4f, kH}, {kR - 0.4f, kH / 2}, {kR, kH / 2}, {kR, 0}}, 32);
  AddTurned(shape, {}, {{0.04f, kPoleHeight}, {0.06f, kH + 0.4f}, {0.18f, kH}}, 10, kIron);
  // Covers the open upper end of the pole, which has a radius of 0.04.
  AddBall(shape, kUp * kPoleHeight, {0.11f, 0.11f, 0.11f}, 0xFFC850);
  // The frame stands out 0.1 from the wall. MakeBoard's sheet lies at 0.12, just in front, so that
  // the two do not flicker through each other.
  AddBox(shape, {0, (kBoardBottom + kBoardTop) / 2, -kYardHalfWidth},
         {kBoardHalfWidth + 0.16f, (kBoardTop - kBoardBottom) / 2 + 0.16f, 0.1f}, 2);
  return shape;
}

Shape MakeBoard() {
  Shape shape;
  AddGrid(shape, 1, 1, [](float u, float v) {
    return Point{
        {(2 * u - 1) * kBoardHalfWidth, Mix(kBoardTop, kBoardBottom, v), 0.12f - kYardHalfWidth},
        {0, 0, 1},
        u,
        v};
  });
  return shape;
}

Shape MakeBanner() {
  Shape shape;
  for (const bool is_front : {true, false}) {
    AddGrid(shape, 20, 8, [&](float across, float v) {
      // The back runs the other way, which turns its triangles around. Each place keeps its u on
      // both sides, so the picture is mirrored from behind.
      const float u = is_front ? across : 1 - across;
      return Point{{u * kBannerLength, -1.3f * v, 0}, {0, 0, is_front ? 1 : -1}, u, v};
    });
  }
  return shape;
}

// A lens, with the rings on both sides.
Shape MakeTarget() {
  Shape shape;
  AddGrid(shape, 24, 6, [](float across, float down) {
    const Vec3 upright = Direction(2 * kHalfTurn * across, kHalfTurn * (0.5f - down));
    // Turns the ball so that its poles lie on z, in the middle of the two faces. Swapping y and z
    // without the minus would mirror it and turn the triangles inside out.
    const Vec3 out = {upright.x, -upright.z, upright.y};
    constexpr float kFlatness = 0.16f;
    return Point{Vec3{out.x, out.y, out.z * kFlatness} * kTargetRadius,
                 Normalized({out.x, out.y, out.z / kFlatness}), (out.x + 1) / 2, (out.y + 1) / 2};
  });
  return shape;
}

Shape MakeFigure() {
  Shape shape;
  AddTurned(shape, {}, {{0, 1.42f}, {0.2f, 1.38f}, {0.3f, 1.22f}, {0.22f, 0.8f}, {0.36f, 0}}, 16);
  AddBall(shape, kUp * 1.62f, {0.2f, 0.21f, 0.2f});
  AddBall(shape, {0, 1.65f, -0.12f}, {0.16f, 0.06f, 0.1f}, kIron);
  for (const float side : {-0.38f, 0.38f}) {
    AddBall(shape, {side, 0.95f, -0.08f}, {0.09f, 0.09f, 0.09f});
  }
  return shape;
}

// Below the horizon the sky goes on with the picture's last row.
Shape MakeSky() {
  Shape shape;
  AddGrid(shape, 32, 12, [](float u, float down) {
    // The horizon, v = 1, falls on the tenth of the twelve rows.
    const float v = 1.2f * down;
    return Point{SkyDirection(u, v), kUp, u, v};
  });
  return shape;
}

Shape MakeSphere() {
  Shape shape;
  AddBall(shape, {}, {1, 1, 1});
  return shape;
}

}  // namespace sample::writer
