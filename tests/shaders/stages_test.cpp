// Stages that draw: what they exchange, what pixels see, what textures give.
#include <gtest/gtest.h>

#include <bit>
#include <string>

#include "device_resources.h"
#include "translated.h"

namespace {

using namespace test_device;
using shader_executor::Lane;

// The target is kSize pixels wide and high. It has to stay even, because the executor is run on
// whole quads of 2 by 2 pixels.
constexpr uint32_t kSize = 4;
// Registers and texels hold raw 32-bit words, so a float is stored by its bits and not converted.
constexpr uint32_t F(float value) { return std::bit_cast<uint32_t>(value); }

// A triangle over the whole target; v0 goes from 0 to 1 across it.
constexpr const char* kFullScreen =
    "dcl_input_sgv v0.x uint vertex_id\n"
    "dcl_output o0.xyzw\n"
    "dcl_output_siv o1.xyzw position\n"
    "dcl_temps 1\n"
    "and r0.x, v0.x, l(1)\n"
    "ushr r0.y, v0.x, l(1)\n"
    "utof r0.xy, r0.xy\n"
    "mul r0.xy, r0.xy, l(2.0, 2.0, 0, 0)\n"
    "mov o0.xy, r0.xy\n"
    "mov o0.zw, l(0, 0, 0.5, 1.0)\n"
    "mad o1.xy, r0.xy, l(2.0, -2.0, 0, 0), l(-1.0, 1.0, 0, 0)\n"
    "mov o1.zw, l(0, 0, 0.25, 1.0)\n"
    "ret\n";

// Each texel names its own place as level, layer, row and column, so a wrong fetch shows in the
// value where it went. Texels lie level after level, then layer, row and column. In level 1, where
// size is 4, i = 22 becomes layer 22 / 16 = 1, row 22 / 4 % 4 = 1 and column 22 % 4 = 2.
shader_executor::Texture MakeTexture(uint32_t layers, uint32_t levels) {
  constexpr uint32_t kTextureSize = 8;
  shader_executor::Texture texture{kTextureSize, kTextureSize, layers, levels, {}};
  for (uint32_t level = 0; level < levels; ++level) {
    // Width and height halve with each level but the layer count stays, which fits arrays and
    // cubes. The 3d texture below is made with a single level, so its depth never has to shrink.
    const uint32_t size = kTextureSize >> level;
    for (uint32_t i = 0; i < size * size * texture.layers; ++i) {
      texture.texels.push_back({F(level), F(i / (size * size)), F(i / size % size), F(i % size)});
    }
  }
  return texture;
}

struct PixelCase {
  const char* code;  // writes o0
  // Comes on top of the 1e-6 that the comparison grants every case.
  float tolerance = 0;
};

// Each snippet runs after a shared prologue that declares v0 to v2, t1 to t3, s0 and two
// temporaries. The last two cases can be checked by hand: ld at (1, 2, 1, 0) reads column 1, row
// 2, layer 1, level 0 and gives (0, 1, 2, 1), while (1, 0, 2, 1) gives (1, 2, 0, 1).
constexpr PixelCase kPixelCases[] = {
    {"mov o0, v0"},
    {"mov o0, v1"},
    {"and o0, v2.x, l(1.0, 1.0, 0, 0)"},
    {"mul r0, v0, v0\nderiv_rtx_coarse r1.x, r0.x\nderiv_rtx_fine r1.y, r0.x\n"
     "deriv_rty_coarse r1.z, r0.y\nmov r1.w, l(0)\nmov o0, r1",
     1e-6f},
    // The neighbours of a pixel that is gone still have their differences.
    {"lt r0.x, v0.x, l(0.2)\nmov o0, l(0, 0, 0, 0)\ndiscard_nz r0.x\nderiv_rtx_coarse r0.x, v0.x\n"
     "mov o0, r0.x",
     1e-6f},
    {"mul r0.xy, v0.xy, l(3.0, 1.0, 0, 0)\nmov r0.z, l(1.2)\nsample_l o0, r0, t1, s0, l(1.0)"},
    {"mov r0.xyz, v0.xyx\nsample_l o0.xyz, r0, t1.wxyz, s0, l(0)\nmov o0.w, l(3.0)"},
    {"mov r0.xyz, v0.xyy\nsample_l o0, r0, t2, s0, l(0)"},
    {"mad r0.xyz, v0.xyx, l(2.0, 2.0, 0.5, 0), l(-1.1, -0.9, 0.3, 0)\nsample_l o0, r0, t3, s0, "
     "l(0)"},
    {"mov r0.xyz, v0.xyz\nsample_d o0, r0, t1, s0, l(0.25, 0, 0, 0), l(0, 0.25, 0, 0)"},
    {"mul r0.xyz, v0.xyz, l(2.0, 2.0, 1.0, 0)\nlod r1.xy, r0, t1, s0\nmov r1.zw, l(0, 0, 0, 0)\n"
     "mov o0, r1",
     0.02f},
    {"mov r0, l(1, 2, 1, 0)\nld o0, r0, t1"},
    {"mov r0, l(1, 0, 2, 1)\nld o0, r0, t1"},
};

// Both lists go row by row from the top without padding, so pixel (x, y) is at y * kSize + x.
struct Picture {
  std::vector<float> color;  // four a pixel, 0 where nothing was drawn
  std::vector<float> depth;  // 1 where nothing was drawn
};

class Stages : public testing::Test {
 protected:
  // Holds references and a pointer but owns nothing, so the translated shaders have to outlive the
  // call to Render.
  struct Shaders {
    const Translated& vertex;
    // Null draws a triangle list of three vertices; otherwise a single point is drawn for this
    // stage to expand.
    const Translated* geometry = nullptr;
    const Translated& pixel;
  };

