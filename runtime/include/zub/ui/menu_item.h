// The tree of a window's menu.
//
// Hosts without menus of their own show none; the tree then still holds what one would show, entry
// by entry, and entries can be chosen.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace zub::ui {

class MenuItem {
 public:
  enum class Type : uint32_t { kSubmenu, kSeparator, kMenuBar, kCommand };

  // What a menu shows for one child.
  struct Entry {
    std::string label;
    bool enabled = true;
  };

  using Release = void (*)(MenuItem*);
  using ChildPointer = std::unique_ptr<MenuItem, Release>;

  static std::unique_ptr<MenuItem> Make(Type type, std::string text = {},
                                        std::function<void()> callback = {});
  static std::unique_ptr<MenuItem> Make(Type type, std::string text, std::string hotkey,
                                        std::function<void()> callback);

  MenuItem(const MenuItem&) = delete;
  MenuItem& operator=(const MenuItem&) = delete;

  Type type() const { return type_; }
  const std::string& text() const { return text_; }
  const std::string& hotkey() const { return hotkey_; }

  void AppendChild(MenuItem* borrowed);
  void AppendChild(std::unique_ptr<MenuItem> child);
  void AppendChild(ChildPointer child);
  void DropChild(MenuItem* child);
  MenuItem* GetChild(size_t position) const { return children_[position].get(); }

  void ChangeEnabled(bool enabled);
  const std::vector<Entry>& entries() const { return entries_; }

  // The user chose the entry at that position. Its callback may delete the whole tree.
  void Choose(size_t position) { GetChild(position)->OnActivated(); }
  void OnActivated();

 private:
  MenuItem(Type type, std::string text, std::string hotkey, std::function<void()> callback);

  const Type type_;
  std::vector<ChildPointer> children_;
  const std::string text_;
  const std::string hotkey_;
  const std::function<void()> callback_;
  std::vector<Entry> entries_;  // one for each child
};

}  // namespace zub::ui
