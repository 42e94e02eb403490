#pragma once

#include <cstdint>
#include <memory>

struct SDL_Window;

namespace platform {

// A VkSurfaceKHR for the window; 0 when it cannot be drawn to. The surface needs the connection.
uint64_t CreateVulkanSurface(SDL_Window* window, void* instance, std::shared_ptr<void>* connection);

}  // namespace platform
