zub_test(kernel_exports
  ROOMS ${ZUB_RUNTIME_ROOMS}
  LIBRARIES image_writer
  INCLUDES runtime/src/kernel)
