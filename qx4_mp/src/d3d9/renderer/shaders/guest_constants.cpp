#include "shaders/guest_constants.h"

namespace qx4::d3d9 {

GuestConstants::GuestConstants(const GuestDevice& device, const ConstantBindingStore& bindings,
                               Stage stage)
    : device_(device),
      bindings_(bindings),
      stage_(stage),
      shader_object_(stage == kVertexStage ? device.vertex_shader : device.pixel_shader) {
  ReadShaderLiteralRanges();
}

void GuestConstants::ReadShaderLiteralRanges() {
  using Table = GuestShaderDescription::LiteralTable;
  using Entry = GuestShaderDescription::LiteralEntry;
  const GuestShader shader(shader_object_, stage_);
  const uint32_t offset = shader ? shader.description().literal_table_offset.value() : 0;
  const Table* const table = offset ? shader.TableAt<Table>(offset) : nullptr;
  if (!table) return;

  const size_t entry_count = std::min(table->entries_size / sizeof(Entry), literal_ranges_.size());
  for (uint32_t i = 0; i < entry_count; ++i) {
    const Entry* const entry = shader.TableAt<Entry>(offset + sizeof(Table) + i * sizeof(Entry));
    if (!entry || !entry->float_count) return;
    const uint32_t count = entry->float_count / 4;
    const uint8_t* const values = GuestPhysicalToHost(shader.PhysicalAddressOf(entry->data_offset),
                                                      count * sizeof(GuestVector));
    if (!values) return;
    literal_ranges_[literal_range_count_++] = {entry->first_register, count,
                                               reinterpret_cast<const GuestVector*>(values)};
  }
}

Vector GuestConstants::Read(uint32_t constant) {
  const GuestVector* value = FindLiteral(constant);
  if (!value) value = FindBound(constant);
  return ToHost(value ? *value : device_.constants[stage_][constant]);
}

const GuestVector* GuestConstants::FindLiteral(uint32_t constant) const {
  for (const LiteralRange& range : std::span(literal_ranges_).first(literal_range_count_)) {
    const uint32_t index = stage_ * kConstantCount + constant - range.first;
    if (index < range.count) return &range.values[index];
  }
  return nullptr;
}

const GuestVector* GuestConstants::FindBound(uint32_t constant) {
  constexpr uint32_t kPageSize = 0x1000;
  const uint32_t address = bindings_.address(stage_, constant);
  if (!address) return nullptr;
  if (address / kPageSize == readable_page_ && address % alignof(GuestVector) == 0 &&
      address % kPageSize <= kPageSize - sizeof(GuestVector)) {
    return zub::memory::Memory::Active()->TranslateVirtual<const GuestVector>(address);
  }
  const GuestVector* const value = GuestRecordAt<GuestVector>(address);
  if (value) readable_page_ = address / kPageSize;
  return value;
}

}  // namespace qx4::d3d9
