vs_3_0
dcl_position v0
dcl_position o0

#include mesh_position.inc
