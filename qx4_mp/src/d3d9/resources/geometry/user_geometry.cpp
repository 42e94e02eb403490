// Vertices and indices that a draw brings along in the guest's own memory. Nothing of them is kept.
#include "d3d9/guest_memory.h"
#include "d3d9/resources/device_resources.h"
#include "d3d9/resources/geometry/index_buffers.h"
#include "d3d9/resources/resource_tracker.h"
#include "d3d9/resources/wild_range.h"

namespace qx4::d3d9 {

// The declaration goes first. The shader's fetches are consulted only when it yields no layout:
// its address is zero or unreadable, or it cannot be translated. Null means that neither way
// worked, or that there are no device resources.
const VertexLayout* ResourceTracker::GetUserVertexLayout(uint32_t declaration,
                                                         uint32_t vertex_shader, uint32_t variant,
                                                         uint32_t user_stride,
                                                         const StreamStrides& strides) {
  if (!resources_) return nullptr;
  VertexLayouts& layouts = resources_->user_layouts;
  const VertexLayout* const declared = layouts.OfDeclaration(declaration, strides);
  return declared ? declared : layouts.OfShader(vertex_shader, variant, user_stride, strides);
}

// Converts stream 0 only. Returns the host stride, or 0 on failure, and then `out` is left as it
// was.
uint32_t ResourceTracker::ConvertUserVertices(uint32_t address, uint32_t count, uint32_t stride,
                                              const VertexLayout& layout,
                                              std::vector<uint8_t>& out) {
  const uint32_t host_stride = layout.host_stride[0];
  if (!host_stride || !stride || !count || !address) return 0;
  // The count must not be zero here, because SourceSize subtracts one from it.
  const uint64_t source_size = layout.SourceSize(0, stride, count);
  const uint8_t* const source = GuestVirtualToHost(address, source_size);
  // Widened before multiplying: a host stride of 64 and 2^26 vertices make 2^32 bytes, which would
  // be 0 in 32 bits and pass the check below.
  const uint64_t size = uint64_t{host_stride} * count;
  if (!source || size > kPhysicalMemorySize) {
    ReportWildRange("vertices", address, source_size);
    return 0;
  }
  out.resize(size);
  layout.Convert(0, stride, count, source, out.data());
  return host_stride;
}

bool ResourceTracker::CopyUserIndices(uint32_t address, uint32_t count, uint32_t index_size,
                                      const std::optional<SplitStrips>& strips,
                                      std::vector<uint8_t>& out) {
  if (!address || !count || (index_size != 2 && index_size != 4)) return false;
  const uint64_t size = uint64_t{count} * index_size;
  const uint8_t* const source = GuestVirtualToHost(address, size);
  if (!source) {
    ReportWildRange("indices", address, size);
    return false;
  }
  // A list has one primitive for each source index, so 100 indices of 2 bytes with three corners
  // need 600 bytes instead of 200.
  out.resize(size * (strips ? strips->corners() : 1));
  // The items begin at 0, so the search for the strip's start reads nothing in front of the
  // guest's array.
  ConvertIndices(out.data(), source, {0, count}, index_size, strips);
  return true;
}

}  // namespace qx4::d3d9
