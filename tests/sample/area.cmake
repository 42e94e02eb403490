zub_test(sample ROOMS ${ZUB_ALL_ROOMS} sample)
target_compile_definitions(test_sample PRIVATE SAMPLE_GAME="${CMAKE_BINARY_DIR}/sample_game")
add_dependencies(test_sample sample_game)
