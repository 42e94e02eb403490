// The generated geometry shaders, in the tests' executor.

#include "zub/graphics/d3d12/geometry_shader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <cstring>

#include "generated_program.h"
#include "shader_executor.h"
#include "zub/graphics/pipeline/shader/system_constants.h"

namespace zub::graphics::d3d12 {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using enum GeometryShaderKind;

using Float4 = std::array<float, 4>;
using Vertex = std::vector<Float4>;  // by register

// Builds the shader for a key, reads its container back into a program and runs one primitive
// through it in the executor, then compares the emitted vertices as exact floats. Vertices go in
// and come out as lists of registers, under constants that the fixture shares. The last test hands
// the containers to the translator instead.
std::vector<uint32_t> Generate(GeometryShaderKey key) {
  std::vector<uint32_t> container;
  GenerateGeometryShader(key, container);
  return container;
}

class GeometryShader : public testing::Test {
 protected:
  // The first `count` output registers of what is emitted.
  std::vector<Vertex> Expand(GeometryShaderKey key, const std::vector<Vertex>& vertices,
                             size_t count = 1) {
    shader_executor::Resources resources;
    resources.constants[0].resize(sizeof constants / sizeof(Float4));
    std::memcpy(resources.constants[0].data(), &constants, sizeof constants);
    shader_executor::Lane lane;
    lane.inputs.resize(vertices.size());
    for (size_t i = 0; i < vertices.size(); ++i) {
      std::memcpy(lane.inputs[i].data(), vertices[i].data(), vertices[i].size() * sizeof(Float4));
    }
    shader_executor::Run(ProgramOf(Generate(key)), resources, {&lane, 1});

    std::vector<Vertex> emitted;
    for (const auto& registers : lane.emitted) {
      std::memcpy(emitted.emplace_back(count).data(), registers.data(), count * sizeof(Float4));
    }
    return emitted;
  }

