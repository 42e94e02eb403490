// What happens to the scene on its way to the display. The title can switch off each effect, by its
// variable or by skipping its functions.

#include <utility>

#include "engine/common.h"
#include "engine/drawing.h"
#include "engine/dvars.h"
#include "engine/renderer.h"
#include "engine/zones.h"
#include "instrumentation/instrumentation.h"

namespace sample {

// A texture, drawn over the whole target through a pixel shader.
struct Filter {
  Ptr<const PixelShader> shader;
  Ptr<const Texture> texture;
  // Loaded as the pixel shader's first two constants; their meaning depends on the shader.
  Vec4 constants[2];
  endian_store<Blending> blending = Blending::kNone;
  endian_store<Filtering> filtering = Filtering::kLinear;
  // Above 1, a smaller part around the texture's centre fills the same area.
  be_f32 zoom = 1;
};

namespace {

// The size of the small images, which fit into the tiles before the scene's.
constexpr uint32_t kSmallWidth = 256;
constexpr uint32_t kSmallHeight = 152;

// The console's largest picture. Larger ones are the title's doing, and so is mending this.
constexpr PixelRect kGlowViewport = {0, 0, 1280, 720};
constexpr float kGlowThreshold = 0.74f;

struct State {
  // The blurring passes draw here, and the result is then copied into one of the textures below.
  Surface small;
  Texture glow;
  Texture soft;  // the scene, out of focus
  Texture scratch;
  Ptr<const PixelShader> flat_shader;
  Ptr<const PixelShader> average_shader;
  Ptr<const PixelShader> grade_shader;
  Ptr<Dvar> blur;
};
constexpr Global<State, Owner::kEffects> state;

const PixelRect* WholeTarget() {
  const Surface* const surface = R_Device()->color_surface;
  return Local(PixelRect{0, 0, surface->width(), surface->height()});
}

void DrawFilter(const Filter* filter, const PixelRect* viewport, uint32_t color) {
  // The viewport is in pixels of the bound target, so it is turned into fractions of that target's
  // size.
  const PixelRect* const whole = WholeTarget();
  const float left = static_cast<float>(viewport->left) / whole->right;
  const float top = static_cast<float>(viewport->top) / whole->bottom;
  // A viewport that reaches beyond the target is cut off at its edge: 1280 pixels on a target of
  // 256 give 5, which becomes 1.
  const float width = std::min(static_cast<float>(viewport->right) / whole->right, 1.0f) - left;
  const float height = std::min(static_cast<float>(viewport->bottom) / whole->bottom, 1.0f) - top;
  const float shrink = 1 / filter->zoom;

  R_SetFlatState(filter->shader, filter->texture, filter->blending);
  D3DDevice_SetFiltering(R_Device(), 0, filter->filtering);
  D3DDevice_SetConstants(R_Device(), Stage::kPixel, 0, filter->constants);
  // The texture coordinates are drawn towards the centre at 0.5. With a zoom of 1.05 over the
  // whole target they run from about 0.024 to 0.976 instead of from 0 to 1.
  R_DrawQuad(
      {left * kScreenWidth, top * kScreenHeight, width * kScreenWidth, height * kScreenHeight},
      {Mix(0.5f, left, shrink), Mix(0.5f, top, shrink), width * shrink, height * shrink}, color);
}

// A filter that averages four taps, at plus and minus two offsets in texels, and takes the
// threshold away.
const Filter* Average(const Texture* texture, Vec4 offsets, float threshold = 0) {
  // The offsets come in texels and the shader gets them as fractions of the texture, so the same
  // offsets suit any size of image.
  const float across = 1.0f / texture->width();
  const float down = 1.0f / texture->height();
  return Local(Filter{state->average_shader,
                      texture,
                      {{offsets.x * across, offsets.y * down, offsets.z * across, offsets.w * down},
                       {0.25f, -threshold, 0, 0}}});
}

const Filter* Shrunk(float threshold) {
  // The two offsets, each taken with both signs, are the four diagonal neighbours at one texel's
  // distance.
  return Average(R_SceneTexture(), {1, 1, 1, -1}, threshold);
}

Filter* Blended(const Texture* texture, Blending blending) {
  return Local(Filter{.shader = state->flat_shader, .texture = texture, .blending = blending});
}

// Copies the bound colour surface into the texture. A shader can't read the surface itself, so
// each pass that another one reads has to end with this.
void ResolveInto(const Texture* texture) {
  D3DDevice_ResolveColor(R_Device(), 0, nullptr, texture, nullptr);
}

// The constants of shaders/grade.ps.
Filter* Graded() {
  const float saturation = Dvar_GetBool("r_filmEnable") ? 1.12f : 1;
  // The three numbers made from the curve add up to 1: at 0.35 they are -0.7, 1.05 and 0.65.
  // Switched off, they are 0, 0 and 1.
  const float curve = Dvar_GetBool("r_colorCurveEnable") ? 0.35f : 0;
  const Vec4 tint = Dvar_GetBool("r_colorLutEnable") ? Vec4{1.03f, 1, 0.95f, 1} : Vec4{1, 1, 1, 1};
  return Local(Filter{state->grade_shader,
                      R_SceneTexture(),
                      {{saturation, -2 * curve, 3 * curve, 1 - curve}, tint}});
}

void FilterGlow(const Filter* filter, const PixelRect* viewport) {
  // The mark tells RB_Filter_body that the glow is being drawn. The previous value is put back
  // afterwards, so a call from inside another marked pass does not end that one's mark.
  const bool outer_mark = std::exchange(qx4::InQx4GlowFilterPass, true);
  RB_Filter(filter, viewport);
  qx4::InQx4GlowFilterPass = outer_mark;
}

void DarkenEdges() {
  constexpr float kWidth = 70;
  // Black with an alpha of 80 out of 255 at the screen's edge, falling to nothing 70 units further
  // in.
  constexpr uint32_t kShade = 0x50000000;
  R_DrawFade(R_WhiteTexture(), 0, 0, kWidth, kScreenHeight, kShade, 0);
  R_DrawFade(R_WhiteTexture(), kScreenWidth - kWidth, 0, kScreenWidth, kScreenHeight, 0, kShade);
}

}  // namespace

void R_InitEffects() {
  state->small = MakeSurface(kSmallWidth, kSmallHeight, 1, 0);
  // The textures have the surface's size, so that resolving it fills the whole image.
  for (Texture* const texture : {&state->glow, &state->soft, &state->scratch}) {
    *texture = R_MakeTexture({kSmallWidth, kSmallHeight, Format::k8888});
  }
  state->flat_shader = DB_Find<PixelShader>("flat");
  state->average_shader = DB_Find<PixelShader>("average");
  state->grade_shader = DB_Find<PixelShader>("grade");
  for (const char* const name : {"r_glow", "r_filmEnable", "r_colorCurveEnable", "r_colorLutEnable",
                                 "r_distortion", "r_screenFilterQuads", "r_resampleScene"}) {
    // Reading a name that is not registered gives false, so without this the effects would stay
    // off.
    Dvar_RegisterBool(name, true);
  }
  // The game sets these two while menus are open.
  Dvar_RegisterBool("r_dof_enable", false);
  // The range keeps the value fit to be used as an alpha.
  state->blur = Dvar_RegisterFloat("r_blur", 0, 0, 1);
}

bool R_UsingGlow_body(const View*) { return Dvar_GetBool("r_glow"); }
bool R_UsingDepthOfField_body(const View*) { return Dvar_GetBool("r_dof_enable"); }
bool R_UsingBlur_body(const View*) { return state->blur->number > 0; }
// The shock comes with the view and has no variable of its own, unlike the distortion below, which
// needs both.
bool R_UsingRadialBlur_body(const View* view) { return view->shock > 0; }

bool R_UsingDistortion_body(const View* view) {
  return view->shock > 0 && Dvar_GetBool("r_distortion");
}

void RB_FullScreenFilter_body(const Filter* filter, uint32_t color) {
  DrawFilter(filter, WholeTarget(), color);
}

void RB_FilterInViewport_body(const Filter* filter, const PixelRect* viewport, uint32_t color) {
  DrawFilter(filter, viewport, color);
}

void RB_ColoredFilter_body(const Filter* filter, uint32_t color, const PixelRect* viewport) {
  DrawFilter(filter, viewport, color);
}

void RB_Filter_body(const Filter* filter, const PixelRect* viewport) {
  // Within a marked glow pass the instrumentation decides whether the viewport is ignored and the
  // whole target covered.
  if (qx4::FiltersFullScreen(qx4::InQx4GlowFilterPass)) return RB_FullScreenFilter(filter, kWhite);
  RB_ColoredFilter(filter, kWhite, viewport);
}

// Blurs a small image in its place: across, then down.
void RB_FilterChain_body(const Texture* image, float radius) {
  // For a radius of 2.4 the taps lie at -2.4, -0.8, 0.8 and 2.4 texels, evenly spaced.
  const float near = radius / 3;
  const struct {
    const Filter* filter;
    const Texture* result;
  } passes[] = {{Average(image, {near, 0, radius, 0}), &state->scratch},
                {Average(&state->scratch, {0, near, 0, radius}), image}};
  // The first pass reads the image and leaves its result in the scratch texture; the second reads
  // that and overwrites the image. The small surface has to be bound, since both passes draw to
  // it.
  for (const auto& pass : passes) {
    if (qx4::FiltersFullScreen(qx4::InQx4GlowFilterLoop)) {
      RB_FullScreenFilter(pass.filter, kWhite);
    } else {
      RB_FilterInViewport(pass.filter, WholeTarget(), kWhite);
    }
    // Must come before the next turn, which reads this result.
    ResolveInto(pass.result);
  }
}

void RB_PrepareGlow_body() { RB_MakeGlowImage(); }

void RB_MakeGlowImage_body() {
  RB_ExtractGlow();
  RB_BlurGlow();
}

void RB_ExtractGlow_body() {
  // Taking the threshold away leaves only the bright parts of the scene, already shrunk to the
  // small surface.
  FilterGlow(Shrunk(kGlowThreshold), WholeTarget());
  ResolveInto(&state->glow);
}

void RB_BlurGlow_body() {
  // A mark of its own, apart from the one in FilterGlow, as RB_FilterChain also blurs the scene,
  // where it is not set.
  const bool outer_mark = std::exchange(qx4::InQx4GlowFilterLoop, true);
  RB_FilterChain(&state->glow, 2.4f);
  qx4::InQx4GlowFilterLoop = outer_mark;
}

void RB_ApplyGlow_body() {
  FilterGlow(Blended(&state->glow, Blending::kAdditive), Local(kGlowViewport));
}

void RB_DownsampleScene_body() {
  RB_Filter(Shrunk(0), WholeTarget());
  ResolveInto(&state->soft);
}

void RB_BlurScene_body() { RB_FilterChain(&state->soft, 1.5f); }

void RB_ResampleScene_body(const View* view) {
  Filter* const filter = Graded();
  if (!Dvar_GetBool("r_resampleScene")) filter->filtering = Filtering::kPoint;
  // A shock of 1 enlarges the scene by 1.5 percent around its centre.
  if (R_UsingDistortion(view)) filter->zoom = 1 + 0.015f * view->shock;
  RB_Filter(filter, WholeTarget());
}

void RB_ApplyEffects(const View* view) {
  // Each question is asked once, before any drawing, so that an image is prepared exactly when it
  // is used further down.
  const bool has_glow = R_UsingGlow(view);
  const bool has_depth_of_field = R_UsingDepthOfField(view);
  const bool has_blur = R_UsingBlur(view);
  const bool has_radial_blur = R_UsingRadialBlur(view);
  R_SetSurfaces(&state->small, nullptr);
  if (has_glow) RB_PrepareGlow();
  // One soft image serves all three effects, so it is made once if at least one of them is on.
  if (has_depth_of_field || has_blur || has_radial_blur) {
    RB_DownsampleScene();
    RB_BlurScene();
  }

  R_SetSurfaces(&R_DisplayTarget().surface, nullptr);
  // Covers the whole display target without blending, so it has to come before everything that is
  // laid over it.
  RB_ResampleScene(view);
  if (has_glow) RB_ApplyGlow();
  if (has_depth_of_field) {
    // The blur is strongest behind the menu, at the left.
    R_DrawFade(&state->soft, 0, 0, 0.45f * kScreenWidth, kScreenHeight, kWhite, kWhite);
    // The soft image is opaque up to x = 288 and fades out until x = 352.
    R_DrawFade(&state->soft, 0.45f * kScreenWidth, 0, 0.55f * kScreenWidth, kScreenHeight, kWhite,
               WithAlpha(kWhite, 0));
  }
  if (has_blur) {
    RB_FullScreenFilter(Blended(&state->soft, Blending::kAlpha),
                        WithAlpha(kWhite, state->blur->number));
  }
  if (has_radial_blur) {
    Filter* const filter = Blended(&state->soft, Blending::kAlpha);
    // The slightly enlarged soft image lies over the sharp one, so the smear grows from the centre
    // outwards. A shock of 1 gives it a quarter of the weight.
    filter->zoom = 1.05f;
    RB_FullScreenFilter(filter, WithAlpha(kWhite, 0.25f * view->shock));
  }
  // Comes last, so the glow and the soft images are darkened at the edges too.
  if (Dvar_GetBool("r_screenFilterQuads")) DarkenEdges();
}

}  // namespace sample
