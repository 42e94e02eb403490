// The signature chunks: a record for each element, then the names of their semantics.

#include <algorithm>

#include "chunk_writer.h"
#include "zub/graphics/dxbc/operand.h"

namespace zub::graphics::dxbc {
namespace {

// The default for first_element comes to 8, the size of this header, because the records follow it
// at once.
struct Header {
  uint32_t count;
  uint32_t first_element = sizeof(Header);
};

struct ElementRecord {
  // Written as 0 at first; WriteSignature stores the real value once all the records are in place.
  uint32_t name;
  uint32_t index;
  SystemValue system_value;
  ComponentType type;
  uint32_t register_number;
  uint8_t mask;
  uint8_t usage;  // of an input what is read, of an output what is never written
  uint16_t reserved = 0;
};
// Records are appended as raw bytes, so padding or a resized field would shift what a reader of
// the chunk finds.
static_assert(sizeof(ElementRecord) == 24);

}  // namespace

// Packs the clip distances and, right behind them, the cull distances, four to a register. With 5
// clip and 2 cull distances the first register gets a clip element of mask 0xF, and the second a
// clip element of mask 0x1 and a cull element of mask 0x6.
Signature DistanceElements(uint32_t first_register, uint32_t clip_count, uint32_t cull_count) {
  const uint32_t clip = FirstComponents(clip_count);
  const uint32_t cull = FirstComponents(cull_count) << clip_count;
  Signature elements;
  const auto add = [&](std::string_view semantic, SystemValue value, uint32_t distances,
                       uint32_t i) {
    const uint32_t mask = distances >> i * 4 & kAllComponents;
    if (!mask) return;
    // Clip and cull elements are numbered apart, each from 0, by counting those already added with
    // the same system value.
    const auto index = std::ranges::count(elements, value, &SignatureElement::system_value);
    elements.push_back({semantic, static_cast<uint32_t>(index), value, ComponentType::kFloat,
                        first_register + i, mask, mask});
  };
  for (uint32_t i = 0; i * 4 < clip_count + cull_count; ++i) {
    add("SV_ClipDistance", SystemValue::kClipDistance, clip, i);
    add("SV_CullDistance", SystemValue::kCullDistance, cull, i);
  }
  return elements;
}

void WriteSignature(ChunkWriter& chunk, const Signature& signature, SignatureKind kind) {
  chunk.Append(Header{static_cast<uint32_t>(signature.size())});
  std::vector<uint32_t> records;
  for (const SignatureElement& element : signature) {
    constexpr uint32_t kStream = 0;
    if (kind == SignatureKind::kStreamOutput) chunk.Append(kStream);
    const uint32_t usage =
        kind == SignatureKind::kInput ? element.read_mask : kAllComponents & ~element.mask;
    // Taken after the stream word, so that it is the offset of the record itself for each kind of
    // signature.
    records.push_back(chunk.offset());
    chunk.Append(ElementRecord{0, element.index, element.system_value, element.type,
                               element.register_number, static_cast<uint8_t>(element.mask),
                               static_cast<uint8_t>(usage)});
  }
  for (size_t i = 0; i < signature.size(); ++i) {
    chunk.Store(records[i] + offsetof(ElementRecord, name), chunk.Name(signature[i].semantic));
  }
}

}  // namespace zub::graphics::dxbc
