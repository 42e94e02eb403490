// Copies between buffers and textures, outside of rendering.
#pragma once

#include "commands.h"
#include "rendering.h"

namespace platform::graphics {

void Copy(VkCommandBuffer commands, Rendering& rendering, const command::CopyBuffer& copy);
void Copy(VkCommandBuffer commands, Rendering& rendering, const command::CopyTexture& copy);
void Copy(VkCommandBuffer commands, Rendering& rendering, const command::CopyResource& copy);

}  // namespace platform::graphics
