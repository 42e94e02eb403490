// Draws words that lie in rows into a target of four bytes.
cbuffer Constants : register(b0) {
  uint width;
};
Buffer<uint> words : register(t0);

float4 main(float4 position : SV_Position) : SV_Target {
  const uint word = words[uint(position.y) * width + uint(position.x)];
  return float4((word >> uint4(0, 8, 16, 24)) & 0xFF) / 255;
}
