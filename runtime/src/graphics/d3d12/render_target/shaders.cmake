# The built-in shaders of the render-target cache.
set(shaders ${CMAKE_CURRENT_LIST_DIR}/../../shaders)

zub_shaders(zub_graphics_d3d12
  ${shaders}/transfer.vs.hlsl
  ${shaders}/float_clear.vs.hlsl
  ${shaders}/float_clear.ps.hlsl)
zub_shader_variant(zub_graphics_d3d12 ${shaders}/host_depth_store.cs.hlsl host_depth_store_1x MSAA=0)
zub_shader_variant(zub_graphics_d3d12 ${shaders}/host_depth_store.cs.hlsl host_depth_store_2x MSAA=1)
zub_shader_variant(zub_graphics_d3d12 ${shaders}/host_depth_store.cs.hlsl host_depth_store_4x MSAA=2)

# Each of these is there for the guest's resolution and for a raised one.
function(zub_resolve_shader source variant)
  set(file ${shaders}/${source}.cs.hlsl)
  zub_shader_variant(zub_graphics_d3d12 ${file} ${source}_${variant} ${ARGN})
  zub_shader_variant(zub_graphics_d3d12 ${file} ${source}_${variant}_scaled ${ARGN} SCALED)
endfunction()

zub_resolve_shader(resolve_copy_fast 32bpp BYTES_LOG2=2)
zub_resolve_shader(resolve_copy_fast 32bpp_4x BYTES_LOG2=2 MSAA_4X)
zub_resolve_shader(resolve_copy_fast 64bpp BYTES_LOG2=3)
zub_resolve_shader(resolve_copy_fast 64bpp_4x BYTES_LOG2=3 MSAA_4X)
zub_resolve_shader(resolve_copy_full 8bpp BYTES_LOG2=0)
zub_resolve_shader(resolve_copy_full 16bpp BYTES_LOG2=1)
zub_resolve_shader(resolve_copy_full 32bpp BYTES_LOG2=2)
zub_resolve_shader(resolve_copy_full 8888 BYTES_LOG2=2 ONLY_8888)
zub_resolve_shader(resolve_copy_full 64bpp BYTES_LOG2=3)
zub_resolve_shader(resolve_copy_full 128bpp BYTES_LOG2=4)
zub_resolve_shader(resolve_clear 32bpp BYTES_LOG2=2)
zub_resolve_shader(resolve_clear 64bpp BYTES_LOG2=3)
