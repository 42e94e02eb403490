# The heap of the guest's run-time library needs no kernel.
zub_test(execution ROOMS ${ZUB_CORE_ROOMS} zub_system sample)
target_sources(test_execution PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/kernel/crt/heap.cpp
  ${CMAKE_SOURCE_DIR}/runtime/src/kernel/crt/o1_heap.cpp)
target_include_directories(test_execution PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/kernel)
