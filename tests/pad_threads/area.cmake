zub_test(pad_threads ROOMS ${ZUB_CORE_ROOMS} platform_window platform_gamepads platform_graphics
  zub_ui zub_input LABELS threads)
target_include_directories(test_pad_threads PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/ui)
