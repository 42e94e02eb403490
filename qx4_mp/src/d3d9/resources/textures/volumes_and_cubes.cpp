// The texture cache's volumes and cubes. They have only the formats that the device takes as they
// are.
#include <xxhash.h>

#include <algorithm>

#include "d3d9/resources/textures/level_filling.h"
#include "d3d9/resources/textures/texture_cache.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// A part of the cache's key beside the sampler, so that the kinds never share an entry.
constexpr uint32_t kVolumeKey = 0x8000;
// Both keys are ORed with the sampler, which must therefore stay below 0x4000: sampler 3 becomes
// 0x4003 for a cube and 0x8003 for a volume.
constexpr uint32_t kCubeKey = 0x4000;

constexpr uint32_t kCubeFaces = 6;

// Formats that need a CPU decoder are turned away along with unsupported ones. The getters below
// then return null, where flat textures fall back to the white one.
bool IsCopied(const HostTextureFormat& host) {
  return host.supported() && host.cpu_decoder == CpuDecoder::kNone;
}

uint64_t FormatAndWidth(const TextureFetchDesc& fetch) {
  return static_cast<uint64_t>(fetch.format) << 32 | fetch.width;
}

// Each face starts on a page boundary, so one that ends a single byte into a page still takes up
// that whole page.
uint64_t FaceStride(const GuestLevel& face) {
  return zub::RoundUp(face.rows * face.row_pitch(), kPageSize);
}

}  // namespace

// Hashes the source at the first bind in a frame and uploads if the layout or the hash differs.
// Later binds in that frame return the held texture without reading memory, so a change made in
// between shows up in the next frame. `upload` gets only a pointer, so source_size must cover
// everything that it reads.
IDirect3DBaseTexture9* TextureCache::ServeByHash(uint64_t key, uint64_t signature,
                                                 const TextureFetchDesc& fetch,
                                                 uint64_t source_size, auto upload) {
  TextureCacheEntry& entry = entries_.FindOrInsert(HashCombine(fetch.base_address, key));
  const bool has_layout = entry.Holds(signature);
  if (has_layout && entry.last_bound_frame == state_.frame) return entry.texture.Get();

  entry.last_bound_frame = state_.frame;
  const std::span<const uint8_t> source = ReadSource(fetch.base_address, source_size);
  if (source.empty()) return nullptr;
  const uint64_t hash = XXH3_64bits(source.data(), source.size());
  // The new hash is stored only after a successful upload. If one fails, the old hash still
  // differs from the source and the next frame tries again.
  if ((!has_layout || entry.content_hash != hash) && !upload(entry, source.data())) return nullptr;
  entry.content_hash = hash;
  return entry.texture.Get();
}

IDirect3DBaseTexture9* TextureCache::GetVolumeTexture(const TextureFetchDesc& fetch,
                                                      uint32_t sampler) {
  const HostTextureFormat host = GetHostTextureFormat(fetch.format);
  if (!IsCopied(host) || !fetch.depth) return nullptr;
  // The depth must fit in 16 bits to stay apart from the height: 64 rows and 32 slices give
  // 0x400020. The swizzle is doubled to leave its lowest bit to `tiled`.
  const uint64_t signature =
      HashCombine(fetch.base_address, FormatAndWidth(fetch),
                  HashCombine(fetch.height << 16 | fetch.depth, 2 * fetch.swizzle + fetch.tiled));
  const DecodePlan plan{host, fetch.format, fetch.swizzle, MeasureBaseLevel(fetch)};
  return ServeByHash(sampler | kVolumeKey, signature, fetch, VolumeSize(plan.base, fetch.depth),
                     [&](TextureCacheEntry& entry, const uint8_t* source) {
                       return UploadVolume(entry, signature, fetch, plan, source);
                     });
}

IDirect3DBaseTexture9* TextureCache::GetCubeTexture(const TextureFetchDesc& fetch,
                                                    uint32_t sampler) {
  const HostTextureFormat host = GetHostTextureFormat(fetch.format);
  // Direct3D creates a cube from a single edge length, so faces that are not square cannot be
  // held.
  if (!IsCopied(host) || fetch.width != fetch.height) return nullptr;
  const uint64_t signature =
      HashCombine(fetch.base_address, FormatAndWidth(fetch),
                  HashCombine(2 * fetch.height + fetch.tiled, fetch.swizzle));
  const DecodePlan plan =
      PlanCubeDecode(fetch, host, format_support_.SupportsAutoMips(host.format));
  const uint64_t stride = FaceStride(plan.base);
  // A face's texels may reach past its stride. For the first five the following faces cover that,
  // but the last needs its full size: a stride of 16384 and a size of 20480 give 5 * 16384 + 20480
  // = 102400 bytes.
  const uint64_t size = (kCubeFaces - 1) * stride + std::max<uint64_t>(stride, plan.base.size());
  return ServeByHash(sampler | kCubeKey, signature, fetch, size,
                     [&](TextureCacheEntry& entry, const uint8_t* source) {
                       return UploadCube(entry, signature, fetch, plan, source);
                     });
}

