// A picture that needs everything at once: a lit, textured mesh with depth and multisampling,
// blended quads, a tessellated patch, points that a geometry shader expands, and a compute pass
// over it all.
//
// With the name of a file in SCENE_PICTURE the test writes the picture there, too.
#include <png.h>

#include <array>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>

#include "graphics_test.h"
#include "shader_assembler.h"
#include "shaders/color_ps.h"
#include "shaders/finish_cs.h"
#include "shaders/mesh_ps.h"
#include "shaders/mesh_vs.h"
#include "shaders/patch_ds.h"
#include "shaders/patch_hs.h"
#include "shaders/patch_vs.h"
#include "shaders/quad_vs.h"

namespace {

using namespace test_device;

constexpr UINT kWidth = 320;
constexpr UINT kHeight = 240;
// The colour and depth textures and the pipelines that draw to them must agree on this count.
constexpr UINT kSamples = 4;

// DrawMesh describes this layout to the input assembler, with the members at bytes 0, 12 and 24
// and sizeof, 32, as the stride. A change here needs one there.
struct Vertex {
  float position[3];
  float normal[3];
  float place[2];
};

struct Mesh {
  std::vector<Vertex> vertices;
  // DrawMesh binds these as DXGI_FORMAT_R16_UINT, so a mesh can't address more than 65536
  // vertices.
  std::vector<uint16_t> indices;
};

// Carries a circle of radius kThickness around a larger one of radius kRadius, which makes a
// closed tube between 0.4 and 1.0 from the axis. The grid has 49 by 25 vertices, 1225 in all, well
// within 16-bit indices.
Mesh MakeRing() {
  constexpr int kAround = 48;
  constexpr int kAcross = 24;
  constexpr float kRadius = 0.7f;
  constexpr float kThickness = 0.3f;
  constexpr float kTurn = 2 * std::numbers::pi_v<float>;
  Mesh mesh;
  // Both loops go one step past the last cell. The closing row lies where the first does but needs
  // its own texture coordinate, 8 instead of 0, or the texture would run backwards across the last
  // cell.
  for (int i = 0; i <= kAround; ++i) {
    for (int j = 0; j <= kAcross; ++j) {
      const float around = kTurn * i / kAround;
      const float across = kTurn * j / kAcross;
      const float normal[] = {std::cos(across) * std::cos(around), std::sin(across),
                              std::cos(across) * std::sin(around)};
      mesh.vertices.push_back(
          {{kRadius * std::cos(around) + kThickness * normal[0], kThickness * normal[1],
            kRadius * std::sin(around) + kThickness * normal[2]},
           {normal[0], normal[1], normal[2]},
           {8.0f * i / kAround, 4.0f * j / kAcross}});
    }
  }
  for (int i = 0; i < kAround; ++i) {
    for (int j = 0; j < kAcross; ++j) {
      // A row holds kAcross + 1 = 25 vertices, so the cell at i = 1, j = 2 has corner 27 and next
      // 52, and gives the triangles 27, 28, 52 and 52, 28, 53.
      const auto corner = static_cast<uint16_t>(i * (kAcross + 1) + j);
      const auto next = static_cast<uint16_t>(corner + kAcross + 1);
      // Both triangles wind the same way, which has to stay so because DrawMesh culls back faces.
      for (const int index : {corner + 0, corner + 1, next + 0, next + 0, corner + 1, next + 1}) {
        mesh.indices.push_back(static_cast<uint16_t>(index));
      }
    }
  }
  return mesh;
}

// Tilted towards the viewer, in perspective: the rows of the transform.
std::array<std::array<float, 4>, 4> MakeTransform() {
  const float tilt = 0.9f;
  const float s = std::sin(tilt);
  const float c = std::cos(tilt);
  constexpr float kDistance = 3;
  constexpr float kNear = 1;
  constexpr float kFar = 10;
  constexpr float kZoom = 1.8f;
  const float aspect = static_cast<float>(kHeight) / kWidth;
  // Scales depth so that, after the division by w, kNear comes to 0 and kFar to 1: (10 - 1) * 10 /
  // 9 is 10, and w is 10 there.
  const float depth = kFar / (kFar - kNear);
  // A row holds what x, y, z or the constant 1 adds to the four clip coordinates. The last column
  // sums to the view depth, c * z - s * y + 3. The ring reaches no further than 1 from its centre,
  // so that depth stays between 2 and 4, inside the near and far planes.
  return {{
      {kZoom * aspect, 0, 0, 0},
      {0, kZoom * c, -s * depth, -s},
      {0, kZoom * s, c * depth, c},
      {0, kZoom * 0.3f, (kDistance - kNear) * depth, kDistance},
  }};
}

std::vector<uint32_t> MakeChecks(UINT size) {
  std::vector<uint32_t> texels;
  for (UINT i = 0; i < size * size; ++i) {
    // Light where row and column are both in the first half or both in the second, so two by two
    // squares, which the ring's coordinates repeat 8 times around and 4 times across. The low byte
    // is red: 0xFFE0E8F0 has red F0, green E8, blue E0 and full alpha.
    const bool is_light = (i / size < size / 2) == (i % size < size / 2);
    texels.push_back(is_light ? 0xFFE0E8F0 : 0xFF3050C0);
  }
  return texels;
}

// The block sits at register b0, and visibility left at zero means all stages. The count is in
// 32-bit values, not bytes.
D3D12_ROOT_PARAMETER Constants(UINT count) {
  return {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS, .Constants = {0, 0, count}};
}

// Owns the targets, the views and the objects that the recorded commands point at. Call Draw once
// on a scene: Finish leaves color_ as a shader resource, and nothing turns it back into the render
// target that the clear in Draw needs.
class Scene {
 public:
  explicit Scene(TestDevice& gpu) : gpu_(gpu) {
    color_ = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kWidth, kHeight,
                                           D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET, kSamples));
    depth_ = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_D24_UNORM_S8_UINT, kWidth, kHeight,
                                           D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL, kSamples));
    picture_ = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kWidth, kHeight,
                                             D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS));
    constexpr UINT kChecksSize = 16;
    const std::vector<uint32_t> texels = MakeChecks(kChecksSize);
    texture_ = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kChecksSize, kChecksSize),
                                 Bytes(texels));
    color_view_ = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
    depth_view_ = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
    // Slot 0 is for the checks and is filled below. Finish fills slots 1 and 2 with color_ and
    // picture_, which must lie side by side for its table.
    views_ = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 3);
    // A null description takes format and dimension from the resource, so the views of the
    // multisampled textures are multisampled too.
    gpu->CreateRenderTargetView(color_.Get(), nullptr, color_view_.At(0).cpu);
    gpu->CreateShaderResourceView(texture_.Get(), nullptr, views_.At(0).cpu);
    gpu->CreateDepthStencilView(depth_.Get(), nullptr, depth_view_.At(0).cpu);
  }

  // Records the whole frame into one command list, runs it, then reads the result. The order
  // counts: the mesh lays down the depth that the patch is tested against, the quads blend with
  // what is already there, and Finish reads the colours once the drawing is done.
  std::vector<uint8_t> Draw() {
    ID3D12GraphicsCommandList& list = *gpu_.list;
    const D3D12_CPU_DESCRIPTOR_HANDLE color = color_view_.At(0).cpu;
    const D3D12_CPU_DESCRIPTOR_HANDLE depth = depth_view_.At(0).cpu;
    const float background[] = {0.05f, 0.07f, 0.15f, 1};
    const D3D12_VIEWPORT viewport{0, 0, kWidth, kHeight, 0, 1};
    const D3D12_RECT scissor{0, 0, kWidth, kHeight};
    list.ClearRenderTargetView(color, background, 0, nullptr);
    // 1 is the farthest depth, so the first surface in front of it passes LESS.
    list.ClearDepthStencilView(depth, D3D12_CLEAR_FLAG_DEPTH, 1, 0, 0, nullptr);
    list.OMSetRenderTargets(1, &color, FALSE, &depth);
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    DrawMesh(list);
    DrawPatch(list);
    DrawPoints(list);
    DrawQuads(list);
    Finish(list);
    gpu_.Execute();
    return gpu_.ReadTexture(picture_.Get(), D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  }

 private:
  // Sample count and depth format have to match the textures that Draw binds. DrawQuads takes the
  // depth format out again.
  static D3D12_GRAPHICS_PIPELINE_STATE_DESC Pipeline(ID3D12RootSignature* root_signature,
                                                     D3D12_SHADER_BYTECODE vertex,
                                                     D3D12_SHADER_BYTECODE pixel) {
    auto desc = PlainPipeline(root_signature, vertex, pixel);
    desc.SampleDesc.Count = kSamples;
    desc.DSVFormat = DXGI_FORMAT_D24_UNORM_S8_UINT;
    return desc;
  }

  // Pipelines and what they use live as long as the scene.
  template <class T>
  T* Keep(ComPtr<T> object) {
    EXPECT_TRUE(object);
    // A command list holds no references to the pipelines and buffers it names, so they must
    // outlive its execution. As IUnknown, objects of different kinds fit in one vector.
    kept_.push_back(object.template As<IUnknown>());
    return object.Get();
  }

  void DrawMesh(ID3D12GraphicsCommandList& list) {
    const Mesh mesh = MakeRing();
    ID3D12Resource* vertices = Keep(gpu_.CreateUpload(Bytes(mesh.vertices)));
    ID3D12Resource* indices = Keep(gpu_.CreateUpload(Bytes(mesh.indices)));

    const D3D12_DESCRIPTOR_RANGE range{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0};
    // Places in this array are the root parameter numbers used below: 0 for the transform, 1 for
    // the texture.
    const D3D12_ROOT_PARAMETER parameters[] = {
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV,
         .ShaderVisibility = D3D12_SHADER_VISIBILITY_VERTEX},
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {1, &range},
         .ShaderVisibility = D3D12_SHADER_VISIBILITY_PIXEL},
    };
    const D3D12_STATIC_SAMPLER_DESC sampler{
        .Filter = D3D12_FILTER_MIN_MAG_MIP_LINEAR,
        .AddressU = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
        .AddressV = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
        .AddressW = D3D12_TEXTURE_ADDRESS_MODE_WRAP,
        .MaxLOD = 1000,
    };
    // Without this flag a pipeline with an input layout can't be made from the root signature.
    ID3D12RootSignature* root = Keep(gpu_.CreateRootSignature(
        parameters, {&sampler, 1}, D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT));
    constexpr UINT kNext = D3D12_APPEND_ALIGNED_ELEMENT;
    const D3D12_INPUT_ELEMENT_DESC layout[] = {
        {"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0},
        {"NORMAL", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, kNext},
        {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, kNext},
    };
    auto desc = Pipeline(root, Code(mesh_vs), Code(mesh_ps));
    desc.InputLayout = {layout, 3};
    desc.RasterizerState.CullMode = D3D12_CULL_MODE_BACK;
    desc.DepthStencilState = {.DepthEnable = TRUE,
                              .DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ALL,
                              .DepthFunc = D3D12_COMPARISON_FUNC_LESS};
    list.SetPipelineState(Keep(gpu_.CreatePipeline(desc)));
    list.SetGraphicsRootSignature(root);
    const auto transform = MakeTransform();
    // A root view is a bare address that keeps nothing alive, hence Keep.
    list.SetGraphicsRootConstantBufferView(
        0, Keep(gpu_.CreateUpload(Bytes(transform)))->GetGPUVirtualAddress());
    ID3D12DescriptorHeap* const heaps[] = {views_.heap.Get()};
    // The heap must be set before a table that points into it. It also stays bound for Finish,
    // which sets a table from views_ but no heap.
    list.SetDescriptorHeaps(1, heaps);
    list.SetGraphicsRootDescriptorTable(1, views_.At(0).gpu);
    const D3D12_VERTEX_BUFFER_VIEW vertex_view{vertices->GetGPUVirtualAddress(),
                                               static_cast<UINT>(Bytes(mesh.vertices).size()),
                                               sizeof(Vertex)};
    const D3D12_INDEX_BUFFER_VIEW index_view{indices->GetGPUVirtualAddress(),
                                             static_cast<UINT>(Bytes(mesh.indices).size()),
                                             DXGI_FORMAT_R16_UINT};
    list.IASetVertexBuffers(0, 1, &vertex_view);
    list.IASetIndexBuffer(&index_view);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    list.DrawIndexedInstanced(static_cast<UINT>(mesh.indices.size()), 1, 0, 0, 0);
  }

  void DrawPatch(ID3D12GraphicsCommandList& list) {
    ID3D12RootSignature* root = Keep(gpu_.CreateRootSignature({}));
    auto desc = Pipeline(root, Code(patch_vs), Code(color_ps));
    desc.HS = Code(patch_hs);
    desc.DS = Code(patch_ds);
    desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH;
    // The write mask left out is zero, D3D12_DEPTH_WRITE_MASK_ZERO: the mesh can hide the patch,
    // but the patch leaves no depth behind.
    desc.DepthStencilState = {.DepthEnable = TRUE, .DepthFunc = D3D12_COMPARISON_FUNC_LESS};
    list.SetPipelineState(Keep(gpu_.CreatePipeline(desc)));
    list.SetGraphicsRootSignature(root);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_4_CONTROL_POINT_PATCHLIST);
    // Four vertices make a single patch of four control points.
    list.DrawInstanced(4, 1, 0, 0);
  }

  // Compiled shaders in containers, as the runtime makes them: a row of points, each of which
  // becomes a lozenge.
  void DrawPoints(ID3D12GraphicsCommandList& list) {
    // Point n stands at x = n * 0.25 - 0.875, so the eight run evenly from -0.875 to 0.875, while
    // red grows from 0 to 0.98.
    const std::vector<uint8_t> vertex = shader_assembler::Assemble(
        "vs",
        "dcl_input_sgv v0.x uint vertex_id\ndcl_output o0.xyzw\ndcl_output_siv o1.xyzw position\n"
        "dcl_temps 1\nutof r0.x, v0.x\nmad o1.x, r0.x, l(0.25), l(-0.875)\n"
        "mov o1.yzw, l(0, 0.85, 0, 1.0)\nmul o0.x, r0.x, l(0.14)\nmov o0.yzw, l(0, 0.8, 0.2, 1.0)\n"
        "ret\n");
    std::string corners =
        "dcl_input v[1][0].xyzw\ndcl_input_siv v[1][1].xyzw position\ndcl_input_primitive 1\n"
        "dcl_output_topology 5\ndcl_output o0.xyzw\ndcl_output_siv o1.xyzw position\n"
        "dcl_max_output 4\n";
    // Left, top, bottom, right: in strip order this gives two triangles that share the upright
    // middle edge. The offsets leave z and w alone, and w is 1, so they are plain fractions of the
    // viewport. Another corner would need a larger dcl_max_output.
    for (const char* corner : {"-0.06, 0", "0, 0.1", "0, -0.1", "0.06, 0"}) {
      corners += "mov o0, v[0][0]\nadd o1, v[0][1], l(" + std::string(corner) +
                 ", 0, 0)\nemit_stream m0\n";
    }
    const std::vector<uint8_t> geometry =
        shader_assembler::Assemble("gs", corners + "cut_stream m0\nret\n");
    const std::vector<uint8_t> pixel = shader_assembler::Assemble(
        "ps", "dcl_input_ps v0.xyzw linear\ndcl_output o0.xyzw\nmov o0, v0\nret\n");
    ID3D12RootSignature* root = Keep(gpu_.CreateRootSignature({}));
    // D3D12_SHADER_BYTECODE is a pointer and a length, so the assembled vectors must stay alive
    // until the pipeline is created.
    auto desc = Pipeline(root, Code(vertex), Code(pixel));
    desc.GS = Code(geometry);
    desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_POINT;
    list.SetPipelineState(Keep(gpu_.CreatePipeline(desc)));
    list.SetGraphicsRootSignature(root);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_POINTLIST);
    list.DrawInstanced(8, 1, 0, 0);
  }

  void DrawQuads(ID3D12GraphicsCommandList& list) {
    const D3D12_ROOT_PARAMETER constants = Constants(8);
    ID3D12RootSignature* root = Keep(gpu_.CreateRootSignature({&constants, 1}));
    auto desc = Pipeline(root, Code(quad_vs), Code(color_ps));
    desc.DSVFormat = DXGI_FORMAT_UNKNOWN;
    // Colour is source * alpha + target * (1 - alpha), so an alpha of 0.5 keeps half of what lies
    // beneath. Alphas are added, and the UNORM target holds them at 1.
    desc.BlendState.RenderTarget[0] = {
        .BlendEnable = TRUE,
        .SrcBlend = D3D12_BLEND_SRC_ALPHA,
        .DestBlend = D3D12_BLEND_INV_SRC_ALPHA,
        .BlendOp = D3D12_BLEND_OP_ADD,
        .SrcBlendAlpha = D3D12_BLEND_ONE,
        .DestBlendAlpha = D3D12_BLEND_ONE,
        .BlendOpAlpha = D3D12_BLEND_OP_ADD,
        .RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL,
    };
    list.SetPipelineState(Keep(gpu_.CreatePipeline(desc)));
    list.SetGraphicsRootSignature(root);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
    const float quads[][8] = {
        {-0.9f, -0.1f, -0.3f, -0.7f, 1, 0.2f, 0.1f, 0.5f},
        {-0.6f, -0.4f, 0, -0.9f, 0.1f, 1, 0.3f, 0.5f},
    };
    // Blending depends on order: the second quad goes over the first wherever they overlap. Root
    // constants are taken at the draw, so changing them for the next one leaves the earlier one as
    // it was.
    for (const auto& quad : quads) {
      list.SetGraphicsRoot32BitConstants(0, 8, quad, 0);
      list.DrawInstanced(4, 1, 0, 0);
    }
  }

  void Finish(ID3D12GraphicsCommandList& list) {
    gpu_->CreateShaderResourceView(color_.Get(), nullptr, views_.At(1).cpu);
    gpu_->CreateUnorderedAccessView(picture_.Get(), nullptr, nullptr, views_.At(2).cpu);
    // The last number is the offset from the start of the table, which begins at slot 1: color_ is
    // at 0 and picture_ at 1.
    const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0},
                                             {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 1, 0, 0, 1}};
    const D3D12_ROOT_PARAMETER parameters[] = {
        Constants(2),
        {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
         .DescriptorTable = {2, ranges}},
    };
    ID3D12RootSignature* root = Keep(gpu_.CreateRootSignature(parameters));
    list.SetPipelineState(Keep(gpu_.CreatePipeline(root, Code(finish_cs))));
    // The compute pass may not read the colours until the drawing to them has finished and the
    // texture has left the render target state.
    const D3D12_RESOURCE_BARRIER barrier =
        Transition(color_.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET,
                   D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
    list.ResourceBarrier(1, &barrier);
    list.SetComputeRootSignature(root);
    const UINT size[] = {kWidth, kHeight};
    list.SetComputeRoot32BitConstants(0, 2, size, 0);
    list.SetComputeRootDescriptorTable(1, views_.At(1).gpu);
    // Rounds up to whole groups of 8 by 8 pixels: 320 by 240 gives 40 by 30, and a width of 321
    // would give 41.
    list.Dispatch((kWidth + 7) / 8, (kHeight + 7) / 8, 1);
  }

  TestDevice& gpu_;
  ComPtr<ID3D12Resource> color_;
  ComPtr<ID3D12Resource> depth_;
  ComPtr<ID3D12Resource> picture_;
  ComPtr<ID3D12Resource> texture_;
  Descriptors color_view_;
  Descriptors depth_view_;
  Descriptors views_;
  std::vector<ComPtr<IUnknown>> kept_;
};

