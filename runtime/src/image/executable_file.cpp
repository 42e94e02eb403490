#include "executable_file.h"

#include <algorithm>
#include <cstring>

#include "lzx.h"
#include "zub/core/aes.h"
#include "zub/core/digest.h"

namespace zub::runtime {
namespace {

using namespace executable;

// No heap takes a larger image.
constexpr uint32_t kLargestImage = 0x10000000;
constexpr uint32_t kLargestHeader = 0x1000000;

std::span<const Field> FieldsOf(Bytes header) {
  const auto* start = RecordAt<Header>(header, 0);
  return start ? RecordsAt<Field>(header, sizeof(Header), start->field_count)
               : std::span<const Field>();
}

const Field* FindField(Bytes header, uint32_t key) {
  for (const Field& field : FieldsOf(header)) {
    if (field.key == key) return &field;
  }
  return nullptr;
}

std::vector<uint8_t> Decrypt(Bytes data, const ImageKey& key, const uint8_t* encrypted_image_key) {
  std::array<uint8_t, kAes128ScheduleSize> schedule;
  ImageKey feed{};
  ImageKey image_key;
  AesKeyExpand128(key.data(), schedule.data());
  AesCbcDecrypt128(schedule.data(), encrypted_image_key, 1, image_key.data(), feed.data());

  std::vector<uint8_t> decrypted(data.begin(), data.end());
  feed = {};
  AesKeyExpand128(image_key.data(), schedule.data());
  AesCbcDecrypt128(schedule.data(), data.data(), data.size() / kAesBlockSize, decrypted.data(),
                   feed.data());
  return decrypted;
}

std::string ReadPacked(Bytes file, const std::optional<ImageKey>& key, PackedExecutable* out) {
  const auto* header = RecordAt<Header>(file, 0);
  if (!header || header->magic != kMagic) return "it is no executable image";
  if (header->header_size > file.size() || header->header_size > kLargestHeader) {
    return "its header is cut short";
  }
  out->header = file.first(header->header_size);
  out->format = FindFieldRecord(out->header, kFileFormat);
  const auto* format = RecordAt<FileFormat>(out->format, 0);
  const auto* security = FindSecurityInformation(out->header);
  if (!format || !security) return "its header is broken";

  const Bytes data = file.subspan(header->header_size);
  if (format->encryption == kPlain) {
    out->data.assign(data.begin(), data.end());
  } else if (format->encryption == kEncrypted) {
    if (!key) return "it is encrypted, and no key is set (image_key_file)";
    out->data = Decrypt(data, *key, security->image_key);
  } else {
    return "its encryption is not known";
  }
  return {};
}

std::string ExpandZeros(const PackedExecutable& file, std::span<uint8_t> image) {
  const uint32_t count =
      (RecordAt<FileFormat>(file.format, 0)->size - sizeof(FileFormat)) / sizeof(ZerosLeftOutBlock);
  const auto blocks = RecordsAt<ZerosLeftOutBlock>(file.format, sizeof(FileFormat), count);
  if (blocks.size() != count) return "its list of blocks is broken";
  size_t from = 0;
  for (const ZerosLeftOutBlock& block : blocks) {
    if (block.data_size > file.data.size() - from || block.data_size > image.size()) {
      return "it is cut short";
    }
    std::copy_n(&file.data[from], block.data_size, image.begin());
    from += block.data_size;
    image = image.subspan(block.data_size);
    if (block.zero_size > image.size()) return "its list of blocks is broken";
    std::fill_n(image.begin(), block.zero_size, 0);
    image = image.subspan(block.zero_size);
  }
  std::ranges::fill(image, 0);
  return {};
}

// Calls `use` with each block's contents, once its digest has been found right.
template <class Use>
std::string ForEachBlock(const PackedExecutable& file, Use use) {
  const auto* lzx = RecordAt<LzxDescription>(file.format, sizeof(FileFormat));
  if (!lzx) return "its header is broken";
  const BlockDescription* description = &lzx->first_block;
  for (size_t offset = 0; description->size;) {
    const uint32_t size = description->size;
    const auto* next = RecordAt<BlockDescription>(file.data, offset);
    if (!next || size < sizeof(BlockDescription) || size > file.data.size() - offset) {
      return "it is cut short";
    }
    sha1::SHA1 digest;
    digest.Add(&file.data[offset], size);
    if (std::memcmp(digest.Finish().data(), description->digest, sizeof(description->digest))) {
      return "its data is damaged, or the key is not the right one";
    }
    std::string error = use(Bytes(file.data).subspan(offset + sizeof(BlockDescription),
                                                     size - sizeof(BlockDescription)));
    if (!error.empty()) return error;
    offset += size;
    description = next;
  }
  return {};
}

std::string ExpandLzx(const PackedExecutable& file, std::span<uint8_t> image) {
  std::vector<uint8_t> stream;
  stream.reserve(file.data.size());
  // A block is a list of frames, each with its size before it.
  std::string error = ForEachBlock(file, [&](Bytes block) -> std::string {
    for (size_t offset = 0;;) {
      const auto* size = RecordAt<be_u16>(block, offset);
      if (!size || !*size) return {};
      offset += sizeof(*size);
      if (*size > block.size() - offset) return "one of its frames is cut short";
      const Bytes frame = block.subspan(offset, *size);
      stream.insert(stream.end(), frame.begin(), frame.end());
      offset += *size;
    }
  });
  if (!error.empty()) return error;
  const auto* lzx = RecordAt<LzxDescription>(file.format, sizeof(FileFormat));
  return DecodeLzx(stream, lzx->window_size, {}, image) ? "" : "its data cannot be decompressed";
}

// Copies [from, from + size) to `to`, where both ranges lie in the bytes.
bool MoveWithin(std::vector<uint8_t>& bytes, uint32_t from, uint32_t to, uint32_t size) {
  if (uint64_t{from} + size > bytes.size() || uint64_t{to} + size > bytes.size()) return false;
  std::memmove(bytes.data() + to, bytes.data() + from, size);
  return true;
}

// Deltas stand one after the other; an empty one ends them early.
bool ApplyDeltas(Bytes deltas, uint32_t window_size, std::vector<uint8_t>& target) {
  std::vector<uint8_t> piece;
  for (size_t offset = 0; offset < deltas.size();) {
    const auto* delta = RecordAt<Delta>(deltas, offset);
    if (!delta || (!delta->size && !delta->compressed_size)) return true;
    offset += sizeof(Delta);
    const uint32_t size = delta->size;
    if (uint64_t{delta->target} + size > target.size()) return false;
    uint8_t* const to = target.data() + delta->target;
    if (delta->compressed_size == Delta::kZeros) {
      std::fill_n(to, size, 0);
      continue;
    }
    if (uint64_t{delta->source} + size > target.size()) return false;
    if (delta->compressed_size == Delta::kCopy) {
      std::memmove(to, target.data() + delta->source, size);
      continue;
    }
    if (delta->compressed_size > deltas.size() - offset) return false;
    piece.resize(size);
    if (!DecodeLzx(deltas.subspan(offset, delta->compressed_size), window_size,
                   Bytes(target).subspan(delta->source, size), piece)) {
      return false;
    }
    std::ranges::copy(piece, to);
    offset += delta->compressed_size;
  }
  return true;
}

bool PatchHeader(const PatchDescription& description, Bytes deltas, uint32_t window_size,
                 std::vector<uint8_t>& header) {
  const uint32_t size = description.target_header_size;
  if (size > kLargestHeader) return false;
  header.resize(std::max<size_t>(header.size(), size));
  if (!MoveWithin(header, description.header_source_offset, description.header_target_offset,
                  description.header_source_size) ||
      !ApplyDeltas(deltas, window_size, header)) {
    return false;
  }
  header.resize(size);
  return !FieldsOf(header).empty();
}

}  // namespace

Bytes FindFieldRecord(Bytes header, uint32_t key) {
  const Field* field = FindField(header, key);
  return field && field->value < header.size() ? header.subspan(field->value) : Bytes();
}

std::optional<uint32_t> FindFieldValue(Bytes header, uint32_t key) {
  const Field* field = FindField(header, key);
  return field ? std::optional(field->value.value()) : std::nullopt;
}

const SecurityInformation* FindSecurityInformation(Bytes header) {
  const auto* start = RecordAt<Header>(header, 0);
  return start ? RecordAt<SecurityInformation>(header, start->security_offset) : nullptr;
}

std::span<const PageDescriptor> FindPageDescriptors(Bytes header) {
  const SecurityInformation* security = FindSecurityInformation(header);
  if (!security) return {};
  return RecordsAt<PageDescriptor>(
      header, RecordAt<Header>(header, 0)->security_offset + sizeof(SecurityInformation),
      security->page_descriptor_count);
}

std::string ReadExecutable(Bytes file, const std::optional<ImageKey>& key,
                           PackedExecutable* out_executable) {
  std::string error = ReadPacked(file, key, out_executable);
  if (!error.empty()) return error;
  if (RecordAt<Header>(file, 0)->module_flags & kPatch) return "it is a patch of another image";
  const uint32_t image_size = out_executable->image_size();
  return image_size && image_size <= kLargestImage ? "" : "its size is none of an image";
}

std::string PackedExecutable::Expand(std::span<uint8_t> image) const {
  switch (compression()) {
    case kUncompressed:
      if (data.size() < image.size()) return "it is cut short";
      std::copy_n(data.begin(), image.size(), image.begin());
      return {};
    case kZerosLeftOut:
      return ExpandZeros(*this, image);
    case kLzx:
      return ExpandLzx(*this, image);
    default:
      return "its compression is not known";
  }
}

std::string ApplyPatch(Bytes patch_file, const std::optional<ImageKey>& key,
                       Executable* executable) {
  PackedExecutable patch;
  std::string error = ReadPacked(patch_file, key, &patch);
  if (!error.empty()) return error;
  const Bytes record = FindFieldRecord(patch.header, kPatchDescription);
  const auto* description = RecordAt<PatchDescription>(record, 0);
  const auto* lzx = RecordAt<LzxDescription>(patch.format, sizeof(FileFormat));
  if (!description || !lzx || description->size < sizeof(PatchDescription) ||
      description->size > record.size() || patch.compression() != kLzxDeltas) {
    return "it is no patch of this kind";
  }

  const SecurityInformation* old_security = FindSecurityInformation(executable->header);
  sha1::SHA1 digest;
  digest.Add(old_security->signature, sizeof(old_security->signature));
  if (std::memcmp(digest.Finish().data(), description->source_digest, 20)) {
    return "it belongs to another version of the image";
  }

  constexpr const char* kBroken = "its data is broken";
  std::vector<uint8_t> header = executable->header;
  const Bytes header_deltas = record.first(description->size).subspan(sizeof(PatchDescription));
  if (!PatchHeader(*description, header_deltas, lzx->window_size, header)) return kBroken;
  const SecurityInformation* security = FindSecurityInformation(header);
  if (!security || !security->image_size || security->image_size > kLargestImage) return kBroken;

  std::vector<uint8_t> image = executable->image;
  image.resize(std::max<size_t>(image.size(), security->image_size));
  if (!MoveWithin(image, description->image_source_offset, description->image_target_offset,
                  description->image_source_size)) {
    return kBroken;
  }
  error = ForEachBlock(patch, [&](Bytes block) -> std::string {
    return ApplyDeltas(block, lzx->window_size, image) ? "" : kBroken;
  });
  if (!error.empty()) return error;
  image.resize(security->image_size);
  executable->header = std::move(header);
  executable->image = std::move(image);
  return {};
}

}  // namespace zub::runtime
