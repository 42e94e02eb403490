zub_test(title ROOMS ${ZUB_ALL_ROOMS} qx4_mp_title sample LIBRARIES nlohmann_json::nlohmann_json)
target_compile_definitions(test_title PRIVATE SAMPLE_GAME="${CMAKE_BINARY_DIR}/sample_game")
add_dependencies(test_title sample_game)