  // The resources are the pixel shader's.
  Picture Render(const Shaders& shaders, const shader_executor::Resources& resources = {}) {
    const DeviceResources bound(gpu, shaders.pixel.program, resources);
    auto desc = PlainPipeline(bound.root_signature.Get(), Code(shaders.vertex.container),
                              Code(shaders.pixel.container), DXGI_FORMAT_R32G32B32A32_FLOAT);
    // The topology type in the pipeline has to agree with the list topology set before the draw,
    // so both depend on whether there is a geometry shader.
    if (shaders.geometry) {
      desc.GS = Code(shaders.geometry->container);
      desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT;
    }
    desc.DSVFormat = DXGI_FORMAT_D32_FLOAT;
    // The test passes whatever the depth is, but it has to be enabled, since depth is not written
    // without it. The buffer thus records the depth of each covered pixel.
    desc.DepthStencilState = {.DepthEnable = TRUE,
                              .DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL,
                              .DepthFunc = D3D12_COMPARISON_FUNC_ALWAYS};
    const auto pipeline = gpu.CreatePipeline(desc);
    EXPECT_TRUE(pipeline);

    const auto color = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R32G32B32A32_FLOAT, kSize, kSize,
                                                     D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET));
    const auto depth = gpu.CreateTexture(
        TextureDesc(DXGI_FORMAT_D32_FLOAT, kSize, kSize, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL));
    const Descriptors colors = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
    const Descriptors depths = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
    // OMSetRenderTargets takes its handles by address, so they need names.
    const D3D12_CPU_DESCRIPTOR_HANDLE color_view = colors.At(0).cpu;
    const D3D12_CPU_DESCRIPTOR_HANDLE depth_view = depths.At(0).cpu;
    gpu->CreateRenderTargetView(color.Get(), nullptr, color_view);
    gpu->CreateDepthStencilView(depth.Get(), nullptr, depth_view);
    gpu.Run([&](ID3D12GraphicsCommandList& list) {
      const D3D12_VIEWPORT viewport{0, 0, kSize, kSize, 0, 1};
      const D3D12_RECT scissor{0, 0, kSize, kSize};
      ID3D12DescriptorHeap* const heaps[] = {bound.views.heap.Get()};
      list.ClearDepthStencilView(depth_view, D3D12_CLEAR_FLAG_DEPTH, 1, 0, 0, nullptr);
      list.OMSetRenderTargets(1, &color_view, FALSE, &depth_view);
      list.RSSetViewports(1, &viewport);
      list.RSSetScissorRects(1, &scissor);
      // The heap has to be set before a table that points into it, and the root signature before
      // the table too, since a new signature drops the arguments set earlier.
      list.SetDescriptorHeaps(1, heaps);
      list.SetPipelineState(pipeline.Get());
      list.SetGraphicsRootSignature(bound.root_signature.Get());
      list.SetGraphicsRootDescriptorTable(0, bound.views.At(0).gpu);
      list.IASetPrimitiveTopology(shaders.geometry ? D3D_PRIMITIVE_TOPOLOGY_POINTLIST
                                                   : D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
      list.DrawInstanced(shaders.geometry ? 1 : 3, 1, 0, 0);
    });
    return {As<float>(gpu.ReadTexture(color.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET)),
            As<float>(gpu.ReadTexture(depth.Get(), D3D12_RESOURCE_STATE_DEPTH_WRITE))};
  }

