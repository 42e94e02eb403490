zub_test(presence ROOMS ${ZUB_CORE_ROOMS} zub_presence LIBRARIES nlohmann_json::nlohmann_json)
target_include_directories(test_presence PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/presence)
