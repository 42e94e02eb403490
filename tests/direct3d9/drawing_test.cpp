// Which pixels a draw reaches, and what becomes of them.
#include <bit>
#include <thread>

#include "direct3d9_test.h"
#include "platform/d3d12.h"

namespace {

using testing::Each;

constexpr Vector kRedValue{1, 0, 0, 1};
constexpr Vector kGreenValue{0, 1, 0, 1};

// An upper or left edge takes the centres it passes through, a lower or right one does not. The
// strip from (0, 0) to (3, 2) therefore fills columns 0 to 2 of rows 0 and 1, and nothing of
// column 3 or row 2.
TEST_F(Direct3D9Test, PixelCentresLieAtWholeCoordinates) {
  // An edge through centres has them if it is the left or the upper one.
  Draw(D3DPT_TRIANGLESTRIP, 2, std::array{At(0, 0), At(3, 0), At(0, 2), At(3, 2)});
  // Edges at 4.1 and 7.1 enclose the centres 5, 6 and 7, and those at 0.9 and 2.9 the rows 1 and
  // 2. If centres lay at halves, column 4 would be filled in place of column 7.
  Draw(D3DPT_TRIANGLEFAN, 2,
       std::array{At(4.1f, 0.9f), At(7.1f, 0.9f), At(7.1f, 2.9f), At(4.1f, 2.9f)});
  // The slanted edge runs through centres where x + y = 8. It is a right edge, so they stay empty
  // and the rows 4 to 7 get 4, 3, 2 and 1 pixels.
  Draw(D3DPT_TRIANGLELIST, 1, std::array{At(0, 4), At(4, 4), At(0, 8)});
  // A point goes to the nearest centre: (4.8, 5.2) lands on column 5 of row 5.
  Draw(D3DPT_POINTLIST, 2, std::array{At(6, 4, kRedValue), At(4.8f, 5.2f, kRedValue)});
  Draw(D3DPT_LINESTRIP, 1, std::array{At(2.4f, 7, kGreenValue), At(6.4f, 7, kGreenValue)});
  const std::string picture = Picture();
  // A row of the picture is eight characters and a line break, so 7 * 9 ends just before row 7,
  // which is compared on its own.
  EXPECT_EQ(picture.substr(0, 7 * 9),
            "###.....\n"
            "###..###\n"
            ".....###\n"
            "........\n"
            "####..r.\n"
            "###..r..\n"
            "##......\n");
  // Drivers differ at a line's ends.
  EXPECT_THAT(picture.substr(7 * 9), testing::MatchesRegex("#\\..ggg.\\.\n"));
}

TEST_F(Direct3D9Test, ViewportAndScissorBoundDrawsAndClears) {
  // Columns 1 to 6 and rows 1 to 4. The scissor rectangle is set as well but its test is still
  // off, so the first draw fills the whole viewport. The rectangle may reach beyond the target.
  const D3DVIEWPORT9 viewport{1, 1, 6, 4, 0, 1};
  const RECT scissor{4, 3, 100, 100};
  EXPECT_OK(device->SetViewport(&viewport));
  EXPECT_OK(device->SetScissorRect(&scissor));
  Draw(D3DPT_TRIANGLELIST, 1, std::array{At(-9, -9), At(40, -9), At(-9, 40)});
  // The rectangle is cut to the viewport: of columns -5 to 2 and rows 0 to 2 only columns 1 and 2
  // of rows 1 and 2 turn red. The scissor rectangle, still switched off, does not touch this
  // clear.
  const D3DRECT rectangle{-5, 0, 3, 3};
  EXPECT_OK(device->Clear(1, &rectangle, D3DCLEAR_TARGET, kRed, 1, 0));
  // From here on the test applies to clears too: green reaches only what viewport and scissor
  // share, columns 4 to 6 of rows 3 and 4.
  SetStates({{D3DRS_SCISSORTESTENABLE, TRUE}});
  Clear(kGreen);
  // This leaves a single pixel in common with the viewport, column 6 of row 4.
  const RECT corner{6, 4, 8, 8};
  EXPECT_OK(device->SetScissorRect(&corner));
  DrawQuad(kRedValue);
  EXPECT_EQ(Picture(),
            "........\n"
            ".rr####.\n"
            ".rr####.\n"
            ".###ggg.\n"
            ".###ggr.\n"
            "........\n"
            "........\n"
            "........\n");

  // Setting target 0, even to the surface it already has, puts viewport and scissor rectangle back
  // to the full size. The scissor test is still on, so a rectangle left over would show as pixels
  // that are not white.
  EXPECT_OK(device->SetRenderTarget(0, back_buffer.Get()));
  DrawQuad();
  EXPECT_THAT(Read(), Each(kWhite));
}

TEST_F(Direct3D9Test, CullingAndWireframes) {
  // On a screen whose y points down, this goes down the left side first and then up to the right.
  // The initial cull mode drops that order, so the first draw leaves no trace, and the triangle is
  // large enough to cover every pixel once it is let through.
  const std::array counterclockwise{At(-2, -2), At(-2, 20), At(20, -2)};
  Draw(D3DPT_TRIANGLELIST, 1, counterclockwise);
  SetStates({{D3DRS_CULLMODE, D3DCULL_CW}});
  // The quad winds the other way and is now the one to be dropped. The single read that follows
  // vouches for both draws.
  DrawQuad();
  EXPECT_THAT(Read(), Each(kBlack));
  Draw(D3DPT_TRIANGLELIST, 1, counterclockwise);
  EXPECT_THAT(Read(), Each(kWhite));

  Clear();
  SetStates({{D3DRS_CULLMODE, D3DCULL_NONE}, {D3DRS_FILLMODE, D3DFILL_WIREFRAME}});
  Draw(D3DPT_TRIANGLELIST, 1, std::array{At(1, 1), At(7, 1), At(1, 7)});
  // (3, 1) lies on the upper edge, whereas (3, 3) is inside, off the slanted edge where x + y = 8.
  // Only the first may be drawn.
  EXPECT_EQ(Read()[1 * kSize + 3], kWhite);
  EXPECT_EQ(Read()[3 * kSize + 3], kBlack);
}

TEST_F(Direct3D9Test, DepthIsTestedAsTheStatesSay) {
  // The function's bits let pass what is nearer, as near, and further.
  for (DWORD function = D3DCMP_NEVER; function <= D3DCMP_ALWAYS; ++function) {
    // D3DCMP_NEVER is 1, so function - 1 is a mask: bit 0 for less, bit 1 for equal, bit 2 for
    // greater. D3DCMP_LESSEQUAL, 4, gives 3: the green quads at 0.25 and 0.5 pass, the one at 0.75
    // does not.
    for (int bit = 0; bit < 3; ++bit) {
      Clear();
      // The function of the round before is still set; ALWAYS makes sure that the red quad leaves
      // 0.5 in the depth buffer.
      SetStates({{D3DRS_ZFUNC, D3DCMP_ALWAYS}});
      DrawQuad(kRedValue, 0.5f);
      SetStates({{D3DRS_ZFUNC, function}});
      // 0.25, 0.5 and 0.75 are exact in binary, so the middle one really compares as equal.
      DrawQuad(kGreenValue, 0.25f + 0.25f * bit);
      EXPECT_EQ(Read()[0], (function - 1) >> bit & 1 ? kGreen : kRed) << function << bit;
    }
  }
  // Neither of these writes depth.
  SetStates({{D3DRS_ZFUNC, D3DCMP_LESS}});
  // If the red quad had left its 0.1 behind, the green one at 0.9 would fail the LESS test. Each
  // state is switched on again before the second draw, so the next round and the clipping check
  // start with both on.
  for (const D3DRENDERSTATETYPE state : {D3DRS_ZENABLE, D3DRS_ZWRITEENABLE}) {
    Clear();
    SetStates({{state, FALSE}});
    DrawQuad(kRedValue, 0.1f);
    SetStates({{state, TRUE}});
    DrawQuad(kGreenValue, 0.9f);
    EXPECT_EQ(Read()[0], kGreen);
  }
  // What is not between the planes is clipped.
  Clear();
  // Were the depth clamped to 0 instead, the quad would pass the LESS test and show up red.
  DrawQuad(kRedValue, -0.1f);
  EXPECT_THAT(Read(), Each(kBlack));
}

TEST_F(Direct3D9Test, SmallDepthThatIsNotTestedIsNotInTheWay) {
  ComPtr<IDirect3DSurface9> small;
  EXPECT_OK(device->CreateDepthStencilSurface(2, 2, D3DFMT_D24S8, D3DMULTISAMPLE_NONE, 0, TRUE,
                                              small.ReleaseAndGetAddressOf(), nullptr));
  // The depth surface has 2 by 2 pixels and the target kSize by kSize. With the depth test off,
  // its size must neither make the draw fail nor limit it to a corner.
  EXPECT_OK(device->SetDepthStencilSurface(small.Get()));
  SetStates({{D3DRS_ZENABLE, D3DZB_FALSE}});
  DrawQuad();
  EXPECT_THAT(Read(), Each(kWhite));
}

// As the renderer resolves depth: without a pixel shader into a texture, and from there through the
// one shader that can be compiled, with vertices that are transformed already.
TEST_F(Direct3D9Test, DepthCanBeCopiedIntoAColorTarget) {
  EXPECT_OK(direct3d->CheckDeviceFormat(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, D3DUSAGE_DEPTHSTENCIL,
                                        D3DRTYPE_TEXTURE, D3DFMT_INTZ));
  const auto depth = CreateTexture(kSize, kSize, 1, D3DUSAGE_DEPTHSTENCIL, D3DFMT_INTZ);
  EXPECT_OK(device->SetDepthStencilSurface(SurfaceOf(depth).Get()));
  Clear(kRed);
  // The viewport maps depth 0 to 1 onto 0.5 to 0.75. The quad ends up at 0.625, the middle of that
  // range, in the left four columns.
  const D3DVIEWPORT9 left_half{0, 0, kSize / 2, kSize, 0.5f, 0.75f};
  EXPECT_OK(device->SetViewport(&left_half));
  // Without a pixel shader a draw writes depth but no colour, so the target stays as red as it was
  // cleared.
  EXPECT_OK(device->SetPixelShader(nullptr));
  DrawQuad();
  EXPECT_THAT(Read(), Each(kRed));
  const D3DVIEWPORT9 last_column{kSize - 1, 0, 1, kSize, 0, 1};
  EXPECT_OK(device->SetViewport(&last_column));
  // The depth comes from the shader here: the quad's first component, 0.125, is passed on as v0.x.
  // Only the last column gets it; columns 4 to 6 keep the cleared depth of 1.
  SetPixelShader("dcl_texcoord v0 \n mov oC0, c0 \n mov oDepth, v0.x");
  DrawQuad({0.125f});

  constexpr std::string_view kSource =
      "sampler2D depth : register(s0);\nfloat4 main(float2 uv : TEXCOORD0) : COLOR {\n"
      "  return tex2D(depth, uv).rrrr;\n}\n";
  ComPtr<ID3DBlob> code, errors;
  // Both blobs are released before each call, so what the checks see belongs to the latest
  // compilation alone.
  const auto compile = [&](std::string_view source) {
    return D3DCompile(source.data(), source.size(), "depth_blit", nullptr, nullptr, "main",
                      "ps_2_0", 0, 0, code.ReleaseAndGetAddressOf(),
                      errors.ReleaseAndGetAddressOf());
  };
  // Without its first letter the source no longer parses. A failure has to bring messages and no
  // code.
  EXPECT_EQ(compile(kSource.substr(1)), E_FAIL);
  EXPECT_TRUE(errors && !code);
  ASSERT_EQ(compile(kSource), S_OK);
  ComPtr<IDirect3DPixelShader9> shader;
  EXPECT_OK(device->CreatePixelShader(static_cast<DWORD*>(code->GetBufferPointer()),
                                      shader.ReleaseAndGetAddressOf()));

  // The texture itself is let go at the end of this statement; the surface has to keep it alive.
  const auto copy = SurfaceOf(CreateTexture(10, 1, 1, D3DUSAGE_RENDERTARGET, D3DFMT_R32F));
  // The depth texture is about to be sampled, so it is unbound as the depth surface first.
  EXPECT_OK(device->SetDepthStencilSurface(nullptr));
  // This also resets the viewport, which would otherwise still be the single column set above.
  EXPECT_OK(device->SetRenderTarget(0, copy.Get()));
  EXPECT_OK(device->SetVertexShader(nullptr));
  // The positions are in pixels already and bypass vertex processing. Each vertex is six floats:
  // x, y, z, rhw and one pair of texture coordinates.
  EXPECT_OK(device->SetFVF(D3DFVF_XYZRHW | D3DFVF_TEX1));
  EXPECT_OK(device->SetPixelShader(shader.Get()));
  EXPECT_OK(device->SetTexture(0, depth.Get()));
  // From 0.5 to 8.5 the strip covers the centres 1 to 8 of ten, so columns 0 and 9 stay 0. At
  // column x the coordinate is (x - 0.5) / 8: column 1 gets 0.0625, the middle of depth texel 0,
  // and column 8 gets texel 7. Each depth thus appears one place to the right of where it was
  // drawn.
  constexpr float kCorners[][6] = {{0.5f, -0.5f, 0, 1, 0, 0},
                                   {8.5f, -0.5f, 0, 1, 1, 0},
                                   {0.5f, 0.5f, 0, 1, 0, 1},
                                   {8.5f, 0.5f, 0, 1, 1, 1}};
  EXPECT_OK(device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, kCorners, sizeof kCorners[0]));
  std::vector<float> depths;
  // Read returns raw 32-bit words; in this format they are the bits of a float.
  for (const uint32_t word : Read(copy.Get())) depths.push_back(std::bit_cast<float>(word));
  EXPECT_THAT(depths,
              testing::Pointwise(testing::FloatNear(1e-6f),
                                 {0.0, 0.625, 0.625, 0.625, 0.625, 1.0, 1.0, 1.0, 0.125, 0.0}));
}

