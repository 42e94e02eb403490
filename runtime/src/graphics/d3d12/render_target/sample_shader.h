// What transfer and dump shaders have in common: they find a sample of a host render target by its
// place in the EDRAM, and convert between what the host holds and the guest's words.
//
// A place is a column of 32-bit words and a row of samples, counted from the corner of a surface or
// of a tile. It means the same for all formats and sample counts.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "zub/graphics/d3d12/render_target_settings.h"
#include "zub/graphics/dxbc/code_writer.h"
#include "zub/graphics/dxbc/container.h"
#include "zub/graphics/dxbc/temps.h"

namespace zub::graphics::d3d12 {

class SampleShader {
 protected:
  // Registers that are given whole are used from x on.
  using Register = const DxbcRegister&;
  using Source = const DxbcSrcOperand&;

  // A render target as a shader reads it. A view that it does not need is not declared.
  struct Surface {
    SampleFormat format;
    xenos::MsaaSamples msaa;
    std::optional<DxbcRegister> texture;  // colour or depth
    std::optional<DxbcRegister> stencil;
  };

  SampleShader(dxbc::ProgramType type, uint32_t global_flags, const RenderTargetSettings& settings);

  // Declares a constant buffer of one word.
  DxbcRegister DeclareConstant(std::string_view name, uint32_t slot);
  DxbcRegister DeclareResource(std::string_view name, uint32_t slot,
                               dxbc::ResourceDimension dimension, dxbc::ReturnType type,
                               uint32_t components);
  void DeclareTexture(Surface& surface, std::string_view name, uint32_t slot);
  void DeclareStencil(Surface& surface, std::string_view name, uint32_t slot);

  // Ends the shader's code, and declares the temporaries.
  void EndCode();
  std::vector<uint32_t> Assemble() const;

  // `place` in a surface whose rows have `pitch` tiles becomes one in the tile `tile`, and back.
  void SplitPlace(Register tile, Register place, Source pitch);
  void JoinPlace(Register place, Source tile, Source pitch);
  // Exchanges the two halves of a tile, which depth has the other way round.
  void ExchangeTileHalves(Register place);
  // Finds the word of the EDRAM buffer for a place in a tile.
  void WordAddress(Register address, Source tile, Source place);

  // Loads a sample: colour into the first components of `sample`, or depth into x and stencil into
  // y.
  void LoadSample(Register sample, const Surface& surface, Source place);

  // Makes what LoadSample gives into the guest's word in x, and its second one in y.
  void PackSample(Register sample, const Surface& surface);
  // Makes the guest's words into all four components of a colour target's exact view.
  void UnpackColor(Register color, Source words, xenos::ColorTargetFormat format);
  // These convert between the host's depth and the guest's 24 bits, in place.
  void EncodeDepth(Register depth, xenos::DepthRenderTargetFormat format);
  void DecodeDepth(Register depth, xenos::DepthRenderTargetFormat format);

  const RenderTargetSettings& settings_;
  DxbcShaderParts shader_;
  DxbcCodeWriter declare{shader_.declarations, shader_.statistics};
  DxbcCodeWriter a{shader_.instructions, shader_.statistics};
  DxbcTempStack temps_;

 private:
  void PackColor(Register color, xenos::ColorTargetFormat format);

  const uint32_t tile_width_;
  const uint32_t tile_height_;
};

}  // namespace zub::graphics::d3d12
