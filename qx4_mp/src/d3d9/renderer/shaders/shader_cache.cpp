#include "shaders/shader_cache.h"

#include <xxhash.h>
#include <zstd.h>

#include <algorithm>
#include <numeric>

#include "d3d9/renderer/flags.h"
#include "d3d9/timing.h"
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

bool ShaderCache::Initialize(IDirect3DDevice9Ex* device) {
  if (device_) return true;
  const ShaderCacheImage& image = registered_shader_cache;
  std::vector<uint32_t> tokens((image.decompressed_size + 3) / 4);
  const size_t size = ZSTD_decompress(tokens.data(), image.decompressed_size,
                                      image.compressed.data(), image.compressed.size());
  if (ZSTD_isError(size) || size != image.decompressed_size || !size) {
    ZUB_ERROR(Gpu, "qx4_d3d9: SM3 cache decompression failed");
    return false;
  }
  device_ = device;
  image_ = image;
  tokens_ = std::move(tokens);
  ZUB_INFO(Gpu, "qx4_d3d9: SM3 shader cache loaded ({} entries, {} KiB)", image.index.size(),
           size / 1024);
  return true;
}

void ShaderCache::Shutdown() {
  ForgetLastApplied();
  records_.clear();
  tokens_ = std::vector<uint32_t>();
  image_ = {};
  device_ = nullptr;
}

const ShaderRecord* ShaderCache::Lookup(uint64_t hash) {
  if (const auto known = records_.find(hash); known != records_.end()) return &known->second;
  const auto entry = std::ranges::lower_bound(image_.index, hash, {}, &ShaderCacheEntry::hash);
  if (entry == image_.index.end() || entry->hash != hash || !entry->size) return nullptr;

  std::optional<ShaderRecord> record = ReadRecord(*entry);
  if (!record) {
    if (reported_damage_.Take(hash)) {
      ZUB_ERROR(Gpu, "qx4_d3d9: SM3 cache entry 0x{:016X} is damaged", hash);
    }
    return nullptr;
  }
  ShaderProbes::DumpIfSelected(*record);
  if (!CreateShader(*record)) return nullptr;
  return &records_.emplace(hash, std::move(*record)).first->second;
}

std::optional<ShaderRecord> ShaderCache::ReadRecord(const ShaderCacheEntry& entry) const {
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
  if (!platform::tokens::IsTerminated(record.tokens) ||
      std::ranges::any_of(record.remap, [](uint16_t guest) { return guest >= kConstantCount; })) {
    return std::nullopt;
  }

  record.declared = CollectShaderLiterals(record.tokens);
  const uint32_t last_texel_size = record.FirstTexelSize() + kSamplerCount - 1;
  record.reads_texel_sizes =
      record.stage() == kPixelStage && last_texel_size < kHostConstantCounts[kPixelStage] &&
      ReadsConstantWindow(record.tokens, record.FirstTexelSize(), last_texel_size);
  return record;
}

bool ShaderCache::CreateShader(ShaderRecord& record) {
  const uint64_t hash = record.entry->hash;
  HRESULT result;
  if (record.stage() == kVertexStage) {
    result = device_->CreateVertexShader(record.tokens.data(),
                                         record.vertex_shader.ReleaseAndGetAddressOf());
  } else {
    std::vector<uint32_t> tokens(record.tokens.begin(), record.tokens.end());
    RepairOrphanInputs(hash, tokens);
    ShaderProbes::DisplayRegisterIfSelected(hash, tokens);
    result =
        device_->CreatePixelShader(tokens.data(), record.pixel_shader.ReleaseAndGetAddressOf());
  }
  // It is tried again in every frame.
  if (FAILED(result) && reported_refusals_.Take(hash)) {
    ZUB_ERROR(Gpu, "qx4_d3d9: Create{}Shader failed for 0x{:016X} ({:#x})",
              record.stage() == kPixelStage ? "Pixel" : "Vertex", hash,
              static_cast<uint32_t>(result));
    if (result == D3DERR_INVALIDCALL) ZUB_ERROR(Gpu, "qx4_d3d9: {}", platform::LastRefusal());
  }
  return SUCCEEDED(result);
}

void ShaderCache::ResolveConstants(const GuestDevice& device, const ConstantBindingStore& bindings,
                                   const ShaderRecord& record, std::span<Vector> out) {
  Stopwatch stopwatch(profiling_);
  const Stage stage = record.stage();
  const uint32_t object = stage == kVertexStage ? device.vertex_shader : device.pixel_shader;
  if (last_literals_[stage].shader_object() != object) last_literals_[stage] = {object, stage};
  GuestConstants constants(device, bindings, last_literals_[stage], stage);
  stopwatch.Lap(profile_.literals_ns);
  for (size_t i = 0; i < out.size(); ++i) out[i] = constants.Read(record.remap[i]);
  stopwatch.Lap(profile_.resolve_ns);
  ++profile_.resolves;
  profile_.resolved_constants += out.size();
  probes_.ReportConstants(record, constants, out);
}

// A constant that the shader defines never gets a value of the guest's.
void ShaderCache::UploadConstants(const ShaderRecord& record, std::span<const Vector> values) {
  Stopwatch stopwatch(profiling_);
  for (uint32_t first = 0, end; first < values.size(); first = end + 1) {
    for (end = first; end < values.size() && !record.Defines(end);) ++end;
    if (end > first) {
      SetShaderConstants(*device_, record.stage(), first, values.subspan(first, end - first));
    }
  }
  stopwatch.Lap(profile_.upload_ns);

  if (std::exchange(last_applied_[record.stage()], &record) == &record) return;
  for (const auto& [constant, value] : record.declared.literals) {
    SetShaderConstants(*device_, record.stage(), constant, {&value, 1});
  }
  stopwatch.Lap(profile_.defs_ns);
  profile_.defs += record.declared.literals.size();
}

}  // namespace qx4::d3d9
