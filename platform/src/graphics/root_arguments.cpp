/*
 * Keeps the root signatures, root arguments and descriptor heaps that a command list sets, and
 * turns them into Vulkan descriptor sets and push constants for a pipeline. The Do methods only
 * record values, and mark a Root as changed when something differs. Bind does the driver work: it
 * gathers descriptors, binds the arrays that stand for whole heaps, then pushes buffer addresses
 * and array starts, leaving out what the command buffer already has. Graphics and compute have a
 * Root each but share the heaps and the push constants. CanBind must have returned true before
 * Bind, which follows heap pointers unchecked.
 */
#include "root_arguments.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "device.h"

namespace platform::graphics {
namespace {

using shader::BindingType;

constexpr VkPipelineBindPoint BindPointOf(bool is_compute) {
  return is_compute ? VK_PIPELINE_BIND_POINT_COMPUTE : VK_PIPELINE_BIND_POINT_GRAPHICS;
}

}  // namespace

// Clears only what the list has set. The layout and arrays stay, since they record what the
// command buffer has bound, and that does not change with the signature.
void RootArguments::Root::Reset(const RootSignature* new_signature) {
  signature = new_signature;
  arguments.fill(0);
  constants.fill(0);
  copies.fill({});
  has_changed = true;
}

void RootArguments::Do(const command::SetHeaps& set) {
  if (view_heap_ == set.views && sampler_heap_ == set.samplers) return;
  view_heap_ = set.views;
  sampler_heap_ = set.samplers;
  // Both roots look up their tables in these heaps, so both must gather again.
  graphics_.has_changed = true;
  compute_.has_changed = true;
}

// All arguments are lost with the signature that they were for.
void RootArguments::Do(const command::SetRootSignature& set) {
  Root& root = RootOf(set.is_compute);
  if (root.signature != set.root_signature) root.Reset(set.root_signature);
}

// The value is a table's handle or a buffer's address, depending on the parameter; 0 means not
// set.
void RootArguments::Do(const command::SetRootArgument& set) {
  Root& root = RootOf(set.is_compute);
  if (root.arguments[set.parameter] == set.value) return;
  root.arguments[set.parameter] = set.value;
  root.has_changed = true;
}

// Constants of all parameters share one array, each parameter with its own range. If a range
// starts at 4 and holds 8, setting 3 values from 2 writes places 6 to 8, while 3 values from 6
// would pass its end and are ignored.
void RootArguments::Do(const command::SetRootConstants& set, const uint32_t* values) {
  Root& root = RootOf(set.is_compute);
  if (!root.signature) return;
  const RootSignature::Constants constants = root.signature->ConstantsOf(set.parameter);
  if (set.first + set.count > constants.count) return;
  uint32_t* place = &root.constants[constants.first + set.first];
  if (std::equal(values, values + set.count, place)) return;
  std::copy_n(values, set.count, place);
  // Earlier draws may still have to read the old copy, so it is let go rather than overwritten;
  // GatherConstants makes a new one when it is next needed.
  root.copies[set.parameter] = {};
  root.has_changed = true;
}

const DescriptorHeap* RootArguments::HeapOf(shader::RegisterClass registers) const {
  return registers == shader::RegisterClass::kSampler ? sampler_heap_ : view_heap_;
}

// Null covers every way to have no descriptor: a source that is not a table, no heap, a table not
// set, or a descriptor that is no longer alive. Callers need only this one test.
const Descriptor* RootArguments::FindDescriptor(const Root& root,
                                                const BoundRegister& bound) const {
  if (bound.source.kind != Source::Kind::kTable) return nullptr;
  const DescriptorHeap* heap = HeapOf(bound.registers);
  const UINT64 table = root.arguments[bound.source.parameter];
  const Descriptor* descriptor = heap && table ? heap->Find(table, bound.source.offset) : nullptr;
  return descriptor && descriptor->is_alive() ? descriptor : nullptr;
}

Submission::Constants RootArguments::CopyConstants(const Root& root, const Source& source) {
  const Submission::Constants copy = submission_.AllocateConstants();
  if (!copy.buffer) return copy;
  // A shader may declare more constants than the signature supplies. The rest of the block is
  // cleared so that those read 0.
  std::memset(copy.data, 0, kMaximumRootSize * sizeof(uint32_t));
  std::copy_n(&root.constants[source.offset], source.count, static_cast<uint32_t*>(copy.data));
  return copy;
}

// Root constants are copied once per change and the copy is reused by later binds. Root addresses
// and table descriptors both come down to a buffer, an offset and a size, and share the checks at
// the end.
VkDescriptorBufferInfo RootArguments::GatherConstants(Root& root, const BoundRegister& bound,
                                                      const Descriptor* descriptor) {
  // Vulkan requires offset 0 and the whole size along with a null buffer.
  constexpr VkDescriptorBufferInfo kNothing{VK_NULL_HANDLE, 0, VK_WHOLE_SIZE};
  const Source& source = bound.source;
  if (source.kind == Source::Kind::kConstants) {
    Submission::Constants& copy = root.copies[source.parameter];
    if (!copy.buffer) copy = CopyConstants(root, source);
    if (!copy.buffer) return kNothing;
    return {copy.buffer, copy.offset,
            std::min<VkDeviceSize>(kMaximumRootSize * sizeof(uint32_t), bound.size)};
  }

  Descriptor::Constants constants{};
  if (source.kind == Source::Kind::kAddress) {
    const UINT64 address = root.arguments[source.parameter];
    if (const Buffer* buffer = buffers_.Find(address)) {
      // A root address has no size of its own, so the range runs to the buffer's end: address
      // 0x10100 in a buffer of 0x1000 bytes at 0x10000 gives offset 0x100 and size 0xF00.
      const VkDeviceSize offset = address - buffer->address();
      constants = {buffer->handle(), offset, buffer->size() - offset};
    }
  } else if (descriptor && descriptor->kind == Descriptor::Kind::kConstants) {
    constants = descriptor->constants;
  }
  const VkDeviceSize alignment = device_.vulkan().limits().minUniformBufferOffsetAlignment;
  // Size 0 means that no source was found. Vulkan does not accept a uniform buffer at an offset
  // that is off the device's alignment, so that is bound as nothing too.
  if (!constants.size || constants.offset % alignment) return kNothing;
  return {constants.buffer, constants.offset, std::min<VkDeviceSize>(constants.size, bound.size)};
}

// What is missing or of another kind than the shader declares is bound as nothing, which reads 0.
void RootArguments::Gather(Root& root, const BoundRegister& bound, DescriptorData& data) {
  const Descriptor* descriptor = FindDescriptor(root, bound);
  const auto is = [&](Descriptor::Kind kind, bool is_storage) {
    return descriptor && descriptor->kind == kind && descriptor->dimension == bound.dimension &&
           descriptor->is_float == bound.is_float && descriptor->is_storage == is_storage;
  };
  switch (bound.type) {
    case BindingType::kUniformBuffer:
      data.buffer = GatherConstants(root, bound, descriptor);
      break;
    case BindingType::kSampledImage:
    case BindingType::kStorageImage:
      data.image.imageLayout = VK_IMAGE_LAYOUT_GENERAL;
      if (is(Descriptor::Kind::kImage, bound.type == BindingType::kStorageImage)) {
        data.image.imageView = descriptor->image;
      }
      break;
    case BindingType::kUniformTexelBuffer:
    case BindingType::kStorageTexelBuffer:
      if (is(Descriptor::Kind::kBuffer, bound.type == BindingType::kStorageTexelBuffer)) {
        data.texels = descriptor->buffer.texels;
      }
      break;
    case BindingType::kSampler:
      // Vulkan has no null sampler, so unlike images and buffers a missing one needs a real
      // stand-by.
      data.image.sampler = device_.default_sampler();
      if (bound.source.kind == Source::Kind::kStaticSampler) {
        data.image.sampler = bound.source.sampler;
      } else if (descriptor && descriptor->kind == Descriptor::Kind::kSampler) {
        data.image.sampler = descriptor->sampler->handle;
      }
      break;
    default:
      break;
  }
}

// Gives shaders an address and a size in place of a descriptor. Anything missing becomes the empty
// buffer with size 0, so the address is still a real one.
shader::BufferRange RootArguments::GatherRawBuffer(const Root& root, const BoundRegister& bound) {
  const shader::BufferRange empty{device_.empty_buffer().address(), 0, 0};
  if (bound.source.kind == Source::Kind::kAddress) {
    const UINT64 address = root.arguments[bound.source.parameter];
    const Buffer* buffer = buffers_.Find(address);
    if (!buffer) return empty;
    const uint64_t size = buffer->address() + buffer->size() - address;
    // The size has 32 bits. It is capped at their largest multiple of 4, as a plain cast would
    // turn exactly 4 GiB into 0.
    return {address, static_cast<uint32_t>(std::min<uint64_t>(size, 0xFFFFFFFC)), 0};
  }
  const Descriptor* descriptor = FindDescriptor(root, bound);
  const bool is_storage = bound.registers == shader::RegisterClass::kUnorderedAccess;
  if (!descriptor || descriptor->kind != Descriptor::Kind::kBuffer ||
      descriptor->is_storage != is_storage) {
    return empty;
  }
  return {descriptor->buffer.address, descriptor->buffer.size, 0};
}

// A table that is not set begins at the array's end, where every index is held.
uint32_t RootArguments::GatherArrayStart(const Root& root, const BoundRegister& bound) const {
  const DescriptorHeap& heap = *HeapOf(bound.registers);
  const Descriptor* first = heap.Find(root.arguments[bound.source.parameter], bound.source.offset);
  return first ? static_cast<uint32_t>(heap.IndexOf(first))
               : shader::LengthOf(ArrayKindOf(bound.type));
}

// Only a missing signature or a missing heap for an array prevents binding; other gaps are bound
// as nothing or as empty buffers.
bool RootArguments::CanBind(const Pipeline& pipeline) const {
  if (!(pipeline.is_compute() ? compute_ : graphics_).signature) return false;
  return std::ranges::all_of(pipeline.pushed(), [this](const BoundRegister& bound) {
    return !IsArray(bound.type) || HeapOf(bound.registers);
  });
}

bool RootArguments::Bind(const Pipeline& pipeline) {
  Root& root = RootOf(pipeline.is_compute());
  const Layout& layout = pipeline.layout();
  const bool has_changed = root.has_changed || root.pipeline != &pipeline;
  // Binding with another layout can disturb sets bound before, so the arrays are forgotten. A new
  // layout comes with a new pipeline, so has_changed is true and they are bound again below.
  if (root.layout != &layout) {
    root.layout = &layout;
    root.arrays = {};
  }
  if (has_changed) {
    if (!BindDescriptors(root, pipeline)) return false;
    for (const BoundRegister& bound : pipeline.pushed()) {
      if (IsArray(bound.type) && !BindArray(root, pipeline, bound)) return false;
    }
  }
  // A command buffer has one block of push constants for graphics and compute. A dispatch between
  // two draws can replace it, so it may need pushing again even though the graphics root is
  // unchanged.
  if (layout.shape().push_size && (has_changed || pushed_for_ != &layout)) Push(root, pipeline);
  root.pipeline = &pipeline;
  root.has_changed = false;
  return true;
}

// Gathers the whole set anew, one entry for each register in the pipeline's order, even if a
// single argument changed.
bool RootArguments::BindDescriptors(Root& root, const Pipeline& pipeline) {
  DescriptorSets& sets = submission_.sets();
  sets.Begin();
  for (const BoundRegister& bound : pipeline.descriptors()) Gather(root, bound, sets.Add());
  return sets.Bind(submission_.commands(), BindPointOf(pipeline.is_compute()), pipeline.layout());
}

// What a submission reads was written before it began, so an array that is bound is up to date.
bool RootArguments::BindArray(Root& root, const Pipeline& pipeline, const BoundRegister& bound) {
  const shader::ArrayKind kind = ArrayKindOf(bound.type);
  const DescriptorHeap* heap = HeapOf(bound.registers);
  // Recording the heap per kind means that several registers of one kind bind the set once, and
  // that a new pipeline with the same layout binds it no more.
  if (std::exchange(root.arrays[static_cast<size_t>(kind)], heap) == heap) return true;
  const VkDescriptorSet set = device_.descriptor_arrays().SetOf(*heap, kind);
  if (!set) return false;
  vkCmdBindDescriptorSets(submission_.commands(), BindPointOf(pipeline.is_compute()),
                          pipeline.layout().handle(), SetNumberOf(kind), 1, &set, 0, nullptr);
  return true;
}

// Builds the block in pushed_, comparing each value with what was there before, and calls the
// driver only if one differs. A change of layout counts as a difference even when the bytes are
// equal. The block is pushed whole, from its start.
void RootArguments::Push(const Root& root, const Pipeline& pipeline) {
  const Layout& layout = pipeline.layout();
  bool differs = std::exchange(pushed_for_, &layout) != &layout;
  const auto put = [&](uint32_t place, const auto& value) {
    differs |= std::memcmp(&pushed_[place], &value, sizeof value) != 0;
    std::memcpy(&pushed_[place], &value, sizeof value);
  };
  for (const BoundRegister& bound : pipeline.pushed()) {
    if (IsArray(bound.type)) {
      put(bound.place, GatherArrayStart(root, bound));
    } else {
      put(bound.place, GatherRawBuffer(root, bound));
    }
  }
  if (!differs) return;
  vkCmdPushConstants(submission_.commands(), layout.handle(), layout.shape().push_stages, 0,
                     layout.shape().push_size, pushed_.data());
}

}  // namespace platform::graphics
