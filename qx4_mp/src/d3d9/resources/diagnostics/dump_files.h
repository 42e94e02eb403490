// The files of the dumps. Their names are relative to the current folder; the folder in them is
// made when it is missing.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "d3d9/resources/textures/image.h"

namespace qx4::d3d9 {

void WriteDumpFile(const std::string& name, std::span<const uint8_t> bytes);
void WriteBmp(const std::string& name, const RgbaImage& image);

}  // namespace qx4::d3d9
