// An image in guest memory, which it holds for as long as it lives.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "zub/image/guest_image.h"
#include "zub/image/image_info.h"
#include "zub/memory/memory.h"

namespace zub::runtime {

class PlacedImage : public GuestImage {
 public:
  // An executable has to take the place of the program's image, when that is given.
  PlacedImage(memory::Memory* memory, const PPCImageInfo* program_image)
      : memory_(memory), program_image_(program_image) {}
  ~PlacedImage() override;

  uint32_t entry_point() const override { return entry_point_; }
  uint32_t base_address() const override { return base_address_; }
  uint32_t image_size() const override { return image_size_; }
  std::span<const PeSection> pe_sections() const override { return sections_; }
  const PeSection* FindPeSection(std::string_view name) const override;

 protected:
  // Takes pages of the heap there: as many as are asked for, and enough for the size. The entry
  // point is known by then. Answers with what is wrong, or with an empty text.
  std::string Reserve(uint32_t base_address, uint64_t page_count, uint64_t size);

  // Null when the range does not lie in the image.
  uint8_t* Translate(uint32_t address, uint64_t size) const;

  uint32_t entry_point_ = 0;
  std::vector<PeSection> sections_;

 private:
  memory::Memory* const memory_;
  const PPCImageInfo* const program_image_;
  uint32_t base_address_ = 0;
  uint32_t image_size_ = 0;
};

}  // namespace zub::runtime
