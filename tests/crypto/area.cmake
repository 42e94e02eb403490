zub_test(crypto ROOMS ${ZUB_CORE_ROOMS})
