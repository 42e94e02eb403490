// Looking at the copies with which the game's image cache has the GPU move texels about.
// Any thread; addresses are virtual and can be anything.
#pragma once

#include <cstdint>

namespace qx4::d3d9 {

struct DmaCopy {
  uint32_t destination;
  uint32_t source;
  uint32_t size;
};

// Checks whether the GPU has copied byte for byte, once it has had time to.
void QueueDmaVerification(const DmaCopy& copy);
void VerifyPendingDma();

// Does the copy at once, on the CPU.
void MirrorDmaCopy(const DmaCopy& copy);

}  // namespace qx4::d3d9
