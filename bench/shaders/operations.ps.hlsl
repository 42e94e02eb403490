// 300 operations on four components, as the compiled shader beside it has them.
cbuffer Constants : register(b0) {
  float4 rows[4];
};

float4 main(float2 place : TEXCOORD0) : SV_Target {
  float4 a = place.xyxy;
  float4 b = rows[0];
  [unroll]
  for (int i = 0; i < 60; ++i) {
    a = a * b + rows[1];
    b = max(b, a.yzwx);
    a = a + b;
    b = b * rows[2];
    a = min(a, rows[3]);
  }
  return a + b;
}
