zub_test(audio ROOMS ${ZUB_RUNTIME_ROOMS} platform_window zub_audio LIBRARIES xma_writer)
target_include_directories(test_audio PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/audio)