bool TextureCache::UploadVolume(TextureCacheEntry& entry, uint64_t signature,
                                const TextureFetchDesc& fetch, const DecodePlan& plan,
                                const uint8_t* source) {
  const auto create = [&](D3DPOOL pool) {
    platform::ComPtr<IDirect3DVolumeTexture9> texture;
    if (FAILED(device_.CreateVolumeTexture(fetch.width, fetch.height, fetch.depth, 1, 0,
                                           plan.host.format, pool, texture.ReleaseAndGetAddressOf(),
                                           nullptr))) {
      ZUB_ERROR(Gpu, "qx4_d3d9: {}CreateVolumeTexture({}x{}x{}, fmt {}) failed",
                pool == D3DPOOL_SYSTEMMEM ? "staging " : "", fetch.width, fetch.height, fetch.depth,
                fetch.format);
    }
    return texture;
  };
  const auto staging = create(D3DPOOL_SYSTEMMEM);
  D3DLOCKED_BOX box;
  if (!staging || FAILED(staging->LockBox(0, &box, nullptr, 0))) return false;
  for (uint32_t z = 0; z < fetch.depth; ++z) {
    const Rows slice{static_cast<uint8_t*>(box.pBits) + size_t{z} * box.SlicePitch,
                     static_cast<size_t>(box.RowPitch)};
    // Takes the start of the whole volume and picks the slice by z, so `source` must not be
    // advanced here.
    CopyVolumeSlice(slice, source, plan.base, z);
    ReorderComponents(slice, plan.base, plan);
  }
  // UpdateTexture needs an unlocked source. No scope guards this lock, so a return added to the
  // loop would have to unlock the box first.
  staging->UnlockBox(0);

  const auto texture = create(D3DPOOL_DEFAULT);
  if (!texture) return false;
  if (Commit(entry, signature, plan, *staging, texture.Get())) return true;
  ZUB_ERROR(Gpu, "qx4_d3d9: UpdateTexture(volume {}x{}x{}) failed", fetch.width, fetch.height,
            fetch.depth);
  return false;
}

bool TextureCache::UploadCube(TextureCacheEntry& entry, uint64_t signature,
                              const TextureFetchDesc& fetch, const DecodePlan& plan,
                              const uint8_t* source) {
  const auto create = [&](UINT levels, DWORD usage, D3DPOOL pool) {
    platform::ComPtr<IDirect3DCubeTexture9> texture;
    if (FAILED(device_.CreateCubeTexture(fetch.width, levels, usage, plan.host.format, pool,
                                         texture.ReleaseAndGetAddressOf(), nullptr))) {
      ZUB_ERROR(Gpu, "qx4_d3d9: {}CreateCubeTexture({}, fmt {}) failed",
                pool == D3DPOOL_SYSTEMMEM ? "staging " : "", fetch.width, fetch.format);
    }
    return texture;
  };
  const auto staging = create(plan.levels, 0, D3DPOOL_SYSTEMMEM);
  if (!staging) return false;
  for (uint32_t i = 0; i < kCubeFaces; ++i) {
    // `texture` stays null, which makes LockedLevel lock a face of the cube instead. Direct3D
    // numbers the faces from 0 to 5, starting with positive x.
    const StagedImage face{.cube = staging.Get(), .face = static_cast<D3DCUBEMAP_FACES>(i)};
    // The lock lasts for one pass of the loop: long enough for the mips to be built from the
    // base's rows, and released for every face before Commit copies the cube.
    const LockedLevel base(face, 0);
    if (!base) return false;
    FillLevel(base.rows(), source + i * FaceStride(plan.base), plan.base, plan, state_);
    if (plan.mip_source == MipSource::kCpuBuilt) {
      BuildMipChain(face, plan, base.rows());
    }
  }

  // The levels and usage are the device's own and may differ from the staging cube's, as when the
  // driver makes the mips.
  const auto texture = create(plan.device_levels(), plan.usage(), D3DPOOL_DEFAULT);
  if (!texture) return false;
  if (Commit(entry, signature, plan, *staging, texture.Get())) return true;
  ZUB_ERROR(Gpu, "qx4_d3d9: UpdateTexture(cube {}, fmt {}) failed", fetch.width, fetch.format);
  return false;
}

}  // namespace qx4::d3d9
