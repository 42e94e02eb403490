/*
 * Builds console executables, patches and ELF files in memory from a description of an image. An
 * executable starts as the finished memory image, which is then packed; the header comes after
 * that, because it carries the record describing the packing and a digest of the unpacked bytes.
 * Encryption is left to the final joining of header and data. A patch finishes both images and
 * packs their differences through the same block and header code. Fields are set through
 * references into growing byte vectors, so the space must exist first and a reference is dead once
 * its vector grows.
 */
#include "image_writer/image_writer.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "zub/core/aes.h"
#include "zub/core/bits.h"
#include "zub/core/digest.h"
#include "zub/image/pe_format.h"

namespace image_writer {
namespace {

using namespace zub::runtime::executable;
using zub::be_u16;
using zub::be_u32;
namespace pe = zub::runtime::pe;

// The compressor gets this size and the LZX description records it, so a reader sets up the same
// window. The two must not drift apart.
constexpr uint32_t kWindowSize = 0x20000;
// Images are padded to whole pages of this size, which lets the zero search take full pages and
// makes the page count in the header exact.
constexpr uint32_t kPageSize = 0x10000;
constexpr uint32_t kExportsOffset = 0x1000;

// Key of the files' data; the console's makers chose one for each file.
constexpr Key kImageKey = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16};

void Append(Bytes& bytes, std::span<const uint8_t> data) {
  const size_t offset = bytes.size();
  bytes.resize(offset + data.size());
  // With no data the offset equals the size, and indexing there would be out of range. The data
  // must not lie in the same vector, since the resize may move it.
  if (!data.empty()) std::memcpy(&bytes[offset], data.data(), data.size());
}

// The span points at the record itself. A temporary is fine within a single call to Append, but
// the span must not be kept longer.
template <class Record>
std::span<const uint8_t> BytesOf(const Record& record) {
  static_assert(std::is_trivially_copyable_v<Record>);
  return {reinterpret_cast<const uint8_t*>(&record), sizeof(record)};
}

// Nothing checks the bounds. The record type also settles the byte order: be_u32 stores
// big-endian, as the console's headers need, while plain integers keep the host's order, as in the
// PE tables.
template <class Record>
Record& At(Bytes& bytes, size_t offset) {
  return *reinterpret_cast<Record*>(bytes.data() + offset);
}

// Writes no terminator, so callers leave room for one and count on the byte after the text being
// zero already.
void PutText(Bytes& bytes, size_t offset, std::string_view text) {
  std::ranges::copy(text, bytes.begin() + static_cast<ptrdiff_t>(offset));
}

std::array<uint8_t, 20> DigestOf(std::span<const uint8_t> data) {
  zub::sha1::SHA1 digest;
  digest.Add(data.data(), data.size());
  return digest.Finish();
}

// Needs at least one export, which the caller checks. The directory is followed by the function
// offsets, name offsets, name indices and finally the texts, all given relative to the base.
void WriteExports(const Image& image, Bytes& bytes) {
  const uint32_t first = std::ranges::min(image.exports, {}, &Export::ordinal).ordinal;
  const uint32_t last = std::ranges::max(image.exports, {}, &Export::ordinal).ordinal;
  auto& directory = At<pe::ExportDirectory>(bytes, kExportsOffset);
  directory.first_ordinal = first;
  // The function table covers the whole range of ordinals, not just those in use. Ordinals 3 and 5
  // give a count of 3 and the indices 0 and 2; entry 1 keeps what the image had there.
  directory.function_count = last - first + 1;
  directory.name_count = static_cast<uint32_t>(image.exports.size());
  directory.functions = kExportsOffset + sizeof(directory);
  directory.names = directory.functions + 4 * directory.function_count;
  directory.name_indices = directory.names + 4 * directory.name_count;

  uint32_t text = directory.name_indices + 2 * directory.name_count;
  for (uint32_t i = 0; i < directory.name_count; ++i) {
    const Export& each = image.exports[i];
    const uint32_t index = each.ordinal - first;
    At<uint32_t>(bytes, directory.functions + 4 * index) = each.address - image.base;
    At<uint32_t>(bytes, directory.names + 4 * i) = text;
    At<uint16_t>(bytes, directory.name_indices + 2 * i) = static_cast<uint16_t>(index);
    PutText(bytes, text, each.name);
    // The extra byte separates this name from the next one and serves as its terminator.
    text += static_cast<uint32_t>(each.name.size()) + 1;
  }
}

void WritePeHeaders(const Image& image, Bytes& bytes) {
  constexpr uint32_t kPeOffset = 0x80;
  constexpr uint32_t kOptionalHeader = kPeOffset + sizeof(pe::FileHeader);
  // The optional header of a 32-bit PE file has 96 bytes of fixed fields, then 16 directories of 8
  // bytes each: 96 + 128 = 224. The directory count set below has to match.
  constexpr uint16_t kOptionalHeaderSize = 224;
  auto& dos_header = At<pe::DosHeader>(bytes, 0);
  dos_header.magic = pe::kDosMagic;
  dos_header.pe_offset = kPeOffset;
  auto& file_header = At<pe::FileHeader>(bytes, kPeOffset);
  file_header.magic = pe::kPeMagic;
  file_header.section_count = static_cast<uint16_t>(image.sections.size());
  file_header.optional_header_size = kOptionalHeaderSize;
  if (image.entry_point) {
    // PE headers hold addresses relative to the base, while the field in the console's own header
    // takes the full address.
    At<uint32_t>(bytes, kOptionalHeader + pe::kEntryPoint) = image.entry_point - image.base;
  }
  At<uint32_t>(bytes, kOptionalHeader + pe::kDirectoryCount) = 16;
  if (!image.exports.empty()) {
    At<uint32_t>(bytes, kOptionalHeader + pe::kExportDirectory) = kExportsOffset;
    WriteExports(image, bytes);
  }
  size_t offset = kOptionalHeader + kOptionalHeaderSize;
  for (const Section& section : image.sections) {
    auto& header = At<pe::SectionHeader>(bytes, offset);
    // Copies no more than the field holds and adds no terminator, so a longer name is cut.
    section.name.copy(header.name, sizeof(header.name));
    header.virtual_size = section.size;
    header.virtual_address = section.address - image.base;
    header.raw_size = section.size;
    header.characteristics = section.flags;
    offset += sizeof(header);
  }
}

// The image as it has to lie in memory.
Bytes FinishImage(const Image& image) {
  Bytes bytes = image.bytes;
  // The padding has to come before the headers and import records are written into the vector. One
  // byte more than a page, 0x10001, becomes 0x20000.
  bytes.resize(zub::RoundUp(bytes.size(), kPageSize));
  WritePeHeaders(image, bytes);
  for (const Import& import : image.imports) {
    // A slot holds the bare ordinal, so its upper half is zero. The thunk has the same ordinal
    // below a marker in the top byte, which tells the two kinds of record apart.
    At<be_u32>(bytes, import.slot - image.base) = import.ordinal;
    if (import.thunk) {
      At<be_u32>(bytes, import.thunk - image.base) = kImportThunk << 24 | import.ordinal;
    }
  }
  return bytes;
}

Bytes ImportTablesOf(const Image& image) {
  std::vector<std::string> names;
  for (const Import& import : image.imports) {
    // Compares with the last name only, which is why the imports of a library must stand together.
    // A name that came back later would be listed twice, each time with all of its imports.
    if (names.empty() || names.back() != import.library) names.push_back(import.library);
  }
  Bytes name_table;
  for (const std::string& name : names) {
    const size_t offset = name_table.size();
    // Adding 4 before the division makes room for a terminator and rounds up to a multiple of 4: a
    // name of 7 characters takes 8 bytes, one of 8 takes 12.
    name_table.resize(offset + (name.size() + 4) / 4 * 4);
    PutText(name_table, offset, name);
  }
  Bytes libraries;
  for (size_t i = 0; i < names.size(); ++i) {
    std::vector<be_u32> places;
    for (const Import& import : image.imports) {
      if (import.library != names[i]) continue;
      places.emplace_back() = import.slot;
      // A function takes two places, its slot and then its thunk. The count below is therefore one
      // of places: a variable and a function make 3.
      if (import.thunk) places.emplace_back() = import.thunk;
    }
    ImportLibrary library{};
    library.size = static_cast<uint32_t>(sizeof(library) + places.size() * sizeof(be_u32));
    library.name_index = static_cast<uint16_t>(i);
    library.import_count = static_cast<uint16_t>(places.size());
    Append(libraries, BytesOf(library));
    for (const be_u32& place : places) Append(libraries, BytesOf(place));
  }
  ImportTables tables{};
  tables.size = static_cast<uint32_t>(sizeof(tables) + name_table.size() + libraries.size());
  tables.names_size = static_cast<uint32_t>(name_table.size());
  tables.library_count = static_cast<uint32_t>(names.size());
  Bytes record;
  Append(record, BytesOf(tables));
  Append(record, name_table);
  Append(record, libraries);
  return record;
}

Bytes ResourcesOf(const Image& image) {
  Bytes record;
  be_u32 size{};
  // The size counts its own four bytes as well as the entries.
  size = static_cast<uint32_t>(sizeof(size) +
                               image.resources.size() * sizeof(zub::runtime::executable::Resource));
  Append(record, BytesOf(size));
  for (const Resource& resource : image.resources) {
    zub::runtime::executable::Resource entry{};
    // Names are cut at 8 characters; shorter ones stay padded with zeros from the entry's
    // initialization.
    std::copy_n(resource.name.begin(), std::min<size_t>(resource.name.size(), 8), entry.name);
    entry.address = resource.address;
    entry.size = resource.size;
    Append(record, BytesOf(entry));
  }
  return record;
}

// Gathers the fields of a header, then lays them out.
class HeaderWriter {
 public:
  // A value is stored in the field itself, whereas a record is copied and its field gets the
  // offset. Write tells them apart by whether the record is empty, so an empty record would come
  // out as the value 0.
  void AddValue(uint32_t key, uint32_t value) { fields_.push_back({key, value, {}}); }
  void AddRecord(uint32_t key, std::span<const uint8_t> record) {
    fields_.push_back({key, 0, Bytes(record.begin(), record.end())});
  }

