// Which keys and mouse buttons are down, and which controls of the pad they are bound to.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>

#include "zub/core/flag_memo.h"

namespace zub::input::mnk {

enum class Control {
  kA,
  kB,
  kX,
  kY,
  kLeftShoulder,
  kRightShoulder,
  kLeftStickPress,
  kRightStickPress,
  kBack,
  kStart,
  kGuide,
  kDpadUp,
  kDpadDown,
  kDpadLeft,
  kDpadRight,
  kLeftTrigger,
  kRightTrigger,
  kLeftStickUp,
  kLeftStickDown,
  kLeftStickLeft,
  kLeftStickRight,
  kCount,
};

class Keys {
 public:
  template <class... Controls>
  bool IsBound(uint16_t code, Controls... controls) const {
    return code && ((code == CodeOf(controls)) || ...);
  }

  void Press(uint16_t code);
  void Release(uint16_t code);
  void ReleaseAll() { held_ = tapped_ = {}; }
  // For a change between menu and game: mouse buttons click in the one and are bound to controls in
  // the other, and a press must not change its meaning.
  void ReleaseMouseButtons();

  // A key counts until the end of the poll after its press, however soon it was released.
  bool IsDown(Control control) const { return (held_ | tapped_)[CodeOf(control)]; }
  uint16_t Buttons() const;
  void EndPoll() { tapped_ = {}; }

 private:
  using Codes = std::array<uint8_t, static_cast<size_t>(Control::kCount)>;

  // The key or button of a control, 0 when none is bound to it. After a setting has changed, this
  // takes the flag registry's lock.
  uint8_t CodeOf(Control control) const;

  mutable cvar::FlagMemo<Codes> codes_;
  std::bitset<256> held_;  // by virtual key
  std::bitset<256> tapped_;
};

}  // namespace zub::input::mnk
