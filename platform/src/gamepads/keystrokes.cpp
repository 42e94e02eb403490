/*
 * Turns successive states of a pad into single keystrokes: key down, repeat and key up.
 * PressedKeys reduces a state to a set of bits, and KeystrokeRepeatState::Next compares that set
 * with the keys it has already reported as held. Each call reports at most one change and records
 * just that one, so the rest are found by later calls. Only the key that went down last repeats.
 */
#include <bit>

#include "platform/gamepads.h"

namespace platform {
namespace {

constexpr uint32_t kRepeatDelayMs = 400;
constexpr uint32_t kRepeatIntervalMs = 100;
constexpr uint8_t kTriggerThreshold = 32;
constexpr int16_t kStickThreshold = 19968;

// A set of keys has a bit for each of these virtual keys. The first 16 are the buttons.
constexpr uint16_t kVirtualKeys[] = {
    0x5810, 0x5811, 0x5812, 0x5813, 0x5814, 0x5815, 0x5816, 0x5817,  // d-pad to stick presses
    0x5805, 0x5804, 0,      0,      0x5800, 0x5801, 0x5802, 0x5803,  // shoulders; A, B, X, Y
    0x5806, 0x5807,                                                  // triggers
    0x5820, 0x5821, 0x5822, 0x5823, 0x5824, 0x5825, 0x5826, 0x5827,  // left stick
    0x5830, 0x5831, 0x5832, 0x5833, 0x5834, 0x5835, 0x5836, 0x5837,  // right stick
};
// Leaves out bits 10 and 11, whose entries in the table are 0.
constexpr uint16_t kButtonsWithKeys = 0xF3FF;
constexpr int kLeftTriggerKey = 16;
constexpr int kRightTriggerKey = 17;
constexpr int kLeftStickKeys = 18;
constexpr int kRightStickKeys = 26;

// One of a stick's eight keys, or none.
uint64_t StickKey(int16_t x, int16_t y) {
  // Rows go by y and columns by x. A stick pushed right has row 1 and column 2, thus bit 2. For
  // the left stick that is key 18 + 2 = 20, or 0x5822.
  constexpr uint8_t kKeys[3][3] = {
      {1 << 7, 1 << 1, 1 << 6},  // down
      {1 << 3, 0, 1 << 2},
      {1 << 4, 1 << 0, 1 << 5},  // up
  };
  const auto third = [](int16_t axis) {
    // Gives 0, 1 or 2. ~19968 is -19969, so the middle reaches from -19969 to 19968, and turning
    // an axis with ~ swaps the outer thirds exactly.
    return 1 + (axis > kStickThreshold) - (axis < ~kStickThreshold);
  };
  return kKeys[third(y)][third(x)];
}

uint64_t PressedKeys(const XINPUT_GAMEPAD& pad) {
  // The sets need 64 bits: the right stick's last key is bit 26 + 7 = 33.
  return (pad.wButtons & kButtonsWithKeys) |
         uint64_t{pad.bLeftTrigger >= kTriggerThreshold} << kLeftTriggerKey |
         uint64_t{pad.bRightTrigger >= kTriggerThreshold} << kRightTriggerKey |
         StickKey(pad.sThumbLX, pad.sThumbLY) << kLeftStickKeys |
         StickKey(pad.sThumbRX, pad.sThumbRY) << kRightStickKeys;
}

}  // namespace

std::optional<XINPUT_KEYSTROKE> KeystrokeRepeatState::Next(const XINPUT_GAMEPAD& gamepad,
                                                           uint8_t user, uint32_t now_ms) {
  const auto keystroke = [&](int key, uint16_t flags) {
    return XINPUT_KEYSTROKE{.VirtualKey = kVirtualKeys[key], .Flags = flags, .UserIndex = user};
  };

  // Unsigned, so it stays right when the clock wraps: from 0xFFFFFFFB to 5 is 10 ms.
  const uint32_t elapsed_ms = now_ms - last_time_ms_;
  // Falls through to the next test, which holds as well after more than 400 ms, so the first
  // repeat comes in this same call.
  if (phase_ == Phase::kWaiting && elapsed_ms > kRepeatDelayMs) phase_ = Phase::kRepeating;
  if (phase_ == Phase::kRepeating && elapsed_ms > kRepeatIntervalMs) {
    last_time_ms_ = now_ms;
    return keystroke(repeated_key_, XINPUT_KEYSTROKE_KEYDOWN | XINPUT_KEYSTROKE_REPEAT);
  }

  const uint64_t pressed = PressedKeys(gamepad);
  // Releases come before new presses. A stick that goes from right to up thus reports right as
  // released first, and up as pressed in the next call.
  if (const uint64_t released = held_ & ~pressed) {
    const int key = std::countr_zero(released);
    held_ &= ~(uint64_t{1} << key);
    // Any release ends the repeating, even that of another key than the repeated one.
    phase_ = Phase::kNone;
    return keystroke(key, XINPUT_KEYSTROKE_KEYUP);
  }
  if (const uint64_t fresh = pressed & ~held_) {
    // The lowest bit goes first: with A and B pressed at once, this call reports A and the next
    // one B, which then repeats.
    repeated_key_ = std::countr_zero(fresh);
    held_ |= uint64_t{1} << repeated_key_;
    phase_ = Phase::kWaiting;
    last_time_ms_ = now_ms;
    return keystroke(repeated_key_, XINPUT_KEYSTROKE_KEYDOWN);
  }
  return std::nullopt;
}

}  // namespace platform
