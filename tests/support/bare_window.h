// An open window on no desktop. Whoever makes it is the UI thread, and sends its events.
#pragma once

#include <string_view>

#include "zub/ui/app_context.h"
#include "zub/ui/window.h"

namespace zub::test {

// Gives a test an open window with no platform behind it, and feeds it input by calling the
// window's own event handlers. The context's platform hooks do nothing, so no loop runs here. The
// window opens itself during construction, takes its desired size as the actual one and has no
// surface to paint on.
class BareAppContext final : public ui::WindowedAppContext {
  void WakeUILoop() override {}
  void QuitPlatformLoop() override {}
};

class BareWindow final : public ui::Window {
 public:
  BareWindow(ui::WindowedAppContext& context, uint32_t width, uint32_t height)
      : Window(&context, "test", width, height) {
    Open();
  }

  void ApplyCloseRequest() override {
    // No desktop will confirm the close, so both halves of it happen inside the request.
    OnBeforeClose();
    FinishClose();
  }

  void Resize(uint32_t width, uint32_t height) { OnActualSizeUpdate(width, height); }
  void Move(int32_t x, int32_t y) {
    ui::MouseEvent move(this);
    move.x = x;
    move.y = y;
    OnMouseMove(move);
  }

  // These answer whether a listener above the game has taken the event.
  bool Press(uint16_t key) {
    ui::KeyEvent down(this), up(this);
    down.key_code = up.key_code = key;
    OnKeyDown(down);
    OnKeyUp(up);
    return down.handled;
  }
  bool Type(std::string_view text) {
    // One letter not taken makes the answer false, though the rest are still sent. Empty text
    // counts as taken.
    bool is_taken = true;
    for (const char letter : text) {
      ui::KeyEvent event(this);
      event.key_code = letter;
      OnKeyChar(event);
      is_taken &= event.handled;
    }
    return is_taken;
  }
  bool Click(int32_t x, int32_t y) {
    ui::MouseEvent down(this);
    down.button = ui::MouseEvent::Button::kLeft;
    down.x = x;
    down.y = y;
    ui::MouseEvent up = down;
    OnMouseDown(down);
    // Asked between the two events, while the button is still down.
    const bool is_taken = pointer_owner();
    OnMouseUp(up);
    return is_taken;
  }

 private:
  bool OpenImpl() override {
    Resize(desired_width(), desired_height());
    return true;
  }
  void ApplyPaintRequest() override {}
  std::unique_ptr<ui::Surface> MakeSurface(uint32_t) override { return nullptr; }
};

}  // namespace zub::test
