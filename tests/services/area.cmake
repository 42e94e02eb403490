# Exports that need no kernel state are tested without one.
zub_test(services ROOMS ${ZUB_CORE_ROOMS} LIBRARIES OpenSSL::Crypto)
set(xboxkrnl ${CMAKE_SOURCE_DIR}/runtime/src/kernel/xboxkrnl)
target_sources(test_services PRIVATE ${xboxkrnl}/calendar.cpp ${xboxkrnl}/crc32.cpp
  ${xboxkrnl}/des.cpp ${xboxkrnl}/guest_format.cpp ${xboxkrnl}/xboxkrnl_crypt.cpp
  ${xboxkrnl}/xboxkrnl_error.cpp ${xboxkrnl}/xboxkrnl_strings.cpp)
target_include_directories(test_services PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/kernel)
