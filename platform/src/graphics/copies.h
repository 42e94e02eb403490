// Copies between buffers and textures, outside of rendering.
#pragma once

#include "commands.h"

namespace platform::graphics {

void Copy(VkCommandBuffer commands, const command::CopyBuffer& copy);
void Copy(VkCommandBuffer commands, const command::CopyTexture& copy);
void Copy(VkCommandBuffer commands, const command::CopyResource& copy);

}  // namespace platform::graphics
