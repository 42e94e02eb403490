cbuffer Constants : register(b0) {
  float4 rows[4];  // of the transform, for row vectors
};

struct Output {
  float3 normal : NORMAL;
  float2 place : TEXCOORD0;
  float4 position : SV_Position;
};

Output main(float3 position : POSITION, float3 normal : NORMAL, float2 place : TEXCOORD0) {
  Output output;
  output.normal = normal;
  output.place = place;
  output.position =
      position.x * rows[0] + position.y * rows[1] + position.z * rows[2] + rows[3];
  return output;
}
