zub_test(texture_cache ROOMS ${ZUB_ALL_ROOMS}
  LIBRARIES graphics_support shader_support texture_model)
target_include_directories(test_texture_cache PRIVATE
  ${PROJECT_SOURCE_DIR}/runtime/src/graphics/d3d12)
