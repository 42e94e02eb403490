zub_test(texture_cache
  ROOMS ${ZUB_ALL_ROOMS}
  LIBRARIES graphics_support shader_support texture_model
  INCLUDES runtime/src/graphics/d3d12)
