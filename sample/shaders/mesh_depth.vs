// What mesh.vs becomes for draws without a pixel shader.
exec
  vfetch_full r1.xyz1, r0.x, vf0, DataFormat=FMT_32_32_32_FLOAT, Stride=7
alloc position
exece
  dp4 r0.x, r1, c4
  dp4 r0.y, r1, c5
  dp4 r0.z, r1, c6
  + maxs r0.w, r1.ww
  dp4 oPos.x, r0, c0
  dp4 oPos.y, r0, c1
  dp4 oPos.z, r0, c2
  dp4 oPos.w, r0, c3
