// Small scenes on both renderers. They are guest code: it starts the sample's engine, and then
// calls the graphics library by its addresses, as recompiled code calls what it has a pointer to.

#include <gtest/gtest.h>

#include "bare_window.h"
#include "d3d9/renderer/renderer.h"
#include "engine/drawing.h"
#include "engine/renderer.h"
#include "engine/zones.h"
#include "qx4_mp_init.h"
#include "set_flag.h"
#include "zub/app/runtime.h"
#include "zub/graphics/graphics_system.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/kernel/system_modules.h"
#include "zub/system/kernel_state.h"
#include "zub/system/thread.h"
#include "zub/system/user_module.h"

namespace sample {
namespace {

constexpr Area kWholeScreen = {0, 0, kScreenWidth, kScreenHeight};
constexpr uint32_t kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF;
constexpr uint32_t kRgb = 0xFFFFFF;

template <class Signature>
Function<Signature> ByAddress(const Function<Signature>& function) {
  return FunctionAt<Signature>(function.address);
}

void Clear(const Vec4& color) {
  ByAddress(D3DDevice_Clear)(R_Device(), kClearColor, nullptr, Local(color), 1, 0);
}

void DrawTexture(const Texture& texture) {
  R_SetFlatState(DB_Find<PixelShader>("flat"), &texture, Blending::kNone);
  R_DrawQuad(kWholeScreen, {0, 0, 1, 1}, kWhite);
}

void Fill(const Texture& texture, uint32_t texel) {
  std::ranges::fill(
      std::span(AtPhysical<be_u32>(texture.address()), texture.width() * texture.height()), texel);
}

void Resolve(const Texture& texture) {
  const PixelRect area = {0, 0, static_cast<int32_t>(texture.width()),
                          static_cast<int32_t>(texture.height())};
  ByAddress(D3DDevice_ResolveColor)(R_Device(), 0, Local(area), Local(texture), nullptr);
  R_Device()->ring.WaitUntilIdle();
}

// In the right half of the picture, as 0xRRGGBB.
uint32_t ShownColor() {
  const Surface& surface = R_DisplayTarget().surface;
  const Texture texture = R_MakeTexture({surface.width(), surface.height(), Format::k8888});
  Resolve(texture);
  const uint32_t offset =
      TiledOffset(surface.width() * 3 / 4, surface.height() / 2, texture.pitch(), 2);
  return *AtPhysical<be_u32>(texture.address() + offset) & kRgb;
}

void BeginFrame() {
  R_BeginFrame();
  R_SetSurfaces(&R_DisplayTarget().surface, nullptr);
}

uint32_t AClearAfterASmallViewport() {
  Device* const device = R_Device();
  device->values.x_scale = device->values.x_offset = R_DisplayTarget().surface.width() / 4.0f;
  R_DrawBox(kWholeScreen, kRed);
  Clear({0, 1, 0, 1});
  return ShownColor();
}

uint32_t AResolveInAnotherSize() {
  const Texture whole = R_MakeTexture({128, 128, Format::k8888});
  const Texture part = MakeTexture(
      {.width = 128, .height = 64, .format = Format::k8888, .address = whole.address()});
  Fill(whole, kRed);
  DrawTexture(part);
  R_DrawBox(kWholeScreen, kGreen);
  Resolve(whole);
  R_DrawBox(kWholeScreen, kBlue);
  DrawTexture(part);
  return ShownColor();
}

uint32_t ATextureInAResolvesMemory() {
  const Texture texture = R_MakeTexture({128, 128, Format::k8888});
  R_DrawBox(kWholeScreen, kRed);
  Resolve(texture);
  DrawTexture(texture);
  R_EndFrame();
  BeginFrame();
  Fill(texture, kGreen);
  R_EndFrame();
  BeginFrame();
  DrawTexture(texture);
  return ShownColor();
}

using Scene = uint32_t();
constexpr std::pair<const char*, Scene*> kScenes[] = {
    {"a clear after a small viewport", AClearAfterASmallViewport},
    {"a resolve in another size", AResolveInAnotherSize},
    {"a texture in a resolve's memory", ATextureInAResolvesMemory}};
uint32_t shown_colors[std::size(kScenes)];

void Start(PPCContext& ctx, uint8_t* base) {
  cpu = {&ctx, base};
  ByAddress(Com_Init)(Sys_GetCommandLine());
  for (size_t i = 0; i < std::size(kScenes); ++i) {
    BeginFrame();
    shown_colors[i] = kScenes[i].second();
    R_EndFrame();
  }
}

struct Path {
  const char* name;
  bool is_native;
  bool uses_worker = false;
};
void PrintTo(const Path& path, std::ostream* out) { *out << path.name; }

class Scenes : public testing::TestWithParam<Path> {};

INSTANTIATE_TEST_SUITE_P(, Scenes,
                         testing::Values(Path{"Direct3D12", false}, Path{"Native", true},
                                         Path{"NativeByWorker", true, true}),
                         testing::PrintToStringParamName());

TEST_P(Scenes, ShowWhatTheConsoleShows) {
  const auto [name, is_native, uses_worker] = GetParam();
  zub::test::SetFlag("readback_resolve", "full");
  zub::test::SetFlag("async_shader_compilation", "false");
  zub::test::SetFlag("qx4_d3d9", fmt::to_string(is_native));
  zub::test::SetFlag("qx4_d3d9_async", fmt::to_string(uses_worker));

  zub::test::BareAppContext context;
  zub::test::BareWindow window(context, 1280, 720);
  zub::Runtime runtime(SAMPLE_GAME, "user", "", "");
  zub::RuntimeConfig config;
  config.graphics_system = zub::graphics::MakeGraphicsSystem();
  config.post_init_hook = zub::InstallSystemModules;
  config.native_rendering = is_native;
  if (is_native) {
    runtime.host() = {&context, &window};
  } else {
    ASSERT_EQ(config.graphics_system->SetupPresentation(nullptr), X_STATUS_SUCCESS);
  }
  ASSERT_EQ(runtime.Setup(image_info, std::move(config)), X_STATUS_SUCCESS);
  ASSERT_EQ(runtime.LoadXexImage(kImagePath), X_STATUS_SUCCESS);
  ASSERT_TRUE(zub::runtime::FunctionDispatcher::Shared()->SetFunction(
      runtime.kernel_state()->ExecutableModule()->entry_point(), Start));
  auto thread = runtime.PrepareModuleLaunch();
  thread->Resume();
  const int64_t ten_ms = -100'000;
  while (thread->WaitForSignal(0, 0, false, &ten_ms) != X_STATUS_SUCCESS) {
    context.RunPendingUIFunctions(false);
  }
  thread.reset();
  qx4::d3d9::Renderer::Get().Shutdown();
  runtime.Shutdown();

  for (size_t i = 0; i < std::size(kScenes); ++i) {
    EXPECT_EQ(shown_colors[i], kGreen & kRgb) << kScenes[i].first;
  }
}

}  // namespace
}  // namespace sample
