// The settings of playing with the keyboard and the mouse. A key's name is the value of its
// binding; "LMB", "RMB" and "MMB" are the mouse's buttons.

#include "zub/input/mnk/flags.h"

// InputSystem::Create adds the driver for keyboard and mouse without looking at this flag.
ZUB_FLAG_BOOL(mnk_mode, false, "Input", "Enable keyboard/mouse controller emulation");
ZUB_FLAG_BOOL(keyboard_passthrough, true, "Input",
              "Pass keyboard events through to XamInputGetKeystroke");
// Slots count from zero as in XInput, so 3 is the fourth controller.
ZUB_FLAG_INT32(mnk_user_index, 0, "Input", "Controller slot (0-3) for MnK").range(0, 3);

// Looking around with the mouse.
ZUB_FLAG_DOUBLE(mnk_sensitivity, 1, "Input", "Mouse sensitivity for right stick").range(0.01, 10);
ZUB_FLAG_BOOL(mnk_raw_mouse, true, "Input",
              "Use raw mouse deltas for captured keyboard/mouse camera look");
ZUB_FLAG_BOOL(mnk_auto_capture_gameplay, true, "Input",
              "Automatically capture the mouse when the game leaves UI input catchers");
// The counterpart of the flag above. They are set separately, so capturing can be automatic while
// releasing is not.
ZUB_FLAG_BOOL(mnk_auto_release_on_key_catcher, true, "Input",
              "Automatically release captured mouse when the game opens UI input catchers");
ZUB_FLAG_BOOL(mnk_native_mouse_look, true, "Input",
              "Feed raw captured mouse deltas into the game's native mouse-look path");
// Separate from mnk_sensitivity, whose help speaks of the right stick, so tuning one path leaves
// the other's setting alone.
ZUB_FLAG_DOUBLE(mnk_native_mouse_sensitivity, 1, "Input",
                "Sensitivity multiplier for native mouse-look deltas")
    .range(0.01, 20);
// The limit holds for one command: of a delta of 400, the default lets at most 250 through at
// once.
ZUB_FLAG_DOUBLE(mnk_native_mouse_max_delta, 250, "Input",
                "Maximum native mouse delta consumed by one game command")
    .range(1, 10000);

// The right stick, made from the motion of the mouse.
ZUB_FLAG_DOUBLE(mnk_mouse_stick_deadzone, 8500, "Input",
                "Base right-stick magnitude applied when raw mouse moves")
    .range(0, 32767);
// At the default, a delta of 12 comes to 33600 and so exceeds 32767, the most that a signed 16-bit
// stick axis can hold, even before the base magnitude is counted.
ZUB_FLAG_DOUBLE(mnk_mouse_stick_scale, 2800, "Input",
                "Raw mouse delta to virtual right-stick scale")
    .range(1, 32767);
// By default the release takes three times as long as the attack, 18 against 6 milliseconds.
// Unlike the attack, it cannot be set to zero.
ZUB_FLAG_DOUBLE(mnk_mouse_stick_hold_ms, 18, "Input",
                "Virtual right-stick fallback release smoothing in milliseconds")
    .range(1, 100);
ZUB_FLAG_DOUBLE(mnk_mouse_stick_smoothing_ms, 6, "Input",
                "Virtual right-stick fallback attack smoothing in milliseconds")
    .range(0, 100);

// In menus, selecting the item under the pointer.
ZUB_FLAG_BOOL(mnk_menu_direct_hover, true, "Input",
              "Set the game menu cursor directly from item hitboxes under the mouse");
ZUB_FLAG_BOOL(mnk_menu_direct_hover_cursor_only, true, "Input",
              "Direct menu hover should only update the game's selected item index");
ZUB_FLAG_BOOL(mnk_menu_direct_hover_carousel, true, "Input",
              "Drive horizontal menu carousels from direct mouse hover hit bands");
// Negative values are allowed and shrink the hitboxes instead of widening them.
ZUB_FLAG_DOUBLE(mnk_menu_direct_hover_padding, 4, "Input",
                "Virtual UI pixels added around menu item hitboxes for direct mouse hover")
    .range(-16, 32);
// This is about D-pad hover as a whole while direct hover is on; the flag after it is only about
// the moments when the pointer is over no item.
ZUB_FLAG_BOOL(mnk_menu_direct_hover_suppress_fallback, true, "Input",
              "When direct menu hover is enabled, ignore legacy D-pad hover emulation unless "
              "direct hover is disabled");
ZUB_FLAG_BOOL(mnk_menu_direct_hover_block_fallback_on_miss, true, "Input",
              "When direct menu hover is enabled, do not fall back to D-pad hover if the mouse is "
              "not currently over a menu item");
// Counted in frames, so the time depends on the frame rate: 5 frames are about 83 milliseconds at
// 60 a second.
ZUB_FLAG_INT32(mnk_menu_direct_hover_fallback_miss_frames, 5, "Input",
               "Direct-hover misses before legacy absolute menu hover is allowed again")
    .range(0, 120);
