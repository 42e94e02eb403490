// What the shaders of draws and dispatches are given: the arguments of their root signatures, and
// the descriptors that these lead to. No descriptor set is written again that would be the same.
#pragma once

#include <array>
#include <vector>

#include "commands.h"
#include "pipeline.h"
#include "submission.h"

namespace platform::graphics {

class RootArguments {
 public:
  RootArguments(Device& device, Submission& submission, RecentBuffers& buffers)
      : device_(device), submission_(submission), buffers_(buffers) {}

  // A list inherits nothing from the one before it.
  void Reset();

  void Do(const command::SetHeaps& set);
  void Do(const command::SetRootSignature& set);
  void Do(const command::SetRootArgument& set);
  void Do(const command::SetRootConstants& set, const uint32_t* values);

  bool HasSignature(bool is_compute) const { return (is_compute ? compute_ : graphics_).signature; }
  // False when the driver has no more memory.
  bool Bind(const Pipeline& pipeline);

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
    std::vector<DescriptorData> descriptors;
    std::vector<shader::BufferRange> raw_buffers;

    void Reset(const RootSignature* new_signature);
  };

  Root& RootOf(bool is_compute) { return is_compute ? compute_ : graphics_; }
  DescriptorData Gather(Root& root, const BoundRegister& bound);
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

  // Kept for their memory.
  std::vector<DescriptorData> gathered_;
  std::vector<shader::BufferRange> gathered_ranges_;
};

}  // namespace platform::graphics
