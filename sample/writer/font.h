// The game's font, from one of the host's.
#pragma once

#include "engine/assets.h"
#include "writer/picture.h"

namespace sample::writer {

// Fills in all of the font but its texture, and gives the picture for that.
Picture RenderFont(const Bytes& true_type, Font& font);

}  // namespace sample::writer
