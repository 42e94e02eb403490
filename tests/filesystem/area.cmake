zub_test(filesystem ROOMS ${ZUB_CORE_ROOMS} zub_filesystem)
