// What a presenter paints into.
#pragma once

#include <cstdint>

#include "platform/presentation_surface.h"

namespace zub::ui {

class Surface {
 public:
  // A presenter names the kinds that it can paint into by a mask with the bits 1 << kind.
  enum class Kind : uint32_t { kWindowHandle = 2 };
  static constexpr uint32_t kWindowHandleBit = 1u << static_cast<uint32_t>(Kind::kWindowHandle);

  virtual ~Surface() = default;

  virtual Kind kind() const = 0;
  // In pixels. False when the window cannot say.
  virtual bool GetSize(uint32_t* width, uint32_t* height) = 0;
};

// A whole window, for which swap chains are made.
class WindowHandleSurface : public Surface {
 public:
  Kind kind() const override { return Kind::kWindowHandle; }
  virtual HWND window_handle() const = 0;
};

}  // namespace zub::ui
