zub_test(overrides ROOMS ${ZUB_ALL_ROOMS} qx4_mp_overrides qx4_mp_instrumentation INCLUDES sample)
