zub_test(gpu ROOMS ${ZUB_RUNTIME_ROOMS} ${ZUB_GPU_ROOMS} LIBRARIES microcode_assembler)
