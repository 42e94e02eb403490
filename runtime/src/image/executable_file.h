// An executable file, taken apart: its header, and the image as it lies in guest memory.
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

#include "zub/system/executable_format.h"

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

struct ExecutableFile {
  std::vector<uint8_t> header;
  std::vector<uint8_t> image;
};

// Both answer with what is wrong, or with an empty text. The key is needed for encrypted files.
std::string ReadExecutable(Bytes file, const std::optional<ImageKey>& key,
                           ExecutableFile* out_executable);
// Leaves the executable as it was when the patch does not fit.
std::string ApplyPatch(Bytes patch_file, const std::optional<ImageKey>& key,
                       ExecutableFile* executable);

}  // namespace zub::runtime
