zub_test(memory ROOMS ${ZUB_CORE_ROOMS} zub_memory zub_guest)
