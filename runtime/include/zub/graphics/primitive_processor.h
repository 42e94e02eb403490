// How the host draws what a guest draw asks for.
//
// Most draws go as they are. Primitives that the host lacks become lists or strips, through a
// built-in index buffer or a converted copy of the guest's; a copy also serves where the host
// cannot restart strips on the guest's index.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "zub/graphics/guest_memory_reader.h"
#include "zub/graphics/host_vertex_shader_kind.h"
#include "zub/graphics/register_file.h"

namespace zub::memory {
class Memory;
}

namespace zub::graphics {

class ConvertedIndexCache;
struct ConvertedIndexKey;
class SharedMemory;

class PrimitiveProcessor {
 public:
  enum class IndexBufferSource : uint32_t {
    kNone,
    kGuestMemory,  // in the shared memory, at `guest_index_base`
    kConverted,
    kBuiltin,
    kBuiltinWithGuestIndices,  // the vertex shader looks the guest's up
  };

  static constexpr uint64_t kNoHandle = UINT64_MAX;

  // What the host's draw reads.
  struct HostIndices {
    uint32_t host_draw_vertex_count = 0;  // 0: nothing to draw
    IndexBufferSource index_buffer_source = IndexBufferSource::kNone;
    xenos::IndexFormat host_index_format = xenos::IndexFormat::kInt16;
    xenos::Endian host_index_endian = xenos::Endian::kNone;  // left for the vertex shader
    bool host_primitive_reset_enabled = false;               // on an index of all ones
    // Where the indices are: an offset into the built-in buffer, or the handle from
    // AllocateFrameIndexBuffer.
    uint64_t host_index_buffer_handle = kNoHandle;
  };

  // A run of the guest's indices between two resets.
  struct IndexRange {
    uint32_t first;
    uint32_t guest_count;
    uint32_t host_count;
  };

  struct ProcessingResult : HostIndices {
    xenos::PrimitiveType guest_primitive_type = xenos::PrimitiveType::kNone;
    xenos::PrimitiveType host_primitive_type = xenos::PrimitiveType::kNone;
    HostVertexShaderKind host_vertex_shader_kind = HostVertexShaderKind::kVertex;
    xenos::TessellationMode tessellation_mode = xenos::TessellationMode::kDiscrete;
    uint32_t guest_draw_vertex_count = 0;
    // For a line loop without indices: the host's last vertex, which is the guest's first one
    // again.
    uint32_t line_loop_closing_index = 0;
    uint32_t guest_index_base = 0;

    bool IsTessellated() const { return IsDomainShaderKind(host_vertex_shader_kind); }
    // Whether the draw's index buffer holds the factors of the patches' edges.
    bool IsAdaptive() const {
      return IsTessellated() && tessellation_mode == xenos::TessellationMode::kAdaptive;
    }
  };

  virtual ~PrimitiveProcessor();

  // Processes the draw in the registers. False when it cannot be drawn; `result` is unchanged then.
  bool Process(ProcessingResult& result);

  // Any thread: forgets what was converted from the range.
  void OnCacheMemoryInvalidated(uint32_t physical_start, uint32_t length, bool exact);

 protected:
  // What the host draws by itself.
  struct HostFeatures {
    bool full_32_bit_indices;
    bool triangle_fans;
    bool line_loops;
    bool quad_lists;
    bool point_sprites;
    bool rectangle_lists;
  };

  struct FrameIndexBuffer {
    void* data = nullptr;  // null on failure
    uint64_t handle = kNoHandle;
  };

  PrimitiveProcessor(const RegisterFile& register_file, memory::Memory& memory,
                     const GuestMemoryReader& memory_reader, SharedMemory& shared_memory);

  bool InitializeCommon(const HostFeatures& features);
  // Forgets the frame's converted indices, which do not outlive it.
  void EndFrame();

  // Makes the built-in buffer and has `fill` write all of it.
  virtual bool InitializeBuiltinIndexBuffer(size_t size,
                                            const std::function<void(void*)>& fill) = 0;
  // Memory that the GPU can read to the end of the frame. With `match_address`, its address has the
  // same four low bits, as far as the indices' alignment allows.
  virtual FrameIndexBuffer AllocateFrameIndexBuffer(xenos::IndexFormat format, uint32_t index_count,
                                                    std::optional<uint32_t> match_address) = 0;

 private:
  struct GuestIndices;

  bool ChooseHostPrimitive(ProcessingResult& result) const;
  bool ChooseTessellatedPrimitive(ProcessingResult& result) const;
  bool ProcessAutoIndexed(ProcessingResult& result) const;
  bool ProcessIndexed(ProcessingResult& result);
  void ExpandToStrips(ProcessingResult& result) const;
  std::optional<ConvertedIndexKey> DescribeGuestIndices(const ProcessingResult& result) const;

  // A conversion changes `host`, which begins as the guest's buffer. False without memory.
  using Conversion = bool (PrimitiveProcessor::*)(const GuestIndices& guest, HostIndices& host);
  bool ReplaceReset16(const GuestIndices& guest, HostIndices& host);
  bool ReplaceReset32(const GuestIndices& guest, HostIndices& host);
  bool MaskAndSwap32(const GuestIndices& guest, HostIndices& host);
  template <class Index>
  bool ConvertPrimitives(const GuestIndices& guest, HostIndices& host);
  bool ConvertIfNeeded(ConvertedIndexKey key, ProcessingResult& result);
  bool ConvertCached(Conversion conversion, const ConvertedIndexKey& key, HostIndices& host);
  template <class Index>
  Index* AllocateConverted(HostIndices& host, std::optional<uint32_t> match_address);

  const RegisterFile& register_file_;
  const GuestMemoryReader memory_reader_;
  SharedMemory& shared_memory_;

  HostFeatures features_{};  // less those that the settings turn off
  uint64_t builtin_strips_offset_ = kNoHandle;
  uint64_t builtin_fan_offset_ = kNoHandle;
  uint64_t builtin_quads_offset_ = kNoHandle;
  std::vector<IndexRange> ranges_;  // kept for its memory
  std::unique_ptr<ConvertedIndexCache> cache_;
};

}  // namespace zub::graphics
