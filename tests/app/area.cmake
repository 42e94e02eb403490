zub_test(app ROOMS ${ZUB_ALL_ROOMS} sample)
zub_use_sample_game(test_app)
