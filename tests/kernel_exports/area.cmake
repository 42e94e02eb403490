zub_test(kernel_exports ROOMS ${ZUB_RUNTIME_ROOMS})