// A D3DCOLOR holds alpha in its top byte, then red, green and blue, while a Vector starts with
// red. 0xCC336699 becomes (0.2, 0.4, 0.6, 0.8).
Vector ValueOf(D3DCOLOR color) {
  return {(color >> 16 & 255) / 255.0f, (color >> 8 & 255) / 255.0f, (color & 255) / 255.0f,
          (color >> 24) / 255.0f};
}

TEST_F(Direct3D9Test, Blending) {
  constexpr D3DCOLOR kThere = 0xCC336699;
  constexpr Vector s{0.5f, 0.3f, 0.1f, 0.4f};
  const Vector t = ValueOf(kThere);
  // The table is indexed by the D3DBLEND value, for channel i, with s as the source and t as what
  // is there already. For 11, the saturated alpha, colours get min(0.4, 1 - 0.8) = 0.2 and alpha
  // gets 1. Entries 14 and 15 are the blend factor and its inverse: 1 and 0, as the factor is left
  // at its initial white.
  const auto factor = [&](DWORD name, int i) {
    const float all[] = {0,        0,    1,        s[i],
                         1 - s[i], s[3], 1 - s[3], t[3],
                         1 - t[3], t[i], 1 - t[i], i == 3 ? 1 : std::min(s[3], 1 - t[3]),
                         0,        0,    1,        0};
    return all[name];
  };
  // The target is cleared again each time, so that every draw blends with t and not with an
  // earlier result. The tolerance is about one and a half steps of an 8-bit channel.
  const auto expect = [&](auto&& channel) {
    Clear(kThere);
    DrawQuad(s);
    EXPECT_THAT(ValueOf(Read()[0]),
                IsNear({channel(0), channel(1), channel(2), channel(3)}, 1.6f / 255));
  };
  SetStates({{D3DRS_ALPHABLENDENABLE, TRUE}});
  // 12 and 13 are not offered; the last test here expects 12 to be refused.
  for (const DWORD name : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 14, 15}) {
    SCOPED_TRACE(name);
    SetStates({{D3DRS_SRCBLEND, name}, {D3DRS_DESTBLEND, D3DBLEND_SRCALPHA}});
    expect([&](int i) { return s[i] * factor(name, i) + t[i] * s[3]; });
  }
  SetStates({{D3DRS_SRCBLEND, D3DBLEND_ONE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}});
  SetStates({{D3DRS_BLENDOP, D3DBLENDOP_SUBTRACT}});
  // Results below 0 are clamped by the target: red gives 0.5 - 0.2 = 0.3, green 0.3 - 0.4 becomes
  // 0.
  expect([&](int i) { return std::max(s[i] - t[i], 0.0f); });
  SetStates({{D3DRS_BLENDOP, D3DBLENDOP_REVSUBTRACT}});
  expect([&](int i) { return std::max(t[i] - s[i], 0.0f); });
  SetStates({{D3DRS_BLENDOP, D3DBLENDOP_MIN}});
  expect([&](int i) { return std::min(t[i], s[i]); });
  SetStates({{D3DRS_BLENDOP, D3DBLENDOP_MAX},
             {D3DRS_SEPARATEALPHABLENDENABLE, TRUE},
             {D3DRS_SRCBLENDALPHA, D3DBLEND_ZERO},
             {D3DRS_DESTBLENDALPHA, D3DBLEND_SRCALPHA}});
  // The operation for alpha is a state of its own and is still ADD, so alpha is 0.8 * 0.4 = 0.32
  // and not the maximum, 0.8.
  expect([&](int i) { return i == 3 ? t[3] * s[3] : std::max(t[i], s[i]); });
  SetStates({{D3DRS_ALPHABLENDENABLE, FALSE},
             {D3DRS_COLORWRITEENABLE, D3DCOLORWRITEENABLE_RED | D3DCOLORWRITEENABLE_ALPHA}});
  // With blending off, the channels in the mask take the source as it is, and green and blue keep
  // what was cleared.
  expect([&](int i) { return i == 0 || i == 3 ? s[i] : t[i]; });
}

