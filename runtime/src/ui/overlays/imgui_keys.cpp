/*
 * Translates between the platform's virtual key codes and ImGui's keys. Both directions search the
 * same table, so an entry added there works for both. Modifiers have a function of their own,
 * since ImGui wants them as flags besides the keys.
 */
#include "zub/ui/imgui_keys.h"

#include "platform/virtual_keys.h"

namespace zub::ui {
namespace {

// Keys that follow each other on both sides.
struct KeyRun {
  uint16_t first_code;
  ImGuiKey first_key;
  int count = 1;
};

// Codes and keys must both be consecutive within a run, and runs must not overlap, since the first
// match wins.
constexpr KeyRun kKeys[] = {
    {'A', ImGuiKey_A, 26},
    {'0', ImGuiKey_0, 10},
    {VK_F1, ImGuiKey_F1, 12},
    {VK_NUMPAD0, ImGuiKey_Keypad0, 10},
    {VK_TAB, ImGuiKey_Tab},
    {VK_LEFT, ImGuiKey_LeftArrow},
    {VK_RIGHT, ImGuiKey_RightArrow},
    {VK_UP, ImGuiKey_UpArrow},
    {VK_DOWN, ImGuiKey_DownArrow},
    {VK_HOME, ImGuiKey_Home},
    {VK_END, ImGuiKey_End},
    {VK_PRIOR, ImGuiKey_PageUp},
    {VK_NEXT, ImGuiKey_PageDown},
    {VK_INSERT, ImGuiKey_Insert},
    {VK_DELETE, ImGuiKey_Delete},
    {VK_BACK, ImGuiKey_Backspace},
    {VK_RETURN, ImGuiKey_Enter},
    {VK_ESCAPE, ImGuiKey_Escape},
    {VK_SPACE, ImGuiKey_Space},
    {VK_SHIFT, ImGuiKey_LeftShift},
    {VK_CONTROL, ImGuiKey_LeftCtrl},
    {VK_MENU, ImGuiKey_LeftAlt},
    {VK_CAPITAL, ImGuiKey_CapsLock},
    {VK_NUMLOCK, ImGuiKey_NumLock},
    {VK_SCROLL, ImGuiKey_ScrollLock},
    {VK_SNAPSHOT, ImGuiKey_PrintScreen},
    {VK_PAUSE, ImGuiKey_Pause},
    {VK_OEM_3, ImGuiKey_GraveAccent},
    {VK_OEM_MINUS, ImGuiKey_Minus},
    {VK_OEM_PLUS, ImGuiKey_Equal},
    {VK_OEM_4, ImGuiKey_LeftBracket},
    {VK_OEM_6, ImGuiKey_RightBracket},
    {VK_OEM_5, ImGuiKey_Backslash},
    {VK_OEM_1, ImGuiKey_Semicolon},
    {VK_OEM_7, ImGuiKey_Apostrophe},
    {VK_OEM_COMMA, ImGuiKey_Comma},
    {VK_OEM_PERIOD, ImGuiKey_Period},
    {VK_OEM_2, ImGuiKey_Slash},
    {VK_ADD, ImGuiKey_KeypadAdd},
    {VK_SUBTRACT, ImGuiKey_KeypadSubtract},
    {VK_MULTIPLY, ImGuiKey_KeypadMultiply},
    {VK_DIVIDE, ImGuiKey_KeypadDivide},
    {VK_DECIMAL, ImGuiKey_KeypadDecimal},
};

}  // namespace

ImGuiKey TranslateVirtualKey(uint16_t code) {
  for (const KeyRun& run : kKeys) {
    // Signed, so that a code before the run gives a negative place. 'C' is at place 2 of the run
    // from 'A', which gives ImGuiKey_C.
    const int place = code - run.first_code;
    if (place >= 0 && place < run.count) return static_cast<ImGuiKey>(run.first_key + place);
  }
  return ImGuiKey_None;
}

// The table knows only the left Shift, Ctrl and Alt, so the right ones give 0, like any key that
// is missing from it.
uint16_t VirtualKeyOf(ImGuiKey key) {
  for (const KeyRun& run : kKeys) {
    const int place = key - run.first_key;
    if (place >= 0 && place < run.count) return run.first_code + place;
  }
  return 0;
}

ImGuiKey ModifierOf(uint16_t code) {
  switch (code) {
    case VK_SHIFT:
      return ImGuiMod_Shift;
    case VK_CONTROL:
      return ImGuiMod_Ctrl;
    case VK_MENU:
      return ImGuiMod_Alt;
    case VK_LWIN:
      return ImGuiMod_Super;
    default:
      // This is zero, so a caller can test the result as a condition, as SendKey does.
      return ImGuiMod_None;
  }
}

}  // namespace zub::ui