  Bytes Write(uint32_t module_flags, const SecurityInformation& security, uint32_t page_count) {
    // Puts the fields in ascending order of their keys, so callers may add them in any order.
    std::ranges::sort(fields_, {}, &Entry::key);
    Bytes header(sizeof(Header) + fields_.size() * sizeof(Field));
    for (size_t i = 0; i < fields_.size(); ++i) {
      const Entry& entry = fields_[i];
      auto& field = At<Field>(header, sizeof(Header) + i * sizeof(Field));
      field.key = entry.key;
      // The record will start at the present end of the header, so its offset is taken before the
      // append. That append may move the buffer, after which the field reference must not be used.
      field.value = entry.record.empty() ? entry.value : static_cast<uint32_t>(header.size());
      Append(header, entry.record);
      header.resize(zub::RoundUp(header.size(), 8));
    }
    At<Header>(header, 0).security_offset = static_cast<uint32_t>(header.size());
    Append(header, BytesOf(security));
    PageDescriptor pages{};
    // The count sits above the low four bits, which hold the kind. Two pages give 0x21, and this
    // single descriptor covers them all.
    pages.page_count_and_kind = page_count << 4 | 1;
    Append(header, BytesOf(pages));
    header.resize(zub::RoundUp(header.size(), 0x1000));

    // Taken anew because the appends and resizes above may have moved the header. The size is
    // final only after the padding, and the packed data follows right behind it.
    auto& start = At<Header>(header, 0);
    start.magic = kMagic;
    start.module_flags = module_flags;
    start.header_size = static_cast<uint32_t>(header.size());
    start.field_count = static_cast<uint32_t>(fields_.size());
    return header;
  }

