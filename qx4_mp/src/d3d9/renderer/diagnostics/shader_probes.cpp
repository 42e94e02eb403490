/*
 * Writes shader tokens to files and swaps pixel shaders for rewritten ones, each chosen by a flag
 * that holds the low half of a hash. The static functions read the flags afresh and act on a
 * shader that is about to be made. PollDebugRebuild instead compares the flags with the Selection
 * it kept, and on a change walks the cache and hands the affected records to Rebuild. Rebuild
 * edits a copy of the record's tokens, so a shader that is no longer selected is made again from
 * the unedited ones.
 */
#include "diagnostics/shader_probes.h"

#include <optional>
#include <string>
#include <vector>

#include "zub/core/bits.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// A selection of 0 means none, so a hash whose low half is 0 cannot be picked. 0x89ABCDEF picks
// 0x0123456789ABCDEF.
bool Selects(uint32_t selection, uint64_t hash) {
  return selection && selection == zub::LowHalf(hash);
}

// Returns the file's name.
std::optional<std::string> Dump(const ShaderRecord& record) {
  // The last eight of the sixteen digits are what the flags take: sm3_0123456789ABCDEF.bin belongs
  // to the selection 0x89ABCDEF.
  std::string name = fmt::format("sm3_{:016X}.bin", record.entry->hash);
  const std::string_view bytes(reinterpret_cast<const char*>(record.tokens.data()),
                               record.tokens.size_bytes());
  if (zub::filesystem::ReplaceFile(name, bytes)) return name;
  ZUB_ERROR(Gpu, "qx4_d3d9: SM3DUMP could not open {}", name);
  return std::nullopt;
}

}  // namespace

// Reads all flags at one point, so that a poll compares and uses the same values. The two flags
// turned into bools count as changed when they pass between zero and nonzero, not when 1 becomes
// 2.
ShaderProbes::Selection ShaderProbes::Selection::FromFlags() {
  return {.dumped = FLAGS(qx4_d3d9_dbg_dump_sm3_lo32),
          .probed = FLAGS(qx4_d3d9_dbg_oc0_lo32),
          .solid = FLAGS(qx4_d3d9_dbg_solid_lo32),
          .forced_side = FLAGS(qx4_d3d9_dbg_force_branch),
          .truncate_at = FLAGS(qx4_d3d9_dbg_oc0_at),
          .displayed = {.number = FLAGS(qx4_d3d9_dbg_oc0_reg),
                        .is_input = FLAGS(qx4_d3d9_dbg_oc0_type) != 0,
                        .broadcast = FLAGS(qx4_d3d9_dbg_oc0_swz),
                        .negate = FLAGS(qx4_d3d9_dbg_oc0_neg) != 0}};
}

// New shaders

void ShaderProbes::DumpIfSelected(const ShaderRecord& record) {
  if (!Selects(FLAGS(qx4_d3d9_dbg_dump_sm3_lo32), record.entry->hash)) return;
  if (const auto name = Dump(record)) {
    ZUB_INFO(Gpu, "qx4_d3d9: SM3DUMP wrote {} ({} bytes, {} dwords, flags={:#x}, remapCount={})",
             *name, record.tokens.size_bytes(), record.tokens.size(), record.entry->flags,
             record.entry->remap_count);
  }
}

// Edits the caller's tokens in place. Only the truncating and the plain register display exist
// here; the solid colour and the forced side are applied by Rebuild.
void ShaderProbes::DisplayRegisterIfSelected(uint64_t hash, std::span<uint32_t> tokens) {
  const Selection selection = Selection::FromFlags();
  if (!Selects(selection.probed, hash)) return;
  // A position of 0 asks for the register's value at the end of the shader, any other for its
  // value at that point.
  if (selection.truncate_at
          ? RewriteTruncate(tokens, selection.truncate_at, selection.displayed).has_value()
          : RewriteColorOutputSource(tokens, selection.displayed.number)) {
    ZUB_INFO(Gpu, "qx4_d3d9: OC0PROBE ps 0x{:016X} now displays r{} instead of its shaded result",
             hash, selection.displayed.number);
  } else {
    ZUB_WARN(Gpu, "qx4_d3d9: OC0PROBE ps 0x{:016X} -- no oC0 write found, shader left alone", hash);
  }
}

// Shaders that are in use

