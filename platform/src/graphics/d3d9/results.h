// How calls answer.
#pragma once

#include <string>

#include "platform/d3d9.h"

namespace platform::d3d9 {

HRESULT Refuse(std::string reason);

// Gives the caller a reference to an object, if there is one.
template <class Class, class Interface>
HRESULT HandOut(ComPtr<Class> object, Interface** result) {
  *result = object.Detach();
  return *result ? D3D_OK : D3DERR_NOTFOUND;
}

}  // namespace platform::d3d9
