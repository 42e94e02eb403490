/*
 * Menu items form a tree in which each parent keeps two lists in step: the children, and an entry
 * with the label and enabled state for each. All ways to append end in one method, and the deleter
 * that comes with the pointer decides whether the parent owns the child.
 */
#include "zub/ui/menu_item.h"

#include <algorithm>

namespace zub::ui {

MenuItem::MenuItem(Type type, std::string text, std::string hotkey, std::function<void()> callback)
    : type_(type),
      text_(std::move(text)),
      hotkey_(std::move(hotkey)),
      callback_(std::move(callback)) {}

std::unique_ptr<MenuItem> MenuItem::Make(Type type, std::string text,
                                         std::function<void()> callback) {
  return Make(type, std::move(text), {}, std::move(callback));
}

std::unique_ptr<MenuItem> MenuItem::Make(Type type, std::string text, std::string hotkey,
                                         std::function<void()> callback) {
  return std::unique_ptr<MenuItem>(
      new MenuItem(type, std::move(text), std::move(hotkey), std::move(callback)));
}

void MenuItem::AppendChild(MenuItem* borrowed) {
  // The deleter does nothing, so the caller keeps ownership and must keep the item alive while it
  // is in the menu.
  AppendChild(ChildPointer(borrowed, [](MenuItem*) {}));
}

void MenuItem::AppendChild(std::unique_ptr<MenuItem> child) {
  AppendChild(ChildPointer(child.release(), [](MenuItem* item) { delete item; }));
}

void MenuItem::AppendChild(ChildPointer child) {
  Entry entry;
  if (child->type_ != Type::kSeparator) entry.label = child->text_;
  // A tab separates the text from the hotkey: "Open" with "Ctrl+O" becomes "Open", a tab,
  // "Ctrl+O". The label is a copy made now, and a separator's stays empty.
  if (child->type_ == Type::kCommand && !child->hotkey_.empty()) {
    entry.label += '\t' + child->hotkey_;
  }
  entries_.push_back(std::move(entry));
  children_.push_back(std::move(child));
}

void MenuItem::DropChild(MenuItem* child) {
  const auto found = std::find_if(children_.begin(), children_.end(),
                                  [&](const ChildPointer& entry) { return entry.get() == child; });
  if (found == children_.end()) return;
  // The entry goes first, as its index comes from `found`, which erasing the child invalidates. An
  // owned child is deleted by that erasure.
  entries_.erase(entries_.begin() + (found - children_.begin()));
  children_.erase(found);
}

// Applies to the children present now, not to this item's own entry in its parent.
void MenuItem::ChangeEnabled(bool enabled) {
  for (Entry& entry : entries_) entry.enabled = enabled;
}

void MenuItem::OnActivated() {
  // A copy: the callback may delete this item.
  if (const std::function<void()> callback = callback_) callback();
}

}  // namespace zub::ui