TEST_F(Direct3D9Test, SrgbIsChosenForEachDrawAndSampler) {
  constexpr float kGrey = 0.7354f;  // 0.5, encoded
  SetStates({{D3DRS_SRGBWRITEENABLE, TRUE}});
  DrawQuad({0.5f, 0, 1, 0.5f});
  // Alpha is not encoded: 0.5 stays 0.5.
  EXPECT_THAT(ValueOf(Read()[0]), IsNear({kGrey, 0, 1, 0.5f}, 0.005f));
  // Blending is linear.
  SetStates({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}});
  DrawQuad({0.25f, 0.5f, 0, 0});
  // Red is 0.5 + 0.25 = 0.75 in linear terms, which encodes to 0.8808. Adding the encoded values
  // would have passed 1.
  EXPECT_THAT(ValueOf(Read()[0]), IsNear({0.8808f, kGrey, 1, 0.5f}, 0.008f));
  SetStates({{D3DRS_SRGBWRITEENABLE, FALSE}, {D3DRS_ALPHABLENDENABLE, FALSE}});
  DrawQuad({0.5f, 0, 1, 0.5f});
  EXPECT_THAT(ValueOf(Read()[0]), IsNear({0.5f, 0, 1, 0.5f}, 0.005f));

  // Red and alpha are both 0xBC, about 0.737, which decodes to 0.5. Both samplers share the
  // texture and only sampler 1 decodes, so the setting cannot belong to the texture. The shader
  // puts sampler 0's red and alpha in xy, and sampler 1's in zw, where alpha again is left alone.
  const auto texture = Upload<D3DCOLOR>(1, 1, D3DFMT_A8R8G8B8, {{0xBCBC0000}});
  EXPECT_OK(device->SetTexture(0, texture.Get()));
  EXPECT_OK(device->SetTexture(1, texture.Get()));
  EXPECT_OK(device->SetSamplerState(1, D3DSAMP_SRGBTEXTURE, TRUE));
  EXPECT_THAT(
      Evaluate("dcl_2d s0 \n dcl_2d s1 \n texld r0.xy, c0, s0.xw \n texld r0.zw, c0, s1.xxxw"),
      IsNear({kGrey, kGrey, 0.5f, kGrey}, 0.005f));
}

