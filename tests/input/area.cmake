zub_test(input
  ROOMS ${ZUB_RUNTIME_ROOMS} ${ZUB_UI_ROOMS} platform_gamepads zub_input
  INCLUDES runtime/src/ui runtime/src/input)
