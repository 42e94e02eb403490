// c0  the position's scale, and its offset
// c1  the same for the place in the texture
// c2  colour
exec
  vfetch_full r1.xy, r0.x, vf0, DataFormat=FMT_32_32_FLOAT, Stride=5
  vfetch_mini r1.__xy, Offset=2, DataFormat=FMT_32_32_FLOAT
  vfetch_mini r0.zyxw, Offset=4, DataFormat=FMT_8_8_8_8
alloc position
exec
  mad oPos.xy01, r1, c0, c0.zw
alloc interpolators
exece
  mad o0.xy00, r1.zw, c1, c1.zw
  mul o1, r0, c2
