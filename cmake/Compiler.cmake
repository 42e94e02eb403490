# Compiler settings shared by every target.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

option(ZUB_BENCH "Build the benchmark programs" OFF)
set(ZUB_SANITIZE "" CACHE STRING "Sanitizers to build with, for example address,undefined")

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

# Designated initialisers name only what differs from the default.
add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)

# The guest's bytes are read through records of many types, its floating point has to round as
# written, and SSSE3 is the oldest processor that the byte-swapping copies are made for.
add_compile_options(-march=x86-64-v2 -fno-strict-aliasing -ffp-contract=off)

# Stopped threads run calls in signal handlers, where the loader must not look symbols up.
add_link_options(-Wl,-z,now)

if(ZUB_SANITIZE)
  add_compile_options(-fsanitize=${ZUB_SANITIZE} -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${ZUB_SANITIZE})
  if(ZUB_SANITIZE MATCHES undefined)
    # Guest records lie at any address.
    add_compile_options(-fno-sanitize=alignment -fno-sanitize-recover=undefined)
  endif()
endif()
