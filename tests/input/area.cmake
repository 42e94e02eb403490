zub_test(input ROOMS ${ZUB_ALL_ROOMS} INCLUDES runtime/src/ui runtime/src/input)
