/*
 * Unpacks one compressed block of shader tokens and makes device shaders from its entries on
 * demand. Load fills the tokens and the index, and Initialize must have set the device before
 * Lookup first finds an entry. From there ReadRecord checks the entry and takes views into the
 * unpacked tokens, and CreateShader passes them to the device. Either outcome is kept by hash, so
 * an entry is tried once until Shutdown.
 */
#include "shaders/shader_cache.h"

#include <xxhash.h>
#include <zstd.h>

#include <algorithm>
#include <numeric>

#include "d3d9/renderer/flags.h"
#include "platform/shader_tokens.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

constexpr auto kIdentityRemap = [] {
  std::array<uint16_t, kConstantCount> remap;
  std::iota(remap.begin(), remap.end(), 0);
  return remap;
}();

void RepairOrphanInputs(uint64_t hash, std::span<uint32_t> tokens) {
  const uint32_t mask = FLAGS(qx4_d3d9_orphan_texcoords);
  if (!mask) return;
  if (const uint32_t reads =
          RewriteOrphanTexcoords(tokens, mask, FLAGS(qx4_d3d9_orphan_paramgen))) {
    ZUB_INFO(Gpu,
             "qx4_d3d9: ORPHAN ps 0x{:016X} rewrote {} read(s) of unproduced TEXCOORDs (mask "
             "{:#x}) to (0,0,0,1)",
             hash, reads, mask);
  }
}

}  // namespace

uint64_t GuestMicrocodeHash(const GuestMicrocode& microcode) {
  return microcode.bytes.empty() ? 0 : XXH3_64bits(microcode.bytes.data(), microcode.bytes.size());
}

ShaderCache& ShaderCache::Get() {
  static ShaderCache cache;
  return cache;
}

bool ShaderCache::Load() {
  if (!tokens_.empty()) return true;
  const ShaderCacheImage& image = registered_shader_cache;
  std::vector<uint32_t> tokens((image.decompressed_size + 3) / 4);
  const size_t size = ZSTD_decompress(tokens.data(), image.decompressed_size,
                                      image.compressed.data(), image.compressed.size());
  // An empty result is refused too, because empty tokens_ mean that nothing is loaded.
  if (ZSTD_isError(size) || size != image.decompressed_size || !size) {
    ZUB_ERROR(Gpu, "qx4_d3d9: SM3 cache decompression failed");
    return false;
  }
  image_ = image;
  tokens_ = std::move(tokens);
  ZUB_INFO(Gpu, "qx4_d3d9: SM3 shader cache loaded ({} entries, {} KiB)", image.index.size(),
           size / 1024);
  return true;
}

void ShaderCache::Shutdown() {
  // The records' spans point into tokens_, so both go together. Assigning a new vector also gives
  // the memory back, which clear would not.
  records_.clear();
  unusable_.clear();
  tokens_ = std::vector<uint32_t>();
  image_ = {};
  device_ = nullptr;
}

const ShaderRecord* ShaderCache::Lookup(uint64_t hash) {
  if (const auto known = records_.find(hash); known != records_.end()) return &known->second;
  // The binary search needs the index sorted by rising hash.
  const auto entry = std::ranges::lower_bound(image_.index, hash, {}, &ShaderCacheEntry::hash);
  if (entry == image_.index.end() || entry->hash != hash || !entry->size ||
      unusable_.contains(hash)) {
    return nullptr;
  }

  std::optional<ShaderRecord> record = ReadRecord(*entry);
  if (!record) ZUB_ERROR(Gpu, "qx4_d3d9: SM3 cache entry 0x{:016X} is damaged", hash);
  // Dumped before creation, so that a shader the device refuses is dumped as well.
  if (record) ShaderProbes::DumpIfSelected(*record);
  if (!record || !CreateShader(*record)) {
    unusable_.insert(hash);
    return nullptr;
  }
  // The map does not move its elements when it grows, so the pointer stays good.
  return &records_.emplace(hash, std::move(*record)).first->second;
}

std::optional<ShaderRecord> ShaderCache::ReadRecord(const ShaderCacheEntry& entry) const {
  // The sums are taken in 64 bits: an offset of 0xFFFFFFFC and a size of 8 would wrap to 4 in 32
  // bits and pass.
  if (entry.offset % 4 || uint64_t{entry.offset} + entry.size > image_.decompressed_size ||
      uint64_t{entry.remap_start} + entry.remap_count > image_.remaps.size() ||
      entry.remap_count > kConstantCount) {
    return std::nullopt;
  }
  ShaderRecord record = {
      .entry = &entry,
      .tokens = std::span(tokens_).subspan(entry.offset / 4, entry.size / 4),
      .remap = entry.flags & ShaderCacheEntry::kNotRemapped
                   ? std::span<const uint16_t>(kIdentityRemap)
                   : image_.remaps.subspan(entry.remap_start, entry.remap_count)};
  // The end token has to be confirmed before CollectShaderLiterals walks the tokens, as that walk
  // has no other bound.
  if (!platform::tokens::IsTerminated(record.tokens) ||
      std::ranges::any_of(record.remap, [](uint16_t guest) { return guest >= kConstantCount; })) {
    return std::nullopt;
  }

  record.declared = CollectShaderLiterals(record.tokens);
  // With 20 guest constants the texel sizes start at 22. The search is made only if the last one
  // lies below the pixel stage's limit of 224.
  const uint32_t last_texel_size = record.FirstTexelSize() + kSamplerCount - 1;
  record.reads_texel_sizes =
      record.stage() == kPixelStage && last_texel_size < kHostConstantCounts[kPixelStage] &&
      ReadsConstantWindow(record.tokens, record.FirstTexelSize(), last_texel_size);
  return record;
}

bool ShaderCache::CreateShader(ShaderRecord& record) const {
  const uint64_t hash = record.entry->hash;
  HRESULT result;
  if (record.stage() == kVertexStage) {
    result = device_->CreateVertexShader(record.tokens.data(),
                                         record.vertex_shader.ReleaseAndGetAddressOf());
  } else {
    // The changes go into a copy, so the record keeps the tokens as stored. The repair comes
    // first, and the probe then works on its result.
    std::vector<uint32_t> tokens(record.tokens.begin(), record.tokens.end());
    RepairOrphanInputs(hash, tokens);
    ShaderProbes::DisplayRegisterIfSelected(hash, tokens);
    result =
        device_->CreatePixelShader(tokens.data(), record.pixel_shader.ReleaseAndGetAddressOf());
  }
  if (FAILED(result)) {
    ZUB_ERROR(Gpu, "qx4_d3d9: Create{}Shader failed for 0x{:016X} ({:#x})",
              record.stage() == kPixelStage ? "Pixel" : "Vertex", hash,
              static_cast<uint32_t>(result));
    if (result == D3DERR_INVALIDCALL) ZUB_ERROR(Gpu, "qx4_d3d9: {}", platform::LastRefusal());
  }
  return SUCCEEDED(result);
}

}  // namespace qx4::d3d9
