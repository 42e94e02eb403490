// The program as a user starts it, with the sample game: on a display, with each renderer.

#include "computer.h"
#include "player_places.h"
#include "recorded_sound.h"

namespace zub::test {
namespace {

using testing::HasSubstr;

// The tour test reads empty flags as the renderer that is used by default, and derives from that
// which log lines must appear. A flag in the first row would turn those expectations round.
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
    // A view is kept only if it differs clearly from the last one kept, so the list counts changes
    // of scene and not looks. A scene that comes back later counts again.
    if (view && (views.empty() || !IsNear(*view, views.back(), 40))) views.push_back(*view);
    return computer.Log().find("sample: finished") != std::string::npos;
  }));
  ASSERT_EQ(computer.AwaitEnd(), 0);
  EXPECT_GE(views.size(), 4u);
  EXPECT_THAT(computer.Log(), HasSubstr("the match ends with 4 hits"));
  EXPECT_EQ(computer.Log().find("No graphics card was found") != std::string::npos,
            GetParam().flags.empty());
  const RecordedSound sound("sound");
  EXPECT_GT(sound.seconds(), 2);
  EXPECT_GE(sound.CountBursts(0.1), 4);

  // With the settings, the save and the shaders that the first start has left.
  computer.Start("+tour +set com_stopFrame 122", kOfReferences);
  const Thumbnail reference = ReadReference("arena");
  // The last comparison is kept and returned, so a failure describes the picture that was seen, or
  // says that there was no window. That is why the result of Await itself is not needed.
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
  // The second start is given no flags, so the renderer has to come from the settings that the
  // first one left.
  EXPECT_EQ(computer.Log().find("D3D9 owns the window") != std::string::npos,
            !GetParam().flags.empty());
  EXPECT_EQ(computer.Close(), 0);
}

INSTANTIATE_TEST_SUITE_P(, Play,
                         testing::Values(Renderer{"Emulated", {}, 5},
                                         Renderer{"Native", {kNativeRenderer}, 10}),
                         testing::PrintToStringParamName());

// Nothing has been stored, and most of the first frames' pipelines have still to be made.
TEST(FirstStart, IsBlackUntilTheMenuIsWhole) {
  Computer computer("Ada");
  computer.Start("+tour +set com_stopFrame 22", kOfReferences);
  const Thumbnail black(kThumbnailSize), menu = ReadReference("menu");
  std::optional<Thumbnail> view;
  // The wait ends at the first view that is not black, and that same view is kept and must already
  // be close to the menu. A half-drawn picture caught in between would fail the next check.
  EXPECT_TRUE(Eventually(
      [&] {
        view = computer.Look();
        return view && !IsNear(*view, black, 5);
      },
      kPatience));
  EXPECT_TRUE(view && IsNear(*view, menu, 40));
  EXPECT_EQ(computer.Close(), 0);
}

using PlayTogether = OwnNetworkTest;

TEST_F(PlayTogether, EachWithARendererOfItsOwn) {
  // Each computer has to be made and started while its OnHost is in scope, yet must outlive that
  // scope. The optionals allow both.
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
  // The host is closed first, so the guest has to end properly after its host has been told to go.
  EXPECT_EQ(host->Close(), 0);
  EXPECT_EQ(guest->Close(), 0);
}

}  // namespace
}  // namespace zub::test
