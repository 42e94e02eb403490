/*
 * Runs a pick in steps that need this order: ArmIfRequested starts it before a frame's draws,
 * BeginQuery limits each draw to a small box and opens its occlusion query, and Collect reads the
 * pixel counts afterwards. Draws are noted in tested_, and those with pixels whose shader is not
 * ignored are copied to hits_. If there are hits, MarkMainTarget tells those on the main target
 * from other passes.
 */
#include "diagnostics/picker.h"

#include <algorithm>

#include "d3d9/renderer/flags.h"
#include "shaders/shader_record.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/core/threading.h"

namespace qx4::d3d9 {
namespace {

constexpr uint32_t kDefaultBoxSize = 8;
// 10,000 polls with 200 microseconds between them make a wait of about two seconds for one query
// before it is given up.
constexpr int kMaxPolls = 10'000;
constexpr int64_t kMicrosBetweenPolls = 200;

uint32_t BoxSize() {
  const uint32_t size = FLAGS(qx4_d3d9_dbg_pick_size);
  return size ? size : kDefaultBoxSize;
}

// How many pixels the query has counted. 0 also when the device does not answer.
uint32_t PixelsOf(IDirect3DQuery9& query) {
  for (int poll = 0; poll < kMaxPolls; ++poll) {
    DWORD pixels = 0;
    const HRESULT result = query.GetData(&pixels, sizeof(pixels), D3DGETDATA_FLUSH);
    // S_FALSE means the result is still pending; an error ends the wait at once.
    if (result != S_FALSE) return SUCCEEDED(result) ? pixels : 0;
    zub::thread::SleepMicros(kMicrosBetweenPolls);
  }
  return 0;
}

}  // namespace

void Picker::RequestPick(float x, float y, float width, float height) {
  const bool has_area = width > 0 && height > 0;
  // Kept as fractions because the window and the viewport may differ in size. A window without
  // area gives the top left corner instead of a division by zero.
  x_ = has_area ? std::clamp(x / width, 0.0f, 1.0f) : 0;
  y_ = has_area ? std::clamp(y / height, 0.0f, 1.0f) : 0;
  is_requested_ = true;
}

void Picker::TogglePickIgnore(uint32_t hash) {
  // Erasing returns how many entries went away; 0 means the hash was not listed, so it is added.
  // Hash 0 is refused, as it stands for a draw without a pixel shader.
  if (hash && !std::erase(ignored_, hash)) ignored_.push_back(hash);
}

bool Picker::IsPickIgnored(uint32_t hash) const { return std::ranges::count(ignored_, hash); }

void Picker::ArmIfRequested() {
  if (is_armed_ || !(is_requested_ || FLAGS(qx4_d3d9_dbg_pick))) return;
  // A pick started by the flag has no point of its own and takes the middle.
  if (!std::exchange(is_requested_, false)) x_ = y_ = 0.5f;
  is_armed_ = true;
  tested_.clear();
  hits_.clear();
  ZUB_INFO(Gpu, "qx4_d3d9: PICK armed at ({:.3f}, {:.3f}) of the window, box {}px", x_, y_,
           BoxSize());
}

void Picker::SetScissorBox() {
  D3DVIEWPORT9 viewport;
  if (FAILED(device_.GetViewport(&viewport))) return;
  const int64_t half = BoxSize() / 2;
  const int64_t x =
      viewport.X + static_cast<int64_t>(x_ * viewport.Width) + FLAGS(qx4_d3d9_dbg_pick_ox);
  const int64_t y =
      viewport.Y + static_cast<int64_t>(y_ * viewport.Height) + FLAGS(qx4_d3d9_dbg_pick_oy);
  const auto edge = [](int64_t at) -> LONG { return std::clamp<int64_t>(at, 0, INT16_MAX); };
  // Right and bottom edges are exclusive, hence the + 1: a size of 8 around x = 100 gives 96 to
  // 105, which is nine pixels, 96 to 104.
  const RECT box = {edge(x - half), edge(y - half), edge(x + half + 1), edge(y + half + 1)};
  device_.SetScissorRect(&box);
  state_.SetRenderState(D3DRS_SCISSORTESTENABLE, true);
}

void Picker::BeginQuery(const DrawStateSnapshot& draw, uint32_t render_target) {
  SetScissorBox();
  const uint32_t index = tested_.size();
  // Queries are reused by later picks. If creating one fails, nothing is added to tested_, so
  // draw_index still matches the query's place and the next draw tries again.
  if (index == queries_.size()) {
    platform::ComPtr<IDirect3DQuery9> query;
    if (FAILED(device_.CreateQuery(D3DQUERYTYPE_OCCLUSION, query.ReleaseAndGetAddressOf()))) return;
    queries_.push_back(query);
  }
  const ShaderRecord* const pixel_shader = draw.shaders[kPixelStage].record;
  tested_.push_back({.draw_index = index,
                     .ps_object = draw.ps_object(),
                     .vs_object = draw.vs_object(),
                     .microcode_hash = pixel_shader ? pixel_shader->entry->hash : 0,
                     .render_target = render_target,
                     .depth_test = draw.depth.depth_test_enable &&
                                   draw.depth.depth_function != xenos::CompareFunction::kAlways,
                     .depth_write = draw.depth.depth_write_enable != 0,
                     .sampler_0 = draw.texture(0)});
  open_query_ = queries_[index].Get();
  open_query_->Issue(D3DISSUE_BEGIN);
}

void Picker::Collect() {
  if (!std::exchange(is_armed_, false)) return;
  state_.SetRenderState(D3DRS_SCISSORTESTENABLE, false);
  FLAGS(qx4_d3d9_dbg_pick) = 0;

  for (PickHit& hit : tested_) {
    const uint32_t hash = zub::LowHalf(hit.microcode_hash);
    hit.pixels = PixelsOf(*queries_[hit.draw_index]);
    // The hash is tested for 0 before the flag, or an unset flag would match draws without a pixel
    // shader.
    if (!hit.pixels || IsPickIgnored(hash) ||
        (hash && hash == FLAGS(qx4_d3d9_dbg_pick_ignore_lo32))) {
      continue;
    }
    ZUB_INFO(Gpu,
             "qx4_d3d9: PICK hit #{} px={} ps={:08X} vs={:08X} rt={:08X} ztest={} zwrite={} "
             "ucode=0x{:016X} lo32={} s0={:08X} ({}x{} fmt={})",
             hit.draw_index, hit.pixels, hit.ps_object, hit.vs_object, hit.render_target,
             hit.depth_test, hit.depth_write, hit.microcode_hash, hash, hit.sampler_0.base_address,
             hit.sampler_0.width, hit.sampler_0.height, hit.sampler_0.format);
    hits_.push_back(hit);
  }
  if (hits_.empty()) {
    ZUB_INFO(Gpu, "qx4_d3d9: PICK done -- no draw covered the box ({} draws tested)",
             tested_.size());
  } else {
    MarkMainTarget();
  }
}

// The scene's target is the one into which most surfaces were drawn.
void Picker::MarkMainTarget() {
  // Needs at least one hit. The last hit's target stands if no hit is an opaque surface.
  uint32_t main_target = hits_.back().render_target;
  ptrdiff_t most_surfaces = 0;
  for (const PickHit& candidate : hits_) {
    if (!candidate.is_opaque_surface()) continue;
    const ptrdiff_t surfaces = std::ranges::count_if(hits_, [&](const PickHit& hit) {
      return hit.is_opaque_surface() && hit.render_target == candidate.render_target;
    });
    // A tie keeps the earlier target: with surfaces on A, B, B, A both count 2 and A stays.
    if (surfaces <= most_surfaces) continue;
    most_surfaces = surfaces;
    main_target = candidate.render_target;
  }
  for (PickHit& hit : hits_) hit.on_main_target = hit.render_target == main_target;
  ZUB_INFO(Gpu,
           "qx4_d3d9: PICK done -- {} of {} draws covered the box; {} on the main target {:08X}, "
           "the rest are other passes (shadow / reflection) and are not on screen at that pixel",
           hits_.size(), tested_.size(), std::ranges::count_if(hits_, &PickHit::on_main_target),
           main_target);
}

}  // namespace qx4::d3d9
