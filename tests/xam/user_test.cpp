// The user, the profile's settings, achievements, and what the console says of itself.

#include "set_flag.h"
#include "text_files.h"
#include "title_data.h"
#include "xam/xam_module.h"
#include "xam_fixture.h"
#include "zub/system/user_profile.h"

namespace zub::test {
namespace {

constexpr uint32_t kTitleSetting = 0x63E83FFF;
constexpr char kSettingFile[] = "user/5A550002/profile/B100001122334455/63E83FFF";

XAM_TEST(User, IsSignedInAtIndexZeroAlone) {
  const uint32_t out = NewWords(Words(10, 7));
  const struct {
    const char* name;
    uint32_t second, third;
    Words results;  // for users 0, 2 and 4
  } kCases[] = {
      {"XamUserGetSigninState", 0, 0, {1, 0, 0}},
      {"XamUserGetXUID", 4, out, {0x80070525, 0x80070525, 0x80070057}},
      {"XamUserGetXUID", 1, out, {0, 0x80070525, 0x80070057}},
      {"XamUserGetSigninInfo", 0, out, {0, 0x80070525, 0x80070525}},
      {"XamUserGetName", out, 16, {0, 0x80070525, 0x80070057}},
      {"XamUserGetGamerTag", out, 15, {0x80070057, 0x80070525, 0x80070057}},
      {"XamUserGetMembershipTier", 0, 0, {6, 1317, 87}},
  };
  for (const auto& [name, second, third, results] : kCases) {
    EXPECT_EQ(Words({Call(name, 0, second, third), Call(name, 2, second, third),
                     Call(name, 4, second, third)}),
              results)
        << name;
  }
  Call("XamUserGetSigninInfo", 0, 0, out);
  EXPECT_THAT(WordsAt(out, 8), ElementsAre(0xB1000011, 0x22334455, 0, 1, 0, 0, 0x55736572, 0));
  Call("XamUserGetName", 0, out, 3);
  EXPECT_EQ(WordAt(out), 0x55730011);

  const auto request = NewRequest();
  EXPECT_EQ(Call("XamUserAreUsersFriends", 2, 0, 0, kNull, request), 997);
  EXPECT_THAT(Outcome(request), ElementsAre(1627, 0x80070525, 0));
  EXPECT_EQ(Call("XamReadTileToTexture", 0, 0, 1, 0, out, 0x10000, 0x10000, kNull), 87);
  EXPECT_EQ(Call("XamReadTileToTexture", 0, 0, 1, 0, out, 2, 3, kNull), 0);
  EXPECT_THAT(WordsAt(out, 2), ElementsAre(0xFFFFFFFF, 0xFFFF4455));
}

struct Profile : ConsoleWithTitle {
  uint32_t Write(uint32_t id, uint32_t type, uint32_t value, uint32_t address = kNull) {
    const uint32_t record = NewWords({0, 0, 0, 0, id, 0, type << 24, 0, value, address});
    return CallHere("XamUserWriteProfileSettings", 0, 0, 1, record, kNull);
  }
  // The address of its record. Nothing is written behind the size that is asked for.
  uint32_t Read(uint32_t id) {
    const uint32_t ids = NewWords({id}), size = NewWords({0});
    const uint32_t buffer = NewWords(Words(1000, 7));
    Run([&] {
      EXPECT_EQ(Call("XamUserReadProfileSettings", 0, 0, 0, kNull, 1, ids, size, kNull, kNull),
                122);
      EXPECT_EQ(Call("XamUserReadProfileSettingsEx", 0, 0, 0, kNull, 1, ids, size, 0, buffer, 0),
                0);
    });
    EXPECT_EQ(WordAt(buffer + WordAt(size)), 7);
    return WordAt(buffer + 4);
  }
  std::string BytesOf(uint32_t record) {
    return {At<char>(WordAt(record + 36)).get(), WordAt(record + 32)};
  }
};

XAM_TEST(Settings, AreLaidOutBehindTheirRecords) {
  const uint32_t ids = NewWords({0x10040003, 0x402C0011, 0x4064000F, kTitleSetting, 0x10049999});
  const uint32_t size = NewWords({0}), buffer = NewWords(Words(400));
  const auto read = [&](uint32_t user, uint32_t xuids, uint32_t count, uint32_t request = kNull) {
    return Call("XamUserReadProfileSettings", 0, user, 0, xuids, count, ids, size, buffer, request);
  };
  EXPECT_EQ(read(0, kNull, 33), 87);
  EXPECT_EQ(read(0, ids, 2), 122);
  EXPECT_EQ(WordAt(size), 132);
  EXPECT_EQ(read(0, kNull, 3), 122);
  EXPECT_EQ(WordAt(size), 132);
  *At<be_u32>(size) = 1600;
  EXPECT_EQ(read(1, kNull, 4), 1317);
  const auto request = NewRequest();
  EXPECT_EQ(read(0, kNull, 5, request.guest_address()), 997);
  EXPECT_EQ(request->result, 87);
  EXPECT_EQ(WordAt(buffer), 0);

  EXPECT_EQ(read(1, ids, 4), 0);
  EXPECT_THAT(WordsAt(buffer, 12), ElementsAre(4, buffer + 8, 1, 0, 0xB1000011, 0x22334455,
                                               0x10040003, 0, 0x01000000, 0, 3, 0));
  EXPECT_THAT(WordsAt(buffer + 48 + 24, 4), ElementsAre(0x04000000, 0, 0, 0));
  EXPECT_THAT(WordsAt(buffer + 88 + 32, 2), ElementsAre(44, buffer + 168));
  EXPECT_EQ(WideTextAt(buffer + 168), "gamercard_picture_key");
  EXPECT_EQ(WordAt(buffer + 128), 0);
}

TEST(Settings, MayBeFractions) {
  constexpr uint32_t kFraction = 0x5004000B, kFloat = 5, kHalf = 0x3F000000;
  Profile profile;
  EXPECT_EQ(profile.Write(kFraction, kFloat, kHalf), 0);
  EXPECT_THAT(profile.WordsAt(profile.Read(kFraction) + 24, 3),
              ElementsAre(kFloat << 24, 0, kHalf));
}

TEST(Settings, OfTheTitleOutliveTheRun) {
  {
    Profile profile;
    EXPECT_EQ(profile.Write(kTitleSetting, 6, 5, profile.NewText("hello")), 0);
    EXPECT_EQ(profile.Write(0x10040003, 1, 9), 0);
    EXPECT_EQ(profile.WordAt(profile.Read(0x10040003) + 32), 9);
    EXPECT_EQ(profile.Write(0x402C0011, 4, 62,
                            profile.NewWideText(std::u16string(30, 'x')).guest_address()),
              0);
    EXPECT_EQ(profile.WideTextAt(profile.Read(0x402C0011) + 40), std::string(21, 'x'));
    EXPECT_EQ(profile.Write(kTitleSetting, 6, ~0u), 87);
    EXPECT_EQ(profile.Write(kTitleSetting, 6, 4, 0x20000000), 87);
  }
  EXPECT_EQ(ReadText(kSettingFile), "hello");
  Profile profile;
  EXPECT_EQ(profile.WordAt(profile.Read(0x10040003) + 32), 3);
  EXPECT_EQ(profile.WordAt(profile.Read(kTitleSetting)), 2);
  EXPECT_EQ(profile.BytesOf(profile.Read(kTitleSetting)), "hello");

  WriteText("user/5A550002/profile/B100001122334455/63E83FFE", std::string(100'000, 'x'));
  EXPECT_EQ(profile.BytesOf(profile.Read(0x63E83FFE)), std::string(1000, 'x'));
}

// Earlier versions kept them under the gamertag.
TEST(Settings, OfTheTitleBelongToThePlayerUnderAnyName) {
  const std::filesystem::path profiles = "user/5A550002/profile";
  for (const char* gamertag : {"Ada", "Bob"}) {
    std::filesystem::create_directories(profiles / gamertag);
    WriteText(profiles / gamertag / "rank", gamertag);
  }
  const struct {
    const char* xuid;
    const char* gamertag;
    const char* rank;
  } kStarts[] = {{"1", "Ada", "Ada"}, {"1", "Bob", "Ada"}, {"2", "Ada", ""},
                 {"2", "Bob", ""},    {"3", "Bob", "Bob"}, {"1", "Cid", "Ada"}};
  for (const auto& [xuid, gamertag, rank] : kStarts) {
    SetFlags({{"user_xuid", xuid}, {"user_gamertag", gamertag}});
    const system::xam::UserProfile player(nullptr, "user");
    EXPECT_EQ(ReadText(profiles / fmt::format("{:016X}", player.xuid()) / "rank"), rank)
        << xuid << gamertag;
  }
}

TEST(Settings, ThatCannotBeSavedSaySoAndHoldForTheRun) {
  std::filesystem::create_directories(kSettingFile);
  Profile profile;
  EXPECT_EQ(profile.Write(kTitleSetting, 6, 3, profile.NewText("new")), 1627);
  std::filesystem::remove(kSettingFile);
  WriteText(kSettingFile, "old");
  EXPECT_EQ(profile.BytesOf(profile.Read(kTitleSetting)), "new");
}

TEST(User, MayHaveAnyGamertag) {
  SetFlag("user_gamertag", "../../56789012\u00e9");  // cut within the last letter
  const std::filesystem::path former = "user/5A550002/profile/______56789012\xC3";
  std::filesystem::create_directories(former);
  WriteText(former / "63E83FFF", "former");
  Profile profile;
  const uint32_t out = profile.NewWords(Words(8));
  EXPECT_EQ(profile.CallHere("XamUserGetGamerTag", 0, out, 16), 0);
  EXPECT_EQ(profile.WideTextAt(out), "../../56789012\ufffd");
  EXPECT_EQ(profile.BytesOf(profile.Read(kTitleSetting)), "former");
}

// Five, with a label that is no UTF-8 and a description that fits no batch.
struct Achiever : ConsoleWithTitle {
  static std::string Data() {
    std::string table = TableHead(5);
    for (uint16_t id = 1; id <= 5; ++id) {
      for (const uint16_t half : {id, uint16_t{1}, uint16_t{2}, uint16_t{3}}) {
        AppendBig<uint16_t>(table, half);
      }
      for (const uint32_t word : {70, 15 << 16, 9, 0, 0, 0, 0}) AppendBig<uint32_t>(table, word);
    }
    const std::string long_text(500, 'x');
    return TitleData(
        {{{1, 0x58414348}, table},
         {{3, 1}, TextTable({{0x8000, "Game"}, {1, "English"}})},
         {{3, 3}, TextTable({{0x8000, "Spiel"}, {1, "A\xFF"}, {2, long_text}, {3, "No"}})}});
  }
  Achiever() : ConsoleWithTitle(Data()) { cvar::SetFlagByName("user_language", "3"); }
};

XAM_TEST_ON(Achiever, Achievements, ComeInBatchesWithTheirTexts) {
  const uint32_t out = NewWords({0, 0, 0}), buffer = NewWords(Words(250));
  EXPECT_EQ(Call("XamUserCreateAchievementEnumerator", 0, 4, 0, 7, 0, 2, out, out + 4), 87);
  EXPECT_EQ(Call("XamUserCreateAchievementEnumerator", 0, 0, 0, 0, 0, 2, out, out + 4), 0);
  EXPECT_EQ(WordAt(out), 72);
  EXPECT_EQ(Call("XamUserCreateAchievementEnumerator", 0, 0, 0, 7, 0, 2, out, out + 4), 0);
  EXPECT_EQ(WordAt(out), 1000);
  const uint32_t handle = WordAt(out + 4);
  for (const uint32_t count : {2, 2, 1, 0}) {
    EXPECT_EQ(Call("XamEnumerate", handle, 0, buffer, 1000, out + 8, kNull), count ? 0 : 18);
    EXPECT_EQ(WordAt(out + 8), count);
  }
  EXPECT_THAT(WordsAt(buffer, 9), ElementsAre(5, buffer + 72, 0, buffer + 78, 70, 15, 0, 0, 9));
  EXPECT_EQ(WideTextAt(buffer + 72), "A\ufffd");
  EXPECT_EQ(WideTextAt(buffer + 78), "No");

  EXPECT_EQ(Call("XamGetPrivateEnumStructureFromHandle", handle, out), 0);
  for (const uint32_t result : {18, 6}) {
    Call("NtClose", handle);
    EXPECT_EQ(Call("XamEnumerate", handle, 0, buffer, 1000, kNull, kNull), result);
  }
}

XAM_TEST(Locale, AnswersFromItsTables) {
  const struct {
    const char* name;
    Words indices;
    const char* text;  // null when there is none
  } kTexts[] = {
      {"XamGetCountryString", {0x100 + 235}, "ZM"},
      {"XamGetCountryString", {17}, nullptr},
      {"XamGetCountryString", {237}, nullptr},
      {"XamGetOnlineCountryString", {111}, "ZZ"},
      {"XamGetOnlineCountryString", {113}, nullptr},
      {"XamGetLanguageString", {17}, "zh"},
      {"XamGetLocaleString", {0}, "ZZ"},
      {"XamGetLocaleString", {44}, nullptr},
      {"XamGetOnlineLanguageString", {60}, "tk"},
      {"XamGetLanguageLocaleString", {1, 36}, "en-US"},
      {"XamGetLanguageLocaleString", {10, 36}, nullptr},
      {"XamGetOnlineLanguageAndCountryString", {13, 157}, "da-GL"},
  };
  for (const auto& [name, indices, text] : kTexts) {
    const uint32_t out = NewWords({0, 0, 0});
    const auto ask = [&](int32_t size) {
      return indices.size() == 1 ? Call(name, indices[0], size, out)
                                 : Call(name, indices[0], indices[1], size, out);
    };
    SCOPED_TRACE(name);
    EXPECT_EQ(ask(-1), 0x80070057);
    EXPECT_EQ(ask(text ? std::strlen(text) : 6), text ? 0x8007007A : 0x80070490);
    ask(6);
    EXPECT_EQ(WideTextAt(out), text ? text : "");
  }

  const struct {
    const char* country;
    const char* name;
    uint32_t first, second, result;
  } kNumbers[] = {
      {"24", "XamGetLocale", 0, 0, 13},
      {"2", "XamGetLocale", 0, 0, 0},
      {"111", "XamGetLocale", 0, 0, 38},
      {"120", "XamGetLocale", 0, 0, 36},
      {"120", "XamGetLocaleEx", 255, 255, 0},
      {"24", "XamGetLocaleEx", 24, 13, 13},
      {"24", "XamGetLocaleEx", 23, 13, 36},
      {"24", "XamGetLocaleEx", 24, 12, 36},
      {"0", "XamGetOnlineCountryFromLocale", 0, 0, 2},
      {"0", "XamGetLocaleFromOnlineCountry", 236, 0, 38},
      {"0", "XamGetCountryFromOnlineCountry", 236, 0, 111},
      {"0", "XamGetCountryFromOnlineCountry", 94, 0, 0},
      {"0", "XamGetLanguageFromOnlineLanguage", 36, 0, 14},
      {"0", "XamGetLanguageFromOnlineLanguage", 61, 0, 0},
  };
  for (const auto& [country, name, first, second, result] : kNumbers) {
    SetFlag("user_country", country);
    EXPECT_EQ(Call(name, first, second), result) << name << " " << country << " " << first;
  }
}

XAM_TEST(Information, IsWrittenAsText) {
  const uint32_t out = NewWords(Words(32));
  Call("XamBuildGamercardResourceLocator", NewWideText(u"tile"), out, 64);
  EXPECT_EQ(WideTextAt(out), "file://media:/gamercrd.xzp#tile");
  Call("XamBuildResourceLocator", 0x82000000, NewWideText(u"c"), NewWideText(u"r"), out, 64);
  EXPECT_EQ(WideTextAt(out), "section://82000000,c#r");
  Call("XamBuildLegacySystemResourceLocator", kNull, out, 5);
  EXPECT_EQ(WideTextAt(out), "file");
  // More room than there is memory.
  Call("XamBuildGamercardResourceLocator", NewWideText(u"all"), out, ~0u);
  EXPECT_EQ(WideTextAt(out), "file://media:/gamercrd.xzp#all");

  setenv("TZ", "WST5WDT,M3.2.0,M11.1.0", 1);
  const auto format = [&](const char* name, uint64_t time, uint32_t length = 64) {
    PPCContext context = {};
    context.r4.u64 = time, context.r5.u64 = out, context.r6.u64 = length;
    FindExport(name)(context, memory.virtual_membase());
    return WideTextAt(out);
  };
  constexpr uint64_t kJuly = (11644473600 + 1278299100) * 10'000'000;  // 2010-07-05 03:05 UTC
  EXPECT_EQ(format("XamFormatDateString", kJuly), "07/04/2010");
  EXPECT_EQ(format("XamFormatTimeString", kJuly), "23:05");
  EXPECT_EQ(format("XamFormatTimeString", ~0ull), "");
  EXPECT_EQ(format("XamFormatTimeString", kJuly, ~0u), "23:05");

  EXPECT_EQ(Call("XamGetExecutionId", out), 0);
  EXPECT_EQ(WordAt(WordAt(out) + 12), kTitleId);
  const uint32_t schema = Call("XamGetOnlineSchema");
  EXPECT_EQ(Call("XamGetOnlineSchema"), schema);
  EXPECT_THAT(WordsAt(schema, 13),
              ElementsAre(schema + 8, 44, 0, 0, 0, 44, 44, 44, 4, 44, 0, 0x2C0000, 0x18));
}

XAM_TEST(Information, AboutTheTitleComesFromItsImage) {
  EXPECT_EQ(Call("XamGetCurrentTitleId"), kTitleId);
  EXPECT_EQ(Call("XNetLogonGetTitleID"), kTitleId);
  for (const uint32_t privilege : {kPrivilege - 1, kPrivilege, kPrivilege + 32}) {
    EXPECT_EQ(Call("XexCheckExecutablePrivilege", privilege), privilege == kPrivilege);
  }

  const uint32_t walk = NewWords({0}), module = NewWords(Words(72));
  EXPECT_EQ(Call("DmWalkLoadedModules", walk, module), 0x02DA0000);
  EXPECT_THAT(At<char>(module).get(), testing::StartsWith("title"));
  EXPECT_THAT(WordsAt(module, 72), testing::IsSupersetOf({kImageBase, kImageSize}));
  EXPECT_EQ(Call("DmWalkLoadedModules", walk, module), 0x82DA0104);

  // A record in the title's data may say that it is smaller than its image.
  const auto available_pages = [&] {
    const uint32_t statistics = NewWords(Words(26, 104));
    EXPECT_EQ(Call("MmQueryStatistics", statistics), 0);
    return WordAt(statistics + 12);
  };
  const uint32_t before = available_pages();
  *At<be_u32>(kData + 8) = kImageBase;
  *At<be_u32>(kData + 8 + 7196) = kImageSize + 1;
  EXPECT_EQ(available_pages(), before);
  *At<be_u32>(kData + 8 + 7196) = kImageSize - 3 * 4096 - 1;
  EXPECT_EQ(available_pages(), before + 3);
}

TEST(Loader, KeepsWhatIsLeftForTheNextTitleAndEndsThisOne) {
  ConsoleWithTitle console;
  const uint32_t out = console.NewWords({7, 7});
  EXPECT_EQ(console.CallHere("XamLoaderGetLaunchDataSize", out), 1168);
  console.CallHere("XamLoaderSetLaunchData", console.NewText("abcdef"), 6);
  EXPECT_EQ(console.CallHere("XamLoaderGetLaunchDataSize", out), 0);
  EXPECT_EQ(console.CallHere("XamLoaderGetLaunchData", out + 4, 2), 0);
  EXPECT_THAT(console.WordsAt(out, 2), ElementsAre(6, 0x61620007));

  const auto library = console.kernel_state->FindKernelModule("xam.xex");
  for (const auto& [path, recorded] : {std::pair("", "game:\\default.xex"),
                                       {"other.xex", "game:\\other.xex"},
                                       {"d:\\a\\b.xex", "d:\\a\\b.xex"}}) {
    console.Run([&] {
      console.Call("XamLoaderLaunchTitle", console.NewText(path), 1);
      EXPECT_TRUE(platform::IsEnding());
    });
    EXPECT_EQ(static_cast<kernel::xam::XamModule&>(*library).launch.path, recorded);
  }
}

}  // namespace
}  // namespace zub::test
