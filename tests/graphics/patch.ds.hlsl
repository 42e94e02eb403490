struct Point {
  float3 position : POSITION;
};

struct Factors {
  float edges[4] : SV_TessFactor;
  float inside[2] : SV_InsideTessFactor;
};

struct Output {
  float4 color : COLOR;
  float4 position : SV_Position;
};

// The edges bulge inwards, and the colour follows the place in the patch.
[domain("quad")]
Output main(Factors factors, float2 place : SV_DomainLocation,
            const OutputPatch<Point, 4> corners) {
  const float3 upper = lerp(corners[0].position, corners[1].position, place.x);
  const float3 lower = lerp(corners[2].position, corners[3].position, place.x);
  const float3 flat_position = lerp(upper, lower, place.y);
  const float2 from_middle = place - 0.5;
  const float2 bulge = -0.9 * from_middle * (0.25 - from_middle.yx * from_middle.yx);
  Output output;
  output.position = float4(flat_position.xy + bulge, flat_position.z, 1);
  output.color = float4(place, 0.3, 1);
  return output;
}
