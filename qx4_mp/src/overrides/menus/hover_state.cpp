/*
 * Remembers, per client and menu, the target that was applied last and the candidate that is being
 * counted, and per feeder the last row. The stability check counts sightings before a target is
 * applied; recording the target then makes it the applied one and tells what changed. The entries
 * stay until ForgetHoverState clears them.
 */
#include "overrides/menus/hover_state.h"

#include <algorithm>
#include <bit>
#include <unordered_map>
#include <utility>

#include "zub/input/mnk/flags.h"

namespace qx4 {
namespace {

// Caps the flag, so that a large setting cannot hold a target back for more than 30 sightings.
constexpr int32_t kMaxStableFrames = 30;

struct MenuHoverState {
  HoverTarget applied;
  HoverTarget candidate;
  int32_t stable_count = 0;
};

std::unordered_map<uint64_t, MenuHoverState> menu_states;
std::unordered_map<uint64_t, int32_t> feeder_rows;

MenuHoverState& StateOf(const HoverTarget& target) {
  // The shift leaves the two low bits to the client, so each client has its own state for the same
  // menu.
  return menu_states[target.client | uint64_t{target.menu.guest_address()} << 2];
}

bool IsSamePlace(const HoverTarget& a, const HoverTarget& b) {
  return a.ui.get() == b.ui.get() && a.menu.get() == b.menu.get() && a.client == b.client &&
         a.index == b.index;
}

}  // namespace

bool HoverTarget::operator==(const HoverTarget& other) const {
  return IsSamePlace(*this, other) && item.get() == other.item.get();
}

bool IsMenuHoverCandidateStable(const HoverTarget& target) {
  const int32_t frames = std::min(FLAGS(mnk_menu_direct_hover_stable_frames), kMaxStableFrames);
  if (frames <= 1) return true;
  MenuHoverState& state = StateOf(target);
  if (target == state.applied) {
    // Back on the applied target, an interrupted candidate loses its count and must start from 1
    // again.
    state.stable_count = 0;
    return true;
  }
  if (target != state.candidate) {
    state.candidate = target;
    state.stable_count = 0;
  }
  // With 3 frames, a new target answers false, false and then true; a different target in between
  // starts the count again.
  return ++state.stable_count >= frames;
}

HoverChange RecordMenuHoverTarget(const HoverTarget& target) {
  MenuHoverState& state = StateOf(target);
  const HoverChange change = {.of_place = !IsSamePlace(state.applied, target),
                              .of_item = state.applied.item.get() != target.item.get()};
  // Naming only the applied target also resets the candidate and its count. The change must be
  // worked out before this, while the old target is still there.
  if (target != state.applied) state = {.applied = target};
  return change;
}

uint64_t FeederKey(uint32_t client, uint32_t owner, float feeder) {
  return client | ((uint64_t{std::bit_cast<uint32_t>(feeder)} << 2) ^ (uint64_t{owner} << 32));
}

bool RecordFeederRow(uint64_t key, int32_t row) {
  const auto [entry, is_new] = feeder_rows.try_emplace(key, row);
  // A new entry already holds the row, so the exchange alone would report no change; is_new covers
  // that case.
  return std::exchange(entry->second, row) != row || is_new;
}

void ForgetHoverState() {
  menu_states.clear();
  feeder_rows.clear();
}

}  // namespace qx4
