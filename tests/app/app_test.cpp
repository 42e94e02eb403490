// The whole program with the sample as its title, on a scripted desktop.

#include <gmock/gmock.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <thread>

#include "platform/virtual_keys.h"
#include "qx4_mp_init.h"
#include "scripted_desktop.h"
#include "scripted_presenter.h"
#include "set_flag.h"
#include "text_files.h"
#include "zub/app/zub_app.h"
#include "zub/core/host_files.h"
#include "zub/core/log_config.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/system/audio_system.h"
#include "zub/system/content_packages.h"
#include "zub/system/graphics_system.h"
#include "zub/system/input_system.h"
#include "zub/system/kernel_state.h"
#include "zub/ui/graphics_provider.h"

namespace zub {
namespace {

using test::ScriptedDesktop;
using testing::ElementsAre;
using testing::HasSubstr;
using Kind = platform::WindowEvent::Kind;

// Everything that happens, in order, whichever thread it happens on.
class Record {
 public:
  void operator()(std::string step) {
    std::lock_guard lock(mutex_);
    steps_.push_back(std::move(step));
  }
  // Gives a copy, so that a test can look through it while other threads go on adding steps.
  std::vector<std::string> steps() {
    std::lock_guard lock(mutex_);
    return steps_;
  }
  void Clear() {
    std::lock_guard lock(mutex_);
    steps_.clear();
  }

 private:
  std::mutex mutex_;
  std::vector<std::string> steps_;
};

// The fakes are made deep inside the program and reach the running test's record through this. App
// sets it before Run makes any of them.
Record* record;

// Tells three cases apart: no window at all, a window with a surface, and a window that has none
// at the moment.
class TestPresenter final : public test::ScriptedPresenter {
  void AttachWindowSurfaceFromUIThread(ui::Window* window, ui::Surface* surface) override {
    (*record)(!window ? "presenter: detached" : surface ? "presenter: surface" : "presenter: none");
  }
};

class TestDrawer final : public test::CountingDrawer {
 public:
  ~TestDrawer() override { (*record)("drawer gone"); }

 private:
  void DetachFromPresenter() override { (*record)("drawer detached"); }
  void AttachToPresenter() override { (*record)("drawer attached"); }
};

// Stands in for the graphics system and is its own provider, so one object makes the presenter and
// the drawers. It draws nothing and only notes the calls whose order the tests check.
class TestGraphics final : public system::IGraphicsSystem, private ui::GraphicsProvider {
 public:
  // Static, because a test has to choose before the program makes the object.
  static inline bool has_gpu = true;

  ~TestGraphics() override { (*record)("graphics gone"); }
  X_STATUS SetupPresentation(ui::WindowedAppContext*) override {
    (*record)("graphics: presentation");
    // The presenter is there before SetupGuestGpu is called, so a start without a GPU still has
    // one to take down.
    presenter_ = BuildPresenter(nullptr);
    return X_STATUS_SUCCESS;
  }
  X_STATUS SetupGuestGpu(runtime::FunctionDispatcher*, system::KernelState*) override {
    (*record)("graphics: gpu");
    return has_gpu ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
  }
  void Shutdown() override { (*record)("graphics: shutdown"); }
  // The interface asks a const method for a provider that can be changed. The base is private, so
  // only the class itself can make this conversion.
  ui::GraphicsProvider* provider() const override { return const_cast<TestGraphics*>(this); }
  ui::Presenter* presenter() const override { return presenter_.get(); }
  void InitializeShaderStorage(const std::filesystem::path&, uint32_t, bool) override {
    (*record)("graphics: shader storage");
  }
  void ConfigureRingBuffer(uint32_t, uint32_t) override {}
  void ConfigureReadPointerWriteBack(uint32_t, uint32_t) override {}
  void SetInterruptCallback(uint32_t, uint32_t) override {}

 private:
  bool DrawsOnProcessor() const override { return false; }
  std::unique_ptr<ui::Presenter> BuildPresenter(ui::HostGpuLossCallback) override {
    return std::make_unique<TestPresenter>();
  }
  std::unique_ptr<ui::ImmediateDrawer> BuildImmediateDrawer() override {
    return std::make_unique<TestDrawer>();
  }

