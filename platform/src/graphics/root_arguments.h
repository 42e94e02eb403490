// What the shaders of draws and dispatches are given: the arguments of their root signatures, and
// the descriptors that these lead to.
#pragma once

#include <array>

#include "commands.h"
#include "pipeline.h"
#include "submission.h"

namespace platform::graphics {

class RootArguments {
 public:
  RootArguments(Device& device, Submission& submission, RecentBuffers& buffers)
      : device_(device), submission_(submission), buffers_(buffers) {}

  void Do(const command::SetHeaps& set);
  void Do(const command::SetRootSignature& set);
  void Do(const command::SetRootArgument& set);
  void Do(const command::SetRootConstants& set, const uint32_t* values);

  // Whether there are a root signature, and the heaps that the pipeline's shaders index.
  bool CanBind(const Pipeline& pipeline) const;
  // False when the driver has no more memory.
  bool Bind(const Pipeline& pipeline);
  // Somebody else has pushed constants.
  void ForgetPushed() { pushed_for_ = nullptr; }

 private:
  struct Root {
    const RootSignature* signature = nullptr;
    std::array<UINT64, kMaximumRootSize> arguments{};
    std::array<uint32_t, kMaximumRootSize> constants{};
    // The constants' present copies, by parameter.
    std::array<Submission::Constants, kMaximumRootSize> copies{};
    bool has_changed = true;

    // What the driver has been given.
    const Pipeline* pipeline = nullptr;
    const Layout* layout = nullptr;
    std::array<const DescriptorHeap*, shader::kArrayKinds> arrays{};

    void Reset(const RootSignature* new_signature);
  };

  Root& RootOf(bool is_compute) { return is_compute ? compute_ : graphics_; }
  bool BindDescriptors(Root& root, const Pipeline& pipeline);
  bool BindArray(Root& root, const Pipeline& pipeline, const BoundRegister& bound);
  void Push(const Root& root, const Pipeline& pipeline);
  const DescriptorHeap* HeapOf(shader::RegisterClass registers) const;
  uint32_t GatherArrayStart(const Root& root, const BoundRegister& bound) const;
  void Gather(Root& root, const BoundRegister& bound, DescriptorData& data);
  VkDescriptorBufferInfo GatherConstants(Root& root, const BoundRegister& bound,
                                         const Descriptor* descriptor);
  shader::BufferRange GatherRawBuffer(const Root& root, const BoundRegister& bound);
  const Descriptor* FindDescriptor(const Root& root, const BoundRegister& bound) const;
  Submission::Constants CopyConstants(const Root& root, const Source& source);

  Device& device_;
  Submission& submission_;
  RecentBuffers& buffers_;
  Root graphics_;
  Root compute_;
  const DescriptorHeap* view_heap_ = nullptr;
  const DescriptorHeap* sampler_heap_ = nullptr;

  // Draws and dispatches share the push constants.
  const Layout* pushed_for_ = nullptr;
  std::array<uint8_t, kLargestPush> pushed_{};
};

}  // namespace platform::graphics