// Describes tightly packed RGBA bytes, the layout of the picture that Draw returns. libpng refuses
// the structure if the version isn't set.
png_image PictureInfo() {
  png_image info{};
  info.version = PNG_IMAGE_VERSION;
  info.width = kWidth;
  info.height = kHeight;
  info.format = PNG_FORMAT_RGBA;
  return info;
}

// Compares byte by byte over the length of the picture, which must therefore be no longer than the
// reference, 320 * 240 * 4 = 307200 bytes.
void ExpectReferencePicture(const std::vector<uint8_t>& picture) {
  png_image info = PictureInfo();
  ASSERT_TRUE(png_image_begin_read_from_file(&info, REFERENCE_PICTURE)) << info.message;
  ASSERT_EQ(info.width, kWidth);
  ASSERT_EQ(info.height, kHeight);
  // Opening the file has replaced the format with the file's own, so RGBA is asked for again
  // before the size is worked out.
  info.format = PNG_FORMAT_RGBA;
  std::vector<uint8_t> reference(PNG_IMAGE_SIZE(info));
  ASSERT_TRUE(png_image_finish_read(&info, nullptr, reference.data(), 0, nullptr));

  // Drivers may see an edge's samples differently, and round otherwise.
  constexpr int kTolerance = 12;
  size_t different = 0;
  for (size_t i = 0; i < picture.size(); ++i) {
    // The bytes are promoted to int before the subtraction, so a negative difference is no
    // trouble. Channels are counted, not pixels: one wrong pixel may add up to 4.
    different += std::abs(picture[i] - reference[i]) > kTolerance;
  }
  // Half a percent of the bytes, so 1535 may differ and 1536 may not. An empty picture fails too,
  // since 0 is not less than 0.
  EXPECT_LT(different, picture.size() / 200);
}

TEST_F(GraphicsTest, TheSceneLooksAsItShould) {
  const std::vector<uint8_t> picture = Scene(device()).Draw();
  // Written before the comparison, so the picture is there to look at when the test fails.
  if (const char* path = std::getenv("SCENE_PICTURE")) {
    png_image info = PictureInfo();
    ASSERT_TRUE(png_image_write_to_file(&info, path, 0, picture.data(), 0, nullptr));
  }
  ExpectReferencePicture(picture);
}

TEST_F(GraphicsTest, TheSceneLooksTheSameOnADriverWithNothingOptional) {
  Restrict([](platform::graphics::Abilities& driver) {
    // Just these four members carry over; whatever else the driver can do is dropped.
    driver = {driver.limits, driver.memory, driver.most_custom_borders, driver.address_bits};
    // Memory type 0 loses these two flags, while the other types keep theirs.
    driver.memory.memoryTypes[0].propertyFlags &=
        ~(VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT | VK_MEMORY_PROPERTY_HOST_CACHED_BIT);
  });
  // The measure is the same reference file and tolerance as above, so the two runs needn't agree
  // bit for bit.
  ExpectReferencePicture(Scene(device()).Draw());
}

}  // namespace
