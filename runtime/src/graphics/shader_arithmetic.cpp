/*
 * Computes the results of the shader's vector and scalar operations on plain floats. ComputeVector
 * and ComputeScalar pick a formula by opcode, built on a few shared helpers that hold the rules
 * for zeros, NaNs and infinities. What an operation does besides its result, setting the predicate
 * or the address, goes into AluState. Kills only return a value here, and previous_scalar is read
 * but not written, so acting on both is left to the caller.
 */
#include "shader_arithmetic.h"

#include <cmath>
#include <functional>
#include <limits>

#include "clamp.h"

namespace zub::graphics {
namespace {

using Vector = ShaderInterpreter::Vector;

enum Component { X, Y, Z, W };

constexpr float kLargest = std::numeric_limits<float>::max();

// Zero times anything is zero, also times an infinity or a NaN.
float Product(float a, float b) { return a == 0 || b == 0 ? 0 : a * b; }

// With a NaN both give the second.
float Max(float a, float b) { return a >= b ? a : b; }
// Both comparisons fail with a NaN and so fall to b. std::min and std::max would return their
// first operand instead.
float Min(float a, float b) { return b > a ? a : b; }

// copysign keeps the sign even when the magnitude is 0, and a NaN passes unchanged.
float ReplaceInfinity(float value, float magnitude) {
  return std::isinf(value) ? std::copysign(magnitude, value) : value;
}

int32_t ToAddress(float value, float rounding) {
  // Clamped before the rounding, so 300 gives 255. With a rounding of 0.5, 2.5 gives 3 and -2.5
  // gives -2.
  return static_cast<int32_t>(std::floor(Clamp(value, -256, 255) + rounding));
}

Vector Splat(float value) { return {value, value, value, value}; }

// Comparisons return a bool, which becomes 1 or 0 when stored in the result.
Vector Each(auto operation, const auto&... operands) {
  Vector result;
  for (size_t i = 0; i < result.size(); ++i) result[i] = operation(operands[i]...);
  return result;
}

float Dot(const Vector& a, const Vector& b, size_t count) {
  float sum = 0;
  for (size_t i = 0; i < count; ++i) sum += Product(a[i], b[i]);
  return sum;
}

// The direction comes as z, z, x, y. The result is t, s, twice the major axis, and the face.
Vector Cube(const Vector& a) {
  // The repeated z in a[Y] is not read. The direction (0.5, 0.25, -1) has z as its major axis, and
  // negative, so the result is (-0.25, -0.5, -2, 5). Ties go to z, then to y.
  const float x = a[Z], y = a[W], z = a[X];
  if (std::abs(z) >= std::abs(x) && std::abs(z) >= std::abs(y)) {
    return {-y, z < 0 ? -x : x, 2 * z, z < 0 ? 5.0f : 4.0f};
  }
  if (std::abs(y) >= std::abs(x)) return {y < 0 ? -z : z, x, 2 * y, y < 0 ? 3.0f : 2.0f};
  return {-y, x < 0 ? z : -z, 2 * x, x < 0 ? 1.0f : 0.0f};
}

// Nested conditions count in `a` how many of them have failed.
Vector PushPredicate(auto compare, const Vector& a, const Vector& b, AluState& state) {
  // W decides the predicate, and X keeps the count. Inside a failed condition, 1 becomes 2
  // whatever b is. kSetpPop takes it back to 1, still false, and the next one to 0, which is true
  // again.
  state.predicate = a[W] == 0 && compare(b[W], 0.0f);
  return Splat(a[X] == 0 && compare(b[X], 0.0f) ? 0 : a[X] + 1);
}

Vector Kill(auto compare, const Vector& a, const Vector& b) {
  return Splat(Each(compare, a, b) != Vector{});
}

float SetPredicate(bool predicate, float otherwise, AluState& state) {
  state.predicate = predicate;
  return predicate ? 0 : otherwise;
}

}  // namespace

Vector ComputeVector(AluVectorOpcode opcode, const Vector& a, const Vector& b, const Vector& c,
                     AluState& state) {
  using enum AluVectorOpcode;
  switch (opcode) {
    case kAdd:
      return Each(std::plus(), a, b);
    case kMul:
      return Each(Product, a, b);
    case kMax:
      return Each(Max, a, b);
    case kMin:
      return Each(Min, a, b);
    case kSeq:
      return Each(std::equal_to(), a, b);
    case kSgt:
      return Each(std::greater(), a, b);
    case kSge:
      return Each(std::greater_equal(), a, b);
    case kSne:
      return Each(std::not_equal_to(), a, b);
    case kFrc:
      return Each([](float x) { return x - std::floor(x); }, a);
    case kTrunc:
      return Each([](float x) { return std::trunc(x); }, a);
    case kFloor:
      return Each([](float x) { return std::floor(x); }, a);
    case kMad:
      // Product comes first, so a zero in a or b leaves c, even beside an infinity.
      return Each(std::plus(), Each(Product, a, b), c);
    case kCndEq:
      // A NaN in x fails the comparison and gives z, here and in the two below.
      return Each([](float x, float y, float z) { return x == 0 ? y : z; }, a, b, c);
    case kCndGe:
      return Each([](float x, float y, float z) { return x >= 0 ? y : z; }, a, b, c);
    case kCndGt:
      return Each([](float x, float y, float z) { return x > 0 ? y : z; }, a, b, c);
    case kDp4:
      return Splat(Dot(a, b, 4));
    case kDp3:
      return Splat(Dot(a, b, 3));
    case kDp2Add:
      return Splat(Dot(a, b, 2) + c[X]);
    case kCube:
      return Cube(a);
    case kMax4:
      return Splat(Max(Max(Max(a[X], a[Y]), a[Z]), a[W]));
    case kSetpEqPush:
      return PushPredicate(std::equal_to(), a, b, state);
    case kSetpNePush:
      return PushPredicate(std::not_equal_to(), a, b, state);
    case kSetpGtPush:
      return PushPredicate(std::greater(), a, b, state);
    case kSetpGePush:
      return PushPredicate(std::greater_equal(), a, b, state);
    case kKillEq:
      return Kill(std::equal_to(), a, b);
    case kKillGt:
      return Kill(std::greater(), a, b);
    case kKillGe:
      return Kill(std::greater_equal(), a, b);
    case kKillNe:
      return Kill(std::not_equal_to(), a, b);
    case kDst:
      // With d squared in a and 1 / d in b, this gives 1, d, d squared and 1 / d.
      return {1, Product(a[Y], b[Y]), a[Z], b[W]};
    case kMaxA:
      state.address = ToAddress(a[W], 0.5f);
      return Each(Max, a, b);
    default:
      return {};
  }
}

float ComputeScalar(AluScalarOpcode opcode, float a, float b, AluState& state) {
  using enum AluScalarOpcode;
  const float previous = state.previous_scalar;
  switch (opcode) {
    case kAdds:
    case kAddsc0:
    case kAddsc1:
      return a + b;
    case kSubs:
    case kSubsc0:
    case kSubsc1:
      return a - b;
    case kMuls:
    case kMulsc0:
    case kMulsc1:
      return Product(a, b);
    case kAddsPrev:
      return a + previous;
    case kSubsPrev:
      return a - previous;
    case kMulsPrev:
      return Product(a, previous);
    case kMulsPrev2:
      // b is only tested, not multiplied. This lets a power of zero come out as zero: kLogc of 0
      // gives -kLargest, which passes through here whatever a is, and kExp makes 0 of it.
      if (previous == -kLargest || !std::isfinite(previous) || !std::isfinite(b) || b <= 0) {
        return -kLargest;
      }
      return Product(a, previous);
    case kMaxs:
      return Max(a, b);
    case kMins:
      return Min(a, b);
    case kSeqs:
    case kKillsEq:
      return a == 0;
    case kSgts:
    case kKillsGt:
      return a > 0;
    case kSges:
    case kKillsGe:
      return a >= 0;
    case kSnes:
    case kKillsNe:
      return a != 0;
    case kKillsOne:
      return a == 1;
    case kFrcs:
      return a - std::floor(a);
    case kTruncs:
      return std::trunc(a);
    case kFloors:
      return std::floor(a);
    case kExp:
      return std::exp2(a);
    case kLogc:
      return a == 0 ? -kLargest : std::log2(a);
    case kLog:
      return std::log2(a);
    case kRcpc:
      // The infinity has the sign of the zero it came from: -0 gives -kLargest here, -0 with
      // kRcpf, and stays minus infinity with kRcp.
      return ReplaceInfinity(1 / a, kLargest);
    case kRcpf:
      return ReplaceInfinity(1 / a, 0);
    case kRcp:
      return 1 / a;
    case kRsqc:
      return ReplaceInfinity(1 / std::sqrt(a), kLargest);
    case kRsqf:
      return ReplaceInfinity(1 / std::sqrt(a), 0);
    case kRsq:
      return 1 / std::sqrt(a);
    case kSqrt:
      return std::sqrt(a);
    case kSin:
      return std::sin(a);
    case kCos:
      return std::cos(a);
    case kMaxAs:
    case kMaxAsf:
      // 1.75 gives the address 2 with kMaxAs, and 1 with kMaxAsf.
      state.address = ToAddress(a, opcode == kMaxAs ? 0.5f : 0);
      return Max(a, b);
    case kSetpEq:
      return SetPredicate(a == 0, 1, state);
    case kSetpNe:
      return SetPredicate(a != 0, 1, state);
    case kSetpGt:
      return SetPredicate(a > 0, 1, state);
    case kSetpGe:
      return SetPredicate(a >= 0, 1, state);
    case kSetpInv:
      // Serves an else branch: 1 turns into 0 and passes, 0 turns into 1, and a higher count
      // stays, since a condition further out has failed.
      return SetPredicate(a == 1, a == 0 ? 1 : a, state);
    case kSetpPop:
      return SetPredicate(a - 1 <= 0, a - 1, state);
    case kSetpClr:
      // kLargest is so big that the 1 which kSetpPop subtracts is lost in rounding, and the
      // predicate stays false.
      return SetPredicate(false, kLargest, state);
    case kSetpRstr:
      return SetPredicate(a == 0, a, state);
    default:
      // An unlisted opcode hands on the last result, so storing it as the previous one changes
      // nothing.
      return previous;
  }
}

}  // namespace zub::graphics
