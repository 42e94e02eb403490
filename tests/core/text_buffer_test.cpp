/*
 * Appends characters, formatted text and C varargs to one growing buffer and checks its text and
 * its capacity.
 */
#include "zub/core/text_buffer.h"

#include <gtest/gtest.h>

namespace zub {
namespace {

void Print(TextBuffer& text, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  text.AppendFormatV(format, arguments);
  va_end(arguments);
}

TEST(TextBuffer, JoinsPiecesAndEndsInNul) {
  TextBuffer text;
  text.Append("something longer, that is forgotten");
  text.Reset();
  text.Append('-', 2);
  text.AppendFormat("{:3}", 7);
  Print(text, "%s", "");
  Print(text, " %04x", 0xAB);
  EXPECT_STREQ(text.buffer(), "--  7 00ab");
  EXPECT_EQ(text.to_string_view(), "--  7 00ab");
}

TEST(TextBuffer, GrowsWhenTheNulWouldNotFit) {
  TextBuffer text(100);
  text.Append('a', 16383);
  // The text and its NUL fill the buffer to the last byte, so one more character makes it grow.
  EXPECT_EQ(text.capacity(), 16384u);
  text.Append('b');
  EXPECT_EQ(text.capacity(), 32768u);
  Print(text, "%70000d", 1);
  // 16'384 characters, 70'000 more and the NUL need 86'385 bytes, rounded up to six times 16'384.
  EXPECT_EQ(text.capacity(), 98304u);
  EXPECT_EQ(text.to_string(), std::string(16383, 'a') + 'b' + std::string(69999, ' ') + '1');
}

}  // namespace
}  // namespace zub
