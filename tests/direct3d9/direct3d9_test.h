// A small Direct3D 9 device inside of a scene. Whatever the validation layer says fails the test.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "platform/d3d9.h"

using platform::ComPtr;
using Vector = std::array<float, 4>;

#define EXPECT_OK(call) EXPECT_EQ(call, D3D_OK) << platform::LastRefusal()

// Within a thousandth, or that part of larger numbers.
testing::Matcher<Vector> IsNear(const Vector& expected, float tolerance = 1e-3f);

class Direct3D9Test : public testing::Test {
 protected:
  static constexpr UINT kSize = 8;
  static constexpr D3DCOLOR kBlack = 0xFF000000;
  static constexpr D3DCOLOR kWhite = 0xFFFFFFFF;
  static constexpr D3DCOLOR kRed = 0xFFFF0000;
  static constexpr D3DCOLOR kGreen = 0xFF00FF00;

  // What the shaders take at the start; they hand `value` on, and show it.
  struct Vertex {
    Vector position;
    Vector value;
  };

  Direct3D9Test();
  ~Direct3D9Test() override;

  // Behind the version; the vertex shader has v0 and o0 declared as the position.
  void SetVertexShader(const std::string& text);
  void SetPixelShader(const std::string& text);
  void SetDeclaration(std::vector<D3DVERTEXELEMENT9> elements);
  void SetStates(std::initializer_list<std::pair<D3DRENDERSTATETYPE, DWORD>> states);

  // A place in the back buffer's pixels.
  static Vertex At(float x, float y, const Vector& value = {1, 1, 1, 1}, float depth = 0.5f);
  // Clockwise, over all of the viewport.
  static std::array<Vertex, 4> Quad(const Vector& value, float depth = 0.5f);
  void Draw(D3DPRIMITIVETYPE type, UINT primitives, std::span<const Vertex> vertices);
  void DrawQuad(const Vector& value = {1, 1, 1, 1}, float depth = 0.5f);
  void Clear(D3DCOLOR color = kBlack);

  ComPtr<IDirect3DTexture9> CreateTexture(UINT width, UINT height, UINT levels, DWORD usage,
                                          D3DFORMAT format, D3DPOOL pool = D3DPOOL_DEFAULT);
  static ComPtr<IDirect3DSurface9> SurfaceOf(const ComPtr<IDirect3DTexture9>& texture);
  // From the rows of blocks of each level.
  template <class Block>
  ComPtr<IDirect3DTexture9> Upload(UINT width, UINT height, D3DFORMAT format,
                                   const std::vector<std::vector<Block>>& levels, DWORD usage = 0) {
    const auto staging = CreateTexture(width, height, levels.size(), 0, format, D3DPOOL_SYSTEMMEM);
    for (UINT level = 0; level < levels.size(); ++level) {
      D3DLOCKED_RECT locked;
      EXPECT_OK(staging->LockRect(level, &locked, nullptr, 0));
      std::memcpy(locked.pBits, levels[level].data(), levels[level].size() * sizeof(Block));
      EXPECT_OK(staging->UnlockRect(level));
    }
    auto texture = CreateTexture(width, height, usage ? 0 : levels.size(), usage, format);
    EXPECT_OK(device->UpdateTexture(staging.Get(), texture.Get()));
    return texture;
  }

  // The words of a target, row by row; without one, the back buffer's.
  std::vector<uint32_t> Read(IDirect3DSurface9* surface = nullptr);
  // The back buffer, a line for each row: '.' is black, '#' white, 'r' red, 'g' green.
  std::string Picture();
  // What a pixel shader leaves in r0, exactly. It runs for the pixel (0, 0), in `draw` or in a
  // quad.
  Vector Evaluate(const std::string& pixel_shader, const std::function<void()>& draw = {});

  ComPtr<IDirect3D9Ex> direct3d;
  ComPtr<IDirect3DDevice9Ex> device;
  ComPtr<IDirect3DSurface9> back_buffer;
};