void ShaderProbes::PollDebugRebuild(IDirect3DDevice9Ex& device,
                                    std::unordered_map<uint64_t, ShaderRecord>& records) {
  // The new selection is stored before the comparison, so one change of the flags leads to one
  // pass over the cache, not to one in each poll.
  const Selection previous = std::exchange(selection_, Selection::FromFlags());
  if (selection_ == previous) return;
  const DisplayedRegister& displayed = selection_.displayed;
  ZUB_INFO(Gpu, "qx4_d3d9: OC0PROBE selection lo32={:#010x} {}{} at={} swz={} (cache holds {})",
           selection_.probed, displayed.is_input ? "v" : "r", displayed.number,
           selection_.truncate_at, displayed.broadcast, records.size());
  // Kept when the flag goes back to 0, so that the shader it named still matches below and is made
  // again without the solid colour.
  if (selection_.solid) last_solid_ = selection_.solid;

  uint32_t matched = 0, rewritten = 0;
  for (auto& [hash, record] : records) {
    // The previous selection matters as much as the new one: when probed goes from A to B, A has
    // to be restored and B rewritten.
    if (record.stage() != kPixelStage ||
        !(Selects(previous.probed, hash) || Selects(selection_.probed, hash) ||
          Selects(selection_.dumped, hash) || Selects(last_solid_, hash))) {
      continue;
    }
    if (const auto name = Selects(selection_.dumped, hash) ? Dump(record) : std::nullopt) {
      ZUB_INFO(Gpu, "qx4_d3d9: SM3DUMP wrote {} ({} bytes, {} dwords) from the LIVE cache", *name,
               record.tokens.size_bytes(), record.tokens.size());
    }
    ++matched;
    // Adds 1 for a rewrite and 0 for a restored or merely dumped shader, which matched counts too.
    rewritten += Rebuild(device, record);
  }

  if (!selection_.probed) return;
  if (!matched) {
    ZUB_WARN(Gpu,
             "qx4_d3d9: OC0PROBE lo32={:#010x} matched NO shader in the cache -- the selection is "
             "wrong or that shader has not been used yet, so nothing on screen reflects this "
             "setting",
             selection_.probed);
  } else if (!rewritten) {
    ZUB_WARN(Gpu, "qx4_d3d9: OC0PROBE matched {} shader(s) but rewrote none", matched);
  }
}

bool ShaderProbes::Rebuild(IDirect3DDevice9Ex& device, ShaderRecord& record) const {
  const uint64_t hash = record.entry->hash;
  const auto& [dumped, probed, solid, side, at, displayed] = selection_;
  // The rewrites work on this copy. Editing the record's tokens would leave nothing to restore the
  // shader from.
  std::vector<uint32_t> tokens(record.tokens.begin(), record.tokens.end());
  std::optional<size_t> truncated_at;
  bool is_rewritten = false;
  // The modes exclude each other in this order: solid colour, forced side, truncation, plain
  // register. A solid selection has no effect unless the same shader is also probed.
  if (Selects(probed, hash)) {
    if (Selects(solid, hash)) {
      is_rewritten = RewriteSolidColor(tokens);
    } else if (side) {
      is_rewritten = RewriteForceBranch(tokens, side);
    } else if (at) {
      truncated_at = RewriteTruncate(tokens, at, displayed);
      is_rewritten = truncated_at.has_value();
    } else {
      is_rewritten = RewriteColorOutputSource(tokens, displayed.number);
    }
    if (!is_rewritten) {
      ZUB_WARN(Gpu,
               "qx4_d3d9: OC0PROBE rewrite FAILED for 0x{:016X} (at={} size={} dwords) -- shader "
               "left as-is",
               hash, at, tokens.size());
    }
  }

  platform::ComPtr<IDirect3DPixelShader9> shader;
  // On failure the record keeps the shader it had, so draws can go on using it.
  if (FAILED(device.CreatePixelShader(tokens.data(), shader.ReleaseAndGetAddressOf()))) {
    return is_rewritten;
  }
  // The record drops its reference to the old shader here. If that one is still bound, the
  // device's own reference keeps it alive.
  record.pixel_shader = shader;
  if (!is_rewritten) {
    ZUB_INFO(Gpu, "qx4_d3d9: OC0PROBE ps 0x{:016X} restored to its shaded result", hash);
  } else if (side) {
    ZUB_INFO(
        Gpu,
        "qx4_d3d9: OC0PROBE ps 0x{:016X} colour select FORCED to operand {} (values untouched)",
        hash, side);
  } else if (truncated_at) {
    ZUB_INFO(Gpu,
             "qx4_d3d9: OC0PROBE ps 0x{:016X} truncated at dw{} -- displaying r{} AS OF THAT "
             "INSTRUCTION",
             hash, *truncated_at, displayed.number);
  } else {
    ZUB_INFO(Gpu, "qx4_d3d9: OC0PROBE ps 0x{:016X} displaying r{} at end of shader", hash,
             displayed.number);
  }
  return is_rewritten;
}

}  // namespace qx4::d3d9
