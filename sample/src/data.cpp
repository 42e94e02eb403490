/*
 * Writes the constants that the sample's program reads into its image: tables, texts and file
 * names, at fixed guest addresses and in big-endian order. The image must come in its full size
 * and zeroed, since neither gaps nor the zeros that end texts are written.
 */
#include "sample/data.h"

#include <algorithm>
#include <numbers>
#include <string_view>

#include "qx4_mp_init.h"
#include "zub/core/endian.h"

namespace sample {
namespace {

// Each value takes the bytes of its own type and the next follows at once, so the argument types
// set the layout.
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
    std::ranges::copy(text, at(address));
  };
  write_text(kStartedText, "sample: %s has started\n");
  write_text(kWorkersText, "sample: %u threads counted to %u\n");
  write_text(kObjectsText, "sample: %u kinds of objects were waited for\n");
  write_text(kGreetingText, "sample: %s\n");
  write_text(kProgressText, "sample: this is run %u\n");
  write_text(kFramesText, "sample: %u frames were played\n");
  write_text(kFinishedText, "sample: finished\n");
  write_text(kKernelName, "xboxkrnl.exe");
  write_text(kDelayName, "KeDelayExecutionThread");

  // Three words, a counted string of 2 + 2 + 4 bytes and its text follow each other, hence the 12
  // and the 8.
  const auto write_file = [&](uint32_t address, std::string_view path) {
    constexpr uint32_t kIgnoreCase = 0x40;
    const uint32_t name = address + 12;
    const uint32_t text = name + 8;
    const auto length = static_cast<uint16_t>(path.size());
    Write(at(address), 0u, name, kIgnoreCase);
    Write(at(name), length, length, text);
    write_text(text, path);
  };
  write_file(kGreetingFile, "game:\\data\\greeting.txt");
  write_file(kProgressFile, "save:\\progress.dat");
  write_file(kFramesFile, "game:\\data\\frames.dat");
  // Negative times count from now, in units of 100 ns: this is 16 ms.
  Write(at(kFrameTime), int64_t{-160'000});
}

}  // namespace sample
