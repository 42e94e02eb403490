zub_test(core ROOMS ${ZUB_CORE_ROOMS})
