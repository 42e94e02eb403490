// Copies from buffers into textures of the 4:2:2 formats, which hold whole texels here.
#pragma once

#include <mutex>

#include "commands.h"
#include "rendering.h"
#include "submission.h"

namespace platform::graphics {

class TexelPairs {
 public:
  explicit TexelPairs(MemoryContext& memory) : memory_(memory) {}
  ~TexelPairs();

  static bool AreExpandedBy(const command::CopyTexture& copy);
  // Leaves another compute pipeline bound, with its constants. False without memory.
  bool Copy(Submission& submission, Rendering& rendering, const command::CopyTexture& copy);

 private:
  void CreatePipeline();

  MemoryContext& memory_;
  std::once_flag is_created_;
  VkPipelineLayout layout_ = VK_NULL_HANDLE;
  VkPipeline pipeline_ = VK_NULL_HANDLE;
};

}  // namespace platform::graphics
