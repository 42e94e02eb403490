// What is noted of every texture that a draw asks for.
#pragma once

#include <cstdint>

#include "d3d9/resources/tracker_state.h"
#include "d3d9/texture_fetch.h"

namespace qx4::d3d9 {

void ReportBind(TrackerState& state, const TextureFetchDesc& fetch, uint32_t sampler);

}  // namespace qx4::d3d9
