// Puts a zone together, as engine/assets.h describes it.
#pragma once

#include "engine/assets.h"
#include "writer/picture.h"
#include "writer/shader_text.h"
#include "writer/shapes.h"
#include "xma_writer/xma_writer.h"

namespace sample::writer {

class ZoneWriter {
 public:
  // These store the data, and give the object that names it.
  Texture Store(const Picture& picture, Format format, Addressing addressing, bool has_mips);
  Mesh Store(const Shape& shape, const Texture& texture);
  Clip Store(const xma_writer::Stream& stream);
  // With a second program, if there is one for draws without a pixel shader.
  VertexShader StoreVertexShader(const std::vector<ShaderText>& programs);
  PixelShader StorePixelShader(const ShaderText& program);

  template <class Asset>
  void Add(const char* name, const Asset& asset) {
    AddEntry(name, kTypeOf<Asset>, Append(&asset, sizeof(asset)));
  }

  Bytes Finish();

 private:
  uint32_t Append(const void* data, size_t size, uint32_t alignment = 32);
  void AddEntry(const char* name, AssetType type, uint32_t offset);
  ShaderDescription Describe(const std::vector<ShaderText>& programs, Stage stage, be_u32& address);

  ZoneHeader header_{};
  Bytes bytes_ = Bytes(sizeof(ZoneHeader));
};

}  // namespace sample::writer
