/*
 * Draws a searchable editor for the program's flags and saves them to a TOML file. Draw handles
 * the search box and the category list first and then filters all flags anew through Shows, so
 * both take effect in the same frame and no list can go stale. An edit goes to the flag at once,
 * as text, through Set; the file is written only when the save button is pressed.
 */
#include "overlay/settings_browser.h"

#include <imgui.h>

#include <algorithm>
#include <filesystem>
#include <set>

#include "overlay/widgets.h"
#include "zub/core/config_file.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/text.h"

namespace qx4::d3d9 {
namespace {

namespace cvar = zub::cvar;
using zub::filesystem::PathToUtf8;

// Shared by the category list and the entries, which stand side by side.
constexpr float kListHeight = 340;
constexpr ImVec4 kErrorColor = {1, 0.4f, 0.4f, 1};

// How a flag's lifecycle is shown, by its value.
constexpr struct {
  const char* name;
  ImVec4 color;
} kLifecycles[] = {{"init-only", {0.7f, 0.7f, 0.7f, 1}},
                   {"live", {0.45f, 0.85f, 0.45f, 1}},
                   {"restart", {0.95f, 0.8f, 0.35f, 1}}};

// Flags without a category need a name here, because an empty category_ in the browser stands for
// all of them.
std::string CategoryOf(const cvar::FlagEntry& flag) {
  return flag.category.empty() ? "(uncategorised)" : flag.category;
}

// The file lies beside the executable and shares its name: /games/qx4_mp gives /games/qx4_mp.toml.
// Without a known executable, the name is relative to the working directory.
std::filesystem::path ConfigPath() {
  std::filesystem::path path = zub::filesystem::GetExecutablePath();
  return path.empty() ? "qx4_mp.toml" : path.replace_extension(".toml");
}

// A rejected value is only logged. The editors read the flag again in the next frame and so return
// to the value it really has.
void Set(const cvar::FlagEntry& flag, std::string_view value) {
  if (!cvar::SetFlagByName(flag.name, value)) {
    ZUB_WARN(Gpu, "qx4_d3d9: overlay rejected '{}' for cvar {}", value, flag.name);
  }
}

void DrawChoice(const cvar::FlagEntry& flag, const std::string& value) {
  // A value outside the list is shown as the first allowed one, but the flag keeps it until the
  // user picks an entry. The list must not be empty, which DrawEditor checks.
  const std::string& shown =
      std::ranges::count(flag.allowed_values, value) ? value : flag.allowed_values.front();
  ImGui::SetNextItemWidth(200);
  if (!ImGui::BeginCombo(flag.name.c_str(), shown.c_str())) return;
  for (const std::string& allowed : flag.allowed_values) {
    if (ImGui::Selectable(allowed.c_str(), allowed == shown)) Set(flag, allowed);
  }
  ImGui::EndCombo();
}

void DrawEditor(const cvar::FlagEntry& flag) {
  const char* const name = flag.name.c_str();
  const std::string value = cvar::GetFlagValue(flag.name);
  if (flag.type == cvar::FlagType::kBool) {
    bool is_set = value == "1" || value == "true";
    if (ImGui::Checkbox(name, &is_set)) Set(flag, is_set ? "true" : "false");
  } else if (flag.type == cvar::FlagType::kCommand) {
    if (ImGui::Button("Run") && flag.execute) flag.execute();
    ImGui::SameLine();
    ImGui::TextUnformatted(name);
  } else if (!flag.allowed_values.empty()) {
    DrawChoice(flag, value);
  } else {
    // The copy adds no terminator; the zeroed array and the byte held back provide it.
    std::array<char, 256> text{};
    value.copy(text.data(), text.size() - 1);
    ImGui::SetNextItemWidth(260);
    // The array is filled from the flag in every frame, but ImGui keeps its own text while the
    // field is being edited. Only Enter passes it on, so half-typed values never reach the flag.
    if (ImGui::InputText(name, text.data(), text.size(), ImGuiInputTextFlags_EnterReturnsTrue)) {
      Set(flag, text.data());
    }
  }
}

void DrawFlag(const cvar::FlagEntry& flag) {
  // Commands all have a button labelled "Run", so the flag's name has to be part of the ID.
  ImGui::PushID(flag.name.c_str());
  ImGui::BeginDisabled(flag.lifecycle == cvar::Lifecycle::kInitOnly);
  DrawEditor(flag);
  // Ends before the lifecycle tag, which carries the tooltip: ImGui does not report disabled items
  // as hovered by default, and init-only flags would lose their description.
  ImGui::EndDisabled();
  ImGui::SameLine();
  // The enum's value is the index, so the table must keep the order of Lifecycle and have an entry
  // for each.
  const auto& lifecycle = kLifecycles[static_cast<size_t>(flag.lifecycle)];
  ImGui::TextColored(lifecycle.color, "[%s]", lifecycle.name);
  if (!flag.description.empty() && ImGui::IsItemHovered()) {
    SetWrappedTooltip(flag.description + "\n\ndefault: " + flag.default_value);
  }
  ImGui::PopID();
}

}  // namespace

void SettingsBrowser::Draw() {
  ImGui::SetNextItemWidth(220);
  ImGui::InputTextWithHint("##search", "search cvars", search_.data(), search_.size());
  ImGui::SameLine();
  if (ImGui::Button("Clear")) search_ = {};

  DrawCategories();
  ImGui::SameLine();
  ImGui::BeginChild("##entries", {0, kListHeight}, ImGuiChildFlags_Borders,
                    ImGuiWindowFlags_HorizontalScrollbar);
  for (const cvar::FlagEntry& flag : cvar::AllFlags()) {
    if (Shows(flag)) DrawFlag(flag);
  }
  ImGui::EndChild();

  const std::filesystem::path path = ConfigPath();
  if (ImGui::Button("Save to config")) {
    // Kept between frames, so the error stays visible until a later save succeeds.
    is_save_refused_ = !cvar::SaveConfig(path);
    if (!is_save_refused_) ZUB_INFO(Gpu, "qx4_d3d9: overlay wrote {}", PathToUtf8(path));
  }
  ImGui::SameLine();
  const std::string file = PathToUtf8(path.filename());
  if (is_save_refused_) {
    ImGui::TextColored(kErrorColor, "%s could not be written", file.c_str());
  } else {
    ImGui::TextDisabled("(%s)", file.c_str());
  }
}

void SettingsBrowser::DrawCategories() {
  // The set sorts the names and drops duplicates. It ignores the search text, so the list stays
  // still while the user types.
  std::set<std::string> categories;
  for (const cvar::FlagEntry& flag : cvar::AllFlags()) categories.insert(CategoryOf(flag));

  ImGui::BeginChild("##cats", {170, kListHeight}, ImGuiChildFlags_Borders);
  if (ImGui::Selectable("All", category_.empty())) category_.clear();
  for (const std::string& category : categories) {
    if (ImGui::Selectable(category.c_str(), category == category_)) category_ = category;
  }
  ImGui::EndChild();
}

bool SettingsBrowser::Shows(const cvar::FlagEntry& flag) const {
  // Ends at the first null character, not at the array's full 128.
  const std::string_view search = search_.data();
  const auto contains = [&](std::string_view text) {
    return zub::utf8::FindIgnoringAsciiCase(text, search) != text.npos;
  };
  return (category_.empty() || category_ == CategoryOf(flag)) &&
         (search.empty() || contains(flag.name) || contains(flag.description));
}

}  // namespace qx4::d3d9
