// Fast approximate anti-aliasing, on a picture whose alpha is its luma.
//
// A pixel on an edge follows the edge to both of its ends. The nearer it is to the end at which the
// edge steps over to its side, the more it takes of its neighbour across the edge.

cbuffer YvApplyGammaRampConstants : register(b0) {
  uint2 yv_fxaa_size;
  float2 yv_fxaa_size_inv;
};
Texture2D<float4> yv_fxaa_source : register(t0);
RWTexture2D<float4> yv_fxaa_dest : register(u0);
SamplerState yv_sampler_linear_clamp : register(s0);

#ifdef EXTREME
static const int kStepCount = 12;
static const float kSteps[kStepCount] = {1, 1, 1, 1, 1, 1.5, 2, 2, 2, 2, 4, 8};
static const float kSubpixelAmount = 1;
static const float kEdgeThreshold = 0.063;
static const float kMinEdgeThreshold = 0.0312;
#else
static const int kStepCount = 5;
static const float kSteps[kStepCount] = {1, 1.5, 2, 4, 12};
static const float kSubpixelAmount = 0.75;
static const float kEdgeThreshold = 0.166;
static const float kMinEdgeThreshold = 0.0833;
#endif

// Positions are in pixels.
float4 Fetch(float2 position) {
  return yv_fxaa_source.SampleLevel(yv_sampler_linear_clamp, position * yv_fxaa_size_inv, 0);
}

float Luma(float2 position) { return Fetch(position).a; }

// Walks between two rows of pixels until their mean luma is no longer the edge's. Answers how far
// that is, and by how much it differs there. The last step is taken unseen.
float2 FindEdgeEnd(float2 start, float2 direction, float edge_luma, float threshold) {
  float way = kSteps[0];
  float difference = 0;
  for (int i = 1; i < kStepCount; ++i) {
    difference = Luma(start + direction * way) - edge_luma;
    if (abs(difference) >= threshold) break;
    way += kSteps[i];
  }
  return float2(way, difference);
}

float3 Filter(float2 center) {
  const float4 color = Fetch(center);
  const float m = color.a;
  const float n = Luma(center + float2(0, -1));
  const float s = Luma(center + float2(0, 1));
  const float w = Luma(center + float2(-1, 0));
  const float e = Luma(center + float2(1, 0));
  const float brightest = max(max(max(n, s), max(w, e)), m);
  const float contrast = brightest - min(min(min(n, s), min(w, e)), m);
  if (contrast < max(kMinEdgeThreshold, brightest * kEdgeThreshold)) return color.rgb;

  const float nw = Luma(center + float2(-1, -1));
  const float ne = Luma(center + float2(1, -1));
  const float sw = Luma(center + float2(-1, 1));
  const float se = Luma(center + float2(1, 1));

  // Details smaller than a pixel are blurred by how much they stand out from their surroundings.
  const float surroundings = (2 * (n + s + w + e) + nw + ne + sw + se) / 12;
  const float detail = smoothstep(0, 1, abs(surroundings - m) / contrast);
  const float detail_shift = detail * detail * kSubpixelAmount;

  const bool is_horizontal =
      abs(nw + sw - 2 * w) + 2 * abs(n + s - 2 * m) + abs(ne + se - 2 * e) >=
      abs(nw + ne - 2 * n) + 2 * abs(w + e - 2 * m) + abs(sw + se - 2 * s);
  const float2 along = is_horizontal ? float2(1, 0) : float2(0, 1);
  const float before = is_horizontal ? n : w;
  const float after = is_horizontal ? s : e;
  const bool is_before = abs(before - m) >= abs(after - m);
  const float2 across = is_before ? -along.yx : along.yx;
  const float neighbor = is_before ? before : after;

  const float2 on_edge = center + across / 2;
  const float edge_luma = (neighbor + m) / 2;
  const float threshold = abs(neighbor - m) / 4;
  const float2 back = FindEdgeEnd(on_edge, -along, edge_luma, threshold);
  const float2 ahead = FindEdgeEnd(on_edge, along, edge_luma, threshold);
  const float2 nearer = back.x < ahead.x ? back : ahead;
  const bool steps_here = (nearer.y < 0) != (m < edge_luma);
  const float edge_shift = steps_here ? 0.5 - nearer.x / (back.x + ahead.x) : 0;

  return Fetch(center + across * max(edge_shift, detail_shift)).rgb;
}

[numthreads(16, 8, 1)]
void main(uint2 pixel : SV_DispatchThreadID) {
  if (any(pixel >= yv_fxaa_size)) return;
  yv_fxaa_dest[pixel] = float4(Filter(pixel + 0.5), 1);
}
