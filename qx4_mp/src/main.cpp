#include "zub/ui/window.h"
#include "zub/ui/windowed_app.h"

namespace {

// The window alone, until there is a console to run.
class WindowOnlyApp final : public zub::ui::WindowedApp, public zub::ui::WindowListener {
 public:
  explicit WindowOnlyApp(zub::ui::WindowedAppContext& context)
      : WindowedApp(&context, "qx4_mp", "") {}

  bool InitializeApp() override {
    window_ = zub::ui::Window::Make(app_context(), "Dravenholt", 1280, 720);
    window_->AttachListener(this);
    return window_->Open();
  }
  void DestroyApp() override { window_.reset(); }
  void OnClosing(zub::ui::UIEvent&) override { app_context()->QuitUILoop(); }

 private:
  std::unique_ptr<zub::ui::Window> window_;
};

}  // namespace

int main(int argc, char** argv) {
  return zub::ui::RunWindowedApp(
      argc, argv,
      [](zub::ui::WindowedAppContext& context) -> std::unique_ptr<zub::ui::WindowedApp> {
        return std::make_unique<WindowOnlyApp>(context);
      });
}
