// A little guest memory and a register context, for exports that need no kernel.
//
// Guest addresses are offsets into a plain buffer; the stack lies at its end.
#pragma once

#include <cstring>
#include <initializer_list>
#include <iterator>
#include <string_view>
#include <vector>

#include "zub/core/bits.h"
#include "zub/core/endian.h"
#include "zub/guest/ppc_context.h"

namespace zub::test {

class FlatGuest {
 public:
  FlatGuest() { context_.r1.u64 = kStack; }

  // Places bytes at the next free address.
  uint32_t Place(const void* data, size_t size) {
    const uint32_t address = next_;
    std::memcpy(&memory_[address], data, size);
    next_ += RoundUp(size, 16);
    return address;
  }
  template <class T>
  uint32_t Place(const std::vector<T>& data) {
    return Place(data.data(), data.size() * sizeof(T));
  }
  uint32_t Place(std::string_view text) {
    return Place(std::string(text).c_str(), text.size() + 1);
  }
  uint32_t Place(std::u16string_view text) {
    std::vector<be_u16> units(text.size() + 1);
    std::copy(text.begin(), text.end(), units.begin());
    return Place(units);
  }
  uint32_t Reserve(size_t size) { return Place(std::vector<uint8_t>(size, 0xCC)); }

  uint8_t* At(uint32_t address) { return &memory_[address]; }
  std::vector<uint8_t> Read(uint32_t address, size_t size) {
    return {At(address), At(address) + size};
  }

  // Calls an export's handler: eight arguments in registers, the others on the stack. Returns r3.
  uint64_t Call(RecompiledFunction function, std::initializer_list<uint64_t> arguments) {
    size_t index = 0;
    for (const uint64_t argument : arguments) {
      if (index < std::size(kArgumentRegisters)) {
        (context_.*kArgumentRegisters[index]).u64 = argument;
      } else {
        StoreBig<uint64_t>(At(kStack + 0x50 + 8 * (index - 8)), argument);
      }
      ++index;
    }
    function(context_, memory_.data());
    return context_.r3.u64;
  }

 private:
  static constexpr uint32_t kStack = 0xF000;

  std::vector<uint8_t> memory_ = std::vector<uint8_t>(0x10000);
  uint32_t next_ = 0x10;
  PPCContext context_ = {};
};

}  // namespace zub::test
