zub_test(overlays ROOMS ${ZUB_CORE_ROOMS} platform_window platform_graphics zub_ui LIBRARIES imgui)
