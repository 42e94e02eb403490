// The rectangles of ownership transfers come in clip space.
float4 main(float2 position : POSITION) : SV_Position { return float4(position, 0, 1); }
