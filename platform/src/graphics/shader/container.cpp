/*
 * Checks a compiled shader's container and takes it apart. The header comes first, with magic,
 * size and checksum; then a table of offsets leads to chunks, of which the code and the signatures
 * are kept and others skipped. Signature records are copied out into elements and then checked
 * against each other. Every read from the bytes is checked against their bounds, and the first
 * failure ends the work with a message.
 */
#include "shader/container.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>

#include "platform/shader_container.h"

namespace platform::shader {
namespace {

struct Header {
  uint32_t magic;
  std::array<uint32_t, 4> checksum;
  uint32_t version;
  uint32_t size;
  uint32_t chunk_count;
};
// The structs are filled by copying raw bytes, so their layout has to match the container's
// exactly.
static_assert(sizeof(Header) == 32 && offsetof(Header, checksum) == kShaderChecksumOffset);

struct ChunkHeader {
  uint32_t name;
  uint32_t size;
};

// first_element is a distance in bytes from the chunk's start, not the number of an element.
struct SignatureHeader {
  uint32_t element_count;
  uint32_t first_element;
};

// name is a byte offset too, from the chunk's start to a string that ends with a zero.
struct ElementRecord {
  uint32_t name;
  uint32_t semantic_index;
  uint32_t system_value;
  uint32_t component_type;
  uint32_t register_index;
  uint8_t mask;
  uint8_t used_mask;
  uint16_t reserved;
};
static_assert(sizeof(ElementRecord) == 24);

// Far above what any stage can have.
constexpr uint32_t kMostElements = 128;

template <class T>
bool Read(std::span<const uint8_t> bytes, size_t offset, T& value) {
  // The offset is compared first so that the subtraction cannot wrap around. The copy also spares
  // the bytes from having to be aligned for T.
  if (offset > bytes.size() || bytes.size() - offset < sizeof value) return false;
  std::memcpy(&value, bytes.data() + offset, sizeof value);
  return true;
}

constexpr bool IsContiguous(uint8_t mask) {
  // Moves the lowest set bit to the bottom; an unbroken run plus one is then a power of two.
  // 0b0110 becomes 3, and 3 + 1 = 4 passes; 0b0101 gives 5 + 1 = 6 and fails. An empty mask fails
  // as well.
  return mask && std::has_single_bit(static_cast<uint32_t>(mask >> std::countr_zero(mask)) + 1);
}

// Elements may share a register, not its components. Single values come once, in one component.
bool IsSound(const std::vector<SignatureElement>& elements) {
  for (const SignatureElement& element : elements) {
    if (!IsContiguous(element.mask) || element.components == ComponentType::kNone) return false;
    bool shape_fits = true;
    switch (element.system_value) {
      case SystemValue::kPosition:
        shape_fits = element.mask == 0xF && element.components == ComponentType::kFloat;
        break;
      case SystemValue::kClipDistance:
      case SystemValue::kCullDistance:
        shape_fits = element.components == ComponentType::kFloat;
        break;
      case SystemValue::kVertexId:
      case SystemValue::kIsFrontFace:
      case SystemValue::kSampleIndex:
        shape_fits =
            std::has_single_bit(element.mask) && element.components != ComponentType::kFloat;
        break;
      default:
        break;
    }
    // Compares each element with all others, which stays cheap because kMostElements bounds their
    // number. Elements without a register cannot collide in one, and plain elements may repeat a
    // semantic index.
    const bool is_alone = std::none_of(elements.begin(), elements.end(), [&](const auto& other) {
      return &other != &element &&
             ((other.register_index == element.register_index && other.mask & element.mask &&
               element.register_index != kNoSignatureRegister) ||
              (other.system_value == element.system_value &&
               other.semantic_index == element.semantic_index &&
               element.system_value != SystemValue::kNone));
    });
    if (!shape_fits || !is_alone) return false;
  }
  return true;
}

// `stream_size`: the bytes that stand before each record and name its stream.
bool ReadSignature(std::span<const uint8_t> chunk, size_t stream_size,
                   std::vector<SignatureElement>& elements) {
  SignatureHeader header;
  // The limit on the count also bounds the loop and the memory that damaged bytes can ask for.
  if (!Read(chunk, 0, header) || header.element_count > kMostElements) return false;
  elements.clear();
  for (uint32_t i = 0; i < header.element_count; ++i) {
    const size_t offset = header.first_element + i * (stream_size + sizeof(ElementRecord));
    ElementRecord record;
    // The name has to begin inside the chunk before an iterator to it may be formed; the search
    // below then makes sure that it ends there too.
    if (!Read(chunk, offset + stream_size, record) || record.name >= chunk.size()) return false;
    const auto name = chunk.begin() + record.name;
    const auto name_end = std::find(name, chunk.end(), 0);
    if (name_end == chunk.end()) return false;
    if (record.component_type > static_cast<uint32_t>(ComponentType::kFloat)) return false;
    elements.push_back({
        .semantic = std::string(name, name_end),
        .semantic_index = record.semantic_index,
        .system_value = static_cast<SystemValue>(record.system_value),
        .components = static_cast<ComponentType>(record.component_type),
        .register_index = record.register_index,
        .mask = static_cast<uint8_t>(record.mask & 0xF),
        .used_mask = static_cast<uint8_t>(record.used_mask & 0xF),
    });
  }
  return IsSound(elements);
}

}  // namespace

// On failure `container` may already be partly filled. Its code is a view into `bytes`, which must
// outlive it.
std::string ReadContainer(std::span<const uint8_t> bytes, Container& container) {
  Header header;
  if (!Read(bytes, 0, header) || header.magic != FourCc("DXBC")) return "not a shader container";
  // An exact match, so bytes missing from the end or added there are refused before the checksum
  // is computed.
  if (header.size != bytes.size()) return "the container's size is wrong";
  if (header.checksum != ShaderContainerChecksum(bytes)) return "the container's checksum is wrong";

  for (uint32_t i = 0; i < header.chunk_count; ++i) {
    uint32_t offset;
    ChunkHeader chunk;
    // The order matters: once the chunk's header has been read at `offset`, the subtraction for
    // its size cannot wrap. A chunk_count that is too large ends here as well, when the table runs
    // out of bytes.
    if (!Read(bytes, sizeof header + i * sizeof offset, offset) || !Read(bytes, offset, chunk) ||
        chunk.size > bytes.size() - offset - sizeof chunk) {
      return "a chunk lies outside the container";
    }
    const auto data = bytes.subspan(offset + sizeof chunk, chunk.size);
    bool sound = true;
    switch (chunk.name) {
      case FourCc("SHDR"):
      case FourCc("SHEX"):
        container.code = data;
        break;
      case FourCc("ISGN"):
        sound = ReadSignature(data, 0, container.inputs);
        break;
      case FourCc("OSGN"):
        sound = ReadSignature(data, 0, container.outputs);
        break;
      case FourCc("OSG5"):
        // Here four bytes stand before each record, so records are 28 bytes apart instead of 24.
        sound = ReadSignature(data, 4, container.outputs);
        break;
    }
    if (!sound) return "a signature is damaged";
  }
  // Code is empty when its chunk is absent and also when the chunk has no bytes.
  return container.code.empty() ? "the container has no code" : "";
}

}  // namespace platform::shader
