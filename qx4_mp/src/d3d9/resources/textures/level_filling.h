// Fills the levels of a staging texture as a plan says.
#pragma once

#include <cstdint>
#include <functional>

#include "d3d9/resources/textures/decode_plan.h"
#include "d3d9/resources/textures/locked_level.h"
#include "d3d9/resources/tracker_state.h"

namespace qx4::d3d9 {

void FillLevel(Rows destination, const uint8_t* source, const GuestLevel& level,
               const DecodePlan& plan, TrackerState& state);
// Applies the fetch's swizzle to texels that were only copied.
void ReorderComponents(Rows destination, const GuestLevel& level, const DecodePlan& plan);

// Whether the texture has not been streamed in yet: then it is grey, without any alpha.
bool DecodedToNothing(ConstRows base, const DecodePlan& plan);

// An observer sees each level from 1 on, when it is filled. `image` is what a built level was
// encoded from.
using LevelObserver = std::function<void(uint32_t level, ConstRows filled, const RgbaImage* image)>;

void BuildMipChain(StagedImage image, const DecodePlan& plan, ConstRows base,
                   const LevelObserver& observer = nullptr);
void FillGuestChain(StagedImage image, const DecodePlan& plan, const uint8_t* source,
                    TrackerState& state, const LevelObserver& observer);

}  // namespace qx4::d3d9
