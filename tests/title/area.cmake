zub_test(title ROOMS ${ZUB_ALL_ROOMS} qx4_mp_title sample LIBRARIES nlohmann_json::nlohmann_json)
zub_use_sample_game(test_title)
