zub_test(image ROOMS ${ZUB_CORE_ROOMS} zub_memory zub_filesystem zub_image
  LIBRARIES image_writer mspack)
target_include_directories(test_image PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/image)
