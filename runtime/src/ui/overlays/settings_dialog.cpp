// Nothing is kept from one frame to the next: flags come, go and change behind the dialog's back.

#include <imgui.h>

#include <algorithm>
#include <ranges>

#include "flag_editor.h"
#include "zub/core/config_file.h"
#include "zub/core/host_files.h"
#include "zub/core/text.h"
#include "zub/ui/developer_dialogs.h"
#include "zub/ui/imgui_keys.h"
#include "zub/ui/key_bindings.h"

namespace zub::ui {
namespace {

using cvar::FlagEntry;
using cvar::Lifecycle;

constexpr ImVec2 kSize{620, 480};
constexpr float kCategoriesWidth = 160;
constexpr float kFooterHeight = 30;
constexpr float kLeafIndent = 8;
constexpr float kValueColumn = 240;
constexpr float kEditorWidth = 160;
constexpr ImVec4 kErrorColor = {1, 0.4f, 0.4f, 1};

// Flags in this category and below it get a row for binding keys instead of an editor, and are
// compared with each other for shared keys.
constexpr char kKeyBindingCategory[] = "Input/Keybinds";
// Keys that play the controller, which count only in the mode for mouse and keyboard.
constexpr char kControllerCategory[] = "Input/Keybinds/Controller";

// Names by ImGui's numbers of the mouse buttons.
constexpr const char* kMouseButtonNames[] = {"LMB", "RMB", "MMB"};

// How a flag's lifecycle is shown, by its value.
constexpr struct {
  ImVec4 color;
  const char* text;
} kLifecycles[] = {
    {{1, 0.4f, 0.4f, 1}, "Read-only - set at initialization only"},
    {{0.4f, 1, 0.4f, 1}, "Live - changes apply immediately"},
    {{1, 1, 0.4f, 1}, "Requires restart to take effect"},
};

// Takes the category itself and what lies below it, but not a longer name with the same beginning:
// "Input/Keybinds" takes in "Input/Keybinds/Controller", where a slash follows, but would not take
// in "Input/KeybindsOld".
bool IsInCategory(const FlagEntry& flag, std::string_view category) {
  return flag.category.starts_with(category) &&
         (flag.category.size() == category.size() || flag.category[category.size()] == '/');
}

// An empty part counts as not found, because the match that the search returns is then empty too.
// IsShown deals with an empty search before it gets here.
bool ContainsIgnoringCase(std::string_view text, std::string_view part) {
  return !std::ranges::search(text, part, {}, LowerAscii, LowerAscii).empty();
}

// A value stands behind a label that is too long for its column, rather than over it.
void MoveToValueColumn() {
  ImGui::SameLine();
  ImGui::SetCursorPosX(std::max(ImGui::GetCursorPosX(), kValueColumn));
}

// ImGui reports no hovering over disabled items unless asked to, and the rows of read-only flags
// need their tooltips as well.
bool IsHoveredEvenIfDisabled() { return ImGui::IsItemHovered(ImGuiHoveredFlags_AllowWhenDisabled); }

void WarnOfSharedKey(const FlagEntry& flag, const std::string& key) {
  // Several actions may be unbound at once without being in conflict.
  if (key.empty()) return;
  const int others = std::ranges::count_if(cvar::AllFlags(), [&](const FlagEntry& other) {
    return other.name != flag.name && IsInCategory(other, kKeyBindingCategory) &&
           cvar::GetFlagValue(other.name) == key;
  });
  if (!others) return;
  ImGui::SameLine();
  ImGui::TextColored({1, 0.8f, 0.2f, 1}, "(!)");
  if (IsHoveredEvenIfDisabled()) {
    ImGui::SetTooltip("Key '%s' is also bound to %d other action(s)", key.c_str(), others);
  }
}

}  // namespace

// One segment of the categories' paths. The root has an empty one.
struct SettingsDialog::CatNode {
  // The path from the root to this segment, written as in the flags' categories, so that it can be
  // compared with them and kept as the selection.
  std::string full_path;
  // Whether some flag has exactly this category, rather than one below it. A node with children
  // can be selected only if so.
  bool has_flags = false;
  // Sorted by label, so the order in which flags are listed does not matter.
  std::map<std::string, CatNode> children;

