zub_test(kernel_exports ROOMS ${ZUB_RUNTIME_ROOMS} LIBRARIES image_writer)
target_include_directories(test_kernel_exports PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/kernel)
