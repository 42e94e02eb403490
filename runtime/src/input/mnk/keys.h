// Which keys and mouse buttons are down, and which controls of the pad they are bound to.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>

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
  // Looks the bindings up again when a setting has changed. It takes the flag registry's lock.
  void FollowBindings();

  template <class... Controls>
  bool IsBound(uint16_t code, Controls... controls) const {
    return code && ((code == CodeOf(controls)) || ...);
  }

  void Press(uint16_t code);
  void Release(uint16_t code);
  void ReleaseAll() { held_ = tapped_ = {}; }

  // A key counts until the end of the poll after its press, however soon it was released.
  bool IsDown(Control control) const { return held_[CodeOf(control)] || tapped_[CodeOf(control)]; }
  uint16_t Buttons() const;
  void EndPoll() { tapped_ = {}; }

 private:
  uint8_t CodeOf(Control control) const { return codes_[static_cast<size_t>(control)]; }

  std::array<uint8_t, static_cast<size_t>(Control::kCount)> codes_{};  // 0: not bound
  std::optional<uint32_t> seen_flag_changes_;
  std::bitset<256> held_;  // by virtual key
  std::bitset<256> tapped_;
};

}  // namespace zub::input::mnk
