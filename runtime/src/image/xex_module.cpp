/*
 * Brings a console image into guest memory and answers for its sections, exports, resources and
 * imported variables. Load comes first: it keeps a copy of the header, reserves the memory, has
 * the caller's function fill it, and reads the PE headers from the filled pages. The lookups then
 * work on what Load has left in header_ and exports_, and SetupLibraryImports patches the loaded
 * image. Failures come back as a text that says what is wrong with the image, while an empty text
 * means success.
 */
#include "xex_module.h"

#include <utf8.h>

#include <algorithm>
#include <cstring>

#include "zub/core/log.h"
#include "zub/image/pe_format.h"

namespace zub::runtime {
namespace {

using namespace executable;

// A text in a field of fixed size.
template <size_t kSize>
std::string_view TextIn(const char (&field)[kSize]) {
  // A text that fills its field has no zero behind it, so the field's size bounds the search.
  return {field, strnlen(field, kSize)};
}

// The names stand one after the other, each padded with zeros to whole words.
std::vector<std::string_view> ReadNames(Bytes table) {
  std::vector<std::string_view> names;
  for (size_t offset = 0; offset < table.size();) {
    const auto* text = reinterpret_cast<const char*>(&table[offset]);
    // The last name may end with the table instead of a zero.
    const size_t length = strnlen(text, table.size() - offset);
    names.emplace_back(text, length);
    // Adds one for the closing zero and rounds up to four: a length of 3 moves on by 4, a length
    // of 4 by 8. Even an empty name moves on by 4, so the loop ends, and it still takes up an
    // index.
    offset += (length + 4) / 4 * 4;
  }
  return names;
}

}  // namespace

std::string XexModule::Load(Bytes header,
                            const std::function<std::string(std::span<uint8_t>)>& expand) {
  // Everything below looks into this copy, so it has to be made first. The caller's bytes need not
  // outlive the call.
  header_.assign(header.begin(), header.end());
  flags_ = RecordAt<Header>(header_, 0)->module_flags;
  const SecurityInformation* security = FindSecurityInformation(header_);
  // Zero stands for an image without an entry point, and CheckHeaderFields lets it pass.
  entry_point_ = FindFieldValue(header_, kEntryPoint).value_or(0);
  const uint32_t base =
      FindFieldValue(header_, kBaseAddress).value_or(security->load_address.value());
  // Summed in 64 bits, so that large counts do not wrap around while they add up.
  uint64_t page_count = 0;
  for (const PageDescriptor& pages : FindPageDescriptors(header_)) page_count += pages.page_count();
  std::string error = Reserve(base, page_count, recorded_size());
  if (!error.empty()) return error;
  // The reserved pages can reach beyond the recorded size. Only the recorded part is handed to
  // `expand`.
  const std::span<uint8_t> pages(Translate(base, image_size()), image_size());
  error = expand(pages.first(recorded_size()));
  if (!error.empty()) return error;
  // The pages behind the image's contents may have been somebody else's, so they are cleared.
  std::ranges::fill(pages.subspan(recorded_size()), 0);
  // Reads from the image's memory, so it has to follow the expansion.
  error = ReadPeHeaders();
  return error.empty() ? CheckHeaderFields() : error;
}

// Threads and the kernel take these as they stand.
std::string XexModule::CheckHeaderFields() const {
  // The subtraction wraps around for an entry point below the base: one byte below gives the
  // largest unsigned value. So the one comparison covers both ends.
  if (entry_point_ && entry_point_ - base_address() >= recorded_size()) {
    return "its entry point lies outside it";
  }
  const auto* tls = RecordAt<TlsDescription>(FindFieldRecord(header_, kTls), 0);
  if (!tls) return {};
  // The slots are counted in 64 bits, so that a huge count cannot wrap around to a small block.
  if (tls->data_size + uint64_t{tls->slot_count} * sizeof(be_u32) > TlsDescription::kLargestBlock) {
    return "its thread-local storage is too large";
  }
  // Only the bytes that fit into the block matter. With none to copy, the address is not looked
  // at.
  const uint32_t copied = std::min<uint32_t>(tls->raw_data_size, tls->data_size);
  if (copied && !Translate(tls->raw_data_address, copied)) {
    return "its thread-local data lies outside it";
  }
  return {};
}

uint32_t XexModule::recorded_size() const { return FindSecurityInformation(header_)->image_size; }

// Images need not have these headers; what is broken in them is left out.
std::string XexModule::ReadPeHeaders() {
  const Bytes image(Translate(base_address(), image_size()), image_size());
  const auto* dos = RecordAt<pe::DosHeader>(image, 0);
  // An image without these marks still loads; it merely has no sections and no exports.
  if (!dos || dos->magic != pe::kDosMagic) return {};
  const auto* file = RecordAt<pe::FileHeader>(image, dos->pe_offset);
  if (!file || file->magic != pe::kPeMagic) return {};

  // In 64 bits, an offset close to the 32-bit limit stays large instead of wrapping around to the
  // image's start.
  const uint64_t optional_header = uint64_t{dos->pe_offset} + sizeof(pe::FileHeader);
  for (const auto& section : RecordsAt<pe::SectionHeader>(
           image, optional_header + file->optional_header_size, file->section_count)) {
    const uint32_t address = base_address() + section.virtual_address;
    // Some sections leave the virtual size at zero, and then the raw size has to serve.
    const uint32_t size = section.virtual_size ? section.virtual_size : section.raw_size;
    if (!Translate(address, size)) continue;
    sections_.push_back(
        {std::string(TextIn(section.name)), address, size, section.characteristics});
  }

  const auto* directory_count = RecordAt<uint32_t>(image, optional_header + pe::kDirectoryCount);
  const auto* exports = RecordAt<uint32_t>(image, optional_header + pe::kExportDirectory);
  // The entry for exports is the first of the directories and consists of two words, an address
  // and a size. The optional header has to reach behind both, hence the 8, and must count at least
  // one directory.
  const bool has_exports = file->optional_header_size >= pe::kExportDirectory + 8 &&
                           directory_count && *directory_count && exports && *exports;
  if (has_exports) ReadExports(*exports);

  const auto* entry = RecordAt<uint32_t>(image, optional_header + pe::kEntryPoint);
  // Only a title is held to this, and only when the PE header names an entry point. That one is
  // relative to the base, the other is absolute.
  const bool disagree =
      IsExecutable() && entry && *entry && base_address() + *entry != entry_point_;
  return disagree ? "its headers name different entry points" : "";
}

void XexModule::ReadExports(uint32_t address) {
  const Bytes image(Translate(base_address(), image_size()), image_size());
  const auto* directory = RecordAt<pe::ExportDirectory>(image, address);
  constexpr uint64_t kOrdinals = 0x10000;
  // Ordinals have 16 bits. A first ordinal of 0xFFF0 with 0x10 functions just fits, ending at
  // 0xFFFF; one function more and the whole table is ignored.
  if (!directory || directory->first_ordinal + uint64_t{directory->function_count} > kOrdinals) {
    return;
  }
  const auto functions =
      RecordsAt<uint32_t>(image, directory->functions, directory->function_count);
  for (size_t i = 0; i < functions.size(); ++i) {
    // A zero is a gap in the ordinals. With a first ordinal of 1, the functions {0x100, 0, 0x300}
    // become the exports 1 and 3, still in ascending order.
    if (!functions[i]) continue;
    exports_.push_back(
        {static_cast<uint16_t>(directory->first_ordinal + i), "", base_address() + functions[i]});
  }
  const auto names = RecordsAt<uint32_t>(image, directory->names, directory->name_count);
  const auto indices = RecordsAt<uint16_t>(image, directory->name_indices, directory->name_count);
  uint64_t names_size = 0;
  for (size_t i = 0; i < std::min(names.size(), indices.size()); ++i) {
    // An index counts the functions with their gaps, so it is compared with that table and not
    // with exports_.
    if (names[i] >= image.size() || indices[i] >= functions.size()) continue;
    const auto* text = reinterpret_cast<const char*>(&image[names[i]]);
    const std::string_view name(text, strnlen(text, image.size() - names[i]));
    // Together they would not fit into the image: they lie over each other.
    names_size += name.size() + 1;
    // Drops the exports already collected by ordinal as well, not just the names.
    if (names_size > image.size()) return exports_.clear();
    const auto ordinal = static_cast<uint16_t>(directory->first_ordinal + indices[i]);
    // The binary search relies on the ascending order from the loop above. For a gap it stops at
    // the next higher ordinal, so the match has to be confirmed.
    const auto found = std::ranges::lower_bound(exports_, ordinal, {}, &Export::ordinal);
    if (found != exports_.end() && found->ordinal == ordinal) found->name = name;
  }
}

uint32_t XexModule::FindExport(uint16_t ordinal) const {
  const auto found = std::ranges::find(exports_, ordinal, &Export::ordinal);
  return found == exports_.end() ? 0 : found->address;
}

uint32_t XexModule::FindExport(std::string_view name) const {
  const auto found = std::ranges::find(exports_, name, &Export::name);
  // Exports without a name hold an empty text, and an empty search would otherwise find the first
  // of them.
  return found == exports_.end() || name.empty() ? 0 : found->address;
}

bool XexModule::FindResource(std::string_view name, uint32_t* out_address,
                             uint32_t* out_size) const {
  const Bytes table = FindFieldRecord(header_, kResources);
  const auto* size = RecordAt<be_u32>(table, 0);
  // The size counts its own word, so a smaller one would wrap around in the subtraction below.
  if (!size || *size < sizeof(*size)) return false;
  const uint32_t count = (*size - sizeof(*size)) / sizeof(Resource);
  for (const Resource& resource : RecordsAt<Resource>(table, sizeof(*size), count)) {
    // An entry outside the image counts as absent, and the search goes on to later ones of the
    // same name.
    if (TextIn(resource.name) != name || !Translate(resource.address, resource.size)) continue;
    *out_address = resource.address;
    *out_size = resource.size;
    return true;
  }
  return false;
}

std::string XexModule::SetupLibraryImports(const ExportTableSet& export_tables) {
  const Bytes record = FindFieldRecord(header_, kImports);
  const auto* tables = RecordAt<ImportTables>(record, 0);
  // Subtracting is possible only because the record is known to hold an ImportTables at this
  // point.
  if (!tables || tables->names_size > record.size() - sizeof(ImportTables)) return {};
  const std::vector<std::string_view> names =
      ReadNames(record.subspan(sizeof(ImportTables), tables->names_size));

  uint64_t offset = sizeof(ImportTables) + tables->names_size;
  for (uint32_t i = 0; i < tables->library_count; ++i) {
    const auto* library = RecordAt<ImportLibrary>(record, offset);
    // An entry smaller than its own fixed part, above all one of size zero, would keep the walk
    // from moving on properly.
    if (!library || library->size < sizeof(ImportLibrary)) break;
    const size_t name = library->name_index & 0xFF;
    if (name < names.size() && utf8::is_valid(names[name].begin(), names[name].end())) {
      const Bytes own =
          record.subspan(offset, std::min<uint64_t>(library->size, record.size() - offset));
      const auto imports = RecordsAt<be_u32>(own, sizeof(ImportLibrary), library->import_count);
      // Every place is tested before this library's first write, which lets ImportFrom use the
      // slots directly. Libraries earlier in the list have been patched by then.
      if (!std::ranges::all_of(imports, [&](uint32_t place) { return Translate(place, 4); })) {
        return fmt::format("an import from {} lies outside it", names[name]);
      }
      ImportFrom(export_tables, names[name], imports);
    }
    offset += library->size;
  }
  return {};
}

void XexModule::ImportFrom(const ExportTableSet& export_tables, std::string_view library,
                           std::span<const be_u32> imports) {
  // What a guest finds in place of a variable that nobody provides: it tells the ordinal.
  constexpr uint32_t kMissingVariable = 0xD000BEEF;

  // A thunk follows the slot of its function. Reading it first, since slots are overwritten.
  const auto read = [&](size_t i) {
    // Past the end there is nothing to read, so the last import can ask for its successor like the
    // others.
    const uint8_t* place = i < imports.size() ? Translate(imports[i], 4) : nullptr;
    return place ? std::optional(LoadBig<uint32_t>(place)) : std::nullopt;
  };
  for (size_t i = 0; i < imports.size(); ++i) {
    const std::optional<uint32_t> import = read(i);
    // The top byte tells the kind of import, the low 16 bits hold the ordinal.
    if (!import || *import >> 24 != kImportSlot) continue;
    const auto ordinal = static_cast<uint16_t>(*import);
    const std::optional<uint32_t> next = read(i + 1);
    const bool has_thunk = next && *next >> 24 == kImportThunk && (*next & 0xFFFF) == ordinal;

    const ExportRecord* record = export_tables.FindByOrdinal(library, ordinal);
    // A known record decides by its kind. For an unknown ordinal, a thunk behind the slot marks a
    // function, and functions are left alone.
    if (record ? record->kind == ExportKind::kFunction : has_thunk) continue;
    uint8_t* const slot = Translate(imports[i], 4);
    const char* name = record ? record->name : "?";
    if (record && record->is_mapped() && record->value) {
      StoreBig<uint32_t>(slot, static_cast<uint32_t>(record->value));
      ZUB_DEBUG(Sys, "Patched variable import {}:{:#x} ({}) -> {:#x}", library, ordinal, name,
                record->value);
    } else {
      // Ordinal 0x123 gives 0xD123BEEF. Only the low 12 bits go in, so 0x1123 gives the same
      // value.
      StoreBig<uint32_t>(slot, kMissingVariable + ((ordinal & 0xFFF) << 16));
      ZUB_WARN(Sys, "Variable import {}:{:#x} ({}) not implemented", library, ordinal, name);
    }
  }
}

}  // namespace zub::runtime
