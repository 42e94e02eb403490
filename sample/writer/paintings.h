// The game's pictures, painted from noise. Those of surfaces repeat without a seam.
#pragma once

#include "guest/math.h"
#include "writer/picture.h"

namespace sample::writer {

Picture PaintFlagstones();
Picture PaintBricks();
Picture PaintStone();
// The sky all around, from the zenith down to the horizon.
Picture PaintSky();
Picture PaintTarget();
Picture PaintBanner();
Picture PaintSpot();
Picture PaintWhite();

// The direction that the sky's picture shows at this place.
Vec3 SkyDirection(float u, float v);

}  // namespace sample::writer
