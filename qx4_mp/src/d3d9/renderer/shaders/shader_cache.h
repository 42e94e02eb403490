// The shaders that came with the guest program, made for the device when they are first drawn with.
// No microcode is translated here: a shader that the cache lacks is not drawn.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "d3d9/guest_shader.h"
#include "diagnostics/shader_probes.h"
#include "shaders/shader_record.h"

namespace qx4::d3d9 {

// The key by which the cache knows a shader. 0 without microcode.
uint64_t GuestMicrocodeHash(const GuestMicrocode& microcode);

class ShaderCache {
 public:
  static ShaderCache& Get();

  // Unpacks the cache's image, once: an image that is damaged stays so.
  bool Load();
  void Initialize(IDirect3DDevice9Ex* device) { device_ = device; }
  void Shutdown();

  // Null when the cache has no such shader, or the device refuses it. The record stays where it is
  // until the shutdown.
  const ShaderRecord* Lookup(uint64_t hash);

  // Called between frames.
  void PollDebugRebuild() { probes_.PollDebugRebuild(*device_, records_); }

 private:
  std::optional<ShaderRecord> ReadRecord(const ShaderCacheEntry& entry) const;
  bool CreateShader(ShaderRecord& record) const;

  IDirect3DDevice9Ex* device_ = nullptr;
  ShaderCacheImage image_;
  std::vector<uint32_t> tokens_;
  std::unordered_map<uint64_t, ShaderRecord> records_;
  std::unordered_set<uint64_t> unusable_;  // damaged, or refused by the device
  ShaderProbes probes_;
};

}  // namespace qx4::d3d9
