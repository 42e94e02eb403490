// The main window on a scripted desktop, made as the program makes it, in a program of its own.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "scripted_desktop.h"
#include "zub/ui/window.h"
#include "zub/ui/windowed_app.h"

namespace zub::test {

class WindowFixture : public testing::Test {
 protected:
  void Run(std::function<void()> test_body) {
    body_ = std::move(test_body);
    App::test = this;
    char name[] = "test";
    char* arguments[] = {name, nullptr};
    ui::RunWindowedApp(
        1, arguments,
        [](ui::WindowedAppContext& context) -> std::unique_ptr<ui::WindowedApp> {
          return std::make_unique<App>(context);
        },
        [this](std::string*) {
          auto made = std::make_unique<ScriptedDesktop>();
          desktop = made.get();
          if (prepare) prepare();
          return made;
        });
  }

  ScriptedWindow& host() { return *desktop->window; }

  void Resize(SIZE size) {
    host().size = size;
    host().Send(platform::WindowEvent::Kind::kResized);
  }

  // Delivers the paint that was asked for, as the desktop would. False when none was.
  bool DeliverPaint() {
    if (!host().paint_requests.exchange(0)) return false;
    host().Send(platform::WindowEvent::Kind::kPaint);
    return true;
  }

  std::function<void()> prepare;  // before there is a window
  ScriptedDesktop* desktop = nullptr;
  std::unique_ptr<ui::Window> window;

 private:
  class App : public ui::WindowedApp {
   public:
    explicit App(ui::WindowedAppContext& context) : WindowedApp(&context, "test", "") {}
    bool InitializeApp() override {
      test->window = ui::Window::Make(app_context(), "test", 1280, 720);
      test->body_();
      test->window.reset();
      return false;
    }
    static inline WindowFixture* test;
  };

  std::function<void()> body_;
};

}  // namespace zub::test
