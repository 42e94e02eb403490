# What the areas of tests/ are declared with.

find_package(GTest REQUIRED)
include(GoogleTest)

# What the thread sanitizer's build needs: the tests with the label "threads".
add_custom_target(thread_tests)

# zub_use_sample_game(<target>): the macro SAMPLE_GAME names the sample's game folder, which is
# written first.
function(zub_use_sample_game target)
  target_compile_definitions(${target} PRIVATE SAMPLE_GAME="${CMAKE_BINARY_DIR}/sample_game")
  add_dependencies(${target} sample_game)
endfunction()

# zub_test(<area> ROOMS ... [LIBRARIES ...] [INCLUDES ...] [TIMEOUT <seconds>] [THREADS]): one binary
# for the area's folder; every test case runs in a process and a temporary folder of its own.
#
# INCLUDES are the folders, from the project's root, whose private headers the area reads. THREADS
# has it run under the thread sanitizer too.
function(zub_test area)
  cmake_parse_arguments(TEST "THREADS" "TIMEOUT" "ROOMS;LIBRARIES;INCLUDES" ${ARGN})
  set(target test_${area})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${area}/*.cpp)
  add_executable(${target} ${sources})
  target_link_libraries(${target} PRIVATE test_support ${TEST_LIBRARIES} ${TEST_ROOMS})
  list(TRANSFORM TEST_INCLUDES PREPEND ${PROJECT_SOURCE_DIR}/)
  target_include_directories(${target} PRIVATE ${TEST_INCLUDES})
  target_precompile_headers(${target} REUSE_FROM test_precompiled)

  # Discovery takes lists apart, so a case can have one label only.
  set(label ${area})
  if(TEST_THREADS)
    set(label threads)
    add_dependencies(thread_tests ${target})
  endif()
  if(NOT TEST_TIMEOUT)
    set(TEST_TIMEOUT 60)
  endif()
  if(ZUB_SANITIZE)
    math(EXPR TEST_TIMEOUT "3 * ${TEST_TIMEOUT}")
  endif()
  # The runtime leaves the process with 0 when a title is slow to end, whatever has failed before.
  gtest_discover_tests(${target}
    TEST_PREFIX "${area}/"
    DISCOVERY_TIMEOUT 60
    PROPERTIES TIMEOUT ${TEST_TIMEOUT} LABELS ${label} FAIL_REGULAR_EXPRESSION ": Failure")
endfunction()
