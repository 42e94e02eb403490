zub_test(app ROOMS ${ZUB_ALL_ROOMS} sample)
target_compile_definitions(test_app PRIVATE SAMPLE_GAME="${CMAKE_BINARY_DIR}/sample_game")
add_dependencies(test_app sample_game)
