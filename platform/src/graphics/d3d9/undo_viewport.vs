vs_3_0
dcl_positiont v0
dcl_texcoord v1
dcl_position o0
dcl_texcoord o1

mad r0, v0, c0, c1
rcp r1.x, v0.w
mul o0, r0, r1.x
mov o1, v1
