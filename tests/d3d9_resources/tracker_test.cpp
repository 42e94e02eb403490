/*
 * Runs the resource tracker against real guest memory and a small Direct3D device, and reads back
 * what a shader would get from its textures. Setup creates the memory and the device before the
 * tracker is initialized with that device; teardown shuts the tracker down while both still exist.
 * Tests write guest memory, advance frames and ask the tracker for textures, which are then drawn
 * into float targets and copied to system memory. The tracker is one shared instance, so each test
 * has to end with its shutdown. Its counters are read from the lines it logs.
 */
#include "tracker_test.h"

#include "model3_assembler/model3_assembler.h"
#include "validation.h"

namespace qx4::d3d9 {
namespace {

struct Vertex {
  Color position;
  Color coordinates;
};

// `s` and `t` run from -1 to 1 over the face.
Color CubeDirection(uint32_t face, float s, float t) {
  // The order is that of the Direct3D faces: +X, -X, +Y, -Y, +Z, -Z. The centre of face 4, with s
  // = t = 0, gives (0, 0, 1). The fourth component stays 0 for the caller to fill.
  const Color directions[] = {{1, -t, -s}, {-1, -t, s}, {s, 1, t},
                              {s, -1, -t}, {s, -t, 1},  {-s, -t, -1}};
  return directions[face];
}

}  // namespace

// A failed assertion in here skips the body of the test, but TearDown still runs.
void TrackerTest::SetUp() {
  using namespace zub::memory;
  ASSERT_TRUE(memory.Initialize());
  ASSERT_TRUE(memory.HeapForAddress(kView)->AllocFixed(
      kView + kMemory, 32 << 20, 0x10000, kMemoryAllocationReserveCommit, kMemoryProtectReadWrite));

  // Comes before the device is created, so that everything done with it is validated.
  ASSERT_TRUE(test_device::BeginValidation());
  ComPtr<IDirect3D9Ex> direct3d;
  ASSERT_EQ(Direct3DCreate9Ex(D3D_SDK_VERSION, direct3d.ReleaseAndGetAddressOf()), D3D_OK);
  D3DPRESENT_PARAMETERS parameters{.BackBufferWidth = kBackBufferSide,
                                   .BackBufferHeight = kBackBufferSide,
                                   .BackBufferFormat = D3DFMT_A8R8G8B8,
                                   .BackBufferCount = 1,
                                   .SwapEffect = D3DSWAPEFFECT_DISCARD,
                                   .Windowed = TRUE,
                                   .PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE};
  ASSERT_EQ(direct3d->CreateDeviceEx(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, nullptr,
                                     D3DCREATE_HARDWARE_VERTEXPROCESSING, &parameters, nullptr,
                                     device.ReleaseAndGetAddressOf()),
            D3D_OK);
  // The scene stays open for the whole test, since Direct3D 9 draws only inside of one.
  device->BeginScene();
  tracker.Initialize(device.Get());

  // The offsets 0 and 16 have to match the layout of Vertex.
  const D3DVERTEXELEMENT9 elements[] = {{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITION},
                                        {0, 16, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_TEXCOORD},
                                        D3DDECL_END()};
  device->CreateVertexDeclaration(elements, declaration_.ReleaseAndGetAddressOf());
  const auto tokens = model3::Assemble(R"(vs_3_0
      dcl_position v0
      dcl_texcoord v1
      dcl_position o0
      dcl_texcoord o1
      mov o0, v0
      mov o1, v1)");
  ASSERT_EQ(device->CreateVertexShader(tokens.data(), vertex_shader_.ReleaseAndGetAddressOf()),
            D3D_OK);
}

void TrackerTest::TearDown() {
  // The shutdown comes first, so that complaints about it are caught as well.
  tracker.Shutdown();
  EXPECT_EQ(test_device::ValidationComplaints(), "");
}

void TrackerTest::AdvanceFrames(uint32_t count) {
  while (count--) tracker.AdvanceFrame();
}

// Draws the level at its own size, one pixel for each texel, four times over: each pass writes one
// channel to a one-channel float target, and the passes are put together into colors. The result
// is ordered by rows. The device keeps the changed target, shaders and states afterwards.
std::vector<Color> TrackerTest::Sample(IDirect3DBaseTexture9* texture, const Texture& guest,
                                       Place place) {
  // Small sides stop at 1: a height of 4 at level 3 would otherwise shift to 0.
  const uint32_t width = std::max(guest.width >> place.level, 1u);
  const uint32_t height = std::max(guest.height >> place.level, 1u);
  const auto corner = [&](float u, float v) {
    // Aims at the middle of the slice: layer 1 of 4 gives 0.375.
    Color coordinates = {u, v, (place.layer + 0.5f) / guest.depth};
    if (guest.dimension == kCube) coordinates = CubeDirection(place.layer, 2 * u - 1, 2 * v - 1);
    // texldl takes the level from the fourth component. It is set last because the cube direction
    // replaces the whole value.
    coordinates[3] = place.level;
    // Direct3D 9 has pixel centres at whole coordinates. Moving the quad by half a pixel, 1 /
    // width in clip space, to the left and up puts each pixel onto the centre of a texel.
    return Vertex{{2 * u - 1 - 1.0f / width, 1 - 2 * v + 1.0f / height, 0, 1}, coordinates};
  };
  const Vertex quad[] = {corner(0, 0), corner(1, 0), corner(0, 1), corner(1, 1)};

  ComPtr<IDirect3DTexture9> target;
  ComPtr<IDirect3DSurface9> surface, copy;
  device->CreateTexture(width, height, 1, D3DUSAGE_RENDERTARGET, D3DFMT_R32F, D3DPOOL_DEFAULT,
                        target.ReleaseAndGetAddressOf(), nullptr);
  target->GetSurfaceLevel(0, surface.ReleaseAndGetAddressOf());
  device->CreateOffscreenPlainSurface(width, height, D3DFMT_R32F, D3DPOOL_SYSTEMMEM,
                                      copy.ReleaseAndGetAddressOf(), nullptr);
  device->SetDepthStencilSurface(nullptr);
  device->SetRenderTarget(0, surface.Get());
  device->SetRenderState(D3DRS_CULLMODE, D3DCULL_NONE);
  device->SetVertexDeclaration(declaration_.Get());
  device->SetVertexShader(vertex_shader_.Get());
  device->SetTexture(0, texture);
  // Without a mip filter the level in the coordinates would be ignored and the top level read.
  device->SetSamplerState(0, D3DSAMP_MIPFILTER, D3DTEXF_POINT);

  std::vector<Color> texels(width * height);
  for (uint32_t channel = 0; channel < 4; ++channel) {
    constexpr const char* kKinds[] = {"2d", "2d", "volume", "cube"};
    const auto dimension = static_cast<uint32_t>(guest.dimension);
    ComPtr<IDirect3DPixelShader9>& shader = pixel_shaders_[dimension][channel];
    // Shaders are assembled when first needed and kept for the rest of the test.
    if (!shader) {
      const auto tokens = model3::Assemble(
          fmt::format("ps_3_0\n dcl_texcoord v0\n dcl_{} s0\n texldl r0, v0, s0\n mov oC0, r0.{}",
                      kKinds[dimension], "xyzw"[channel]));
      device->CreatePixelShader(tokens.data(), shader.ReleaseAndGetAddressOf());
    }
    device->SetPixelShader(shader.Get());
    EXPECT_EQ(device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, quad, sizeof(Vertex)), D3D_OK);
    EXPECT_EQ(device->GetRenderTargetData(surface.Get(), copy.Get()), D3D_OK);
    D3DLOCKED_RECT locked;
    copy->LockRect(&locked, nullptr, D3DLOCK_READONLY);
    for (uint32_t i = 0; i < texels.size(); ++i) {
      // Rows may be padded, so they are found by the pitch: with a width of 64, i = 70 is column 6
      // of row 1.
      const auto* row = static_cast<const uint8_t*>(locked.pBits) + i / width * locked.Pitch;
      texels[i][channel] = reinterpret_cast<const float*>(row)[i % width];
    }
    copy->UnlockRect();
  }
  return texels;
}

// This is a real bind to sampler 0: it may decode the texture and it counts as a use of it.
Color TrackerTest::FirstTexel(const Texture& guest) {
  return Sample(tracker.GetTexture(DescOf(guest), 0), guest, {}).front();
}

uint64_t TrackerTest::Statistic(std::string_view line, std::string_view name) {
  // Drops what was logged earlier, so that only fresh statistics are searched.
  log.Take();
  tracker.LogCacheStats();
  for (const std::string& text : log.Take()) {
    if (text.find(line) == text.npos) continue;
    // The search for the name starts at the match of `line`, which skips the same name further
    // ahead in the text. The number ends at the first character that is not a digit.
    return std::stoull(text.substr(text.find(name, text.find(line)) + name.size()));
  }
  ADD_FAILURE() << "no line with " << line;
  return 0;
}

}  // namespace qx4::d3d9
