/*
 * Obtains the RenderDoc interface if its library can be loaded, and returns null otherwise.
 */
#include "zub/ui/renderdoc_api.h"

#include "zub/core/log.h"

namespace zub::ui {
namespace {

constexpr int kApiVersion = 10000;  // 1.0.0

}  // namespace

std::unique_ptr<RenderDocAPI> RenderDocAPI::CreateIfConnected() {
  HostLibrary library;
  int (*get_api)(int version, void** functions) = nullptr;
  void* functions = nullptr;
  // The checks must keep this order, since each uses what the one before it obtained.
  if (!library.Load(platform::kRenderDocLibrary) || !library.GetProc("RENDERDOC_GetAPI", get_api) ||
      !get_api(kApiVersion, &functions) || !functions) {
    return nullptr;
  }
  ZUB_INFO(Core, "RenderDoc API initialized");
  return std::unique_ptr<RenderDocAPI>(new RenderDocAPI(std::move(library)));
}

}  // namespace zub::ui