// At 60 frames a second, the default of 2 delays a change of focus by about 33 milliseconds.
ZUB_FLAG_INT32(mnk_menu_direct_hover_stable_frames, 2, "Input",
               "Frames a direct menu hover candidate must remain stable before focus changes")
    .range(0, 30);

// In menus, moving the selection with the D-pad to where the pointer is.
ZUB_FLAG_BOOL(mnk_menu_horizontal_motion_nav, false, "Input",
              "Allow horizontal mouse movement to emulate D-pad left/right in menus");
ZUB_FLAG_BOOL(mnk_menu_hover_nav, true, "Input",
              "Use absolute mouse position to steer menu selection vertically");
ZUB_FLAG_BOOL(mnk_menu_virtual_cursor, false, "Input",
              "Use an internal virtual cursor for menu hover instead of OS absolute position");
// Of use only together with mnk_menu_virtual_cursor, which is off by default.
ZUB_FLAG_DOUBLE(mnk_menu_virtual_cursor_sensitivity, 1, "Input",
                "Mouse delta scale for the menu virtual cursor")
    .range(0.05, 20);
ZUB_FLAG_BOOL(mnk_menu_virtual_cursor_warp_os, true, "Input",
              "Keep the OS cursor visually pinned to the menu virtual cursor");
ZUB_FLAG_BOOL(mnk_menu_hover_game_viewport, true, "Input",
              "Map menu hover against the centered game viewport instead of the full window");
// Written with decimal points because 16 / 9 in integers would be 1. In a window of 2560 by 1080
// this ratio gives a picture 1920 wide, with 320 pixels left on each side.
ZUB_FLAG_DOUBLE(mnk_menu_hover_viewport_aspect, 16.0 / 9.0, "Input",
                "Aspect ratio used for game-viewport menu hover mapping")
    .range(0.1, 10);
// The unit is the same as that of the rows below: 0.0425 shifts by one whole row at the default
// step.
ZUB_FLAG_DOUBLE(mnk_menu_hover_y_offset, 0, "Input",
                "Normalized vertical calibration offset applied to menu mouse hover")
    .range(-0.25, 0.25);
ZUB_FLAG_DOUBLE(mnk_menu_hover_x_min, 0.2, "Input",
                "Normalized left edge of the menu option hitbox lane")
    .range(0, 1);
// Each range is checked by itself, so whoever changes one edge has to keep the left below the
// right. The defaults leave a lane 0.16 wide.
ZUB_FLAG_DOUBLE(mnk_menu_hover_x_max, 0.36, "Input",
                "Normalized right edge of the menu option hitbox lane")
    .range(0, 1);
ZUB_FLAG_DOUBLE(mnk_menu_hover_first_y, 0.232, "Input",
                "Normalized Y coordinate for the first menu row")
    .range(0, 1);
// Row n is centred at first_y + n * row_step. With the defaults row 2 lies at 0.317, and the last
// of the seven, row 6, at 0.487.
ZUB_FLAG_DOUBLE(mnk_menu_hover_row_step, 0.0425, "Input",
                "Normalized vertical spacing between menu rows")
    .range(0.001, 0.25);
// Half a height, so row 0 reaches from 0.216 to 0.248 by default. Twice this value has to stay
// below the row step, or neighbouring rows overlap; the defaults leave 0.0105 between them.
ZUB_FLAG_DOUBLE(mnk_menu_hover_row_deadzone, 0.016, "Input",
                "Normalized half-height of a selectable menu option hitbox")
    .range(0.001, 0.25);
ZUB_FLAG_BOOL(mnk_menu_hover_clamp_edges, false, "Input",
              "Treat pointer movement beyond menu ends as hovering the nearest end item");
ZUB_FLAG_INT32(mnk_menu_hover_row_count, 7, "Input",
               "Number of vertical menu rows covered by absolute mouse hover")
    .range(1, 32);
// Counts from zero, hence a range up to 31 for at most 32 rows. It has to stay below the row count
// that is set.
ZUB_FLAG_INT32(mnk_menu_hover_initial_row, 0, "Input",
               "Assumed selected row when entering menu mouse mode")
    .range(0, 31);
ZUB_FLAG_BOOL(mnk_menu_hover_reanchor, true, "Input",
              "Re-anchor absolute menu hover after clicks, focus changes, and menu transitions");
// Has to be at least the row count less one, or the far edge is not reached from the other end.
// Seven rows need 6 steps, so the default has one to spare.
ZUB_FLAG_INT32(mnk_menu_hover_reanchor_steps, 7, "Input",
               "D-pad steps used to clamp vertical hover navigation to an edge")
    .range(1, 64);
ZUB_FLAG_BOOL(mnk_menu_click_sync, true, "Input",
              "Move menu selection to the hovered item before sending click/select");
// At 60 frames a second, 12 frames are a fifth of a second.
ZUB_FLAG_INT32(mnk_menu_transition_cooldown_frames, 12, "Input",
               "Frames to wait after menu-changing inputs before syncing hover again")
    .range(0, 120);

