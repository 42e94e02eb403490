/*
 * Interprets the guest's printf formats for byte and 16-bit text with one template. Run copies
 * plain characters and, at each percent sign, has ReadConversion parse the flags, Convert fetch
 * the argument and make its text, and Emit pad and write it. A Conversion carries the state of one
 * such step between them. Arguments can only be taken once and in order, so every path must
 * consume exactly what the format names.
 */
#include "xboxkrnl/guest_format.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace zub::kernel::xboxkrnl {
namespace {

// The parser sets the flags for signs, padding and sizes; kNegative, kSigned and kOctalZero arise
// only during the conversion itself.
enum FormatFlag : uint32_t {
  kLeft = 0x1,
  kZeros = 0x2,
  kPlus = 0x4,
  kSpace = 0x8,
  kNegative = 0x10,
  kAlternate = 0x20,
  kShort = 0x40,
  kLong = 0x80,
  kLongLong = 0x100,
  kWide = 0x200,
  kSigned = 0x400,
  kOctalZero = 0x800,
};

// No text that a guest has room for is longer. It also bounds what a mistaken width can ask for.
constexpr uint32_t kLongestText = 0x10000000;
// Caps the precision of numbers, so that `%.1000d` yields 512 digits. Texts are not subject to it.
constexpr int32_t kMostDigits = 512;

constexpr std::string_view kLowerDigits = "0123456789abcdef";
constexpr std::string_view kUpperDigits = "0123456789ABCDEF";

// One conversion between parsing and output. The prefix is kept apart from the text so that zeros
// can go between them. `narrow` and `wide` may point into this very object, so a copy would still
// refer to the original; pass it by reference.
struct Conversion {
  uint32_t flags = 0;
  uint32_t width = 0;
  int32_t precision = -1;  // negative: none
  std::string_view prefix;

  // The converted text: bytes, or 16-bit units when `wide` is set.
  const char* narrow = "";
  const be_u16* wide = nullptr;
  uint32_t length = 0;

  // Where a converted number or character lies.
  std::string buffer;
  be_u16 wide_character;

  void SetText(std::string_view text) {
    narrow = text.data();
    length = static_cast<uint32_t>(text.size());
  }
};

// Leaves the digits to the host's snprintf, with a format rebuilt from the parsed parts: no
// precision and `f` give `%.6f`. For `a` and `A` the precision is not passed on.
std::string FormatGuestFloat(double value, int32_t precision, char letter, uint32_t flags) {
  std::string digits;
  if (letter != 'a' && letter != 'A') {
    if (precision < 0) precision = 6;
    if (precision == 0 && (letter == 'g' || letter == 'G')) precision = 1;
    digits = fmt::format(".{}", std::min(precision, kMostDigits));
  }
  const std::string format = fmt::format("%{}{}{}", flags & kAlternate ? "#" : "", digits, letter);
  // The first call only measures. The second may write size() + 1 bytes, as its terminator falls
  // on the string's own.
  std::string text(std::snprintf(nullptr, 0, format.c_str(), value), 0);
  std::snprintf(text.data(), text.size() + 1, format.c_str(), value);
  return text;
}

// Unit is what the format consists of, Character what the output does. Characters travel between
// the methods as 16-bit values in host order.
template <class Unit, class Character>
class Formatter {
 public:
  Formatter(const Unit* format, GuestArguments& arguments, std::basic_string<Character>* output)
      : format_(format), arguments_(arguments), output_(output) {}

  int32_t Run() {
    while (const uint16_t character = *format_++) {
      if (character != '%') {
        Put(character);
        continue;
      }
      if (*format_ == '%') {
        Put(*format_++);
        continue;
      }
      Conversion conversion;
      const uint16_t letter = ReadConversion(conversion);
      // The terminator has been read by now and format_ points past it, so the loop must not go
      // on. Text already written stays in the output.
      if (!letter) return -1;
      if (letter == 'n') {
        StoreCount(conversion);
        continue;
      }
      Convert(conversion, letter);
      if (!Emit(conversion)) return -1;
    }
    return static_cast<int32_t>(count_);
  }

