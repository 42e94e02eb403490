// Reads a GPU trace back, by the layout of the file alone.
#pragma once

#include <snappy.h>

#include <cstring>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

#include "text_files.h"
#include "zub/graphics/trace_writer.h"

namespace zub::test {

// Splits a trace file into a header of 48 bytes and the records after it, all within the reader's
// constructor. Each record begins with a type word, which selects how many fields follow and
// whether they describe a block of data. Every byte passes through Take, which advances the
// position and throws when too little is left, so a reader that exists holds only whole records.
struct TraceRecord {
  graphics::TraceRecordType type;
  std::vector<uint32_t> fields;
  std::string data;  // unpacked
};

// Throws when the file does not end with a whole record.
class TraceReader {
 public:
  explicit TraceReader(const std::filesystem::path& path) : bytes_(ReadText(path)) {
    header = Take(48);
    while (position_ < bytes_.size()) records.push_back(TakeRecord());
  }

  std::string header;
  std::vector<TraceRecord> records;

 private:
  struct Layout {
    uint32_t field_count;
    int encoding_field = -1;  // the encoded length follows it
  };
  static constexpr uint32_t kTypeCount = 12;

  TraceRecord TakeRecord() {
    // Indexed by record type. {4, 1} means four fields, with the encoding in field 1 and the
    // encoded length in field 2.
    constexpr Layout kLayouts[kTypeCount] = {{2},    {0},    {2},    {0}, {2},    {0},
                                             {4, 1}, {4, 1}, {2, 0}, {1}, {5, 3}, {3, 1}};
    const uint32_t type = TakeWord();
    if (type >= kTypeCount) throw std::runtime_error("unknown record");
    const auto [field_count, encoding] = kLayouts[type];
    TraceRecord record{static_cast<graphics::TraceRecordType>(type)};
    for (uint32_t i = 0; i < field_count; ++i) record.fields.push_back(TakeWord());
    if (record.type == graphics::TraceRecordType::kPacketStart) {
      // This length counts words, not bytes, and the data is stored unpacked.
      record.data = Take(4 * record.fields[1]);
    }
    if (encoding < 0) return record;

    const std::string block = Take(record.fields[encoding + 1]);
    // Encoding 0 is plain data; anything else is unpacked as Snappy.
    if (record.fields[encoding] == 0) {
      record.data = block;
    } else if (!snappy::Uncompress(block.data(), block.size(), &record.data)) {
      throw std::runtime_error("damaged block");
    }
    return record;
  }

  uint32_t TakeWord() {
    uint32_t word;
    std::memcpy(&word, Take(4).data(), 4);
    return word;
  }

  std::string Take(size_t size) {
    // Compares with what is left rather than adding to the position, so a huge size from a damaged
    // file can't overflow the sum.
    if (size > bytes_.size() - position_) throw std::runtime_error("the trace ends early");
    position_ += size;
    return bytes_.substr(position_ - size, size);
  }

  std::string bytes_;
  size_t position_ = 0;
};

}  // namespace zub::test
