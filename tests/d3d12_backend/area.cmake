zub_test(d3d12_backend
  ROOMS ${ZUB_ALL_ROOMS}
  LIBRARIES graphics_support microcode_assembler
  INCLUDES runtime/src/graphics/d3d12)
