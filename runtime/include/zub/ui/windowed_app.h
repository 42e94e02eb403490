// The application object, and the program around it.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "platform/window.h"
#include "zub/ui/app_context.h"

namespace zub::ui {

class WindowedApp {
 public:
  virtual ~WindowedApp() = default;
  WindowedApp(const WindowedApp&) = delete;
  WindowedApp& operator=(const WindowedApp&) = delete;

  // On failure the program ends without running its loop.
  virtual bool InitializeApp() = 0;
  // Always called once the loop is over, also after a failed initialisation.
  virtual void DestroyApp() {}

  WindowedAppContext* app_context() const { return app_context_; }
  const std::string& name() const { return name_; }
  const std::string& positional_options_usage() const { return positional_options_usage_; }

  // Gives the command line's arguments without a flag to the declared names, in order.
  void TakePositionalArguments(const std::vector<std::string>& arguments);
  const std::map<std::string, std::string>& options() const { return options_; }

 protected:
  WindowedApp(WindowedAppContext* app_context, std::string name,
              std::string positional_options_usage)
      : app_context_(app_context),
        name_(std::move(name)),
        positional_options_usage_(std::move(positional_options_usage)) {}

  void DeclarePositionalOption(std::string name) {
    positional_option_names_.push_back(std::move(name));
  }

 private:
  WindowedAppContext* const app_context_;
  const std::string name_;
  const std::string positional_options_usage_;
  std::vector<std::string> positional_option_names_;
  std::map<std::string, std::string> options_;
};

using AppCreator = std::unique_ptr<WindowedApp> (*)(WindowedAppContext& app_context);
using DesktopOpener = std::function<std::unique_ptr<platform::Desktop>(std::string* error)>;

// The whole program, on the process's main thread. Its result is the exit code.
int RunWindowedApp(int argc, char** argv, AppCreator create_app,
                   const DesktopOpener& open_desktop = platform::Desktop::Open);

}  // namespace zub::ui
