zub_test(d3d9_resources
  ROOMS ${ZUB_RUNTIME_ROOMS} platform_window platform_graphics zub_ui zub_graphics_dxbc
    zub_graphics_shader zub_graphics qx4_mp_d3d9_resources
  LIBRARIES graphics_support texture_model microcode_assembler model3_assembler)
