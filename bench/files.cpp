// Reads and look-ups through the virtual file system, beside what the host does for a plain caller.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"

namespace {

using namespace zub::filesystem;

// One pass over the file takes 4096 reads of this size.
constexpr uint32_t kChunk = 64 << 10;
constexpr uint64_t kFileSize = 256 << 20;
constexpr int kFolderSize = 5'000;

// A game folder with one large file and a crowded folder; it goes with the program.
class GameFolder {
 public:
  // Everything is on the disk before the device is made, so the device finds the whole folder
  // whenever it looks.
  GameFolder() : path_(std::filesystem::temp_directory_path() / "zub_bench_files") {
    std::filesystem::create_directories(path_ / "Data");
    std::ofstream large(LargeFile(), std::ios::binary);
    const std::string chunk(kChunk, 'x');
    for (uint64_t size = 0; size < kFileSize; size += kChunk) large << chunk;
    // Each stream is a temporary that closes its file at the end of the statement, so the 5,000
    // files are never open together.
    for (int i = 0; i < kFolderSize; ++i) std::ofstream(path_ / "Data" / Name(i)) << i;

    auto device = std::make_unique<HostPathDevice>("\\Device\\Harddisk0\\Partition1", path_);
    device->Initialize();
    file_system.AddDevice(std::move(device));
    // The target has to be the path the device was mounted with, or names under "game:" would not
    // lead to it.
    file_system.RegisterSymbolicLink("game:", "\\Device\\Harddisk0\\Partition1");
  }
  ~GameFolder() { std::filesystem::remove_all(path_); }

  std::string LargeFile() const { return path_ / "large.bin"; }
  static std::string Name(int i) { return "Level_" + std::to_string(i) + ".bin"; }

  VirtualFileSystem file_system;

 private:
  const std::filesystem::path path_;
};

// Made at the first call and shared by the benchmarks, so the large file is written once. As a
// static it is destroyed when the program exits normally, which removes the folder.
GameFolder& Game() {
  static GameFolder game;
  return game;
}

// The yardstick for GuestRead: the same chunks at the same offsets, straight from the host.
void Pread(benchmark::State& state) {
  const int file = open(Game().LargeFile().c_str(), O_RDONLY);
  std::vector<char> buffer(kChunk);
  for (auto _ : state) {
    for (uint64_t offset = 0; offset < kFileSize; offset += kChunk) {
      benchmark::DoNotOptimize(pread(file, buffer.data(), kChunk, static_cast<off_t>(offset)));
    }
  }
  close(file);
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kFileSize));
}
BENCHMARK(Pread)->Unit(benchmark::kMillisecond);

// The name is in capitals while the host's file is "large.bin", so opening it needs a look-up that
// ignores case. That happens before the loop, and only the reads are timed.
void GuestRead(benchmark::State& state) {
  std::unique_ptr<File> file;
  Game().file_system.OpenFile(nullptr, "game:\\LARGE.BIN", FileDisposition::kOpen,
                              FileAccess::kGenericRead, false, true, &file, nullptr);
  std::vector<char> buffer(kChunk);
  for (auto _ : state) {
    uint32_t read;
    for (uint64_t offset = 0; offset < kFileSize; offset += kChunk) {
      benchmark::DoNotOptimize(file->Read(buffer.data(), kChunk, offset, &read));
    }
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kFileSize));
}
BENCHMARK(GuestRead)->Unit(benchmark::kMillisecond);

void TenThousandLookUps(benchmark::State& state) {
  std::vector<std::string> paths;
  for (int i = 0; i < 10'000; ++i) {
    // 7919 shares no factor with 5,000, so the 10,000 paths name each file twice, and neighbours
    // lie far apart: 0, 2919, 838 and so on. The case differs from that of the host's names here
    // too.
    paths.push_back("game:\\data\\LEVEL_" + std::to_string(i * 7919 % kFolderSize) + ".BIN");
  }
  for (auto _ : state) {
    for (const std::string& path : paths) {
      if (!Game().file_system.ResolvePath(path)) state.SkipWithError("not found");
    }
  }
}
BENCHMARK(TenThousandLookUps)->Unit(benchmark::kMillisecond);

}  // namespace
