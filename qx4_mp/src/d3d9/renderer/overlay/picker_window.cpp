/*
 * Lists the draws found under a clicked or hovered pixel and lets the user turn debugging aids on
 * for each of them. Each frame, Draw first calls Update, which takes in a finished pick before it
 * may request the next one, and then lays out the options and the hits. The buttons write straight
 * into global flags and read their state back from them, so buttons on different rows that share a
 * flag stay in step. The hits belong to the picker; the rows only hold pointers into its list
 * while they are drawn.
 */
#include "overlay/picker_window.h"

#include <fmt/format.h>

#include <algorithm>

#include "d3d9/renderer/flags.h"
#include "d3d9/resources/flags.h"
#include "overlay/widgets.h"
#include "zub/core/bits.h"

namespace qx4::d3d9 {
namespace {

// At 60 frames a second this allows at most 7.5 hover picks a second.
constexpr int kFramesPerHoverPick = 8;
constexpr ImVec4 kNearestColor = {0.4f, 1, 0.4f, 1};
constexpr ImVec4 kDeeperColor = {0.7f, 0.7f, 0.7f, 1};

// Decides both which hits are sorted to the front and whether the first one is highlighted after a
// pick.
bool IsVisibleSurface(const PickHit& hit) { return hit.on_main_target && hit.is_opaque_surface(); }

// The first remark that fits wins, so a hit of another pass is not called a prepass even if it has
// no pixel shader.
const char* RemarkOn(const PickHit& hit) {
  if (!hit.on_main_target) return "   [OTHER PASS - not on screen here]";
  if (!hit.depth_write) return "   [no depth test - overlay/composite]";
  return hit.ps_object ? "" : "   [depth prepass]";
}

// Puts the next item beside the last while there is room.
void ContinueRow(const std::string& label) {
  // SameLine comes first so that the available region is what is left of the current line; NewLine
  // then undoes it when the item is too wide.
  ImGui::SameLine();
  // A small button is as wide as its text plus the frame padding on both sides: 80 pixels of text
  // with a padding of 4 need 88.
  const float width = ImGui::CalcTextSize(label.c_str()).x + 2 * ImGui::GetStyle().FramePadding.x;
  if (width > ImGui::GetContentRegionAvail().x) ImGui::NewLine();
}

bool RowButton(const std::string& label, const char* tooltip = nullptr) {
  ContinueRow(label);
  const bool is_pressed = ImGui::SmallButton(label.c_str());
  // The tooltip attaches to the last item, so nothing may be drawn between the button and this
  // call.
  if (tooltip) SetWrappedTooltip(tooltip);
  return is_pressed;
}

// Draws a button that gives the flag the value, or takes it away again.
void SelectionButton(uint32_t& flag, uint32_t value, const std::string& select,
                     const std::string& unselect, const char* tooltip = nullptr) {
  // Zero is the flag's cleared state. Without the first test, a hit whose value is 0 would show as
  // selected whenever nothing is.
  const bool is_selected = value && flag == value;
  if (RowButton(is_selected ? unselect : select, tooltip)) flag = is_selected ? 0 : value;
}

void DrawShaderButtons(Picker& picker, const PickHit& hit) {
  // The same half of the hash is copied, shown and used as the key for ignoring the shader.
  const uint32_t hash = zub::LowHalf(hit.microcode_hash);
  // A plain button instead of RowButton, so that the buttons start a new line under the hit's
  // text.
  if (ImGui::SmallButton("copy dbg_oc0_lo32")) {
    ImGui::SetClipboardText(fmt::to_string(hash).c_str());
  }
  ImGui::SameLine();
  ImGui::Text("%u", hash);
  if (RowButton("copy dump name")) {
    ImGui::SetClipboardText(fmt::format("shader_{:016X}.ucode.frag", hit.microcode_hash).c_str());
  }
  uint32_t& highlighted = FLAGS(qx4_d3d9_dbg_highlight_ps);
  SelectionButton(highlighted, hit.ps_object, "highlight", "unhighlight");
  SelectionButton(
      highlighted, hit.ps_object, "PAINT PINK", "unpaint",
      "Draw this MATERIAL as solid magenta. Keyed on ps_object, so only the one material "
      "lights up -- most of the world shares a few ubershaders.");
  if (RowButton(picker.IsPickIgnored(hash) ? "un-ignore" : "IGNORE",
                "Drop this shader from future picks. Ignores ACCUMULATE -- the viewmodel is three "
                "shaders (hands, weapon, sight), so ignore each.")) {
    picker.TogglePickIgnore(hash);
  }
}

// Begins with a RowButton and so continues the line that DrawShaderButtons has left; it has to be
// called after it.
void DrawMaterialButtons(const PickHit& hit) {
  SelectionButton(FLAGS(qx4_d3d9_dbg_solo_ps), hit.ps_object, "SOLO", "unsolo",
                  "Draw ONLY this material. The clearest way to see which surface a hit is -- "
                  "everything else vanishes.");

  uint32_t& material = FLAGS(qx4_d3d9_dbg_blend_ps);
  // Hiding takes two flags, the material and the switch. DUMP MIPS sets the material too, so the
  // material alone does not tell that it is hidden.
  const bool is_hidden = FLAGS(qx4_d3d9_dbg_hide_matched) && material == hit.ps_object;
  if (RowButton(is_hidden ? "show again" : "hide this",
                "Hides every draw using this material. If the surface you aimed at does not "
                "disappear, this is not its shader.")) {
    material = is_hidden ? 0 : hit.ps_object;
    FLAGS(qx4_d3d9_dbg_hide_matched) = !is_hidden;
  }
  if (RowButton("DUMP MIPS",
                "Write texdump/mip_<addr>_L*.bmp for the textures this material binds, forcing a "
                "rebuild so a settled texture still dumps. Check the log for 'mip dump' lines -- "
                "they report the size and format actually captured.")) {
    material = hit.ps_object;
    FLAGS(qx4_d3d9_dbg_mipdump) = 6;
    // The same value that the renderer window's "Dump next 8 texture decodes" button gives this
    // flag.
    FLAGS(qx4_d3d9_dbg_texdump) = 8;
    FLAGS(qx4_d3d9_dbg_texdump_force) = true;
  }

  const TextureFetchDesc& texture = hit.sampler_0;
  // An address of 0 means that nothing is tracked, so a hit without a texture gets no button.
  if (!texture.base_address) return;
  // The leading space joins the name to the verb, as in "TRACK s0 1022E000 (512x256 ...".
  const std::string name = fmt::format(" s0 {:08X} ({}x{} f{})", texture.base_address,
                                       texture.width, texture.height, texture.format);
  SelectionButton(
      FLAGS(qx4_d3d9_dbg_track_addr), texture.base_address, "TRACK" + name, "untrack" + name,
      "Watch this texture's memory: TRACK BIND lines report its live bytes every frame "
      "(base_nonzero), TRACK WRITE lines report guest writes. The tracked texture paints "
      "white on screen -- judge it from the log.");
}

void DrawRow(Picker& picker, const PickHit& hit, int row) {
  // The buttons have the same labels in every row, and ImGui tells them apart only by this ID.
  ImGui::PushID(row);
  ImGui::TextColored(row == 0 ? kNearestColor : kDeeperColor,
                     "%s draw #%u  px=%u  ps=%08X  vs=%08X%s", row == 0 ? "->" : "  ",
                     hit.draw_index, hit.pixels, hit.ps_object, hit.vs_object, RemarkOn(hit));
  const std::string microcode = fmt::format("ucode 0x{:016X}", hit.microcode_hash);
  ContinueRow(microcode);
  ImGui::TextDisabled("%s", microcode.c_str());
  DrawShaderButtons(picker, hit);
  DrawMaterialButtons(hit);
  ImGui::Separator();
  ImGui::PopID();
}

}  // namespace

bool PickerWindow::Draw(Picker& picker, std::optional<ImVec2> scene_click) {
  // Runs outside the window's block, so picks still complete and hovering goes on while the window
  // is collapsed.
  Update(picker, scene_click);

  bool is_open = true;
  if (BeginWindow("Shader picker (F3)", {20, 700}, {620, 300}, &is_open)) {
    DrawOptions(picker);
    if (is_pending_) ImGui::TextUnformatted("picking...");
    DrawHits(picker);
  }
  // ImGui wants End after every Begin, even one that returned false.
  ImGui::End();
  return is_open;
}

void PickerWindow::Update(Picker& picker, std::optional<ImVec2> place) {
  // True once for each finished pick, so a highlight chosen by hand lasts until the next pick
  // completes.
  if (is_pending_ && !picker.is_busy()) {
    is_pending_ = false;
    // NearestFirst puts visible surfaces in front. If the first hit is not one, there is none, and
    // the old highlight is cleared.
    const std::vector<const PickHit*> hits = NearestFirst(picker);
    FLAGS(qx4_d3d9_dbg_highlight_ps) =
        !hits.empty() && IsVisibleSurface(*hits[0]) ? hits[0]->ps_object : 0;
  }

  const ImGuiIO& io = ImGui::GetIO();
  // The counter runs only while hovering is on. If the picker is busy or the mouse is over a
  // window at the eighth frame, it keeps growing, and the pick is made in the first frame that
  // allows it.
  if (hovers_ && ++frames_since_hover_ >= kFramesPerHoverPick && !picker.is_busy() &&
      !io.WantCaptureMouse && ImGui::IsMousePosValid()) {
    frames_since_hover_ = 0;
    place = io.MousePos;
  }
  if (!place) return;
  picker.RequestPick(place->x, place->y, io.DisplaySize.x, io.DisplaySize.y);
  is_pending_ = true;
}

void PickerWindow::DrawOptions(Picker& picker) {
  ImGui::TextWrapped(
      "CLICK any surface to identify the shader that drew it. The nearest hit is highlighted in "
      "WIREFRAME automatically -- if that is not the surface you wanted, 'highlight' the other "
      "rows until the right one lights up. Nearest means nearest IN DEPTH, so a decal or overlay "
      "in front of your target will win.");
  // The input edits a copy, so the flag never receives an unclamped number from here: typing 0 or
  // -5 stores 1.
  int box_size = FLAGS(qx4_d3d9_dbg_pick_size);
  ImGui::SetNextItemWidth(120);
  if (ImGui::InputInt("box size (px)", &box_size)) {
    FLAGS(qx4_d3d9_dbg_pick_size) = std::max(box_size, 1);
  }
  ImGui::SameLine();
  ImGui::TextDisabled("(1-2 to separate touching surfaces)");
  ImGui::Separator();

  ImGui::Checkbox("hover: paint whatever is under the cursor", &hovers_);
  if (const size_t count = picker.ignored_count()) {
    if (RowButton(fmt::format("clear {} ignore{}", count, count == 1 ? "" : "s"))) {
      picker.ClearIgnored();
    }
  }
  ImGui::TextDisabled("(costs frames -- one pick per update)");
}

void PickerWindow::DrawHits(Picker& picker) {
  if (picker.hits().empty()) return ImGui::TextDisabled("No pick yet.");
  // Counts all hits whatever the checkboxes say: with 5 hits, 3 of them on the main target, the
  // text reads 3 and "+2 from other passes".
  const size_t on_screen = std::ranges::count_if(picker.hits(), &PickHit::on_main_target);
  ImGui::Text("%zu draw(s) on screen at that pixel", on_screen);
  if (on_screen < picker.hits().size()) {
    ImGui::SameLine();
    ImGui::TextDisabled("(+%zu from other passes)", picker.hits().size() - on_screen);
  }
  ImGui::Checkbox("show all depths", &shows_all_depths_);
  ImGui::SameLine();
  ImGui::Checkbox("include other passes", &includes_other_passes_);
  ImGui::TextDisabled("Nearest first. Deeper entries are what the surface was drawn over.");
  ImGui::Spacing();

  const std::vector<const PickHit*> hits = NearestFirst(picker);
  for (size_t row = 0; row < (shows_all_depths_ ? hits.size() : 1); ++row) {
    DrawRow(picker, *hits[row], row);
  }
}

// A surface that passed the depth test later than another lies in front of it.
std::vector<const PickHit*> PickerWindow::NearestFirst(const Picker& picker) const {
  std::vector<const PickHit*> hits;
  for (const PickHit& hit : picker.hits()) {
    // The pointers hold only as long as the picker's list does not change.
    if (hit.on_main_target || includes_other_passes_) hits.push_back(&hit);
  }
  // The reversal puts the latest draw first, and the partition must be stable to keep that order
  // within both groups. If A, B, C, D were drawn in turn and only A and C are visible surfaces,
  // the result is C, A, D, B.
  std::ranges::reverse(hits);
  std::ranges::stable_partition(hits, [](const PickHit* hit) { return IsVisibleSurface(*hit); });
  return hits;
}

}  // namespace qx4::d3d9
