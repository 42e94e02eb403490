zub_test(sample ROOMS ${ZUB_ALL_ROOMS} sample)
zub_use_sample_game(test_sample)
