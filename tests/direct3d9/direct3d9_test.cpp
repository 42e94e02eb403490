/*
 * Gives each test a Direct3D 9 device with an 8 x 8 back buffer, an open scene and simple shaders
 * that pass a value through to the target. Tests replace the shaders, declaration or states they
 * care about, draw vertices placed in pixels, and read a target back as words, as a picture in
 * letters or as the exact result of a shader. The device keeps its state between these calls, so
 * what one helper sets holds for the draws after it. Calls that fail and complaints of the
 * validation layer both count as test failures.
 */
#include "direct3d9_test.h"

#include <bit>
#include <cmath>

#include "model3_assembler/model3_assembler.h"
#include "validation.h"

// The tolerance grows with the number but never shrinks below its plain value: by 0.001, 200 may
// be off by 0.2, while 0.5 may be off by 0.001.
testing::Matcher<Vector> IsNear(const Vector& expected, float tolerance) {
  std::vector<testing::Matcher<float>> components;
  for (const float each : expected) {
    components.push_back(testing::FloatNear(each, tolerance * std::max(1.0f, std::abs(each))));
  }
  return testing::ElementsAreArray(components);
}

// Uses expectations throughout, as the fatal assertions of GoogleTest cannot be used in a
// constructor.
Direct3D9Test::Direct3D9Test() {
  EXPECT_TRUE(test_device::BeginValidation());
  EXPECT_OK(Direct3DCreate9Ex(D3D_SDK_VERSION, direct3d.ReleaseAndGetAddressOf()));
  D3DPRESENT_PARAMETERS parameters{
      .BackBufferWidth = kSize,
      .BackBufferHeight = kSize,
      .BackBufferFormat = D3DFMT_A8R8G8B8,
      .BackBufferCount = 1,
      .SwapEffect = D3DSWAPEFFECT_DISCARD,
      .Windowed = TRUE,
      .EnableAutoDepthStencil = TRUE,
      .AutoDepthStencilFormat = D3DFMT_D24S8,
      .PresentationInterval = D3DPRESENT_INTERVAL_IMMEDIATE,
  };
  EXPECT_OK(direct3d->CreateDeviceEx(D3DADAPTER_DEFAULT, D3DDEVTYPE_HAL, nullptr,
                                     D3DCREATE_HARDWARE_VERTEXPROCESSING, &parameters, nullptr,
                                     device.ReleaseAndGetAddressOf()));
  EXPECT_OK(
      device->GetBackBuffer(0, 0, D3DBACKBUFFER_TYPE_MONO, back_buffer.ReleaseAndGetAddressOf()));
  // The offsets 0 and 16 have to match the layout of Vertex.
  SetDeclaration({{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITION},
                  {0, 16, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_TEXCOORD}});
  SetVertexShader("dcl_texcoord v1 \n dcl_texcoord o1 \n mov o1, v1");
  SetPixelShader("dcl_texcoord v0 \n mov oC0, v0");
  Clear();
  EXPECT_OK(device->BeginScene());
}

Direct3D9Test::~Direct3D9Test() {
  // All three are released by hand, because members would otherwise go only after this body, when
  // the complaints have already been read.
  device.Reset();
  direct3d.Reset();
  back_buffer.Reset();
  EXPECT_EQ(test_device::ValidationComplaints(), "");
}

void Direct3D9Test::SetVertexShader(const std::string& text) {
  const auto tokens =
      model3::Assemble("vs_3_0 \n dcl_position v0 \n dcl_position o0 \n mov o0, v0 \n" + text);
  ComPtr<IDirect3DVertexShader9> shader;
  EXPECT_OK(device->CreateVertexShader(tokens.data(), shader.ReleaseAndGetAddressOf()));
  // The device holds its own reference to the shader that is set, so the local one may go.
  EXPECT_OK(device->SetVertexShader(shader.Get()));
}

void Direct3D9Test::SetPixelShader(const std::string& text) {
  ComPtr<IDirect3DPixelShader9> shader;
  EXPECT_OK(device->CreatePixelShader(model3::Assemble("ps_3_0 \n" + text).data(),
                                      shader.ReleaseAndGetAddressOf()));
  EXPECT_OK(device->SetPixelShader(shader.Get()));
}

// Taken by value, so that the end marker can be added here and callers leave it out.
void Direct3D9Test::SetDeclaration(std::vector<D3DVERTEXELEMENT9> elements) {
  elements.push_back(D3DDECL_END());
  ComPtr<IDirect3DVertexDeclaration9> declaration;
  EXPECT_OK(device->CreateVertexDeclaration(elements.data(), declaration.ReleaseAndGetAddressOf()));
  EXPECT_OK(device->SetVertexDeclaration(declaration.Get()));
}

void Direct3D9Test::SetStates(std::initializer_list<std::pair<D3DRENDERSTATETYPE, DWORD>> states) {
  for (const auto& [state, value] : states) EXPECT_OK(device->SetRenderState(state, value));
}

// Turns pixels into clip space with y pointing down: (0, 0) becomes (-1, 1), and (4, 4) becomes
// (0, 0). As Direct3D 9 has pixel centres at whole coordinates, (0, 0) is the centre of the first
// pixel, not its corner.
Direct3D9Test::Vertex Direct3D9Test::At(float x, float y, const Vector& value, float depth) {
  return {{2 * x / kSize - 1, 1 - 2 * y / kSize, depth, 1}, value};
}

