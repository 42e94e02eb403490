// Writes the sample's game folder: the executable image and the files that the program reads.
//
//   write_sample_game <folder>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string_view>

#include "image_writer/image_writer.h"
#include "qx4_mp_init.h"
#include "sample/data.h"
#include "zub/core/endian.h"
#include "zub/core/text.h"
#include "zub/system/title_variables.h"

namespace {

constexpr uint32_t kTitleId = 0x5A550001;
constexpr uint32_t kEntryPoint = 0x820C1000;  // zub_Main
constexpr uint32_t kTlsSlots = 64;
constexpr uint32_t kFrames = 3600;

constexpr uint32_t kReadOnlyData = 0x40000040;
constexpr uint32_t kWritableData = 0xC0000040;
constexpr uint32_t kCode = 0x60000020;

image_writer::Image SampleImage() {
  image_writer::Image image;
  image.base = kImage.image_base;
  // The bytes start as zeros, and the size has to be set first, because WriteImageData gets only a
  // pointer and cannot tell where the image ends.
  image.bytes.resize(kImage.image_size);
  sample::WriteImageData(image.bytes.data());
  image.entry_point = kEntryPoint;
  image.title_id = kTitleId;
  image.stack_size = 0x40000;
  image.tls = {.slot_count = kTlsSlots};
  // The first two sections adjoin: 0x82010000 plus 0x10000 is where .data starts.
  image.sections = {{".rdata", 0x82010000, 0x10000, kReadOnlyData},
                    {".data", 0x82020000, 0x10000, kWritableData},
                    {".text", kImage.code_base, kImage.code_size, kCode}};
  image.imports = {
      {"xboxkrnl.exe", zub::system::kLoadedImageName.ordinal, sample::kLoadedImageNameImport}};
  return image;
}

bool WriteFile(const std::filesystem::path& path, const void* data, size_t size) {
  std::ofstream file(path, std::ios::binary);
  file.write(static_cast<const char*>(data), static_cast<std::streamsize>(size));
  // The flush pushes out what is still buffered, so that a full disk shows in the result too. A
  // file that did not open fails here as well.
  return file.flush().good();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: %s <folder>\n", argv[0]);
    return 2;
  }
  const std::filesystem::path folder = argv[1];
  std::error_code error;
  // The error goes unread, because a folder that is missing makes the writes into it fail. One
  // that exists already is no error.
  std::filesystem::create_directories(folder / "data", error);

  const image_writer::Bytes image =
      image_writer::WriteImage(SampleImage(), {.compression = zub::runtime::executable::kLzx});
  const std::string_view file_name = zub::FileNameOf(kImagePath);
  constexpr std::string_view kGreeting = "Hello from the game folder.";
  zub::be_u32 frames{};
  // Stored with the high byte first: 3600 is 0x0E10, so the file holds 00 00 0E 10.
  frames = kFrames;
  // The first failure stops the rest, and files already written stay.
  if (WriteFile(folder / file_name, image.data(), image.size()) &&
      WriteFile(folder / "data/greeting.txt", kGreeting.data(), kGreeting.size()) &&
      WriteFile(folder / "data/frames.dat", &frames, sizeof(frames))) {
    return 0;
  }
  std::fprintf(stderr, "%s cannot be written\n", folder.c_str());
  return 1;
}
