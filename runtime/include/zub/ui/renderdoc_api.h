// Whether the graphics debugger RenderDoc is there. Nothing of it is called: the object's
// existence is the whole answer.
#pragma once

#include <memory>
#include <utility>

#include "zub/ui/host_library.h"

namespace zub::ui {

class RenderDocAPI {
 public:
  // Null when its library cannot be loaded or does not hand out its in-application API.
  static std::unique_ptr<RenderDocAPI> CreateIfConnected();

 private:
  explicit RenderDocAPI(HostLibrary library) : library_(std::move(library)) {}

  HostLibrary library_;
};

}  // namespace zub::ui
