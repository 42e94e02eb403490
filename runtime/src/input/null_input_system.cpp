// No controllers.

#include "zub/input/input_system.h"

namespace zub::input {
namespace {

class NullInputSystem final : public system::IInputSystem {
 public:
  X_STATUS Setup() override { return X_STATUS_SUCCESS; }
  void Shutdown() override {}
  void AttachWindow(ui::Window*) override {}
  // The callback is dropped, so it is not called from here.
  void SetInputActiveCallback(std::function<bool()>) override {}
};

}  // namespace

// The argument makes no difference: both values give the same system, whose setup succeeds.
std::unique_ptr<system::IInputSystem> MakeInputSystem(bool) {
  return std::make_unique<NullInputSystem>();
}

}  // namespace zub::input