 private:
  static constexpr bool kWideDefault = sizeof(Unit) == 2;

  static bool IsDigit(uint16_t character) { return character >= '0' && character <= '9'; }

  int32_t NextInt() { return static_cast<int32_t>(arguments_.Next()); }

  // Returns the conversion letter, 0 when the format ends before it.
  uint16_t ReadConversion(Conversion& conversion) {
    uint16_t character = *format_++;
    while (const uint32_t flag = FlagOf(character)) {
      conversion.flags |= flag;
      character = *format_++;
    }
    while (IsDigit(character)) {
      conversion.width = conversion.width * 10 + (character - '0');
      character = *format_++;
    }
    if (character == '*') {
      // A negative width means left alignment. It is negated as unsigned, which is defined even
      // for the lowest 32-bit integer.
      const int32_t width = NextInt();
      if (width < 0) conversion.flags |= kLeft;
      conversion.width = width < 0 ? -static_cast<uint32_t>(width) : width;
      character = *format_++;
    }
    if (character == '.') {
      // A lone point means 0. Counting unsigned keeps long digit runs from overflowing a signed
      // number; a result with the top bit set turns negative and so means no precision, as does a
      // negative argument.
      uint32_t precision = 0;
      character = *format_++;
      while (IsDigit(character)) {
        precision = precision * 10 + (character - '0');
        character = *format_++;
      }
      if (character == '*') {
        precision = NextInt();
        character = *format_++;
      }
      conversion.precision = static_cast<int32_t>(precision);
    }
    // Only one size is read: in `%hld` the `l` becomes the letter, which converts nothing and
    // takes no argument, and the `d` is printed as plain text.
    if (ReadSize(conversion, character)) character = *format_++;
    return character;
  }

  static uint32_t FlagOf(uint16_t character) {
    switch (character) {
      case '-':
        return kLeft;
      case '0':
        return kZeros;
      case '+':
        return kPlus;
      case ' ':
        return kSpace;
      case '#':
        return kAlternate;
      default:
        return 0;
    }
  }

  bool ReadSize(Conversion& conversion, uint16_t character) {
    switch (character) {
      case 'h':
        conversion.flags |= kShort;
        return true;
      case 'l':
        if (*format_ == 'l') {
          ++format_;
          conversion.flags |= kLongLong;
        } else {
          conversion.flags |= kLong;
        }
        return true;
      case 'w':
        conversion.flags |= kWide;
        return true;
      case 'I':
        // Looks ahead without consuming; the second unit is read only if the first matched, so a
        // terminator is never passed. I32 sets no flag since 32 bits are the default.
        if (format_[0] == '6' && format_[1] == '4') {
          format_ += 2;
          conversion.flags |= kLongLong;
        } else if (format_[0] == '3' && format_[1] == '2') {
          format_ += 2;
        }
        return true;
      case 'L':
        return true;
      default:
        return false;
    }
  }

  void StoreCount(const Conversion& conversion) {
    // The argument is consumed even if it turns out null, which keeps later ones in step.
    void* const place = arguments_.NextPointer<void>().get();
    if (!place) return;
    if (conversion.flags & kShort) {
      StoreBig<uint16_t>(place, static_cast<uint16_t>(count_));
    } else {
      StoreBig<uint32_t>(place, static_cast<uint32_t>(count_));
    }
  }

