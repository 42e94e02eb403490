zub_test(d3d9_resources
  ROOMS ${ZUB_RUNTIME_ROOMS} ${ZUB_GPU_ROOMS} qx4_mp_d3d9_resources
  LIBRARIES graphics_support texture_model microcode_assembler model3_assembler)
