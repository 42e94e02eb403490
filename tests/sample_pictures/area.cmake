zub_test(sample_pictures
  ROOMS ${ZUB_ALL_ROOMS} sample sample_precompiled_shaders sample_model3_shaders qx4_mp_d3d9_hooks
    qx4_mp_d3d9_renderer qx4_mp_d3d9_resources
  LIBRARIES graphics_support microcode_assembler
  INCLUDES sample
  TIMEOUT 240)
target_compile_definitions(test_sample_pictures PRIVATE REFERENCES="${CMAKE_CURRENT_LIST_DIR}")
zub_use_sample_game(test_sample_pictures)
