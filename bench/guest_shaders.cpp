// What it costs to translate a guest shader, and what the translation costs to run.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <random>

#include "device_draw.h"
#include "microcode_assembler/microcode_assembler.h"
#include "shaders/lighting_ps.h"

namespace {

using namespace guest_shaders;

// A colour and a normal from textures, under point lights with highlights.
std::string Lighting(uint32_t lights) {
  // Generates a lighting shader in guest assembly for a chosen number of lights and measures it in
  // two ways. AnalyzeAndTranslate times the CPU work of turning its microcode into DXBC, and
  // FullScreenLighting times drawing with the result, beside a shader written by hand. The
  // generated text, the constants in LitScene and the number of lights depend on each other: a
  // change to one has to be carried to the others.
  std::string text = R"(
    alloc colors
    exece
      tfetch2D r1, r0.xy, tf0, MagFilter=linear, MinFilter=linear, MipFilter=linear
      tfetch2D r2.xyz_, r0.xy, tf1, MagFilter=linear, MinFilter=linear, MipFilter=linear
      mad r2.xyz, r2, c0.x, c0.y
      dp3 r2.w, r2, r2
      add r3.xyz, c1, -r0
      + rsq r2.w, r2.w
      dp3 r3.w, r3, r3
      mul r2.xyz, r2, r2.w
      + rsq r3.w, r3.w
      mul r3.xyz, r3, r3.w
      mul r4.xyz, r1, c2
  )";
  // Light i has its position in c[3 + i] and its colour in c[3 + lights + i]; with two lights
  // these are c3, c4 and c5, c6. The position's w sets the reach: with c0.y = -1, r7.x is 1 - w *
  // distance², clamped to 0..1, so w = 0.25 fades to nothing at distance 2.
  for (uint32_t i = 0; i < lights; ++i) {
    // log, muls_prev and exp raise the highlight to the power c0.z. muls_prev takes the previous
    // scalar result as its hidden operand, so no other scalar operation may come between it and
    // log.
    text += fmt::format(R"(
      add r5.xyz, c{0}, -r0
      dp3 r5.w, r5, r5
      mad_sat r7.x, -r5.w, c{0}.w, -c0.y
      rsq r5.w, r5.w
      mul r5.xyz, r5, r5.w
      add r6.xyz, r5, r3
      dp3 r6.w, r6, r6
      dp3_sat r7.y, r2, r5
      + rsq r6.w, r6.w
      mul r6.xyz, r6, r6.w
      dp3_sat r7.z, r2, r6
      log r7.z, r7.z
      muls_prev r7.z, c0.z
      exp r7.z, r7.z
      mad r6.xyz, r1, r7.y, r7.z
      mul r6.xyz, r6, r7.x
      mad r4.xyz, r6, c{1}, r4
    )",
                        3 + i, 3 + lights + i);
  }
  // Both operations are moves, as the maximum of a value and itself: the sum of the lights becomes
  // the colour, and the first texture's alpha the alpha.
  return text + "max oC0.xyz, r4, r4\n + maxs oC0.w, r1.ww";
}

// The shader has 202 instructions.
void AnalyzeAndTranslate(benchmark::State& state, bool rov) {
  const std::vector<uint32_t> ucode = microcode::Assemble(Lighting(12));
  DxbcShaderTranslator translator({.rov_edram = rov});
  zub::TextBuffer text;
  for (auto _ : state) {
    // A new shader in each iteration, so that FindOrAddTranslation finds no earlier translation
    // and the whole work is repeated. The translator and the text buffer are reused.
    DxbcShader shader(xenos::ShaderType::kPixel, 0, ucode.data(), ucode.size(), false);
    shader.AnalyzeUcode(text);
    translator.TranslateAnalyzedShader(
        *shader.FindOrAddTranslation(GuestShader::PixelKey(1).value));
  }
}
BENCHMARK_CAPTURE(AnalyzeAndTranslate, HostTargets, false)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(AnalyzeAndTranslate, OrderedView, true)->Unit(benchmark::kMicrosecond);

constexpr UINT kTextureSize = 512;

