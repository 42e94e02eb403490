vs_3_0
dcl_position v0
dcl_texcoord v1
dcl_color v2
dcl_position o0
dcl_texcoord0 o1.xy
dcl_texcoord1 o2

mov r31.zw, v0
mad r31.xy, v0, guest0, guest0.zw
#include position.inc
mad o1.xy, v1, guest1, guest1.zw
mul o2, v2.zyxw, guest2
