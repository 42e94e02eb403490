/*
 * Keeps a link's path and target and moves them to and from a byte stream.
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

// Reads only the two strings, in the order Save wrote them; the common state in front of them must
// have been consumed already.
bool XSymbolicLink::Restore(stream::ByteStream* stream) {
  path_ = stream->ReadLengthPrefixedString();
  target_ = stream->ReadLengthPrefixedString();
  return stream->ok();
}

}  // namespace zub::system