class Buffers : public Direct3D9Test {
 protected:
  // The offset is in bytes, and exactly the value's own bytes are locked and copied. The value
  // must therefore hold its data itself, as a std::array does and a std::vector does not.
  static void Write(auto& buffer, UINT offset, const auto& value, DWORD flags = 0) {
    void* data;
    EXPECT_OK(buffer->Lock(offset, sizeof value, &data, flags));
    std::memcpy(data, &value, sizeof value);
    EXPECT_OK(buffer->Unlock());
  }
  // A strip one pixel wide and as high as the target. A buffer of such columns keeps the n-th one
  // at vertex 4 * n.
  static std::array<Vertex, 4> Column(float x, const Vector& value = {1, 1, 1, 1}) {
    return {At(x, 0, value), At(x + 1, 0, value), At(x, kSize, value), At(x + 1, kSize, value)};
  }
  // The new buffer becomes stream 0, so it takes the place of one bound earlier.
  ComPtr<IDirect3DVertexBuffer9> BindVertices(UINT count, DWORD usage) {
    ComPtr<IDirect3DVertexBuffer9> buffer;
    EXPECT_OK(device->CreateVertexBuffer(count * sizeof(Vertex), usage, 0, D3DPOOL_DEFAULT,
                                         buffer.ReleaseAndGetAddressOf(), nullptr));
    EXPECT_OK(device->SetStreamSource(0, buffer.Get(), 0, sizeof(Vertex)));
    return buffer;
  }
  // Columns run the full height, so one row shows them all.
  std::string FirstRow() { return Picture().substr(0, kSize); }
};

