/*
 * Puts the parts of a shader together into one container: a header, a table of chunk offsets, then
 * the chunks. Space for header and table is set aside first, and each chunk fills in its table
 * entry once it is written. One ChunkWriter covers the whole container, and a second one for each
 * chunk makes the offsets inside it relative to its own data. The checksum comes last, as it
 * depends on the finished bytes.
 */
#include "zub/graphics/dxbc/container.h"

#include <algorithm>
#include <array>

#include "chunk_writer.h"
#include "platform/shader_container.h"

namespace zub::graphics {
namespace {

using dxbc::ChunkWriter;
using dxbc::ProgramType;
using dxbc::SignatureKind;

using FourCc = std::array<char, 4>;

// The array length includes the terminator, so only literals of four characters compile.
constexpr FourCc Code(const char (&name)[5]) { return {name[0], name[1], name[2], name[3]}; }

// The offset of each chunk follows this header.
struct ContainerHeader {
  FourCc magic = Code("DXBC");
  uint32_t checksum[4]{};
  uint32_t version = 1;
  uint32_t size = 0;
  uint32_t chunk_count = 0;
};
static_assert(sizeof(ContainerHeader) == 32);
static_assert(offsetof(ContainerHeader, checksum) == platform::kShaderChecksumOffset);

struct ChunkHeader {
  FourCc code;
  // Bytes of data behind this header, without the header itself.
  uint32_t size;
};

struct ProgramHeader {
  uint16_t model = 0x51;
  uint16_t type;
  uint32_t words;  // with this header's two
};

void WriteProgram(ChunkWriter& chunk, const DxbcShaderParts& shader) {
  const size_t words = 2 + shader.declarations.size() + shader.instructions.size();
  chunk.Append(ProgramHeader{.type = static_cast<uint16_t>(shader.type),
                             .words = static_cast<uint32_t>(words)});
  chunk.AppendWords(shader.declarations);
  chunk.AppendWords(shader.instructions);
}

}  // namespace

void AssembleDxbcContainer(const DxbcShaderParts& shader, std::vector<uint32_t>& container) {
  const bool has_patch_constants = shader.type == ProgramType::kDomain;
  // Five chunks are in each container, the patch constants and feature flags are extra. The number
  // must match the calls of add below, since it sizes the table.
  ContainerHeader header{.chunk_count =
                             5u + has_patch_constants + shader.feature_flags.has_value()};
  container.clear();
  // Created while the container is empty, so its offsets count from the container's beginning.
  ChunkWriter whole(container);
  // With five chunks this is 32 + 5 * 4 = 52 bytes, where the first chunk starts.
  container.resize(sizeof header / sizeof(uint32_t) + header.chunk_count);

  uint32_t next_entry = sizeof header;
  const auto add = [&](const char(&code)[5], auto write) {
    const uint32_t start = whole.offset();
    // Holds the place of the header, whose size is known only after write has run.
    whole.Append(ChunkHeader{});
    ChunkWriter chunk(container);
    write(chunk);
    whole.Store(start, ChunkHeader{Code(code), chunk.offset()});
    whole.Store(next_entry, start);
    next_entry += sizeof start;
  };
  const auto signature = [](const dxbc::Signature& elements, SignatureKind kind) {
    return [&elements, kind](ChunkWriter& chunk) { WriteSignature(chunk, elements, kind); };
  };

  add("RDEF",
      [&](ChunkWriter& chunk) { WriteResourceDefinition(chunk, shader.resources, shader.type); });
  add("ISGN", signature(shader.inputs, SignatureKind::kInput));
  if (has_patch_constants) add("PCSG", signature(shader.patch_constants, SignatureKind::kInput));
  if (shader.type == ProgramType::kGeometry) {
    add("OSG5", signature(shader.outputs, SignatureKind::kStreamOutput));
  } else {
    add("OSGN", signature(shader.outputs, SignatureKind::kOutput));
  }
  add("SHEX", [&](ChunkWriter& chunk) { WriteProgram(chunk, shader); });
  if (shader.feature_flags) {
    add("SFI0", [&](ChunkWriter& chunk) { chunk.Append(*shader.feature_flags); });
  }
  add("STAT", [&](ChunkWriter& chunk) { chunk.Append(shader.statistics); });

  // Size and chunk count must be in place before the checksum is calculated, so the header is
  // stored twice.
  header.size = whole.offset();
  whole.Store(0, header);
  CalculateDxbcChecksum(container.data(), header.size, header.checksum);
  whole.Store(0, header);
}

void CalculateDxbcChecksum(const void* container, uint32_t size, uint32_t checksum[4]) {
  std::ranges::copy(
      platform::ShaderContainerChecksum({static_cast<const uint8_t*>(container), size}), checksum);
}

}  // namespace zub::graphics
