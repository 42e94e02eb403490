zub_test(audio
  ROOMS ${ZUB_RUNTIME_ROOMS} platform_window zub_audio
  LIBRARIES xma_writer
  INCLUDES runtime/src/audio)
