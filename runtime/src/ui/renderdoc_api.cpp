#include "zub/ui/renderdoc_api.h"

#include "zub/core/log.h"

namespace zub::ui {
namespace {

constexpr int kApiVersion = 10000;  // 1.0.0

using GetApiFunction = int (*)(int version, void** functions);

}  // namespace

std::unique_ptr<RenderDocAPI> RenderDocAPI::CreateIfConnected() {
  HostLibrary library;
  if (!library.Load(u"renderdoc.dll")) return nullptr;
  const auto get_api = library.GetProc<GetApiFunction>("RENDERDOC_GetAPI");
  void* functions = nullptr;
  if (!get_api || !get_api(kApiVersion, &functions) || !functions) return nullptr;
  ZUB_INFO(Core, "RenderDoc API initialized");
  return std::unique_ptr<RenderDocAPI>(new RenderDocAPI(std::move(library)));
}

}  // namespace zub::ui
