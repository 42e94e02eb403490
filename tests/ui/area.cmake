zub_test(ui ROOMS ${ZUB_CORE_ROOMS} platform_window platform_graphics zub_ui)
