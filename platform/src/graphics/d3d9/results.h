// How calls answer.
#pragma once

#include <string>

#include "graphics/diagnostics.h"
#include "platform/d3d9.h"

namespace platform::d3d9 {

inline HRESULT Refuse(const std::string& reason) {
  graphics::Explain(reason);
  return D3DERR_INVALIDCALL;
}

// Gives the caller a reference to an object, if there is one.
template <class Class, class Interface>
HRESULT HandOut(ComPtr<Class> object, Interface** result) {
  *result = object.Detach();
  return *result ? D3D_OK : D3DERR_NOTFOUND;
}

}  // namespace platform::d3d9
