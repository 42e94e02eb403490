// The shaders that came with the guest program, made for the device when they are first drawn with.
// No microcode is translated here: a shader that the cache lacks is not drawn.
//
// The recording thread looks up and resolves, the executing one uploads.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "d3d9/guest_shader.h"
#include "diagnostics/shader_probes.h"
#include "override_support.h"
#include "recording/constant_binding_store.h"
#include "shaders/guest_constants.h"
#include "shaders/shader_record.h"

namespace qx4::d3d9 {

// The cache's key. 0 without microcode.
uint64_t GuestMicrocodeHash(const GuestMicrocode& microcode);

class ShaderCache {
 public:
  struct Profile {
    uint64_t resolves, literals_ns, resolve_ns, resolved_constants;
    uint64_t upload_ns, defs_ns, defs;
  };

  static ShaderCache& Get();

  bool Initialize(IDirect3DDevice9Ex* device);
  void Shutdown();

  // The record stays where it is until the shutdown.
  const ShaderRecord* Lookup(uint64_t hash);
  // `out` has a place for each constant of the record's remap.
  void ResolveConstants(const GuestDevice& device, const ConstantBindingStore& bindings,
                        const ShaderRecord& record, std::span<Vector> out);
  void UploadConstants(const ShaderRecord& record, std::span<const Vector> values);
  // After somebody else has set the device's constants.
  void ForgetLastApplied() { last_applied_ = {}; }

  // Between frames.
  void ForgetShaderObjects() { last_literals_ = {}; }
  void PollDebugRebuild() { probes_.PollDebugRebuild(*device_, records_); }
  void SetProfiling(bool profiling) { profiling_ = profiling; }
  Profile TakeProfile() { return std::exchange(profile_, {}); }

 private:
  std::optional<ShaderRecord> ReadRecord(const ShaderCacheEntry& entry) const;
  bool CreateShader(ShaderRecord& record);

  IDirect3DDevice9Ex* device_ = nullptr;
  ShaderCacheImage image_;
  std::vector<uint32_t> tokens_;
  std::unordered_map<uint64_t, ShaderRecord> records_;
  PerStage<ShaderLiterals> last_literals_{};
  PerStage<const ShaderRecord*> last_applied_{};
  OncePerKey reported_damage_{32};
  OncePerKey reported_refusals_{SIZE_MAX};
  ShaderProbes probes_;
  bool profiling_ = false;
  Profile profile_{};
};

}  // namespace qx4::d3d9
