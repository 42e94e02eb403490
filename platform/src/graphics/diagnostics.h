// What callers and this device itself do wrong.
#pragma once

#include <vulkan/vulkan.h>

#include <string>
#include <vector>

namespace platform::graphics {

// Tells the debugger why a call fails.
void Explain(const std::string& reason);

// Turns the driver's validation layer on, and passes on what it finds. To be called before the
// process's first factory or device is made. False without the layer.
using ValidationHandler = void (*)(const char* message);
bool ValidateWith(ValidationHandler handler);

// What the instance is made with for the layer; nothing while it is off.
struct Validation {
  std::vector<const char*> layers;
  std::vector<const char*> extensions;
  const void* features = nullptr;
};
Validation WantedValidation();
// Has the handler hear of the new instance.
void BeginValidation(VkInstance instance);

}  // namespace platform::graphics
