zub_test(threads ROOMS ${ZUB_CORE_ROOMS} LABELS threads TIMEOUT 120)