TEST_F(Buffers, RewritingChangesNoDrawThatWasIssued) {
  const auto fixed = BindVertices(8, D3DUSAGE_WRITEONLY);
  Write(fixed, 0, std::array{Column(0), Column(2, kGreenValue)});
  EXPECT_OK(device->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2));
  // The first draw has been issued but need not have run yet. It must still show the white column
  // 0, although its vertices now hold the red column 1.
  Write(fixed, 0, Column(1, kRedValue));
  EXPECT_OK(device->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2));
  // The second half of the buffer was not rewritten and must still hold the green column 2.
  EXPECT_OK(device->DrawPrimitive(D3DPT_TRIANGLESTRIP, 4, 2));

  // Nor do constants, over several frames.
  const auto dynamic = BindVertices(4, D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY);
  SetPixelShader("mov oC0, c5");
  for (int x = 3; x < 8; ++x) {
    // Discarding lets go of the old contents while earlier draws may still need them. Vertices and
    // c5 change before each draw, and presenting after columns 3, 5 and 7 spreads these over
    // several frames.
    Write(dynamic, 0, Column(x), D3DLOCK_DISCARD);
    EXPECT_OK(device->SetPixelShaderConstantF(5, (x % 2 ? kRedValue : kGreenValue).data(), 1));
    EXPECT_OK(device->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2));
    if (x % 2) {
      EXPECT_OK(device->PresentEx(nullptr, nullptr, nullptr, nullptr, 0));
    }
  }
  EXPECT_EQ(FirstRow(), "#rgrgrgr");
}

