/*
 * Builds title data in memory and checks what XdbfReader finds in it, then reads cut and altered
 * versions of the same bytes. FullTitleData assembles the entries and ReaderOf hands their address
 * and size to a reader, so callers keep the string in a named variable.
 */
#include "zub/system/xdbf_reader.h"

#include <gtest/gtest.h>

#include <memory>

#include "title_data.h"

namespace zub::test {
namespace {

using system::XdbfReader;

constexpr uint64_t kAchievements = 0x58414348;
constexpr uint64_t kDefaultLanguage = 0x58535443;

// Takes 8 + 12 + 16 = 36 bytes. The score is the upper half of its word: 25 << 16 is stored as 00
// 19 00 00 and reads back as 25.
std::string Achievement(uint16_t id) {
  std::string bytes;
  for (const uint16_t value : {id, uint16_t{11}, uint16_t{12}, uint16_t{13}}) {
    AppendBig<uint16_t>(bytes, value);
  }
  AppendBig<uint32_t>(bytes, 77);
  AppendBig<uint32_t>(bytes, 25 << 16);
  AppendBig<uint32_t>(bytes, 9);
  return bytes + std::string(16, 0);
}

// The default language is the 3 that ends its entry; that literal needs its length given because
// it starts with a null byte. Language 1 lists its title (0x8000) second, so a lookup has to go by
// id.
std::string FullTitleData() {
  return TitleData({
      {{1, kAchievements}, TableHead(2) + Achievement(1) + Achievement(2)},
      {{1, kDefaultLanguage}, std::string(12, 'x') + std::string("\0\0\0\3", 4)},
      {{2, 0x8000}, "image"},
      {{3, 1}, TextTable({{0x8001, "other"}, {0x8000, "Demo"}})},
      {{3, 2}, TextTable({{11, "nur das"}})},
      {{3, 3}, TextTable({{0x8000, "D\xC3\xA9mo"}, {11, ""}})},
  });
}

XdbfReader ReaderOf(const std::string& bytes) {
  return {reinterpret_cast<const uint8_t*>(bytes.data()), static_cast<uint32_t>(bytes.size())};
}

TEST(XdbfReaderTest, FindsTextsAndAchievements) {
  const std::string bytes = FullTitleData();
  const XdbfReader reader = ReaderOf(bytes);
  ASSERT_TRUE(reader.is_valid());
  EXPECT_EQ(reader.TitleName(), "D\xC3\xA9mo");
  EXPECT_EQ(reader.TitleNameIn(1), "Demo");
  EXPECT_EQ(reader.TitleLanguage(1), 1u);
  // Language 2 has a table but no title in it, so the default language 3 answers.
  EXPECT_EQ(reader.TitleLanguage(2), 3u);
  EXPECT_EQ(reader.GetString(2, 11), "nur das");
  EXPECT_EQ(reader.TitleImage().size(), 5u);
  const auto achievements = reader.GetAchievements();
  ASSERT_EQ(achievements.size(), 2u);
  EXPECT_EQ(achievements[1].id, 2);
  EXPECT_EQ(achievements[1].unachieved_description, 13);
  EXPECT_EQ(achievements[1].image_id, 77u);
  EXPECT_EQ(achievements[1].gamerscore, 25);
  EXPECT_EQ(achievements[1].flags, 9u);

  const std::string english = TitleData({{{3, 1}, TextTable({{0x8000, "Demo"}})}});
  EXPECT_EQ(ReaderOf(english).TitleName(), "Demo");
}

// The address sanitizer sees every read outside of the bytes.
TEST(XdbfReaderTest, ReadsNothingOutsideOfTheBytes) {
  const std::string bytes = FullTitleData();
  const auto read_all = [](const std::string& damaged) {
    // A block of exactly this size has no terminator or spare capacity that could hide an overrun.
    const auto copy = std::make_unique<uint8_t[]>(damaged.size());
    damaged.copy(reinterpret_cast<char*>(copy.get()), damaged.size());
    const XdbfReader reader(copy.get(), static_cast<uint32_t>(damaged.size()));
    for (uint32_t language = 0; language < 4; ++language) reader.GetString(language, 99);
    reader.TitleName();
    reader.GetAchievements();
    return reader.is_valid();
  };
  for (size_t size = 0; size < bytes.size(); ++size) {
    // 25 bytes already count as valid although the entries are cut off, so the lookups must check
    // bounds themselves.
    EXPECT_EQ(read_all(bytes.substr(0, size)), size > 24);
  }
  for (size_t i = 0; i < bytes.size(); ++i) {
    std::string damaged = bytes;
    damaged[i] = ~damaged[i];
    EXPECT_EQ(read_all(damaged), i >= 4);
  }
}

}  // namespace
}  // namespace zub::test