  void Convert(Conversion& conversion, uint16_t letter) {
    switch (letter) {
      case 'd':
      case 'i':
        conversion.flags |= kSigned;
        ConvertInteger(conversion, 10, kLowerDigits);
        break;
      case 'u':
        ConvertInteger(conversion, 10, kLowerDigits);
        break;
      case 'o':
        if (conversion.flags & kAlternate) conversion.flags |= kOctalZero;
        ConvertInteger(conversion, 8, kLowerDigits);
        break;
      case 'x':
        if (conversion.flags & kAlternate) conversion.prefix = "0x";
        ConvertInteger(conversion, 16, kLowerDigits);
        break;
      case 'X':
        if (conversion.flags & kAlternate) conversion.prefix = "0X";
        ConvertInteger(conversion, 16, kUpperDigits);
        break;
      case 'p':
        // A pointer is shown as all of its 32 bits whatever size was given: 0x1234 becomes
        // 00001234.
        conversion.flags &= ~(kShort | kLongLong);
        conversion.precision = 8;
        ConvertInteger(conversion, 16, kUpperDigits);
        break;
      case 'e':
      case 'E':
      case 'f':
      case 'g':
      case 'G':
      case 'a':
      case 'A':
        ConvertFloat(conversion, static_cast<char>(letter));
        break;
      case 'c':
      case 'C':
        ConvertCharacter(conversion, IsWide(conversion, letter == 'c'));
        break;
      case 's':
      case 'S':
        ConvertString(conversion, IsWide(conversion, letter == 's'));
        break;
      default:
        break;
    }
    // Comes after the conversion, because only that knows the sign. A plus flag wins over a space.
    if (conversion.flags & kSigned) {
      conversion.prefix = conversion.flags & kNegative ? "-"
                          : conversion.flags & kPlus   ? "+"
                          : conversion.flags & kSpace  ? " "
                                                       : "";
    }
  }

  void ConvertInteger(Conversion& conversion, uint32_t radix, std::string_view digits) {
    const uint64_t argument = arguments_.Next();
    const bool is_signed = conversion.flags & kSigned;
    int64_t value = static_cast<int64_t>(argument);
    if (conversion.flags & kShort) {
      value = is_signed ? static_cast<int16_t>(argument) : static_cast<uint16_t>(argument);
    } else if (!(conversion.flags & kLongLong)) {
      // Sign extension suits signed letters; for the others the cut to 32 bits further down
      // removes it again. All ones thus print as -1 with `%d` and as 4294967295 with `%u`.
      value = static_cast<int32_t>(argument);
    }
    uint64_t magnitude = static_cast<uint64_t>(value);
    if (is_signed && value < 0) {
      conversion.flags |= kNegative;
      // Negating the unsigned value also works for the lowest 64-bit integer, which has no
      // positive counterpart.
      magnitude = -magnitude;
    }
    if (!(conversion.flags & kLongLong)) magnitude = static_cast<uint32_t>(magnitude);
    // Zero gets no 0x, so `%#x` prints just 0. Signed letters receive their prefix later and are
    // unaffected.
    if (magnitude == 0) conversion.prefix = {};

    // At least one digit by default, but an explicit precision of 0 prints nothing for zero.
    const size_t minimum =
        conversion.precision < 0 ? 1 : std::min(conversion.precision, kMostDigits);
    std::string& text = conversion.buffer;
    for (; magnitude || text.size() < minimum; magnitude /= radix) {
      text += digits[magnitude % radix];
    }
    // Digits are still in reverse, so the end of the text is the leading digit: 8 stands as `01`,
    // becomes `010` and reads 010 once turned round. Zero already ends in 0 and gains nothing.
    if (conversion.flags & kOctalZero && !text.ends_with('0')) text += '0';
    std::reverse(text.begin(), text.end());
    conversion.SetText(text);
  }

  void ConvertFloat(Conversion& conversion, char letter) {
    const double value = std::bit_cast<double>(arguments_.Next());
    conversion.flags |= kSigned;
    if (value < 0) conversion.flags |= kNegative;
    // The sign goes into the prefix and the text is made from the absolute value, so that `%06.1f`
    // of -2.5 can place its zeros in between: -002.5.
    conversion.buffer =
        FormatGuestFloat(std::fabs(value), conversion.precision, letter, conversion.flags);
    conversion.SetText(conversion.buffer);
  }

