// The title data in an executable: achievements, texts in several languages, the title's name and
// its image.
//
// A view of somebody else's bytes, which must outlive it. Nothing outside of them is read: an entry
// or a text that would reach there counts as missing.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "zub/core/endian.h"

namespace zub::system {

// The string ids lead to the table of the language in use.
struct XdbfAchievement {
  be_u16 id;
  be_u16 label;
  be_u16 description;
  be_u16 unachieved_description;
  be_u32 image_id;
  be_u16 gamerscore;
  uint8_t unused_0e[2];
  be_u32 flags;
  uint8_t unused_14[16];
};
static_assert(sizeof(XdbfAchievement) == 36);

class XdbfReader {
 public:
  XdbfReader() = default;
  XdbfReader(const uint8_t* blob, uint32_t size);

  // False for bytes of another format: nothing is found in them.
  bool is_valid() const { return !blob_.empty(); }

  // The entry's data, empty when there is no such entry.
  std::span<const uint8_t> GetEntry(uint16_t section, uint64_t id) const;
  std::string GetString(uint32_t language, uint16_t string_id) const;
  std::vector<XdbfAchievement> GetAchievements() const;

  uint32_t DefaultLanguage() const;
  // The preferred language when the title has a name in it, else the default one.
  uint32_t TitleLanguage(uint32_t preferred_language) const;
  std::string TitleNameIn(uint32_t language) const;
  std::string TitleName() const { return TitleNameIn(DefaultLanguage()); }
  std::span<const uint8_t> TitleImage() const;

 private:
  std::span<const uint8_t> blob_;
  std::span<const uint8_t> entries_;  // those in use
  std::span<const uint8_t> data_;
};

}  // namespace zub::system
