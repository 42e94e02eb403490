set(shaders ../shaders/command_processor)
zub_shaders(zub_graphics_d3d12
  ${shaders}/native_present.cs.hlsl
  ${shaders}/resolve_downscale.cs.hlsl
  ${shaders}/tessellation_indexed.vs.hlsl
  ${shaders}/tessellation_adaptive.vs.hlsl)

# variant(<file> <name> [<macro> ...])
function(variant file)
  zub_shader_variant(zub_graphics_d3d12 ${shaders}/${file} ${ARGN})
endfunction()
variant(apply_gamma.cs.hlsl apply_gamma_table)
variant(apply_gamma.cs.hlsl apply_gamma_table_luma LUMA)
variant(apply_gamma.cs.hlsl apply_gamma_pwl PWL)
variant(apply_gamma.cs.hlsl apply_gamma_pwl_luma PWL LUMA)
variant(fxaa.cs.hlsl fxaa)
variant(fxaa.cs.hlsl fxaa_extreme EXTREME)
variant(float24_depth.ps.hlsl float24_round ROUND)
variant(float24_depth.ps.hlsl float24_truncate)
variant(patch.hs.hlsl discrete_triangle_3 CORNERS=3 POINTS=3 DISCRETE)
variant(patch.hs.hlsl discrete_triangle_1 CORNERS=3 POINTS=1 DISCRETE)
variant(patch.hs.hlsl discrete_quad_4 CORNERS=4 POINTS=4 DISCRETE)
variant(patch.hs.hlsl discrete_quad_1 CORNERS=4 POINTS=1 DISCRETE)
variant(patch.hs.hlsl continuous_triangle_3 CORNERS=3 POINTS=3)
variant(patch.hs.hlsl continuous_triangle_1 CORNERS=3 POINTS=1)
variant(patch.hs.hlsl continuous_quad_4 CORNERS=4 POINTS=4)
variant(patch.hs.hlsl continuous_quad_1 CORNERS=4 POINTS=1)
variant(adaptive_patch.hs.hlsl adaptive_triangle CORNERS=3)
variant(adaptive_patch.hs.hlsl adaptive_quad CORNERS=4)
