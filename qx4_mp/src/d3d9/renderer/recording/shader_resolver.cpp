/*
 * Gives a snapshot its shader records and the constants that go with them. A record is found
 * through a small memo keyed by object, variant and stage, and on a miss there by hashing the
 * microcode and asking the shader cache. Each stage keeps its last gathered constants together
 * with the source they were made from, and a draw with an equal source shares them. NoteDirtyMasks
 * breaks that equality when constants change, and ForgetShaders empties the memo and both stages.
 */
#include "recording/shader_resolver.h"

#include "d3d9/guest_shader.h"
#include "d3d9/renderer/flags.h"
#include "d3d9/timing.h"
#include "recording/constant_binding_store.h"
#include "shaders/shader_cache.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {

void ShaderResolver::NoteDirtyMasks(const GuestDevice& device) {
  for (const Stage stage : kStages) {
    // An empty source has no record, while the source of a resolved stage has one, so the next
    // comparison fails and the constants are gathered anew.
    if (device.dirty_masks[stage]) constants_[stage].source = {};
  }
}

bool ShaderResolver::ResolveShadersAndConstants(uint32_t device_address, const GuestDevice& device,
                                                DrawStateSnapshot& draw,
                                                PerStage<ConstantArena>& arenas) {
  // A draw without a vertex shader object is not counted as a cache miss. Its records stay null.
  if (!draw.vs_object()) return true;

  const PerStage<const ShaderRecord*> records = {
      FindShaderRecord(draw.shaders[kVertexStage], kVertexStage),
      FindShaderRecord(draw.shaders[kPixelStage], kPixelStage)};
  identities_.Report(draw, records);
  // A missing pixel shader is a failure only if the draw names one. Nothing has been stored in the
  // draw yet, so on failure both of its records stay null.
  if (!records[kVertexStage] || (draw.ps_object() && !records[kPixelStage])) return false;

  const ConstantBindingStore& bindings = ConstantBindingStore::Find(device_address);
  for (const Stage stage : kStages) {
    DrawStateSnapshot::Shader& shader = draw.shaders[stage];
    shader.record = records[stage];
    // A stage without a shader leaves its kept constants alone, so a later draw that binds the
    // same shader again can still reuse them.
    if (!shader.record) continue;

    StageConstants& constants = constants_[stage];
    const ConstantSource source = {shader.record, shader.object, device_address,
                                   bindings.change_count()};
    if (source == constants.source && FLAGS(qx4_d3d9_skip_clean_constants)) {
      ++profiler_.recorded.skipped_constants[stage];
    } else {
      constants.source = source;
      Gather(device, bindings, constants, arenas[stage]);
    }
    shader.constants = constants.gathered;
  }
  return true;
}

void ShaderResolver::Gather(const GuestDevice& device, const ConstantBindingStore& bindings,
                            StageConstants& constants, ConstantArena& arena) {
  FrameProfiler::Recorded& profile = profiler_.recorded;
  Stopwatch stopwatch(profiler_.enabled());
  const ShaderRecord& record = *constants.source.record;
  const uint32_t object = constants.source.object;
  // Literals depend on the shader object alone, so they outlive a gather that only changed
  // constants made necessary.
  if (constants.literals.shader_object() != object) constants.literals = {object, record.stage()};
  stopwatch.Lap(profile.literals_ns);

  GuestConstants guest(device, bindings, constants.literals, record.stage());
  const std::span<Vector> values = arena.Allocate(record.remap.size());
  // Slot i receives the guest constant that remap[i] names, so the arena holds just as many values
  // as the record maps.
  for (size_t i = 0; i < values.size(); ++i) values[i] = guest.Read(record.remap[i]);
  // Numbers start at 1, which leaves 0 to a draw without gathered constants. The counter is not
  // reset between frames, so a number is not reused for other values.
  constants.gathered = {++gather_count_, values};
  stopwatch.Lap(profile.gather_ns);
  ++profile.gathers;
  profile.gathered_constants += values.size();
  probes_.Report(record, guest, values);
}

void ShaderResolver::ReportCacheMiss(const DrawStateSnapshot& draw, uint32_t target_width,
                                     uint32_t target_height) {
  ++cache_misses_;
  const auto& [vs, ps] = draw.shaders;
  const bool has_vs = FindShaderRecord(vs, kVertexStage);
  const bool has_ps = FindShaderRecord(ps, kPixelStage);
  // The two results make a key from 0 to 3: a vertex shader that was found with a pixel shader
  // that was not gives 2. The miss is counted above, whether or not it is reported.
  if (!reported_misses_.Take(has_vs << 1 | has_ps)) return;
  ZUB_WARN(Gpu,
           "qx4_d3d9: shader cache miss: vs=0x{:016X} ({}) ps=0x{:016X} ({}) rt={}x{} -- draw "
           "dropped",
           GuestMicrocodeHash(GuestShader(vs.object, kVertexStage).Microcode(vs.variant)),
           has_vs ? "ok" : "MISSING",
           GuestMicrocodeHash(GuestShader(ps.object, kPixelStage).Microcode(ps.variant)),
           ps.object ? (has_ps ? "ok" : "MISSING") : "none", target_width, target_height);
}

void ShaderResolver::ForgetShaders() {
  // Constants go as well, since their source compares object addresses, and their values lie in
  // the arena of the frame that is over.
  memo_.fill({});
  constants_ = {};
}

const ShaderRecord* ShaderResolver::FindShaderRecord(const DrawStateSnapshot::Shader& shader,
                                                     Stage stage) {
  if (!shader.object) return nullptr;
  const uint64_t key =
      (uint64_t{shader.object} << 8 | shader.variant << 1 | stage) ^ 0x9E3779B97F4A7C15;
  // The top 12 bits of the product choose one of 4096 slots. Two keys that share a slot evict each
  // other, which costs a new lookup but never gives a wrong record, as the whole key is compared.
  MemoSlot& slot = memo_[key * 0xD1B54A32D192ED03 >> (64 - kMemoBits)];
  ++profiler_.recorded.memo_lookups;
  if (slot.key == key) {
    ++profiler_.recorded.memo_hits;
  } else {
    // A failed lookup is kept too, as a null record, so a missing shader is not hashed again for
    // each draw.
    slot = {key, LookUp(shader, stage)};
  }
  return slot.record;
}

const ShaderRecord* ShaderResolver::LookUp(const DrawStateSnapshot::Shader& shader, Stage stage) {
  const GuestMicrocode microcode = GuestShader(shader.object, stage).Microcode(shader.variant);
  if (microcode.bytes.empty()) return nullptr;
  if (profiler_.enabled() && stage == kVertexStage) {
    profiler_.stability.SampleInputRange(InputKind::kMicrocode, microcode.address,
                                         microcode.bytes.size());
  }

  Stopwatch stopwatch(profiler_.enabled());
  const uint64_t hash = GuestMicrocodeHash(microcode);
  stopwatch.Lap(profiler_.recorded.hash_ns);
  const ShaderRecord* const record = ShaderCache::Get().Lookup(hash);
  stopwatch.Lap(profiler_.recorded.lookup_ns);
  // A record of the other stage counts as not found.
  return record && record->stage() == stage ? record : nullptr;
}

}  // namespace qx4::d3d9
