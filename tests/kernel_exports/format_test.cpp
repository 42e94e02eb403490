// The guest's printing, through the handlers that guest code calls.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <bit>

#include "captured_log.h"
#include "flat_guest.h"
#include "hex.h"

using Handler = void(PPCContext&, uint8_t*);
// Handler is a function type, so this declares functions, not pointers. They take the register
// context and the base of guest memory, and the tests reach them through guest.Call.
extern "C" Handler __imp__sprintf, __imp__swprintf, __imp__vsprintf, __imp__vswprintf,
    __imp___snprintf, __imp___snwprintf, __imp___vsnprintf, __imp___vsnwprintf, __imp___vscwprintf,
    __imp__DbgPrint;

namespace {

using testing::ElementsAre;
using zub::test::FlatGuest;

// A guest's -1 as the whole 64-bit result register holds it. A result of 0xFFFFFFFF without the
// sign extension would not equal it.
constexpr uint64_t kFailed = ~uint64_t(0);

// Variable arguments travel in 64-bit integer slots, so a double is passed as its raw bits, not
// converted to an integer.
uint64_t Bits(double value) { return std::bit_cast<uint64_t>(value); }

// One format with its arguments, a 64-bit slot for each whatever its type. Strings are given as
// guest addresses.
struct Case {
  const char* format;
  std::vector<uint64_t> arguments;
  const char* text;  // null: the call fails
};

struct FormatTest : testing::Test {
  FlatGuest guest;
  const uint32_t buffer = guest.Reserve(0x400);

  // Reads one byte more than the reported length, to prove that the terminator stands exactly
  // there, and then drops it.
  std::string Text(uint64_t length) {
    const auto bytes = guest.Read(buffer, length + 1);
    EXPECT_EQ(bytes.back(), 0);
    return {bytes.begin(), bytes.end() - 1};
  }

