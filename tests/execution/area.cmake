zub_test(execution ROOMS ${ZUB_CORE_ROOMS})
