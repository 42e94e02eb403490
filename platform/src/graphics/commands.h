// What a command list holds: its calls, one after the other in a stream of words, to be replayed
// into the driver when the list is executed.
#pragma once

#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

#include "descriptors.h"
#include "platform/d3d12.h"

namespace platform::graphics {

// Commands hold only pointers to these, so their definitions are not needed here.
class Pipeline;
class QueryHeap;
class RootSignature;

// Written into the low half of a command's first word. Each value belongs to the one struct below
// that names it as kOp, and the reader has to choose that struct, or it reads the bytes as another
// type.
enum class Op : uint32_t {
  kDraw,
  kDrawIndexed,
  kDispatch,
  kCopyBuffer,
  kCopyTexture,
  kCopyResource,
  kSetTopology,
  kSetIndexBuffer,
  kSetVertexBuffers,
  kSetViewport,
  kSetScissor,
  kSetBlendFactor,
  kSetStencilReference,
  kSetTargets,
  kSetPipeline,
  kBarrier,
  kSetHeaps,
  kSetRootSignature,
  kSetRootArgument,
  kSetRootConstants,
  kClearDepthStencil,
  kClearTarget,
  kBeginQuery,
  kEndQuery,
  kResolveQueries,
};

namespace command {

struct Draw {
  static constexpr Op kOp = Op::kDraw;
  UINT vertex_count;
  UINT instance_count;
  UINT start_vertex;
  UINT start_instance;
};
struct DrawIndexed {
  static constexpr Op kOp = Op::kDrawIndexed;
  UINT index_count;
  UINT instance_count;
  UINT start_index;
  INT base_vertex;
  UINT start_instance;
};
struct Dispatch {
  static constexpr Op kOp = Op::kDispatch;
  UINT x;
  UINT y;
  UINT z;
};
// Commands hold plain pointers and no references, so the resources have to live until the list has
// been replayed.
struct CopyBuffer {
  static constexpr Op kOp = Op::kCopyBuffer;
  Resource* destination;
  UINT64 destination_offset;
  Resource* source;
  UINT64 source_offset;
  UINT64 size;
};
struct CopyTexture {
  static constexpr Op kOp = Op::kCopyTexture;
  D3D12_TEXTURE_COPY_LOCATION destination;
  D3D12_TEXTURE_COPY_LOCATION source;
  VkOffset3D destination_offset;
  D3D12_BOX box;  // of the source
};
struct CopyResource {
  static constexpr Op kOp = Op::kCopyResource;
  Resource* destination;
  Resource* source;
};
struct SetTopology {
  static constexpr Op kOp = Op::kSetTopology;
  D3D12_PRIMITIVE_TOPOLOGY topology;
};
struct SetIndexBuffer {
  static constexpr Op kOp = Op::kSetIndexBuffer;
  D3D12_INDEX_BUFFER_VIEW view;
};
struct SetVertexBuffers {  // followed by D3D12_VERTEX_BUFFER_VIEW
  static constexpr Op kOp = Op::kSetVertexBuffers;
  UINT first;
  UINT count;
};
struct SetViewport {
  static constexpr Op kOp = Op::kSetViewport;
  D3D12_VIEWPORT viewport;
};
struct SetScissor {
  static constexpr Op kOp = Op::kSetScissor;
  D3D12_RECT rectangle;
};
struct SetBlendFactor {
  static constexpr Op kOp = Op::kSetBlendFactor;
  FLOAT factor[4];
};
struct SetStencilReference {
  static constexpr Op kOp = Op::kSetStencilReference;
  UINT reference;
};
// The depth buffer comes first, so target i is item i + 1, and a count of 2 is followed by three
// descriptors.
struct SetTargets {  // followed by a Descriptor for the depth buffer, and one for each target
  static constexpr Op kOp = Op::kSetTargets;
  UINT count;
};
struct SetPipeline {
  static constexpr Op kOp = Op::kSetPipeline;
  Pipeline* pipeline;
};
// Carries no resources or states, so the replay cannot tell one barrier from another. Even so the
// empty struct takes one word.
struct Barrier {
  static constexpr Op kOp = Op::kBarrier;
};
struct SetHeaps {
  static constexpr Op kOp = Op::kSetHeaps;
  const DescriptorHeap* views;
  const DescriptorHeap* samplers;
};
struct SetRootSignature {
  static constexpr Op kOp = Op::kSetRootSignature;
  bool is_compute;
  const RootSignature* root_signature;
};
struct SetRootArgument {  // a table's handle, or an address
  static constexpr Op kOp = Op::kSetRootArgument;
  bool is_compute;
  UINT parameter;
  UINT64 value;
};
// The count is needed because items are padded to whole words: three values fill two words, and
// from the length alone they could be four.
struct SetRootConstants {  // followed by the values
  static constexpr Op kOp = Op::kSetRootConstants;
  bool is_compute;
  UINT parameter;
  UINT first;
  UINT count;
};
// The view is a copy of the descriptor, so it may be overwritten after the recording. With a count
// of 0 no rectangles follow, and the item pointer must not be read.
struct ClearDepthStencil {  // followed by D3D12_RECT
  static constexpr Op kOp = Op::kClearDepthStencil;
  Descriptor view;
  D3D12_CLEAR_FLAGS flags;
  FLOAT depth;
  UINT8 stencil;
  UINT count;
};
struct ClearTarget {  // followed by D3D12_RECT
  static constexpr Op kOp = Op::kClearTarget;
  Descriptor view;
  FLOAT color[4];
  UINT count;
};
struct BeginQuery {
  static constexpr Op kOp = Op::kBeginQuery;
  QueryHeap* heap;
  UINT index;
};
struct EndQuery {
  static constexpr Op kOp = Op::kEndQuery;
  QueryHeap* heap;
  UINT index;
};
struct ResolveQueries {
  static constexpr Op kOp = Op::kResolveQueries;
  QueryHeap* heap;
  UINT first;
  UINT count;
  Resource* destination;
  UINT64 offset;
};

}  // namespace command

// Each command is a head word, the struct and its items, the last two each padded to whole 64-bit
// words. The head holds the number of words after it in its upper half and the Op in its lower
// half.
class CommandStream {
 public:
  void Clear() { words_.clear(); }