  std::unique_ptr<ui::Presenter> presenter_;
};

// Notes its start and end, and turns every client away, so no audio callback ever reaches the
// title.
class TestAudio final : public system::IAudioSystem {
 public:
  X_STATUS Setup(system::KernelState*) override {
    (*record)("audio: setup");
    return X_STATUS_SUCCESS;
  }
  void Shutdown() override { (*record)("audio: shutdown"); }
  X_STATUS RegisterClient(uint32_t, uint32_t, const std::function<void(uint32_t)>&) override {
    return X_STATUS_UNSUCCESSFUL;
  }
  void UnregisterClient(uint32_t) override {}
  void SubmitFrame(uint32_t, uint32_t) override {}
  system::IXmaDecoder* xma_decoder() override { return nullptr; }
};

constexpr X_RESULT kNoPad = X_ERROR_DEVICE_NOT_CONNECTED;

// Behaves as if no controller were connected: each query about one gets the same answer.
class TestInput final : public system::IInputSystem {
 public:
  void SetOverlayOpen(bool) override {}
  X_RESULT GetCapabilities(uint32_t, uint32_t, X_INPUT_CAPABILITIES*) override { return kNoPad; }
  X_RESULT GetState(uint32_t, X_INPUT_STATE*) override { return kNoPad; }
  X_RESULT SetState(uint32_t, const X_INPUT_VIBRATION*) override { return kNoPad; }
  X_RESULT GetKeystroke(uint32_t, uint32_t, X_INPUT_KEYSTROKE*) override { return kNoPad; }
  X_STATUS Setup() override {
    (*record)("input: setup");
    return X_STATUS_SUCCESS;
  }
  void Shutdown() override { (*record)("input: shutdown"); }
  void AttachWindow(ui::Window*) override { (*record)("input: window"); }
  // Asks the callback once, at the moment it is set, and does not keep it. The recorded step shows
  // what it said then.
  void SetInputActiveCallback(std::function<bool()> is_active) override {
    (*record)(is_active() ? "input: active" : "input: inactive");
  }
};

// A title whose hooks write themselves down, and do more where a test wants it.
class TestTitle final : public ZubApp {
 public:
  // By the name of the hook. They are static since Run makes the title itself, and they stay from
  // one Run to the next. The key "resume" belongs to no hook: its mere presence makes
  // OnResolvePaths hold the start back.
  static inline std::map<std::string, std::function<void(TestTitle&)>> reactions;
  // What OnResolvePaths was given when it held the start back; the test calls it later from its
  // script.
  static inline ResumeCallback resume;

  explicit TestTitle(ui::WindowedAppContext& context) : ZubApp(&context, "test", image_info, "") {
    // Arguments without a dash fill these in order. One that is not given does not appear among
    // the options.
    DeclarePositionalOption("first");
    DeclarePositionalOption("second");
  }
  ~TestTitle() override { Hook("~"); }

  using ZubApp::runtime;
  using ZubApp::window;

 private:
  void Hook(const std::string& name) {
    (*record)(name);
    const auto reaction = reactions.find(name);
    if (reaction != reactions.end()) reaction->second(*this);
  }

