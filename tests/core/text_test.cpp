/*
 * Pins down how text and guest paths are converted, compared, searched, split and joined. The
 * expectations are tables of input and result, chosen at the edges: malformed bytes, embedded
 * NULs, empty strings and repeated separators. Offsets are in bytes even where the functions
 * decode code points. Ignoring case concerns ASCII letters alone. The path functions are told
 * their separator, and Check tries them with both kinds.
 */
#include "zub/core/text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using std::string;
using std::string_view;
using testing::ElementsAre;
using testing::IsEmpty;
namespace utf8 = zub::utf8;

TEST(Text, ConvertsBetweenUtf8AndUtf16) {
  // One code point each of one, two, three and four bytes. The last needs two units in UTF-16.
  const string narrow = "a\u00E9\u20AC\U0001F600";
  const std::u16string wide = u"a\u00E9\u20AC\U0001F600";
  EXPECT_EQ(zub::Utf8ToUtf16(narrow), wide);
  EXPECT_EQ(zub::Utf16ToUtf8(wide), narrow);
  // A high surrogate with nothing behind it, then a low one with nothing before it.
  EXPECT_THROW(zub::Utf16ToUtf8(u"a\xD800"), ::utf8::invalid_utf16);
  EXPECT_THROW(zub::Utf16ToUtf8(u"\xDC00z"), ::utf8::invalid_utf16);
}

TEST(Text, MalformedTextIsReportedWhereItIsRead) {
  EXPECT_THROW(utf8::ToLowerAscii("\xC3"), ::utf8::not_enough_room);
  // An overlong form of NUL. The line below has a surrogate encoded as if it were a character.
  EXPECT_THROW(utf8::ToLowerAscii("\xC0\x80"), ::utf8::invalid_utf8);
  EXPECT_THROW(utf8::CountCodePoints("\xED\xA0\x80"), ::utf8::invalid_code_point);
  // Continuation bytes alone: a search from the end finds no place where a character begins.
  EXPECT_THROW(utf8::NameFromPath("\x80\x80", '/'), ::utf8::invalid_utf8);
  // Joining copies the bytes without decoding them, so malformed text passes through unchanged.
  EXPECT_EQ(utf8::JoinPath("\xC0\x80x", "y", '/'), "\xC0\x80x/y");
}

TEST(Text, TrimsSetsOfBytes) {
  EXPECT_EQ(zub::Trim("  x y \t", " \t"), "x y");
  EXPECT_EQ(zub::TrimLeft("  x ", " "), "x ");
  EXPECT_EQ(zub::TrimRight("  x ", " "), "  x");
  EXPECT_EQ(zub::Trim(" x ", ""), " x ");
  // When nothing is left the view has no data pointer, so it must not be handed on as a C string.
  EXPECT_EQ(zub::Trim("   ", " ").data(), nullptr);
}

TEST(Text, HashesCodePoints) {
  EXPECT_EQ(utf8::Hash(""), 0xCBF29CE484222325u);
  EXPECT_EQ(utf8::Hash("abc"), 0x4444A5A82EB653F5u);
  EXPECT_EQ(utf8::Hash("ABC"), 0x0E06B78763DC93D5u);
  // The same value as for "abc" above: letters are lowered before they are hashed.
  EXPECT_EQ(utf8::HashIgnoringAsciiCase("ABC"), 0x4444A5A82EB653F5u);
}

