/*
 * Fills the title's video mode through the kernel's own function, ignoring a null pointer.
 */
#include "zub/kernel/export_binding.h"
#include "zub/kernel/video_mode.h"

namespace zub::kernel::xam {

void XGetVideoMode_entry(MappedPtr<xboxkrnl::GuestVideoMode> mode) {
  if (mode) xboxkrnl::FillVideoMode(mode.get());
}
ZUB_EXPORT(XGetVideoMode);

}  // namespace zub::kernel::xam
