zub_test(xam
  ROOMS ${ZUB_RUNTIME_ROOMS} ${ZUB_UI_ROOMS} zub_kernel_ui
  LIBRARIES image_writer network_support imgui
  INCLUDES runtime/src/kernel)
