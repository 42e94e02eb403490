// Copies between textures and surfaces. The recorder is locked and open.
#pragma once

#include "d3d9/texture_objects.h"

namespace platform::d3d9 {

HRESULT Update(Recorder& recorder, const Texture& source, Texture& target);
// Null stands for all of a surface.
HRESULT Stretch(Recorder& recorder, const Surface& source, const RECT* source_rectangle,
                const Surface& target, const RECT* target_rectangle, D3DTEXTUREFILTERTYPE filter);
HRESULT ReadBack(Recorder& recorder, const Surface& source, const Surface& target);

}  // namespace platform::d3d9
