# The house is built from rooms: one folder, one object library. Objects are linked whole, because
# flags, exports and modules register themselves from static objects that nothing refers to.

# zub_precompile(<name> <libraries> [HEADERS ...]): the standard library and more headers, compiled
# once for all targets that reuse them.
function(zub_precompile name)
  cmake_parse_arguments(PCH "" "" "HEADERS" ${ARGN})
  file(CONFIGURE OUTPUT ${name}.cpp CONTENT "")
  add_library(${name} OBJECT ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp)
  target_link_libraries(${name} PRIVATE ${PCH_UNPARSED_ARGUMENTS})
  target_precompile_headers(${name} PRIVATE <algorithm> <array> <atomic> <chrono>
    <condition_variable> <filesystem> <functional> <list> <map> <memory> <mutex> <optional> <span>
    <string> <unordered_map> <unordered_set> <vector> ${PCH_HEADERS})
endfunction()

# zub_add_rooms(<folder>): every folder below it that has a CMakeLists.txt.
function(zub_add_rooms folder)
  file(GLOB_RECURSE lists CONFIGURE_DEPENDS ${folder}/CMakeLists.txt)
  foreach(list ${lists})
    cmake_path(GET list PARENT_PATH room)
    add_subdirectory(${room})
  endforeach()
endfunction()

# The sources below the current folder, but for those of folders with a CMakeLists.txt of their own.
function(zub_room_sources out)
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.cpp)
  file(GLOB_RECURSE lists RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} CMakeLists.txt)
  foreach(list ${lists})
    if(list MATCHES "^(.+/)CMakeLists.txt$")
      list(FILTER sources EXCLUDE REGEX "^${CMAKE_MATCH_1}")
    endif()
  endforeach()
  set(${out} ${sources} PARENT_SCOPE)
endfunction()

# zub_room(<name> [LIBRARIES ...] [EXCLUDE <regex>]): the sources of the current folder.
function(zub_room name)
  cmake_parse_arguments(ROOM "" "" "LIBRARIES;EXCLUDE" ${ARGN})
  zub_room_sources(sources)
  if(ROOM_EXCLUDE)
    list(FILTER sources EXCLUDE REGEX ${ROOM_EXCLUDE})
  endif()
  add_library(${name} OBJECT ${sources})
  target_include_directories(${name} PRIVATE ${CMAKE_CURRENT_SOURCE_DIR})
  target_link_libraries(${name} PUBLIC ${ROOM_LIBRARIES})
  if(name MATCHES "^platform")
    target_link_libraries(${name} PUBLIC platform_headers Threads::Threads)
    target_precompile_headers(${name} REUSE_FROM platform_precompiled)
  else()
    target_link_libraries(${name} PUBLIC zub_headers)
    target_precompile_headers(${name} REUSE_FROM zub_precompiled)
  endif()
endfunction()

# zub_bring_room(<name> <room>): whoever links the first room gets the second with it, and does not
# name it again.
function(zub_bring_room name room)
  target_link_libraries(${name} PUBLIC ${room} INTERFACE $<TARGET_OBJECTS:${room}>)
endfunction()

# zub_guest_code(<name>): a room of recompiled functions. Guests loop through tail calls, which only
# optimised code turns into jumps; and what they do to their own memory is no sanitizer's business.
# The vectorizer would pack the four bytes that a compare writes into one word, with twice the work.
function(zub_guest_code name)
  zub_room(${name} ${ARGN})
  target_compile_options(${name} PRIVATE -O2 -fno-tree-slp-vectorize -fno-sanitize=all)
  set_target_properties(${name} PROPERTIES DISABLE_PRECOMPILE_HEADERS ON)
endfunction()

# The rooms that the emulated console is made of, for tests and programs that need all of it.
set(ZUB_CORE_ROOMS platform_kernel zub_core)
set(ZUB_RUNTIME_ROOMS ${ZUB_CORE_ROOMS}
  zub_filesystem
  zub_memory
  zub_image
  zub_guest
  zub_system
  zub_presence
  platform_network
  zub_net
  zub_kernel)
set(ZUB_UI_ROOMS platform_window platform_graphics zub_ui)
# The guest's GPU without a back end.
set(ZUB_GPU_ROOMS ${ZUB_UI_ROOMS} zub_graphics_dxbc zub_graphics_shader zub_graphics)
set(ZUB_ALL_ROOMS ${ZUB_RUNTIME_ROOMS} ${ZUB_GPU_ROOMS}
  platform_gamepads
  zub_kernel_ui
  zub_input
  zub_audio
  zub_graphics_render_target
  zub_graphics_texture
  zub_graphics_d3d12
  zub_app)