  void OnConfigurePaths(PathConfig& paths) override {
    // Lies in the folder that is current at the start, so a test that changes folders also changes
    // its settings.
    paths.config_path = std::filesystem::current_path() / "test.toml";
    Hook("OnConfigurePaths");
  }
  void OnPostInitLogging() override { Hook("OnPostInitLogging"); }
  void OnPreSetup(RuntimeConfig& config) override {
    // The graphics system is handed over ready-made, while sound and input are only made when the
    // runtime calls their factories.
    config.graphics_system = std::make_unique<TestGraphics>();
    config.audio_system_factory = [](runtime::FunctionDispatcher*) {
      return std::make_unique<TestAudio>();
    };
    config.input_system_factory = [](bool) { return std::make_unique<TestInput>(); };
    Hook("OnPreSetup");
  }
  void OnConfigureFonts(ImFontAtlas*) override { Hook("OnConfigureFonts"); }
  void OnImGuiDrawerReady(ui::ImGuiDrawer*) override { Hook("OnImGuiDrawerReady"); }
  std::optional<PathConfig> OnResolvePaths(const PathConfig& paths,
                                           ResumeCallback resume_callback) override {
    Hook("OnResolvePaths");
    // No paths means that the start waits until someone calls the callback. Otherwise the paths go
    // back as they came.
    if (!reactions.count("resume")) return paths;
    resume = std::move(resume_callback);
    return std::nullopt;
  }
  void GetEntryModulePath(std::string& path) override {
    // Records the path that the program suggests before replacing it with the sample's own.
    Hook("GetEntryModulePath " + path);
    path = kImagePath;
  }
  void OnPostLoadXex() override { Hook("OnPostLoadXex"); }
  void OnPostConstructRuntime() override { Hook("OnPostConstructRuntime"); }
  void LaunchModule() override {
    // The note comes after the base's call and still before OnPreLaunchModule in the record: the
    // call only queues the launch.
    ZubApp::LaunchModule();
    Hook("launch queued");
  }
  void OnPreLaunchModule() override { Hook("OnPreLaunchModule"); }
  void OnMainThreadCreated(system::XThread*) override { Hook("OnMainThreadCreated"); }
  void OnMainThreadExited(system::XThread*) override { Hook("OnMainThreadExited"); }
  void OnPreDestroy() override { Hook("OnPreDestroy"); }
};

// Runs the program in the current folder, with a copy of the sample in "game". The copy fails over
// existing files, so each test has to begin in a folder that has none.
class App : public testing::Test {
 protected:
  App() {
    record = &record_;
    std::filesystem::copy(SAMPLE_GAME, "game", std::filesystem::copy_options::recursive);
  }

  void QuitAfterOneFrame() { quits_ = true; }

  int Run(std::vector<std::string> options = {}) {
    // These go in front, so that an option a test gives again, such as --user_data_root, comes
    // later and wins.
    options.insert(options.begin(), {"test", "--log_file=log.txt", "--user_data_root=user"});
    if (quits_) options.push_back("--cl=+quit");
    std::vector<char*> arguments;
    // The pointers lead into the strings, so they are taken after the last option has been added;
    // a growing vector would move them.
    for (std::string& option : options) arguments.push_back(option.data());
    // Ends the list as argv ends. The count passed below leaves it out.
    arguments.push_back(nullptr);
    const int code = ui::RunWindowedApp(
        static_cast<int>(options.size()), arguments.data(),
        [](ui::WindowedAppContext& context) -> std::unique_ptr<ui::WindowedApp> {
          return std::make_unique<TestTitle>(context);
        },
        [this](std::string*) {
          auto made = std::make_unique<ScriptedDesktop>();
          // The program owns the desktop. This pointer is for the script and the hooks, which run
          // while it exists.
          desktop_ = made.get();
          // The script moves away, so each Run needs a new one.
          made->script = std::move(script);
          return made;
        });
    // Done before returning, so that the tests read a log that is no longer being written.
    ShutdownLogging();
    return code;
  }

  void Close() { desktop_->window->Send(Kind::kCloseRequested); }

  bool Happened(const std::string& step) {
    const auto steps = record_.steps();
    return std::find(steps.begin(), steps.end(), step) != steps.end();
  }

  static std::string Log() { return test::ReadText("log.txt"); }

