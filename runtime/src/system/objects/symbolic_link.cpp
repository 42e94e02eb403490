/*
 * Keeps a link as a path and a target, and carries both through a byte stream. Save writes the
 * common object state first, then path, then target, and Restore builds a new object and reads
 * them back in that same order.
 */
#include "zub/system/symbolic_link.h"

namespace zub::system {

XSymbolicLink::XSymbolicLink(KernelState* kernel_state) : XObject(kernel_state, kKind) {}
XSymbolicLink::XSymbolicLink() : XObject(kKind) {}

void XSymbolicLink::SetupNew(std::string_view path, std::string_view target) {
  path_ = path;
  target_ = target;
}

bool XSymbolicLink::Save(stream::ByteStream* stream) {
  SaveCommonState(stream);
  stream->WriteLengthPrefixedString(path_);
  stream->WriteLengthPrefixedString(target_);
  return stream->ok();
}

object_ref<XSymbolicLink> XSymbolicLink::Restore(KernelState* kernel_state,
                                                 stream::ByteStream* stream) {
  object_ref<XSymbolicLink> link(new XSymbolicLink());
  link->SetOwnerKernelState(kernel_state);
  if (!link->RestoreCommonState(stream)) return nullptr;
  // The path is read in its own statement because C++ leaves the order of two reads inside one
  // argument list open.
  const std::string path = stream->ReadLengthPrefixedString();
  link->SetupNew(path, stream->ReadLengthPrefixedString());
  return link;
}

}  // namespace zub::system
