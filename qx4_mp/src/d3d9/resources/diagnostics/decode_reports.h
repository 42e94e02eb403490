// What every decode says about itself, to tell a wrong decode from guest data that is wrong or not
// there yet.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "d3d9/resources/textures/texture_entry.h"

namespace qx4::d3d9 {

// Uses up one report of a flag that says how many more there are to be. False when none is left.
inline bool TakeFromBudget(uint32_t& budget) { return budget && budget--; }

uint64_t TextureIdentityHash(const TextureFetchDesc& fetch);

struct DecodeHistory {
  uint64_t last_hash = 0;
  uint64_t last_frame = 0;
  uint32_t page_writes = 0;  // to all pages of the source, up to the last decode
  uint64_t first_hash = 0;
  uint64_t first_frame = 0;
  uint32_t decodes = 0;
  uint32_t changes = 0;
};

class DecodeReports {
 public:
  DecodeReports(TrackerState& state, const MemoryMirror& mirror) : state_(state), mirror_(mirror) {}

  // `entry`: as it was before the decode.
  void Report(const Decode& decode, const TextureCacheEntry& entry);
  // The history of a texture whose decode has been reported.
  const DecodeHistory& HistoryOf(const Decode& decode) const {
    return histories_.at(TextureIdentityHash(decode.fetch));
  }

 private:
  void Classify(const Decode& decode);
  void RecordHistory(const Decode& decode);
  void ReportPartialSource(const Decode& decode) const;

  TrackerState& state_;
  const MemoryMirror& mirror_;
  std::unordered_map<uint64_t, DecodeHistory> histories_;
};

void ReportDecodeGeometry(const Decode& decode);

}  // namespace qx4::d3d9
