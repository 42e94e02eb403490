// The texels behind textures and surfaces: an image of the driver's, or plain memory.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "d3d9/formats.h"
#include "d3d9/recorder.h"

namespace platform::d3d9 {

inline constexpr uint32_t kLargestTexture = 16384;

struct TextureShape {
  D3DRESOURCETYPE type;
  VkExtent3D extent;
  uint32_t levels;  // 0 for all
  DWORD usage;
  D3DFORMAT format;
  D3DPOOL pool;
};

// In plain memory levels follow each other without gaps, each with all its faces.
struct LevelLayout {
  VkExtent3D extent;
  size_t offset;
  size_t row_bytes;
  size_t slice_bytes;

  size_t face_bytes() const { return slice_bytes * extent.depth; }
};

class Texture {
 public:
  explicit Texture(std::shared_ptr<Recorder> recorder) : recorder_(std::move(recorder)) {}
  virtual ~Texture();

  HRESULT Create(const TextureShape& shape);

  const TextureShape& shape() const { return shape_; }
  const Format& format() const { return *format_; }
  uint32_t faces() const { return shape_.type == D3DRTYPE_CUBETEXTURE ? 6 : 1; }
  // The levels that callers see: of automatic ones, only the first.
  uint32_t levels() const { return shape_.levels; }
  const LevelLayout& layout(uint32_t level) const { return layouts_[level]; }
  bool is_in_memory() const { return shape_.pool == D3DPOOL_SYSTEMMEM; }

  // For textures in plain memory.
  uint8_t* data(uint32_t level) const { return memory_.get() + layouts_[level].offset; }
  HRESULT Lock(uint32_t face, uint32_t level, const void* part, D3DLOCKED_BOX& locked) const;

  // For textures with an image, under the recorder's lock.
  graphics::Image& Use() { return recorder_->Use(image_); }
  graphics::Image& image() const { return *image_.object; }
  VkImageView sampled_view(bool is_srgb) const { return sampled_views_[is_srgb]; }
  const graphics::Descriptor& target(uint32_t level, bool is_srgb) const {
    return targets_[level][is_srgb];
  }
  void MakeAutomaticLevels();

  HRESULT SetAutomaticFilter(D3DTEXTUREFILTERTYPE filter);
  void RenewAutomaticLevels();

 private:
  struct Free {
    void operator()(uint8_t* memory) const { std::free(memory); }
  };

  void LayOut(uint32_t levels);
  bool CreateImage();
  bool CreateViews(const std::array<VkFormat, 2>& formats);
  VkImageAspectFlags aspects() const;

  const std::shared_ptr<Recorder> recorder_;
  TextureShape shape_{};
  const Format* format_ = nullptr;
  std::vector<LevelLayout> layouts_;
  size_t bytes_ = 0;

  std::unique_ptr<uint8_t, Free> memory_;

  Used<graphics::Image> image_;
  std::array<VkImageView, 2> sampled_views_{};
  std::vector<std::array<graphics::Descriptor, 2>> targets_;
  VkFilter automatic_filter_ = VK_FILTER_LINEAR;
  bool are_levels_stale_ = false;
};

}  // namespace platform::d3d9
