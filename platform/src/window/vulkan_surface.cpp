// A graphics driver reads the X server's answers in threads of its own, and takes events with them
// that wait for somebody else. On SDL's connection these are the ones that SDL sleeps for: the
// event loop would miss its wake-ups. So the driver gets a connection of its own.

#include "vulkan_surface.h"

#include <SDL3/SDL.h>
#include <SDL3/SDL_vulkan.h>
#include <X11/Xlib.h>
#include <vulkan/vulkan_core.h>
// Needs the two headers above.
#include <vulkan/vulkan_xlib.h>

namespace platform {
namespace {

VkSurfaceKHR CreateXSurface(::Window window, Display* display, VkInstance instance) {
  const auto find =
      reinterpret_cast<PFN_vkGetInstanceProcAddr>(SDL_Vulkan_GetVkGetInstanceProcAddr());
  const auto create = reinterpret_cast<PFN_vkCreateXlibSurfaceKHR>(
      find ? find(instance, "vkCreateXlibSurfaceKHR") : nullptr);
  const VkXlibSurfaceCreateInfoKHR info{
      .sType = VK_STRUCTURE_TYPE_XLIB_SURFACE_CREATE_INFO_KHR, .dpy = display, .window = window};
  VkSurfaceKHR surface = VK_NULL_HANDLE;
  if (create) create(instance, &info, nullptr, &surface);
  return surface;
}

}  // namespace

uint64_t CreateVulkanSurface(SDL_Window* window, void* instance,
                             std::shared_ptr<void>* connection) {
  const auto vulkan = static_cast<VkInstance>(instance);
  const SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  auto* const sdl_display = static_cast<Display*>(
      SDL_GetPointerProperty(properties, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr));
  VkSurfaceKHR surface = VK_NULL_HANDLE;
  if (!sdl_display) {
    SDL_Vulkan_CreateSurface(window, vulkan, nullptr, &surface);
  } else if (Display* const display = XOpenDisplay(DisplayString(sdl_display))) {
    *connection = std::shared_ptr<void>(
        display, [](void* opened) { XCloseDisplay(static_cast<Display*>(opened)); });
    const auto id = SDL_GetNumberProperty(properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0);
    surface = CreateXSurface(id, display, vulkan);
  }
  return reinterpret_cast<uint64_t>(surface);
}

}  // namespace platform
