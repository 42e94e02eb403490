# zub_shaders(<target> <name>.<stage>.hlsl ...): compiles HLSL files for the graphics device, and
# gives the target a header for each: shaders/<name>_<stage>.h with the array <name>_<stage>.
#
# Stages: vs, hs, ds, gs, ps, cs. Registers become bindings as the device expects them. Beside what
# HLSL asks for:
#
# - Raw buffers are declared as Buffer<uint> and RWBuffer<uint>: their views fit both.
# - An RWBuffer<uint> that is also read is marked [[spv::format_r32ui]]; others can only be written.
# - Stages declare the inputs that they use and no others, since each must be written before.
function(zub_shaders target)
  foreach(file ${ARGN})
    string(REGEX MATCH "([^/]+)\\.[a-z]s\\.hlsl$" matched ${file})
    zub_shader_variant(${target} ${file} ${CMAKE_MATCH_1})
  endforeach()
endfunction()

# zub_shader_variant(<target> <any>.<stage>.hlsl <name> [<macro>[=<value>] ...]): the same for one of
# several shaders that are made of one file.
function(zub_shader_variant target file name)
  set(vs vert)
  set(hs tesc)
  set(ds tese)
  set(gs geom)
  set(ps frag)
  set(cs comp)
  cmake_path(ABSOLUTE_PATH file NORMALIZE OUTPUT_VARIABLE source)
  string(REGEX MATCH "\\.([a-z]s)\\.hlsl$" matched ${file})
  set(stage ${CMAKE_MATCH_1})
  set(header ${CMAKE_CURRENT_BINARY_DIR}/shaders/${name}_${stage}.h)
  list(TRANSFORM ARGN PREPEND -D OUTPUT_VARIABLE macros)
  add_custom_command(
    OUTPUT ${header}
    COMMAND ${GLSLANG} -D -V --target-env vulkan1.3 --quiet -S ${${stage}} -e main ${macros}
            --shift-cbuffer-binding 0 --shift-texture-binding 100
            --shift-uav-binding 200 --shift-image-binding 200 --shift-sampler-binding 300
            --no-storage-format --hlsl-dx-position-w -fhlsl_functionality1
            --vn ${name}_${stage} --depfile ${header}.d -o ${header} ${source}
    DEPENDS ${source}
    DEPFILE ${header}.d
    VERBATIM)
  target_sources(${target} PRIVATE ${header})
  target_include_directories(${target} PRIVATE ${CMAKE_CURRENT_BINARY_DIR})
endfunction()

# zub_model3_shaders(<target> <name>.<stage> ...): the same for shaders of Direct3D 9, whose text is
# described in tools/model3_assembler. Stages: vs, ps.
function(zub_model3_shaders target)
  foreach(file ${ARGN})
    cmake_path(ABSOLUTE_PATH file NORMALIZE OUTPUT_VARIABLE source)
    cmake_path(GET file FILENAME name)
    string(REPLACE . _ name ${name})
    set(header ${CMAKE_CURRENT_BINARY_DIR}/shaders/${name}.h)
    add_custom_command(
      OUTPUT ${header}
      COMMAND assemble_model3 ${header} ${name} ${source}
      DEPENDS assemble_model3 ${source}
      VERBATIM)
    target_sources(${target} PRIVATE ${header})
  endforeach()
  file(MAKE_DIRECTORY ${CMAKE_CURRENT_BINARY_DIR}/shaders)
  target_include_directories(${target} PRIVATE ${CMAKE_CURRENT_BINARY_DIR})
endfunction()
