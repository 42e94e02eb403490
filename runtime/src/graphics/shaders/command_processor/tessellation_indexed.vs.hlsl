// Hands the guest's indices on to the domain shader, which fetches the vertices.

#include "tessellation.hlsli"

IndexPoint main(uint index : SV_VertexID) { return MakeIndexPoint(SwapIndex(index)); }
