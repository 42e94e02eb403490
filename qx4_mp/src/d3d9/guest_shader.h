// The shader objects of the guest's Direct3D library.
//
// An object has a description, whose tables are found by offsets from it, and a base address, from
// which its data in physical memory is found.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "d3d9/guest_library.h"
#include "d3d9/guest_memory.h"

namespace qx4::d3d9 {

struct GuestShaderDescription {
  struct Variant {
    be_u32 program_offset;
    be_u32 unused;
  };
  struct Program {
    be_u32 microcode_offset;
    be_u32 microcode_size;
  };
  // Constants that the shader brings itself. The table's entries follow it in memory.
  struct LiteralTable {
    be_u32 unused[4];
    be_u32 entries_size;
  };
  struct LiteralEntry {
    be_u16 first_register;  // those of pixel shaders count from 256
    be_u16 float_count;     // 0 ends the table
    be_u32 data_offset;
  };
  // A vertex shader has a second program, for draws without a pixel shader.
  static constexpr uint32_t kHasDepthVariant = 0x20;

  be_u32 flags;
  be_u32 unused_04[4];
  be_u32 literal_table_offset;  // 0 without one
  Variant variants[2];
};
static_assert(offsetof(GuestShaderDescription, variants) == 24);

struct GuestVertexShader {
  be_u32 unused_00[8];
  be_u32 base_address;
  be_u32 unused_24[209];
  GuestShaderDescription description;
};
static_assert(offsetof(GuestVertexShader, base_address) == 32);
static_assert(offsetof(GuestVertexShader, description) == 872);

struct GuestPixelShader {
  be_u32 unused_00[6];
  be_u32 base_address;
  be_u32 unused_1C[3];
  GuestShaderDescription description;
};
static_assert(offsetof(GuestPixelShader, base_address) == 24);
static_assert(offsetof(GuestPixelShader, description) == 40);

struct GuestMicrocode {
  uint32_t address = 0;              // physical
  std::span<const uint8_t> bytes{};  // whole words, big-endian; empty when there is none
};

// A shader object of either stage. False when there is none at the address.
class GuestShader {
 public:
  GuestShader(uint32_t object, Stage stage) {
    stage == kVertexStage ? Find<GuestVertexShader>(object) : Find<GuestPixelShader>(object);
  }

  explicit operator bool() const { return description_ != nullptr; }
  const GuestShaderDescription& description() const { return *description_; }
  uint32_t base_address() const { return base_address_; }

  template <class Table>
  const Table* TableAt(uint32_t offset) const {
    return GuestRecordAt<Table>(description_address_ + offset);
  }

  uint32_t PhysicalAddressOf(uint32_t data_offset) const {
    const uint32_t address = base_address_ + data_offset;
    return (address & kPhysicalAddressMask & ~3u) +
           (address >= zub::kTopViewBase ? zub::kTopViewShift : 0);
  }

  GuestMicrocode Microcode(uint32_t variant) const {
    if (!description_) return {};
    const auto* const program =
        TableAt<GuestShaderDescription::Program>(description_->variants[variant].program_offset);
    if (!program) return {};
    const uint32_t address = PhysicalAddressOf(program->microcode_offset);
    const uint32_t size = program->microcode_size & ~3u;
    const uint8_t* const bytes = GuestPhysicalToHost(address, size);
    if (!address || !bytes) return {};
    return {address, {bytes, size}};
  }

 private:
  template <class Object>
  void Find(uint32_t address) {
    const Object* const object = GuestRecordAt<Object>(address);
    if (!object) return;
    description_ = &object->description;
    description_address_ = address + offsetof(Object, description);
    base_address_ = object->base_address;
  }

  const GuestShaderDescription* description_ = nullptr;
  uint32_t description_address_ = 0;
  uint32_t base_address_ = 0;
};

}  // namespace qx4::d3d9