  TestDevice gpu;
};

// Draws each snippet on the device, runs the decoded program of the same shader in the executor
// with inputs worked out by hand, and compares all four components of every pixel.
TEST_F(Stages, PixelsAreWhatTheExecutorGives) {
  const Translated vertex = TranslateText("vs", kFullScreen);
  shader_executor::Resources resources;
  // The keys are the t registers of the prologue: three layers with three levels for the array,
  // four slices for the 3d texture and six faces for the cube.
  resources.textures = {{1, MakeTexture(3, 3)}, {2, MakeTexture(4, 1)}, {3, MakeTexture(6, 1)}};
  for (const PixelCase& test : kPixelCases) {
    const Translated pixel =
        TranslateText("ps", std::string("dcl_resource t1 2darray float\ndcl_resource t2 3d float\n"
                                        "dcl_resource t3 cube float\ndcl_sampler s0\n"
                                        "dcl_input_ps v0.xyzw linear\n"
                                        "dcl_input_ps_siv v1.xyzw noperspective position\n"
                                        "dcl_input_ps_sgv v2.x constant uint is_front_face\n"
                                        "dcl_output o0.xyzw\ndcl_temps 2\n") +
                                test.code + "\nret\n");
    const Picture picture = Render({.vertex = vertex, .pixel = pixel}, resources);
    // The executor gets four pixels at once, since derivatives and implicit levels come from
    // differences within a quad. Bit 0 of i is the step in x and bit 1 the step in y: quad 3 with
    // i = 1 is x = 3, y = 2, and so place 11.
    for (uint32_t quad = 0; quad < kSize * kSize / 4; ++quad) {
      std::array<Lane, 4> lanes;
      std::array<uint32_t, 4> places;
      for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t x = 2 * (quad % 2) + i % 2;
        const uint32_t y = 2 * (quad / 2) + i / 2;
        places[i] = y * kSize + x;
        // What interpolation gives at the pixel centre: for x = 3 it is 3.5 / 4 = 0.875. The last
        // two components are the constants that the vertex shader writes to o0.zw.
        lanes[i].inputs[0][0] = {F((x + 0.5f) / kSize), F((y + 0.5f) / kSize), F(0.5f), F(1)};
        // The position counts in pixels here, with the depth of 0.25 that the vertex shader
        // writes.
        lanes[i].inputs[0][1] = {F(x + 0.5f), F(y + 0.5f), F(0.25f), F(1)};
        // True is a word of all ones. The case that masks it with the bits of 1.0 therefore gives
        // 1.0.
        lanes[i].inputs[0][2] = {0xFFFFFFFF};
      }
      shader_executor::Run(pixel.program, resources, lanes);
      for (uint32_t i = 0; i < 4; ++i) {
        for (uint32_t component = 0; component < 4; ++component) {
          // A discarded pixel keeps the 0 of an untouched target, whatever its lane has left in
          // the outputs.
          const float expected =
              lanes[i].discarded ? 0 : std::bit_cast<float>(lanes[i].outputs[0][component]);
          EXPECT_NEAR(expected, picture.color[4 * places[i] + component], test.tolerance + 1e-6f)
              << test.code << "\npixel " << places[i] << " component " << component;
        }
      }
    }
  }
}

