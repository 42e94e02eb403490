# Exports that need no kernel state are tested without one.
zub_test(services ROOMS ${ZUB_CORE_ROOMS} LIBRARIES OpenSSL::Crypto)
set(xboxkrnl ${CMAKE_SOURCE_DIR}/runtime/src/kernel/xboxkrnl)
target_sources(test_services PRIVATE ${xboxkrnl}/calendar.cpp ${xboxkrnl}/crc32.cpp
  ${xboxkrnl}/des.cpp ${xboxkrnl}/guest_format.cpp ${xboxkrnl}/xboxkrnl_crypt.cpp
  ${xboxkrnl}/video_mode.cpp ${xboxkrnl}/xboxkrnl_error.cpp ${xboxkrnl}/xboxkrnl_strings.cpp
  ${xboxkrnl}/xboxkrnl_xconfig.cpp ${xboxkrnl}/../xam/xam_locale.cpp
  ${xboxkrnl}/../xam/xam_user.cpp)
target_include_directories(test_services PRIVATE ${CMAKE_SOURCE_DIR}/runtime/src/kernel)
