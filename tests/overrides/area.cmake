zub_test(overrides ROOMS ${ZUB_ALL_ROOMS} qx4_mp_overrides qx4_mp_instrumentation)
target_include_directories(test_overrides PRIVATE ${CMAKE_SOURCE_DIR}/sample)
