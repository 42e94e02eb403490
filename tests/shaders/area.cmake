zub_test(shaders
  ROOMS platform_kernel platform_graphics
  LIBRARIES graphics_support shader_support SPIRV-Tools-static)
