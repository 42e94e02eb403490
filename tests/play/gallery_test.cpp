// Everything that can lie over the game, one picture after the other, at the sizes that displays
// have.
//
// The references are thumbnails of screens that somebody has looked at. When a screen's look is
// changed, look at the new one, and run this test with WRITE_REFERENCES set.

#include <cstdlib>

#include "computer.h"

namespace zub::test {
namespace {

// Every screen opens at the first one.
constexpr Size kSizes[] = {{1280, 720}, {1152, 720}, {960, 720}};

constexpr int kTolerance = 6;
// Of lines that come and go.
constexpr int kTextTolerance = 60;

struct Screen {
  const char* name;
  // In the words of xdotool. Each step changes the picture; a dialog of the game's is there by
  // itself.
  std::vector<const char*> steps;
  const char* close;
  int tolerance = kTolerance;
};

struct Gallery {
  const char* name;
  std::vector<std::string> flags;
  const char* dialogs;
  std::vector<Screen> screens;
};

const Gallery kGalleries[] = {
    {"gallery",
     {},
     "+leave +explain +name",
     {{"question", {}, "key Right key Return"},
      {"long question", {}, "key Right key Return"},
      {"keyboard", {}, "key Escape"},
      {"frame rate", {"key F3"}, "key F3"},
      {"open list", {"key F4", "mousemove 386 393 click 1", "mousemove 826 184 click 1"}, "key F4"},
      {"console", {"key F10"}, "key F10", kTextTolerance}}},
    {"gallery_native",
     {kNativeRenderer},
     "",
     {{"log", {"key F2"}, "key F2", kTextTolerance},
      {"shader picker", {"key F3"}, "key F3"},
      {"renderer", {"key F4"}, "key F4"}}},
};

void PrintTo(const Gallery& gallery, std::ostream* out) { *out << gallery.name; }

class Galleries : public testing::TestWithParam<Gallery> {
 protected:
  void SetUp() override {
    std::vector<std::string> flags = GetParam().flags;
    flags.insert(flags.end(), {"--window_width=1280", "--window_height=720"});
    computer_.Start(
        fmt::format("+set com_fixedRate 30 +set com_stopFrame 30 +wait {}", GetParam().dialogs),
        {848, 480}, flags);
    ASSERT_TRUE(computer_.Await(
        [&] { return computer_.Log().find("time stops at frame 30") != std::string::npos; }));
  }

  // Once there is a picture, the next one takes no longer than this on any machine.
  template <class Condition>
  bool AwaitView(Condition condition) {
    return computer_.Await(
        [&] {
          const std::optional<Thumbnail> view = computer_.Look();
          return view && condition(*view);
        },
        std::chrono::minutes(2));
  }

  // A step that changes the picture.
  template <class Step>
  void Take(Step step) {
    const Thumbnail before = computer_.Look().value();
    step();
    EXPECT_TRUE(
        AwaitView([&](const Thumbnail& view) { return !IsNear(view, before, kTolerance); }));
  }

  testing::AssertionResult Shows(const Thumbnail& reference, int tolerance) {
    testing::AssertionResult is_shown = testing::AssertionFailure() << "There is no window";
    AwaitView([&](const Thumbnail& view) {
      is_shown = IsNear(view, reference, tolerance);
      return static_cast<bool>(is_shown);
    });
    return is_shown;
  }

  Thumbnail LookWhenItHasSettled() {
    Thumbnail last;
    AwaitView([&](const Thumbnail& view) {
      const bool has_settled = IsNear(view, last, kTolerance);
      last = view;
      if (!has_settled) std::this_thread::sleep_for(std::chrono::seconds(5));
      return has_settled;
    });
    return last;
  }

  Computer computer_{"Ada"};
};

TEST_P(Galleries, ShowWhatLiesOverTheGame) {
  const bool writes = std::getenv("WRITE_REFERENCES");
  Thumbnail references = writes ? Thumbnail() : ReadReference(GetParam().name);
  size_t begin = 0;
  for (const Screen& screen : GetParam().screens) {
    for (const char* step : screen.steps) Take([&] { computer_.Act(step); });
    for (const Size size : kSizes) {
      computer_.Resize(size);
      if (writes) {
        const Thumbnail picture = LookWhenItHasSettled();
        references.insert(references.end(), picture.begin(), picture.end());
      }
      ASSERT_GE(references.size(), begin + kThumbnailSize);
      const auto reference = references.begin() + begin;
      begin += kThumbnailSize;
      ASSERT_TRUE(Shows({reference, reference + kThumbnailSize}, screen.tolerance))
          << fmt::format("{}, {}x{}", screen.name, size.width, size.height);
    }
    Take([&] { computer_.Resize(kSizes[0]); });
    Take([&] { computer_.Act(screen.close); });
  }
  if (writes) WriteReference(GetParam().name, references);
  EXPECT_EQ(computer_.Close(), 0);
}

INSTANTIATE_TEST_SUITE_P(, Galleries, testing::ValuesIn(kGalleries),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace zub::test
