// SDL hands raw motion on only while it holds the pointer itself, but it has the X server report it
// always. So it is read from the server's events as they pass, and so are the keys that are down
// when the focus comes.

#include "x_input.h"

#include <SDL3/SDL.h>
#include <SDL3/SDL_system.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>

#include <bitset>
#include <cstring>
#include <optional>
#include <set>
#include <span>
#include <utility>

namespace platform {
namespace {

// Tablets, touch screens and the pointers of virtual machines report places, not motion.
std::set<int> FindAbsoluteDevices(Display* display) {
  int count = 0;
  XIDeviceInfo* const devices = XIQueryDevice(display, XIAllDevices, &count);
  if (!devices) return {};
  std::set<int> ids;
  for (const XIDeviceInfo& device : std::span(devices, count)) {
    for (const XIAnyClassInfo* info : std::span(device.classes, device.num_classes)) {
      if (info->type != XIValuatorClass) continue;
      const auto* axis = reinterpret_cast<const XIValuatorClassInfo*>(info);
      if (axis->number == 0 && axis->mode == XIModeAbsolute) ids.insert(device.deviceid);
    }
  }
  XIFreeDeviceInfo(devices);
  return ids;
}

std::bitset<256> keys_from_elsewhere;

// The server sends the keys behind each event that brings the focus or the pointer. The codes begin
// at 8. SDL tells nothing of a key that goes up without a repeat since then.
void NoteKeys(const XEvent& event) {
  static int last_type = 0;
  const bool focus_came = std::exchange(last_type, event.type) == FocusIn;
  if (event.type == KeyRelease) keys_from_elsewhere.reset(event.xkey.keycode);
  if (!focus_came || event.type != KeymapNotify) return;
  for (size_t key = 8; key < keys_from_elsewhere.size(); ++key) {
    keys_from_elsewhere[key] = event.xkeymap.key_vector[key / 8] >> key % 8 & 1;
  }
}

bool HandleXEvent(void* user_data, XEvent* event) {
  NoteKeys(*event);
  const XGenericEventCookie& cookie = event->xcookie;
  if (event->type != GenericEvent || !cookie.data) return true;
  static std::optional<std::set<int>> absolute_devices;
  if (cookie.evtype == XI_HierarchyChanged) absolute_devices.reset();
  if (cookie.evtype != XI_RawMotion) return true;

  const auto* raw = static_cast<const XIRawEvent*>(cookie.data);
  if (!absolute_devices) absolute_devices = FindAbsoluteDevices(cookie.display);
  if (absolute_devices->contains(raw->sourceid)) return true;

  // The values stand packed, in the order of the bits that announce them. Axes 0 and 1 are x and y.
  double motion[2] = {};
  const double* value = raw->raw_values;
  for (int axis = 0; axis < 2 && axis < raw->valuators.mask_len * 8; ++axis) {
    if (XIMaskIsSet(raw->valuators.mask, axis)) motion[axis] = *value++;
  }
  static WholeMotion x, y;
  const int32_t dx = x.Add(motion[0]);
  const int32_t dy = y.Add(motion[1]);
  if (dx || dy) reinterpret_cast<RawMotionFunction>(user_data)(dx, dy);
  return true;
}

}  // namespace

bool WentDownElsewhere(uint8_t key) { return keys_from_elsewhere[key]; }

bool WatchRawMotion(RawMotionFunction function) {
  const char* driver = SDL_GetCurrentVideoDriver();
  if (!driver || std::strcmp(driver, "x11") != 0) return false;
  SDL_SetX11EventHook(HandleXEvent, reinterpret_cast<void*>(function));
  return true;
}

}  // namespace platform
