/*
 * Runs the platform window code on SDL's dummy video driver, so no display is needed. Tests push
 * hand-made SDL events into the queue, and WaitEvent turns them into calls of HandleWindowEvent,
 * which the fixture collects in events_. TakeEvents uses a wake as an end marker and hands over
 * what has gathered by then. The last two tests need no window: one breaks long lines, the other
 * reads icons.
 */
#include <SDL3/SDL.h>
#include <gmock/gmock.h>
#include <png.h>

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "icon.h"
#include "message_box.h"
#include "platform/virtual_keys.h"
#include "platform/window.h"

namespace platform {
namespace {

using Kind = WindowEvent::Kind;
using Outcome = Desktop::Outcome;
using testing::ElementsAre;

class DesktopTest : public testing::Test, protected WindowEventHandler {
 protected:
  DesktopTest() {
    // SDL reads this when its video part starts, so it has to be set before Desktop::Open.
    setenv("SDL_VIDEO_DRIVER", "dummy", 1);
    std::string error;
    desktop_ = Desktop::Open(&error);
    window_ = desktop_->MakeWindow("test", {640, 480}, this);
    window_->Show();
    SDL_Window** const windows = SDL_GetWindows(nullptr);
    id_ = SDL_GetWindowID(windows[0]);
    SDL_free(windows);
    TakeEvents();
  }
  // Since events_ is declared after window_, it would be destroyed first. Resetting here ends the
  // window while the handler and its list are still whole, and before desktop_ goes.
  ~DesktopTest() override { window_.reset(); }

  void HandleWindowEvent(const WindowEvent& event) override {
    events_.push_back(event);
    // The window goes away inside its own callback, so its delivery code must not use it once this
    // returns.
    if (event.kind == Kind::kCloseRequested) window_.reset();
  }

  void Push(SDL_Event event) {
    // The window ID sits at the same offset in the SDL event types pushed here, so writing it
    // through event.window serves keys, text, mouse and drops alike.
    event.window.windowID = id_;
    SDL_PushEvent(&event);
  }

  // Everything up to the wake.
  std::vector<WindowEvent> TakeEvents() {
    desktop_->Wake();
    while (desktop_->WaitEvent() != Outcome::kWoken) {
    }
    return std::exchange(events_, {});
  }
  std::vector<Kind> TakeKinds() {
    std::vector<Kind> kinds;
    for (const WindowEvent& event : TakeEvents()) kinds.push_back(event.kind);
    return kinds;
  }