 private:
  struct Entry {
    uint32_t key;
    uint32_t value;
    Bytes record;
  };
  std::vector<Entry> fields_;
};

struct PackedData {
  Bytes format;  // the record that describes it
  Bytes data;
};

// The size passed in is that of the description which follows this record; the stored size covers
// both.
FileFormat FormatOf(const std::optional<Key>& key, Compression compression, size_t size) {
  FileFormat format{};
  format.size = static_cast<uint32_t>(sizeof(format) + size);
  format.encryption = key ? kEncrypted : kPlain;
  format.compression = compression;
  return format;
}

// Blocks name each other's digests, so they are laid out from the last one on.
PackedData PackBlocks(std::vector<Bytes> blocks, const std::optional<Key>& key,
                      Compression compression) {
  PackedData packed;
  // Stays zero for the last block, which marks the end of the chain. With two blocks, the second
  // starts with zeros, the first starts with the size and digest of the second, and the
  // description ends up with those of the first.
  BlockDescription next{};
  for (size_t i = blocks.size(); i-- > 0;) {
    Bytes block;
    Append(block, BytesOf(next));
    Append(block, blocks[i]);
    next.size = static_cast<uint32_t>(block.size());
    // The digest includes the block's leading description, so a change in a later block alters the
    // digests of all blocks before it.
    std::ranges::copy(DigestOf(block), next.digest);
    blocks[i] = std::move(block);
  }
  for (const Bytes& block : blocks) Append(packed.data, block);
  LzxDescription description{};
  description.window_size = kWindowSize;
  description.first_block = next;
  Append(packed.format, BytesOf(FormatOf(key, compression, sizeof(description))));
  Append(packed.format, BytesOf(description));
  return packed;
}

PackedData PackLzx(const Bytes& image, const std::optional<Key>& key) {
  // At 32 KiB a frame, a full block stands for 512 KiB. An image of 0x90000 bytes has 18 frames,
  // which make one block of 16 and one of 2.
  constexpr size_t kFramesInABlock = 16;
  std::vector<Bytes> blocks;
  const std::vector<Bytes> frames = CompressLzx(image, kWindowSize);
  for (size_t i = 0; i < frames.size(); ++i) {
    if (i % kFramesInABlock == 0) blocks.emplace_back();
    be_u16 size{};
    size = static_cast<uint16_t>(frames[i].size());
    Append(blocks.back(), BytesOf(size));
    Append(blocks.back(), frames[i]);
  }
  // A frame size of zero ends the list of frames in a block.
  for (Bytes& block : blocks) Append(block, BytesOf(be_u16{}));
  return PackBlocks(std::move(blocks), key, kLzx);
}

PackedData LeaveZerosOut(const Bytes& image, const std::optional<Key>& key) {
  PackedData packed;
  std::vector<ZerosLeftOutBlock> blocks;
  for (size_t offset = 0; offset < image.size(); offset += kPageSize) {
    const std::span<const uint8_t> page(&image[offset], kPageSize);
    const bool is_empty = std::ranges::all_of(page, [](uint8_t byte) { return byte == 0; });
    // A block is a run of data followed by a run of zeros, so a new one starts only when data
    // comes after zeros. Pages of data, zeros, zeros, data give two blocks: 0x10000 of data with
    // 0x20000 of zeros, then 0x10000 of data with none.
    if (blocks.empty() || (!is_empty && blocks.back().zero_size)) blocks.emplace_back();
    if (is_empty) {
      blocks.back().zero_size += kPageSize;
    } else {
      blocks.back().data_size += kPageSize;
      Append(packed.data, page);
    }
  }
  Append(packed.format,
         BytesOf(FormatOf(key, kZerosLeftOut, blocks.size() * sizeof(ZerosLeftOutBlock))));
  for (const ZerosLeftOutBlock& block : blocks) Append(packed.format, BytesOf(block));
  return packed;
}

PackedData Pack(const Bytes& image, const Packing& packing) {
  if (packing.compression == kLzx) return PackLzx(image, packing.key);
  if (packing.compression == kZerosLeftOut) return LeaveZerosOut(image, packing.key);
  PackedData packed;
  Append(packed.format, BytesOf(FormatOf(packing.key, kUncompressed, 0)));
  packed.data = image;
  return packed;
}

Bytes JoinFile(Bytes header, Bytes data, const std::optional<Key>& key) {
  if (key) {
    std::array<uint8_t, zub::kAes128ScheduleSize> schedule;
    Key feed{};
    // CBC works on whole blocks, so the data is padded with zeros first. The header stays plain,
    // since a reader needs it to learn how to decrypt the rest.
    data.resize(zub::RoundUp(data.size(), zub::kAesBlockSize));
    // The data is encrypted with the image key, not with the caller's key. The latter encrypts the
    // image key in the security information, so a reader has to recover that one first.
    zub::AesKeyExpand128(kImageKey.data(), schedule.data());
    zub::AesCbcEncrypt128(schedule.data(), data.data(), data.size() / zub::kAesBlockSize,
                          data.data(), feed.data());
  }
  Append(header, data);
  return header;
}

SecurityInformation SecurityOf(const Image& image, const Bytes& bytes,
                               const std::optional<Key>& key) {
  SecurityInformation security{};
  // Includes the page descriptor, which HeaderWriter::Write appends right behind this record.
  security.size = sizeof(security) + sizeof(PageDescriptor);
  security.image_size = static_cast<uint32_t>(bytes.size());
  security.load_address = image.base;
  security.page_descriptor_count = 1;
  // Nobody signs these images; a signature still tells one from another.
  std::ranges::copy(DigestOf(bytes), security.signature);
  if (key) {
    std::array<uint8_t, zub::kAes128ScheduleSize> schedule;
    zub::AesKeyExpand128(key->data(), schedule.data());
    zub::AesEncryptBlock128(schedule.data(), kImageKey.data(), security.image_key);
  }
  return security;
}

// Takes the finished, unpacked bytes for the digest and page count, but the format record of the
// packed ones. Optional fields are left out when they are empty or zero.
Bytes HeaderOf(const Image& image, const Bytes& bytes, const Bytes& format,
               const std::optional<Key>& key) {
  HeaderWriter writer;
  writer.AddRecord(kFileFormat, format);
  writer.AddValue(kEntryPoint, image.entry_point);
  writer.AddValue(kBaseAddress, image.base);
  if (!image.imports.empty()) writer.AddRecord(kImports, ImportTablesOf(image));
  if (!image.resources.empty()) writer.AddRecord(kResources, ResourcesOf(image));
  if (image.stack_size) writer.AddValue(kDefaultStackSize, image.stack_size);
  if (image.system_flags) writer.AddValue(kSystemFlags, image.system_flags);
  if (image.tls) {
    TlsDescription tls{};
    tls.slot_count = image.tls->slot_count;
    tls.raw_data_address = image.tls->raw_data_address;
    tls.data_size = image.tls->data_size;
    tls.raw_data_size = image.tls->raw_data_size;
    writer.AddRecord(kTls, BytesOf(tls));
  }
  ExecutionInformation information{};
  information.version = image.version;
  information.base_version = image.version;
  information.title_id = image.title_id;
  writer.AddRecord(kExecutionInformation, BytesOf(information));
  return writer.Write(image.is_library ? kLibrary : kTitle, SecurityOf(image, bytes, key),
                      static_cast<uint32_t>(bytes.size() / kPageSize));
}

// Deltas for the pieces in which the two differ. Both have one size.
Bytes DeltasBetween(const Bytes& from, const Bytes& to) {
  // A piece is as long as one LZX frame, so compressing it yields a single frame, and its size of
  // at most 0x8000 fits the 16-bit field.
  constexpr size_t kPieceSize = 0x8000;
  Bytes deltas;
  for (size_t offset = 0; offset < to.size(); offset += kPieceSize) {
    const size_t size = std::min(kPieceSize, to.size() - offset);
    const std::span<const uint8_t> old_piece(&from[offset], size);
    const std::span<const uint8_t> new_piece(&to[offset], size);
    if (std::ranges::equal(old_piece, new_piece)) continue;
    Delta delta{};
    delta.source = static_cast<uint32_t>(offset);
    delta.target = static_cast<uint32_t>(offset);
    delta.size = static_cast<uint16_t>(size);
    const bool is_empty = std::ranges::all_of(new_piece, [](uint8_t byte) { return byte == 0; });
    // A piece that becomes all zeros is stored with a compressed size of 0 and no data. Otherwise
    // the old piece serves as history, so that matches can refer to what is there before the
    // patch.
    const Bytes data = is_empty ? Bytes() : CompressLzx(new_piece, kWindowSize, old_piece)[0];
    delta.compressed_size = static_cast<uint16_t>(data.size());
    Append(deltas, BytesOf(delta));
    Append(deltas, data);
  }
  return deltas;
}

}  // namespace

