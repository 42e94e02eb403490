/*
 * Collects a zone in one growing buffer whose front is kept free for the header. The Store
 * functions append raw data and return objects that hold offsets from the zone's start in place of
 * addresses. Add then appends such an object itself and enters it in the header by name. Finish
 * comes last, since only then are the size and the entries complete.
 */
#include "writer/zone_writer.h"

#include <cstring>

#include "microcode_assembler/microcode_assembler.h"

namespace sample::writer {

uint32_t ZoneWriter::Append(const void* data, size_t size, uint32_t alignment) {
  // The gap up to the aligned offset is filled by resize. The data must not lie in bytes_ itself,
  // because resize may move it.
  const uint32_t offset = AlignUp(bytes_.size(), alignment);
  bytes_.resize(offset + size);
  std::memcpy(&bytes_[offset], data, size);
  return offset;
}

void ZoneWriter::AddEntry(const char* name, AssetType type, uint32_t offset) {
  if (header_.asset_count == std::size(header_.assets)) throw std::runtime_error("a zone is full");
  ZoneHeader::Entry& entry = header_.assets[header_.asset_count];
  header_.asset_count += 1;
  CopyText(entry.name, name);
  entry.type = type;
  entry.offset = offset;
}

Texture ZoneWriter::Store(const Picture& picture, Format format, Addressing addressing,
                          bool has_mips) {
  const TextureData data = Encode(picture, format, has_mips);
  const auto store = [this](const Bytes& bytes) {
    // Without mips the address is 0. No stored data can have that offset, as the header lies
    // there.
    return bytes.empty() ? 0 : Append(bytes.data(), bytes.size(), TextureFetch::kPageSize);
  };
  return MakeTexture({.width = picture.width,
                      .height = picture.height,
                      .format = format,
                      .addressing = addressing,
                      .address = store(data.base),
                      .last_level = data.last_level,
                      .mip_address = store(data.mips)});
}

Mesh ZoneWriter::Store(const Shape& shape, const Texture& texture) {
  const uint32_t vertex_size = std::span(shape.vertices).size_bytes();
  const uint32_t index_size = std::span(shape.indices).size_bytes();
  // Members in braces are evaluated in order, so the vertices come before the indices.
  return {{Append(shape.vertices.data(), vertex_size), vertex_size},
          {.kind = IndexBuffer::Kind{.swap = kSwapInHalves},
           .address = Append(shape.indices.data(), index_size),
           .size = index_size},
          texture};
}

Clip ZoneWriter::Store(const xma_writer::Stream& stream) {
  // The packets start at a multiple of their own size; the two counts are those of packets and of
  // frames.
  return {Append(stream.packets.data(), stream.packets.size(), xma_writer::kPacketBytes),
          stream.packets.size() / xma_writer::kPacketBytes, stream.frame_offsets.size()};
}

ShaderDescription ZoneWriter::Describe(const std::vector<ShaderText>& programs, Stage stage,
                                       be_u32& address) {
  using Description = ShaderDescription;
  Description description = {.flags = programs.size() > 1 ? Description::kHasDepthVariant : 0};
  for (size_t i = 0; i < programs.size(); ++i) {
    const Bytes code = microcode::GuestBytes(programs[i].words);
    const uint32_t offset = Append(code.data(), code.size());
    // The first program sets the base, and the offsets of all that follows count from it. Its own
    // is therefore 0, and this has to come before the next line.
    if (i == 0) address = offset;
    description.programs[i] = {offset - address, code.size()};
    // A variant finds its program through the entry's place within the description, not through
    // the code's address.
    description.variants[i].program_offset =
        offsetof(Description, programs) + i * sizeof(Description::Program);
  }
  // Only the first program's literal is stored, so there must be at least one program.
  if (const std::optional<Vec4>& literal = programs[0].literal) {
    description.literals_offset = offsetof(Description, literals);
    // Constants are numbered in runs of 256 for each stage, so 255 is the last of its run. The
    // table's size leaves out the fields before first_constant.
    description.literals = {
        .table_size =
            sizeof(Description::Literals) - offsetof(Description::Literals, first_constant),
        .first_constant = 256 * static_cast<uint32_t>(stage) + ShaderText::kLiteralConstant,
        .float_count = 4,
        .offset = Append(&*literal, sizeof(Vec4)) - address};
  }
  return description;
}

VertexShader ZoneWriter::StoreVertexShader(const std::vector<ShaderText>& programs) {
  VertexShader shader = {};
  shader.description = Describe(programs, Stage::kVertex, shader.address);
  return shader;
}

PixelShader ZoneWriter::StorePixelShader(const ShaderText& program) {
  PixelShader shader = {};
  shader.description = Describe({program}, Stage::kPixel, shader.address);
  return shader;
}

Bytes ZoneWriter::Finish() {
  // The header goes in only now, over the room kept for it. The result is a copy, so what is added
  // later is not in it.
  header_.size = bytes_.size();
  std::memcpy(bytes_.data(), &header_, sizeof(header_));
  return bytes_;
}

}  // namespace sample::writer
