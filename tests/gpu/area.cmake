zub_test(gpu
  ROOMS ${ZUB_RUNTIME_ROOMS} platform_window platform_graphics zub_ui zub_graphics_dxbc
    zub_graphics_shader zub_graphics
  LIBRARIES microcode_assembler)
