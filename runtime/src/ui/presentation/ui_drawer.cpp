/*
 * Paints drawers from the lowest z-order up, even if they attach, move or detach drawers
 * meanwhile. Paint keeps its cursor in next_, which Attach and Erase correct. The pass number
 * stamped on an entry stops a second painting in the same pass.
 */
#include "zub/ui/ui_drawer.h"

#include <algorithm>

namespace zub::ui {
namespace {

constexpr uint64_t kNeverPainted = UINT64_MAX;

}  // namespace

UIDrawerList::Entries::iterator UIDrawerList::Find(UIDrawer* drawer) {
  return std::ranges::find_if(entries_,
                              [&](const auto& entry) { return entry.second.drawer == drawer; });
}

void UIDrawerList::Erase(Entries::iterator entry) {
  if (painting_ && entry == next_) ++next_;
  entries_.erase(entry);
}

bool UIDrawerList::Attach(UIDrawer* drawer, uint64_t z_order) {
  uint64_t last_pass = kNeverPainted;
  if (const auto old_entry = Find(drawer); old_entry != entries_.end()) {
    if (old_entry->first == z_order) return false;
    // The stamp moves along, so a drawer that moves up in mid-pass is not painted twice.
    last_pass = old_entry->second.last_pass;
    Erase(old_entry);
  }
  const auto entry = entries_.emplace(z_order, Entry{drawer, last_pass});
  // With 2 just painted and 7 next, a new 5 must become next_, or this pass would miss it.
  if (painting_ && z_order >= painted_z_order_ &&
      (next_ == entries_.end() || next_->first > z_order)) {
    next_ = entry;
  }
  return true;
}

bool UIDrawerList::Detach(UIDrawer* drawer) {
  const auto entry = Find(drawer);
  if (entry == entries_.end()) return false;
  Erase(entry);
  return true;
}

void UIDrawerList::Paint(UIDrawContext& context) {
  painting_ = true;
  for (next_ = entries_.begin(); next_ != entries_.end();) {
    auto& [z_order, entry] = *next_++;
    if (entry.last_pass == pass_) continue;
    painted_z_order_ = z_order;
    entry.last_pass = pass_;
    entry.drawer->PaintUI(context);
  }
  painting_ = false;
  ++pass_;
}

}  // namespace zub::ui
