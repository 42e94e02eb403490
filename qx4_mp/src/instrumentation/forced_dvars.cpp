#include "instrumentation/forced_dvars.h"

#include <string_view>

#include "game_layout.h"
#include "instrumentation/workaround_flags.h"

namespace qx4 {
namespace {

// What shows the debug displays, besides the developer's variables, which are 1.
constexpr struct {
  std::string_view name;
  uint32_t value;
} kDebugHudDvars[] = {{"cg_drawFPS", 3}, {"cg_drawFPSLabels", 1}, {"cg_drawViewpos", 1}};

constexpr struct {
  std::string_view name;
  bool& (*flag)();
} kForcedOffDvars[] = {
    {"gp_rdvar_camo_enabled", FLAGS_qx4_force_gp_rdvar_camo_off_storage_},
    {"r_screenFilterQuads", FLAGS_qx4_force_screen_filter_quads_off_storage_},
    {"r_resampleScene", FLAGS_qx4_force_resample_scene_off_storage_},
    {"r_glow", FLAGS_qx4_force_glow_off_storage_},
    {"r_glow_allowed", FLAGS_qx4_force_glow_off_storage_},
    {"r_glow_allowed_script_forced", FLAGS_qx4_force_glow_off_storage_},
    {"r_glowUseTweaks", FLAGS_qx4_force_glow_off_storage_},
    {"r_glowTweakEnable", FLAGS_qx4_force_glow_off_storage_},
    {"r_filmEnable", FLAGS_qx4_force_film_off_storage_},
    {"r_filmUseTweaks", FLAGS_qx4_force_film_off_storage_},
    {"r_filmTweakEnable", FLAGS_qx4_force_film_off_storage_},
    {"r_filmAltShader", FLAGS_qx4_force_film_off_storage_},
    {"r_colorCurveEnable", FLAGS_qx4_force_color_curve_off_storage_},
    {"r_colorCurveUseTweaks", FLAGS_qx4_force_color_curve_off_storage_},
    {"r_colorCurveTweakEnable", FLAGS_qx4_force_color_curve_off_storage_},
    {"r_colorLutEnable", FLAGS_qx4_force_color_lut_off_storage_},
    {"r_colorLutNearest", FLAGS_qx4_force_color_lut_off_storage_},
    {"r_dof_enable", FLAGS_qx4_force_dof_off_storage_},
    {"r_dof_tweak", FLAGS_qx4_force_dof_off_storage_},
    {"r_distortion", FLAGS_qx4_force_distortion_off_storage_},
    {"r_hit_distortion_params", FLAGS_qx4_force_distortion_off_storage_},
    {"r_blur", FLAGS_qx4_force_blur_off_storage_},
};

// The start of a variable's name: one character more than the longest name above has.
class DvarName {
 public:
  // Copied byte by byte, since the host's addresses make a jump where the guest's reach the last
  // view.
  DvarName(uint8_t* base, uint32_t address) {
    if (!address) return;
    size_t size = 0;
    while (size < sizeof(text_) && (text_[size] = *zub::HostAddress(base, address + size))) ++size;
    size_ = size;
  }

  operator std::string_view() const { return {text_, size_}; }

 private:
  char text_[29];
  size_t size_ = 0;
};

bool IsDeveloperName(std::string_view name) {
  return name == "developer" || name.starts_with("developer_");
}

// The value that shows a debug display. 0 for variables that are none of theirs.
uint32_t DebugHudValue(std::string_view name) {
  for (const auto& dvar : kDebugHudDvars) {
    if (name == dvar.name) return dvar.value;
  }
  return IsDeveloperName(name);
}

// The loop is unrolled because every read of a variable comes here twice: that makes the names
// constants to the compiler.
bool IsEffectForcedOff(std::string_view name) {
#pragma GCC unroll 32
  for (const auto& dvar : kForcedOffDvars) {
    if (name == dvar.name) return dvar.flag();
  }
  return false;
}

}  // namespace

std::optional<uint32_t> FilterQx4Dvar(uint8_t* base, uint32_t name, DvarFilter filter) {
  const DvarName text(base, name);
  if (const uint32_t value = DebugHudValue(text)) {
    if (FLAGS(qx4_debug_hud)) return value;
    const bool can_be_off = filter == DvarFilter::kOverride || IsDeveloperName(text);
    if (can_be_off && Qx4ForceDeveloperDvarOffActive()) return 0;
  }
  if (IsEffectForcedOff(text)) return 0;
  return std::nullopt;
}

bool Qx4ForceDeveloperDvarOffActive() {
  return FLAGS(qx4_force_developer_dvar_off) && !FLAGS(qx4_debug_hud);
}

void ForceIntAndWidenRange(PPCContext& ctx, int32_t value) {
  ctx.r4.s64 = value;
  if (ctx.r5.s32 > value) ctx.r5.s64 = value;
  if (ctx.r6.s32 < value) ctx.r6.s64 = value;
}

uint32_t NameOfDvar(uint8_t* base, uint32_t record) {
  return record ? game::At<game::Dvar>(base, record)->name.value() : 0;
}

bool IsStringDvar(uint8_t* base, uint32_t record) {
  return record && game::At<game::Dvar>(base, record)->type == game::Dvar::kString;
}

void StoreDvarValue(uint8_t* base, uint32_t record, uint32_t value) {
  game::Dvar& dvar = *game::At<game::Dvar>(base, record);
  if (dvar.type == game::Dvar::kBool) {
    dvar.enabled = value != 0;
  } else if (dvar.type == game::Dvar::kFloat) {
    dvar.number = static_cast<float>(value);
  } else if (dvar.type != game::Dvar::kString) {
    dvar.integer = value;
  }
}

}  // namespace qx4
