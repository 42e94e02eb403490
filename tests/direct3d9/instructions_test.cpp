// Every instruction of shader model 3, in each stage that has it, against values worked out here.
#include <cfloat>
#include <cmath>

#include "direct3d9_test.h"
#include "platform/shader_tokens.h"

namespace {

using platform::tokens::Stages;

// c0 to c5; c6 and on are 0.
constexpr Vector a{1.5f, -2.25f, 0.5f, 4}, b{0.25f, 3, 0.5f, -2}, c{-1, 0, 2, 0.75f},
    d{2, 1, -3, 0.5f}, e{0.5f, 0.8f, 7, 3}, f{-0.5f, 0.25f, 6, 1};
// Entry i is the contents of register ci. The constructor below uploads the array, and the matrix
// cases take their rows from it: c1 is kConstants[1].
constexpr Vector kConstants[] = {a, b, c, d, e, f};

// Comparisons come out as 1 or 0 through the conversion, just as slt and sge deliver them.
Vector Each(auto function) {
  return {float(function(0)), float(function(1)), float(function(2)), float(function(3))};
}
// The expression names the component i. The lambda captures nothing, so only constants and
// functions of this namespace can be used in it.
#define EACH(expression) Each([](int i) { return expression; })
Vector All(float value) { return {value, value, value, value}; }

float Dot(const Vector& u, const Vector& v, int count) {
  float sum = 0;
  for (int i = 0; i < count; ++i) sum += u[i] * v[i];
  return sum;
}

// The text doubles as the trace that names a failing case. A case without stages runs in both.
struct Case {
  std::string text;  // leaves its result in r0, which begins as 0; ';' ends a line
  Vector expected;
  Stages stages = Stages::kBoth;
};

constexpr Stages kVertex = Stages::kVertex;
constexpr Stages kPixel = Stages::kPixel;

// An operand without a swizzle gives its w where a scalar is wanted, so `rcp r0, c0` is 1 / 4.
// rsq, log and pow take the absolute value: for c0.y, -2.25, the root is that of 2.25. nrm divides
// all four components by the length of the first three. In lit, a negative x (c5) clears y and z,
// and a negative y (c0) clears z; c4 gives 0.8 cubed for z.
const std::vector<Case> kArithmetic = {
    {"nop; mov r0, c0", a},
    {"abs r0, c0", EACH(std::abs(a[i]))},
    {"add r0, c0, c1", EACH(a[i] + b[i])},
    {"sub r0, c0, c1", EACH(a[i] - b[i])},
    {"mul r0, c0, c1", EACH(a[i] * b[i])},
    {"mad r0, c0, c1, c2", EACH(a[i] * b[i] + c[i])},
    {"lrp r0, c0, c1, c2", EACH(a[i] * b[i] + (1 - a[i]) * c[i])},
    {"min r0, c0, c1", EACH(std::min(a[i], b[i]))},
    {"max r0, c0, c1", EACH(std::max(a[i], b[i]))},
    {"frc r0, c0", EACH(a[i] - std::floor(a[i]))},
    {"slt r0, c0, c1", EACH(a[i] < b[i])},
    {"sge r0, c0, c1", EACH(a[i] >= b[i])},
    {"cmp r0, c2, c0, c1", EACH(c[i] >= 0 ? a[i] : b[i]), kPixel},
    {"sgn r0, c2, r1, r2", {-1, 0, 1, 1}, kVertex},
    {"rcp r0, c0.y", All(1 / a[1])},
    {"rcp r0, c0", All(1 / a[3])},
    {"rsq r0, c0.y", All(1 / std::sqrt(-a[1]))},
    {"exp r0, c0.y", All(std::exp2(a[1]))},
    {"expp r0, c0.x", All(std::exp2(a[0])), kVertex},
    {"log r0, c0.y", All(std::log2(-a[1]))},
    {"logp r0, c0.x", All(std::log2(a[0])), kVertex},
    {"pow r0, c0.y, c1.y", All(std::pow(-a[1], b[1]))},
    {"sincos r0.xy, c0.y", {std::cos(a[1]), std::sin(a[1]), 0, 0}},
    {"dp2add r0, c0, c1, c2.z", All(Dot(a, b, 2) + c[2]), kPixel},
    {"dp3 r0, c0, c1", All(Dot(a, b, 3))},
    {"dp4 r0, c0, c1", All(Dot(a, b, 4))},
    {"nrm r0, c0", EACH(a[i] / std::sqrt(Dot(a, a, 3)))},
    {"crs r0.xyz, c0, c1",
     {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0], 0}},
    {"m3x2 r0.xy, c0, c1", {Dot(a, b, 3), Dot(a, c, 3), 0, 0}},
    {"m3x3 r0.xyz, c0, c1", {Dot(a, b, 3), Dot(a, c, 3), Dot(a, d, 3), 0}},
    {"m3x4 r0, c0, c1", EACH(Dot(a, kConstants[1 + i], 3))},
    {"m4x3 r0.xyz, c0, c1", {Dot(a, b, 4), Dot(a, c, 4), Dot(a, d, 4), 0}},
    {"m4x4 r0, c0, c1", EACH(Dot(a, kConstants[1 + i], 4))},
    {"dst r0, c0, c1", {1, a[1] * b[1], a[2], b[3]}, kVertex},
    {"lit r0, c4", {1, e[0], std::pow(e[1], e[3]), 1}, kVertex},
    {"lit r0, c0", {1, a[0], 0, 1}, kVertex},
    {"lit r0, c5", {1, 0, 0, 1}, kVertex},
    // The vertices' value is (3 x, 5 y, x + y, 1) at the pixel (x, y).
    {"dcl_texcoord v0; dsx r0, v0", {3, 0, 1, 0}, kPixel},
    {"dcl_texcoord v0; dsy r0, v0", {0, 5, 1, 0}, kPixel},
};

