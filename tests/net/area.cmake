zub_test(net ROOMS ${ZUB_RUNTIME_ROOMS} LIBRARIES network_support)
target_include_directories(test_net PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/net)
