# Libraries that the system stands on. scripts/setup installs them; what the distribution does not
# have in a fitting version lies in a folder of the user's.

if(NOT "$ENV{XDG_CACHE_HOME}" STREQUAL "")
  set(ZUB_DEPS $ENV{XDG_CACHE_HOME}/qx4_mp/deps)
else()
  set(ZUB_DEPS $ENV{HOME}/.cache/qx4_mp/deps)
endif()
list(APPEND CMAKE_PREFIX_PATH ${ZUB_DEPS})

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
find_package(fmt REQUIRED)
find_package(Vulkan REQUIRED)
find_program(GLSLANG glslangValidator REQUIRED)
find_package(spdlog REQUIRED)
find_package(CLI11 REQUIRED)
find_package(nlohmann_json REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(SDL3 3.2 REQUIRED)
pkg_check_modules(AVCODEC REQUIRED IMPORTED_TARGET libavcodec>=59.37 libavutil)
pkg_check_modules(SNAPPY REQUIRED IMPORTED_TARGET snappy)
pkg_check_modules(XXHASH REQUIRED IMPORTED_TARGET libxxhash)
pkg_check_modules(ZSTD REQUIRED IMPORTED_TARGET libzstd)

# Dear ImGui is made for being compiled with its program: the core files, without back ends.
find_path(IMGUI_FOLDER imgui.cpp HINTS ${ZUB_DEPS}/share/imgui REQUIRED)
add_library(imgui STATIC ${IMGUI_FOLDER}/imgui.cpp ${IMGUI_FOLDER}/imgui_draw.cpp
  ${IMGUI_FOLDER}/imgui_tables.cpp ${IMGUI_FOLDER}/imgui_widgets.cpp)
target_include_directories(imgui SYSTEM PUBLIC ${IMGUI_FOLDER})
target_compile_options(imgui PRIVATE -w)
set_target_properties(imgui PROPERTIES EXCLUDE_FROM_ALL ON)