TEST(Text, Compares) {
  // The length is given because the string would otherwise end at its first NUL.
  const string padded("abc\0\0\0xy", 8);
  // What follows a NUL does not count on either side. Yet an empty string differs from one that
  // starts with a NUL, as the fourth case shows.
  EXPECT_TRUE(utf8::Equals("abc", padded));
  EXPECT_TRUE(utf8::Equals(padded, string_view("abc\0", 4)));
  EXPECT_FALSE(utf8::Equals("ab", "abc"));
  EXPECT_FALSE(utf8::Equals("", string_view("\0", 1)));
  EXPECT_TRUE(utf8::EqualsUntilNulIgnoringAsciiCase("ABC", padded));

  EXPECT_TRUE(utf8::EqualsIgnoringAsciiCase("Game:", "GAME:"));
  EXPECT_FALSE(utf8::EqualsIgnoringAsciiCase("\u00E9", "\u00C9"));
  EXPECT_FALSE(utf8::EqualsIgnoringAsciiCase("ab", "abc"));

  EXPECT_TRUE(utf8::StartsWith("abc", ""));
  EXPECT_FALSE(utf8::StartsWith("ab", "abc"));
  EXPECT_TRUE(utf8::StartsWithIgnoringAsciiCase("Game:\\x", "gAME:"));
  EXPECT_TRUE(utf8::EndsWith("a\u00E9", "\u00E9"));
  EXPECT_FALSE(utf8::EndsWith("bc", "abc"));
  EXPECT_TRUE(utf8::EndsWithIgnoringAsciiCase("a.XEX", ".xex"));
  EXPECT_TRUE(utf8::StartsWithCodePoint("\u20ACx", 0x20AC));
  EXPECT_FALSE(utf8::StartsWithCodePoint("", 'a'));

  EXPECT_GT(zub::CompareIgnoreCase("b", "A"), 0);
  EXPECT_EQ(zub::CompareIgnoreCase("aBc", "AbC"), 0);
  // Two characters are compared, so the third, which differs, is not reached.
  EXPECT_EQ(zub::CompareIgnoreCaseN("abX", "aby", 2), 0);
}

TEST(Text, FindsByteOffsets) {
  // The first character takes bytes 0 to 2. The match at 3 fails on its second letter, and the
  // search goes on at 4.
  EXPECT_EQ(utf8::Find("\u20ACaab", "ab"), 4u);
  EXPECT_EQ(utf8::Find("abc", ""), 0u);
  EXPECT_EQ(utf8::Find("abc", "cd"), utf8::npos);
  EXPECT_EQ(utf8::FindIgnoringAsciiCase("xAB", "ab"), 1u);
  EXPECT_EQ(utf8::FindFirstOf("\u20ACx;y", ";,"), 4u);
  EXPECT_EQ(utf8::FindFirstOf("", ";"), utf8::npos);
  EXPECT_EQ(utf8::FindFirstOfIgnoringAsciiCase("xyZ", "z"), 2u);
}

TEST(Text, BoundedCopiesAlwaysEnd) {
  char buffer[4] = {'#', '#', '#', '#'};
  // A buffer of size 0 is not touched, not even for the NUL.
  zub::CopyStringBounded(buffer, 0, "abcdef", 0);
  EXPECT_EQ(buffer[0], '#');
  // A count of 0 means no limit of its own: the buffer's size cuts the text to three characters
  // and the NUL.
  zub::CopyStringBounded(buffer, sizeof(buffer), "abcdef", 0);
  EXPECT_STREQ(buffer, "abc");
  zub::CopyStringBounded(buffer, sizeof(buffer), "xyz", 1);
  EXPECT_STREQ(buffer, "x");
}

TEST(Paths, Split) {
  // Empty pieces at the front and in the middle are kept, but the one after the last separator is
  // not. SplitPath drops them all and takes both slashes.
  EXPECT_THAT(utf8::Split("/a//b/", "/", false), ElementsAre("", "a", "", "b"));
  EXPECT_THAT(utf8::SplitPath("/a\\/b/"), ElementsAre("a", "b"));
  EXPECT_THAT(utf8::Split("", "/", false), IsEmpty());
}

