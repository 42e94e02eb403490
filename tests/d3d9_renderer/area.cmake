zub_test(d3d9_renderer
  ROOMS ${ZUB_ALL_ROOMS} qx4_mp_d3d9_renderer qx4_mp_d3d9_resources
  LIBRARIES shader_cache_packer model3_assembler graphics_support
  INCLUDES qx4_mp/src/d3d9/renderer
  TIMEOUT 120)
