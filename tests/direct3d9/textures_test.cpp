// What samplers read, and copies between surfaces.
#include "direct3d9_test.h"

namespace {

// Sample binds the texture to stage 0, passes the place in c0 and has a pixel shader read it with
// an explicit level, so no derivatives take part in choosing one. Sampler states made by Set stay
// until they are set again, and several tests build on the states of their earlier lines.
class Textures : public Direct3D9Test {
 protected:
  // `place`: with the level in w.
  Vector Sample(IDirect3DBaseTexture9* texture, const Vector& place, std::string type = "2d") {
    EXPECT_OK(device->SetTexture(0, texture));
    EXPECT_OK(device->SetPixelShaderConstantF(0, place.data(), 1));
    // The declared type need not be that of the bound texture, which the test of cubes and volumes
    // makes use of.
    return Evaluate("dcl_" + type + " s0 \n texldl r0, c0, s0");
  }
  void Set(D3DSAMPLERSTATETYPE state, DWORD value) {
    EXPECT_OK(device->SetSamplerState(0, state, value));
  }
};

TEST_F(Textures, FormatsFillTheirMissingChannels) {
  const struct {
    D3DFORMAT format;
    // Texels are given in 16-bit units with the lower one first: {0x6633, 0xCC99} is the word
    // 0xCC996633, so alpha is 0xCC / 255 = 0.8, red 0.6, green 0.4 and blue 0.2.
    std::vector<uint16_t> texel;
    // A missing alpha reads 1, and the float formats read 1 for missing colours too. Luminance is
    // repeated in red, green and blue.
    Vector expected;
  } kCases[] = {
      {D3DFMT_A8R8G8B8, {0x6633, 0xCC99}, {0.6f, 0.4f, 0.2f, 0.8f}},
      {D3DFMT_R5G6B5, {31 << 11 | 21 << 5}, {1, 21 / 63.0f, 0, 1}},
      {D3DFMT_A1R5G5B5, {31 << 10 | 10 << 5}, {1, 10 / 31.0f, 0, 0}},
      {D3DFMT_A4R4G4B4, {0xC963}, {0.6f, 0.4f, 0.2f, 0.8f}},
      {D3DFMT_A8L8, {0xCC33}, {0.2f, 0.2f, 0.2f, 0.8f}},
      {D3DFMT_R16F, {0xC000}, {-2, 1, 1, 1}},
      {D3DFMT_G16R16F, {0xC000, 0x4200}, {-2, 3, 1, 1}},
      {D3DFMT_A16B16G16R16F, {0xC000, 0x4200, 0x3800, 0x4400}, {-2, 3, 0.5f, 4}},
      {D3DFMT_R32F, {0, 0x4040}, {3, 1, 1, 1}},
      {D3DFMT_DXT1, {0xF800, 0x001F, 0xAAAA, 0xAAAA}, {2 / 3.0f, 0, 1 / 3.0f, 1}},
      {D3DFMT_DXT1, {0x001F, 0xF800, 0xFFFF, 0xFFFF}, {0, 0, 0, 0}},
      {D3DFMT_DXT3, {0x3333, 0, 0, 0, 0x07E0, 0, 0, 0}, {0, 1, 0, 0.2f}},
      {D3DFMT_DXT5, {0x0066, 0, 0, 0, 0x07E0, 0, 0, 0}, {0, 1, 0, 0.4f}},
  };
  // The order of a DXT1 block's two colours selects its mode. With 0xF800 first, the larger one,
  // index 2 (the bits of 0xAAAA) mixes two thirds of red with one third of blue. With 0x001F
  // first, index 3 is transparent black. DXT3 stores alpha in 4 bits, 3 / 15 = 0.2, and the DXT5
  // block uses its first end value, 0x66 / 255 = 0.4.
  for (const auto& [format, texel, expected] : kCases) {
    EXPECT_THAT(Sample(Upload<uint16_t>(1, 1, format, {texel}).Get(), {}), IsNear(expected, 0.01f))
        << format;
  }
  // The fourth byte is the start of the second row, which v = 0.75 selects. Rows of 3 bytes are no
  // multiple of 4, so a wrong row pitch would show here.
  EXPECT_THAT(Sample(Upload<uint8_t>(3, 2, D3DFMT_L8, {{0, 0, 0, 0x33, 0, 0}}).Get(), {0, 0.75f}),
              IsNear({0.2f, 0.2f, 0.2f, 1}));
}

TEST_F(Textures, CompressedLevelsNeedNotBeWholeBlocks) {
  // The first colour sits in the lowest 16 bits and the indices are 0, so the whole block has that
  // colour.
  constexpr uint64_t kRedBlock = 0xF800, kGreenBlock = 0x07E0, kBlueBlock = 0x001F;
  // 6 by 5 texels take 2 by 2 blocks, and the levels of 3 by 2 and 1 by 1 take one block each.
  const auto texture =
      Upload<uint64_t>(6, 5, D3DFMT_DXT1,
                       {{kRedBlock, kRedBlock, kRedBlock, kGreenBlock}, {kBlueBlock}, {kRedBlock}});
  // Without a mip filter the level in w would be ignored and the blue level could not be reached.
  Set(D3DSAMP_MIPFILTER, D3DTEXF_POINT);
  // 0.9 falls on texel (5, 4), which lies in the last block although that block is only partly
  // covered by the level.
  EXPECT_THAT(Sample(texture.Get(), {0.9f, 0.9f}), IsNear({0, 1, 0, 1}));
  EXPECT_THAT(Sample(texture.Get(), {0.9f, 0.9f, 0, 1}), IsNear({0, 0, 1, 1}));
}

TEST_F(Textures, AddressModesAndFilters) {
  const auto ramp = Upload<float>(4, 1, D3DFMT_R32F, {{1, 2, 3, 4}, {10, 20}, {100}});
  const auto red_at = [&](float u, float level = 0) {
    return Sample(ramp.Get(), {u, 0.5f, 0, level})[0];
  };
  // Four texels wide, -0.375 is texel -2 and 1.375 is texel 5. Wrapping makes them 2 and 1, hence
  // the values 3 and 2. Mirroring makes them 1 and 2. Mirroring once reflects the negative side to
  // texel 1 but clamps the other to the last texel. The border colour is still 0.
  const std::pair<D3DTEXTUREADDRESS, std::array<float, 2>> kModes[] = {
      {D3DTADDRESS_WRAP, {3, 2}},   {D3DTADDRESS_MIRROR, {2, 3}},     {D3DTADDRESS_CLAMP, {1, 4}},
      {D3DTADDRESS_BORDER, {0, 0}}, {D3DTADDRESS_MIRRORONCE, {2, 4}},
  };
  for (const auto& [mode, expected] : kModes) {
    Set(D3DSAMP_ADDRESSU, mode);
    EXPECT_EQ((std::array{red_at(-0.375f), red_at(1.375f)}), expected) << mode;
  }

  // No mip filter is set yet, so level 2 is not read: 0.45 * 4 = 1.8 gives texel 1 of the first
  // level.
  EXPECT_EQ(red_at(0.45f, 2), 2);
  Set(D3DSAMP_MAGFILTER, D3DTEXF_LINEAR);
  // 0.5 lies midway between the texels 2 and 3.
  EXPECT_NEAR(red_at(0.5f), 2.5f, 0.01f);
  Set(D3DSAMP_MIPFILTER, D3DTEXF_LINEAR);
  // Halfway between the levels, the result is the mean of 10 and 100. The minifying filter is
  // still a point filter, so 0.3 takes the 10 unmixed.
  EXPECT_NEAR(red_at(0.3f, 1.5f), 55, 1);
  Set(D3DSAMP_MAXMIPLEVEL, 1);
  // The largest level allowed is now the second. A linear filter would give 11 at 0.3, so the
  // exact 10 shows that the point filter for minifying is at work, although level 0 was asked for.
  EXPECT_EQ(red_at(0.3f), 10);
  Set(D3DSAMP_MIPFILTER, D3DTEXF_NONE);
  // Without a mip filter the level read is the largest one allowed, not the first of the texture.
  EXPECT_EQ(red_at(0.3f, 2), 10);
  Set(D3DSAMP_MINFILTER, D3DTEXF_LINEAR);
  // Both texels of the second level have equal weight at 0.5: (10 + 20) / 2.
  EXPECT_NEAR(red_at(0.5f, 2), 15, 0.1f);
}

TEST_F(Textures, CubesAndVolumes) {
  std::array<ComPtr<IDirect3DCubeTexture9>, 2> cubes;
  std::array<ComPtr<IDirect3DVolumeTexture9>, 2> volumes;
  // Index 0 is in system memory, where it can be locked and filled. Index 1 is the one to be
  // sampled, and UpdateTexture carries the contents over.
  for (const int i : {0, 1}) {
    const D3DPOOL pool = i ? D3DPOOL_DEFAULT : D3DPOOL_SYSTEMMEM;
    EXPECT_OK(device->CreateCubeTexture(2, 0, 0, D3DFMT_R32F, pool,
                                        cubes[i].ReleaseAndGetAddressOf(), nullptr));
    EXPECT_OK(device->CreateVolumeTexture(2, 3, 4, 1, 0, D3DFMT_R32F, pool,
                                          volumes[i].ReleaseAndGetAddressOf(), nullptr));
  }
  // The value tells the face and the level: 7 is face 1 of level 1. The first level has 2 by 2
  // texels and the second a single one.
  for (UINT i = 0; i < 12; ++i) {
    D3DLOCKED_RECT face;
    EXPECT_OK(cubes[0]->LockRect(D3DCUBEMAP_FACES{i % 6}, i / 6, &face, nullptr, 0));
    std::fill_n(static_cast<float*>(face.pBits), i < 6 ? 4 : 1, i);
  }
  D3DLOCKED_BOX box;
  // The 7 goes to column 0, row 1, slice 2. The place read later leads there: 0.25 * 2 = 0.5, 0.5
  // * 3 = 1.5 and 0.6 * 4 = 2.4.
  EXPECT_OK(volumes[0]->LockBox(0, &box, nullptr, 0));
  *reinterpret_cast<float*>(static_cast<char*>(box.pBits) + 2 * box.SlicePitch + box.RowPitch) = 7;
  EXPECT_OK(device->UpdateTexture(cubes[0].Get(), cubes[1].Get()));
  EXPECT_OK(device->UpdateTexture(volumes[0].Get(), volumes[1].Get()));

  Set(D3DSAMP_MIPFILTER, D3DTEXF_POINT);
  for (int i = 0; i < 12; ++i) {
    Vector direction{0, 0, 0, static_cast<float>(i / 6)};
    // Faces come in pairs along x, y and z with the positive side first. For i = 9, 9 % 6 / 2 = 1
    // and i is odd, so the direction is -y, on level 1.
    direction[i % 6 / 2] = i % 2 ? -1 : 1;
    EXPECT_EQ(Sample(cubes[1].Get(), direction, "cube")[0], i);
  }
  EXPECT_EQ(Sample(volumes[1].Get(), {0.25f, 0.5f, 0.6f}, "volume")[0], 7);

  // Nothing, what is of another type, and system memory read 0.
  const auto flat = Upload<D3DCOLOR>(1, 1, D3DFMT_A8R8G8B8, {{kWhite}});
  EXPECT_EQ(Sample(nullptr, {})[0], 0);
  EXPECT_EQ(Sample(flat.Get(), {1}, "cube")[0], 0);
  EXPECT_EQ(Sample(volumes[0].Get(), {0.25f, 0.5f, 0.6f}, "volume")[0], 0);
}

TEST_F(Textures, AutomaticLevels) {
  const auto check = [&](D3DFORMAT format) {
    return direct3d->CheckDeviceFormat(0, D3DDEVTYPE_HAL, D3DFMT_X8R8G8B8, D3DUSAGE_AUTOGENMIPMAP,
                                       D3DRTYPE_TEXTURE, format);
  };
  EXPECT_EQ(check(D3DFMT_A8R8G8B8), D3D_OK);
  // This too is a success code, so a check for mere success would not tell the two formats apart.
  EXPECT_EQ(check(D3DFMT_DXT1), D3DOK_NOAUTOGEN);
  const auto texture = Upload<D3DCOLOR>(4, 1, D3DFMT_A8R8G8B8, {{kRed, kBlack, kGreen, kGreen}},
                                        D3DUSAGE_AUTOGENMIPMAP);
  EXPECT_OK(texture->SetAutoGenFilterType(D3DTEXF_LINEAR));
  texture->GenerateMipSubLevels();
  Set(D3DSAMP_MIPFILTER, D3DTEXF_POINT);
  // The second level's first texel is the mean of red and black. The next level mixes that with
  // green: half of 0.5 is 0.25 red, and green is 0.5. The tolerance covers rounding to 8 bits.
  EXPECT_THAT(Sample(texture.Get(), {0, 0, 0, 1}), IsNear({0.5f, 0, 0, 1}, 0.005f));
  EXPECT_THAT(Sample(texture.Get(), {0, 0, 0, 2}), IsNear({0.25f, 0.5f, 0, 1}, 0.005f));
}

TEST_F(Textures, CopiesAndDrawsKeepTheirOrder) {
  auto copy = CreateTexture(2, 2, 1, D3DUSAGE_RENDERTARGET, D3DFMT_A8R8G8B8);
  // One red pixel in the corner makes the copy asymmetric, so that a flipped or shifted copy would
  // show in the picture.
  const D3DRECT corner{0, 0, 1, 1};
  Clear(kGreen);
  EXPECT_OK(device->Clear(1, &corner, D3DCLEAR_TARGET, kRed, 1, 0));
  // The target is 8 pixels wide. `scaled` doubles both directions and ends at the edge, and
  // `outside` goes one pixel beyond it.
  const RECT first{0, 0, 2, 2}, scaled{4, 0, 8, 4}, outside{4, 0, 9, 4};
  const auto stretch = [&](const auto& source, const RECT* from, const auto& target,
                           const RECT* to) {
    return device->StretchRect(source.Get(), from, target.Get(), to, D3DTEXF_POINT);
  };
  EXPECT_OK(stretch(back_buffer, &first, SurfaceOf(copy), nullptr));
  // The back buffer is wiped after the copy out of it, so the colours below can only come from the
  // copy.
  Clear();
  EXPECT_OK(stretch(SurfaceOf(copy), nullptr, back_buffer, &scaled));
  EXPECT_EQ(stretch(SurfaceOf(copy), nullptr, back_buffer, &outside), D3DERR_INVALIDCALL);

  // The texture is drawn, drawn to, and drawn again, and then let go while all that still waits.
  SetPixelShader("dcl_2d s0 \n texld oC0, c0, s0");
  EXPECT_OK(device->SetTexture(0, copy.Get()));
  // The shader reads at c0, which is 0, so this quad takes the red texel. The clear to white comes
  // after it and must not reach it, while the second quad must see the white.
  Draw(D3DPT_TRIANGLESTRIP, 2, std::array{At(0, 6), At(2, 6), At(0, 8), At(2, 8)});
  EXPECT_OK(device->SetRenderTarget(0, SurfaceOf(copy).Get()));
  Clear(kWhite);
  EXPECT_OK(device->SetRenderTarget(0, back_buffer.Get()));
  Draw(D3DPT_TRIANGLESTRIP, 2, std::array{At(2, 6), At(4, 6), At(2, 8), At(4, 8)});
  EXPECT_OK(device->SetTexture(0, nullptr));
  copy.Reset();
  EXPECT_EQ(Picture(),
            "....rrgg\n"
            "....rrgg\n"
            "....gggg\n"
            "....gggg\n"
            "........\n"
            "........\n"
            "rr##....\n"
            "rr##....\n");
}

TEST_F(Textures, TakeTheirMemoryFromWhatIsAvailable) {
  const UINT before = device->GetAvailableTextureMem();
  auto texture = CreateTexture(1024, 1024, 1, 0, D3DFMT_A8R8G8B8);
  auto surface = SurfaceOf(texture);
  texture.Reset();
  // 1024 * 1024 texels of 4 bytes are 4 << 20. The surface alone keeps the whole texture alive, so
  // the memory comes back only once the surface is released too.
  EXPECT_EQ(device->GetAvailableTextureMem(), before - (4 << 20));
  surface.Reset();
  EXPECT_EQ(device->GetAvailableTextureMem(), before);
}

}  // namespace
