// What draws over the guest's frame. All of it belongs to the UI thread.
#pragma once

#include <cstdint>
#include <map>

namespace zub::ui {

class Presenter;

// One pass of drawing. A graphics API's subclass adds where the commands go.
class UIDrawContext {
 public:
  UIDrawContext(Presenter& presenter, uint32_t render_target_width, uint32_t render_target_height)
      : presenter_(presenter),
        render_target_width_(render_target_width),
        render_target_height_(render_target_height) {}
  virtual ~UIDrawContext() = default;

  Presenter& presenter() const { return presenter_; }
  uint32_t render_target_width() const { return render_target_width_; }
  uint32_t render_target_height() const { return render_target_height_; }

 private:
  Presenter& presenter_;
  const uint32_t render_target_width_;
  const uint32_t render_target_height_;
};

class UIDrawer {
 public:
  virtual void PaintUI(UIDrawContext& context) = 0;

 protected:
  ~UIDrawer() = default;
};

// Drawers from the lowest z-order up, equal ones as they were attached. While they paint they may
// attach, move and detach any drawer; each is painted at most once in a pass.
class UIDrawerList {
 public:
  bool empty() const { return entries_.empty(); }

  // Both answer whether the list has changed.
  bool Attach(UIDrawer* drawer, uint64_t z_order);
  bool Detach(UIDrawer* drawer);

  void Paint(UIDrawContext& context);

 private:
  struct Entry {
    UIDrawer* drawer;
    uint64_t last_pass;
  };
  using Entries = std::multimap<uint64_t, Entry>;

  Entries::iterator Find(UIDrawer* drawer);
  void Erase(Entries::iterator entry);

  Entries entries_;
  uint64_t pass_ = 0;
  bool painting_ = false;
  uint64_t painted_z_order_ = 0;
  Entries::iterator next_;  // to be painted, while a pass runs
};

}  // namespace zub::ui
