#include "sample/data.h"

#include <numbers>

#include "qx4_mp_init.h"
#include "zub/core/endian.h"

namespace sample {

void WriteImageData(uint8_t* image) {
  const auto write = [image](uint32_t address, auto... values) {
    uint8_t* place = image + (address - kImage.image_base);
    ((zub::StoreBig<decltype(values)>(place, values), place += sizeof(values)), ...);
  };
  write(kOperationTable, 0x820C0054u, 0x820C005Cu, 0x820C0064u);
  write(kCircleTable, 0x820C02B0u, 0x820C02D0u);
  write(kSquareTable, 0x820C02F0u, 0x820C0300u);
  write(kScalableCircleTable, 0x820C02E8u);
  write(kPi, std::numbers::pi);
}

}  // namespace sample
