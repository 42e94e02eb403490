// The bodies behind the program's symbols, and what the runtime is told of its image.

#include <array>

#include "contract/functions.h"
#include "guest/functions.h"
#include "host/setup.h"
#include "instrumentation/instrumentation.h"

namespace sample {

// The entry check runs first with the same registers, and when it answers kReturn the body is
// skipped entirely. Otherwise Enter reads the arguments, calls the body and puts the stack pointer
// back.
#define FUNCTION_AT(address, symbol, name, ...)                               \
  ZUB_GUEST_FUNCTION(symbol) {                                                \
    if (qx4::EntryCheckAt(address)(ctx, base) == qx4::Entry::kReturn) return; \
    convention::Enter(name##_body, ctx, base);                                \
  }
// The address comes from the constant in functions.h, so it is computed in one place: the third
// such row, number 2, lies at 0x820C2000 + 2 * 0x10 = 0x820C2020.
#define FUNCTION(name, ...) FUNCTION_AT(name.address, zub_##name, name)
#include "guest/functions.inc"
#undef FUNCTION
#undef FUNCTION_AT

namespace {

constexpr GuestFunctionMapping kRows[] = {
#define FUNCTION(address, symbol) {address, symbol},
#include "contract/functions.inc"
#undef FUNCTION
#define IMPORT(name, ...) {name.address, name.symbol},
#define FUNCTION(name, ...) IMPORT(name)
#define FUNCTION_AT(address, symbol, name, ...) IMPORT(name)
#include "guest/functions.inc"
#include "guest/imports.inc"
#undef FUNCTION_AT
#undef FUNCTION
#undef IMPORT
};

// The array has one row more than kRows. It stays zeroed and must stay last, so the sort leaves it
// out; image_info hands over a bare pointer without a count.
constexpr auto kMappings = [] {
  std::array<GuestFunctionMapping, std::size(kRows) + 1> mappings{};
  std::ranges::copy(kRows, mappings.begin());
  std::ranges::sort(mappings.begin(), mappings.end() - 1, {}, &GuestFunctionMapping::guest_address);
  return mappings;
}();
// After the sort equal addresses are neighbours, so two rows that claim one address stop the
// build.
static_assert(std::ranges::adjacent_find(kMappings, {}, &GuestFunctionMapping::guest_address) ==
              kMappings.end());

}  // namespace
}  // namespace sample

const PPCImageInfo image_info = {
    .code_base = kImage.code_base,
    .code_size = kImage.code_size,
    .image_base = kImage.image_base,
    .image_size = kImage.image_size,
    .func_mappings = sample::kMappings.data(),
    .zubcrt_heap = 0,
    .post_setup_hook = sample::SetUpHost,
};
