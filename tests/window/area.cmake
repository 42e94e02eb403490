# Events are put into SDL's queue as its drivers do it.
zub_test(window ROOMS platform_window LIBRARIES SDL3::SDL3 PNG::PNG)
target_include_directories(test_window PRIVATE ${CMAKE_SOURCE_DIR}/platform/src/window)