  // An explicit size decides first. Otherwise lower-case letters follow the function's own width
  // and upper-case ones the other. `ll` has a flag of its own and does not count here.
  static bool IsWide(const Conversion& conversion, bool has_default_width) {
    if (conversion.flags & (kLong | kWide)) return true;
    if (conversion.flags & kShort) return false;
    return has_default_width == kWideDefault;
  }

  void ConvertCharacter(Conversion& conversion, bool wide) {
    const uint64_t argument = arguments_.Next();
    if (wide) {
      conversion.wide_character = static_cast<uint16_t>(argument);
      conversion.wide = &conversion.wide_character;
      // The length is fixed rather than searched for, so a zero character is printed too.
      conversion.length = 1;
    } else {
      conversion.buffer.assign(1, static_cast<char>(argument));
      conversion.SetText(conversion.buffer);
    }
  }

  void ConvertString(Conversion& conversion, bool wide) {
    // The limit is checked before each unit is read, so a text with a precision needs no
    // terminator within that length.
    const uint32_t limit = conversion.precision < 0 ? 0x7FFFFFFF : conversion.precision;
    if (wide) {
      conversion.wide = arguments_.NextPointer<const be_u16>().get();
      if (conversion.wide) {
        while (conversion.length < limit && conversion.wide[conversion.length]) ++conversion.length;
        return;
      }
    } else if (const char* text = arguments_.NextPointer<const char>().get()) {
      conversion.SetText({text, strnlen(text, limit)});
      return;
    }
    // Reached for null pointers of both widths; `wide` is null then, so Emit reads the narrow
    // text. `%.3s` gives `(nu`.
    conversion.SetText(std::string_view("(null)").substr(0, limit));
  }

  bool Emit(const Conversion& conversion) {
    // Computed unsigned and then read as signed: width 3 with 5 characters gives -2, which Pad
    // ignores.
    const int32_t padding = static_cast<int32_t>(
        conversion.width - (conversion.length + static_cast<uint32_t>(conversion.prefix.size())));
    // Tested before anything is written, so a width of 300,000,000 fails instead of filling
    // memory. The 64-bit count keeps the sum from wrapping.
    if (count_ + std::max(padding, 0) + conversion.length > kLongestText) return false;

    // Spaces go before the prefix but zeros after it: `%05d` of -42 gives -0042. Left alignment
    // overrides zeros.
    if (!(conversion.flags & (kLeft | kZeros))) Pad(' ', padding);
    for (const char character : conversion.prefix) Put(character);
    if ((conversion.flags & (kLeft | kZeros)) == kZeros) Pad('0', padding);
    for (uint32_t i = 0; i < conversion.length; ++i) {
      const uint16_t character =
          conversion.wide ? conversion.wide[i].value() : static_cast<uint8_t>(conversion.narrow[i]);
      // Only wide text in a byte function can get here; the characters before it have been written
      // already.
      if (character > 0xFF && !kWideDefault) return false;
      Put(character);
    }
    if (conversion.flags & kLeft) Pad(' ', padding);
    return true;
  }

  void Put(uint16_t character) {
    if (output_) output_->push_back(static_cast<Character>(character));
    // Counts with or without an output, since %n and the result depend on it.
    ++count_;
  }

  void Pad(char character, int32_t count) {
    // A negative count would become a huge size in append.
    if (count <= 0) return;
    if (output_) output_->append(count, character);
    count_ += count;
  }

  const Unit* format_;
  GuestArguments& arguments_;
  std::basic_string<Character>* const output_;
  uint64_t count_ = 0;
};

}  // namespace

int32_t FormatGuestString(const char* format, GuestArguments& arguments, std::string* output) {
  // Read as unsigned, so that bytes from 0x80 up are not sign-extended to 16 bits.
  const auto* bytes = reinterpret_cast<const uint8_t*>(format);
  return Formatter<uint8_t, char>(bytes, arguments, output).Run();
}

int32_t FormatGuestString(const be_u16* format, GuestArguments& arguments, std::u16string* output) {
  return Formatter<be_u16, char16_t>(format, arguments, output).Run();
}

}  // namespace zub::kernel::xboxkrnl