TEST(Paths, Join) {
  EXPECT_EQ(utf8::JoinPath("a", "b", '/'), "a/b");
  EXPECT_EQ(utf8::JoinPath("a/", "b", '/'), "a/b");
  // Only the end of the left part is looked at, so a separator at the front of the right part is
  // doubled.
  EXPECT_EQ(utf8::JoinPath("a", "/b", '/'), "a//b");
  EXPECT_EQ(utf8::JoinPath("", "b", '/'), "b");
  EXPECT_EQ(utf8::JoinPath("a", "", '/'), "a");
  EXPECT_EQ(utf8::JoinPath("a/", "b", '\\'), "a/\\b");
  EXPECT_EQ(utf8::JoinPathParts(std::vector<string>{"game:", "a", "b"}, '\\'), "game:\\a\\b");
}

struct PathCase {
  string_view path;
  string_view expected;
};

// Runs each case with "/" and then again with all slashes turned into backslashes, so that both
// separators are held to one table.
void Check(string (*function)(string_view, char32_t), std::initializer_list<PathCase> cases) {
  for (const auto& [path, expected] : cases) {
    EXPECT_EQ(function(path, '/'), expected) << path;
    // Here the backslash is an ordinary character or the other separator. Mirrored, it could not
    // be told from the real ones.
    if (path.find('\\') != string_view::npos) continue;
    const auto mirrored = [](string_view text) {
      string mirror(text);
      std::replace(mirror.begin(), mirror.end(), '/', '\\');
      return mirror;
    };
    EXPECT_EQ(function(mirrored(path), '\\'), mirrored(expected)) << path;
  }
}

TEST(Paths, Arithmetic) {
  Check(utf8::FixPathSeparators,
        {{"a//b\\c/", "a/b/c/"}, {"\\\\a", "/a"}, {"/", "/"}, {"abc", "abc"}, {"", ""}});
  Check(utf8::NameFromPath,
        {{"a/b/c", "c"}, {"a/b/c//", "c"}, {"//", ""}, {"a\\b", "a\\b"}, {"", ""}});
  // Just the last extension goes, and a name that begins with its only dot is kept whole.
  Check(utf8::BaseNameFromPath,
        {{"x/a.b.c", "a.b"}, {".cfg", ".cfg"}, {"x.", "x"}, {"plain", "plain"}});
  // Separators before the name go too, except right behind a device such as "game:", where they
  // belong to the root. A path of one part has no parent.
  Check(utf8::ParentPath, {{"a/b/c", "a/b"},
                           {"a/b/c/", "a/b"},
                           {"a/b///c", "a/b"},
                           {"game:/c", "game:/"},
                           {"game://c", "game://"},
                           {"c", ""},
                           {"/c", ""},
                           {"c/", ""},
                           {"game:", ""}});
  // A ".." with nothing left to take away is dropped, and it does not remove the device either.
  Check(utf8::CanonicalizePath, {{"a/b/../c", "a/c"},
                                 {"../a", "a"},
                                 {"a/../../b", "b"},
                                 {"game:/../a", "game:/a"},
                                 {"/a/./b/", "/a/b"},
                                 {"/", "/"},
                                 {"\\a", "a"}});
}

TEST(Paths, LookupKeys) {
  // A key has no dots to resolve, no device, no separator in front and no capital ASCII letters.
  // "game:/Maps/../Default.XEX" becomes "game:/Default.XEX" and then "default.xex". In "d:Foo" no
  // separator follows the colon, so the front part stays.
  const PathCase cases[] = {
      {"game:/Maps/../Default.XEX", "default.xex"},
      {"game:\\Maps\\..\\Default.XEX", "default.xex"},
      {"/Device/Harddisk0/Partition1/A.xex", "device/harddisk0/partition1/a.xex"},
      {"d:Foo", "d:foo"},
      {"Game:/", ""},
      {"//x", "x"},
      {"\u00C9A", "\u00C9a"},
  };
  for (const auto& [path, key] : cases) EXPECT_EQ(utf8::NormalizePathForLookup(path), key) << path;
}

}  // namespace
