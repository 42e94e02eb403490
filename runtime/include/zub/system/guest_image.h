// An executable image in guest memory, as the kernel sees it whatever its file format.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zub::runtime {

struct PeSection {
  std::string name;
  uint32_t address;
  uint32_t size;
  uint32_t flags;
};

class GuestImage {
 public:
  virtual ~GuestImage() = default;

  virtual bool IsExecutable() const = 0;
  virtual bool IsLibrary() const = 0;
  virtual uint32_t entry_point() const = 0;
  virtual uint32_t base_address() const = 0;
  virtual uint32_t image_size() const = 0;
  // Null when there is none of that name.
  virtual const PeSection* FindPeSection(std::string_view name) const = 0;
};

}  // namespace zub::runtime
