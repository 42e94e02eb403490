#include "placed_image.h"

#include <fmt/format.h>

#include <algorithm>

#include "zub/core/bits.h"

namespace zub::runtime {
namespace {

bool HasFunctionAt(const PPCImageInfo& program, uint32_t address) {
  const GuestFunctionMapping* mapping = program.func_mappings;
  while (mapping && mapping->guest_address && mapping->guest_address != address) ++mapping;
  return mapping && mapping->guest_address;
}

}  // namespace

PlacedImage::~PlacedImage() {
  if (image_size_) memory_->HeapForAddress(base_address_)->Release(base_address_);
}

const PeSection* PlacedImage::FindPeSection(std::string_view name) const {
  const auto found = std::ranges::find(sections_, name, &PeSection::name);
  return found == sections_.end() ? nullptr : &*found;
}

std::string PlacedImage::Reserve(uint32_t base_address, uint64_t page_count, uint64_t size) {
  memory::BaseHeap* heap = memory_->HeapForAddress(base_address);
  if (!heap) return fmt::format("there is no memory at {:08X}", base_address);
  const uint64_t page_size = heap->page_size();
  const uint64_t whole_size = std::max(page_count * page_size, RoundUp(size, page_size));
  if (program_image_ && IsExecutable() &&
      (base_address != program_image_->image_base || whole_size != program_image_->image_size)) {
    return "it is not the image that this program was made from";
  }
  if (program_image_ && IsExecutable() && !HasFunctionAt(*program_image_, entry_point_)) {
    return fmt::format("func_mappings has no row for its entry point, {:08X}", entry_point_);
  }
  // The heap would lay a region over another one.
  memory::HeapRegionInfo region;
  const bool is_free = base_address % page_size == 0 &&
                       heap->QueryRegionInfo(base_address, &region) && !region.state &&
                       region.region_size >= whole_size;
  if (!is_free ||
      !heap->AllocFixed(base_address, static_cast<uint32_t>(whole_size), heap->page_size(),
                        memory::kMemoryAllocationReserveCommit, memory::kMemoryProtectReadWrite)) {
    return fmt::format("there is no room for {:08X} bytes at {:08X}", whole_size, base_address);
  }
  base_address_ = base_address;
  image_size_ = static_cast<uint32_t>(whole_size);
  return {};
}

uint8_t* PlacedImage::Translate(uint32_t address, uint64_t size) const {
  if (address < base_address_ || address - base_address_ > image_size_ ||
      size > image_size_ - (address - base_address_)) {
    return nullptr;
  }
  return memory_->TranslateVirtual(address);
}

}  // namespace zub::runtime
