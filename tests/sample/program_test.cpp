#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "guest_program.h"
#include "zub/core/log_capture.h"
#include "zub/core/log_config.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/export_tables.h"
#include "zub/system/kernel_state.h"

namespace zub {
namespace {

constexpr uint32_t kMain = 0x820C1000;

TEST(Sample, PrintsCountsWithThreadsAndKeepsASaveFile) {
  test::GuestProgram program;
  runtime::ExportTableSet export_tables;
  filesystem::VirtualFileSystem file_system;
  std::filesystem::create_directories("game/data");
  std::filesystem::create_directories("save");
  std::ofstream("game/data/greeting.txt") << "hello";
  for (const std::string name : {"game", "save"}) {
    auto device = std::make_unique<filesystem::HostPathDevice>("\\Device\\" + name, name, false);
    ASSERT_TRUE(device->Initialize());
    file_system.AddDevice(std::move(device));
    file_system.RegisterSymbolicLink(name + ":", "\\Device\\" + name);
  }
  system::KernelState kernel_state({.memory = &program.memory,
                                    .function_dispatcher = &program.dispatcher,
                                    .export_tables = &export_tables,
                                    .file_system = &file_system});
  const auto sink = std::make_shared<LogCaptureSink>();
  sink->set_pattern("%v");
  AddLogSink(sink);

  // Twice, as a second start of the program would find it.
  for (int run = 0; run < 2; ++run) {
    const auto thread =
        system::MakeObject<system::XThread>(&kernel_state, 0x10000, 0, kMain, 0, 0, true, true);
    ASSERT_EQ(thread->Create(), X_STATUS_SUCCESS);
    EXPECT_EQ(thread->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
    program.memory.ZeroGuest(sample::kWorkerCount, 4);
  }

  std::vector<CapturedLogEntry> entries;
  sink->Snapshot(entries);
  std::vector<std::string> printed;
  for (const CapturedLogEntry& entry : entries) {
    if (const size_t at = entry.text.find("sample: "); at != std::string::npos) {
      printed.push_back(entry.text.substr(at + 8));
    }
  }
  EXPECT_THAT(printed, testing::ElementsAre("(null) has started", "4 threads counted to 4000",
                                            "hello", "this is run 1", "finished",
                                            "(null) has started", "4 threads counted to 4000",
                                            "hello", "this is run 2", "finished"));
}

}  // namespace
}  // namespace zub
