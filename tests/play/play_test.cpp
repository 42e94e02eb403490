// The program as a user starts it, with the sample game: on a display, with each renderer.

#include <gmock/gmock.h>

#include <filesystem>

#include "eventually.h"
#include "player_places.h"
#include "recorded_sound.h"
#include "x_server.h"

namespace zub::test {
namespace {

namespace fs = std::filesystem;

using testing::HasSubstr;
using testing::Not;

// A software driver on a busy machine takes seconds for a frame, and longer for the first.
constexpr std::chrono::minutes kPatience(10);

constexpr char kNativeRenderer[] = "--qx4_d3d9=true";

struct Size {
  int width, height;
};
constexpr Size kSmallest = {640, 480};
constexpr Size kOfReferences = {1280, 720};

// The program in a folder of its own, where its settings and saves stay, with a display. Its user
// has set no name, and the environment does not say what the machine is called.
class Computer {
 public:
  explicit Computer(const std::string& user, XServer::Place place = XServer::Place::kMachine)
      : folder_(fs::absolute(user)), display_(user + ".display.log", place) {
    fs::create_directory(folder_);
    std::error_code on_another_disk;
    fs::create_hard_link(PROGRAM, folder_ / "qx4_mp", on_another_disk);
    if (on_another_disk) fs::copy_file(PROGRAM, folder_ / "qx4_mp");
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
  bool Await(Condition condition) {
    bool holds = false;
    Eventually(
        [&] {
          // The program needs the processors.
          std::this_thread::sleep_for(std::chrono::milliseconds(250));
          const bool has_ended = program_->HasEnded();
          holds = condition();
          return holds || has_ended;
        },
        kPatience);
    return holds;
  }

  std::string Log() const { return program_->Output(); }
  std::optional<Thumbnail> Look() const { return display_.LookAtWindow(); }
  void Resize(Size size) const { display_.ResizeWindow(size.width, size.height); }

  // Both answer the exit code.
  int AwaitEnd() {
    const int exit_code = program_->Wait();
    EXPECT_THAT(Log(), Not(testing::ContainsRegex(R"(\[(error|critical)\])")));
    return exit_code;
  }
  int Close() {
    display_.CloseWindow();
    return AwaitEnd();
  }

 private:
  const fs::path folder_;
  XServer display_;
  std::optional<ChildProcess> program_;
  int start_count_ = 0;
};

struct Renderer {
  const char* name;
  std::vector<std::string> flags;
  int tolerance;
};

void PrintTo(const Renderer& renderer, std::ostream* out) { *out << renderer.name; }

class Play : public testing::TestWithParam<Renderer> {};

TEST_P(Play, TheTourAndComeBack) {
  Computer computer("Ada");
  RecordedSound::Begin("sound");
  computer.Start("+tour", kSmallest, GetParam().flags);
  std::vector<Thumbnail> views;
  ASSERT_TRUE(computer.Await([&] {
    const std::optional<Thumbnail> view = computer.Look();
    if (view && (views.empty() || !IsNear(*view, views.back(), 40))) views.push_back(*view);
    return computer.Log().find("sample: finished") != std::string::npos;
  }));
  ASSERT_EQ(computer.AwaitEnd(), 0);
  EXPECT_GE(views.size(), 4u);
  EXPECT_THAT(computer.Log(), HasSubstr("the match ends with 4 hits"));
  const RecordedSound sound("sound");
  EXPECT_GT(sound.seconds(), 2);
  EXPECT_GE(sound.CountBursts(0.1), 4);

  // With the settings, the save and the shaders that the first start has left.
  computer.Start("+tour +set com_stopFrame 122", kOfReferences);
  const Thumbnail reference = ReadReference("arena");
  const auto shows_the_arena = [&] {
    testing::AssertionResult is_shown = testing::AssertionFailure() << "There is no window";
    computer.Await([&] {
      if (const auto view = computer.Look()) {
        is_shown = IsNear(*view, reference, GetParam().tolerance);
      }
      return static_cast<bool>(is_shown);
    });
    return is_shown;
  };
  EXPECT_TRUE(shows_the_arena());
  computer.Resize({640, 360});
  EXPECT_TRUE(shows_the_arena());
  EXPECT_THAT(computer.Log(), HasSubstr("the best score is 4"));
  EXPECT_EQ(computer.Log().find("D3D9 owns the window") != std::string::npos,
            !GetParam().flags.empty());
  EXPECT_EQ(computer.Close(), 0);
}

INSTANTIATE_TEST_SUITE_P(, Play,
                         testing::Values(Renderer{"Emulated", {}, 5},
                                         Renderer{"Native", {kNativeRenderer}, 10}),
                         testing::PrintToStringParamName());

using PlayTogether = OwnNetworkTest;

TEST_F(PlayTogether, EachWithARendererOfItsOwn) {
  std::optional<Computer> host, guest;
  for (const char* address : {"10.77.0.2", "10.77.0.3"}) AddHost(address);
  {
    const OnHost there("10.77.0.2");
    host.emplace("Ada", XServer::Place::kOwnHost);
    host->Start("+set net_showPlayers 1 +host +stroll", kSmallest);
  }
  {
    const OnHost there("10.77.0.3");
    guest.emplace("Bob", XServer::Place::kOwnHost);
    guest->Start("+set net_showPlayers 1 +join +stroll", kSmallest, {kNativeRenderer});
  }
  EXPECT_TRUE(host->Await([&] { return HasMoved("User", host->Log()); }));
  EXPECT_TRUE(guest->Await([&] { return HasMoved("User", guest->Log()); }));
  EXPECT_EQ(host->Close(), 0);
  EXPECT_EQ(guest->Close(), 0);
}

}  // namespace
}  // namespace zub::test
