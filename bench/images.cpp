// Loading an executable image of the size that games have.

#include <benchmark/benchmark.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "image_writer/image_writer.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/image/image_loader.h"
#include "zub/memory/memory.h"

namespace {

using namespace zub;
using runtime::executable::Compression;

// Builds a synthetic 37 MiB executable, writes it to a temporary folder with the compression that
// the benchmark's argument names, and times loading it through the guest's file system. All
// preparation comes before the loop.
constexpr uint32_t kImageSize = 37 << 20;

// Instructions resemble each other, and a third of a program's memory starts empty.
image_writer::Image GameImage() {
  image_writer::Image image;
  image.bytes.resize(kImageSize);
  // The fixed seed gives the same image in every run, so that compressed sizes and times can be
  // compared.
  std::mt19937 random(1);
  for (size_t i = 0x10000; i < kImageSize / 3 * 2; i += 4) {
    // The top bit is fixed; six random bits land in 21 to 26 and eight in 3 to 10.
    const uint32_t word = 0x80000000 | (random() % 64) << 21 | random() % 256 << 3;
    StoreBig<uint32_t>(&image.bytes[i], word);
  }
  return image;
}

void LoadImage(benchmark::State& state) {
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / "zub_bench_images";
  std::filesystem::create_directories(folder);
  const image_writer::Bytes file =
      WriteImage(GameImage(), {.compression = static_cast<Compression>(state.range(0))});
  // The stream is a temporary: it closes at the end of the statement, before anything loads the
  // file.
  std::ofstream(folder / "game.xex", std::ios::binary)
      .write(reinterpret_cast<const char*>(file.data()), static_cast<std::streamsize>(file.size()));

  memory::Memory memory;
  filesystem::VirtualFileSystem file_system;
  auto device = std::make_unique<filesystem::HostPathDevice>("game:", folder);
  // After SkipWithError the loop runs no iteration, and the folder is still removed.
  if (!memory.Initialize() || !device->Initialize()) state.SkipWithError("no memory or no folder");
  file_system.AddDevice(std::move(device));
  const auto load = runtime::MakeGuestImageLoader({&memory, &file_system, nullptr});
  for (auto _ : state) {
    // Freed at the end of each iteration, within the timing, so two images never exist at once.
    std::unique_ptr<runtime::GuestImage> image;
    if (XFailed(load("game:\\game.xex", &image))) state.SkipWithError("not loaded");
  }
  std::filesystem::remove_all(folder);
}
BENCHMARK(LoadImage)
    ->ArgName("compression")
    ->Arg(runtime::executable::kUncompressed)
    ->Arg(runtime::executable::kLzx)
    ->Unit(benchmark::kMillisecond);

}  // namespace
