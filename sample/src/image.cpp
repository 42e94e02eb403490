// What the runtime is told of the sample's image.

#include "functions.h"
#include "save_folder.h"

namespace {

// The list that functions.h declares from becomes pairs of guest address and host function here.
// No count goes with the table, so the null row ends it.
const GuestFunctionMapping func_mappings[] = {
#define FUNCTION(address, name) {address, name},
#include "functions.inc"
#undef FUNCTION
    {0, nullptr},
};

}  // namespace

const PPCImageInfo image_info = {
    .code_base = kImage.code_base,
    .code_size = kImage.code_size,
    .image_base = kImage.image_base,
    .image_size = kImage.image_size,
    .func_mappings = func_mappings,
    .zubcrt_heap = 0,
    .post_setup_hook = sample::MountSaveFolder,
};
