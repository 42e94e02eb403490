/*
 * Named key bindings are kept in one registry for the whole process, and the key of each is the
 * value of a string flag. A binding may be declared first, so that its flag exists, and get its
 * action later. A key event runs the action of the first binding that has one and matches the
 * key's code. The registry's mutex guards the list and the actions.
 */
#include "zub/ui/key_bindings.h"

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>
#include <utility>

#include "platform/ranked_mutex.h"
#include "zub/core/flags.h"

namespace zub::ui {
namespace {

struct KeyBind {
  std::string name;
  std::string key;  // the value of the binding's flag, which is read and written under its lock
  // Kept so that a key event needs no lookup by name. It is atomic because the flag's parser
  // writes it without taking the registry's mutex, under which HandleBindKey reads it.
  std::atomic<uint16_t> key_code;  // of `key`
  std::function<void()> action;    // none while nobody has registered one
};

struct KeyBindRegistry {
  platform::RankedMutex<std::mutex> mutex{11, "the key bindings'"};
  std::deque<KeyBind> binds;  // entries stay where they are to the end of the process
};

KeyBindRegistry& Registry() {
  static KeyBindRegistry registry;
  return registry;
}

// The caller must hold the registry's mutex.
KeyBind& AddBind(std::string_view name, std::string_view default_key,
                 std::string_view description) {
  // The flag's callbacks keep this reference for good. Adding to the end of a deque doesn't move
  // the earlier entries, and none is ever erased.
  KeyBind& bind = Registry().binds.emplace_back(std::string(name), std::string(default_key),
                                                KeyCodeFromName(default_key));
  cvar::RegisterFlag({.name = bind.name,
                      .type = cvar::FlagType::kString,
                      .category = "Input/Keybinds/System",
                      .description = std::string(description),
                      .parse =
                          [&bind](std::string_view text) {
                            bind.key = text;
                            // An unknown name is accepted too: its code is 0, which HandleBindKey
                            // skips, so the binding has no key.
                            bind.key_code = KeyCodeFromName(text);
                            return true;
                          },
                      .format = [&bind] { return bind.key; },
                      .default_value = bind.key});
  return bind;
}

}  // namespace

void DeclareBind(std::string_view name, std::string_view default_key,
                 std::string_view description) {
  std::lock_guard lock(Registry().mutex);
  AddBind(name, default_key, description);
}

void RegisterBind(std::string_view name, std::string_view default_key, std::string_view description,
                  std::function<void()> action) {
  std::lock_guard lock(Registry().mutex);
  auto& binds = Registry().binds;
  // A declared or unregistered binding is taken up again with the key its flag has now, and
  // `default_key` is then ignored. One that still has an action is left alone, and a new entry is
  // added.
  const auto declared = std::find_if(binds.begin(), binds.end(), [&](const KeyBind& bind) {
    return bind.name == name && !bind.action;
  });
  KeyBind& bind = declared != binds.end() ? *declared : AddBind(name, default_key, description);
  bind.action = std::move(action);
}

void UnregisterBind(std::string_view name) {
  std::lock_guard lock(Registry().mutex);
  for (KeyBind& bind : Registry().binds) {
    if (bind.name != name) continue;
    // The entry and its flag stay, so the chosen key is still there when the action is registered
    // again.
    bind.action = nullptr;
    return;
  }
}

bool HandleBindKey(KeyEvent& event) {
  std::function<void()> action;
  {
    std::lock_guard lock(Registry().mutex);
    for (const KeyBind& bind : Registry().binds) {
      const uint16_t code = bind.key_code;
      if (!bind.action || !code || code != event.key_code) continue;
      action = bind.action;
      break;
    }
  }
  if (!action) return false;
  // The action runs without the lock, so that it may change the bindings.
  action();
  event.handled = true;
  return true;
}

}  // namespace zub::ui
