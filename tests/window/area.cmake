# Events are put into SDL's queue as its drivers do it.
zub_test(window ROOMS platform_window LIBRARIES SDL3::SDL3 PNG::PNG INCLUDES platform/src/window)