// Of 0: finite, so that a product with 0 is 0.
const std::vector<Case> kLimits = {
    {"rcp r0.x, c6.x; rsq r0.y, c6.x; log r0.z, c6.x", {FLT_MAX, FLT_MAX, -FLT_MAX, 0}, kPixel},
    {"rcp r1.x, c6.x; rsq r1.y, c6.x; log r1.z, c6.x; mul r0, r1, c7", All(0)},
    {"nrm r0, c6", All(0)},
    {"pow r0.x, c6.x, c6.x; pow r0.y, c6.x, c1.y", {1, 0, 0, 0}},
};

const std::vector<Case> kOperands = {
    {"mov r0, c0.wzyx", {a[3], a[2], a[1], a[0]}},
    {"mov r0, c0.yz", {a[1], a[2], a[2], a[2]}},
    {"mov r0, c1; mov r0.yw, c0", {b[0], a[1], b[2], a[3]}},
    {"mov r0, c0; mov r0, r0.yzwx", {a[1], a[2], a[3], a[0]}},
    {"add r0, -c0, c1_abs", EACH(std::abs(b[i]) - a[i])},
    {"mov_pp r0, -c0_abs", EACH(-std::abs(a[i]))},
    {"mov_sat r0, c0", {1, 0, 0.5f, 1}},
    {"def c1, 9, 8, 7, 6; add r0, c1, c0", EACH(9 - i + a[i])},
    {"mova a0, c0; mov r0, c1[a0.w]", f, kVertex},
    {"mova a0, c0; mov r0, c5[a0.y]", d, kVertex},
    {"mova a0.x, c2.w; mov r0, c0[a0.x]", b, kVertex},
    {"mova a0.x, c3.y; m3x2 r0.xy, c0, c1[a0.x]", {Dot(a, c, 3), Dot(a, d, 3), 0, 0}, kVertex},
    {"def c2, 9, 8, 7, 6; mova a0.x, c3.x; mov r0, c0[a0.x]", {9, 8, 7, 6}, kVertex},
    {"mova a0, c3; add r0, c1[a0.z], c255[a0.x]", All(0), kVertex},
    {"setp_gt p0, c0, c1; (p0) mov r0, c4", EACH(a[i] > b[i] ? e[i] : 0)},
    {"setp_ge p0, c0, c1; (p0) mov r0, c4", EACH(a[i] >= b[i] ? e[i] : 0)},
    {"setp_eq p0, c0, c1; (p0) mov r0, c4", EACH(a[i] == b[i] ? e[i] : 0)},
    {"setp_ne p0, c0, c1; (p0) mov r0, c4", EACH(a[i] != b[i] ? e[i] : 0)},
    {"setp_lt p0, c0, c1; (p0) mov r0, c4", EACH(a[i] < b[i] ? e[i] : 0)},
    {"setp_le p0, c0, c1; (!p0) mov r0, c4", EACH(a[i] > b[i] ? e[i] : 0)},
    {"setp_gt p0.x, c0, c1; (p0.x) mov r0.yz, c4; (p0.w) mov r0.w, c4", {0, e[1], e[2], 0}},
};

