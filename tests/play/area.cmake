zub_test(play
  ROOMS ${ZUB_CORE_ROOMS} platform_window platform_graphics
  LIBRARIES graphics_support network_support PkgConfig::XLIB
  TIMEOUT 900)
target_compile_definitions(test_play PRIVATE PROGRAM="$<TARGET_FILE:qx4_mp>"
  REFERENCES="${CMAKE_CURRENT_SOURCE_DIR}/sample_pictures")
add_dependencies(test_play qx4_mp)
zub_use_sample_game(test_play)
