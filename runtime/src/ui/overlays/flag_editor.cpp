/*
 * Draws an input widget for a flag and answers the new value as text, or nothing while the user
 * has not changed it. DrawFlagEditor picks the widget by the flag's type, and each editor reads
 * the current value anew in every frame. None of them stores the result in the flag: that is up to
 * the caller.
 */
#include "flag_editor.h"

#include <fmt/format.h>
#include <imgui.h>

#include <algorithm>

namespace zub::ui {
namespace {

using cvar::FlagEntry;
using Edit = std::optional<std::string>;

// ImGui hides what follows ##, and makes the ID from it. Value widgets all share this label, so a
// caller that draws several flags in one window has to push an ID for each.
constexpr char kLabel[] = "##v";

template <class Number>
Number ClampToRange(Number value, const FlagEntry& flag) {
  // With a maximum of 10, an entered 12 becomes 10. A bound that is not set does not limit.
  if (flag.min && value < *flag.min) return static_cast<Number>(*flag.min);
  if (flag.max && value > *flag.max) return static_cast<Number>(*flag.max);
  return value;
}

Edit EditBool(const FlagEntry& flag) {
  bool value = cvar::GetFlagBool(flag.name);
  if (!ImGui::Checkbox(kLabel, &value)) return std::nullopt;
  return value ? "true" : "false";
}

template <class Integer>
Edit EditInteger(const FlagEntry& flag, ImGuiDataType type, Integer value) {
  const Integer step = 1, fast_step = 100;
  if (!ImGui::InputScalar(kLabel, type, &value, &step, &fast_step)) return std::nullopt;
  return std::to_string(ClampToRange(value, flag));
}

Edit EditDouble(const FlagEntry& flag) {
  double value = cvar::GetFlagDouble(flag.name);
  if (!ImGui::InputDouble(kLabel, &value, 0, 0, "%.4f")) return std::nullopt;
  // Writes six decimals and no exponent, so 0.5 becomes "0.500000", though the box shows four.
  return fmt::format("{:f}", ClampToRange(value, flag));
}

Edit EditText(const FlagEntry& flag) {
  // ImGui calls this when the text outgrows its buffer. Resizing may move the string, so ImGui has
  // to be told the new address.
  const ImGuiInputTextCallback grow = [](ImGuiInputTextCallbackData* input) {
    auto& text = *static_cast<std::string*>(input->UserData);
    text.resize(input->BufTextLen);
    input->Buf = text.data();
    return 0;
  };
  std::string text = cvar::GetFlagValue(flag.name);
  // The size includes the closing zero. Unfinished typing lives in ImGui until Enter, so reading
  // the flag again in each frame does not undo it.
  if (!ImGui::InputText(kLabel, text.data(), text.size() + 1,
                        ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackResize,
                        grow, &text)) {
    return std::nullopt;
  }
  return text;
}

Edit EditChoice(const FlagEntry& flag) {
  const auto found = std::ranges::find(flag.allowed_values, cvar::GetFlagValue(flag.name));
  // A value that is not in the list shows as the first choice. The list must not be empty, which
  // DrawFlagEditor makes sure of.
  const std::string& current = found == flag.allowed_values.end() ? flag.allowed_values[0] : *found;
  if (!ImGui::BeginCombo(kLabel, current.c_str())) return std::nullopt;
  Edit choice;
  for (const std::string& value : flag.allowed_values) {
    ImGui::PushID(&value);  // one of them may be empty
    if (ImGui::Selectable(value.c_str(), value == current)) choice = value;
    if (value == current) ImGui::SetItemDefaultFocus();
    ImGui::PopID();
  }
  ImGui::EndCombo();
  return choice;
}

}  // namespace

Edit DrawFlagEditor(const FlagEntry& flag) {
  switch (flag.type) {
    case cvar::FlagType::kBool:
      return EditBool(flag);
    case cvar::FlagType::kInt32:
      return EditInteger(flag, ImGuiDataType_S32, cvar::GetFlagInt32(flag.name));
    case cvar::FlagType::kInt64:
      return EditInteger(flag, ImGuiDataType_S64, cvar::GetFlagInt64(flag.name));
    case cvar::FlagType::kUint32:
      return EditInteger(flag, ImGuiDataType_U32, cvar::GetFlagUint32(flag.name));
    case cvar::FlagType::kUint64:
      return EditInteger(flag, ImGuiDataType_U64, cvar::GetFlagUint64(flag.name));
    case cvar::FlagType::kDouble:
      return EditDouble(flag);
    case cvar::FlagType::kString:
      return flag.allowed_values.empty() ? EditText(flag) : EditChoice(flag);
    case cvar::FlagType::kCommand:
      if (ImGui::Button((flag.name + kLabel).c_str()) && flag.execute) flag.execute();
      break;
  }
  return std::nullopt;
}

}  // namespace zub::ui
