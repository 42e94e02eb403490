// Vertex layouts, from the guest's declarations or from what its vertex shaders fetch.
//
// None is ever forgotten, so one that cannot be translated is reported once.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "d3d9/guest_shader.h"
#include "d3d9/resources/geometry/vertex_layout.h"

namespace qx4::d3d9 {

class VertexLayouts {
 public:
  explicit VertexLayouts(IDirect3DDevice9Ex& device) : device_(device) {}

  const VertexLayout* OfDeclaration(uint32_t address, const StreamStrides& strides);
  // With a `user_stride`, all fetches read stream 0.
  const VertexLayout* OfShader(uint32_t address, uint32_t variant, uint32_t user_stride,
                               const StreamStrides& strides);

 private:
  class Builder;

  VertexLayout TranslateDeclaration(uint32_t address, uint32_t element_count,
                                    const StreamStrides& strides);
  VertexLayout TranslateFetches(const GuestMicrocode& microcode, uint32_t user_stride,
                                const StreamStrides& strides);
  void ReportUnsupportedFormat(const char* source, GuestVertexFormat guest);

  IDirect3DDevice9Ex& device_;
  std::unordered_map<uint64_t, VertexLayout> layouts_;
  const std::pair<const uint64_t, VertexLayout>* last_found_ = nullptr;
  uint64_t unsupported_formats_ = 0;
};

}  // namespace qx4::d3d9