  std::deque<std::function<void()>> script;
  bool quits_ = false;
  ScriptedDesktop* desktop_ = nullptr;
  Record record_;
};

TEST_F(App, StartsAndEndsInOrder) {
  QuitAfterOneFrame();
  // The one argument without a dash arrives as "first", and "second" is missing. The flag is
  // changed here to see, at the end, that the settings file still has 0.
  TestTitle::reactions["OnPostInitLogging"] = [](TestTitle& title) {
    EXPECT_EQ(title.options(), (std::map<std::string, std::string>{{"first", "one"}}));
    test::SetFlag("monitor", "7");
  };
  EXPECT_EQ(Run({"one", "--game_data_root=game"}), 0);
  // Taking down follows a fixed order: the drawer leaves the presenter before it goes, the window
  // lets go of the presenter, and the graphics system outlives the shutdown of sound and input.
  EXPECT_THAT(
      record_.steps(),
      ElementsAre("OnConfigurePaths", "OnPostInitLogging", "OnPreSetup", "graphics: presentation",
                  "drawer attached", "OnConfigureFonts", "OnImGuiDrawerReady", "presenter: surface",
                  "OnResolvePaths", "GetEntryModulePath game:\\default.xex", "input: setup",
                  "audio: setup", "graphics: gpu", "input: window", "input: active",
                  "OnPostLoadXex", "OnPostConstructRuntime", "launch queued", "OnPreLaunchModule",
                  "graphics: shader storage", "OnMainThreadCreated", "OnMainThreadExited",
                  "OnPreDestroy", "drawer detached", "drawer gone", "presenter: detached",
                  "graphics: shutdown", "audio: shutdown", "input: shutdown", "graphics gone",
                  "~"));
  const std::string log = Log();
  EXPECT_THAT(log, HasSubstr("sample: finished"));
  EXPECT_THAT(log, HasSubstr("Created editable config: "));
  EXPECT_THAT(log, HasSubstr("Execution complete"));
  // What the title sets is not the user's.
  EXPECT_THAT(test::ReadText("test.toml"), HasSubstr("\nmonitor = 0\n"));
}

TEST_F(App, KeepsWhatTheTitleSavedJustBeforeItReturned) {
  QuitAfterOneFrame();
  std::filesystem::path folder;
  // The last moment at which the title can write. Nothing closes the package afterwards, so the
  // bytes have to reach the host's folder by themselves.
  TestTitle::reactions["OnMainThreadExited"] = [&](TestTitle& title) {
    system::xam::XCONTENT_DATA data = {.content_type = system::xam::kSavedGameContent};
    data.SetFileName("last");
    system::xam::ContentPackageStore& store = *title.runtime()->kernel_state()->content_packages();
    store.CreatePackage("last", 1, ContentRecordFromData(data));
    folder = store.PackageHostFolder("last");
    std::unique_ptr<filesystem::File> file;
    title.runtime()->file_system()->OpenFile(
        nullptr, "last:\\file", filesystem::FileDisposition::kCreate,
        filesystem::FileAccess::kGenericWrite, false, true, &file, nullptr);
    uint32_t written;
    file->Write("saved", 5, 0, &written);
  };
  EXPECT_EQ(Run({"--game_data_root=game"}), 0);
  // Read from the host's disk once the program has ended.
  EXPECT_EQ(test::ReadText(folder / "file"), "saved");
}

TEST_F(App, ClosingTheWindowEndsTheTitle) {
  script = {[&] {
    // With every overlay open.
    for (const uint16_t key : {VK_F1 + 2, VK_F1 + 3, VK_F1 + 9}) {
      // The keys are F3, F4 and F10.
      desktop_->window->Send({.kind = Kind::kKeyDown, .key = key});
    }
    Close();
  }};
  TestTitle::reactions["OnPreLaunchModule"] = [&](TestTitle&) {
    EXPECT_EQ(desktop_->window->title.substr(0, 5), "test ");
  };
  // A shutdown that takes a second leaves the process with 0. A busy machine gets several tries.
  constexpr int kEndedInOrder = 7;
  const auto run = [&] {
    // Runs in a child process. Run comes back only if the shutdown was quick enough; otherwise the
    // process has already left with 0.
    EXPECT_EQ(Run({"--game_data_root=game"}), 0);
    EXPECT_TRUE(Happened("OnMainThreadExited"));
    // The parent does not see the child's failed expectations, so they become an exit code that
    // has_not_failed rejects.
    std::exit(HasFailure() ? EXIT_FAILURE : kEndedInOrder);
  };
  bool ended_in_order = false;
  // Called in the parent with the child's status. Both 7 and 0 pass, but only 7 ends the tries;
  // any other code fails the test at once.
  const auto has_not_failed = [&](int status) {
    ended_in_order = testing::ExitedWithCode(kEndedInOrder)(status);
    return ended_in_order || testing::ExitedWithCode(0)(status);
  };
  for (int i = 0; i < 5 && !ended_in_order; ++i) ASSERT_EXIT(run(), has_not_failed, "");
  // Five forced exits in a row are not accepted: at least one try has to end in order.
  EXPECT_TRUE(ended_in_order);
  // The log is the last child's. The title was interrupted and did not come to its own end.
  EXPECT_THAT(Log(), testing::Not(HasSubstr("sample: finished")));
}

TEST_F(App, TheEndDoesNotWaitForABusyDriver) {
  // Holds the shutdown up far longer than the program is willing to wait.
  TestTitle::reactions["OnPreDestroy"] = [](TestTitle&) {
    std::this_thread::sleep_for(std::chrono::seconds(20));
  };
  // The two ways to an end: the window is closed, or the title returns by itself.
  const std::function<void()> ends[] = {[&] { script = {[&] { Close(); }}; },
                                        [&] { QuitAfterOneFrame(); }};
  for (const auto& end : ends) {
    const auto run = [&] {
      // Called in the child, so the script and the quits_ of one case do not reach the other.
      end();
      Run({"--game_data_root=game"});
    };
    // Had Run returned, the child would not have exited and the test would fail. The exit has to
    // come from the program itself, with 0.
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
    EXPECT_THAT(Log(), HasSubstr("Shutting down takes too long"));
    // Otherwise the first case's message could satisfy the second.
    std::filesystem::remove("log.txt");
  }
}

// At whichever step: what was started ends, what was not never starts.
TEST_F(App, MayBeClosedWhileItStarts) {
  // The hook in which the window is closed, and whether the title's module is still launched after
  // that.
  struct {
    const char* step;
    bool is_launched;
  } const cases[] = {
      {"OnResolvePaths", false}, {"OnPostLoadXex", false},    {"OnPostConstructRuntime", false},
      {"launch queued", false},  {"OnPreLaunchModule", true}, {"OnMainThreadCreated", true},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.step);
    // Happened has to speak of this case alone.
    record_.Clear();
    std::chrono::steady_clock::time_point closed;
    // Replaces the whole map, so the hook of the case before does not close the window as well.
    TestTitle::reactions = {{test.step, [&](TestTitle&) {
                               closed = std::chrono::steady_clock::now();
                               Close();
                             }}};
    EXPECT_EQ(Run({"--game_data_root=game"}), 0);
    // Counted from the closing, so a slow start does not matter.
    EXPECT_LT(std::chrono::steady_clock::now() - closed, std::chrono::seconds(10));
    EXPECT_EQ(Happened("OnPreLaunchModule"), test.is_launched);
  }
}

TEST_F(App, TitleMayResolveThePathsLater) {
  QuitAfterOneFrame();
  // The entry only has to exist. No hook bears this name, so the empty function is never called.
  TestTitle::reactions["resume"] = nullptr;
  script = {[&] {
    // The script runs while the start is held back: nothing past OnResolvePaths may have begun.
    EXPECT_FALSE(Happened("input: setup"));
    TestTitle::resume({.game_data_root = "game"});
  }};
  EXPECT_EQ(Run(), 0);
  EXPECT_TRUE(Happened("OnMainThreadExited"));

  record_.Clear();
  // The callback may also come after the window was closed. It must then start nothing, and the
  // exit code stays 0.
  script = {[&] {
    Close();
    TestTitle::resume({.game_data_root = "game"});
  }};
  EXPECT_EQ(Run(), 0);
  EXPECT_FALSE(Happened("input: setup"));

  // A folder that does not exist is refused on this late way too, and the program ends by itself
  // with 1.
  script = {[&] { TestTitle::resume({.game_data_root = "elsewhere"}); }};
  EXPECT_EQ(Run(), 1);
}

TEST_F(App, SaysThatNothingCanBeSaved) {
  QuitAfterOneFrame();
  // A plain file stands where a folder is needed, so file/user cannot be created. The game runs
  // all the same, and only the log tells of it.
  test::WriteText("file", "");
  EXPECT_EQ(Run({"--game_data_root=game", "--user_data_root=file/user"}), 0);
  EXPECT_THAT(Log(), HasSubstr("/file/user cannot be written"));
}

TEST_F(App, SaysWhyItDoesNotStart) {
  const std::filesystem::path image = std::filesystem::path("game") / "5-qx4mp_demo.xex";
  const auto size = std::filesystem::file_size(image);
  // Joining an empty name leaves a separator at the end, so the expected messages can be put
  // together by appending.
  const std::string here = std::filesystem::current_path() / "";
  // Ends just before the reason, which may differ between an image cut in half and one that is
  // mere text. C000007B is the status for an invalid image.
  constexpr char kNoImage[] =
      "Failed to load XEX (game:\\5-qx4mp_demo.xex): C000007B\n"
      "game:\\5-qx4mp_demo.xex cannot be loaded: it is ";
  // The order counts: the last two cases damage the image for good, so those that need it whole or
  // do not read it come first.
  struct {
    std::function<void()> prepare;
    const char* folder;
    std::string message;
  } const cases[] = {
      {[] {}, "nowhere", "--game_data_root does not exist: " + here + "nowhere"},
      {[] {}, "game/5-qx4mp_demo.xex",
       "--game_data_root does not exist: " + here + "game/5-qx4mp_demo.xex"},
      {[] {}, "user", "Entrypoint XEX not found: " + here + "user/5-qx4mp_demo.xex"},
      {[&] { std::filesystem::resize_file(image, size / 2); }, "game", kNoImage},
      {[&] { test::WriteText(image, "no image"); }, "game", kNoImage},
  };
  std::filesystem::create_directory("user");
  for (const auto& test : cases) {
    SCOPED_TRACE(test.message);
    test.prepare();
    // An earlier case's message must not count for this one.
    std::filesystem::remove("log.txt");
    EXPECT_EQ(Run({std::string("--game_data_root=") + test.folder}), 1);
    EXPECT_THAT(Log(), HasSubstr(test.message));
  }
  // Still the log of the last case, whose folder was "game".
  EXPECT_THAT(Log(), HasSubstr("\nThe game folder (--game_data_root) is " + here + "game"));

  // The last start has no option for the folder and finds it in the settings.
  std::filesystem::remove("test.toml");
  std::vector<std::string> options = {"--game_data_root=game", "--update_data_root=gone"};
  // Two starts: one with both options, then one with --game_data_root alone. The second fails over
  // the same folder, which it can only know from the settings that the first one wrote.
  for (; !options.empty(); options.pop_back()) {
    std::filesystem::remove("log.txt");
    EXPECT_EQ(Run(options), 1);
    EXPECT_THAT(Log(), HasSubstr("--update_data_root does not exist: " + here + "gone"));
  }
  // They have the whole path, since the next start may be from another folder.
  EXPECT_THAT(test::ReadText("test.toml"), HasSubstr("update_data_root = \"" + here + "gone\""));
}

// With other settings the player would be another one.
TEST_F(App, DoesNotStartWithoutTheSettingsThatAreThere) {
  const std::string broken = "user_data_root = \"user\"\nfullscreen = perhaps\n";
  test::WriteText("test.toml", broken);
  // The complaint is looked for on stderr, not in the log.
  testing::internal::CaptureStderr();
  EXPECT_EQ(Run({"--game_data_root=game"}), 1);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              testing::ContainsRegex("/test.toml: .*line 2"));
  // The user's file is left as it was, mistake included, and not replaced by a fresh one.
  EXPECT_EQ(test::ReadText("test.toml"), broken);
}

