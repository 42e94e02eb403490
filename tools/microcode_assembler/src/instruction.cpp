/*
 * Reads the operands that several kinds of instruction share, taking them from the front of a Line
 * and failing through it when they are malformed.
 */
#include "instruction.h"

#include <algorithm>

namespace microcode {
namespace {

// Without a dot all four components are meant. The result otherwise points into the line's text
// and lives no longer than that.
std::string_view ReadComponents(Line& line, std::string_view allowed) {
  if (!line.Take(".")) return "xyzw";
  const std::string_view letters = line.Word();
  if (letters.empty() || letters.size() > 4 || letters.find_first_not_of(allowed) != letters.npos) {
    line.Fail("these are no components");
  }
  return letters;
}

}  // namespace

Index ReadIndex(Line& line, int32_t max) {
  const bool is_bracketed = line.Take("[");
  Index index = {static_cast<uint32_t>(line.Integer(0, max)), Addressing::kAbsolute};
  // A relative index needs the brackets; "3+a0" stops after the 3 and leaves the rest to the
  // caller.
  if (!is_bracketed) return index;
  if (line.Take("+a0")) {
    index.addressing = Addressing::kAddressRegister;
  } else if (line.Take("+aL")) {
    index.addressing = Addressing::kLoopIndex;
  }
  line.Expect("]");
  return index;
}

Index ReadRegisterIndex(Line& line) {
  const Index index = ReadIndex(line, 63);
  if (index.addressing == Addressing::kAddressRegister) line.Fail("a0 addresses constants only");
  return index;
}

Swizzle ReadSwizzle(Line& line) {
  constexpr std::string_view kChannels = "xyzw";
  const std::string_view letters = ReadComponents(line, kChannels);
  Swizzle swizzle;
  for (size_t i = 0; i < 4; ++i) {
    // The last letter fills up the rest: ".xy" gives 0, 1, 1, 1.
    swizzle[i] = kChannels.find(letters[std::min(i, letters.size() - 1)]);
  }
  return swizzle;
}

std::string_view ReadWriteMask(Line& line) { return ReadComponents(line, "xyzw01_"); }

}  // namespace microcode
