# The thread sanitizer holds signals back until the thread calls it, which guest code never does.
zub_test(thread_stops ROOMS ${ZUB_CORE_ROOMS})
