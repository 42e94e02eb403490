// The graphics library's clear: corners in pixels, with their colour.
exec
  vfetch_full r1.xyz1, r0.x, vf0, DataFormat=FMT_32_32_32_FLOAT, Stride=7
  vfetch_mini r0, Offset=3, DataFormat=FMT_32_32_32_32_FLOAT
alloc position
exec
  max oPos, r1, r1
alloc interpolators
exece
  max o0, r0, r0
