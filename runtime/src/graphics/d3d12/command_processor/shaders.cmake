set(shaders ../shaders/command_processor)
zub_shaders(zub_graphics_d3d12
  ${shaders}/native_present.cs.hlsl
  ${shaders}/resolve_downscale.cs.hlsl
  ${shaders}/tessellation_indexed.vs.hlsl
  ${shaders}/tessellation_adaptive.vs.hlsl)

# command_processor_shader(<file> <name> [<macro> ...])
function(command_processor_shader file)
  zub_shader_variant(zub_graphics_d3d12 ${shaders}/${file} ${ARGN})
endfunction()
command_processor_shader(apply_gamma.cs.hlsl apply_gamma_table)
command_processor_shader(apply_gamma.cs.hlsl apply_gamma_table_luma LUMA)
command_processor_shader(apply_gamma.cs.hlsl apply_gamma_pwl PWL)
command_processor_shader(apply_gamma.cs.hlsl apply_gamma_pwl_luma PWL LUMA)
command_processor_shader(fxaa.cs.hlsl fxaa)
command_processor_shader(fxaa.cs.hlsl fxaa_extreme EXTREME)
command_processor_shader(float24_depth.ps.hlsl float24_round ROUND)
command_processor_shader(float24_depth.ps.hlsl float24_truncate)
command_processor_shader(patch.hs.hlsl discrete_triangle_3 CORNERS=3 POINTS=3 DISCRETE)
command_processor_shader(patch.hs.hlsl discrete_triangle_1 CORNERS=3 POINTS=1 DISCRETE)
command_processor_shader(patch.hs.hlsl discrete_quad_4 CORNERS=4 POINTS=4 DISCRETE)
command_processor_shader(patch.hs.hlsl discrete_quad_1 CORNERS=4 POINTS=1 DISCRETE)
command_processor_shader(patch.hs.hlsl continuous_triangle_3 CORNERS=3 POINTS=3)
command_processor_shader(patch.hs.hlsl continuous_triangle_1 CORNERS=3 POINTS=1)
command_processor_shader(patch.hs.hlsl continuous_quad_4 CORNERS=4 POINTS=4)
command_processor_shader(patch.hs.hlsl continuous_quad_1 CORNERS=4 POINTS=1)
command_processor_shader(adaptive_patch.hs.hlsl adaptive_triangle CORNERS=3)
command_processor_shader(adaptive_patch.hs.hlsl adaptive_quad CORNERS=4)
