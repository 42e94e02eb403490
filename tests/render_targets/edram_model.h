// The EDRAM as the guest knows it: words, and nothing else. Which surface they were written through
// does not matter, so whatever the device does with its render targets, it has to agree with this.
//
// At a raised resolution every tile has as many more samples.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "graphics/guest_surface.h"

namespace zub::graphics {

class EdramModel {
 public:
  explicit EdramModel(ResolutionScale scale);

  // The first word of a sample of a host pixel.
  size_t WordOf(const GuestSurface& surface, uint32_t x, uint32_t y, uint32_t sample) const;

  // `memory` is guest memory from the destination's base on, scaled like the EDRAM.
  void Copy(const GuestResolve& resolve, std::span<uint8_t> memory) const;
  void Clear(const GuestResolve& resolve);

  std::vector<uint32_t> words;

 private:
  std::vector<uint8_t> ResolvePixel(const GuestResolve& resolve, uint32_t x, uint32_t y) const;
  uint64_t Sample(const GuestSurface& surface, uint32_t x, uint32_t y, uint32_t sample) const;
  void Fill(const GuestSurface& surface, const PixelRect& rect, uint64_t value);

  ResolutionScale scale_;
};

}  // namespace zub::graphics
