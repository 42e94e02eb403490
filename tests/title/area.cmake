zub_test(title ROOMS ${ZUB_ALL_ROOMS} qx4_mp_title sample)
