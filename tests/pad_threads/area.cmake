zub_test(pad_threads
  ROOMS ${ZUB_CORE_ROOMS} ${ZUB_UI_ROOMS} platform_gamepads zub_input
  INCLUDES runtime/src/ui
  THREADS)
