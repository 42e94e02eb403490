# The thread sanitizer holds signals back until the thread calls it, which guest code never does.
zub_test(guest_code ROOMS ${ZUB_CORE_ROOMS})