  // Walks down from this node and makes the segments that are missing. "Input/Keybinds/Controller"
  // gives three nodes, with the paths "Input", "Input/Keybinds" and the whole, and only the last
  // is marked as having flags. An empty category has no segments and marks this node itself.
  void Add(std::string_view category) {
    CatNode* node = this;
    for (const auto segment : std::views::split(category, '/')) {
      node = &node->children[std::string(segment.begin(), segment.end())];
      // The segment is a view into the category, so everything from the category's start to the
      // segment's end is the path so far.
      node->full_path.assign(category.begin(), segment.end());
    }
    node->has_flags = true;
  }
};

void SettingsDialog::OnDraw(ImGuiIO& io) {
  // The dialog opens in the middle: from ImGui's usual place, a small window would cut off the
  // button that saves.
  ImGui::SetNextWindowPos({io.DisplaySize.x / 2, io.DisplaySize.y / 2}, ImGuiCond_FirstUseEver,
                          {0.5f, 0.5f});
  ImGui::SetNextWindowSize(kSize, ImGuiCond_FirstUseEver);
  // The least size makes the dialog usable again when a window that was tiny grows.
  ImGui::SetNextWindowSizeConstraints(
      {std::min(kSize.x / 2, io.DisplaySize.x), std::min(kSize.y / 2, io.DisplaySize.y)},
      io.DisplaySize);
  ImGui::SetNextWindowBgAlpha(0.85f);
  if (ImGui::Begin("Settings##zub", nullptr, ImGuiWindowFlags_NoCollapse)) {
    ImGui::SetNextItemWidth(-1);
    // ImGui edits the buffer in place. It is drawn before the flags, so a typed letter filters
    // them in the same frame.
    ImGui::InputText("##search", search_.data(), search_.size());
    ImGui::Separator();
    DrawCategories();
    ImGui::SameLine();
    DrawFlags();
    ImGui::Separator();
    // The outcome stays until the next click, so that the message about a failure outlasts this
    // frame.
    if (ImGui::Button("Save to config")) is_save_refused_ = !cvar::SaveConfig(config_path_);
    ImGui::SameLine();
    const std::string file = filesystem::PathToUtf8(config_path_.filename());
    if (is_save_refused_) {
      ImGui::TextColored(kErrorColor, "%s could not be written", file.c_str());
    } else {
      ImGui::TextDisabled("(%s)", file.c_str());
    }
  }
  // ImGui wants an End for each Begin, even one that answered false.
  ImGui::End();
}

// The categories

void SettingsDialog::DrawCategories() {
  // The tree lives for this call alone. A click copies a node's path into selected_category_, so
  // nothing refers to the tree later.
  CatNode root;
  for (const FlagEntry& flag : cvar::AllFlags()) root.Add(flag.category);

  // A negative height leaves that much room at the bottom, where OnDraw puts the button that
  // saves. DrawFlags leaves the same.
  ImGui::BeginChild("##cats", {kCategoriesWidth, -kFooterHeight}, ImGuiChildFlags_Borders);
  ImGuiTreeNodeFlags flags = ImGuiTreeNodeFlags_DefaultOpen | ImGuiTreeNodeFlags_OpenOnArrow;
  // No selected category means that all flags are shown, which is what this topmost node stands
  // for.
  if (selected_category_.empty()) flags |= ImGuiTreeNodeFlags_Selected;
  const bool is_open =
      ImGui::TreeNodeEx("##all", flags, "%s", filesystem::PathToUtf8(config_path_.stem()).c_str());
  // This asks about the item drawn last, so it has to come before the children are drawn.
  if (ImGui::IsItemClicked()) selected_category_.clear();
  if (is_open) {
    DrawCategoryNodes(root);
    ImGui::TreePop();
  }
  ImGui::EndChild();
}

void SettingsDialog::DrawCategoryNodes(const CatNode& parent) {
  for (const auto& [label, node] : parent.children) {
    const bool is_selected = node.has_flags && node.full_path == selected_category_;
    // A leaf is always the end of some flag's category, so it can be selected without a look at
    // has_flags.
    if (node.children.empty()) {
      ImGui::Indent(kLeafIndent);
      if (ImGui::Selectable(label.c_str(), is_selected)) selected_category_ = node.full_path;
      ImGui::Unindent(kLeafIndent);
      continue;
    }
    ImGuiTreeNodeFlags flags = ImGuiTreeNodeFlags_DefaultOpen | ImGuiTreeNodeFlags_OpenOnArrow;
    if (is_selected) flags |= ImGuiTreeNodeFlags_Selected;
    const bool is_open = ImGui::TreeNodeEx(label.c_str(), flags);
    if (ImGui::IsItemClicked() && node.has_flags) selected_category_ = node.full_path;
    // Only an open node has pushed itself on ImGui's stack, so a closed one must not reach
    // TreePop.
    if (!is_open) continue;
    DrawCategoryNodes(node);
    ImGui::TreePop();
  }
}

// The flags

void SettingsDialog::DrawFlags() {
  ImGui::BeginChild("##cvars", {0, -kFooterHeight}, ImGuiChildFlags_None,
                    ImGuiWindowFlags_HorizontalScrollbar);
  for (const FlagEntry& flag : cvar::AllFlags()) {
    if (!IsShown(flag)) continue;
    const bool is_idle = flag.category == kControllerCategory && !cvar::GetFlagBool("mnk_mode");
    // The rows use the same labels, such as "Rebind##v". The flag's name in the ID stack keeps
    // their widgets apart.
    ImGui::PushID(flag.name.c_str());
    ImGui::BeginDisabled(flag.lifecycle == Lifecycle::kInitOnly || is_idle);
    if (IsInCategory(flag, kKeyBindingCategory)) {
      DrawKeyBindingRow(flag);
    } else {
      DrawEditorRow(flag);
    }
    ImGui::EndDisabled();
    ImGui::PopID();
  }
  ImGui::EndChild();
}

// A search goes through the names and descriptions of all flags, whatever category is selected.
bool SettingsDialog::IsShown(const FlagEntry& flag) const {
  const std::string_view search = search_.data();
  if (search.empty()) return selected_category_.empty() || IsInCategory(flag, selected_category_);
  return ContainsIgnoringCase(flag.name, search) || ContainsIgnoringCase(flag.description, search);
}

void SettingsDialog::DrawEditorRow(const FlagEntry& flag) {
  // The lifecycle's number is the index, so the entries of kLifecycles have to follow the order of
  // the enum's values.
  const auto& lifecycle = kLifecycles[static_cast<size_t>(flag.lifecycle)];
  ImGui::TextColored(lifecycle.color, "%-20s", flag.name.c_str());
  if (IsHoveredEvenIfDisabled()) {
    ImGui::SetTooltip("%s%s[%s]", flag.description.c_str(), flag.description.empty() ? "" : "\n",
                      lifecycle.text);
  }
  MoveToValueColumn();
  ImGui::SetNextItemWidth(kEditorWidth);
  // Without a value from the editor the flag is left alone.
  if (const auto value = DrawFlagEditor(flag)) cvar::SetFlagByName(flag.name, *value);
}

void SettingsDialog::DrawKeyBindingRow(const FlagEntry& flag) {
  const std::string key = cvar::GetFlagValue(flag.name);
  ImGui::Text("%-20s", flag.description.c_str());
  WarnOfSharedKey(flag, key);
  MoveToValueColumn();
  // One name is kept for the whole dialog, so at most one flag waits for a key; "Rebind" in
  // another row moves the wait there.
  if (rebinding_flag_ == flag.name) {
    ImGui::Button("Press any key...##v", {140, 0});
    AwaitKey(flag);
  } else {
    ImGui::Text("%-10s", key.c_str());
    ImGui::SameLine();
    // The wait starts with the next frame, and ImGui's buttons answer when the mouse is released,
    // so the click on this one is not taken for LMB.
    if (ImGui::SmallButton("Rebind##v")) rebinding_flag_ = flag.name;
    ImGui::SameLine();
    if (ImGui::SmallButton("Reset##v")) cvar::SetFlagByName(flag.name, flag.default_value);
  }
}

// Runs only while the waiting row is drawn: a search or another category that hides the row
// suspends the wait.
void SettingsDialog::AwaitKey(const FlagEntry& flag) {
  // An empty name ends the wait but leaves the old binding in place.
  const auto bind = [&](const std::string& key_name) {
    if (!key_name.empty()) cvar::SetFlagByName(flag.name, key_name);
    rebinding_flag_.clear();
  };
  // Repeats do not count: a key that is held down was pressed for something else.
  const auto is_pressed = [](ImGuiKey key) { return ImGui::IsKeyPressed(key, false); };
  // Escape is one of the named keys too, so it has to be looked at before the loop below, which
  // would bind it.
  if (is_pressed(ImGuiKey_Escape)) return rebinding_flag_.clear();
  for (size_t button = 0; button < std::size(kMouseButtonNames); ++button) {
    if (ImGui::IsMouseClicked(button)) return bind(kMouseButtonNames[button]);
  }
  for (int number = ImGuiKey_NamedKey_BEGIN; number < ImGuiKey_NamedKey_END; ++number) {
    const auto key = static_cast<ImGuiKey>(number);
    if (is_pressed(key)) return bind(KeyNameFromCode(VirtualKeyOf(key)));
  }
}

}  // namespace zub::ui