// After a long rest, a dynamic buffer is read from a copy too.
TEST_F(Buffers, DynamicOnesTakeMoreWhileTheyAreDrawn) {
  const auto buffer = BindVertices(4 * kSize, D3DUSAGE_DYNAMIC | D3DUSAGE_WRITEONLY);
  std::string row(kSize, '.');
  for (UINT x = 0; x < kSize; ++x) {
    // NOOVERWRITE promises that vertices in use are left alone: each write goes behind the columns
    // already drawn.
    Write(buffer, 4 * x * sizeof(Vertex), Column(x), D3DLOCK_NOOVERWRITE);
    row[x] = '#';
    // Column 2 is followed by 70 frames without a write. Column 3 comes after that rest and must
    // still show up.
    for (int frame = 0; frame < (x == 2 ? 70 : 1); ++frame) {
      Clear();
      for (UINT column = 0; column <= x; ++column) {
        EXPECT_OK(device->DrawPrimitive(D3DPT_TRIANGLESTRIP, 4 * column, 2));
      }
      EXPECT_EQ(FirstRow(), row);
    }
  }
  void* data;
  // The flag is for dynamic buffers only, and this one is not.
  EXPECT_NE(BindVertices(4, 0)->Lock(0, 4, &data, D3DLOCK_NOOVERWRITE), D3D_OK);
}

// From its third frame on, a buffer is read from a copy.
TEST_F(Buffers, ThatStayForFramesCanStillBeRewritten) {
  const auto buffer = BindVertices(8, D3DUSAGE_WRITEONLY);
  const auto draw_both = [&] {
    for (const UINT first : {0, 4}) EXPECT_OK(device->DrawPrimitive(D3DPT_TRIANGLESTRIP, first, 2));
  };
  Write(buffer, 0, std::array{Column(0), Column(7, kGreenValue)});
  // The buffer rests for 0 to 4 frames between rewrites, so these fall both before and after the
  // change to a copy. At the start of a round it holds column x, and the green column 7, never
  // rewritten, has to survive.
  for (int x = 0; x < 5; ++x) {
    std::string row = ".......g";
    row[x] = '#';
    for (int frame = 0; frame < x; ++frame) {
      Clear();
      draw_both();
      EXPECT_EQ(FirstRow(), row);
    }
    Clear();
    draw_both();
    Write(buffer, 0, Column(x + 1));
    // Within one frame, the draws before the write must show column x and those after it column x
    // + 1.
    draw_both();
    row[x + 1] = '#';
    EXPECT_EQ(FirstRow(), row);
  }
}

TEST_F(Buffers, Indices) {
  const auto vertices = BindVertices(8, 0);
  Write(vertices, 0, std::array{Column(0), Column(2, kRedValue)});
  ComPtr<IDirect3DIndexBuffer9> shorts, words;
  EXPECT_OK(device->CreateIndexBuffer(16, 0, D3DFMT_INDEX16, D3DPOOL_DEFAULT,
                                      shorts.ReleaseAndGetAddressOf(), nullptr));
  EXPECT_OK(device->CreateIndexBuffer(24, 0, D3DFMT_INDEX32, D3DPOOL_DEFAULT,
                                      words.ReleaseAndGetAddressOf(), nullptr));
  Write(shorts, 0, std::array<uint16_t, 8>{7, 7, 0, 1, 2, 2, 1, 3});
  Write(words, 0, std::array<uint32_t, 6>{0, 1, 2, 900000, 900001, 900002});
  // Neither indices behind their buffer nor vertices behind theirs do harm.
  EXPECT_OK(device->SetIndices(shorts.Get()));
  // Starting at index 2 with base vertex 4, the first two triangles form the red column. The
  // buffer ends after those six indices, and the other 998 triangles must add nothing.
  EXPECT_OK(device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 4, 0, 4, 2, 1000));
  EXPECT_OK(device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 5000, 1));
  EXPECT_OK(device->SetIndices(words.Get()));
  // The first triangle covers the top pixel of column 0; the second names vertices far behind the
  // eight there are.
  EXPECT_OK(device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 2));

  // Of the eight vertices passed, the indices use only the last four, so column 6 appears and
  // column 4 does not. The array is a temporary, so the call has to be done with it when it
  // returns.
  constexpr uint16_t kOwn[] = {4, 5, 6, 7};
  EXPECT_OK(device->DrawIndexedPrimitiveUP(D3DPT_TRIANGLESTRIP, 4, 4, 2, kOwn, D3DFMT_INDEX16,
                                           std::array{Column(4), Column(6, kGreenValue)}.data(),
                                           sizeof(Vertex)));
  EXPECT_EQ(FirstRow(), "#.r...g.");

  // That draw has unset the indices and the stream.
  Clear();
  // Without indices the call fails; without a stream, the next one succeeds but draws nothing that
  // can be seen.
  EXPECT_EQ(device->DrawIndexedPrimitive(D3DPT_TRIANGLELIST, 0, 0, 4, 0, 1), D3DERR_INVALIDCALL);
  EXPECT_OK(device->DrawPrimitive(D3DPT_TRIANGLESTRIP, 0, 2));
  EXPECT_THAT(Read(), Each(kBlack));
}

