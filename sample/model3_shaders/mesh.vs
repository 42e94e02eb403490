vs_3_0
dcl_position v0
dcl_normal v1
dcl_texcoord v2
dcl_color v3
dcl_position o0
dcl_texcoord0 o1.xy
dcl_texcoord1 o2.xyz
dcl_texcoord2 o3.xyz
dcl_texcoord3 o4.xyz

#include mesh_position.inc
mov o1.xy, v2

dp3 r2.x, v1, guest4
dp3 r2.y, v1, guest5
dp3 r2.z, v1, guest6
nrm r1.xyz, r2

mad r0.xyz, r1, guest255.z, r0
dp4 o2.x, r0, guest8
dp4 o2.y, r0, guest9
dp4 o2.z, r0, guest10

mul r4.xyz, v3.zyx, guest7
mov r2.xyz, guest13
mad r2.xyz, r1.y, guest14, r2
mul r2.xyz, r2, v3.w
sub r3.xyz, guest255.y, r2
mad r2.xyz, r3, guest7.w, r2
mul o3.xyz, r2, r4
dp3_sat r1.x, r1, guest11
mad r1.x, -r1.x, guest7.w, r1.x
mul r4.xyz, r4, guest12
mul o4.xyz, r4, r1.x
