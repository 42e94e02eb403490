/*
 * Checks and stores the render and sampler states of a Direct3D 9 device. Tables pair each state
 * with a member and the range of values it may take, so Set and Get are one lookup and one access
 * through a member pointer. Texture units also drop their sampler when a state that describes it
 * changes, and Reach works out where draws can land.
 */
#include "d3d9/state.h"

#include <fmt/format.h>

#include <algorithm>
#include <cfloat>

#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

constexpr DWORD kAny = MAXDWORD;

struct RenderStateRule {
  D3DRENDERSTATETYPE state;
  DWORD RenderStates::*member;
  DWORD lowest;
  DWORD highest;
};

// States that are not offered can still be set to what leaves them off: the alpha and stencil
// tests accept only FALSE. Ranges also exclude neighbouring values, such as D3DFILL_POINT, which
// is 1 while wireframe is 2. Switches take any number, as callers may pass something other than 1
// for true.
constexpr RenderStateRule kRenderStates[] = {
    {D3DRS_ZENABLE, &RenderStates::depth_test, D3DZB_FALSE, D3DZB_TRUE},
    {D3DRS_ZWRITEENABLE, &RenderStates::depth_write, FALSE, kAny},
    {D3DRS_ZFUNC, &RenderStates::depth_function, D3DCMP_NEVER, D3DCMP_ALWAYS},
    {D3DRS_FILLMODE, &RenderStates::fill_mode, D3DFILL_WIREFRAME, D3DFILL_SOLID},
    {D3DRS_CULLMODE, &RenderStates::cull_mode, D3DCULL_NONE, D3DCULL_CCW},
    {D3DRS_SCISSORTESTENABLE, &RenderStates::scissor_test, FALSE, kAny},
    {D3DRS_ALPHATESTENABLE, &RenderStates::alpha_test, FALSE, FALSE},
    {D3DRS_STENCILENABLE, &RenderStates::stencil_test, FALSE, FALSE},
    {D3DRS_COLORWRITEENABLE, &RenderStates::color_mask, 0, kAny},
    {D3DRS_SRGBWRITEENABLE, &RenderStates::srgb_write, FALSE, kAny},
    {D3DRS_ALPHABLENDENABLE, &RenderStates::blends, FALSE, kAny},
    {D3DRS_SRCBLEND, &RenderStates::source_factor, D3DBLEND_ZERO, D3DBLEND_INVBLENDFACTOR},
    {D3DRS_DESTBLEND, &RenderStates::target_factor, D3DBLEND_ZERO, D3DBLEND_INVBLENDFACTOR},
    {D3DRS_BLENDOP, &RenderStates::operation, D3DBLENDOP_ADD, D3DBLENDOP_MAX},
    {D3DRS_SEPARATEALPHABLENDENABLE, &RenderStates::blends_alpha_apart, FALSE, kAny},
    {D3DRS_SRCBLENDALPHA, &RenderStates::alpha_source_factor, D3DBLEND_ZERO,
     D3DBLEND_INVBLENDFACTOR},
    {D3DRS_DESTBLENDALPHA, &RenderStates::alpha_target_factor, D3DBLEND_ZERO,
     D3DBLEND_INVBLENDFACTOR},
    {D3DRS_BLENDOPALPHA, &RenderStates::alpha_operation, D3DBLENDOP_ADD, D3DBLENDOP_MAX},
};

// The members are bytes, so TextureUnit::Set limits a value before it is stored.
struct SamplerStateRule {
  D3DSAMPLERSTATETYPE state;
  uint8_t SamplerStates::*member;
  DWORD lowest;
  DWORD highest;
};

constexpr SamplerStateRule kSamplerStates[] = {
    {D3DSAMP_ADDRESSU, &SamplerStates::address_u, D3DTADDRESS_WRAP, D3DTADDRESS_MIRRORONCE},
    {D3DSAMP_ADDRESSV, &SamplerStates::address_v, D3DTADDRESS_WRAP, D3DTADDRESS_MIRRORONCE},
    {D3DSAMP_ADDRESSW, &SamplerStates::address_w, D3DTADDRESS_WRAP, D3DTADDRESS_MIRRORONCE},
    {D3DSAMP_MAGFILTER, &SamplerStates::magnification, D3DTEXF_POINT, D3DTEXF_ANISOTROPIC},
    {D3DSAMP_MINFILTER, &SamplerStates::minification, D3DTEXF_POINT, D3DTEXF_ANISOTROPIC},
    {D3DSAMP_MIPFILTER, &SamplerStates::mip_filter, D3DTEXF_NONE, D3DTEXF_LINEAR},
    {D3DSAMP_MAXMIPLEVEL, &SamplerStates::largest_level, 0, kAny},
    {D3DSAMP_MAXANISOTROPY, &SamplerStates::anisotropy, 0, kAny},
};

// Null when the state is not offered.
template <class Rule, size_t kCount>
const Rule* FindRule(const Rule (&rules)[kCount], decltype(Rule::state) state) {
  const Rule* rule = std::ranges::find(rules, state, &Rule::state);
  return rule == std::end(rules) ? nullptr : rule;
}

// False for a null rule, so callers can pass on what FindRule gives and use the rule after a
// success.
bool Allows(const auto* rule, DWORD value) {
  return rule && value >= rule->lowest && value <= rule->highest;
}

