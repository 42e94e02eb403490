// A GPU that executes nothing and shows nothing.

#include "zub/graphics/graphics_system.h"

namespace zub::graphics {
namespace {

// Setup reports success, so a caller that checks the status carries on. The later calls drop their
// arguments: no ring buffer is read and no interrupt callback is kept.
class NullGraphicsSystem final : public system::IGraphicsSystem {
 public:
  X_STATUS SetupPresentation(ui::WindowedAppContext*) override { return X_STATUS_SUCCESS; }
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher*, system::KernelState*) override {
    return X_STATUS_SUCCESS;
  }
  void Shutdown() override {}
  // Callers must be ready for null here and from presenter().
  ui::GraphicsProvider* provider() const override { return nullptr; }
  ui::Presenter* presenter() const override { return nullptr; }
  void InitializeShaderStorage(const std::filesystem::path&, uint32_t, bool) override {}
  void ConfigureRingBuffer(uint32_t, uint32_t) override {}
  void ConfigureReadPointerWriteBack(uint32_t, uint32_t) override {}
  void SetInterruptCallback(uint32_t, uint32_t) override {}
};

}  // namespace

// Each call makes a new system, which the caller owns.
std::unique_ptr<system::IGraphicsSystem> MakeGraphicsSystem() {
  return std::make_unique<NullGraphicsSystem>();
}

}  // namespace zub::graphics
