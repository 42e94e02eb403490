zub_test(overlays ROOMS ${ZUB_CORE_ROOMS} ${ZUB_UI_ROOMS} LIBRARIES imgui)
