zub_test(input ROOMS ${ZUB_ALL_ROOMS})
target_include_directories(test_input PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/ui
  ${CMAKE_SOURCE_DIR}/runtime/src/input)
