#include "paint.hlsli"

float4 main(float4 position : SV_Position) : SV_Target {
  return float4(SampleFrame(OutputPixel(position)), 1);
}
