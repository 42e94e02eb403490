// Draws, with the state that goes before them; command buffers and queries.

#include <bit>

#include "graphics/device.h"

namespace sample {
namespace {

constexpr uint32_t kSampleCountEvent = 21;
// Stands in the counts that end a query until the GPU has written them.
constexpr be_u32 kEndMarker = 0xFFFFFEED;

// A marked bit stands for four constants, the highest bit for 0 to 3. With only bits 61 and 60
// set, two leading zeros give first 8, and the two ones that the shift brings to the top give
// count 8: constants 8 to 15. Nothing here clears the bits, so the loop ends only if
// D3DDevice_BeginConstants_body does.
void SendConstants(Device* device, Stage stage) {
  be_u64& changed = device->changed_constants[static_cast<int>(stage)];
  const Vec4* const constants = device->constants[static_cast<int>(stage)];
  while (changed) {
    const uint32_t first_group = std::countl_zero(changed.value());
    const uint32_t first = 4 * first_group;
    const uint32_t count = 4 * std::countl_one(changed << first_group);
    std::copy_n(constants + first, count,
                D3DDevice_BeginConstants_body(device, stage, first, count));
  }
}

void SendFetchConstants(Device* device) {
  // The record is read as 32 groups of six words: 30 textures, then six vertex fetches of two
  // words, three to a group. Stream 0 lies last, so bit 31 sends it along with its two neighbours.
  // Here the lowest bit is group 0, unlike for constants.
  const auto* const constants = reinterpret_cast<const TextureFetch*>(&device->fetch);
  for (uint32_t changed = device->changed_fetch_constants; changed; changed &= changed - 1) {
    const uint32_t index = std::countr_zero(changed);
    const uint32_t first = static_cast<uint32_t>(Register::kFetchConstants) + 6 * index;
    device->ring.SetRegisters(static_cast<Register>(first), constants[index]);
  }
  device->changed_fetch_constants = 0;
}

void SendShader(Ring& ring, Stage stage, uint32_t address, const ShaderDescription& description,
                uint32_t variant) {
  const ShaderDescription::Program& program = description.programs[variant];
  // The stage shares a word with the address, so the program's address has to leave those low bits
  // zero. The size is in bytes, but the packet takes words.
  ring.Send(Opcode::kLoadShader,
            {(address + program.offset) | static_cast<uint32_t>(stage), program.size / 4});
  if (!description.literals_offset) return;
  // The first constant counts in fours of floats, the packet in floats: 256 becomes 1024.
  const ShaderDescription::Literals& literals = description.literals;
  ring.Send(Opcode::kLoadConstants,
            {address + literals.offset, 4u * literals.first_constant, literals.float_count});
}

void SendShaders(Device* device) {
  const VertexShader* const vertex = device->vertex_shader;
  const PixelShader* const pixel = device->pixel_shader;
  if (vertex) {
    // Without a pixel shader, a vertex shader that has a depth variant sends program 1 instead of
    // 0. Binding or unbinding a pixel shader therefore has to mark the shaders as changed, even if
    // the vertex shader stays.
    const bool has_variant = vertex->description.flags & ShaderDescription::kHasDepthVariant;
    SendShader(device->ring, Stage::kVertex, vertex->address, vertex->description,
               has_variant && !pixel);
  }
  if (pixel) SendShader(device->ring, Stage::kPixel, pixel->address, pixel->description, 0);
  device->shaders_changed = false;
}

void SendRegisters(Device* device) {
  device->ring.SetRegisters(Register::kTargets, device->targets);
  device->ring.SetRegisters(Register::kWindow, device->window);
  device->ring.SetRegisters(Register::kValues, device->values);
  device->ring.SetRegisters(Register::kProgram, device->program);
  device->ring.SetRegisters(Register::kControl, device->control);
  device->registers_changed = false;
}

void BeginDraw(Device* device, int32_t base_vertex) {
  D3DDevice_Flush(device);
  // Set for each draw, so none inherits the last one's offset. Draws without indices pass their
  // first vertex here, since their packet holds only a count.
  device->ring.SetRegisters(Register::kIndexOffset, be_s32(base_vertex));
  device->draw_count += 1;
}

void Draw(Device* device, Primitive primitive, uint32_t first_vertex, uint32_t vertex_count) {
  BeginDraw(device, first_vertex);
  const DrawInitiator initiator = {primitive, kIndicesCounted, false, vertex_count};
  device->ring.Send(Opcode::kDraw, {0, std::bit_cast<uint32_t>(initiator)});
}

void DrawIndexed(Device* device, Primitive primitive, int32_t base_vertex, uint32_t address,
                 uint32_t index_count, bool is_wide) {
  BeginDraw(device, base_vertex);
  const DrawInitiator initiator = {primitive, kIndicesInMemory, is_wide, index_count};
  const IndexSize size = {index_count, is_wide ? kSwapInWords : kSwapInHalves};
  device->ring.Send(Opcode::kDraw, {0, std::bit_cast<uint32_t>(initiator), address,
                                    std::bit_cast<uint32_t>(size)});
}

// Has to come before the flush in BeginDraw, which sends the new stream. Stream 0 stays on these
// vertices after the draw, until it is set again.
void UseVertices(Device* device, const void* vertices, uint32_t count, uint32_t stride) {
  const uint32_t size = count * stride;
  D3DDevice_SetStreamSource(device, 0, {device->ring.Keep(vertices, size), size}, stride);
}

void Run(Device* device, Opcode opcode, const CommandBuffer* buffer) {
  // State set so far has to reach the ring before the buffer's commands. Afterwards the GPU may
  // hold the buffer's streams, so all fetch constants are marked for the next flush.
  D3DDevice_Flush(device);
  device->ring.Send(opcode, {PhysicalAddressOf(buffer->words), buffer->word_count});
  device->changed_fetch_constants = UINT32_MAX;
}

void WriteSampleCounts(Device* device, const OcclusionQuery::Counts* counts) {
  device->ring.SetRegisters(Register::kSampleCountAddress, be_u32(PhysicalAddressOf(counts)));
  device->ring.Send(Opcode::kWriteSampleCounts, {kSampleCountEvent});
}

}  // namespace

void D3DDevice_Flush(Device* device) {
  SendConstants(device, Stage::kVertex);
  SendConstants(device, Stage::kPixel);
  SendFetchConstants(device);
  if (device->shaders_changed) SendShaders(device);
  if (device->registers_changed) SendRegisters(device);
}

void D3DDevice_DrawVertices_body(Device* device, Primitive primitive, uint32_t first_vertex,
                                 uint32_t vertex_count) {
  Draw(device, primitive, first_vertex, vertex_count);
}

void D3DDevice_DrawIndexedVertices_body(Device* device, Primitive primitive, int32_t base_vertex,
                                        uint32_t first_index, uint32_t index_count) {
  // Needs a bound index buffer. A first index of 10 lies 20 bytes in, or 40 with wide indices.
  const bool is_wide = device->indices->kind.value().is_wide;
  DrawIndexed(device, primitive, base_vertex,
              device->indices->address + first_index * (is_wide ? 4 : 2), index_count, is_wide);
}

void D3DDevice_DrawVerticesUP_body(Device* device, Primitive primitive, uint32_t vertex_count,
                                   const void* vertices, uint32_t stride) {
  UseVertices(device, vertices, vertex_count, stride);
  Draw(device, primitive, 0, vertex_count);
}

void D3DDevice_DrawIndexedVerticesUP_body(Device* device, Primitive primitive,
                                          uint32_t first_vertex, uint32_t vertex_count,
                                          uint32_t index_count, const void* indices,
                                          uint32_t index_format, const void* vertices,
                                          uint32_t stride) {
  const bool is_wide = index_format == kWideIndices;
  // The indices count from the start of the array, so the vertices before first_vertex are needed
  // too: 4 and 8 make 12.
  UseVertices(device, vertices, first_vertex + vertex_count, stride);
  DrawIndexed(device, primitive, 0, device->ring.Keep(indices, index_count * (is_wide ? 4 : 2)),
              index_count, is_wide);
}

void D3DDevice_BeginCommandBuffer(Device* device, CommandBuffer* buffer) {
  // Comes before the switch, so that pending state goes to the ring and not into the buffer.
  D3DDevice_Flush(device);
  buffer->word_count = 0;
  device->ring.RecordInto(buffer);
}

void D3DDevice_EndCommandBuffer(Device* device) {
  device->ring.RecordInto(nullptr);
  // Streams set during the recording were sent only into the buffer, so the ring needs them again.
  device->changed_fetch_constants = UINT32_MAX;
}

void D3DDevice_RunCommandBuffer_body(Device* device, const CommandBuffer* buffer) {
  Run(device, Opcode::kIndirectBuffer, buffer);
}

void D3DDevice_RunCommandBufferAsync_body(Device* device, const CommandBuffer* buffer) {
  Run(device, Opcode::kIndirectBufferPrefetched, buffer);
  device->ring.Kick();
}

void D3DQuery_Begin(Device* device, OcclusionQuery* query) {
  WriteSampleCounts(device, &query->begin);
}

void D3DQuery_End(Device* device, OcclusionQuery* query) {
  // The marker has to be in place before the GPU is told to write, as D3DQuery_Samples takes it
  // for counts that are still due.
  std::ranges::fill(query->end.passed, std::bit_cast<uint32_t>(kEndMarker));
  WriteSampleCounts(device, &query->end);
}

uint32_t D3DQuery_Samples(const OcclusionQuery* query) {
  if (query->end.passed[1] == std::bit_cast<uint32_t>(kEndMarker)) return 0;
  // The unsigned difference holds even if the total wraps in between: from 0xFFFFFFF0 to 0x10
  // gives 0x20.
  return query->end.passed[0] - query->begin.passed[0];
}

void D3DDevice_WriteMemory(Device* device, be_u32* to, std::span<const be_u32> words) {
  constexpr size_t kWordsPerPacket = 1024;
  // 2500 words become packets of 1024, 1024 and 452, while an empty span sends nothing.
  for (size_t done = 0; done < words.size(); done += kWordsPerPacket) {
    const auto part = words.subspan(done, std::min(kWordsPerPacket, words.size() - done));
    be_u32* const packet = device->ring.BeginPacket(Opcode::kWriteMemory, 1 + part.size());
    packet[0] = PhysicalAddressOf(to + done) | kSwapInWords;
    std::ranges::copy(part, packet + 1);
  }
}

}  // namespace sample
