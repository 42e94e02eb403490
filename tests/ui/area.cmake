zub_test(ui ROOMS ${ZUB_CORE_ROOMS} platform_window zub_ui)