TEST_F(Buffers, QueriesCountThePixelsThatPass) {
  ComPtr<IDirect3DQuery9> outer, inner;
  EXPECT_OK(device->CreateQuery(D3DQUERYTYPE_OCCLUSION, outer.ReleaseAndGetAddressOf()));
  EXPECT_OK(device->CreateQuery(D3DQUERYTYPE_OCCLUSION, inner.ReleaseAndGetAddressOf()));
  const auto result = [](const ComPtr<IDirect3DQuery9>& query) {
    DWORD pixels = 0;
    EXPECT_OK(query->GetData(&pixels, sizeof pixels, D3DGETDATA_FLUSH));
    return pixels;
  };
  EXPECT_OK(outer->Issue(D3DISSUE_BEGIN));
  Draw(D3DPT_TRIANGLESTRIP, 2, Column(3));
  EXPECT_OK(inner->Issue(D3DISSUE_BEGIN));
  // The quad lies behind the column drawn before, which hides 8 of the 64 pixels: 56 pass.
  DrawQuad(kRedValue, 0.75f);
  EXPECT_OK(inner->Issue(D3DISSUE_END));
  // Asked without the flush flag, right after its end, the query is not ready yet. The flag makes
  // the next call deliver the count.
  EXPECT_EQ(inner->GetData(nullptr, 0, 0), S_FALSE);
  EXPECT_EQ(result(inner), 56u);
  Clear();
  DrawQuad();
  EXPECT_OK(outer->Issue(D3DISSUE_END));
  DrawQuad();
  // The outer query spans the inner one and the flush for its result. The clear in between does
  // not count, nor does the quad drawn after the end.
  EXPECT_EQ(result(outer), 8u + 56 + 64);

  EXPECT_OK(inner->Issue(D3DISSUE_BEGIN));
  DrawQuad(kRedValue, 0.75f);
  EXPECT_OK(inner->Issue(D3DISSUE_END));
  // The full quad before hides all of this one. The query counts afresh and does not keep its 56.
  EXPECT_EQ(result(inner), 0u);
  EXPECT_OK(inner->Issue(D3DISSUE_BEGIN));  // and is released like that
}

// The uploads of these draws fill several batches, while another thread makes things.
TEST_F(Buffers, LongFramesAndOtherThreads) {
  // The thread is asked to stop and joined when the test's body ends, while the device still
  // exists.
  std::jthread other([&](std::stop_token stop) {
    for (int i = 0; i < 100 && !stop.stop_requested(); ++i) {
      EXPECT_TRUE(Upload<D3DCOLOR>(1, 1, D3DFMT_A8R8G8B8, {{kRed}}));
    }
  });
  // Each draw passes all 40000 vertices and uses four, which makes the uploads large and the
  // drawing small.
  std::vector<Vertex> vertices(40000);
  constexpr uint16_t kIndices[] = {0, 1, 2, 3};
  for (int i = 0; i < 96; ++i) {
    // Each column is drawn twelve times. Only the last draw of an even column is green (i = 11 for
    // column 0), so a draw lost or out of order would leave it red.
    std::ranges::copy(Column(i / 12, i % 24 == 11 ? kGreenValue : kRedValue), vertices.begin());
    EXPECT_OK(device->DrawIndexedPrimitiveUP(D3DPT_TRIANGLESTRIP, 0, vertices.size(), 2, kIndices,
                                             D3DFMT_INDEX16, vertices.data(), sizeof(Vertex)));
  }
  EXPECT_EQ(FirstRow(), "grgrgrgr");
}

