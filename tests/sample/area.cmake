zub_test(sample ROOMS ${ZUB_RUNTIME_ROOMS} sample)
