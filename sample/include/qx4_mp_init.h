// The recompiled image that the program runs. The sample and the recompiled game bring a header of
// this name each.
#pragma once

#include "zub/guest/function.h"
#include "zub/image/image_info.h"

inline constexpr zub::guest::ImageLayout kImage = {
    .code_base = 0x820C0000,
    .code_size = 0x004ACC09,
    .image_base = 0x82000000,
    .image_size = 0x02360000,
};

inline constexpr char kImagePath[] = "game:\\5-qx4mp_demo.xex";

extern const PPCImageInfo image_info;