TEST(Direct3D9, SharesTheDeviceOfDirect3D12) {
  ComPtr<ID3D12Device> twelve;
  ASSERT_EQ(D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_11_0,
                              IID_PPV_ARGS(twelve.ReleaseAndGetAddressOf())),
            S_OK);
  ComPtr<IDirect3D9Ex> nine;
  EXPECT_OK(Direct3DCreate9Ex(D3D_SDK_VERSION, nine.ReleaseAndGetAddressOf()));
  // Direct3D 12 has one device per adapter and process, so the new object refers to this same one.
  // Detaching gives up the test's reference by hand, and the count that remains, 1, is the one
  // held by `nine`.
  EXPECT_EQ(twelve.Detach()->Release(), 1u);
  // And has one of its own when that is gone.
  nine.Reset();
  EXPECT_OK(Direct3DCreate9Ex(D3D_SDK_VERSION, nine.ReleaseAndGetAddressOf()));
}

TEST_F(Direct3D9Test, WhatIsNotOfferedIsRefusedAndChangesNothing) {
  const auto plain = CreateTexture(kSize, kSize, 1, 0, D3DFMT_A8R8G8B8);
  ComPtr<IDirect3DTexture9> texture;
  const auto create = [&](UINT width, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool) {
    return device->CreateTexture(width, 4, levels, usage, format, pool,
                                 texture.ReleaseAndGetAddressOf(), nullptr);
  };
  // X plus Width wraps round to 16 in 32 bits.
  const D3DVIEWPORT9 huge{0xFFFFFFF0, 0, 32, 32, 0, 1};
  D3DLOCKED_RECT locked;
  // Among these: the scene has already begun; constants 223 and 224 would pass the 224 a pixel
  // shader has; `plain` is neither a render target nor lockable; and a 4 by 4 texture has three
  // levels (4, 2, 1), not four.
  const HRESULT results[] = {
      device->BeginScene(),
      device->SetRenderState(D3DRS_ALPHATESTENABLE, TRUE),
      device->SetRenderState(D3DRS_SRCBLEND, 12),
      device->SetRenderState(D3DRS_ZFUNC, 0),
      device->SetRenderState(D3DRENDERSTATETYPE{28}, 0),
      device->SetSamplerState(16, D3DSAMP_ADDRESSU, D3DTADDRESS_WRAP),
      device->SetSamplerState(0, D3DSAMP_ADDRESSU, 6),
      device->SetPixelShaderConstantF(223, Quad({})[0].position.data(), 2),
      device->SetRenderTarget(0, nullptr),
      device->SetRenderTarget(1, SurfaceOf(plain).Get()),
      device->SetDepthStencilSurface(back_buffer.Get()),
      device->SetViewport(&huge),
      device->SetFVF(D3DFVF_XYZRHW),
      device->DrawPrimitive(D3DPRIMITIVETYPE{7}, 0, 1),
      device->UpdateTexture(plain.Get(), plain.Get()),
      plain->LockRect(0, &locked, nullptr, 0),
      create(0, 1, 0, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT),
      create(4, 4, 0, D3DFMT_A8R8G8B8, D3DPOOL_DEFAULT),
      create(4, 1, 0, D3DFMT_INDEX16, D3DPOOL_DEFAULT),
      create(4, 1, D3DUSAGE_RENDERTARGET, D3DFMT_DXT1, D3DPOOL_DEFAULT),
      create(4, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8, D3DPOOL_SYSTEMMEM),
  };
  EXPECT_THAT(results, Each(D3DERR_INVALIDCALL));
  DWORD function = 0;
  // The refused value 0 must not have replaced the initial function.
  EXPECT_OK(device->GetRenderState(D3DRS_ZFUNC, &function));
  EXPECT_EQ(function, D3DCMP_LESSEQUAL);
  DrawQuad();

  EXPECT_OK(device->SetDepthStencilSurface(nullptr));
  // The clear is refused as a whole: had it done its colour part, the last read would find red.
  EXPECT_EQ(device->Clear(0, nullptr, D3DCLEAR_TARGET | D3DCLEAR_STENCIL, kRed, 1, 0),
            D3DERR_INVALIDCALL);
  ComPtr<IDirect3DSurface9> none;
  EXPECT_EQ(device->GetDepthStencilSurface(none.ReleaseAndGetAddressOf()), D3DERR_NOTFOUND);
  EXPECT_OK(device->EndScene());
  // Outside a scene nothing is drawn, so the white quad from before is still there.
  EXPECT_EQ(device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, Quad({}).data(), sizeof(Vertex)),
            D3DERR_INVALIDCALL);
  EXPECT_THAT(Read(), Each(kWhite));
}

}  // namespace
