/*
 * Draws the renderer's debug window: the frame rate, a section of diagnostics and the browser for
 * all settings. The checkboxes and choices edit global flags through references, so a change needs
 * no apply step and a flag changed elsewhere shows up here by itself. The texture reports call
 * ResourceTracker instead, and the tracked address is typed into a buffer of the window, which
 * reaches its flag only when it is entered or set.
 */
#include "overlay/renderer_window.h"

#include <fmt/format.h>
#include <imgui.h>

#include <initializer_list>

#include "d3d9/renderer/flags.h"
#include "d3d9/resources/flags.h"
#include "d3d9/resources/resource_tracker.h"
#include "overlay/widgets.h"
#include "zub/core/text.h"

namespace qx4::d3d9 {
namespace {

// Three seconds at 60 frames a second, as the button promises; at 30 the same count lasts six.
constexpr uint32_t kBaselineFrames = 180;

// Textures that are suspected to be the muzzle flash.
constexpr struct {
  const char* label;
  uint32_t address;
} kFlashCandidates[] = {{"0EE3E000 128x128", 0x0EE3E000},
                        {"1022E000 512x256", 0x1022E000},
                        {"1023E000 512x512", 0x1023E000}};

// Ends a group of controls.
void Explain(std::initializer_list<const char*> lines) {
  // The "%s" keeps a percent sign in a line from being read as a format.
  for (const char* const line : lines) ImGui::TextDisabled("%s", line);
  ImGui::Spacing();
}

// A choice gives the flag the number of its place in the list.
void DrawChoices(const char* title, uint32_t& flag, std::initializer_list<const char*> choices) {
  ImGui::TextUnformatted(title);
  // The position is the stored value: "gradient source", third in its list, stores 2. A new choice
  // put in the middle would renumber those after it. A flag beyond the end of the list leaves no
  // button selected.
  for (uint32_t value = 0; value < choices.size(); ++value) {
    if (value) ImGui::SameLine();
    if (ImGui::RadioButton(choices.begin()[value], flag == value)) flag = value;
  }
}

void DrawTextureReports() {
  if (ImGui::Button("Learn texture baseline (3s)")) {
    ResourceTracker::Get().LearnTextureBaseline(kBaselineFrames);
  }
  ImGui::SameLine();
  if (ImGui::Button("Report effect candidates")) ResourceTracker::Get().ReportEffectCandidates();
  Explain({"Learn a baseline, fire ~12 SEPARATE shots, then report. The flash shows",
           "up with ~12 appearances; world textures have 1."});

  // Unlike the picker's DUMP MIPS, this leaves the force flag as it is.
  if (ImGui::Button("Dump next 8 texture decodes")) FLAGS(qx4_d3d9_dbg_texdump) = 8;
  Explain({"Logs the fetch constant + raw guest bytes and writes texdump/tex_*.bmp.",
           "With mirror+freeze off, sprites re-decode as they are written -- so",
           "press this, then fire, to catch the muzzle flash."});
}

void DrawDecodeSwitches() {
  ImGui::Checkbox("Read textures from the CPU mirror snapshot", &FLAGS(qx4_d3d9_texture_mirror));
  Explain({"Off = read live guest memory like the reference backend does.",
           "The mirror holds a page from first touch, so anything the guest",
           "writes afterwards never reaches us."});
  ImGui::Checkbox("Freeze texture decodes after 32 clean frames", &FLAGS(qx4_d3d9_commit_textures));
  Explain({"Off = keep honouring guest writes, so a texture decoded before its",
           "data finished streaming can still correct itself."});
  ImGui::Checkbox("Fast (table) detile path", &FLAGS(qx4_d3d9_fast_detile));
  Explain({"Off = per-block reference addressing. Costs nothing measurable;",
           "turn off first if anything tile-shaped looks wrong."});
}

void DrawMipTests() {
  // ImGui hides what follows "##" but uses it for the ID. The three lists in this window all have
  // an "off", and these would clash without the suffix.
  DrawChoices("Mip chain test", FLAGS(qx4_d3d9_dbg_mipfill),
              {"off##mipfill", "flat colours", "gradient source"});
  Explain({"flat: tests the plumbing (proven OK).",
           "gradient: tests filter+encoder on varying data, bypassing our decoder.",
           "Unticking the second leaves BC textures unmipped while keeping the",
           "driver's chains -- it isolates our encoder from the driver's."});
  DrawChoices("Paint textures white by mip source", FLAGS(qx4_d3d9_dbg_mipsrc),
              {"off##mipsrc", "cpu-built", "driver", "none"});
  ImGui::Spacing();
  DrawChoices("Paint textures white by LOD-substitution branch", FLAGS(qx4_d3d9_dbg_lod),
              {"off##lod", "substitute", "equal", "adopt", "equal-diff"});
}

}  // namespace

void RendererWindow::Draw() {
  if (BeginWindow("QX4 D3D9 renderer", {20, 20}, {780, 660})) {
    const float rate = ImGui::GetIO().Framerate;
    // 1000 divided by the rate gives milliseconds: 60 FPS is 16.67 ms. The rate is ImGui's running
    // average, so a single slow frame hardly shows.
    ImGui::Text("%.1f FPS  (%.2f ms/frame)", rate, 1000 / rate);
    ImGui::Separator();
    if (ImGui::CollapsingHeader("Diagnostics", ImGuiTreeNodeFlags_DefaultOpen)) DrawDiagnostics();
    // The browser goes through the flags only while this header is open.
    if (ImGui::CollapsingHeader("Settings (all cvars, save to TOML)")) settings_.Draw();
    ImGui::Separator();
    ImGui::TextDisabled("F4 closes this.");
  }
  ImGui::End();
}

void RendererWindow::DrawDiagnostics() {
  ImGui::Checkbox("Frame profiler (writes PROF/ lines to the log)", &FLAGS(qx4_d3d9_profile));
  ImGui::Spacing();
  ImGui::TextUnformatted("Mip chains");
  ImGui::Checkbox("Generate mips at all", &FLAGS(qx4_d3d9_mips));
  ImGui::Checkbox("CPU-build block-compressed mips", &FLAGS(qx4_d3d9_bc_mips));
  ImGui::Spacing();
  DrawTrackedAddress();
  ImGui::Spacing();
  DrawTextureReports();
  DrawDecodeSwitches();
  DrawMipTests();
}

// The text field and the flag are separate. The picker's TRACK button writes the same flag without
// touching the field, so the "now:" line is the one that tells what is tracked.
void RendererWindow::DrawTrackedAddress() {
  uint32_t& address = FLAGS(qx4_d3d9_dbg_track_addr);
  ImGui::TextUnformatted("Track texture address (hex) -- traces it and paints it white");
  ImGui::SetNextItemWidth(140);
  const bool is_entered =
      ImGui::InputText("##trackaddr", tracked_address_.data(), tracked_address_.size(),
                       ImGuiInputTextFlags_CharsHexadecimal | ImGuiInputTextFlags_EnterReturnsTrue);
  ImGui::SameLine();
  // The button stands first because || skips its right side. The other way round, the button would
  // not be drawn in the frame in which Enter is pressed.
  if (ImGui::Button("Set") || is_entered) {
    // Text that is no number, such as an empty field, gives 0, which ends the tracking.
    address = zub::ParseNumber<uint32_t>(tracked_address_.data(), 16).value_or(0);
  }
  ImGui::SameLine();
  // The suffix keeps this ID apart from the settings browser's "Clear", which can be drawn in the
  // same window.
  if (ImGui::Button("Clear##track")) {
    tracked_address_ = {};
    address = 0;
  }

  ImGui::TextDisabled("flash candidates (1 frame per shot):");
  for (const auto& candidate : kFlashCandidates) {
    ImGui::SameLine();
    if (!ImGui::SmallButton(candidate.label)) continue;
    // The field is brought in line with the flag. Eight digits are written, and format_to returns
    // the place behind them for the terminator: 9 of the 16 characters.
    address = candidate.address;
    *fmt::format_to(tracked_address_.data(), "{:08X}", address) = '\0';
  }
  // Drawn after all the controls, so it already shows a change made in this frame.
  ImGui::Text("now: %08X  (config overrides this at launch -- re-set after loading)", address);
}

}  // namespace qx4::d3d9