DrawState LitScene() {
  DrawState scene;
  // c0 holds the scale 2 and bias -1 that take a normal from 0..1 to -1..1, and the exponent 16;
  // c1 is the viewpoint and c2 the ambient colour. Two positions and two colours follow, which
  // fits Lighting(2) and no other count.
  const Float4 constants[] = {{2, -1, 16},      {0.5f, 0.5f, 1},    {0.1f, 0.1f, 0.1f},
                              {0, 0, 1, 0.25f}, {1, 1, 0.5f, 0.5f}, {1, 0.8f, 0.6f},
                              {0.2f, 0.4f, 1}};
  std::ranges::copy(constants, scene.floats.begin());
  scene.floats[253] = {1};
  scene.floats[254] = {0, 1};
  xenos::TextureFetchConstant texture{};
  // The fetch constant stores sizes less one: 511 for 512.
  texture.size_2d = {kTextureSize - 1, kTextureSize - 1};
  scene.SetTexture(0, texture);
  scene.SetTexture(1, texture);
  scene.textures = [](const auto&) { return shader_executor::Texture{.texels = {{}}}; };
  return scene;
}

// A texture of noise, with all its levels.
platform::ComPtr<ID3D12Resource> CreateNoise(test_device::TestDevice& gpu) {
  auto desc = test_device::TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, kTextureSize, kTextureSize);
  // bit_width(512) is 10: the levels from 512 down to 1.
  desc.MipLevels = std::bit_width(kTextureSize);
  // Room for all levels: 512 * 512 * 4 / 3 rounds down to 349525, which is exactly the sum of the
  // ten levels' texels.
  std::vector<uint32_t> texels(kTextureSize * kTextureSize * 4 / 3);
  std::ranges::generate(texels, std::minstd_rand());
  return gpu.CreateTexture(desc, test_device::Bytes(texels));
}

enum class Pixels { kWrittenByHand, kTranslated, kTranslatedWithAlphaTest };

void FullScreenLighting(benchmark::State& state, Pixels pixels) {
  ShaderModificationBits key = GuestShader::PixelKey(1);
  if (pixels == Pixels::kTranslated) key.pixel.depth_stencil_mode = DepthStencilMode::kEarlyHint;
  const GuestShader vertex = FullScreenVertexShader();
  const GuestShader guest = GuestShader::Pixel(Lighting(2), key);
  // The guest shader is built in either case: the shader written by hand is passed along with it,
  // and its bindings decide the views below.
  const Stage pixel =
      pixels == Pixels::kWrittenByHand ? Stage(test_device::Code(lighting_ps), &guest) : guest;

  test_device::TestDevice gpu;
  const platform::ComPtr<ID3D12Resource> noise = CreateNoise(gpu);
  DeviceDraw draw(gpu, {vertex, pixel, 1280, 720, 3, false, DXGI_FORMAT_R8G8B8A8_UNORM},
                  LitScene());
  const D3D12_SHADER_RESOURCE_VIEW_DESC view{
      .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Texture2DArray = {.MipLevels = noise->GetDesc().MipLevels, .ArraySize = 1}};
  // As in the runtime, a texture has no view of the kind that none of its components needs.
  for (UINT i = 0;
       const DxbcShader::TextureBinding& binding : guest.shader().host_texture_bindings()) {
    // A null resource with a valid description makes a null view. i advances for these too, so
    // that each view stays at its binding's place.
    gpu->CreateShaderResourceView(binding.is_signed ? nullptr : noise.Get(), &view,
                                  draw.TextureView(i++));
  }
  // A first run outside the loop keeps the costs of the first draw out of the measurement.
  draw.Run();
  for (auto _ : state) draw.Run();
}
// CPU time is counted over all threads of the process, while real time decides how many iterations
// run.
#define LIGHTING(pixels)                                           \
  BENCHMARK_CAPTURE(FullScreenLighting, pixels, Pixels::k##pixels) \
      ->Unit(benchmark::kMillisecond)                              \
      ->MeasureProcessCPUTime()                                    \
      ->UseRealTime()
LIGHTING(WrittenByHand);
LIGHTING(Translated);
LIGHTING(TranslatedWithAlphaTest);

}  // namespace