// Booleans and integers without a definition are false and 0, so `rep i1` alone does nothing. An i
// register holds count, start and step: 3, 4, -2 makes c1[aL] read c5, c3 and c1. A break leaves
// only the innermost loop. With c0.x = 1.5, `break_gt r0.x, c0.w` stops after 4.5, the third sum.
// The colour that no vertex shader writes reads as (0, 0, 0, 1), which gives the w of 2.
const std::vector<Case> kFlow = {
    {"defb b3, true; if b3; mov r0, c0; else; mov r0, c1; endif", a},
    {"if b3; mov r0, c0; else; mov r0, c1; endif", b},
    {"if !b3; mov r0, c0; endif", a},
    {"if_lt c0.y, c1.y; if_eq c0.z, c1.x; mov r0, c0; else; mov r0, c1; endif; endif", b},
    {"setp_lt p0, c0, c1; if p0.y; mov r0, c0; endif; if p0.x; mov r0, c1; endif", a},
    {"defi i1, 3, 0, 0, 0; rep i1; add r0, r0, c0; endrep", EACH(3 * a[i])},
    {"rep i1; add r0, r0, c0; endrep", All(0)},
    {"defi i0, 3, 4, -2, 0; loop aL, i0; add r0, r0, c1[aL]; endloop", EACH(f[i] + d[i] + b[i]),
     kVertex},
    // The inner loop gives the counter back, and `rep` leaves it alone.
    {"defi i0, 2, 0, 1, 0; defi i1, 1, 5, 1, 0; loop aL, i0; loop aL, i1; add r0, r0, c0[aL];"
     "endloop; rep i1; add r0, r0, c0[aL]; endrep; endloop",
     EACH(2 * f[i] + a[i] + b[i]), kVertex},
    {"dcl_color v0; dcl_texcoord v1; defi i0, 2, 0, 1, 0; loop aL, i0; add r0, r0, v0[aL]; endloop",
     {0, 0, 0, 2},
     kPixel},
    {"defi i0, 9, 0, 1, 0; rep i0; add r0, r0, c0; break; add r0, r0, c1; endrep", a},
    {"defi i0, 9, 0, 1, 0; loop aL, i0; add r0, r0, c0; break_gt r0.x, c0.w; endloop",
     EACH(3 * a[i])},
    {"defi i0, 2, 0, 0, 0; rep i0; rep i0; add r0, r0, c0; setp_gt p0, r0, c6; breakp p0.x;"
     "endrep; endrep",
     EACH(2 * a[i])},
    {"call l7; call l2; ret; label l7; add r0, r0, c0; call l2; ret; label l2; add r0, r0, c1; ret",
     EACH(a[i] + 2 * b[i])},
    {"defb b0, true; setp_lt p0, c0, c1; callnz l0, b0; callnz l0, !b0; callnz l0, p0.y;"
     "callnz l0, p0.x; ret; label l0; add r0, r0, c0; ret",
     EACH(2 * a[i])},
    {"defi i0, 2, 1, 1, 0; loop aL, i0; call l0; endloop; ret; label l0; add r0, r0, c0[aL]; ret",
     EACH(b[i] + c[i]), kVertex},
};

