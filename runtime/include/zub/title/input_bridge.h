// What the keyboard-and-mouse driver and the title's overrides tell each other.
//
// Any thread may call these, also before the driver exists and after it is gone. Results that are
// asked for through pointers may be left out with null.
#pragma once

#include <cstdint>

namespace zub::input::mnk {

// Motion of the mouse that waits for the title's own mouse look.
void AccumulateNativeMouseLookDelta(int32_t dx, int32_t dy);
// False, with nothing written, when there is none.
bool ConsumeNativeMouseLookDelta(float* x, float* y);
void ClearNativeMouseLookDelta();

// Where the mouse points in the title's menus. The counter tells one position from the next.
inline constexpr float kMenuWidth = 640;
inline constexpr float kMenuHeight = 480;
void SetMenuPointer(float x, float y, bool valid);
void ClearMenuPointer();
// False, with nothing written, when it points nowhere.
bool GetMenuPointer(float* x, float* y, uint32_t* counter);

// Notes that the title has found an item at the position with this counter.
void SetMenuDirectHoverItem(uint32_t counter);
void ClearMenuDirectHoverItem();
bool IsMenuDirectHoverItem(uint32_t counter);

// The title's key catchers: not 0 while its menus or its console take the input. Only those of
// local client 0 count.
void SetKeyCatchers(int32_t local_client, uint32_t mask);
void AddKeyCatchers(int32_t local_client, uint32_t bits);
void RemoveKeyCatchers(int32_t local_client, uint32_t bits);
void ResetKeyCatchers();
// False, with nothing written, until the title has told its key catchers. The counter grows with
// each change.
bool GetKeyCatchers(uint32_t* mask, uint32_t* counter);

}  // namespace zub::input::mnk
