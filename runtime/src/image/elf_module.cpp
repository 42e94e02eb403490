#include "elf_module.h"

#include <algorithm>
#include <cstring>

#include "zub/core/endian.h"

namespace zub::runtime {
namespace {

constexpr uint8_t kIdentity[] = {0x7F, 'E', 'L', 'F', 1, 2, 1};  // 32 bits, big-endian
constexpr uint16_t kPowerPc = 20;
constexpr uint16_t kExecutableType = 2;
constexpr uint32_t kLoadedSegment = 1;

struct ElfHeader {
  uint8_t identity[16];
  be_u16 type;
  be_u16 machine;
  be_u32 version;
  be_u32 entry;
  be_u32 segments_offset;
  be_u32 sections_offset;
  be_u32 flags;
  be_u16 header_size;
  be_u16 segment_size;
  be_u16 segment_count;
  be_u16 section_size;
  be_u16 section_count;
  be_u16 names_section;
};
static_assert(sizeof(ElfHeader) == 52);

struct Segment {
  be_u32 type;
  be_u32 offset;
  be_u32 address;
  be_u32 physical_address;
  be_u32 file_size;
  be_u32 memory_size;
  be_u32 flags;
  be_u32 alignment;
};
static_assert(sizeof(Segment) == 32);

struct Section {
  be_u32 name;
  be_u32 type;
  be_u32 flags;
  be_u32 address;
  be_u32 offset;
  be_u32 size;
  be_u32 unused_18[4];
};
static_assert(sizeof(Section) == 40);

}  // namespace

bool ElfModule::IsElf(Bytes file) {
  return file.size() >= 4 && std::memcmp(file.data(), kIdentity, 4) == 0;
}

std::string ElfModule::Load(Bytes file) {
  const auto* header = RecordAt<ElfHeader>(file, 0);
  if (!header || std::memcmp(header->identity, kIdentity, sizeof(kIdentity)) ||
      header->type != kExecutableType || header->machine != kPowerPc ||
      header->segment_size != sizeof(Segment)) {
    return "it is no executable for the console's processor";
  }
  std::vector<Segment> segments;
  for (const Segment& segment :
       RecordsAt<Segment>(file, header->segments_offset, header->segment_count)) {
    if (segment.type == kLoadedSegment && segment.memory_size) segments.push_back(segment);
  }
  if (segments.empty()) return "it has nothing to load";

  constexpr uint64_t kLargestPage = 0x10000;
  uint64_t start = ~uint64_t{0};
  uint64_t end = 0;
  for (const Segment& segment : segments) {
    start = std::min<uint64_t>(start, segment.address / kLargestPage * kLargestPage);
    end = std::max<uint64_t>(end, uint64_t{segment.address} + segment.memory_size);
  }
  if (end >> 32) return "its addresses are none";
  entry_point_ = header->entry;
  std::string error = Reserve(static_cast<uint32_t>(start), 0, end - start);
  if (!error.empty()) return error;
  for (const Segment& segment : segments) {
    const auto data = RecordsAt<uint8_t>(file, segment.offset, segment.file_size);
    if (data.size() != segment.file_size || segment.file_size > segment.memory_size) {
      return "one of its segments is cut short";
    }
    uint8_t* const memory = Translate(segment.address, segment.memory_size);
    std::fill(std::ranges::copy(data, memory).out, memory + segment.memory_size, 0);
  }
  if (header->section_size == sizeof(Section)) ReadSections(file);
  return {};
}

void ElfModule::ReadSections(Bytes file) {
  const auto* header = RecordAt<ElfHeader>(file, 0);
  const auto sections = RecordsAt<Section>(file, header->sections_offset, header->section_count);
  if (header->names_section >= sections.size()) return;
  const Section& names = sections[header->names_section];
  for (const Section& section : sections) {
    const auto* name = RecordAt<char>(file, uint64_t{names.offset} + section.name);
    if (!section.address || !name || !Translate(section.address, section.size)) continue;
    const size_t longest = file.size() - names.offset - section.name;
    sections_.push_back(
        {std::string(name, strnlen(name, longest)), section.address, section.size, section.flags});
  }
}

}  // namespace zub::runtime
