// An executable file, taken apart: its header, and the data that the image is expanded from.
//
// All of this works on bytes alone. The files come from outside, so every offset and size in them
// is checked against what is there.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "zub/image/executable_format.h"

namespace zub::runtime {

using Bytes = std::span<const uint8_t>;
using ImageKey = std::array<uint8_t, 16>;

// A record in some bytes, or null where they do not hold it.
template <class Record>
const Record* RecordAt(Bytes bytes, uint64_t offset) {
  if (offset > bytes.size() || bytes.size() - offset < sizeof(Record)) return nullptr;
  return reinterpret_cast<const Record*>(bytes.data() + offset);
}

// `count` records, or none where the bytes do not hold them all.
template <class Record>
std::span<const Record> RecordsAt(Bytes bytes, uint64_t offset, uint64_t count) {
  if (offset > bytes.size() || (bytes.size() - offset) / sizeof(Record) < count) return {};
  return {reinterpret_cast<const Record*>(bytes.data() + offset), count};
}

// The bytes of a field's record, from its start to the header's end. Empty when there is no such
// field.
Bytes FindFieldRecord(Bytes header, uint32_t key);
std::optional<uint32_t> FindFieldValue(Bytes header, uint32_t key);
const executable::SecurityInformation* FindSecurityInformation(Bytes header);
std::span<const executable::PageDescriptor> FindPageDescriptors(Bytes header);

// All of the following answer with what is wrong, or with an empty text.

// What a file holds, decrypted and still compressed. The header stays the file's.
struct PackedExecutable {
  Bytes header;
  Bytes format;  // the FileFormat with what follows it
  std::vector<uint8_t> data;

  executable::Compression compression() const {
    return static_cast<executable::Compression>(
        RecordAt<executable::FileFormat>(format, 0)->compression.value());
  }
  uint32_t image_size() const { return FindSecurityInformation(header)->image_size; }
  // Writes the whole image, of image_size() bytes.
  std::string Expand(std::span<uint8_t> image) const;
};

// The key is needed for encrypted files.
std::string ReadExecutable(Bytes file, const std::optional<ImageKey>& key,
                           PackedExecutable* out_executable);

struct Executable {
  std::vector<uint8_t> header;
  std::vector<uint8_t> image;
};

// Leaves the executable as it was when the patch does not fit.
std::string ApplyPatch(Bytes patch_file, const std::optional<ImageKey>& key,
                       Executable* executable);

}  // namespace zub::runtime
