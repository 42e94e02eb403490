// Listing a thousand saved games, beside reading their header files.

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "bare_runtime.h"
#include "guest_kernel.h"
#include "zub/system/content_packages.h"
#include "zub/system/user_profile.h"

namespace {

using zub::system::xam::kSavedGameContent;
using zub::system::xam::XCONTENT_RECORD;

// Times the listing of saved games through the guest's content calls, against opening and reading
// as many files directly. Both benchmarks share one Saves object, which writes the folders and
// headers to a temporary folder when it is first asked for. ReadHeaderFiles follows the paths it
// collected, while ListSaves opens, reads and closes an enumerator in each iteration.
constexpr uint32_t kSaveCount = 1000;

// The saved games, which are deleted when the program ends.
struct Saves {
  Saves() {
    const uint64_t xuid = guest.kernel_state->user_profile()->xuid();
    // The user's id becomes 16 hexadecimal digits: 0x1234 gives 0000000000001234/00000000.
    const std::filesystem::path title = runtime.folder / fmt::format("{:016X}/00000000", xuid);
    std::filesystem::create_directories(title / "Headers/00000001");
    for (uint32_t i = 0; i < kSaveCount; ++i) {
      std::filesystem::create_directories(title / fmt::format("00000001/save_{}", i));
      headers.push_back(title / fmt::format("Headers/00000001/save_{}.header", i));
      // The stream is a temporary, so the file is written and closed by the end of the statement.
      // Its size is the one that ReadHeaderFiles reads.
      std::ofstream(headers.back()) << std::string(sizeof(XCONTENT_RECORD), 0);
    }
  }
  ~Saves() { std::filesystem::remove_all(runtime.folder); }

  static Saves& Get() {
    // Built on the first call, which both benchmarks make ahead of their loops, so the setup is
    // not timed.
    static Saves saves;
    return saves;
  }

  // Has to stay ahead of guest, which is constructed with its address; the folder is set by then.
  struct Runtime : zub::test::BareRuntime {
    Runtime() { folder = std::filesystem::temp_directory_path() / "zub_bench_saves"; }
  } runtime;
  zub::test::GuestKernel guest{&runtime};
  std::vector<std::string> headers;
};

void ReadHeaderFiles(benchmark::State& state) {
  const Saves& saves = Saves::Get();
  XCONTENT_RECORD record;
  for (auto _ : state) {
    for (const std::string& header : saves.headers) {
      const int file = open(header.c_str(), O_RDONLY);
      benchmark::DoNotOptimize(read(file, &record, sizeof(record)));
      close(file);
    }
  }
}
BENCHMARK(ReadHeaderFiles)->Unit(benchmark::kMillisecond);

void ListSaves(benchmark::State& state) {
  zub::test::GuestKernel& guest = Saves::Get().guest;
  const auto handle = guest.New<zub::be_u32>();
  const auto count = guest.New<zub::be_u32>();
  const auto items = guest.New<uint8_t>(kSaveCount * sizeof(zub::system::xam::XCONTENT_DATA));
  for (auto _ : state) {
    guest.CallHere("XamContentCreateEnumerator", 0, 0, kSavedGameContent, 0, kSaveCount, 0, handle);
    guest.CallHere("XamEnumerate", *handle, 0, items, 0, count);
    guest.CallHere("NtClose", *handle);
  }
  // The count is that of the last iteration. An incomplete list would look faster than it is, so
  // it is reported as an error.
  if (*count != kSaveCount) state.SkipWithError("saves are missing");
}
BENCHMARK(ListSaves)->Unit(benchmark::kMillisecond);

}  // namespace