// Sampler 0 has 4 by 4 texels of (x / 3, y / 3, 0, 1), then a level of (0, 0, 1/3, 1), then one of
// (0, 0, 2/3, 1). c8 is the place of the texel (1, 2), with w = 2.
constexpr Vector kPlace{0.375f, 0.625f, 0, 2};
constexpr float kThird = 1 / 3.0f;
// 0.375 and 0.625 are the middle of texel (1, 2) out of 4. Dividing by w = 2 leads to (0.1875,
// 0.3125), texel (0, 1). texldl takes w as the level. A gradient of 0.5 is 2 texels per pixel,
// hence level 1. texkill drops the pixel if a tested component is negative: c0 has only its y
// below 0, so a mask or predicate that leaves y out saves it. A dropped pixel keeps the cleared 0.
const std::vector<Case> kLookups = {
    {"dcl_2d s0; texld r0, c8, s0", {kThird, 2 * kThird, 0, 1}, kPixel},
    {"dcl_2d s0; texld r0, c8, s0.wzyx", {1, 0, 2 * kThird, kThird}, kPixel},
    {"dcl_2d s0; texldp r0, c8, s0", {0, kThird, 0, 1}, kPixel},
    {"dcl_2d s0; texldl r0, c8, s0", {0, 0, 2 * kThird, 1}},
    {"dcl_2d s0; texldl r0, c8.xyzz, s0", {kThird, 2 * kThird, 0, 1}},
    {"dcl_2d s0; def c9, 0.5, 0, 0, 0; texldd r0, c8, s0, c9.xy, c9.yx", {0, 0, kThird, 1}, kPixel},
    // A texel for each pixel, and a bias of 1.
    {"dcl_2d s0; dcl vPos.xy; def c9, 0.25, 1, 0, 0; mul r1.xy, vPos, c9.x; mov r1.w, c9.y;"
     "texldb r0, r1, s0",
     {0, 0, kThird, 1},
     kPixel},
    {"mov r0, c0; texkill r0.xzw", a, kPixel},
    {"mov r0, c0; texkill r0", All(0), kPixel},
    {"mov r0, c1; texkill r0", All(0), kPixel},
    {"mov r0, c0; setp_gt p0, r0, c6; (p0) texkill r0", a, kPixel},
};

class Instructions : public Direct3D9Test {
 protected:
  Instructions() {
    // The two setters have the same signature, so one loop fills both stages, which have separate
    // constants. c6 and c7 are left out, as the cases count on them being 0.
    for (const auto set : {&IDirect3DDevice9Ex::SetVertexShaderConstantF,
                           &IDirect3DDevice9Ex::SetPixelShaderConstantF}) {
      EXPECT_OK((*device.*set)(0, kConstants[0].data(), std::size(kConstants)));
      EXPECT_OK((*device.*set)(8, kPlace.data(), 1));
    }
  }

  // Tests must have bound their textures before this call. A case for both stages runs twice, and
  // the trace shows its text as it stands in the table.
  void Check(const std::vector<Case>& cases) {
    for (const Case& each : cases) {
      SCOPED_TRACE(each.text);
      std::string text = each.text + "\n";
      std::ranges::replace(text, ';', '\n');
      if (each.stages != kVertex) {
        EXPECT_THAT(InPixelShader(text), IsNear(each.expected));
      }
      if (each.stages != kPixel) {
        EXPECT_THAT(InVertexShader(text), IsNear(each.expected));
      }
    }
  }

