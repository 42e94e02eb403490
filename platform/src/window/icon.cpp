/*
 * Turns the bytes of an icon image into an SDL surface that the caller must free. LoadIcon tries
 * them as a PNG first and otherwise hands the same bytes to LoadDib. That one builds a whole
 * bitmap file in memory, so that SDL's own loader can read it.
 */
#include "icon.h"

#include <png.h>

#include <cstring>
#include <vector>

namespace platform {
namespace {

SDL_Surface* LoadPng(const uint8_t* data, size_t size) {
  png_image image{};
  image.version = PNG_IMAGE_VERSION;
  if (!png_image_begin_read_from_memory(&image, data, size)) return nullptr;
  image.format = PNG_FORMAT_RGBA;
  SDL_Surface* surface = nullptr;
  // A larger image gets no surface, and the function returns null.
  if (image.width <= 1024 && image.height <= 1024) {
    surface = SDL_CreateSurface(static_cast<int>(image.width), static_cast<int>(image.height),
                                SDL_PIXELFORMAT_RGBA32);
  }
  if (surface &&
      !png_image_finish_read(&image, nullptr, surface->pixels, surface->pitch, nullptr)) {
    SDL_DestroySurface(surface);
    surface = nullptr;
  }
  png_image_free(&image);
  return surface;
}

// A bitmap file is the same image behind a file header, without the mask.
SDL_Surface* LoadDib(const uint8_t* data, size_t size) {
  constexpr uint32_t kFileHeaderSize = 14;
  constexpr uint32_t kInfoHeaderSize = 40;
  uint32_t header_size, colors;
  int32_t height;
  uint16_t bits;
  if (size < kInfoHeaderSize) return nullptr;
  std::memcpy(&header_size, data, 4);
  std::memcpy(&height, data + 8, 4);
  std::memcpy(&bits, data + 14, 2);
  std::memcpy(&colors, data + 32, 4);
  if (header_size != kInfoHeaderSize || height <= 1 || colors > 256) return nullptr;
  // A count of 0 stands for the full palette: 16 colors at 4 bits.
  if (!colors && bits <= 8) colors = 1u << bits;

  std::vector<uint8_t> file(kFileHeaderSize + size);
  const uint32_t file_size = static_cast<uint32_t>(file.size());
  // With 16 colors the pixels begin at 14 + 40 + 64 = 118.
  const uint32_t pixels = kFileHeaderSize + kInfoHeaderSize + colors * 4;
  // Leaves out the mask: 64 rows become 32. The copied header still has the old height, so the new
  // one is written over it afterwards.
  height /= 2;
  std::memcpy(file.data(), "BM", 2);
  std::memcpy(file.data() + 2, &file_size, 4);
  std::memcpy(file.data() + 10, &pixels, 4);
  std::memcpy(file.data() + kFileHeaderSize, data, size);
  std::memcpy(file.data() + kFileHeaderSize + 8, &height, 4);
  return SDL_LoadBMP_IO(SDL_IOFromConstMem(file.data(), file.size()), true);
}

}  // namespace

SDL_Surface* LoadIcon(const uint8_t* data, size_t size) {
  SDL_Surface* surface = LoadPng(data, size);
  return surface ? surface : LoadDib(data, size);
}

}  // namespace platform