Bytes WriteImage(const Image& image, const Packing& packing) {
  const Bytes bytes = FinishImage(image);
  PackedData packed = Pack(bytes, packing);
  return JoinFile(HeaderOf(image, bytes, packed.format, packing.key), std::move(packed.data),
                  packing.key);
}

Bytes WritePatch(const Image& from, const Image& to, const std::optional<Key>& key) {
  Bytes old_bytes = FinishImage(from);
  const Bytes new_bytes = FinishImage(to);
  // The format that a header tells does not matter any more when the patch is applied.
  const Bytes new_header = HeaderOf(to, new_bytes, Pack({}, {}).format, std::nullopt);

  PatchDescription description{};
  description.target_version = to.version;
  description.source_version = from.version;
  // The source is recognized by a digest of its signature, which itself comes from the finished
  // bytes. The key has no part in it, so the packing of the source file does not matter here.
  std::ranges::copy(DigestOf(SecurityOf(from, old_bytes, std::nullopt).signature),
                    description.source_digest);
  description.target_header_size = static_cast<uint32_t>(new_header.size());

  // Gives both images one size, as DeltasBetween requires. If the new image is longer, its tail is
  // compared with zeros; if it is shorter, the old tail is dropped.
  old_bytes.resize(new_bytes.size());
  // The old file's header depends on how it was packed, so the new one begins with zeros.
  Delta clear{};
  // Source, target and compressed size stay zero, so this delta clears the new header's whole
  // length. It must come first, because the deltas after it are made against zeros.
  clear.size = static_cast<uint16_t>(new_header.size());
  Bytes header_deltas;
  Append(header_deltas, BytesOf(clear));
  Append(header_deltas, DeltasBetween(Bytes(new_header.size()), new_header));
  description.size = static_cast<uint32_t>(sizeof(description) + header_deltas.size());
  Bytes record;
  Append(record, BytesOf(description));
  Append(record, header_deltas);

  // All deltas go into one block, so the chain has a single link.
  PackedData packed = PackBlocks({DeltasBetween(old_bytes, new_bytes)}, key, kLzxDeltas);
  HeaderWriter writer;
  writer.AddRecord(kPatchDescription, record);
  writer.AddRecord(kFileFormat, packed.format);
  // The page count is 0 because the file carries deltas rather than pages, though the security
  // information describes the target image.
  return JoinFile(writer.Write(kPatch | kDeltaPatch, SecurityOf(to, new_bytes, key), 0),
                  std::move(packed.data), key);
}

