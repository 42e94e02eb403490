/*
 * Finds texts, images and achievements in a big-endian XDBF blob without copying it. The
 * constructor checks the header and cuts the blob into entries_ and data_; GetEntry searches the
 * one for a range in the other, and the remaining lookups build on it. The blob has to outlive the
 * reader and the spans it returns. Malformed or absent data gives empty results or a fallback
 * language.
 */
#include "zub/system/xdbf_reader.h"

#include <algorithm>
#include <cstring>

namespace zub::system {
namespace {

// The header is followed by the entries, a table of free ranges and the data. Nothing is aligned.
constexpr uint32_t kHeaderSize = 24;
// Section (2 bytes), id (8), offset (4) and size (4).
constexpr uint32_t kEntrySize = 18;
constexpr uint32_t kFreeRangeSize = 8;

enum Section : uint16_t { kMetadata = 1, kImages = 2, kStrings = 3 };

constexpr uint64_t kAchievements = 0x58414348;     // "XACH"
constexpr uint64_t kDefaultLanguage = 0x58535443;  // "XSTC"
constexpr uint16_t kTitle = 0x8000;                // the id of its image, and of its name
constexpr uint32_t kEnglish = 1;

// The data of an entry begins with 12 bytes that nobody needs. A table's count follows them.
constexpr size_t kDataBegin = 12;

// A table's records, at most as many as its count says.
struct Table {
  // An entry of fewer than 14 bytes leaves an empty table.
  explicit Table(std::span<const uint8_t> entry) {
    if (entry.size() < kDataBegin + sizeof(count)) return;
    count = LoadBig<uint16_t>(&entry[kDataBegin]);
    records = entry.subspan(kDataBegin + sizeof(count));
  }

  uint16_t count = 0;
  std::span<const uint8_t> records;
};

}  // namespace

XdbfReader::XdbfReader(const uint8_t* blob, uint32_t size) {
  if (!blob || size <= kHeaderSize || std::memcmp(blob, "XDBF", 4) != 0) return;
  blob_ = {blob, size};
  // Held in 64 bits, because a large slot count times 18 overflows 32.
  const uint64_t entry_slots = LoadBig<uint32_t>(blob + 8);
  const uint64_t entry_count = LoadBig<uint32_t>(blob + 12);
  const uint64_t free_slots = LoadBig<uint32_t>(blob + 16);
  // Slots count here, used or not: 10 entry slots and 5 free ones put the data at 24 + 180 + 40 =
  // 244.
  const uint64_t data = kHeaderSize + entry_slots * kEntrySize + free_slots * kFreeRangeSize;
  if (data > size) return;
  entries_ = blob_.subspan(kHeaderSize, std::min(entry_count, entry_slots) * kEntrySize);
  data_ = blob_.subspan(data);
}

std::span<const uint8_t> XdbfReader::GetEntry(uint16_t section, uint64_t id) const {
  for (size_t i = 0; i < entries_.size(); i += kEntrySize) {
    const uint8_t* const entry = &entries_[i];
    if (LoadBig<uint16_t>(entry) != section || LoadBig<uint64_t>(entry + 2) != id) continue;
    const uint32_t offset = LoadBig<uint32_t>(entry + 10);
    const uint32_t size = LoadBig<uint32_t>(entry + 14);
    // Adding offset and size could wrap around. With 100 bytes of data, offset 90 and size 20
    // fail, as only 10 are left.
    if (offset > data_.size() || size > data_.size() - offset) break;
    return data_.subspan(offset, size);
  }
  return {};
}

std::string XdbfReader::GetString(uint32_t language, uint16_t string_id) const {
  constexpr size_t kTextBegin = 4;  // behind the text's id and length
  auto [count, texts] = Table(GetEntry(kStrings, language));
  // Records vary in length, so each has to be walked over: a text of 5 bytes takes 9. The walk
  // ends at the count or at the first record that does not fit.
  for (; count && texts.size() >= kTextBegin; --count) {
    const uint16_t length = LoadBig<uint16_t>(&texts[2]);
    if (length > texts.size() - kTextBegin) break;
    if (LoadBig<uint16_t>(texts.data()) == string_id) {
      return {reinterpret_cast<const char*>(texts.data()) + kTextBegin, length};
    }
    texts = texts.subspan(kTextBegin + length);
  }
  return {};
}

std::vector<XdbfAchievement> XdbfReader::GetAchievements() const {
  const Table table(GetEntry(kMetadata, kAchievements));
  const size_t count =
      std::min<size_t>(table.count, table.records.size() / sizeof(XdbfAchievement));
  std::vector<XdbfAchievement> achievements(count);
  // An empty table may have a null pointer, which memcpy must not get even for 0 bytes.
  if (count) {
    std::memcpy(achievements.data(), table.records.data(), count * sizeof(XdbfAchievement));
  }
  return achievements;
}

uint32_t XdbfReader::DefaultLanguage() const {
  const std::span<const uint8_t> entry = GetEntry(kMetadata, kDefaultLanguage);
  return entry.size() < kDataBegin + 4 ? kEnglish : LoadBig<uint32_t>(&entry[kDataBegin]);
}

uint32_t XdbfReader::TitleLanguage(uint32_t preferred_language) const {
  return TitleNameIn(preferred_language).empty() ? DefaultLanguage() : preferred_language;
}

std::string XdbfReader::TitleNameIn(uint32_t language) const { return GetString(language, kTitle); }

std::span<const uint8_t> XdbfReader::TitleImage() const { return GetEntry(kImages, kTitle); }

}  // namespace zub::system