  void Check(const std::vector<Case>& cases) {
    for (const Case& c : cases) {
      // The list is a plain row of big-endian 64-bit slots in guest memory. The extra slot gives a
      // format without arguments something to place.
      std::vector<zub::be_u64> slots(c.arguments.size() + 1);
      std::copy(c.arguments.begin(), c.arguments.end(), slots.begin());
      const uint64_t length =
          guest.Call(__imp__vsprintf, {buffer, guest.Place(c.format), guest.Place(slots)});
      EXPECT_EQ(length == kFailed, !c.text) << c.format;
      if (length == kFailed) {
        // A failed call must leave an empty string, not the part that was formatted before the
        // failure.
        EXPECT_EQ(*guest.At(buffer), 0) << c.format;
      } else if (c.text) {
        EXPECT_EQ(Text(length), c.text) << c.format;
      }
    }
  }
};

// A precision turns zero padding off, so "%05.2d" of 7 gives "   07", and ".0" prints nothing for
// zero. A width from "*" that is negative aligns left (-4 and 7 give "7   "), a negative precision
// counts as none, and in "%5*d" the star's 3 replaces the 5.
TEST_F(FormatTest, Integers) {
  const uint64_t all = ~uint64_t(0);
  // The size prefix decides how much of a slot counts: "h" takes 16 bits (0x12345 prints 2345),
  // "l" 32 bits (0x1FFFFFFFF prints -1), and "ll" or "I64" the whole slot. "%p" prints eight
  // digits and takes no notice of "#" or "h".
  Check({
      {"", {}, ""},
      {"abc%%", {}, "abc%"},
      {"%d %i", {7, uint64_t(-7)}, "7 -7"},
      {"%d", {0xFFFFFFFF}, "-1"},
      {"%u", {all}, "4294967295"},
      {"%5d|%-5d|%05d", {7, 7, 7}, "    7|7    |00007"},
      {"%+d % d %+u", {0, 5, 5}, "+0  5 5"},
      {"%.3d|%.0d|%05.2d|%-05d|", {7, 0, 7, 7}, "007||00007|7    |"},
      {"%*d|%.*d|%.*d", {uint64_t(-4), 7, uint64_t(-1), 0, 3, 7}, "7   |0|007"},
      {"%5*d", {3, 7}, "  7"},
      {"%hd %hu %hx", {0xFFFF, 0xFFFF, 0x12345}, "-1 65535 2345"},
      {"%ld %lu", {0x1FFFFFFFF, 0x1FFFFFFFF}, "-1 4294967295"},
      {"%lld %I64d %I64x",
       {0x1FFFFFFFF, 0x1FFFFFFFF, all},
       "8589934591 8589934591 ffffffffffffffff"},
      {"%lld", {uint64_t(1) << 63}, "-9223372036854775808"},
      {"%I32d %Id %Ld", {all, all, all}, "-1 -1 -1"},
      {"%x %X %#x %#X %#x", {0xAB, 0xAB, 0xAB, 0xAB, 0}, "ab AB 0xab 0XAB 0"},
      {"%#06x|%#-6x|%#6x", {255, 255, 255}, "0x00ff|0xff  |  0xff"},
      {"%o %#o %#o %#.0o %#.3o", {8, 8, 0, 0, 8}, "10 010 0 0 010"},
      {"%p %#p %hp %10p", {0x1234, 0x1234, 0xABCDE, 1}, "00001234 00001234 000ABCDE   00000001"},
  });
}

// Ties round to even: "%.0g" of 25 gives 2e+01, and "%.3E" of 1234.5 gives 1.234E+03. Zero padding
// goes between the sign and the digits. Three results differ from standard C: negative zero loses
// its sign, "%.1A" does not shorten 1.08, and "%F" prints nothing.
TEST_F(FormatTest, FloatingPoint) {
  Check({
      {"%f %e %G", {Bits(1.5), Bits(-1.0), Bits(0.0001)}, "1.500000 -1.000000e+00 0.0001"},
      {"%08.2f|%+.1f|% g", {Bits(-1.5), Bits(2), Bits(3)}, "-0001.50|+2.0| 3"},
      {"%.0f %#.0f %#.0e %#g", {Bits(3), Bits(3), Bits(3), Bits(1)}, "3 3. 3.e+00 1.00000"},
      {"%.0g %.3E %g", {Bits(25), Bits(1234.5), Bits(1e20)}, "2e+01 1.234E+03 1e+20"},
      {"%a %.1A", {Bits(1), Bits(1.03125)}, "0x1p+0 0X1.08P+0"},
      {"%f %f %F|", {Bits(-0.0), Bits(INFINITY), Bits(1)}, "0.000000 inf |"},
  });
}

TEST_F(FormatTest, Texts) {
  const uint32_t text = guest.Place("abcdef");
  const uint32_t wide = guest.Place(u"wide\u00E9");
  // U+0100 doesn't fit in one byte, so converting it fails the whole call. With "%.1S" the
  // conversion stops before it and succeeds, whereas U+00E9 fits and becomes the byte E9.
  const uint32_t too_wide = guest.Place(u"x\u0100");
  // A null string prints as "(null)" and obeys width and precision like other text, so "%.3s"
  // gives "(nu". "%c" keeps the low byte of its argument: 0x141 prints as A, which is 0x41.
  Check({
      {"%s|%8s|%-8s|%08s", {text, text, text, text}, "abcdef|  abcdef|abcdef  |00abcdef"},
      {"%10.2s|%.0s|%.9s", {text, text, text}, "        ab||abcdef"},
      {"%S %ls %ws %.2S", {wide, wide, wide, wide}, "wide\xE9 wide\xE9 wide\xE9 wi"},
      {"%hs %hS", {text, text}, "abcdef abcdef"},
      {"%s|%.3s|%S|%8s", {0, 0, 0, 0}, "(null)|(nu|(null)|  (null)"},
      {"%S", {too_wide}, nullptr},
      {"%.1S", {too_wide}, "x"},
      {"%c%3c%-3c|%03c", {0x141, 'b', 'c', 'd'}, "A  bc  |00d"},
      {"%C%lc", {'a', 'b'}, "ab"},
      {"%lc", {0x100}, nullptr},
  });
}

// A format that ends inside a conversion fails. An unknown letter instead ends the conversion and
// prints only its padding, and what follows is plain text. In "%*5d" the star takes 3, the "5" is
// the unknown letter, and the result is three spaces and "d". In "%5.1.2d" the second point plays
// that part, which leaves five spaces and "2d".
TEST_F(FormatTest, OddFormatsAreNoErrors) {
  Check({
      {"%", {}, nullptr},
      {"ab%5", {}, nullptr},
      {"%-", {}, nullptr},
      {"%.", {}, nullptr},
      {"%l", {}, nullptr},
      {"%-%|%5k|%k|%05F|", {}, "|     ||00000|"},
      {"%hhd|%*5d|%5.1.2d", {3}, "d|   d|     2d"},
  });
}

TEST_F(FormatTest, StoresTheCount) {
  const uint32_t place = guest.Reserve(8);
  // "%n" stores the 2 characters so far as 32 bits and "%hn" stores 4 as 16 bits, so the last two
  // bytes keep the fill they had. The null address stores nothing, and its width of 5 adds no
  // padding.
  Check({{"ab%ncd%hn%5n", {place, place + 4, 0}, "abcd"}});
  EXPECT_EQ(zub::test::ToHex(guest.Read(place, 8)), "000000020004cccc");
}

// Eight arguments fit in registers: the buffer, the format and the numbers 1 to 6. The 7, the
// text, the double and the 64-bit number come from the stack, so the switch happens in the middle
// of the format.
TEST_F(FormatTest, ArgumentsGoOnOnTheStack) {
  const uint32_t format = guest.Place("%d%d%d%d%d%d%d%s%.1f%lld");
  const uint32_t text = guest.Place("|x|");
  const uint64_t length = guest.Call(
      __imp__sprintf, {buffer, format, 1, 2, 3, 4, 5, 6, 7, text, Bits(2.5), 1ull << 40});
  EXPECT_EQ(Text(length), "1234567|x|2.51099511627776");
}

TEST_F(FormatTest, CountedBuffers) {
  const struct {
    Handler* function;
    int count;
    const char* text;
    uint64_t result;
    // The six bytes from the buffer's start after the call. A '#' is one that was not written, and
    // the lengths are explicit where a zero byte would end the text early.
    std::string left;
  } cases[] = {
      {__imp___snprintf, 5, "abcd", 4, std::string("abcd\0#", 6)},
      {__imp___snprintf, 5, "abcde", 5, "abcde#"},
      {__imp___snprintf, 5, "abcdef", kFailed, "abcde#"},
      {__imp___snprintf, 0, "abcdef", kFailed, "######"},
      {__imp___snprintf, -1, "abcdef", kFailed, "######"},
      {__imp___snprintf, 5, "abc%", kFailed, std::string("\0#####", 6)},
      {__imp___vsnprintf, 5, "abcdef", 6, "abcde#"},
  };
  for (const auto& c : cases) {
    std::memset(guest.At(buffer), '#', 6);
    const uint32_t count = c.count;
    // The last 0 stands for the argument list of _vsnprintf. The formats here read no arguments,
    // so it is not used.
    EXPECT_EQ(guest.Call(c.function, {buffer, count, guest.Place(c.text), 0}), c.result) << c.text;
    const auto left = guest.Read(buffer, 6);
    EXPECT_EQ(std::string(left.begin(), left.end()), c.left) << c.text;
  }
  EXPECT_EQ(guest.Call(__imp__sprintf, {0, guest.Place("x")}), kFailed);
  EXPECT_EQ(guest.Call(__imp__sprintf, {buffer, 0}), kFailed);
}

// In the wide functions "%s" and "%c" take wide text while "%S" and "%C" take narrow text, the
// reverse of the narrow functions.
TEST_F(FormatTest, WideText) {
  const uint32_t wide = guest.Place(u"w\u20AC");
  const uint32_t narrow = guest.Place("n\xE9");
  const std::vector<zub::be_u64> values = [&] {
    std::vector<zub::be_u64> slots(4);
    slots[0] = wide, slots[1] = narrow, slots[2] = 0x141, slots[3] = 0x141;
    return slots;
  }();
  const uint32_t slots = guest.Place(values);
  const uint32_t format = guest.Place(u"%s%S%c%C");
  // Six characters and the terminator. "%c" keeps 0x141 whole as 0141, "%C" cuts it to its low
  // byte 0041, and the narrow byte E9 widens to 00e9.
  const std::string expected = "007720ac006e00e9014100410000";
  EXPECT_EQ(guest.Call(__imp__swprintf, {buffer, format, wide, narrow, 0x141, 0x141}), 6u);
  EXPECT_EQ(zub::test::ToHex(guest.Read(buffer, 14)), expected);
  EXPECT_EQ(guest.Call(__imp__vswprintf, {buffer, format, slots}), 6u);
  EXPECT_EQ(zub::test::ToHex(guest.Read(buffer, 14)), expected);
  // Takes no buffer and only counts, without the terminator.
  EXPECT_EQ(guest.Call(__imp___vscwprintf, {format, slots}), 6u);

  // The count is in characters. Two and a terminator fit in three, and the fourth still holds the
  // 00e9 of the call before.
  EXPECT_EQ(guest.Call(__imp___snwprintf, {buffer, 3, guest.Place(u"ab")}), 2u);
  EXPECT_EQ(zub::test::ToHex(guest.Read(buffer, 8)), "00610062000000e9");
  // Three characters fill the space without a terminator, and the result is the full length, 6.
  // The old 00e9 behind them shows that nothing was written past the count.
  EXPECT_EQ(guest.Call(__imp___vsnwprintf, {buffer, 3, format, slots}), 6u);
  EXPECT_EQ(zub::test::ToHex(guest.Read(buffer, 8)), "007720ac006e00e9");
}

TEST_F(FormatTest, DebugOutputIsLoggedWithoutItsLineEnd) {
  zub::test::CapturedLog log;
  EXPECT_EQ(guest.Call(__imp__DbgPrint, {guest.Place("hello %d\n  "), 5}), 0u);
  EXPECT_EQ(guest.Call(__imp__DbgPrint, {guest.Place("\n")}), 0u);
  EXPECT_EQ(guest.Call(__imp__DbgPrint, {guest.Place("x%")}), 0u);
  EXPECT_EQ(guest.Call(__imp__DbgPrint, {0}), 0u);
  // Trailing spaces go together with the line end, and a lone line end still gives an empty
  // message. The broken format and the null one log nothing, though both calls return 0 like the
  // others.
  EXPECT_THAT(log.Take(), ElementsAre("DbgPrint: hello 5", "DbgPrint: "));
}

}  // namespace
