/*
 * Key names and virtual-key codes are translated both ways from one table, which is built at first
 * use and constant from then on. A hash map leads from names to codes. The way back searches the
 * list of names in order, so the order decides which name a shared code gets.
 */
#include <fmt/format.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "platform/virtual_keys.h"
#include "zub/ui/key_bindings.h"

namespace zub::ui {
namespace {

struct KeyName {
  std::string name;
  uint16_t code;
};

struct KeyNameTable {
  KeyNameTable();

  std::vector<KeyName> names;
  // The keys are views of the strings in `names`, which must stay unchanged as long as the map is
  // used.
  std::unordered_map<std::string_view, uint16_t> codes;
};

KeyNameTable::KeyNameTable() {
  const auto add_range = [&](std::string_view prefix, char first, int count, uint16_t code) {
    for (int i = 0; i < count; ++i) {
      // The sum is an int, which the format prints as a character: with the prefix "Numpad", first
      // '0' and i = 3, the name is "Numpad3" and the code VK_NUMPAD0 + 3.
      names.push_back({fmt::format("{}{:c}", prefix, first + i), static_cast<uint16_t>(code + i)});
    }
  };
  for (int i = 0; i < 24; ++i) {
    names.push_back({fmt::format("F{}", i + 1), static_cast<uint16_t>(VK_F1 + i)});
  }
  // The virtual-key codes of letters and digits equal their ASCII characters, with letters in
  // upper case.
  add_range("", 'A', 26, 'A');
  add_range("", '0', 10, '0');
  // The punctuation keys are named after the US layout; on another layout, the same code may
  // produce a different character.
  names.insert(names.end(),
               {
                   {"Backtick", VK_OEM_3},  {"Minus", VK_OEM_MINUS},   {"Plus", VK_OEM_PLUS},
                   {"Comma", VK_OEM_COMMA}, {"Period", VK_OEM_PERIOD}, {"Semicolon", VK_OEM_1},
                   {"Slash", VK_OEM_2},     {"Backslash", VK_OEM_5},   {"LBracket", VK_OEM_4},
                   {"RBracket", VK_OEM_6},  {"Quote", VK_OEM_7},       {"Escape", VK_ESCAPE},
                   {"Return", VK_RETURN},   {"Space", VK_SPACE},       {"Tab", VK_TAB},
                   {"Backspace", VK_BACK},  {"Delete", VK_DELETE},     {"Insert", VK_INSERT},
                   {"Home", VK_HOME},       {"End", VK_END},           {"PageUp", VK_PRIOR},
                   {"PageDown", VK_NEXT},   {"Left", VK_LEFT},         {"Right", VK_RIGHT},
                   {"Up", VK_UP},           {"Down", VK_DOWN},         {"Shift", VK_SHIFT},
                   {"Control", VK_CONTROL}, {"Alt", VK_MENU},
               });
  add_range("Numpad", '0', 10, VK_NUMPAD0);
  // NumpadEnter has to come after Return in the list, or KeyNameFromCode would give its name to
  // both keys.
  names.insert(names.end(), {
                                {"NumpadEnter", VK_RETURN},
                                {"NumpadPlus", VK_ADD},
                                {"NumpadMinus", VK_SUBTRACT},
                                {"NumpadStar", VK_MULTIPLY},
                                {"NumpadSlash", VK_DIVIDE},
                                {"PrintScreen", VK_SNAPSHOT},
                                {"Pause", VK_PAUSE},
                                {"CapsLock", VK_CAPITAL},
                                {"NumLock", VK_NUMLOCK},
                                {"ScrollLock", VK_SCROLL},
                                {"LMB", VK_LBUTTON},
                                {"RMB", VK_RBUTTON},
                                {"MMB", VK_MBUTTON},
                            });
  // Only once the list is complete: a vector that grows moves its strings, and views taken earlier
  // would dangle.
  for (const KeyName& key : names) codes.emplace(key.name, key.code);
}

const KeyNameTable& Table() {
  static const KeyNameTable table;
  return table;
}

}  // namespace

// The match is exact, including case, so "escape" is not found. Zero means that there is no such
// key.
uint16_t KeyCodeFromName(std::string_view name) {
  const auto& codes = Table().codes;
  const auto found = codes.find(name);
  return found == codes.end() ? 0 : found->second;
}

std::string KeyNameFromCode(uint16_t code) {
  // Two names share the code of Return; the first in the table is the key's own.
  for (const KeyName& key : Table().names) {
    if (key.code == code) return key.name;
  }
  // A code that isn't in the table gives an empty name, which KeyCodeFromName turns into 0.
  return {};
}

}  // namespace zub::ui
