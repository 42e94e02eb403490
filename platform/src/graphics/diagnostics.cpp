/*
 * Connects the Vulkan validation layer to a handler and sends explanations of failed calls to the
 * debugger. The handler pointer is the switch for it all: ValidateWith sets it if the layer is
 * installed, WantedValidation then says what to create the instance with, and BeginValidation
 * hooks up the messages afterwards.
 */
#include "diagnostics.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "platform/debug.h"

namespace platform::graphics {
namespace {

constexpr const char* kValidationLayer = "VK_LAYER_KHRONOS_validation";

// Null means validation is off. It has no lock, so it has to be set before other threads make an
// instance.
ValidationHandler validation_handler = nullptr;

VKAPI_ATTR VkBool32 VKAPI_CALL PassOn(VkDebugUtilsMessageSeverityFlagBitsEXT,
                                      VkDebugUtilsMessageTypeFlagsEXT,
                                      const VkDebugUtilsMessengerCallbackDataEXT* data, void*) {
  // Shaders may write what nothing reads, such as a colour without its target. Newer layers warn.
  const bool is_allowed =
      data->pMessageIdName && std::strstr(data->pMessageIdName, "OutputNotConsumed");
  if (!is_allowed) validation_handler(data->pMessage);
  // VK_FALSE lets the Vulkan call that caused the message go on as usual.
  return VK_FALSE;
}

}  // namespace

void Explain(const std::string& reason) { OutputDebugStringA((reason + "\n").c_str()); }

bool ValidateWith(ValidationHandler handler) {
  uint32_t count = 0;
  // The first call only gets the count, the second fills the list.
  vkEnumerateInstanceLayerProperties(&count, nullptr);
  std::vector<VkLayerProperties> layers(count);
  vkEnumerateInstanceLayerProperties(&count, layers.data());
  const bool found = std::any_of(layers.begin(), layers.end(), [](const auto& layer) {
    return !std::strcmp(layer.layerName, kValidationLayer);
  });
  if (found) validation_handler = handler;
  return found;
}

Validation WantedValidation() {
  // Static, because the result carries a pointer to these structures beyond the end of this
  // function.
  static constexpr VkValidationFeatureEnableEXT kChecks[] = {
      VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT};
  static constexpr VkValidationFeaturesEXT kFeatures{
      .sType = VK_STRUCTURE_TYPE_VALIDATION_FEATURES_EXT,
      .enabledValidationFeatureCount = std::size(kChecks),
      .pEnabledValidationFeatures = kChecks,
  };
  if (!validation_handler) return {};
  return {{kValidationLayer}, {VK_EXT_DEBUG_UTILS_EXTENSION_NAME}, &kFeatures};
}

void BeginValidation(VkInstance instance) {
  if (!validation_handler) return;
  const VkDebugUtilsMessengerCreateInfoEXT messenger{
      .sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_MESSENGER_CREATE_INFO_EXT,
      .messageSeverity = VK_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT |
                         VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT,
      .messageType = VK_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT,
      .pfnUserCallback = PassOn,
  };
  // An extension function, so it has to be looked up through the instance, which must have been
  // created with the extension from WantedValidation.
  const auto create = reinterpret_cast<PFN_vkCreateDebugUtilsMessengerEXT>(
      vkGetInstanceProcAddr(instance, "vkCreateDebugUtilsMessengerEXT"));
  VkDebugUtilsMessengerEXT lives_as_long_as_the_instance;
  create(instance, &messenger, nullptr, &lives_as_long_as_the_instance);
}

}  // namespace platform::graphics
