zub_test(execution ROOMS ${ZUB_ALL_ROOMS} sample)
