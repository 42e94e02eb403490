/*
 * Writes the sample's constant tables, texts and file records into a guest image, turning each
 * guest address into a place in the buffer by subtracting the image base.
 */
#include "sample/data.h"

#include <algorithm>
#include <numbers>
#include <string_view>

#include "qx4_mp_init.h"
#include "zub/core/endian.h"

namespace sample {
namespace {

// Packs the values big-endian and without padding. The type of each argument sets its width, so it
// must match the guest's field.
template <class... Values>
void Write(uint8_t* place, Values... values) {
  ((zub::StoreBig<Values>(place, values), place += sizeof(values)), ...);
}

}  // namespace

void WriteImageData(uint8_t* image) {
  const auto at = [image](uint32_t address) { return image + (address - kImage.image_base); };
  Write(at(kOperationTable), 0x820C0054u, 0x820C005Cu, 0x820C0064u);
  Write(at(kCircleTable), 0x820C02B0u, 0x820C02D0u);
  Write(at(kSquareTable), 0x820C02F0u, 0x820C0300u);
  Write(at(kScalableCircleTable), 0x820C02E8u);
  Write(at(kPi), std::numbers::pi);

  const auto write_text = [&](uint32_t address, std::string_view text) {
    // No ending zero is copied; the byte after a text keeps what the image held.
    std::ranges::copy(text, at(address));
  };
  write_text(kStartedText, "sample: %s has started\n");
  write_text(kWorkersText, "sample: %u threads counted to %u\n");
  write_text(kObjectsText, "sample: %u kinds of objects were waited for\n");
  write_text(kGreetingText, "sample: %s\n");

  constexpr std::string_view kPath = "game:\\data\\greeting.txt";
  constexpr uint32_t kIgnoreCase = 0x40;
  // Three 32-bit words take 12 bytes. The name takes 2 + 2 + 4 = 8, both lengths being 23, and the
  // text follows.
  constexpr uint32_t kName = kGreetingFile + 12;
  constexpr uint32_t kText = kName + 8;
  Write(at(kGreetingFile), 0u, kName, kIgnoreCase);
  Write(at(kName), uint16_t{kPath.size()}, uint16_t{kPath.size()}, kText);
  write_text(kText, kPath);
  Write(at(kPause), int64_t{-160'000});
}

}  // namespace sample
