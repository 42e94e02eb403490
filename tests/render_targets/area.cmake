zub_test(render_targets
  ROOMS ${ZUB_ALL_ROOMS}
  LIBRARIES graphics_support shader_support microcode_assembler
  INCLUDES runtime/src/graphics/d3d12
  TIMEOUT 300)
file(GLOB shaders CONFIGURE_DEPENDS render_targets/shaders/*.hlsl)
zub_shaders(test_render_targets ${shaders} ../runtime/src/graphics/shaders/float_clear.vs.hlsl)
