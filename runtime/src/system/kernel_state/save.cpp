// The kernel's part of a snapshot: the handle table, the guest threads that have not started, and
// every other object that knows how to save itself. Nothing takes or loads one at present.

#include "zub/core/log.h"
#include "zub/system/kernel_state.h"

namespace zub::system {
namespace {

constexpr uint32_t kMagic = 0x4B524E4C;

// Writes a count that is known only after the records that follow it.
class CountField {
 public:
  CountField(stream::ByteStream* stream, size_t candidates) : stream_(stream), field_(*stream) {
    stream->Write(static_cast<uint32_t>(candidates));
  }
  ~CountField() { field_.Write(count_); }

  // Calls `save`, and takes back what it wrote when it answers false.
  template <class Save>
  void Add(Save&& save) {
    const stream::ByteStream before = *stream_;
    if (save()) {
      ++count_;
    } else if (stream_->ok()) {
      *stream_ = before;
    }
  }

 private:
  stream::ByteStream* const stream_;
  stream::ByteStream field_;
  uint32_t count_ = 0;
};

}  // namespace

bool KernelState::Save(stream::ByteStream* stream) {
  ZUB_DEBUG(Sys, "Serializing the kernel...");
  stream->Write(kMagic);
  object_table_.SaveEntries(stream);
  stream->Write<uint32_t>(0);  // a list of 8-byte entries that is always empty

  const auto threads = object_table_.CollectObjectsOfType<XThread>();
  ZUB_DEBUG(Sys, "Serializing {} threads...", threads.size());
  {
    CountField count(stream, threads.size());
    for (const object_ref<XThread>& thread : threads) {
      if (!thread->is_guest_thread()) continue;
      count.Add([&] {
        const bool saved = thread->Save(stream);
        if (!saved) ZUB_DEBUG(Sys, "Failed to save thread \"{}\"", thread->thread_name());
        return saved;
      });
    }
  }

  const auto objects = object_table_.CollectAllObjects();
  ZUB_DEBUG(Sys, "Serializing {} objects...", objects.size());
  CountField count(stream, objects.size());
  for (const object_ref<XObject>& object : objects) {
    if (object->is_host_object() || object->ObjectType() == XObjectKind::kThread) continue;
    count.Add([&] {
      stream->Write(object->ObjectType());
      const bool saved = object->Save(stream);
      if (!saved) {
        ZUB_DEBUG(Sys, "Did not save object of type {}",
                  static_cast<uint32_t>(object->ObjectType()));
      }
      return saved;
    });
  }
  return stream->ok();
}

bool KernelState::Restore(stream::ByteStream* stream) {
  if (stream->Read<uint32_t>() != kMagic) return false;
  const bool restored = object_table_.RestoreEntries(stream) && RestoreObjects(stream);
  object_table_.EndRestore();
  return restored;
}

bool KernelState::RestoreObjects(stream::ByteStream* stream) {
  stream->Advance(stream->Read<uint32_t>() * uint64_t{8});

  const uint32_t thread_count = stream->Read<uint32_t>();
  ZUB_DEBUG(Sys, "Loading {} threads...", thread_count);
  for (uint32_t i = 0; i < thread_count; ++i) {
    if (!XObject::RestoreByType(this, XObjectKind::kThread, stream)) return false;
  }
  const uint32_t object_count = stream->Read<uint32_t>();
  ZUB_DEBUG(Sys, "Loading {} objects...", object_count);
  for (uint32_t i = 0; i < object_count; ++i) {
    const auto kind = stream->Read<XObjectKind>();
    if (!XObject::RestoreByType(this, kind, stream)) return false;
  }
  return stream->ok();
}

}  // namespace zub::system
