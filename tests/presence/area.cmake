zub_test(presence
  ROOMS ${ZUB_CORE_ROOMS} zub_presence
  LIBRARIES nlohmann_json::nlohmann_json
  INCLUDES runtime/src/presence)
