// Floating-point and vector work, and objects with virtual functions.
//
//   struct Shape { const Methods* methods; ...; float size; }  (a square)
//   struct Circle : Shape, Scalable                            (a second table at +4, size at +8)

#include "contract/functions.h"
#include "sample/data.h"

namespace zub::guest {

// double Circle::Area()
ZUB_GUEST_FUNCTION(zub_CircleArea) {
  EnsureScalarFpMode(ctx);
  ctx.f[0].f64 = LoadSingle(base, ctx.r3.u32 + 8);
  ctx.r11.s64 = Immediate(sample::kPi);
  ctx.f[13].f64 = LoadDouble(base, ctx.r11.u32);
  ctx.f[0].f64 = ctx.f[0].f64 * ctx.f[0].f64;
  ctx.f[1].f64 = ctx.f[0].f64 * ctx.f[13].f64;
}

// void Circle::Scale(double factor)
ZUB_GUEST_FUNCTION(zub_CircleScale) {
  EnsureScalarFpMode(ctx);
  ctx.f[0].f64 = LoadSingle(base, ctx.r3.u32 + 8);
  ctx.f[0].f64 = RoundToSingle(ctx.f[0].f64 * ctx.f[1].f64);
  StoreSingle(base, ctx.r3.u32 + 8, ctx.f[0].f64);
}

// The same, called on the second base class.
ZUB_GUEST_FUNCTION(zub_CircleScaleThunk) {
  ctx.r3.s64 -= 4;
  return zub_CircleScale(ctx, base);
}

// double Square::Area()
ZUB_GUEST_FUNCTION(zub_SquareArea) {
  EnsureScalarFpMode(ctx);
  ctx.f[0].f64 = LoadSingle(base, ctx.r3.u32 + 8);
  ctx.f[1].f64 = ctx.f[0].f64 * ctx.f[0].f64;
}

// void Square::Scale(double factor)
ZUB_GUEST_FUNCTION(zub_SquareScale) { return zub_CircleScale(ctx, base); }

// double TotalArea(Shape** shapes, size_t count)
ZUB_GUEST_FUNCTION(zub_TotalArea) {
  ctx.r12.u64 = ctx.lr;
  ctx.lr = 0x820C0328;
  zub_SaveRegisters30(ctx, base);
  EnsureScalarFpMode(ctx);
  StoreDouble(base, ctx.r1.u32 - 0x20, ctx.f[31].f64);
  Store<uint32_t>(base, ctx.r1.u32 - 0x80, ctx.r1.u32);
  ctx.r1.u32 -= 0x80;
  ctx.r31.u64 = ctx.r3.u64;
  ctx.r30.u64 = ctx.r4.u64;
  ctx.f[31].f64 = 0;
  for (;;) {
    ctx.cr[0] = Compare(ctx, ctx.r30.s32, 0);
    if (ctx.cr[0].eq) break;
    ctx.r3.u64 = Load<uint32_t>(base, ctx.r31.u32);
    ctx.r11.u64 = Load<uint32_t>(base, ctx.r3.u32);
    ctx.r11.u64 = Load<uint32_t>(base, ctx.r11.u32);
    ctx.ctr.u64 = ctx.r11.u64;
    ctx.lr = 0x820C0360;
    IndirectTarget(kImage, ctx, base)(ctx, base);
    EnsureScalarFpMode(ctx);
    ctx.f[31].f64 = ctx.f[31].f64 + ctx.f[1].f64;
    ctx.r31.s64 += 4;
    ctx.r30.s64 -= 1;
  }
  ctx.f[1].f64 = ctx.f[31].f64;
  ctx.r1.u64 += 0x80;
  ctx.f[31].f64 = LoadDouble(base, ctx.r1.u32 - 0x20);
  return zub_RestoreRegisters30(ctx, base);
}

// void TransformPoints(const Vector matrix[4], Vector* points, size_t count): each point becomes
// the sum of the matrix's rows, weighted by its elements.
ZUB_GUEST_FUNCTION(zub_TransformPoints) {
  ctx.v[60].m128i = LoadVector(base, ctx.r3.u32);
  ctx.v[61].m128i = LoadVector(base, ctx.r3.u32 + 16);
  ctx.v[62].m128i = LoadVector(base, ctx.r3.u32 + 32);
  ctx.v[63].m128i = LoadVector(base, ctx.r3.u32 + 48);
  ctx.ctr.u64 = ctx.r5.u64;
  do {
    ctx.v[0].m128i = LoadVector(base, ctx.r4.u32);
    ctx.v[1].m128i = Splat<0>(ctx.v[0].m128i);
    ctx.v[2].m128i = Splat<1>(ctx.v[0].m128i);
    ctx.v[3].m128i = Splat<2>(ctx.v[0].m128i);
    ctx.v[4].m128i = Splat<3>(ctx.v[0].m128i);
    EnsureVectorFpMode(ctx);
    ctx.v[5].m128 = _mm_mul_ps(ctx.v[1].m128, ctx.v[60].m128);
    ctx.v[5].m128 = MultiplyAdd(ctx.v[2].m128, ctx.v[61].m128, ctx.v[5].m128);
    ctx.v[5].m128 = MultiplyAdd(ctx.v[3].m128, ctx.v[62].m128, ctx.v[5].m128);
    ctx.v[5].m128 = MultiplyAdd(ctx.v[4].m128, ctx.v[63].m128, ctx.v[5].m128);
    StoreVector(base, ctx.r4.u32, ctx.v[5].m128i);
    ctx.r4.s64 += 16;
  } while (--ctx.ctr.u32 != 0);
}

}  // namespace zub::guest
