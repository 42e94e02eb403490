// The guest's frame in its own size, where filtering would change nothing but the time that it takes.
#include "paint.hlsli"

float4 main(float4 position : SV_Position) : SV_Target {
  return float4(frame.Load(int3(OutputPixel(position), 0)).rgb, 1);
}