TEST_F(App, FindsThePlayerWhenTheDesktopHasGotAFolderForDocuments) {
  QuitAfterOneFrame();
  // Makes the test's folder the home, so that the program looks for its places here and not in the
  // real one.
  setenv("HOME", std::filesystem::current_path().c_str(), 1);
  unsetenv("XDG_CONFIG_HOME");
  // Given again, the option takes the place of the "user" that Run puts in front. The program now
  // has to choose the folder itself.
  EXPECT_EQ(Run({"--game_data_root=game", "--user_data_root="}), 0);
  const std::string player = test::ReadText("test/xuid");
  // Appears between the two starts. The second one must stay with the player it already has and
  // begin no new one here.
  std::filesystem::create_directory("Documents");
  EXPECT_EQ(Run({"--game_data_root=game", "--user_data_root="}), 0);
  EXPECT_FALSE(std::filesystem::exists("Documents/test"));
  EXPECT_NE(player, "");
}

// Cleaning the sources would delete him.
TEST_F(App, PutsNoNewPlayerWhereTheProgramLies) {
  QuitAfterOneFrame();
  setenv("HOME", std::filesystem::current_path().c_str(), 1);
  unsetenv("XDG_CONFIG_HOME");
  // Makes the place that the test before this one used lead to the program's own folder.
  std::filesystem::create_directory_symlink(filesystem::GetExecutableFolder(), "test");
  EXPECT_EQ(Run({"--game_data_root=game", "--user_data_root="}), 0);
  // Returns false if there was nothing to remove, which is the point here. If there was, it also
  // clears it out of the program's folder.
  EXPECT_FALSE(std::filesystem::remove("test/xuid"));
  const std::string player = test::ReadText("Documents/test/xuid");
  EXPECT_NE(player, "");

  // The program has moved.
  std::filesystem::remove("test");
  EXPECT_EQ(Run({"--game_data_root=game", "--user_data_root="}), 0);
  EXPECT_EQ(test::ReadText("Documents/test/xuid"), player);
  EXPECT_FALSE(std::filesystem::exists("test"));
}

