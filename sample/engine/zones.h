// Zones: the files of the game folder that hold its assets.
#pragma once

#include "engine/assets.h"
#include "guest/functions.h"

namespace sample {

enum ZoneKind : uint32_t { kCommonZone = 1, kMapZone = 2 };

// What DB_LoadXZone takes. Without a name it only frees.
struct ZoneInfo {
  Ptr<const char> name;
  be_u32 kind;
  be_u32 kinds_to_free;
};

// Loads a zone in place of the one of its kind.
void DB_LoadZone(const char* name, ZoneKind kind);
void DB_FreeZone(ZoneKind kind);

// A missing asset ends the program.
const void* DB_FindAsset(AssetType type, const char* name);
template <class Asset>
const Asset* DB_Find(const char* name) {
  return static_cast<const Asset*>(DB_FindAsset(kTypeOf<Asset>, name));
}

}  // namespace sample
