/*
 * Starts the runtime with no window of the host's, lets the renderer make its device and own
 * window, and then asks that window to close. The shader cache is registered before Setup, and the
 * device is asked for after it.
 */
#include "graphics/library_scene.h"
#include "window_fixture.h"
#include "zub/app/runtime.h"

namespace zub::test {
namespace {

using OwnWindow = WindowFixture;

TEST_F(OwnWindow, IsOpenedWithoutTheHostsAndTakesTheDeviceWithIt) {
  const auto cache = LibraryScene::PackShaders();
  d3d9::registered_shader_cache = {cache.compressed, cache.decompressed_size, cache.index,
                                   cache.remaps};
  // An ASSERT that fails in here leaves only the lambda, not the test's body.
  Run([&] {
    Runtime runtime(".", "user", "", "");
    runtime.host() = {.app_context = window->app_context()};
    RuntimeConfig config;
    config.tool_mode = true;
    const PPCImageInfo image = {.code_base = 0x82000000,
                                .code_size = 0x10000,
                                .image_base = 0x82000000,
                                .image_size = 0x10000};
    ASSERT_EQ(runtime.Setup(image, std::move(config)), X_STATUS_SUCCESS);

    d3d9::Renderer& renderer = d3d9::Renderer::Get();
    ASSERT_TRUE(renderer.EnsureDevice());
    EXPECT_EQ(host().title, "QX4 D3D9 (qx4_d3d9)");
    // One close request has to end both the window and the device.
    host().Send(platform::WindowEvent::Kind::kCloseRequested);
    EXPECT_EQ(desktop->window, nullptr);
    EXPECT_EQ(renderer.device(), nullptr);
  });
}

}  // namespace
}  // namespace zub::test
