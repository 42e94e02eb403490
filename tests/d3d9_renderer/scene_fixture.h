/*
 * Joins the captured log and the library's scene into one base for renderer tests, and lets a test
 * draw its scene with a texture in fetch slot 0, multiplied by nothing but white.
 */
#pragma once

#include <gtest/gtest.h>

#include "captured_log.h"
#include "d3d9/renderer/flags.h"
#include "d3d9/resources/flags.h"
#include "graphics/library_scene.h"

namespace zub::test {

inline constexpr d3d9::Vector kRed = {1, 0, 0, 1}, kGreen = {0, 1, 0, 1}, kWhite = {1, 1, 1, 1};

class SceneFixture : public testing::Test, protected CapturedLog, protected LibraryScene {
 protected:
  void UseTexture(const Texture& texture) {
    device->pixel_shader = MakePixelShader("textured").address;
    device->texture_fetch[0] = texture.object->fetch;
    SetColor(kWhite);
  }
};

}  // namespace zub::test
