zub_test(microcode_assembler ROOMS ${ZUB_CORE_ROOMS} LIBRARIES microcode_assembler)
