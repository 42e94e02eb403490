// An executable image in guest memory, as the kernel sees it whatever its file format.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "zub/core/status.h"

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
  // What the image says of its own size; 0 when it does not.
  virtual uint32_t recorded_size() const = 0;
  virtual std::span<const PeSection> pe_sections() const = 0;
  // Null when there is none of that name.
  virtual const PeSection* FindPeSection(std::string_view name) const = 0;
  virtual bool FindResource(std::string_view name, uint32_t* out_address,
                            uint32_t* out_size) const = 0;
  // Guest addresses of the image's own exports, 0 when there is no such export.
  virtual uint32_t FindExport(uint16_t ordinal) const = 0;
  virtual uint32_t FindExport(std::string_view name) const = 0;

  // The file's header as it stands there, big-endian. Empty for formats that have none.
  virtual std::span<const uint8_t> header() const = 0;
};

// Reads an executable from the virtual file system and places it in guest memory, where it stays
// for as long as the image object lives.
using GuestImageLoader =
    std::function<X_STATUS(std::string_view path, std::unique_ptr<GuestImage>* out_image)>;

}  // namespace zub::runtime