std::array<Direct3D9Test::Vertex, 4> Direct3D9Test::Quad(const Vector& value, float depth) {
  // In the order of a triangle strip: top left, top right, bottom left, bottom right.
  return {At(0, 0, value, depth), At(kSize, 0, value, depth), At(0, kSize, value, depth),
          At(kSize, kSize, value, depth)};
}

// The number of vertices is not checked against the primitives: a strip of n triangles needs n +
// 2, a list 3n. Drawing from user memory also unsets stream 0, so a test with a vertex buffer has
// to set it again.
void Direct3D9Test::Draw(D3DPRIMITIVETYPE type, UINT primitives, std::span<const Vertex> vertices) {
  EXPECT_OK(device->DrawPrimitiveUP(type, primitives, vertices.data(), sizeof(Vertex)));
}

void Direct3D9Test::DrawQuad(const Vector& value, float depth) {
  Draw(D3DPT_TRIANGLESTRIP, 2, Quad(value, depth));
}

void Direct3D9Test::Clear(D3DCOLOR color) {
  // Clears depth to 1 and stencil to 0 too, which needs a depth-stencil surface with stencil bits
  // to be bound.
  EXPECT_OK(device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, color,
                          1, 0));
}

ComPtr<IDirect3DTexture9> Direct3D9Test::CreateTexture(UINT width, UINT height, UINT levels,
                                                       DWORD usage, D3DFORMAT format,
                                                       D3DPOOL pool) {
  ComPtr<IDirect3DTexture9> texture;
  EXPECT_OK(device->CreateTexture(width, height, levels, usage, format, pool,
                                  texture.ReleaseAndGetAddressOf(), nullptr));
  return texture;
}

ComPtr<IDirect3DSurface9> Direct3D9Test::SurfaceOf(const ComPtr<IDirect3DTexture9>& texture) {
  ComPtr<IDirect3DSurface9> surface;
  EXPECT_OK(texture->GetSurfaceLevel(0, surface.ReleaseAndGetAddressOf()));
  return surface;
}

// Render targets cannot be locked for reading in general, so the surface is copied into one in
// system memory of the same size and format.
std::vector<uint32_t> Direct3D9Test::Read(IDirect3DSurface9* surface) {
  if (!surface) surface = back_buffer.Get();
  D3DSURFACE_DESC desc;
  EXPECT_OK(surface->GetDesc(&desc));
  ComPtr<IDirect3DSurface9> copy;
  EXPECT_OK(device->CreateOffscreenPlainSurface(desc.Width, desc.Height, desc.Format,
                                                D3DPOOL_SYSTEMMEM, copy.ReleaseAndGetAddressOf(),
                                                nullptr));
  EXPECT_OK(device->GetRenderTargetData(surface, copy.Get()));
  D3DLOCKED_RECT locked;
  EXPECT_OK(copy->LockRect(&locked, nullptr, D3DLOCK_READONLY));
  // The words are taken as one block below, so this holds only for formats of four bytes whose
  // rows have no padding: a width of 8 must have a pitch of 32.
  EXPECT_EQ(locked.Pitch, desc.Width * sizeof(uint32_t));
  const auto* words = static_cast<const uint32_t*>(locked.pBits);
  return {words, words + desc.Width * desc.Height};
}

std::string Direct3D9Test::Picture() {
  const std::map<D3DCOLOR, char> letters{{kBlack, '.'}, {kWhite, '#'}, {kRed, 'r'}, {kGreen, 'g'}};
  std::string picture;
  for (const uint32_t pixel : Read()) {
    picture += letters.contains(pixel) ? letters.at(pixel) : '?';
    // Each line has 9 characters with its break. After 8 letters the size modulo 9 is 8, and the
    // break is added.
    if (picture.size() % (kSize + 1) == kSize) picture += '\n';
  }
  return picture;
}

// Spreads r0 over four one-channel float targets, as the back buffer would round the values to 8
// bits. The targets are not cleared, so `draw` has to cover the pixel (0, 0). The pixel shader
// stays set afterwards.
Vector Direct3D9Test::Evaluate(const std::string& pixel_shader, const std::function<void()>& draw) {
  std::array<ComPtr<IDirect3DSurface9>, 4> targets;
  for (DWORD i = 0; i < targets.size(); ++i) {
    // The texture goes out of reach at once, but its surface keeps it alive.
    targets[i] = SurfaceOf(CreateTexture(kSize, kSize, 1, D3DUSAGE_RENDERTARGET, D3DFMT_R32F));
    EXPECT_OK(device->SetRenderTarget(i, targets[i].Get()));
  }
  // Ahead of its subroutines.
  std::string text = pixel_shader + "\n";
  // Goes in front of the first "ret" in the text. Without one, find gives npos, and the minimum
  // turns that into the end of the text.
  text.insert(std::min(text.find("ret"), text.size()),
              "mov oC0, r0.x \n mov oC1, r0.y \n mov oC2, r0.z \n mov oC3, r0.w \n");
  SetPixelShader(text);
  draw ? draw() : DrawQuad();
  Vector result;
  for (DWORD i = 0; i < targets.size(); ++i) {
    result[i] = std::bit_cast<float>(Read(targets[i].Get())[0]);
    // Target 0 must not be null, so it gets the back buffer again; the other three are unset.
    EXPECT_OK(device->SetRenderTarget(i, i ? nullptr : back_buffer.Get()));
  }
  return result;
}