Bytes WriteElf(const Image& image) {
  constexpr uint8_t kIdentity[16] = {0x7F, 'E', 'L', 'F', 1, 2, 1};
  constexpr uint32_t kNamesSection = 1;
  // The header of a 32-bit ELF file takes 52 bytes, and the program header follows directly, hence
  // the 52 stored at offset 28 as well.
  Bytes file(52);
  std::ranges::copy(kIdentity, file.begin());
  At<be_u16>(file, 16) = 2;
  At<be_u16>(file, 18) = 20;
  At<be_u32>(file, 24) = image.entry_point;
  At<be_u32>(file, 28) = 52;
  At<be_u16>(file, 42) = 32;
  At<be_u16>(file, 44) = 1;
  At<be_u16>(file, 46) = 40;
  // The two extra entries are the empty section and the one with the names, which come before the
  // image's own.
  At<be_u16>(file, 48) = static_cast<uint16_t>(2 + image.sections.size());
  At<be_u16>(file, 50) = kNamesSection;

  const auto append_words = [&](std::initializer_list<uint32_t> words) {
    for (const uint32_t word : words) {
      be_u32 big{};
      big = word;
      Append(file, BytesOf(big));
    }
  };
  constexpr uint32_t kDataOffset = 0x1000;
  const auto size = static_cast<uint32_t>(image.bytes.size());
  // The single segment loads the whole image at its base. Its size in memory exceeds that in the
  // file by 0x100 bytes, which a loader fills with zeros.
  append_words({1, kDataOffset, image.base, image.base, size, size + 0x100, 7, kPageSize});
  // Pads from the end of the program header, at 84 bytes, up to where the segment's data was said
  // to start.
  file.resize(kDataOffset);
  Append(file, image.bytes);

  // Begins with a zero byte, so that offset 0 means an empty name. Sections called "a" and "bc"
  // then get the offsets 1 and 3.
  Bytes names(1);
  std::vector<uint32_t> name_offsets;
  for (const Section& section : image.sections) {
    name_offsets.push_back(static_cast<uint32_t>(names.size()));
    names.insert(names.end(), section.name.begin(), section.name.end());
    names.push_back(0);
  }
  const auto names_offset = static_cast<uint32_t>(file.size());
  Append(file, names);
  // The section table's place is known only now that the data and names are in the file. The
  // header field has to be set before the table is appended.
  At<be_u32>(file, 32) = static_cast<uint32_t>(file.size());
  append_words({0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
  append_words({0, 3, 0, 0, names_offset, static_cast<uint32_t>(names.size()), 0, 0, 0, 0});
  for (size_t i = 0; i < image.sections.size(); ++i) {
    const Section& section = image.sections[i];
    // A section's data is found through its distance from the base: with the default base, address
    // 0x82003000 lies at 0x4000 in the file.
    append_words({name_offsets[i], 1, section.flags, section.address,
                  kDataOffset + section.address - image.base, section.size, 0, 0, 0, 0});
  }
  return file;
}

}  // namespace image_writer
