// A virtual key follows the keyboard's layout for letters and signs, and the key's place for the
// rest: digits stay digits where a layout puts signs on them.

#include "keys.h"

#include <iterator>

#include "platform/virtual_keys.h"

namespace platform {
namespace {

struct KeyRow {
  uint32_t code;
  uint16_t virtual_key;
};

// Looked up by the character that the layout gives, before kPlaces is tried.
constexpr KeyRow kSigns[] = {
    {SDLK_SEMICOLON, VK_OEM_1}, {SDLK_EQUALS, VK_OEM_PLUS},    {SDLK_PLUS, VK_OEM_PLUS},
    {SDLK_COMMA, VK_OEM_COMMA}, {SDLK_MINUS, VK_OEM_MINUS},    {SDLK_PERIOD, VK_OEM_PERIOD},
    {SDLK_SLASH, VK_OEM_2},     {SDLK_GRAVE, VK_OEM_3},        {SDLK_LEFTBRACKET, VK_OEM_4},
    {SDLK_BACKSLASH, VK_OEM_5}, {SDLK_RIGHTBRACKET, VK_OEM_6}, {SDLK_APOSTROPHE, VK_OEM_7},
};

// Looked up by the key's place, when neither a letter nor a sign of the layout has matched. The
// signs stand here again for layouts that have something else on those keys. Left and right shift,
// control and alt share a code, while the two GUI keys keep their own.
constexpr KeyRow kPlaces[] = {
    {SDL_SCANCODE_BACKSPACE, VK_BACK},
    {SDL_SCANCODE_TAB, VK_TAB},
    {SDL_SCANCODE_CLEAR, VK_CLEAR},
    {SDL_SCANCODE_RETURN, VK_RETURN},
    {SDL_SCANCODE_KP_ENTER, VK_RETURN},
    {SDL_SCANCODE_LSHIFT, VK_SHIFT},
    {SDL_SCANCODE_RSHIFT, VK_SHIFT},
    {SDL_SCANCODE_LCTRL, VK_CONTROL},
    {SDL_SCANCODE_RCTRL, VK_CONTROL},
    {SDL_SCANCODE_LALT, VK_MENU},
    {SDL_SCANCODE_RALT, VK_MENU},
    {SDL_SCANCODE_LGUI, VK_LWIN},
    {SDL_SCANCODE_RGUI, VK_RWIN},
    {SDL_SCANCODE_APPLICATION, VK_APPS},
    {SDL_SCANCODE_PAUSE, VK_PAUSE},
    {SDL_SCANCODE_CAPSLOCK, VK_CAPITAL},
    {SDL_SCANCODE_NUMLOCKCLEAR, VK_NUMLOCK},
    {SDL_SCANCODE_SCROLLLOCK, VK_SCROLL},
    {SDL_SCANCODE_ESCAPE, VK_ESCAPE},
    {SDL_SCANCODE_SPACE, VK_SPACE},
    {SDL_SCANCODE_PAGEUP, VK_PRIOR},
    {SDL_SCANCODE_PAGEDOWN, VK_NEXT},
    {SDL_SCANCODE_END, VK_END},
    {SDL_SCANCODE_HOME, VK_HOME},
    {SDL_SCANCODE_LEFT, VK_LEFT},
    {SDL_SCANCODE_UP, VK_UP},
    {SDL_SCANCODE_RIGHT, VK_RIGHT},
    {SDL_SCANCODE_DOWN, VK_DOWN},
    {SDL_SCANCODE_PRINTSCREEN, VK_SNAPSHOT},
    {SDL_SCANCODE_INSERT, VK_INSERT},
    {SDL_SCANCODE_DELETE, VK_DELETE},
    {SDL_SCANCODE_KP_MULTIPLY, VK_MULTIPLY},
    {SDL_SCANCODE_KP_PLUS, VK_ADD},
    {SDL_SCANCODE_KP_MINUS, VK_SUBTRACT},
    {SDL_SCANCODE_KP_DIVIDE, VK_DIVIDE},
    {SDL_SCANCODE_SEMICOLON, VK_OEM_1},
    {SDL_SCANCODE_EQUALS, VK_OEM_PLUS},
    {SDL_SCANCODE_COMMA, VK_OEM_COMMA},
    {SDL_SCANCODE_MINUS, VK_OEM_MINUS},
    {SDL_SCANCODE_PERIOD, VK_OEM_PERIOD},
    {SDL_SCANCODE_SLASH, VK_OEM_2},
    {SDL_SCANCODE_GRAVE, VK_OEM_3},
    {SDL_SCANCODE_LEFTBRACKET, VK_OEM_4},
    {SDL_SCANCODE_BACKSLASH, VK_OEM_5},
    {SDL_SCANCODE_RIGHTBRACKET, VK_OEM_6},
    {SDL_SCANCODE_APOSTROPHE, VK_OEM_7},
    {SDL_SCANCODE_NONUSBACKSLASH, VK_OEM_102},
};

// Without the number lock the keypad moves the cursor: 1 to 9, 0 and the point.
constexpr uint16_t kKeypadMoves[] = {VK_END,  VK_DOWN, VK_NEXT,  VK_LEFT,   VK_CLEAR, VK_RIGHT,
                                     VK_HOME, VK_UP,   VK_PRIOR, VK_INSERT, VK_DELETE};

// The first match wins; 0 means that there is none.
uint16_t Find(const KeyRow* begin, const KeyRow* end, uint32_t code) {
  for (const KeyRow* row = begin; row != end; ++row) {
    if (row->code == code) return row->virtual_key;
  }
  return 0;
}

}  // namespace

// The order matters. Digits, keypad and function keys go by place before the layout is asked. Then
// the layout's letters and signs count: on a French keyboard the key at the place of Q gives 'A'.
// What is left goes by place again, so a layout without Latin letters still yields letter codes.
uint16_t VirtualKeyOf(const SDL_KeyboardEvent& event) {
  const SDL_Scancode place = event.scancode;
  if (place >= SDL_SCANCODE_1 && place <= SDL_SCANCODE_9) return '1' + (place - SDL_SCANCODE_1);
  if (place == SDL_SCANCODE_0) return '0';
  if (place >= SDL_SCANCODE_KP_1 && place <= SDL_SCANCODE_KP_PERIOD) {
    // SDL numbers the keypad 1 to 9, then 0, then the point, so the index runs from 0 to 10, in
    // the order of kKeypadMoves.
    const uint32_t index = place - SDL_SCANCODE_KP_1;
    if (!(event.mod & SDL_KMOD_NUM)) return kKeypadMoves[index];
    if (place == SDL_SCANCODE_KP_PERIOD) return VK_DECIMAL;
    // Key 1 has index 0 and gives 1; key 0 has index 9, and (9 + 1) % 10 gives 0.
    return VK_NUMPAD0 + (index + 1) % 10;
  }
  if (place >= SDL_SCANCODE_F1 && place <= SDL_SCANCODE_F12) {
    return VK_F1 + (place - SDL_SCANCODE_F1);
  }
  // SDL's codes for F13 to F24 do not follow those of F12, but the virtual keys run on without a
  // gap.
  if (place >= SDL_SCANCODE_F13 && place <= SDL_SCANCODE_F24) {
    return VK_F1 + 12 + (place - SDL_SCANCODE_F13);
  }

  if (event.key >= SDLK_A && event.key <= SDLK_Z) return 'A' + (event.key - SDLK_A);
  if (const uint16_t key = Find(std::begin(kSigns), std::end(kSigns), event.key)) return key;
  if (place >= SDL_SCANCODE_A && place <= SDL_SCANCODE_Z) return 'A' + (place - SDL_SCANCODE_A);
  return Find(std::begin(kPlaces), std::end(kPlaces), place);
}

char16_t CharacterOf(const SDL_KeyboardEvent& event) {
  const uint16_t key = VirtualKeyOf(event);
  // Control with a letter gives a control character: C gives 3. With any other key it gives
  // nothing.
  if (event.mod & SDL_KMOD_CTRL) return key >= 'A' && key <= 'Z' ? key - 'A' + 1 : 0;
  // The string has one character for each of the 16 codes from VK_NUMPAD0 to VK_DIVIDE, in their
  // order. Without the number lock, the digits and the point have become cursor keys and do not
  // get here.
  if (key >= VK_NUMPAD0 && key <= VK_DIVIDE) return u"0123456789*+,-./"[key - VK_NUMPAD0];
  if (key == VK_BACK || key == VK_TAB || key == VK_RETURN || key == VK_ESCAPE) return key;
  // The last argument asks for the character with the modifiers applied, not for the code that key
  // events carry.
  const SDL_Keycode sign = SDL_GetKeyFromScancode(event.scancode, event.mod, false);
  // SDL's codes for keys without a character, such as arrows, lie above 16 bits, as do characters
  // that would need a surrogate pair. Delete has a code within the range and must be left out by
  // name.
  return sign <= UINT16_MAX && sign != SDLK_DELETE ? sign : 0;
}

}  // namespace platform
