// The program with the sample game on a computer of its own, and its user.
#pragma once

#include <gmock/gmock.h>

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "eventually.h"
#include "text_files.h"
#include "x_server.h"

namespace zub::test {

// A software driver on a busy machine takes seconds for a frame, and longer for the first.
inline constexpr std::chrono::minutes kPatience(10);

inline constexpr char kNativeRenderer[] = "--qx4_d3d9=true";

struct Size {
  int width, height;
};
inline constexpr Size kSmallest = {640, 480};
inline constexpr Size kOfReferences = {1280, 720};

// The program in a folder of its own, where its settings and saves stay, with a display. Its user
// has set no name, and the environment does not say what the machine is called.
class Computer {
 public:
  explicit Computer(const std::string& user, XServer::Place place = XServer::Place::kMachine)
      : folder_(std::filesystem::absolute(user)), display_(user + ".display.log", place) {
    std::filesystem::create_directory(folder_);
    std::error_code on_another_disk;
    std::filesystem::create_hard_link(PROGRAM, folder_ / "qx4_mp", on_another_disk);
    if (on_another_disk) std::filesystem::copy_file(PROGRAM, folder_ / "qx4_mp");
    // The software driver does not free the last shader that it has compiled, nor D-Bus all that it
    // has read.
    WriteText(folder_ / "leaks", "leak:libvulkan_lvp.so\nleak:libLLVM\nleak:libdbus-1.so\n");
  }

  void Start(const std::string& commands, Size size, std::vector<std::string> flags = {}) {
    const std::string folder = folder_;
    const std::string log = fmt::format("{}/{}.log", folder, ++start_count_);
    flags.insert(
        flags.begin(),
        {"env", "-u", "HOSTNAME", "-u", "COMPUTERNAME", "DISPLAY=" + display_.name(),
         "LSAN_OPTIONS=suppressions=" + folder + "/leaks", folder + "/qx4_mp",
         "--game_data_root=" SAMPLE_GAME, "--user_data_root=" + folder + "/user",
         "--log_file=" + log, fmt::format("--qx4_internal_resolution_width={}", size.width),
         fmt::format("--qx4_internal_resolution_height={}", size.height), "--cl=" + commands});
    program_.emplace(flags, log);
  }

  // False when the program ends first.
  template <class Condition>
  bool Await(Condition condition, std::chrono::seconds patience = kPatience) {
    bool holds = false;
    Eventually(
        [&] {
          // The program needs the processors.
          std::this_thread::sleep_for(std::chrono::milliseconds(250));
          const bool has_ended = program_->HasEnded();
          holds = condition();
          return holds || has_ended;
        },
        patience);
    return holds;
  }

  std::string Log() const { return program_->Output(); }
  std::optional<Thumbnail> Look() const { return display_.LookAtWindow(); }
  void Resize(Size size) const { display_.ResizeWindow(size.width, size.height); }
  void Act(const std::string& commands) const { display_.Act(commands); }

  // Both answer the exit code.
  int AwaitEnd() {
    const int exit_code = program_->Wait();
    EXPECT_THAT(Log(), testing::Not(testing::ContainsRegex(R"(\[(error|critical)\])")));
    return exit_code;
  }
  int Close() {
    display_.CloseWindow();
    return AwaitEnd();
  }

 private:
  const std::filesystem::path folder_;
  XServer display_;
  std::optional<ChildProcess> program_;
  int start_count_ = 0;
};

}  // namespace zub::test