  // Host x is 2 * guest x + 1 at w = 1, so the plane, guest x - 3, is (x - 7) / 2 in host x. The
  // constant diameters 2 and 4 give a radius of 1 either way: 2 * 0.5 and 4 * 0.25.
  SystemConstants constants{.yv_user_clip_planes = {{{1, 0, 0, -3}}},
                            .yv_ndc_scale = {2, 1, 1},
                            .yv_ndc_offset = {1, 0, 0},
                            .yv_point_constant_diameter = {2, 4},
                            .yv_point_screen_diameter_to_ndc_radius = {0.5f, 0.25f}};
};

TEST_F(GeometryShader, APointBecomesASprite) {
  const GeometryShaderKey key{.kind = kPointList,
                              .interpolator_count = 1,
                              .has_point_size = 1,
                              .has_sprite_coordinates = 1};
  const Float4 color{1, 2, 3, 4};
  const auto point = [&](float size) { return Expand(key, {{color, {10, 20, 1, 2}, {size}}}, 3); };
  // The radius grows with w = 2: 8 * 0.5 * 2 is 8 in x and 8 * 0.25 * 2 is 4 in y, around (10,
  // 20). The corners come in strip order.
  EXPECT_THAT(
      point(8),
      ElementsAre(Vertex{color, {0, 0}, {2, 24, 1, 2}}, Vertex{color, {1, 0}, {18, 24, 1, 2}},
                  Vertex{color, {0, 1}, {2, 16, 1, 2}}, Vertex{color, {1, 1}, {18, 16, 1, 2}}));
  // A negative size gives way to the constant diameter: 10 - 2 * 0.5 * 2 is 8, and 20 + 4 * 0.25 *
  // 2 is 22.
  EXPECT_EQ(point(-1).at(0)[2], (Float4{8, 22, 1, 2}));
  EXPECT_THAT(point(0), IsEmpty());
}

// The plane keeps what lies right of x = 7, and the sprite is 2 wide.
TEST_F(GeometryShader, PlanesMeetASpriteAtItsCentreOrItsCorners) {
  GeometryShaderKey key{.kind = kPointList, .user_clip_plane_count = 1};
  const auto point = [&](float x) { return Expand(key, {{{x, 0, 0, 1}, {(x - 7) / 2}}}, 2); };
  EXPECT_EQ(point(7).at(1)[1][0], 0);
  key.point_clip_mode = 2;
  // Corner 0 is at x = 6 and corner 1 at x = 8, so each has its own distance instead of the
  // centre's 0.
  EXPECT_EQ(point(7).at(0)[1][0], -0.5f);
  EXPECT_EQ(point(7).at(1)[1][0], 0.5f);

  key.user_planes_cull = 1;
  // The centre is at -0.25, which is enough in mode 2. Mode 3 needs all corners outside: around
  // 6.5 the right edge is at 7.5 and saves the sprite, around 5.5 it is at 6.5 and does not.
  EXPECT_THAT(point(6.5f), IsEmpty());
  key.point_clip_mode = 3;
  EXPECT_THAT(point(6.5f), SizeIs(4));
  EXPECT_THAT(point(5.5f), IsEmpty());
}

TEST_F(GeometryShader, ARectangleIsCompletedOppositeItsRightAngle) {
  std::vector<Vertex> vertices{{{5}, {0, 0, 0, 1}}, {{6}, {2, 0, 0, 1}}, {{9}, {0, 1, 0, 1}}};
  const std::vector<Vertex> strip{vertices[0], vertices[1], vertices[2], {{10}, {2, 1, 0, 1}}};
  // The right angle is at index 0, then 2, then 1, and the strip has to come out the same. The
  // fourth vertex is the sum of the other two less the corner: 6 + 9 - 5 is 10.
  for (int turn = 0; turn < 3; ++turn) {
    EXPECT_EQ(
        Expand(GeometryShaderKey{.kind = kRectangleList, .interpolator_count = 1}, vertices, 2),
        strip)
        << turn;
    std::rotate(vertices.begin(), vertices.begin() + 1, vertices.end());
  }
}

TEST_F(GeometryShader, AQuadGoesWithOnePositionOrAllVertices) {
  const GeometryShaderKey key{.kind = kQuadList, .user_clip_plane_count = 1, .has_vertex_kill = 1};
  // Register 1 has the plane's distance and then the kill value, negative for a killed vertex. One
  // vertex that is not killed keeps the quad, but a NaN in one position drops it.
  std::vector<Vertex> vertices{{{0}, {0, -1}}, {{1}, {0, -1}}, {{2}, {0, 1}}, {{3}, {0, -1}}};
  EXPECT_THAT(Expand(key, vertices),
              ElementsAre(Vertex{{0}}, Vertex{{1}}, Vertex{{3}}, Vertex{{2}}));
  vertices[2][1][1] = -1;
  EXPECT_THAT(Expand(key, vertices), IsEmpty());
  vertices[2] = {{2, 0, 0, NAN}, {0, 1}};
  EXPECT_THAT(Expand(key, vertices), IsEmpty());
}

TEST_F(GeometryShader, TheDeviceTakesEveryKind) {
  for (GeometryShaderKind kind : {kPointList, kRectangleList, kQuadList}) {
    for (uint32_t planes : {0, 3, 6}) {
      for (uint32_t bits = 0; bits < 32; bits += 3) {
        const GeometryShaderKey key{.kind = kind,
                                    .interpolator_count = planes ? 2u : 16u,
                                    .user_clip_plane_count = planes,
                                    .user_planes_cull = bits,
                                    .has_vertex_kill = bits >> 1,
                                    .has_point_size = bits >> 2,
                                    .has_sprite_coordinates = bits >> 3,
                                    .point_clip_mode = bits >> 4 ? 3u : 0u};
        ASSERT_EQ(platform::shader::Translate(BytesOf(Generate(key))).error, "")
            << std::hex << std::bit_cast<uint32_t>(key);
      }
    }
  }
}

}  // namespace
}  // namespace zub::graphics::d3d12
