// Puts resolved pixels into guest memory, for the images that the title bakes with the CPU.
//
// Each costs a wait for the device. A destination that is resolved again and again is taken for a
// part of the frame, which nobody reads, and is left out from then on.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "d3d9/resources/memory_mirror.h"
#include "d3d9/resources/targets/resolves.h"
#include "d3d9/resources/targets/target_reader.h"
#include "d3d9/texture_fetch.h"

namespace qx4::d3d9 {

class Writeback {
 public:
  explicit Writeback(IDirect3DDevice9Ex& device) : reader_(device) {}

  // The recording thread calls this. False when the destination's pixels are not to be written.
  bool Grant(const TextureFetchDesc& destination);
  // The executing thread's, for a destination that was granted. No write watch sees it: returns
  // where it has written.
  GuestRange ResolveWriteback(const ResolvedColor& resolved, const TextureFetchDesc& destination);

 private:
  std::unordered_map<uint32_t, uint32_t> granted_;  // by physical address
  TargetReader reader_;
  uint64_t count_ = 0;
};

}  // namespace qx4::d3d9
