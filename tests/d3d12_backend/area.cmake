zub_test(d3d12_backend ROOMS ${ZUB_ALL_ROOMS} LIBRARIES graphics_support microcode_assembler)
target_include_directories(test_d3d12_backend PRIVATE
  ${PROJECT_SOURCE_DIR}/runtime/src/graphics/d3d12)
