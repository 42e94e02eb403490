zub_test(image
  ROOMS ${ZUB_CORE_ROOMS} zub_memory zub_filesystem zub_image
  LIBRARIES image_writer mspack
  INCLUDES runtime/src/image)