  std::unique_ptr<Desktop> desktop_;
  std::unique_ptr<Window> window_;
  std::vector<WindowEvent> events_;
  SDL_WindowID id_;
};

// The layout's key decides where it has a virtual key, otherwise the place does: '&' on the 1 key
// gives '1', and Cyrillic U+044F on the Z key gives 'Z'. The keypad depends on Num Lock: without
// it, 7 becomes VK_HOME.
TEST_F(DesktopTest, NamesKeysByLayoutAndPlace) {
  struct {
    SDL_Scancode place;
    SDL_Keycode key;
    SDL_Keymod mod;
    uint16_t virtual_key;
  } const cases[] = {
      {SDL_SCANCODE_A, SDLK_A, 0, 'A'},
      {SDL_SCANCODE_Q, SDLK_A, 0, 'A'},               // a French keyboard
      {SDL_SCANCODE_M, SDLK_COMMA, 0, VK_OEM_COMMA},  // likewise
      {SDL_SCANCODE_1, SDLK_AMPERSAND, 0, '1'},       // likewise
      {SDL_SCANCODE_Z, 0x44F, 0, 'Z'},                // a Russian one
      {SDL_SCANCODE_0, SDLK_0, 0, '0'},
      {SDL_SCANCODE_GRAVE, SDLK_GRAVE, 0, VK_OEM_3},
      {SDL_SCANCODE_RSHIFT, SDLK_RSHIFT, SDL_KMOD_SHIFT, VK_SHIFT},
      {SDL_SCANCODE_F10, SDLK_F10, 0, VK_F1 + 9},
      {SDL_SCANCODE_F24, SDLK_F24, 0, VK_F1 + 23},
      {SDL_SCANCODE_KP_7, SDLK_KP_7, SDL_KMOD_NUM, VK_NUMPAD0 + 7},
      {SDL_SCANCODE_KP_0, SDLK_KP_0, SDL_KMOD_NUM, VK_NUMPAD0},
      {SDL_SCANCODE_KP_7, SDLK_KP_7, 0, VK_HOME},
      {SDL_SCANCODE_KP_0, SDLK_KP_0, 0, VK_INSERT},
      {SDL_SCANCODE_KP_PERIOD, SDLK_KP_PERIOD, 0, VK_DELETE},
  };
  for (const auto& test : cases) {
    SDL_Event event{};
    event.type = SDL_EVENT_KEY_DOWN;
    event.key = {.type = SDL_EVENT_KEY_DOWN,
                 .scancode = test.place,
                 .key = test.key,
                 .mod = test.mod,
                 .down = true};
    Push(event);
    const auto events = TakeEvents();
    ASSERT_EQ(events.size(), 1u);
    EXPECT_EQ(events[0].key, test.virtual_key) << SDL_GetScancodeName(test.place);
    EXPECT_EQ(events[0].shift, test.mod == SDL_KMOD_SHIFT);
    EXPECT_FALSE(events[0].was_down);
  }
}

// The character follows from place and modifiers: Ctrl+C gives 3, since 'C' is 67 and 67 - 64 = 3.
// Keys that write nothing, such as Delete or the keypad's 7 without Num Lock, give 0.
TEST_F(DesktopTest, TellsWhatAKeyGives) {
  struct {
    SDL_Scancode place;
    SDL_Keymod mod;
    char16_t character;
  } const cases[] = {
      {SDL_SCANCODE_A, 0, u'a'},
      {SDL_SCANCODE_A, SDL_KMOD_LSHIFT, u'A'},
      {SDL_SCANCODE_1, SDL_KMOD_RSHIFT | SDL_KMOD_NUM, u'!'},
      {SDL_SCANCODE_C, SDL_KMOD_LCTRL, 3},
      {SDL_SCANCODE_KP_7, SDL_KMOD_NUM, u'7'},
      {SDL_SCANCODE_KP_7, 0, 0},
      {SDL_SCANCODE_KP_ENTER, 0, 13},
      {SDL_SCANCODE_DELETE, 0, 0},
      {SDL_SCANCODE_F1, 0, 0},
  };
  for (const auto& test : cases) {
    Push({.key = {
              .type = SDL_EVENT_KEY_DOWN, .scancode = test.place, .mod = test.mod, .down = true}});
    EXPECT_EQ(TakeEvents().at(0).character, test.character) << SDL_GetScancodeName(test.place);
  }
}

TEST_F(DesktopTest, DeliversCharactersAsUtf16) {
  SDL_Event event{};
  event.type = SDL_EVENT_TEXT_INPUT;
  // U+1F600 needs a surrogate pair: less 0x10000 it is 0xF600, whose upper ten bits 0x3D give
  // 0xD83D and lower ten 0x200 give 0xDE00. Return comes without a text event, yet its key event
  // must yield 13.
  event.text.text = "a\u00E9\U0001F600";
  Push(event);
  event = {};
  event.type = SDL_EVENT_KEY_DOWN;
  event.key.scancode = SDL_SCANCODE_RETURN;
  event.key.down = true;
  Push(event);
  std::vector<uint16_t> units;
  for (const WindowEvent& character : TakeEvents()) {
    if (character.kind == Kind::kCharacter) units.push_back(character.key);
  }
  EXPECT_THAT(units, ElementsAre('a', 0xE9, 0xD83D, 0xDE00, 13));
}

TEST_F(DesktopTest, DeliversTheMouse) {
  const uint8_t buttons[] = {SDL_BUTTON_LEFT, SDL_BUTTON_RIGHT, SDL_BUTTON_MIDDLE, SDL_BUTTON_X1,
                             SDL_BUTTON_X2};
  SDL_Event event{};
  event.type = SDL_EVENT_MOUSE_MOTION;
  Push(event);
  TakeEvents();
  for (const uint8_t button : buttons) {
    event = {};
    event.type = SDL_EVENT_MOUSE_BUTTON_DOWN;
    event.button.button = button;
    event.button.down = true;
    event.button.x = 7;
    Push(event);
  }
  uint8_t expected = 0;
  for (const WindowEvent& event : TakeEvents()) {
    // Left, right, middle, X1 and X2 count as 1 to 5, which is not SDL's order; there the middle
    // one is 2.
    EXPECT_EQ(event.button, ++expected);
    EXPECT_EQ(event.x, 7);
  }
  EXPECT_EQ(expected, 5);

  event = {};
  event.type = SDL_EVENT_MOUSE_WHEEL;
  event.wheel.y = -2;
  Push(event);
  event = {};
  event.type = SDL_EVENT_MOUSE_MOTION;
  // Fractions carry over: 1.5 is delivered as 1 with 0.5 kept, and the next 1.5 makes 2. Each
  // motion brings a moved and a raw event, hence five with the wheel, whose -2 notches become -2 *
  // 120.
  event.motion.xrel = 1.5;
  Push(event);
  Push(event);
  const auto events = TakeEvents();
  ASSERT_EQ(events.size(), 5u);
  EXPECT_EQ(events[0].wheel, -240);
  EXPECT_EQ(events[1].kind, Kind::kMouseMoved);
  EXPECT_EQ(events[2].kind, Kind::kRawMouseMoved);
  EXPECT_EQ(events[2].x, 1);
  EXPECT_EQ(events[4].x, 2);
}

TEST_F(DesktopTest, HearsOfButtonsAfterThePointerHasLeft) {
  SDL_Event event{};
  event.type = SDL_EVENT_WINDOW_MOUSE_LEAVE;
  Push(event);
  event = {};
  event.type = SDL_EVENT_MOUSE_BUTTON_UP;
  event.button.button = SDL_BUTTON_LEFT;
  // Push would fill in the window's ID, so it is not used here.
  SDL_PushEvent(&event);  // for no window
  EXPECT_THAT(TakeKinds(), ElementsAre(Kind::kMouseLeft, Kind::kMouseUp));
}

TEST_F(DesktopTest, IsWokenThroughAFullQueue) {
  SDL_Event event{};
  event.type = SDL_EVENT_MOUSE_MOTION;
  // SDL_PushEvent returns false once the queue has no room. The wake must get through all the
  // same, and ahead of the waiting motions.
  while (SDL_PushEvent(&event)) {
  }
  desktop_->Wake();
  EXPECT_EQ(desktop_->WaitEvent(), Outcome::kWoken);
}

// One event per drop: the next SDL_EVENT_DROP_BEGIN makes the file after it count as a first one
// again.
TEST_F(DesktopTest, DeliversTheFirstOfTheDroppedFiles) {
  for (int drop = 0; drop < 2; ++drop) {
    SDL_Event event{};
    event.type = SDL_EVENT_DROP_BEGIN;
    Push(event);
    for (const char* file : {"/first", "/second"}) {
      event.type = SDL_EVENT_DROP_FILE;
      event.drop.data = file;
      Push(event);
    }
  }
  const auto events = TakeEvents();
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(events[1].path, "/first");
}

TEST_F(DesktopTest, PaintsOnceWhenNothingElseIsLeft) {
  // Two requests from another thread merge into one paint. They are made before the move is
  // pushed, yet the paint comes after it, as painting waits for the queue to empty.
  std::thread([&] {
    window_->RequestPaint();
    window_->RequestPaint();
  }).join();
  SDL_Event event{};
  event.type = SDL_EVENT_WINDOW_MOVED;
  Push(event);
  while (events_.size() < 2) desktop_->WaitEvent();
  EXPECT_THAT(TakeKinds(), ElementsAre(Kind::kMoved, Kind::kPaint));
}

TEST_F(DesktopTest, HasNoSizeOutOfSightAndGetsItsFrameBack) {
  int repeats = 0;
  window_->SetFrameRepeater([&] { ++repeats; });
  SIZE size;
  SDL_HideWindow(SDL_GetWindowFromID(id_));
  EXPECT_THAT(TakeKinds(), testing::Contains(Kind::kResized));
  // While hidden, the window has a size of 0, but NormalClientSize keeps the 640 it will return
  // to.
  EXPECT_TRUE(window_->GetClientSize(&size) && size.cx == 0);
  EXPECT_EQ(window_->NormalClientSize().cx, 640);

  SDL_ShowWindow(SDL_GetWindowFromID(id_));
  SDL_Event event{};
  event.type = SDL_EVENT_WINDOW_EXPOSED;
  Push(event);
  EXPECT_THAT(TakeKinds(), testing::Contains(Kind::kResized));
  EXPECT_TRUE(window_->GetClientSize(&size) && size.cx == 640);
  EXPECT_GT(repeats, 0);
}

TEST_F(DesktopTest, TimersFireOnceAndCanBeMoved) {
  using Clock = std::chrono::steady_clock;
  const auto begin = Clock::now();
  window_->StartTimer(1);
  // Replaces the first timer instead of adding one, so nothing may fire after 1 ms. The check
  // below allows 29 ms for the 30.
  window_->StartTimer(30);
  while (events_.empty()) desktop_->WaitEvent();
  EXPECT_GE(Clock::now() - begin, std::chrono::milliseconds(29));
  window_->StartTimer(1);
  window_->StopTimer();
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  EXPECT_THAT(TakeKinds(), ElementsAre(Kind::kTimer));
}

TEST_F(DesktopTest, EndsWithItsWindows) {
  std::thread waker([&] { desktop_->Wake(); });
  EXPECT_EQ(desktop_->WaitEvent(), Outcome::kWoken);
  waker.join();
  // The host asks the program to end: first the windows, then the loop.
  raise(SIGTERM);
  while (window_) EXPECT_EQ(desktop_->WaitEvent(), Outcome::kDelivered);
  // With a window open, the signal led to a close request, and the handler dropped the window.
  // With none left, a quit event ends the loop, and WaitEvent still returns kQuit after that.
  SDL_Event event{};
  event.type = SDL_EVENT_QUIT;
  SDL_PushEvent(&event);
  Outcome outcome;
  while ((outcome = desktop_->WaitEvent()) == Outcome::kDelivered) {
  }
  EXPECT_EQ(outcome, Outcome::kQuit);
  desktop_->Quit();
  EXPECT_EQ(desktop_->WaitEvent(), Outcome::kQuit);
}

TEST(MessageBox, BreaksLongLinesAtGapsAndWithinPaths) {
  // A line holds 80 characters: 39 + 1 + 39 + 1 fill it, and the gap stays at its end. The umlauts
  // text is 80 characters but 82 bytes, so counting bytes would break it too early.
  const std::string word(39, 'w'), umlauts = "\u00fc" + word + word + "\u00fc";
  const std::pair<std::string, std::string> cases[] = {
      {"short\n" + word, "short\n" + word},
      {word + ' ' + word + ' ' + word, word + ' ' + word + " \n" + word},
      {word + '/' + word + '/' + word, word + '/' + word + "/\n" + word},
      {umlauts + "\u00fc", umlauts + "\n\u00fc"},
  };
  for (const auto& [text, broken] : cases) EXPECT_EQ(BreakLines(text), broken);
}

TEST(WindowIcon, IsAPngOrADib) {
  const uint32_t red = 0xFF0000FF;  // as bytes: red, green, blue, alpha
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  image.width = image.height = 1;
  image.format = PNG_FORMAT_RGBA;
  std::vector<uint8_t> png(1000);
  png_alloc_size_t size = png.size();
  ASSERT_TRUE(png_image_write_to_memory(&image, png.data(), &size, 0, &red, 0, nullptr));
  png.resize(size);

  // A header, one pixel of 32 bits, one row of the mask.
  std::vector<uint8_t> dib(48);
  // The height of 2 in byte 8 covers the pixel row and the mask row. The pixel starts at byte 40
  // in the order blue, green, red, alpha, so bytes 42 and 43 make it opaque red.
  dib[0] = 40;
  dib[4] = 1;
  dib[8] = 2;
  dib[12] = 1;
  dib[14] = 32;
  dib[42] = dib[43] = 0xFF;

  for (const auto& icon : {png, dib}) {
    SDL_Surface* surface = LoadIcon(icon.data(), icon.size());
    ASSERT_TRUE(surface);
    uint8_t r = 0, g = 0, b = 0, a = 0;
    EXPECT_TRUE(surface->w == 1 && surface->h == 1);
    EXPECT_TRUE(SDL_ReadSurfacePixel(surface, 0, 0, &r, &g, &b, &a));
    EXPECT_THAT((std::vector<int>{r, g, b, a}), ElementsAre(255, 0, 0, 255));
    SDL_DestroySurface(surface);
    // Cut to less than half, both formats must be refused, down to a length of 0; for the DIB that
    // is less than its 40-byte header.
    for (size_t length = 0; length < icon.size() / 2; ++length) {
      EXPECT_FALSE(LoadIcon(icon.data(), length)) << length;
    }
  }
}

}  // namespace
}  // namespace platform