TEST_F(Stages, PixelsWriteDepthAndCoverage) {
  // Both bodies stop before the end; the loop appends the mask and the return.
  constexpr const char* kShaders[] = {
      "dcl_input_ps v0.xyzw linear\ndcl_output o0.xyzw\ndcl_output oDepth\ndcl_output oMask\n"
      "dcl_temps 1\nmov o0, l(1.0, 1.0, 1.0, 1.0)\nmov oDepth, v0.x\n",
      "dcl_input_ps v0.xyzw centroid\ndcl_input vCoverage\ndcl_output o0.xyzw\n"
      "dcl_output oDepthLE\ndcl_output oMask\ndcl_temps 1\nutof r0.x, vCoverage.x\n"
      "mov o0, r0.x\nmov oDepthLE, v0.x\n",
  };
  const Translated vertex = TranslateText("vs", kFullScreen);
  for (const std::string shader : kShaders) {
    const Translated pixel =
        TranslateText("ps", shader + "lt r0.x, v0.y, l(0.5)\nmov oMask, r0.x\nret\n");
    const Picture picture = Render({.vertex = vertex, .pixel = pixel});
    for (uint32_t i = 0; i < kSize * kSize; ++i) {
      const bool covered = i / kSize < kSize / 2;
      // A kept pixel has v0.x as its depth, such as 2.5 / 4 = 0.625 in column 2. A masked one
      // writes no depth either and keeps the cleared 1.
      EXPECT_NEAR(picture.depth[i], covered ? (i % kSize + 0.5f) / kSize : 1, 1e-6f) << i;
      EXPECT_EQ(picture.color[4 * i], covered ? 1 : 0) << i;
    }
  }
}

TEST_F(Stages, GeometryShadersExpandPointsAndPassDistances) {
  // One point at the centre; its clip distance cuts the sprite's left half away.
  const Translated vertex = TranslateText("vs",
                                          "dcl_output o0.xyzw\ndcl_output_siv o1.xyzw position\n"
                                          "dcl_output_siv o2.xy clip_distance\n"
                                          "dcl_output_siv o2.z cull_distance\n"
                                          "mov o0, l(1.0, 2.0, 3.0, 4.0)\n"
                                          "mov o1, l(0, 0, 0.5, 1.0)\n"
                                          "mov o2.xyz, l(1.0, 2.0, 3.0, 0)\nret\n");
  // The point is dropped when its cull distance is negative; here it is 3, so it goes on. Vertex 0
  // is also read through r1.x, which makes the index a register and not a constant.
  std::string text =
      "dcl_temps 2\ndcl_input v[1][0].xyzw\ndcl_input_siv v[1][1].xyzw position\n"
      "dcl_input_siv v[1][2].xy clip_distance\ndcl_input_siv v[1][2].z cull_distance\n"
      "dcl_input_primitive 1\ndcl_output_topology 5\ndcl_output o0.xyzw\n"
      "dcl_output_siv o1.xyzw position\ndcl_output_siv o2.xy clip_distance\ndcl_max_output 4\n"
      "lt r0.x, v[0][2].z, l(0)\nretc_nz r0.x\nmov r1.x, l(0)\n";
  // In this order the first three corners and the last three each form a triangle, and the two
  // together fill the square. Four corners are also the declared maximum of outputs.
  for (const char* corner : {"-1.0, -1.0", "1.0, -1.0", "-1.0, 1.0", "1.0, 1.0"}) {
    // The left corners get a distance of -1 and the right ones 1. Between them it crosses zero at
    // the centre: -0.25 in column 1, which is cut, and 0.25 in column 2, which stays.
    const bool is_right = corner[0] != '-';
    text += "mov o0, v[r1.x][0]\nadd o1.xy, v[0][1].xy, l(" + std::string(corner) +
            ", 0, 0)\nmov o1.zw, v[0][1].zw\nmov o2.x, " + (is_right ? "l(1.0)" : "l(-1.0)") +
            "\nmov o2.y, v[0][2].y\nemit_stream m0\n";
  }
  const Translated geometry = TranslateText("gs", text + "cut_stream m0\nret\n");
  const Translated pixel =
      TranslateText("ps", "dcl_input_ps v0.xyzw linear\ndcl_output o0.xyzw\nmov o0, v0\nret\n");
  const Picture picture = Render({.vertex = vertex, .geometry = &geometry, .pixel = pixel});
  for (uint32_t i = 0; i < kSize * kSize; ++i) {
    // All corners carry the same colour, so its third component is 3 wherever something was drawn.
    EXPECT_EQ(picture.color[4 * i + 2], i % kSize < kSize / 2 ? 0 : 3) << i;
  }
}

}  // namespace
