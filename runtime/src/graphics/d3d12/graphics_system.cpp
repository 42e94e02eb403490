/*
 * Plugs Direct3D 12 into the backend-neutral graphics system: a free factory makes the system
 * object, whose overrides then supply the provider and the command processor.
 */
#include "zub/graphics/d3d12/graphics_system.h"

#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::graphics {

std::unique_ptr<system::IGraphicsSystem> MakeGraphicsSystem() {
  return std::make_unique<d3d12::D3D12GraphicsSystem>();
}

namespace d3d12 {

// Shut down here, so that the threads end while the object is still whole.
D3D12GraphicsSystem::~D3D12GraphicsSystem() { Shutdown(); }

bool D3D12GraphicsSystem::IsAvailable() { return ui::d3d12::D3D12Provider::ProbeD3D12Library(); }

// The command processor may be null, in which case a fixed name stands in. The cast holds because
// MakeCommandProcessor makes no other type.
std::string D3D12GraphicsSystem::DescribeBackend() const {
  const auto* processor = static_cast<const D3D12CommandProcessor*>(command_processor());
  return processor ? processor->DescribeBackend() : "Direct3D 12";
}

std::unique_ptr<ui::GraphicsProvider> D3D12GraphicsSystem::MakeProvider(bool /*for_presentation*/) {
  return ui::d3d12::D3D12Provider::MakeInitialized();
}

std::unique_ptr<CommandProcessor> D3D12GraphicsSystem::MakeCommandProcessor() {
  return std::make_unique<D3D12CommandProcessor>(this, kernel_state());
}

}  // namespace d3d12
}  // namespace zub::graphics
