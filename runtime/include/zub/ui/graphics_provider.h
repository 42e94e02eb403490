// The host's graphics device, as the application sees it: the maker of what paints into a window.
#pragma once

#include <functional>
#include <memory>

namespace zub::ui {

class ImmediateDrawer;
class Presenter;

// Called on the thread whose present found the device gone.
using HostGpuLossCallback = std::function<void(bool caused_by_this_program, bool on_ui_thread)>;

class GraphicsProvider {
 public:
  virtual ~GraphicsProvider() = default;

  // Both answer null on failure. What they make has to be destroyed before the provider.
  virtual std::unique_ptr<Presenter> BuildPresenter(HostGpuLossCallback on_gpu_loss) = 0;
  virtual std::unique_ptr<ImmediateDrawer> BuildImmediateDrawer() = 0;

  // Whether the processor draws, for want of a graphics card.
  virtual bool DrawsOnProcessor() const = 0;
};

}  // namespace zub::ui
