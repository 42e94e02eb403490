// Shaders and vertex declarations. They are checked when they are made, and reach the driver with
// the first draw that combines them.
#pragma once

#include <vector>

#include "d3d9/formats.h"
#include "graphics/com_object.h"
#include "shader/model3/program.h"

namespace platform::d3d9 {

namespace model3 = shader::model3;

inline constexpr uint32_t kStreams = 16;
inline constexpr uint32_t kLargestStride = 2048;

// Never 0 and never the same: unlike an address, it outlives its object in the keys of pipelines.
uint32_t NewSerial();

struct Shader {
  // Refuses what cannot be translated.
  HRESULT Create(const DWORD* words, bool is_pixel_shader);

  const uint32_t serial = NewSerial();
  model3::Program program;
};

class VertexShader final : public graphics::ComObject<IDirect3DVertexShader9>, public Shader {};
class PixelShader final : public graphics::ComObject<IDirect3DPixelShader9>, public Shader {};

class Declaration final : public graphics::ComObject<IDirect3DVertexDeclaration9> {
 public:
  struct Element {
    model3::Semantic semantic;
    uint32_t stream;
    uint32_t offset;
    const VertexFormat* format;
  };

  HRESULT Create(const D3DVERTEXELEMENT9* elements);

  // Those with the same elements have the same, and so share their pipelines.
  uint32_t serial() const { return serial_; }
  uint32_t streams() const { return streams_; }  // a bit for each
  const Element* Find(model3::Semantic semantic) const;

 private:
  uint32_t serial_ = 0;
  std::vector<Element> elements_;
  uint32_t streams_ = 0;
};

// Vertices that are already transformed go through a shader too, which undoes the viewport: it
// multiplies by its constant 0 and adds its constant 1.
ComPtr<Declaration> MakeTransformedDeclaration();
ComPtr<VertexShader> MakeTransformedShader();

}  // namespace platform::d3d9
