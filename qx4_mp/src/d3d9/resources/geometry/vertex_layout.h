// How guest vertices become host vertices.
//
// The guest's formats are made of big-endian words whose lowest bits are the first component. So
// swapping each word gives the host's order, and only formats that Direct3D 9 lacks are decoded.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

#include "d3d9/guest_library.h"
#include "platform/d3d9.h"

namespace qx4::d3d9 {

using StreamStrides = std::array<uint32_t, kStreamCount>;  // in bytes

struct GuestVertexFormat {
  xenos::TextureFormat format;
  bool is_signed;
  bool normalized;
};

struct HostVertexFormat {
  D3DDECLTYPE type;
  uint8_t source_size;
  uint8_t host_size;
  bool convert;  // to floats, by the CPU
};

std::optional<HostVertexFormat> MapVertexFormat(GuestVertexFormat guest);

// The name by which a shader finds its input.
struct VertexSemantic {
  uint8_t usage;
  uint8_t index;

  bool operator==(const VertexSemantic&) const = default;
};

struct VertexElementConversion {
  uint32_t stream;
  uint32_t source_offset;
  uint32_t host_offset;
  GuestVertexFormat guest;
  HostVertexFormat host;
  VertexSemantic semantic;
};

std::array<float, 4> DecodeVertexElement(const VertexElementConversion& element,
                                         const uint8_t* bytes);

struct VertexLayout {
  uint64_t Hash() const;
  // How many bytes `count` vertices read. It is more than their strides when elements lie behind
  // the last one.
  uint64_t SourceSize(uint32_t stream, uint32_t stride, uint32_t count) const;
  void Convert(uint32_t stream, uint32_t stride, uint32_t count, const uint8_t* source,
               uint8_t* vertices) const;

  platform::ComPtr<IDirect3DVertexDeclaration9> declaration;  // null: no translation
  std::vector<VertexElementConversion> elements;
  StreamStrides source_stride{};
  StreamStrides host_stride{};
  // Swapping all words of the stream is enough.
  std::array<bool, kStreamCount> direct = {true, true, true, true};
  uint32_t stream_count = 0;
  uint64_t layout_hash = 0;
};

}  // namespace qx4::d3d9