 private:
  // The vertex shader only hands the value through, so the text under test works on the
  // interpolated one.
  Vector InPixelShader(const std::string& text) {
    SetVertexShader("dcl_texcoord v1 \n dcl_texcoord o1 \n mov o1, v1");
    // The values are linear in the position, so interpolation gives exactly (3 x, 5 y, x + y, 1)
    // at a pixel, also with corners outside the target. dsx and dsy then see constant slopes.
    const auto corner = [](float x, float y) { return At(x, y, {3 * x, 5 * y, x + y, 1}); };
    return Evaluate(text, [&] {
      Draw(D3DPT_TRIANGLELIST, 1, std::array{corner(-2, -2), corner(14, -2), corner(-2, 14)});
    });
  }

  // The result leaves through o1 and a pixel shader that copies it. With subroutines, the move has
  // to come before the main program's `ret`, the first in the text; behind it, it would belong to
  // a label or never run. Without a `ret`, find returns npos and min turns that into the end of
  // the text.
  Vector InVertexShader(std::string text) {
    text.insert(std::min(text.find("ret"), text.size()), "mov o1, r0 \n");
    SetVertexShader("dcl_texcoord o1 \n" + text);
    return Evaluate("dcl_texcoord v0 \n mov r0, v0");
  }
};

TEST_F(Instructions, Arithmetic) { Check(kArithmetic); }
TEST_F(Instructions, LimitsAreFinite) { Check(kLimits); }
TEST_F(Instructions, OperandsAndPredicates) { Check(kOperands); }
TEST_F(Instructions, Flow) { Check(kFlow); }

TEST_F(Instructions, LookupsAndKills) {
  std::vector<D3DCOLOR> texels;
  // 85 is a third of 255, so red is x / 3 and green y / 3. The smaller levels differ in blue
  // alone, 85 and then 170, which tells which level a lookup has used.
  for (DWORD i = 0; i < 16; ++i) texels.push_back(D3DCOLOR_ARGB(255, i % 4 * 85, i / 4 * 85, 0));
  const auto texture = Upload<D3DCOLOR>(
      4, 4, D3DFMT_A8R8G8B8, {texels, std::vector<D3DCOLOR>(4, kBlack | 85), {kBlack | 170}});
  // The vertex stage has samplers of its own, and the texldl cases run in both stages.
  for (const DWORD sampler : {DWORD{0}, D3DVERTEXTEXTURESAMPLER0}) {
    EXPECT_OK(device->SetTexture(sampler, texture.Get()));
    // The initial mip filter is NONE, which would confine every lookup to the first level.
    EXPECT_OK(device->SetSamplerState(sampler, D3DSAMP_MIPFILTER, D3DTEXF_POINT));
  }
  Check(kLookups);
}

// This needs no device: it only searches the tables, so that an instruction added to the list of
// forms fails here until it has a case.
TEST(InstructionTables, HaveEveryInstruction) {
  std::string all;
  for (const auto* cases : {&kArithmetic, &kOperands, &kFlow, &kLookups}) {
    // Semicolons around each text let the pattern match a case's first and last instruction like
    // those in between.
    for (const Case& each : *cases) all += ";" + each.text + ";";
  }
  for (const platform::tokens::InstructionForm& form : platform::tokens::kInstructionForms) {
    // What may stand before and after the name keeps `add` from being found in `dp2add` and `exp`
    // in `expp`; the bracket allows for a predicate in front. Forms that compare must be followed
    // by an underscore, so `if b3` does not count for `if_lt`.
    const std::string name(form.name);
    EXPECT_THAT(all, testing::ContainsRegex("[;)] ?" + name + (form.compares ? "_" : "[ ;]")));
  }
}

}  // namespace
