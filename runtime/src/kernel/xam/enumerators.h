// What the exports that make enumerators have in common.
#pragma once

#include <cstdint>

#include "zub/kernel/mapped_ptr.h"
#include "zub/system/enumerator.h"

namespace zub::kernel::xam {

// For the header that the guest sees: the messages that the console would serve it with.
struct EnumeratorSource {
  uint32_t user_index;
  uint32_t app_id;
  uint32_t open_message;
  uint32_t close_message;
};

// Tells the title the handle, and the size of the buffer for one call. The size may be null.
X_STATUS HandOutEnumerator(system::XEnumerator& enumerator, const EnumeratorSource& source,
                           MappedPtr<be_u32> out_buffer_size, MappedPtr<be_u32> out_handle);

}  // namespace zub::kernel::xam
