/*
 * Finds a constant's value in guest memory and converts it to host form. ShaderLiterals walks the
 * shader's table once, when it is made, and keeps pointers to the values rather than copies.
 * GuestConstants asks it first, so a literal wins over a bound address, and the device's copy
 * comes last.
 */
#include "shaders/guest_constants.h"

namespace qx4::d3d9 {

ShaderLiterals::ShaderLiterals(uint32_t shader_object, Stage stage)
    : shader_object_(shader_object) {
  using Table = GuestShaderDescription::LiteralTable;
  using Entry = GuestShaderDescription::LiteralEntry;
  const GuestShader shader(shader_object, stage);
  const uint32_t offset = shader ? shader.description().literal_table_offset.value() : 0;
  const Table* const table = offset ? shader.TableAt<Table>(offset) : nullptr;
  if (!table) return;

  const size_t entry_count = std::min(table->entries_size / sizeof(Entry), ranges_.size());
  for (uint32_t i = 0; i < entry_count; ++i) {
    const Entry* const entry = shader.TableAt<Entry>(offset + sizeof(Table) + i * sizeof(Entry));
    if (!entry || !entry->float_count) return;
    const uint32_t count = entry->float_count / 4;
    const uint8_t* const values = GuestPhysicalToHost(shader.PhysicalAddressOf(entry->data_offset),
                                                      count * sizeof(GuestVector));
    if (!values) return;
    // The table counts registers through both stages, so in stage 1 the number kConstantCount + 10
    // becomes 10.
    ranges_[range_count_++] = {entry->first_register - stage * kConstantCount, count,
                               reinterpret_cast<const GuestVector*>(values)};
  }
}

const GuestVector* ShaderLiterals::Find(uint32_t constant) const {
  for (const Range& range : std::span(ranges_).first(range_count_)) {
    // Unsigned subtraction tests both ends at once: in a range from 10 with 4 values, 12 gives 2
    // and 9 wraps to a huge number.
    if (constant - range.first < range.count) return &range.values[constant - range.first];
  }
  return nullptr;
}

Vector GuestConstants::Read(uint32_t constant) {
  const GuestVector* value = literals_.Find(constant);
  if (!value) value = FindBound(constant);
  return ToHost(value ? *value : device_.constants[stage_][constant]);
}

const GuestVector* GuestConstants::FindBound(uint32_t constant) {
  constexpr uint32_t kPageSize = 0x1000;
  const uint32_t address = bindings_.address(stage_, constant);
  const uint32_t offset = address % kPageSize;
  // A value that is misaligned or runs over the page's end cannot be taken from the cached page.
  if (offset % alignof(GuestVector) || offset > kPageSize - sizeof(GuestVector)) {
    return GuestRecordAt<GuestVector>(address);
  }
  // A failed lookup is kept as null too, so the same page is not asked for again.
  if (address - offset != page_) {
    page_ = address - offset;
    page_bytes_ = GuestVirtualToHost(page_, kPageSize);
  }
  return page_bytes_ ? reinterpret_cast<const GuestVector*>(page_bytes_ + offset) : nullptr;
}

}  // namespace qx4::d3d9
