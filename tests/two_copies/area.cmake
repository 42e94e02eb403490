add_executable(headless_game support/headless_game/main.cpp)
target_link_libraries(headless_game PRIVATE ${ZUB_ALL_ROOMS} sample)
zub_use_sample_game(headless_game)

zub_test(two_copies ROOMS ${ZUB_CORE_ROOMS} LIBRARIES network_support TIMEOUT 120)
target_compile_definitions(test_two_copies PRIVATE HEADLESS_GAME="$<TARGET_FILE:headless_game>")
add_dependencies(test_two_copies headless_game)
