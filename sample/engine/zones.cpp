/*
 * Reads zones into physical memory, each in one piece, and holds one slot for each kind. Offsets
 * inside a zone become addresses once, right after it is read, and lookups then walk the entries
 * of both slots. What a lookup returns points into the zone, so it is valid only until that zone
 * is freed.
 */
#include "engine/zones.h"

#include <span>

#include "engine/common.h"
#include "engine/files.h"
#include "graphics/ring.h"

namespace sample {
namespace {

struct State {
  Ptr<ZoneHeader> zones[2];  // by the bit of their kind
};
constexpr Global<State, Owner::kZones> state;

void* AssetOf(ZoneHeader* zone, const ZoneHeader::Entry& entry) {
  return reinterpret_cast<uint8_t*>(zone) + entry.offset;
}

void Relocate(Texture& texture, uint32_t start) {
  TextureFetch::Base base = texture.fetch.base;
  TextureFetch::Mips mips = texture.fetch.mips;
  base.page += start / TextureFetch::kPageSize;
  // Page 0 stands for a texture without mips and has to stay 0.
  if (mips.page) mips.page += start / TextureFetch::kPageSize;
  texture.fetch.base = base;
  texture.fetch.mips = mips;
}

void Relocate(Mesh& mesh, uint32_t start) {
  mesh.vertices.address += start;
  mesh.indices.address += start;
  Relocate(mesh.texture, start);
}

void Relocate(AssetType type, void* asset, ZoneHeader* zone) {
  const uint32_t start = PhysicalAddressOf(zone);
  switch (type) {
    case AssetType::kTexture:
      return Relocate(*static_cast<Texture*>(asset), start);
    case AssetType::kMesh:
      return Relocate(*static_cast<Mesh*>(asset), start);
    case AssetType::kFont:
      return Relocate(static_cast<Font*>(asset)->texture, start);
    case AssetType::kVertexShader:
      static_cast<VertexShader*>(asset)->address += start;
      return;
    case AssetType::kPixelShader:
      static_cast<PixelShader*>(asset)->address += start;
      return;
    case AssetType::kClip:
      // Sound packets are reached through the zone's own address, while the graphics data above
      // needs the physical one.
      static_cast<Clip*>(asset)->address += AddressOf(zone);
      return;
  }
}

ZoneHeader* Load(const char* name) {
  constexpr uint32_t kPathSize = 64;
  char* const path = LocalArray<char>(kPathSize);
  _snprintf(path, kPathSize - 1, "game:\\zone\\%s.zone", name);
  be_u32* const size = Local<be_u32>();
  // A zone begins with its size in bytes, so that number is read first, and then the whole file
  // from its start.
  if (!FS_Read(path, size, sizeof(*size))) COM_ERROR("the zone %s is missing", name);
  auto* const zone = static_cast<ZoneHeader*>(AllocatePhysical(*size));
  if (!FS_Read(path, zone, *size)) COM_ERROR("the zone %s is cut short", name);
  // Relocation adds to what is there, so it may run only once for each entry.
  for (const ZoneHeader::Entry& entry : std::span(zone->assets, zone->asset_count)) {
    Relocate(entry.type, AssetOf(zone, entry), zone);
  }
  return zone;
}

}  // namespace

void DB_LoadXZone_body(const ZoneInfo* zones, uint32_t count) {
  for (const ZoneInfo& info : std::span(zones, count)) {
    for (uint32_t bit = 0; bit < std::size(state->zones); ++bit) {
      Ptr<ZoneHeader>& zone = state->zones[bit];
      // Kind 2 is bit 1, the second slot. The old zone goes before the new one is read, so both
      // need not fit in memory at once.
      if (zone && info.kinds_to_free >> bit & 1) {
        MmFreePhysicalMemory(0, zone);
        zone = nullptr;
      }
      if (info.name && info.kind >> bit & 1) zone = Load(info.name);
    }
  }
}

void DB_LoadZone(const char* name, ZoneKind kind) {
  AssetName& copy = *LocalArray<AssetName>(1);
  CopyText(copy, name);
  DB_LoadXZone(Local(ZoneInfo{copy, kind, kind}), 1);
}

void DB_FreeZone(ZoneKind kind) { DB_LoadXZone(Local(ZoneInfo{nullptr, 0, kind}), 1); }

const void* DB_FindAsset(AssetType type, const char* name) {
  for (ZoneHeader* const zone : state->zones) {
    if (!zone) continue;
    for (const ZoneHeader::Entry& entry : std::span(zone->assets, zone->asset_count)) {
      // The common zone comes first and wins when both have an asset of this type and name.
      if (entry.type == type && std::strcmp(entry.name, name) == 0) return AssetOf(zone, entry);
    }
  }
  COM_ERROR("the asset %s is missing", name);
  return nullptr;
}

}  // namespace sample
