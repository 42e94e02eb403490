vs_3_0
dcl_position v0
dcl_texcoord v1
dcl_color v2
dcl_position o0
dcl_texcoord o1
dcl_color o2

mul r0, v0, c0
add o0, r0, c1
mov o1, v1
mov o2, v2