TEST_F(App, IsAsLargeAsItsSettingSaysWhoeverChangesIt) {
  script = {[] { test::SetFlag("fullscreen", "true"); },
            [&] {
              // Looked at one step after the flag was set, and the same again below for the way
              // back.
              EXPECT_TRUE(desktop_->window->fullscreen);
              test::SetFlag("fullscreen", "false");
            },
            [&] {
              EXPECT_FALSE(desktop_->window->fullscreen);
              Close();
            }};
  EXPECT_EQ(Run({"--game_data_root=game"}), 0);
}

// The window lets go of the presenter before that goes.
TEST_F(App, EndsInOrderWithoutAGpu) {
  // SetupGuestGpu now reports failure, which is the C0000001 in the log.
  TestGraphics::has_gpu = false;
  EXPECT_EQ(Run({"--game_data_root=game"}), 1);
  EXPECT_THAT(Log(), HasSubstr("Runtime setup failed: C0000001\nGPU setup failed"));
  const auto steps = record_.steps();
  // From the failure on: no module is loaded and the input never gets a window, but everything
  // that was set up is still shut down in the usual order.
  EXPECT_THAT(std::vector(std::find(steps.begin(), steps.end(), "graphics: gpu"), steps.end()),
              ElementsAre("graphics: gpu", "OnPreDestroy", "drawer detached", "drawer gone",
                          "presenter: detached", "graphics: shutdown", "audio: shutdown",
                          "input: shutdown", "graphics gone", "~"));
}

TEST_F(App, FindsTheGameAround) {
  QuitAfterOneFrame();
  std::filesystem::create_directories("game/a/b");
  // Each folder is relative to the one before: into the game, two levels below it, then back to
  // where the test began. No option names the game, so it is found in the current folder, above it
  // and beneath it.
  for (const char* folder : {"game", "a/b", "../../.."}) {
    std::filesystem::current_path(folder);
    EXPECT_EQ(Run(), 0) << folder;
  }
}

}  // namespace
}  // namespace zub
