// The guest's formatted printing.
//
// Formats follow ISO C in the main and differ in detail: zeros pad texts too, and a precision does
// not stop them; two size letters in a row, or a letter that is no conversion, produce nothing but
// padding; `ll` takes the whole register and everything else its low half; in wide functions %c and
// %s are wide and %C and %S narrow.
#pragma once

#include <cstdint>
#include <string>

#include "zub/core/endian.h"
#include "zub/kernel/export_binding.h"

namespace zub::kernel::xboxkrnl {

// Arguments of any type, each in a 64-bit place of its own.
class GuestArguments {
 public:
  virtual uint64_t Next() = 0;

  template <class T>
  MappedPtr<T> NextPointer() {
    return MappedPtr<T>::At(base_, static_cast<uint32_t>(Next()));
  }

 protected:
  explicit GuestArguments(uint8_t* base) : base_(base) {}
  ~GuestArguments() = default;

  uint8_t* const base_;
};

class GuestRegisterArgs final : public GuestArguments {
 public:
  explicit GuestRegisterArgs(ArgumentReader reader)
      : GuestArguments(reader.base()), reader_(reader) {}
  uint64_t Next() override { return reader_.Next<uint64_t>(); }

 private:
  ArgumentReader reader_;
};

class GuestVaListArgs final : public GuestArguments {
 public:
  // Reads the address of the list's first slot.
  explicit GuestVaListArgs(ArgumentReader reader)
      : GuestArguments(reader.base()), slot_(reader.Next<uint32_t>()) {}
  uint64_t Next() override {
    const auto slot = MappedPtr<be_u64>::At(base_, slot_);
    slot_ += sizeof(be_u64);
    return slot ? slot->value() : 0;
  }

 private:
  uint32_t slot_;
};

// Formats are bytes or 16-bit units; the text comes out in host order. Without `output` the
// characters are only counted. Returns their number, or -1 when the format is cut off or when a
// character does not fit into a byte.
int32_t FormatGuestString(const char* format, GuestArguments& arguments, std::string* output);
int32_t FormatGuestString(const be_u16* format, GuestArguments& arguments, std::u16string* output);

}  // namespace zub::kernel::xboxkrnl
