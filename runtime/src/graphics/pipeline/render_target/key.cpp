/*
 * Gives a sample format its printable name, choosing the depth or the colour names by is_depth.
 */
#include "zub/graphics/pipeline/render_target/key.h"

#include "zub/graphics/number_formats.h"

namespace zub::graphics {

const char* SampleFormat::name() const {
  return is_depth ? xenos::DepthRenderTargetFormatToString(depth())
                  : xenos::ColorTargetFormatToString(color());
}

}  // namespace zub::graphics
