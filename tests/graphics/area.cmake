zub_test(graphics
  ROOMS platform_kernel platform_graphics
  LIBRARIES graphics_support shader_support PNG::PNG)
file(GLOB shaders CONFIGURE_DEPENDS graphics/*.hlsl)
zub_shaders(test_graphics ${shaders})
target_compile_definitions(test_graphics PRIVATE
  REFERENCE_PICTURE="${CMAKE_CURRENT_SOURCE_DIR}/graphics/scene.png")
