// The console's GPU on a Direct3D 12 device.
#pragma once

#include <memory>
#include <string>

#include "zub/graphics/graphics_system.h"

namespace zub::graphics::d3d12 {

// Fits Direct3D 12 into the general graphics system through two overridden factories, whose
// unique_ptr results pass ownership to the caller.
class D3D12GraphicsSystem final : public GraphicsSystem {
 public:
  ~D3D12GraphicsSystem() override;

  // Static, so it can be asked before a system is made.
  static bool IsAvailable();

  std::string DescribeBackend() const override;

 private:
  std::unique_ptr<ui::GraphicsProvider> MakeProvider(bool for_presentation) override;
  std::unique_ptr<CommandProcessor> MakeCommandProcessor() override;
};

}  // namespace zub::graphics::d3d12
