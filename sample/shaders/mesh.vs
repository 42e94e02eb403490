// c0-c3   from the world to the screen
// c4-c6   from the model to the world
// c7      tint; w: how much the model shines by itself
// c8-c10  from the world to the shadow map: texels and depth
// c11     direction to the sun
// c12     its light
// c13     the light around: for walls, and
// c14     what floors get more of it
//
// The position is worked out as in mesh_depth.vs, step by step: the depths have to be the same.
//
// def c255 = 0, 1, 0.09, 0
exec
  vfetch_full r1.xyz1, r0.x, vf0, DataFormat=FMT_32_32_32_FLOAT, Stride=7
  vfetch_mini r2.xyz0, Offset=3, DataFormat=FMT_2_10_10_10, Signed=true
  vfetch_mini r3.xy00, Offset=4, DataFormat=FMT_32_32_FLOAT
  vfetch_mini r4.zyxw, Offset=6, DataFormat=FMT_8_8_8_8
alloc position
exec
  dp4 r0.x, r1, c4
  dp4 r0.y, r1, c5
  dp4 r0.z, r1, c6
  + maxs r0.w, r1.ww
  dp4 oPos.x, r0, c0
  dp4 oPos.y, r0, c1
  dp4 oPos.z, r0, c2
  dp4 oPos.w, r0, c3
alloc interpolators
exece
  max o0, r3, r3

  dp3 r1.x, r2, c4
  dp3 r1.y, r2, c5
  dp3 r1.z, r2, c6
  dp3 r1.w, r1, r1
  rsq r1.w, r1.w
  mul r1.xyz, r1, r1.w

  // A little off the surface, so that it is not in its own shadow.
  mad r0.xyz, r1, c255.z, r0
  dp4 o1.x, r0, c8
  dp4 o1.y, r0, c9
  dp4 o1.z, r0, c10

  // o2: the light that is there in the shadow too. o3: what the sun adds.
  mul r4.xyz, r4, c7
  mad r2.xyz, r1.y, c14, c13
  mul r2.xyz, r2, r4.w
  add r3.xyz, -r2, c255.y
  mad r2.xyz, r3, c7.w, r2
  mul o2.xyz1, r2, r4
  dp3_sat r1.x, r1, c11
  mad r1.x, -r1.x, c7.w, r1.x
  mul r4.xyz, r4, c12
  mul o3.xyz0, r4, r1.x
