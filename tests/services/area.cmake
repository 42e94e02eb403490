zub_test(services ROOMS ${ZUB_RUNTIME_ROOMS})
target_include_directories(test_services PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/kernel)
