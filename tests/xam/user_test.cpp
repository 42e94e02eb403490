// The user, the profile's settings, achievements, and what the console says of itself.

#include "set_flag.h"
#include "text_files.h"
#include "title_data.h"
#include "xam/xam_module.h"
#include "xam_fixture.h"
#include "zub/system/user_profile.h"

namespace zub::test {
namespace {

using system::xam::SettingType;

// Reads the user, settings, achievements, locale tables and title information through the exports
// and compares them with fixed answers. Settings are written and read through the Profile fixture,
// whose Read first asks for the size and then for the data. Several tests build their own console
// in the body, because flags or files must be in place before it starts, or because a second one
// has to find what the first has saved. The files under user are therefore shared state, and the
// order of writing, starting and reading matters.
constexpr uint32_t kNumberSetting = 0x10040003, kFractionSetting = 0x5004000B;
// A setting's id holds its type in the top four bits and its size in the next twelve. 0x402C0011
// is text of 0x2C = 44 bytes, and 0x63E83FFF is binary data of up to 0x3E8 = 1000 bytes. The tests
// below rely on both sizes.
constexpr uint32_t kTextSetting = 0x402C0011, kPictureSetting = 0x4064000F;
constexpr uint32_t kTitleSetting = 0x63E83FFF, kUnknownSetting = 0x10049999;
// The file is named by the setting's id, in a folder named by the player's xuid, both in
// hexadecimal.
constexpr char kSettingFile[] = "user/5A550002/profile/B100001122334455/63E83FFF";

// It is 40 bytes long, which is why the shared output below has ten words.
struct SigninInfo {
  be_u64 xuid;
  be_u32 flags;
  be_u32 state;
  be_u32 unused_10[2];
  char name[16];
};

XAM_TEST(User, IsSignedInAtIndexZeroAlone) {
  constexpr uint32_t kSignedInLocally = 1, kTier = 6;
  constexpr X_HRESULT kNobody = X_E_NO_SUCH_USER, kInvalid = X_E_INVALID_ARGUMENT;
  const uint32_t out = NewWords(Words(10, 7));
  // User 0 is signed in, 2 is a valid index with nobody behind it, and 4 is out of range.
  // XamUserGetSigninState and XamUserGetSigninInfo do not tell the last two apart.
  const struct {
    const char* name;
    uint32_t second, third;
    Words results;  // for users 0, 2 and 4
  } kCases[] = {
      {"XamUserGetSigninState", 0, 0, {kSignedInLocally, 0, 0}},
      {"XamUserGetXUID", 4, out, {kNobody, kNobody, kInvalid}},
      {"XamUserGetXUID", 1, out, {0, kNobody, kInvalid}},
      {"XamUserGetSigninInfo", 0, out, {0, kNobody, kNobody}},
      {"XamUserGetName", out, 16, {0, kNobody, kInvalid}},
      {"XamUserGetGamerTag", out, 15, {kInvalid, kNobody, kInvalid}},
      {"XamUserGetMembershipTier", 0, 0, {kTier, X_ERROR_NO_SUCH_USER, X_ERROR_INVALID_PARAMETER}},
  };
  for (const auto& [name, second, third, results] : kCases) {
    EXPECT_EQ(Words({Call(name, 0, second, third), Call(name, 2, second, third),
                     Call(name, 4, second, third)}),
              results)
        << name;
  }
  const auto info = New<SigninInfo>();
  Call("XamUserGetSigninInfo", 0, 0, info);
  EXPECT_EQ(info->xuid, kXuid);
  EXPECT_EQ(info->state, kSignedInLocally);
  EXPECT_STREQ(info->name, "User");
  const uint32_t name = NewText("before");
  Call("XamUserGetName", 0, name, 3);
  // A size of 3 leaves room for two letters and the zero. The last three letters of the old text
  // show that nothing is written past it.
  EXPECT_EQ(std::string_view(At<char>(name).get(), 6), std::string_view("Us\0ore", 6));

  const auto request = NewRequest();
  EXPECT_EQ(Call("XamUserAreUsersFriends", 2, 0, 0, kNull, request), X_ERROR_IO_PENDING);
  EXPECT_THAT(Outcome(request), ElementsAre(X_ERROR_FUNCTION_FAILED, X_E_NO_SUCH_USER, 0));
  // The product of these two is 2^32, which is zero in 32 bits, so a size computed that way would
  // look harmless.
  EXPECT_EQ(Call("XamReadTileToTexture", 0, 0, 1, 0, out, 0x10000, 0x10000, kNull),
            X_ERROR_INVALID_PARAMETER);
  const uint32_t picture = NewWords({7, 7});
  EXPECT_EQ(Call("XamReadTileToTexture", 0, 0, 1, 0, picture, 2, 3, kNull), 0);
  // Two bytes a row and three rows make six bytes of FF. The last two bytes still belong to the
  // old 7.
  EXPECT_THAT(WordsAt(picture, 2), ElementsAre(0xFFFFFFFF, 0xFFFF0007));
}

// The filler after the one-byte type brings value to offset 32 and the record to 40 bytes, which
// the sizes computed below depend on.
struct SettingRecord {
  be_u32 source;
  be_u32 unused_04;
  be_u64 xuid;
  be_u32 id;
  be_u32 unused_14;
  SettingType type;
  uint8_t unused_19[7];
  be_u32 value;  // a number's bits, or the size of what lies at the address
  be_u32 address;
};

struct SettingResults {
  be_u32 count;
  be_u32 records;
};

constexpr uint32_t kNoValue = 0, kFromProfile = 1, kFromTitle = 2;

struct Profile : ConsoleWithTitle {
  uint32_t Write(uint32_t id, SettingType type, uint32_t value, uint32_t address = kNull) {
    const auto record = New<SettingRecord>();
    *record = {.id = id, .type = type, .value = value, .address = address};
    return CallHere("XamUserWriteProfileSettings", 0, 0, 1, record, kNull);
  }
  // Nothing is written behind the size that is asked for.
  MappedPtr<SettingRecord> Read(uint32_t id) {
    // A size of zero makes the first call fail and leave the size needed in this word, which the
    // second call then passes on with a buffer.
    const uint32_t ids = NewWords({id}), size = NewWords({0});
    const uint32_t buffer = NewWords(Words(1000, 7));
    Run([&] {
      EXPECT_EQ(Call("XamUserReadProfileSettings", 0, 0, 0, kNull, 1, ids, size, kNull, kNull),
                X_ERROR_INSUFFICIENT_BUFFER);
      EXPECT_EQ(Call("XamUserReadProfileSettingsEx", 0, 0, 0, kNull, 1, ids, size, 0, buffer, 0),
                0);
    });
    EXPECT_EQ(WordAt(buffer + WordAt(size)), 7);
    return At<SettingRecord>(At<SettingResults>(buffer)->records);
  }
  std::string BytesOf(MappedPtr<SettingRecord> record) {
    return {At<char>(record->address).get(), record->value};
  }
};

XAM_TEST(Settings, AreLaidOutBehindTheirRecords) {
  const uint32_t ids =
      NewWords({kNumberSetting, kTextSetting, kPictureSetting, kTitleSetting, kUnknownSetting});
  constexpr uint32_t kTextRoom = 0x2C, kMostSettings = 32;
  const uint32_t size = NewWords({0}), buffer = NewWords(Words(400));
  const auto read = [&](uint32_t user, uint32_t xuids, uint32_t count, uint32_t request = kNull) {
    return Call("XamUserReadProfileSettings", 0, user, 0, xuids, count, ids, size, buffer, request);
  };
  EXPECT_EQ(read(0, kNull, kMostSettings + 1), X_ERROR_INVALID_PARAMETER);
  EXPECT_EQ(read(0, ids, 2), X_ERROR_INSUFFICIENT_BUFFER);
  constexpr uint32_t kSizeOfTwo = sizeof(SettingResults) + 2 * sizeof(SettingRecord) + kTextRoom;
  // A header of 8 bytes, two records of 40 and the text's full room of 44 make 132. The room is
  // counted whether or not there is a text.
  EXPECT_EQ(WordAt(size), kSizeOfTwo);
  EXPECT_EQ(read(0, kNull, 3), X_ERROR_INSUFFICIENT_BUFFER);
  // The size needed is written when the size comes in as zero. One that is merely too small, here
  // 132 for three settings, stays as it was.
  EXPECT_EQ(WordAt(size), kSizeOfTwo);
  *At<be_u32>(size) = 1600;
  EXPECT_EQ(read(1, kNull, 4), X_ERROR_NO_SUCH_USER);
  const auto request = NewRequest();
  EXPECT_EQ(read(0, kNull, 5, request.guest_address()), X_ERROR_IO_PENDING);
  EXPECT_EQ(request->result, X_ERROR_INVALID_PARAMETER);
  const auto results = At<SettingResults>(buffer);
  // One unknown id fails the whole request: the four good settings before it are not returned
  // either.
  EXPECT_EQ(results->count, 0);

  // User 1 was refused above. With an address given for the xuids the index no longer decides, and
  // the signed-in player's settings are returned.
  EXPECT_EQ(read(1, ids, 4), 0);
  EXPECT_EQ(results->count, 4);
  EXPECT_EQ(results->records, buffer + sizeof(SettingResults));
  const auto& [number, text, picture, of_title] =
      *At<std::array<SettingRecord, 4>>(results->records);
  EXPECT_EQ(number.source, kFromProfile);
  EXPECT_EQ(number.xuid, kXuid);
  EXPECT_EQ(number.id, kNumberSetting);
  EXPECT_EQ(number.type, SettingType::kInt32);
  EXPECT_EQ(number.value, 3);
  EXPECT_EQ(text.type, SettingType::kUnicode);
  EXPECT_EQ(text.value, 0);
  // The size counts UTF-16 units with their zero: 22 units, or 44 bytes.
  EXPECT_EQ(picture.value, 2 * sizeof("gamercard_picture_key"));
  // The picture's text comes right behind the four records, since the empty text before it takes
  // up no room.
  EXPECT_EQ(picture.address, results->records + 4 * sizeof(SettingRecord));
  EXPECT_EQ(WideTextAt(picture.address), "gamercard_picture_key");
  // A title setting that was never written is no error: it comes back as a record without a value.
  EXPECT_EQ(of_title.source, kNoValue);
}

TEST(Settings, MayBeFractions) {
  constexpr auto kHalf = std::bit_cast<uint32_t>(0.5f);
  Profile profile;
  EXPECT_EQ(profile.Write(kFractionSetting, SettingType::kFloat, kHalf), 0);
  EXPECT_EQ(profile.Read(kFractionSetting)->type, SettingType::kFloat);
  EXPECT_EQ(profile.Read(kFractionSetting)->value, kHalf);
}

TEST(Settings, OfTheTitleOutliveTheRun) {
  {
    // The block ends the first run, so whatever the second console finds below must have come from
    // the disk.
    Profile profile;
    EXPECT_EQ(profile.Write(kTitleSetting, SettingType::kBinary, 5, profile.NewText("hello")), 0);
    EXPECT_EQ(profile.Write(kNumberSetting, SettingType::kInt32, 9), 0);
    EXPECT_EQ(profile.Read(kNumberSetting)->value, 9);
    EXPECT_EQ(profile.Write(kTextSetting, SettingType::kUnicode, 62,
                            profile.NewWideText(std::u16string(30, 'x')).guest_address()),
              0);
    // Of the 30 letters only 21 are kept: the setting's 44 bytes hold 22 units, and one of them is
    // the zero.
    EXPECT_EQ(profile.WideTextAt(profile.Read(kTextSetting)->address), std::string(21, 'x'));
    // Neither a size beyond all memory nor an address the test has not allocated is accepted, and
    // the value saved before stays, as the file shows.
    EXPECT_EQ(profile.Write(kTitleSetting, SettingType::kBinary, ~0u), X_ERROR_INVALID_PARAMETER);
    EXPECT_EQ(profile.Write(kTitleSetting, SettingType::kBinary, 4, 0x20000000),
              X_ERROR_INVALID_PARAMETER);
  }
  EXPECT_EQ(ReadText(kSettingFile), "hello");
  Profile profile;
  // The console's own setting is back at its default of 3: the 9 held for that run only, unlike
  // the title's setting.
  EXPECT_EQ(profile.Read(kNumberSetting)->value, 3);
  EXPECT_EQ(profile.Read(kTitleSetting)->source, kFromTitle);
  EXPECT_EQ(profile.BytesOf(profile.Read(kTitleSetting)), "hello");

  // One less changes the number but not the size bits, so this setting too is cut at 1000 bytes,
  // however long its file is.
  constexpr uint32_t kOtherTitleSetting = kTitleSetting - 1;
  WriteText("user/5A550002/profile/B100001122334455/63E83FFE", std::string(100'000, 'x'));
  EXPECT_EQ(profile.BytesOf(profile.Read(kOtherTitleSetting)), std::string(1000, 'x'));
}

// Earlier versions kept them under the gamertag.
TEST(Settings, OfTheTitleBelongToThePlayerUnderAnyName) {
  const std::filesystem::path profiles = "user/5A550002/profile";
  for (const char* gamertag : {"Ada", "Bob"}) {
    std::filesystem::create_directories(profiles / gamertag);
    WriteText(profiles / gamertag / "rank", gamertag);
  }
  // The rows build on each other through the disk. Player 1 takes over Ada's folder and keeps it
  // under other names. Player 2 comes too late for Ada's and, having started once, does not get
  // Bob's either. Player 3 starts for the first time as Bob and gets it.
  const struct {
    const char* xuid;
    const char* gamertag;
    const char* rank;
  } kStarts[] = {{"1", "Ada", "Ada"}, {"1", "Bob", "Ada"}, {"2", "Ada", ""},
                 {"2", "Bob", ""},    {"3", "Bob", "Bob"}, {"1", "Cid", "Ada"}};
  for (const auto& [xuid, gamertag, rank] : kStarts) {
    SetFlags({{"user_xuid", xuid}, {"user_gamertag", gamertag}});
    // Constructing the profile is enough to settle which folder the player has; no setting needs
    // to be read.
    const system::xam::UserProfile player(nullptr, "user");
    EXPECT_EQ(ReadText(profiles / fmt::format("{:016X}", player.xuid()) / "rank"), rank)
        << xuid << gamertag;
  }
}

TEST(Settings, ThatCannotBeSavedSaySoAndHoldForTheRun) {
  // A directory in the file's place makes the save fail.
  std::filesystem::create_directories(kSettingFile);
  Profile profile;
  EXPECT_EQ(profile.Write(kTitleSetting, SettingType::kBinary, 3, profile.NewText("new")),
            X_ERROR_FUNCTION_FAILED);
  std::filesystem::remove(kSettingFile);
  // The file can be read again now and says something else, so an answer of "new" can only come
  // from memory.
  WriteText(kSettingFile, "old");
  EXPECT_EQ(profile.BytesOf(profile.Read(kTitleSetting)), "new");
}

TEST(User, MayHaveAnyGamertag) {
  SetFlag("user_gamertag", "../../56789012\u00e9");  // cut within the last letter
  // Dots and slashes become underscores, so the name stays a single folder below profile. The lone
  // byte C3 is the first half of the last letter, cut off at 15 bytes.
  const std::filesystem::path former = "user/5A550002/profile/______56789012\xC3";
  std::filesystem::create_directories(former);
  WriteText(former / "63E83FFF", "former");
  Profile profile;
  const uint32_t out = profile.NewWords(Words(8));
  // Sixteen units are just enough for 15 letters and the zero; the test above has 15 refused.
  EXPECT_EQ(profile.CallHere("XamUserGetGamerTag", 0, out, 16), 0);
  // The half letter becomes a replacement character for the title, although the folder's name
  // keeps the raw byte.
  EXPECT_EQ(profile.WideTextAt(out), "../../56789012\ufffd");
  EXPECT_EQ(profile.BytesOf(profile.Read(kTitleSetting)), "former");
}

// Five, with a label that is no UTF-8 and a description that fits no batch.
struct Achiever : ConsoleWithTitle {
  // Static, because the base class needs the data before this object exists.
  static std::string Data() {
    std::string table = TableHead(5);
    for (uint16_t id = 1; id <= 5; ++id) {
      // The achievement's id, then the numbers of its three texts in the text tables: label,
      // description and the description before it is unlocked.
      for (const uint16_t half : {id, uint16_t{1}, uint16_t{2}, uint16_t{3}}) {
        AppendBig<uint16_t>(table, half);
      }
      // The image, the gamerscore in the upper half of its word, the flags, and four words left at
      // zero.
      for (const uint32_t word : {70, 15 << 16, 9, 0, 0, 0, 0}) AppendBig<uint32_t>(table, word);
    }
    const std::string long_text(500, 'x');
    return TitleData(
        {{{1, 0x58414348}, table},
         {{3, 1}, TextTable({{0x8000, "Game"}, {1, "English"}})},
         {{3, 3}, TextTable({{0x8000, "Spiel"}, {1, "A\xFF"}, {2, long_text}, {3, "No"}})}});
  }
  // Picks the table with "Spiel" over the English one. It is set once the console is up, so the
  // language has to be looked up when the texts are wanted.
  Achiever() : ConsoleWithTitle(Data()) { cvar::SetFlagByName("user_language", "3"); }
};

struct Achievement {
  be_u32 id;
  be_u32 label, description, description_before;  // addresses of texts
  be_u32 image_id;
  be_u32 gamerscore;
  be_u32 unlock_time[2];
  be_u32 flags;
};

XAM_TEST_ON(Achiever, Achievements, ComeInBatchesWithTheirTexts) {
  // The room for texts is 464 bytes for each achievement, 928 for a batch of two. The description
  // of 500 letters needs 1002 with its zero and so never fits.
  constexpr uint32_t kAllTexts = 7, kTextRoom = 464;
  const uint32_t size = NewWords({0}), handle = NewWords({0}), count = NewWords({0});
  const auto create = [&](uint32_t user, uint32_t details) {
    return Call("XamUserCreateAchievementEnumerator", 0, user, 0, details, 0, 2, size, handle);
  };
  EXPECT_EQ(create(4, kAllTexts), X_ERROR_INVALID_PARAMETER);
  EXPECT_EQ(create(0, 0), 0);
  EXPECT_EQ(WordAt(size), 2 * sizeof(Achievement));
  EXPECT_EQ(create(0, kAllTexts), 0);
  EXPECT_EQ(WordAt(size), 2 * (sizeof(Achievement) + kTextRoom));

  // Each batch is written to the same place. The final, empty one leaves the records alone, so the
  // fifth achievement can be examined afterwards.
  const auto last = New<Achievement>(WordAt(size));
  const auto enumerate = [&] {
    return Call("XamEnumerate", WordAt(handle), 0, last, WordAt(size), count, kNull);
  };
  for (const uint32_t expected : {2, 2, 1, 0}) {
    EXPECT_EQ(enumerate(), expected ? X_ERROR_SUCCESS : X_ERROR_NO_MORE_FILES);
    EXPECT_EQ(WordAt(count), expected);
  }
  EXPECT_EQ(last->id, 5);
  // Texts start behind the room for a full batch of two records, even though this batch has only
  // one.
  EXPECT_EQ(last->label, last.guest_address() + 2 * sizeof(Achievement));
  EXPECT_EQ(WideTextAt(last->label), "A\ufffd");
  EXPECT_EQ(last->description, kNull) << "it fits no batch";
  EXPECT_EQ(WideTextAt(last->description_before), "No");
  EXPECT_EQ(last->image_id, 70);
  EXPECT_EQ(last->gamerscore, 15);
  EXPECT_EQ(last->flags, 9);

  // This call holds the enumerator once more: after the first NtClose it still answers, and only
  // the second ends it. The word size now holds the structure's address, hence the plain 1000
  // below.
  EXPECT_EQ(Call("XamGetPrivateEnumStructureFromHandle", WordAt(handle), size), 0);
  for (const uint32_t result : {X_ERROR_NO_MORE_FILES, X_ERROR_INVALID_HANDLE}) {
    Call("NtClose", WordAt(handle));
    EXPECT_EQ(Call("XamEnumerate", WordAt(handle), 0, last, 1000, kNull, kNull), result);
  }
}

XAM_TEST(Locale, AnswersFromItsTables) {
  // In the first row only the low byte of the index counts: 0x100 + 235 is read as 235.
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
    EXPECT_EQ(ask(-1), X_E_INVALID_ARGUMENT);
    // The length without its zero is one unit short and is refused. Where there is no text, that
    // is reported even though the room would do.
    EXPECT_EQ(ask(text ? std::strlen(text) : 6), text ? X_E_INSUFFICIENT_BUFFER : X_E_NOT_FOUND);
    ask(6);
    EXPECT_EQ(WideTextAt(out), text ? text : "");
  }

  // The two arguments of XamGetLocaleEx act as upper limits. Country 24 has locale 13, so limits
  // of 24 and 13 give 13, while a limit of 23 or of 12 falls back to 36.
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
  // Five units hold four letters and the zero, so the text is cut instead of refused.
  EXPECT_EQ(WideTextAt(out), "file");
  // More room than there is memory.
  Call("XamBuildGamercardResourceLocator", NewWideText(u"all"), out, ~0u);
  EXPECT_EQ(WideTextAt(out), "file://media:/gamercrd.xzp#all");

  // A zone five hours behind UTC, four in summer: 03:05 on 5 July is 23:05 on the 4th, so the date
  // shows the conversion as well as the time.
  setenv("TZ", "WST5WDT,M3.2.0,M11.1.0", 1);
  const auto format = [&](const char* name, uint64_t time, uint32_t length = 64) {
    // The time is 64 bits wide and travels whole in one register, so the registers are filled by
    // hand.
    PPCContext context = {};
    context.r4.u64 = time, context.r5.u64 = out, context.r6.u64 = length;
    FindExport(name)(context, memory.virtual_membase());
    return WideTextAt(out);
  };
  // Seconds from 1601 to 1970 plus those since 1970, in units of 100 nanoseconds.
  constexpr uint64_t kJuly = (11644473600 + 1278299100) * 10'000'000;  // 2010-07-05 03:05 UTC
  EXPECT_EQ(format("XamFormatDateString", kJuly), "07/04/2010");
  EXPECT_EQ(format("XamFormatTimeString", kJuly), "23:05");
  // A time beyond what can be converted gives an empty text.
  EXPECT_EQ(format("XamFormatTimeString", ~0ull), "");
  EXPECT_EQ(format("XamFormatTimeString", kJuly, ~0u), "23:05");

  EXPECT_EQ(Call("XamGetExecutionId", out), 0);
  EXPECT_EQ(WordAt(WordAt(out) + 12), kTitleId);
  const uint32_t schema = Call("XamGetOnlineSchema");
  EXPECT_EQ(Call("XamGetOnlineSchema"), schema);
  // The first two words are the address and size of what follows them: eleven words, 44 bytes. A
  // second call returns the same block.
  EXPECT_THAT(WordsAt(schema, 13),
              ElementsAre(schema + 8, 44, 0, 0, 0, 44, 44, 44, 4, 44, 0, 0x2C0000, 0x18));
}

XAM_TEST(Information, AboutTheTitleComesFromItsImage) {
  EXPECT_EQ(Call("XamGetCurrentTitleId"), kTitleId);
  EXPECT_EQ(Call("XNetLogonGetTitleID"), kTitleId);
  // The last one is 32 higher, so a shift that wraps at 32 bits would hit the same bit and wrongly
  // report it as set.
  for (const uint32_t privilege : {kPrivilege - 1, kPrivilege, kPrivilege + 32}) {
    EXPECT_EQ(Call("XexCheckExecutablePrivilege", privilege), privilege == kPrivilege);
  }

  const uint32_t walk = NewWords({0}), module = NewWords(Words(72));
  EXPECT_EQ(Call("DmWalkLoadedModules", walk, module), 0x02DA0000);
  EXPECT_THAT(At<char>(module).get(), testing::StartsWith("title"));
  EXPECT_THAT(WordsAt(module, 72), testing::IsSupersetOf({kImageBase, kImageSize}));
  // The title's image is the only module listed: the second step already answers with a code that
  // has its top bit set.
  EXPECT_EQ(Call("DmWalkLoadedModules", walk, module), 0x82DA0104);

  // A record in the title's data may say that it is smaller than its image.
  const auto available_pages = [&] {
    // The record is 26 words long, and its first word must say so in bytes, 104.
    const uint32_t statistics = NewWords(Words(26, 104));
    EXPECT_EQ(Call("MmQueryStatistics", statistics), 0);
    return WordAt(statistics + 12);
  };
  const uint32_t before = available_pages();
  *At<be_u32>(kData + 8) = kImageBase;
  *At<be_u32>(kData + 8 + 7196) = kImageSize + 1;
  // A size larger than the image is ignored, so the count of free pages does not move.
  EXPECT_EQ(available_pages(), before);
  *At<be_u32>(kData + 8 + 7196) = kImageSize - 3 * 4096 - 1;
  // The record is 3 * 4096 + 1 bytes smaller than the image, and only the three whole pages count
  // as free.
  EXPECT_EQ(available_pages(), before + 3);
}

TEST(Loader, KeepsWhatIsLeftForTheNextTitleAndEndsThisOne) {
  ConsoleWithTitle console;
  const uint32_t out = console.NewWords({7, 7});
  EXPECT_EQ(console.CallHere("XamLoaderGetLaunchDataSize", out), X_ERROR_NOT_FOUND);
  console.CallHere("XamLoaderSetLaunchData", console.NewText("abcdef"), 6);
  EXPECT_EQ(console.CallHere("XamLoaderGetLaunchDataSize", out), 0);
  EXPECT_EQ(console.CallHere("XamLoaderGetLaunchData", out + 4, 2), 0);
  // Only the two bytes asked for are copied, 61 and 62, and the rest of the word keeps its old
  // content. The size is still that of all the data, 6.
  EXPECT_THAT(console.WordsAt(out, 2), ElementsAre(6, 0x61620007));

  const auto library = console.kernel_state->FindKernelModule("xam.xex");
  // An empty path stands for the default executable, a bare name is placed on the game drive, and
  // a path with a drive is kept as it is.
  for (const auto& [path, recorded] : {std::pair("", "game:\\default.xex"),
                                       {"other.xex", "game:\\other.xex"},
                                       {"d:\\a\\b.xex", "d:\\a\\b.xex"}}) {
    console.Run([&] {
      console.Call("XamLoaderLaunchTitle", console.NewText(path), 1);
      EXPECT_TRUE(platform::IsEnding());
    });
    // The path is kept in the module, which outlives the run that asked for the launch.
    EXPECT_EQ(static_cast<kernel::xam::XamModule&>(*library).launch.path, recorded);
  }
}

}  // namespace
}  // namespace zub::test
