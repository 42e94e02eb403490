/*
 * Gathers figures on the draws and resolves of a frame and writes samples of them to the log. Each
 * draw is reported as issued, skipped or dropped, and each resolve through CountResolve; all of
 * them add to frame_, which LogSwap prints at a swap. The figures are kept even while the probe
 * flag is off, because the flag is tested only after the counting. Separate counters, asked
 * through Next, decide which single draws and readbacks get a line of their own, so the log stays
 * readable at thousands of draws.
 */
#include "diagnostics/frame_probes.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <bit>
#include <string>

#include "diagnostics/pixel_statistics.h"
#include "draw/draw.h"
#include "guest_output/swap.h"
#include "zub/core/log.h"
#include "zub/graphics/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/title_scene.h"

namespace zub::graphics::d3d12 {
namespace {

using Rect = FrameProbeColorDraw::Rect;

struct Size {
  size_t width = 0;
  size_t height = 0;
};

// Guesses the dimensions from the number of texels alone, which works because the four products
// differ: 1280x736 is 942080 and 1024x1024 is 1048576. Any other count gives 0x0, which the caller
// takes as unknown.
Size InferSize(size_t texel_count) {
  for (const Size size : {Size{512, 512}, {1024, 608}, {1280, 736}, {1024, 1024}}) {
    if (size.width * size.height == texel_count) return size;
  }
  return {};
}

// Viewports and scissors are different types with the same four fields, hence the auto parameter.
// Rect has the size first and the position after it.
Rect RectOf(const auto& area) { return {area.width, area.height, area.left, area.top}; }

// Both rectangles have to be big, so a full 1280x720 viewport cut down by a 1280x64 scissor does
// not count as large. CountColorDraw finds it thin instead.
bool IsLarge(Rect viewport, Rect scissor) {
  return viewport.width >= 512 && viewport.height >= 300 && scissor.width >= 256 &&
         scissor.height >= 150;
}

// At most 96 rows, while IsLarge asks for 300 in the viewport and 150 in the scissor, so no draw
// is both large and thin.
bool IsThin(Rect rect) { return rect.width >= 128 && rect.height >= 1 && rect.height <= 96; }

std::string Text(Rect rect) {
  return fmt::format("{}x{}+{},{}", rect.width, rect.height, rect.x, rect.y);
}

std::string TexturesText(const FrameProbeColorDraw& draw) {
  std::string text =
      fmt::format("textures=0x{:08X} texture_count={}", draw.textures, draw.texture_count);
  // Every entry is printed, filled or not. texture_count tells how many at the front belong to the
  // draw.
  for (size_t i = 0; i < draw.fetches.size(); ++i) {
    const ProbeTexture& fetch = draw.fetches[i];
    text += fmt::format(" f{}=s{} 0x{:08X} {}x{} fmt={} {:08X}", i, fetch.slot, fetch.address,
                        fetch.width, fetch.height, fetch.format, fmt::join(fetch.words, ":"));
  }
  return text;
}

std::string Text(FrameProbeStats::Resolve resolve) {
  return fmt::format("0x{:08X}+0x{:X}", resolve.address, resolve.length);
}

std::string StateText(const Draw& draw, const CommandProcessor& processor,
                      const RegisterFile& regs) {
  return fmt::format("prim={} index_count={} edram={} surface_pitch={} active_vs={} active_ps={}",
                     draw.packet_primitive_type, draw.packet_index_count, draw.edram_mode,
                     +regs.Get<reg::SurfaceInfo>().pitch,
                     processor.active_vertex_shader() != nullptr,
                     processor.active_pixel_shader() != nullptr);
}

void LogFrame(uint64_t swap_index, const FrameProbeStats& frame) {
  // Needs at least as many strings as first_resolves has entries. All of them are printed, and the
  // number before the list says how many were really recorded in this frame.
  std::array<std::string, 8> resolves;
  std::ranges::transform(frame.first_resolves, resolves.begin(), [](auto r) { return Text(r); });
  const FrameProbeStats::LastColorDraw& last = frame.last_color_draw;
  ZUB_WARN(Gpu,
           "[QX4 frame-probe] IssueSwap #{} frame calls={} issued={} skipped={} dropped={} "
           "copy_packets={} resolves={} frontbuffer_resolves={} color_draws={} "
           "large_color_draws={} thin_color_draws={} depth_only={} memexport={} indexed={} "
           "color_vertices={} last_resolve={}({}) resolve_list={}:[{}] last_color rt_bits=0x{:X} "
           "mask=0x{:X} viewport={}x{} scissor={}x{} textures=0x{:08X} fetch0=0x{:08X} {}x{} "
           "fmt={} fdw={:08X} vs={:016X} ps={:016X}",
           swap_index, frame.calls, frame.issued, frame.skipped, frame.dropped, frame.copy_packets,
           frame.resolves, frame.frontbuffer_resolves, frame.color_draws, frame.large_color_draws,
           frame.thin_color_draws, frame.depth_only, frame.memexport, frame.indexed,
           frame.color_vertices, Text(frame.last_resolve), frame.last_resolve_succeeded,
           std::min<uint64_t>(frame.resolves, resolves.size()), fmt::join(resolves, ","),
           last.rt_bits, last.mask, last.viewport.width, last.viewport.height, last.scissor.width,
           last.scissor.height, last.textures, last.fetch0.address, last.fetch0.width,
           last.fetch0.height, last.fetch0.format, fmt::join(last.fetch0.words, ":"), last.vs,
           last.ps);
}

void LogColorRing(uint64_t swap_index, const FrameProbeStats& frame) {
  // Prints the ring from its oldest entry to its newest. With a ring of 4 and 6 writes, count is 4
  // and the slots read are 2, 3, 0 and 1; with 3 writes they are 0, 1 and 2.
  const uint64_t count = std::min<uint64_t>(frame.color_ring_writes, frame.color_ring.size());
  for (uint64_t i = 0; i < count; ++i) {
    const FrameProbeColorDraw& draw =
        frame.color_ring[(frame.color_ring_writes - count + i) % frame.color_ring.size()];
    ZUB_WARN(Gpu,
             "[QX4 color-ring] IssueSwap #{} {}/{} issue={} call={} indexed={} guest_indices={} "
             "host_vertices={} rt_bits=0x{:X} mask=0x{:X} viewport={} scissor={} {} vs={:016X} "
             "ps={:016X}",
             swap_index, i + 1, count, draw.issue, draw.call, draw.indexed, draw.guest_indices,
             draw.host_vertices, draw.rt_bits, draw.mask, Text(draw.viewport), Text(draw.scissor),
             TexturesText(draw), draw.vs, draw.ps);
  }
}

}  // namespace

void FrameProbes::ReportDroppedDraw(const Draw& draw, const char* reason) {
  ++frame_.dropped;
  // Next comes before the flag so that the counter advances with every dropped draw, and the
  // number in the log is the draw's true place among them even if logging is turned on late.
  if (!dropped_.Next() || !FLAGS(qx4_gpu_probe_logging)) return;
  ZUB_WARN(Gpu, "[QX4 draw-probe] dropped draw #{} call #{}: {} {}", dropped_.count(), draw.index,
           reason, StateText(draw, processor_, regs_));
}

void FrameProbes::ReportSkippedDraw(const Draw& draw, const char* reason) {
  ++frame_.skipped;
  if (!skipped_.Next() || !FLAGS(qx4_gpu_probe_logging)) return;
  ZUB_INFO(Gpu, "[QX4 draw-probe] skipped draw #{} call #{}: {} {}", skipped_.count(), draw.index,
           reason, StateText(draw, processor_, regs_));
}

void FrameProbes::LogIssuedDraw(const Draw& draw) {
  // The counter has to advance before anything is described, because DescribeColorDraw stores its
  // count as the number of this draw. Whether a line is due is kept for later, as the figures and
  // the composite probe don't depend on it.
  const bool is_due = issued_.Next();
  ++frame_.issued;
  frame_.indexed += draw.is_indexed();
  frame_.memexport += draw.uses_memexport;
  if (draw.color_mask) {
    CountColorDraw(draw);
  } else {
    // A draw without color output counts as depth only if it can rasterize. One that merely
    // exports memory from its vertex shader is left to the memexport figure.
    frame_.depth_only += draw.can_rasterize;
  }

  if (!FLAGS(qx4_gpu_probe_logging)) return;
  LogCompositeTarget(draw);
  if (!is_due) return;
  ZUB_INFO(Gpu,
           "[QX4 draw-probe] issued draw #{} call #{}: indexed={} prim={} host_prim={} "
           "guest_indices={} host_vertices={} vs={:016X} ps={:016X} textures=0x{:08X} viewport={} "
           "scissor={} rt_bits=0x{:X} color_mask=0x{:X} raster={} memexport={}",
           issued_.count(), draw.index, draw.is_indexed(), draw.packet_primitive_type,
           draw.primitives.host_primitive_type, draw.packet_index_count,
           draw.primitives.host_draw_vertex_count, draw.vertex_shader_hash(),
           draw.pixel_shader_hash(), draw.used_texture_mask, Text(RectOf(draw.viewport)),
           Text(RectOf(draw.scissor)), draw.render_targets.mask, draw.color_mask,
           draw.can_rasterize, draw.uses_memexport);
}

// Reads the registers as they are now, so it has to run while the draw or swap in question is
// still the current one. The constant is always read as a 2D texture, whose sizes are stored less
// one: 1279 means 1280.
ProbeTexture FrameProbes::DescribeTexture(uint32_t slot) const {
  const xenos::TextureFetchConstant fetch = regs_.GetTextureFetchConstant(slot);
  return {slot,
          fetch.base_address(),
          fetch.size_2d.width_minus_1 + 1u,
          fetch.size_2d.height_minus_1 + 1u,
          static_cast<uint32_t>(fetch.format),
          fetch.words()};
}

FrameProbeColorDraw FrameProbes::DescribeColorDraw(const Draw& draw) const {
  FrameProbeColorDraw entry{.issue = issued_.count(),
                            .call = draw.index,
                            .indexed = draw.is_indexed(),
                            .rt_bits = draw.render_targets.mask,
                            .mask = draw.color_mask,
                            .viewport = RectOf(draw.viewport),
                            .scissor = RectOf(draw.scissor),
                            .textures = draw.used_texture_mask,
                            .guest_indices = draw.packet_index_count,
                            .host_vertices = draw.primitives.host_draw_vertex_count,
                            .vs = draw.vertex_shader_hash(),
                            .ps = draw.pixel_shader_hash()};
  // Each round takes the lowest set bit and clears it: 0b10110 gives slots 1, 2 and 4. The loop
  // also ends when fetches is full, so texture_count can be lower than the number of bits in
  // textures, which keeps the whole mask.
  for (uint32_t used = entry.textures; used && entry.texture_count < entry.fetches.size();
       used &= used - 1) {
    entry.fetches[entry.texture_count++] = DescribeTexture(std::countr_zero(used));
  }
  return entry;
}

void FrameProbes::CountColorDraw(const Draw& draw) {
  const Rect viewport = RectOf(draw.viewport), scissor = RectOf(draw.scissor);
  ++frame_.color_draws;
  frame_.color_vertices += draw.primitives.host_draw_vertex_count;
  // Overwritten by each color draw, so at the swap it holds the frame's last one, whatever its
  // size. Slot 0 is described even if the draw's shaders don't use it.
  frame_.last_color_draw = {draw.render_targets.mask,
                            draw.color_mask,
                            viewport,
                            scissor,
                            draw.used_texture_mask,
                            DescribeTexture(0),
                            draw.vertex_shader_hash(),
                            draw.pixel_shader_hash()};

  if (IsLarge(viewport, scissor)) {
    ++frame_.large_color_draws;
  } else if (IsThin(viewport) || IsThin(scissor)) {
    ++frame_.thin_color_draws;
  } else {
    return;
  }
  // Only large and thin draws get here, which keeps small ones from pushing them out of the ring.
  // The write count is never wrapped itself, since LogColorRing finds the oldest entry from it.
  frame_.color_ring[frame_.color_ring_writes++ % frame_.color_ring.size()] =
      DescribeColorDraw(draw);
}

void FrameProbes::LogCompositeTarget(const Draw& draw) {
  // Next stands last in the chain, so the counter advances only for draws that match in targets,
  // color mask and viewport size. Draws that match but aren't due leave here too.
  if (draw.render_targets.mask != 0b11 || draw.color_mask != scene::kCompositeColorMask ||
      draw.viewport.width != scene::kWidth || draw.viewport.height != scene::kHeight ||
      !composite_draws_.Next()) {
    return;
  }
  const auto surface = regs_.Get<reg::SurfaceInfo>();
  const auto color = regs_.GetColorInfo(0);
  const auto depth = regs_.Get<reg::DepthInfo>();
  // The log shows both forms of the depth state: depth_raw is the register itself, while
  // depth_norm and the z, zw, zfunc and stencil fields come from the control word kept with the
  // draw.
  const reg::DepthControl control = draw.depth_control;
  ZUB_WARN(Gpu,
           "[QX4 composite-target-state] #{} call={} vs={:016X} ps={:016X} rt_bits=0x{:X} "
           "bound_fmt0={} surface_pitch={} msaa={} color0=0x{:08X} base={} base_bit11={} fmt={} "
           "exp={} depth=0x{:08X} depth_base={} depth_fmt={} depth_raw=0x{:08X} "
           "depth_norm=0x{:08X} z={} zw={} zfunc={} stencil={} color_mask=0x{:08X} "
           "blend0=0x{:08X} colorcontrol=0x{:08X} stencilrefmask=0x{:08X}",
           composite_draws_.count(), draw.index, draw.vertex_shader_hash(),
           draw.pixel_shader_hash(), draw.render_targets.mask, draw.render_targets.color_format(0),
           surface.pitch, surface.msaa_samples, reg::ToWord(color), color.base_tile,
           color.base_bit_11, color.format, color.exp_bias, reg::ToWord(depth), depth.base_tile,
           depth.format, regs_[reg::RB_DEPTHCONTROL], reg::ToWord(control),
           control.depth_test_enable, control.depth_write_enable, control.depth_function,
           control.stencil_enable, regs_[reg::RB_COLOR_MASK], regs_[reg::RB_BLENDCONTROL0],
           regs_[reg::RB_COLORCONTROL], regs_[reg::RB_STENCILREFMASK]);
  // The second line carries the same number and call as the first, so the two can be matched in
  // the log. The textures are described afresh, as this draw need not be in the ring.
  ZUB_WARN(Gpu,
           "[QX4 composite-target-fetches] #{} call={} indexed={} prim={} host_prim={} "
           "guest_indices={} host_vertices={} {}",
           composite_draws_.count(), draw.index, draw.is_indexed(), draw.packet_primitive_type,
           draw.primitives.host_primitive_type, draw.packet_index_count,
           draw.primitives.host_draw_vertex_count, TexturesText(DescribeColorDraw(draw)));
}

// The last resolve is recorded even if it failed, together with its outcome. The other figures
// take in only resolves that succeeded and wrote something.
void FrameProbes::CountResolve(bool succeeded, uint32_t address, uint32_t length) {
  frame_.last_resolve = {address, length};
  frame_.last_resolve_succeeded = succeeded;
  if (!succeeded || length == 0) return;
  // The count is the next free index until the array is full. After that resolves are still
  // counted but no longer listed.
  if (frame_.resolves < frame_.first_resolves.size()) {
    frame_.first_resolves[frame_.resolves] = frame_.last_resolve;
  }
  ++frame_.resolves;
  // Adds one only if both the length and the address are those of a front buffer; a partial
  // resolve into one is not counted.
  frame_.frontbuffer_resolves += length == scene::kFrontBufferLength &&
                                 std::ranges::find(scene::kFrontBufferAddresses, address) !=
                                     std::end(scene::kFrontBufferAddresses);
}

void FrameProbes::Qx4LogResolveReadbackSamples(uint32_t address, std::span<const uint32_t> words) {
  constexpr uint64_t kDrawsOfAScene = 1000;  // menus have fewer
  // The address is masked to its physical part first, so the same memory is found through
  // whichever mapping the guest used.
  const auto* picture = std::ranges::find(scene::kPictures, address & xenos::kPhysicalAddressMask,
                                          &scene::Picture::address);
  if (picture == std::end(scene::kPictures) || words.empty() || frame_.calls < kDrawsOfAScene)
    return;
  // The picture's position in kPictures selects its counter, so readbacks_ needs one for each
  // picture. Readbacks turned away above don't use up a sample.
  auto& counter = readbacks_[picture - scene::kPictures];
  if (!counter.Next()) return;

  PixelStatistics pixels(8);
  for (const uint32_t word : words) pixels.Add(word);
  const Size size = InferSize(words.size());
  // Picks the word n quarters down and across, taking the rows as stored one after another. For
  // 1280x736 and n = 2 that is row 368, column 640, so index 471680. Without a known size it goes
  // n quarters into the words instead: 750 of 1000 for n = 3. With n at most 3 and words not
  // empty, the index stays in range.
  const auto at_quarters = [&](size_t n) {
    return words[size.width ? size.height * n / 4 * size.width + size.width * n / 4
                            : words.size() * n / 4];
  };
  ZUB_WARN(Gpu,
           "[QX4 resolve-readback] {} #{} addr=0x{:08X}+0x{:X} inferred={}x{} words={} "
           "color_nonzero={} rgb_gt8={} rgb_gt32={} rgb_gt64={} min=0x{:08X} max=0x{:08X} "
           "center=0x{:08X} q1=0x{:08X} q3=0x{:08X} first_word={} first=0x{:08X}",
           picture->name, counter.count(), address, words.size_bytes(), size.width, size.height,
           words.size(), pixels.nonzero, pixels.brighter[0], pixels.brighter[1], pixels.brighter[2],
           pixels.min, pixels.max, at_quarters(2), at_quarters(1), at_quarters(3),
           pixels.first_index, pixels.first);
}

// Which swaps are probed: always two in a row, so that both front buffers are seen.
bool FrameProbes::IsProbeSwap(uint64_t index) {
  // After the first swaps, up to index 64, these are 120 and 121, 240 and 241, and so on.
  return FLAGS(qx4_gpu_probe_logging) && (index <= 64 || index % 120 <= 1);
}

// Slot 0 is logged beside the swap packet's own address and size, so that a mismatch between them
// shows. frame_ is only read here and must still hold the figures of the frame being swapped.
void FrameProbes::LogSwap(const Swap& swap) const {
  const ProbeTexture fetch = DescribeTexture(0);
  ZUB_WARN(Gpu,
           "[QX4 swap-probe] IssueSwap #{} packet_frontbuffer=0x{:08X} packet_size={}x{} "
           "fetch_base=0x{:08X} fetch_size={}x{} fetch={:08X} resource={}x{} dxgi={} "
           "frontbuffer_format={} unscaled={}x{}",
           swap.index, swap.packet_address, swap.packet_size.width, swap.packet_size.height,
           fetch.address, fetch.width, fetch.height, fmt::join(fetch.words, " "),
           swap.texture_size.width, swap.texture_size.height,
           static_cast<uint32_t>(swap.texture->GetDesc().Format), swap.format,
           swap.unscaled_size.width, swap.unscaled_size.height);
  LogFrame(swap.index, frame_);
  LogColorRing(swap.index, frame_);
}

}  // namespace zub::graphics::d3d12
