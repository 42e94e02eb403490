zub_test(kernel ROOMS ${ZUB_RUNTIME_ROOMS} LIBRARIES OpenSSL::Crypto TIMEOUT 120)

add_library(guest_library MODULE ${CMAKE_CURRENT_SOURCE_DIR}/support/guest_library/guest_library.cpp)
target_link_libraries(guest_library PRIVATE zub_headers)
add_dependencies(test_kernel guest_library)
target_compile_definitions(test_kernel PRIVATE GUEST_LIBRARY="$<TARGET_FILE:guest_library>")