// The same in menus whose items lie side by side.
ZUB_FLAG_BOOL(mnk_menu_carousel_hover_nav, true, "Input",
              "Use absolute mouse position to steer horizontal menu carousels");
ZUB_FLAG_DOUBLE(mnk_menu_carousel_y_min, 0.53, "Input",
                "Normalized top edge of the horizontal carousel hover zone")
    .range(0, 1);
ZUB_FLAG_DOUBLE(mnk_menu_carousel_y_max, 0.72, "Input",
                "Normalized bottom edge of the horizontal carousel hover zone")
    .range(0, 1);
ZUB_FLAG_DOUBLE(mnk_menu_carousel_first_x, 0.28, "Input",
                "Normalized X coordinate for the first horizontal carousel item")
    .range(0, 1);
// The three default items are centred at 0.28, 0.50 and 0.72.
ZUB_FLAG_DOUBLE(mnk_menu_carousel_column_step, 0.22, "Input",
                "Normalized horizontal spacing between carousel items")
    .range(0.001, 0.5);
ZUB_FLAG_DOUBLE(mnk_menu_carousel_column_deadzone, 0.105, "Input",
                "Normalized distance from a carousel item center that still counts as hover")
    .range(0.001, 0.5);
ZUB_FLAG_INT32(mnk_menu_carousel_column_count, 3, "Input",
               "Number of horizontal carousel items covered by absolute mouse hover")
    .range(1, 16);
// Counts from zero, so the default of 1 is the middle one of three items.
ZUB_FLAG_INT32(mnk_menu_carousel_initial_column, 1, "Input",
               "Assumed selected column when entering carousel menu mouse mode")
    .range(0, 15);
// Two steps would cross the three default items. A higher column count needs at least that count
// less one.
ZUB_FLAG_INT32(mnk_menu_carousel_reanchor_steps, 8, "Input",
               "D-pad steps used to clamp horizontal carousel hover navigation to an edge")
    .range(1, 64);

// What holds each control of the controller.
ZUB_FLAG_STRING(keybind_a, "Space", "Input/Keybinds/Controller", "A button");
// The defaults from here on are all different, so no key holds two controls. A changed default
// should keep that.
ZUB_FLAG_STRING(keybind_b, "Shift", "Input/Keybinds/Controller", "B button");
ZUB_FLAG_STRING(keybind_x, "R", "Input/Keybinds/Controller", "X button");
ZUB_FLAG_STRING(keybind_y, "E", "Input/Keybinds/Controller", "Y button");
ZUB_FLAG_STRING(keybind_left_trigger, "RMB", "Input/Keybinds/Controller", "Left trigger");
// The triggers and the press of the right stick take up all three mouse buttons that have names.
ZUB_FLAG_STRING(keybind_right_trigger, "LMB", "Input/Keybinds/Controller", "Right trigger");
ZUB_FLAG_STRING(keybind_left_shoulder, "Q", "Input/Keybinds/Controller", "Left shoulder");
ZUB_FLAG_STRING(keybind_right_shoulder, "F", "Input/Keybinds/Controller", "Right shoulder");
ZUB_FLAG_STRING(keybind_lstick_up, "W", "Input/Keybinds/Controller", "Left stick up");
ZUB_FLAG_STRING(keybind_lstick_down, "S", "Input/Keybinds/Controller", "Left stick down");
// The value is the key A on the keyboard. The controller's A button is keybind_a, held with Space.
ZUB_FLAG_STRING(keybind_lstick_left, "A", "Input/Keybinds/Controller", "Left stick left");
ZUB_FLAG_STRING(keybind_lstick_right, "D", "Input/Keybinds/Controller", "Left stick right");
ZUB_FLAG_STRING(keybind_lstick_press, "C", "Input/Keybinds/Controller", "Left stick press");
ZUB_FLAG_STRING(keybind_rstick_press, "MMB", "Input/Keybinds/Controller", "Right stick press");
// The arrow keys serve the D-pad, since W, A, S and D are taken by the left stick.
ZUB_FLAG_STRING(keybind_dpad_up, "Up", "Input/Keybinds/Controller", "D-pad up");
ZUB_FLAG_STRING(keybind_dpad_down, "Down", "Input/Keybinds/Controller", "D-pad down");
ZUB_FLAG_STRING(keybind_dpad_left, "Left", "Input/Keybinds/Controller", "D-pad left");
ZUB_FLAG_STRING(keybind_dpad_right, "Right", "Input/Keybinds/Controller", "D-pad right");
ZUB_FLAG_STRING(keybind_back, "Tab", "Input/Keybinds/Controller", "Back button");
ZUB_FLAG_STRING(keybind_start, "Escape", "Input/Keybinds/Controller", "Start button");
ZUB_FLAG_STRING(keybind_guide, "", "Input/Keybinds/Controller", "Guide button");