// Whether the value is one of the two factors that set source and target at once.
bool IsMissingFactor(const RenderStateRule& rule, DWORD value) {
  // The factors are 12 and 13, a gap within the range from 1 to 15. Blend factors are recognised
  // by their highest value, so another kind of state with a highest value of 15 would lose 12 and
  // 13 as well.
  return rule.highest == D3DBLEND_INVBLENDFACTOR && value > D3DBLEND_SRCALPHASAT &&
         value < D3DBLEND_BLENDFACTOR;
}

}  // namespace

HRESULT RenderStates::Set(D3DRENDERSTATETYPE state, DWORD value) {
  const RenderStateRule* rule = FindRule(kRenderStates, state);
  // The order matters: the rule is dereferenced only once Allows has shown that there is one.
  if (!Allows(rule, value) || IsMissingFactor(*rule, value)) {
    return Refuse(fmt::format("render state {} cannot be {}", DWORD{state}, value));
  }
  this->*rule->member = value;
  return D3D_OK;
}

HRESULT RenderStates::Get(D3DRENDERSTATETYPE state, DWORD& value) const {
  const RenderStateRule* rule = FindRule(kRenderStates, state);
  if (!rule) return Refuse(fmt::format("there is no render state {}", DWORD{state}));
  value = this->*rule->member;
  return D3D_OK;
}

// The address modes have the same numbers in both versions.
D3D12_SAMPLER_DESC SamplerStates::Describe() const {
  // How far samplers without mips may go beyond their level: enough to tell minified from
  // magnified, and too little to reach the next level.
  constexpr float kWithinLevel = 0.25f;
  // An anisotropy of 0 or 1 amounts to plain linear filtering.
  const bool is_anisotropic = minification == D3DTEXF_ANISOTROPIC && anisotropy > 1;
  const auto level = static_cast<float>(largest_level);
  // Without mips, a largest_level of 2 gives the range 2 to 2.25, so only level 2 is sampled. With
  // mips the range starts at 2 and has no practical end. Anisotropic magnification counts as
  // linear.
  return {
      .Filter = (mip_filter == D3DTEXF_LINEAR ? graphics::kLinearMips : 0) |
                (magnification != D3DTEXF_POINT ? graphics::kLinearMagnified : 0) |
                (minification != D3DTEXF_POINT ? graphics::kLinearMinified : 0) |
                (is_anisotropic ? graphics::kAnisotropic : 0),
      .AddressU = static_cast<D3D12_TEXTURE_ADDRESS_MODE>(address_u),
      .AddressV = static_cast<D3D12_TEXTURE_ADDRESS_MODE>(address_v),
      .AddressW = static_cast<D3D12_TEXTURE_ADDRESS_MODE>(address_w),
      .MaxAnisotropy = is_anisotropic ? anisotropy : 1u,
      .ComparisonFunc = D3D12_COMPARISON_FUNC_NEVER,
      .MinLOD = level,
      .MaxLOD = mip_filter == D3DTEXF_NONE ? level + kWithinLevel : FLT_MAX,
  };
}

void TextureUnit::SetTexture(IDirect3DBaseTexture9* new_object) {
  if (object.Get() == new_object) return;
  object = new_object;
  texture = new_object ? &TextureOf(*new_object) : nullptr;
  // A texture in memory stays in object but leaves texture null, the same as when nothing is set.
  if (texture && texture->is_in_memory()) texture = nullptr;
}

HRESULT TextureUnit::Set(D3DSAMPLERSTATETYPE state, DWORD value) {
  constexpr DWORD kLargestOfUse = 16;  // as a level and as an anisotropy
  // Kept apart from the sampler's states, so changing it leaves the sampler valid.
  if (state == D3DSAMP_SRGBTEXTURE) {
    is_srgb = value;
    return D3D_OK;
  }
  const SamplerStateRule* rule = FindRule(kSamplerStates, state);
  if (!Allows(rule, value)) {
    return Refuse(fmt::format("sampler state {} cannot be {}", DWORD{state}, value));
  }
  // Modes and filters are at most 5 and pass unchanged. A level of 300 becomes 16, where a plain
  // cast to a byte would make it 44.
  const auto kept = static_cast<uint8_t>(std::min(value, kLargestOfUse));
  // Setting the same value again keeps the sampler, which saves looking it up anew. After a real
  // change null marks it as out of date.
  if (std::exchange(states.*rule->member, kept) != kept) sampler = VK_NULL_HANDLE;
  return D3D_OK;
}

// A viewport at X 10 that is 100 wide covers 10 to 110; a scissor from 50 to 200 cuts that to 50
// to 110.
RECT State::Reach() const {
  const RECT viewed{static_cast<LONG>(viewport.X), static_cast<LONG>(viewport.Y),
                    static_cast<LONG>(viewport.X + viewport.Width),
                    static_cast<LONG>(viewport.Y + viewport.Height)};
  return render.scissor_test ? Intersect(viewed, scissor) : viewed;
}

// Rectangles that do not meet give an inverted one: 0 to 10 and 20 to 30 result in left 20 and
// right 10. Callers must take that as empty before they compute a width or height.
RECT Intersect(const RECT& a, const RECT& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
          std::min(a.bottom, b.bottom)};
}

}  // namespace platform::d3d9
