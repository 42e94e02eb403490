/*
 * Finds ready-made shader containers by the hash of their microcode and hands out views into one
 * block of decompressed bytes. A PrecompiledShaderCacheRegistrar has to copy its cache into
 * registered_cache before the first lookup, because that lookup decompresses the block once and
 * keeps the result, even an empty one after a failure. Later lookups search the index, check the
 * entry's range against the block and refuse containers that hold a DXIL chunk. A caller that gets
 * no blob has to do without one.
 */
#include "zub/graphics/d3d12/qx4_native_shader_cache.h"

#include <zstd.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "zub/core/log.h"
#include "zub/core/log_limits.h"

namespace zub::graphics::d3d12 {
namespace {

// Constant-initialized, so that a registrar which runs during static initialization in another
// source file cannot have its copy overwritten afterwards.
constinit PrecompiledShaderCache registered_cache;

// Empty when there is no cache, or a damaged one.
std::vector<uint8_t> InitializeDxilCache() {
  const PrecompiledShaderCache& cache = registered_cache;
  if (cache.index.empty()) return {};

  std::vector<uint8_t> containers(cache.decompressed_size);
  const size_t size = ZSTD_decompress(containers.data(), containers.size(), cache.compressed.data(),
                                      cache.compressed.size());
  if (ZSTD_isError(size)) {
    ZUB_ERROR(Gpu, "QX4 native shader cache: DXIL decompression failed: {}",
              ZSTD_getErrorName(size));
    return {};
  }
  if (size != containers.size()) {
    ZUB_ERROR(Gpu, "QX4 native shader cache: DXIL decompressed size mismatch (got {}, expected {})",
              size, containers.size());
    return {};
  }
  ZUB_INFO(Gpu, "QX4 native shader cache: loaded {} DXIL shaders ({} bytes)", cache.index.size(),
           size);
  return containers;
}

bool HasDxilChunk(std::span<const uint8_t> container) {
  constexpr size_t kChunkCountOffset = 28;
  constexpr uint32_t kDxilTag = 0x4C495844;
  const auto word_at = [&](size_t offset) {
    uint32_t word = 0;
    // A word that does not lie wholly inside the container reads as 0, which is not the tag, so
    // damaged offsets lead to no match.
    if (offset + sizeof word <= container.size()) {
      std::memcpy(&word, &container[offset], sizeof word);
    }
    return word;
  };
  // The cap keeps a damaged count from causing billions of rounds.
  const size_t chunk_count = std::min<size_t>(word_at(kChunkCountOffset), container.size() / 4);
  for (size_t chunk = 1; chunk <= chunk_count; ++chunk) {
    // The table of chunk offsets follows the count, so chunk 1 has its offset at byte 32. The word
    // at that offset is the chunk's tag.
    if (word_at(word_at(kChunkCountOffset + 4 * chunk)) == kDxilTag) return true;
  }
  return false;
}

}  // namespace

PrecompiledShaderCacheRegistrar::PrecompiledShaderCacheRegistrar(
    const PrecompiledShaderCache& cache) {
  registered_cache = cache;
}

std::optional<NativeDxilBlob> GetQx4NativeDxilBlob(uint64_t microcode_hash) {
  static const std::vector<uint8_t> containers = InitializeDxilCache();
  if (containers.empty()) return std::nullopt;

  const auto& index = registered_cache.index;
  // The binary search needs an index sorted by ascending hash.
  const auto entry =
      std::ranges::lower_bound(index, microcode_hash, {}, &NativeDxilIndexEntry::microcode_hash);
  if (entry == index.end() || entry->microcode_hash != microcode_hash || entry->size == 0) {
    return std::nullopt;
  }
  // Subtracting avoids an overflow of offset + size, and the first test keeps the difference from
  // wrapping. Of 100 bytes, offset 90 with size 20 is refused, since 20 > 10.
  if (entry->offset > containers.size() || entry->size > containers.size() - entry->offset) {
    ZUB_ERROR(Gpu, "QX4 native shader cache: invalid DXIL range for shader {:016X}",
              microcode_hash);
    return std::nullopt;
  }

  const auto container = std::span(containers).subspan(entry->offset, entry->size);
  if (HasDxilChunk(container)) {
    if (static Once once; once.Take()) {
      ZUB_WARN(Gpu,
               "QX4 native shader cache: the graphics device cannot run DXIL, translated shaders "
               "are used instead");
    }
    return std::nullopt;
  }
  return NativeDxilBlob{container, entry->spec_constant_mask};
}

}  // namespace zub::graphics::d3d12
