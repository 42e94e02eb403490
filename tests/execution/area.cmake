zub_test(execution ROOMS ${ZUB_RUNTIME_ROOMS} sample)
