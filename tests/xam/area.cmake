zub_test(xam ROOMS ${ZUB_RUNTIME_ROOMS} platform_window platform_graphics zub_ui zub_kernel_ui
  LIBRARIES image_writer network_support imgui)
target_include_directories(test_xam PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/kernel)
