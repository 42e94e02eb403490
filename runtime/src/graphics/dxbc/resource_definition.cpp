// The RDEF chunk: types, variables, constant buffers and bindings, each table behind its names.

#include <map>

#include "chunk_writer.h"

namespace zub::graphics::dxbc {
namespace {

// Marks an absent texture or sampler, and the sample count of views that are not multisampled.
constexpr uint32_t kNone = UINT32_MAX;

struct TypeRecord {
  uint16_t is_vector;
  uint16_t base_type;
  uint16_t rows = 1;
  uint16_t columns;
  uint16_t elements;
  uint16_t members = 0;
  uint32_t reserved[5]{};
  // An offset from the beginning of the chunk, as are the other names and table positions in these
  // records.
  uint32_t name;
};
static_assert(sizeof(TypeRecord) == 36);

struct VariableRecord {
  uint32_t name;
  uint32_t offset;
  uint32_t size;
  uint32_t flags;
  uint32_t type;
  uint32_t default_value = 0;
  uint32_t first_texture = kNone;
  uint32_t textures = 0;
  uint32_t first_sampler = kNone;
  uint32_t samplers = 0;
};
static_assert(sizeof(VariableRecord) == 40);

struct BufferRecord {
  uint32_t name;
  uint32_t variable_count;
  uint32_t variables;
  uint32_t size;
  uint32_t flags = 0;
  uint32_t type = 0;
};
static_assert(sizeof(BufferRecord) == 24);

// The defaults fit a constant buffer, so WriteBindings sets just a few fields for one. RecordOf
// replaces them for the other views.
struct BindingRecord {
  uint32_t name;
  uint32_t type = 0;  // a constant buffer
  ReturnType return_type = ReturnType::kNone;
  uint32_t dimension = 0;
  uint32_t samples = 0;
  uint32_t slot;
  uint32_t count;  // 0: unbounded
  uint32_t flags = 0;
  uint32_t space = 0;
  uint32_t id;
};
static_assert(sizeof(BindingRecord) == 40);

// Must stay the first record of the chunk. The sizes of the records are taken from the structs, so
// they follow a change of layout.
struct Header {
  uint32_t buffer_count = 0;
  uint32_t buffers = 0;
  uint32_t binding_count = 0;
  uint32_t bindings = 0;
  uint16_t model = 0x0501;
  uint16_t program = 0;
  uint32_t compiler_flags = 0;
  uint32_t creator = 0;
  uint32_t marker = 0x25441313;
  uint32_t header_size = sizeof(Header);
  uint32_t buffer_size = sizeof(BufferRecord);
  uint32_t binding_size = sizeof(BindingRecord);
  uint32_t variable_size = sizeof(VariableRecord);
  uint32_t type_size = sizeof(TypeRecord);
  uint32_t member_size = 12;
  uint32_t interface_slots = 0;
};
static_assert(sizeof(Header) == 60);

uint16_t ProgramCode(ProgramType program) {
  // By ProgramType.
  constexpr uint16_t kCodes[] = {0xFFFF, 0xFFFE, 0x4753, 0x4853, 0x4453, 0x4353};
  // Indexed by the enum's value, so the table must keep the order of ProgramType and cover each
  // program.
  return kCodes[static_cast<uint32_t>(program)];
}

// Reflection numbers the dimensions in its own way.
uint32_t DimensionCode(ResourceDimension dimension) {
  switch (dimension) {
    case ResourceDimension::kBuffer:
      return 1;
    case ResourceDimension::kTexture2D:
      return 4;
    case ResourceDimension::kTexture2DArray:
      return 5;
    case ResourceDimension::kTexture2DMs:
      return 6;
    case ResourceDimension::kTexture3D:
      return 8;
    case ResourceDimension::kTextureCube:
      return 9;
  }
  // Reached only by a value outside the cases above.
  return 0;
}

// Returns the offset of the first.
uint32_t WriteTypes(ChunkWriter& chunk, const std::vector<VariableType>& types) {
  constexpr uint16_t kFloat = 3;
  constexpr uint16_t kUint = 19;
  // The names go in ahead of the records. Asking for them again below then appends nothing, which
  // keeps the records next to each other.
  for (const VariableType& type : types) chunk.Name(type.name);
  const uint32_t first = chunk.offset();
  for (const VariableType& type : types) {
    // Only more than one column makes a vector, and each component type other than float is
    // written as unsigned.
    chunk.Append(TypeRecord{.is_vector = type.columns > 1,
                            .base_type = type.components == ComponentType::kFloat ? kFloat : kUint,
                            .columns = static_cast<uint16_t>(type.columns),
                            .elements = static_cast<uint16_t>(type.elements),
                            .name = chunk.Name(type.name)});
  }
  return first;
}

// Variables and names stand in the order of the buffers' slots, the records in that of their ids.
// Returns the offset of the first record.
uint32_t WriteBuffers(ChunkWriter& chunk, const std::vector<ConstantBuffer>& buffers,
                      uint32_t types) {
  constexpr uint32_t kUsed = 2;
  std::map<uint32_t, const ConstantBuffer*> by_slot;
  // The slots must differ, since a later buffer would replace an earlier one with the same slot.
  for (const ConstantBuffer& buffer : buffers) by_slot[buffer.slot] = &buffer;

  for (const auto& [slot, buffer] : by_slot) {
    for (const Variable& variable : buffer->variables) chunk.Name(variable.name);
  }
  std::map<uint32_t, uint32_t> first_variables;
  for (const auto& [slot, buffer] : by_slot) {
    // Remembered by slot, because the buffer records below are written in another order than the
    // variables.
    first_variables[slot] = chunk.offset();
    for (const Variable& variable : buffer->variables) {
      // The variable's type is an index into the type table: type 2 lies 2 * 36 = 72 bytes behind
      // its first record.
      chunk.Append(VariableRecord{chunk.Name(variable.name), variable.offset, variable.size,
                                  variable.used ? kUsed : 0,
                                  types + variable.type * uint32_t{sizeof(TypeRecord)}});
    }
  }
  // These names must be in place before the first record, or they would end up between the
  // records.
  for (const auto& [slot, buffer] : by_slot) chunk.Name(buffer->name);
  const uint32_t first = chunk.offset();
  for (const ConstantBuffer& buffer : buffers) {
    chunk.Append(BufferRecord{chunk.Name(buffer.name),
                              static_cast<uint32_t>(buffer.variables.size()),
                              first_variables[buffer.slot], buffer.size});
  }
  return first;
}

BindingRecord RecordOf(const Binding& binding, uint32_t name) {
  // The bounds are inclusive: 3 to 5 gives a count of 3. From 0 to UINT32_MAX the sum wraps around
  // to 0, which stands for unbounded.
  BindingRecord record{.name = name,
                       .type = static_cast<uint32_t>(binding.type),
                       .slot = binding.range.first,
                       .count = binding.range.last - binding.range.first + 1,
                       .space = binding.range.space,
                       .id = binding.range.id};
  // A sampler has neither dimension nor return type and keeps the defaults.
  if (binding.type == BindingType::kSampler) return record;
  record.dimension = DimensionCode(binding.dimension);
  // Raw views have no element type, so the sample count and the component flags stay 0.
  if (binding.type == BindingType::kRawBuffer || binding.type == BindingType::kRawUav) {
    record.return_type = ReturnType::kMixed;
    return record;
  }
  record.return_type = binding.return_type;
  record.samples = binding.dimension == ResourceDimension::kTexture2DMs ? 0 : kNone;
  // The number of components less one goes in from bit 2: four components give 0xC, one gives 0.
  // It must be at least 1.
  record.flags = (binding.components - 1) << 2;
  return record;
}

// Returns the offset of the first record.
uint32_t WriteBindings(ChunkWriter& chunk, const ResourceDefinition& resources) {
  constexpr uint32_t kUserPacked = 1;
  for (const Binding& binding : resources.bindings) chunk.Name(binding.name);
  const uint32_t first = chunk.offset();
  for (const Binding& binding : resources.bindings) {
    chunk.Append(RecordOf(binding, chunk.Name(binding.name)));
  }
  // Constant buffers follow the other bindings, and their position in the list is their id.
  // WriteBuffers has already appended their names, so Name adds nothing between these records.
  for (uint32_t id = 0; const ConstantBuffer& buffer : resources.constant_buffers) {
    chunk.Append(BindingRecord{.name = chunk.Name(buffer.name),
                               .slot = buffer.slot,
                               .count = 1,
                               .flags = kUserPacked,
                               .id = id++});
  }
  return first;
}

}  // namespace

void WriteResourceDefinition(ChunkWriter& chunk, const ResourceDefinition& resources,
                             ProgramType program) {
  Header header{.program = ProgramCode(program), .compiler_flags = resources.compiler_flags};
  // Reserves the header's place at offset 0. The offsets are filled in as the tables are written,
  // and the last line stores the header again.
  chunk.Append(header);
  header.creator = chunk.Name("Yarvik");
  const uint32_t types = WriteTypes(chunk, resources.types);
  header.buffer_count = static_cast<uint32_t>(resources.constant_buffers.size());
  // The types have to be written first, as the variables point to them. Without buffers the offset
  // stays 0.
  if (header.buffer_count) header.buffers = WriteBuffers(chunk, resources.constant_buffers, types);
  header.binding_count = static_cast<uint32_t>(resources.bindings.size()) + header.buffer_count;
  if (header.binding_count) header.bindings = WriteBindings(chunk, resources);
  chunk.Store(0, header);
}

}  // namespace zub::graphics::dxbc