  template <class Command>
  void Append(const Command& command) {
    Append(command, std::span<const uint32_t>());
  }

  template <class Command, class Item>
  void Append(const Command& command, std::span<const Item> items) {
    // Commands are copied as bytes and never destroyed, which rules out members such as ComPtr.
    static_assert(std::is_trivially_copyable_v<Command> && std::is_trivially_copyable_v<Item>);
    // Three root constants, for example: the struct has 16 bytes and takes 2 words, the values
    // have 12 bytes and take (12 + 7) / 8 = 2. The head then says 4, and the stream grows by 5.
    const size_t words = WordsOf<Command>() + (items.size_bytes() + 7) / 8;
    const size_t start = words_.size();
    // Growing may move the storage, so the start is kept as an index. Readers and references from
    // before the call are no longer valid.
    words_.resize(start + 1 + words);
    words_[start] = uint64_t{words} << 32 | static_cast<uint32_t>(Command::kOp);
    std::memcpy(&words_[start + 1], &command, sizeof command);
    // Without items the address below would lie past the last word.
    if (!items.empty()) {
      std::memcpy(&words_[start + 1 + WordsOf<Command>()], items.data(), items.size_bytes());
    }
  }

  class Reader {
   public:
    explicit Reader(const CommandStream& stream)
        : at_(stream.words_.data()), end_(at_ + stream.words_.size()) {}

    bool has_more() const { return at_ != end_; }
    Op op() const { return static_cast<Op>(static_cast<uint32_t>(*at_)); }
    // The length in the head lets a command be passed over without knowing its type. It may be
    // called only while has_more() is true.
    void Skip() { at_ += 1 + (*at_ >> 32); }

    template <class Command>
    const Command& Get() const {
      // The command has to be the one op() names. The reference points into the stream and lasts
      // until the stream changes.
      return *reinterpret_cast<const Command*>(at_ + 1);
    }
    template <class Command, class Item>
    const Item* Items() const {
      return reinterpret_cast<const Item*>(at_ + 1 + WordsOf<Command>());
    }

   private:
    const uint64_t* at_;
    const uint64_t* end_;
  };

 private:
  template <class Command>
  static constexpr size_t WordsOf() {
    // Rounds up, so the 20 bytes of DrawIndexed take 3 words. Append and Items both use it and so
    // agree on where the items start.
    return (sizeof(Command) + 7) / 8;
  }

  // Words of 64 bits keep the pointers and UINT64 members of commands and items aligned when they
  // are read in place.
  std::vector<uint64_t> words_;
};

}  // namespace platform::graphics
