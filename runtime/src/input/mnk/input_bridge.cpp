/*
 * Holds three mailboxes between the mouse and keyboard code and the title's side: look motion, the
 * menu pointer and the key catchers, each behind its own mutex. Look motion adds up until it is
 * consumed. The pointer and the catchers keep their latest value with a counter that grows on a
 * change, and a hover mark refers to a pointer sample by that counter.
 */
#include "zub/title/input_bridge.h"

#include <algorithm>
#include <cmath>
#include <mutex>

#include "zub/input/mnk/flags.h"

namespace zub::input::mnk {
namespace {

// No other lock is taken under one of these three.

constinit struct {
  std::mutex mutex;
  double dx = 0;
  double dy = 0;
} look;

constinit struct {
  std::mutex mutex;
  bool valid = false;
  float x = 0;
  float y = 0;
  uint32_t counter = 0;
  bool hover_marked = false;
  uint32_t hover_mark = 0;
} menu;

constinit struct {
  std::mutex mutex;
  // Tells a mask that was set to 0 from one that was never set.
  bool known = false;
  uint32_t mask = 0;
  uint32_t counter = 0;
} catchers;

template <class T>
void Tell(T* out, std::type_identity_t<T> value) {
  if (out) *out = value;
}

// The limit bounds what piles up between two reads: 90 pending plus 20 counts at sensitivity 1 and
// limit 100 gives 100. A sum that is not finite starts again from 0, since clamping would keep a
// NaN.
double AddLook(double pending, int32_t counts) {
  const double sum = pending + counts * FLAGS(mnk_native_mouse_sensitivity);
  const double limit = std::max(1.0, FLAGS(mnk_native_mouse_max_delta));
  return std::isfinite(sum) ? std::clamp(sum, -limit, limit) : 0;
}

// Set keeps no old bits, Add keeps all of them and Remove all but its own: taking 2 from mask 6
// gives 6 & ~2 = 4. The first call counts as a change even if the mask stays 0.
void ChangeKeyCatchers(int32_t local_client, uint32_t kept, uint32_t added) {
  if (local_client != 0) return;
  const std::lock_guard lock(catchers.mutex);
  const uint32_t mask = (catchers.mask & kept) | added;
  if (!catchers.known || mask != catchers.mask) ++catchers.counter;
  catchers.mask = mask;
  catchers.known = true;
}

}  // namespace

void AccumulateNativeMouseLookDelta(int32_t dx, int32_t dy) {
  if ((!dx && !dy) || !FLAGS(mnk_native_mouse_look)) return;
  const std::lock_guard lock(look.mutex);
  look.dx = AddLook(look.dx, dx);
  look.dy = AddLook(look.dy, dy);
}

bool ConsumeNativeMouseLookDelta(float* x, float* y) {
  if (!FLAGS(mnk_native_mouse_look)) return false;
  const std::lock_guard lock(look.mutex);
  if (look.dx == 0 && look.dy == 0) return false;
  Tell(x, static_cast<float>(look.dx));
  Tell(y, static_cast<float>(look.dy));
  look.dx = look.dy = 0;
  return true;
}

void ClearNativeMouseLookDelta() {
  const std::lock_guard lock(look.mutex);
  look.dx = look.dy = 0;
}

void SetMenuPointer(float x, float y, bool valid) {
  const std::lock_guard lock(menu.mutex);
  // A still pointer keeps its counter, and with it the hover mark made for that counter.
  if (valid == menu.valid && x == menu.x && y == menu.y) return;
  menu.valid = valid;
  menu.x = x;
  menu.y = y;
  ++menu.counter;
}

void ClearMenuPointer() {
  const std::lock_guard lock(menu.mutex);
  if (menu.valid) ++menu.counter;
  menu.valid = false;
}

bool GetMenuPointer(float* x, float* y, uint32_t* counter) {
  const std::lock_guard lock(menu.mutex);
  if (!menu.valid) return false;
  Tell(x, menu.x);
  Tell(y, menu.y);
  Tell(counter, menu.counter);
  return true;
}

void SetMenuDirectHoverItem(uint32_t counter) {
  const std::lock_guard lock(menu.mutex);
  menu.hover_mark = counter;
  menu.hover_marked = true;
}

void ClearMenuDirectHoverItem() {
  const std::lock_guard lock(menu.mutex);
  menu.hover_marked = false;
}

bool IsMenuDirectHoverItem(uint32_t counter) {
  const std::lock_guard lock(menu.mutex);
  // A mark made at counter 7 no longer holds once the pointer has moved on to 8.
  return menu.hover_marked && menu.hover_mark == counter;
}

void SetKeyCatchers(int32_t local_client, uint32_t mask) {
  ChangeKeyCatchers(local_client, 0, mask);
}

void AddKeyCatchers(int32_t local_client, uint32_t bits) {
  ChangeKeyCatchers(local_client, ~0u, bits);
}

void RemoveKeyCatchers(int32_t local_client, uint32_t bits) {
  ChangeKeyCatchers(local_client, ~bits, 0);
}

void ResetKeyCatchers() {
  const std::lock_guard lock(catchers.mutex);
  ++catchers.counter;
  catchers.mask = 0;
  catchers.known = false;
}

bool GetKeyCatchers(uint32_t* mask, uint32_t* counter) {
  const std::lock_guard lock(catchers.mutex);
  if (!catchers.known) return false;
  Tell(mask, catchers.mask);
  Tell(counter, catchers.counter);
  return true;
}

}  // namespace zub::input::mnk
