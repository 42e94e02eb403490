zub_test(memory ROOMS ${ZUB_CORE_ROOMS} zub_system)
