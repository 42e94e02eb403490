// Loads guest executables from the virtual file system: the console's own format, with a patch
// where there is one, and plain ELF files.
#pragma once

#include "zub/image/guest_image.h"
#include "zub/image/image_info.h"

namespace zub::filesystem {
class VirtualFileSystem;
}
namespace zub::memory {
class Memory;
}

namespace zub::runtime {

class ExportTableSet;

struct ImageLoaderServices {
  memory::Memory* memory;
  filesystem::VirtualFileSystem* file_system;
  // Where the image's imported variables are found.
  ExportTableSet* export_tables;
  // What the program's functions were made from, when there are any: no other executable can run.
  const PPCImageInfo* program_image = nullptr;
};

// What the services point to has to outlive the loader and its images. Failures are logged.
GuestImageLoader MakeGuestImageLoader(const ImageLoaderServices& services);

}  // namespace zub::runtime
