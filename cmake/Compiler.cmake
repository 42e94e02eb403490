# Compiler settings shared by every target.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

option(ZUB_TESTS "Build the tests, and take warnings for errors" ON)
option(ZUB_BENCH "Build the benchmark programs" OFF)
set(ZUB_SANITIZE "" CACHE STRING "Sanitizers to build with, for example address,undefined")

# Checkouts in different folders share one cache: no path of theirs gets into a key or an object.
find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_COMMAND} -E env
    CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_INODECACHE=1
    CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
  add_compile_options(-fpch-preprocess)
endif()

include(CheckLinkerFlag)
check_linker_flag(CXX -fuse-ld=mold HAVE_MOLD)
if(HAVE_MOLD)
  add_link_options(-fuse-ld=mold)
endif()

# Designated initialisers name only what differs from the default.
add_compile_options(-Wall -Wextra -Wno-missing-field-initializers)
# Another compiler's warning must not stop somebody who only wants to play. With the one that the code
# is tested with there is none, and what was compiled for playing serves the tests as well.
if(ZUB_TESTS OR "${CMAKE_CXX_COMPILER_ID} ${CMAKE_CXX_COMPILER_VERSION}" MATCHES "^GNU 12\\.")
  add_compile_options(-Werror)
endif()

# The guest's bytes are read through records of many types, its floating point has to round as
# written, and SSSE3 is the oldest processor that the byte-swapping copies are made for.
add_compile_options(-march=x86-64-v2 -fno-strict-aliasing -ffp-contract=off)

# Stopped threads run calls in signal handlers, where the loader must not look symbols up.
add_link_options(-Wl,-z,now)

if(ZUB_SANITIZE)
  # Reports need lines, not variables.
  add_compile_options(-fsanitize=${ZUB_SANITIZE} -fno-omit-frame-pointer -g1)
  add_link_options(-fsanitize=${ZUB_SANITIZE})
  # Their tables are full of addresses, a million and more. At fixed ones, no test has to write them
  # anew when it starts.
  add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:-no-pie>)
  if(ZUB_SANITIZE MATCHES undefined)
    # Guest records lie at any address.
    add_compile_options(-fno-sanitize=alignment -fno-sanitize-recover=undefined)
  endif()
endif()
