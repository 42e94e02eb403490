/*
 * Turns decodes and resolves into pictures and log lines while the debug flags still have budget.
 * `ForceDecodeForDump` marks a wanted cache entry dirty, and `DumpDecode` then handles the decode
 * that follows. It writes the base level at once through a short-lived `DecodeDump` and returns an
 * observer, which writes the lower levels as they are handed to it. The material filter in the
 * tracker state, when armed, decides which textures qualify. `ExpireDumpBudgets` counts frames and
 * clears the flags when a budget stays unused for too long.
 */
#include "d3d9/resources/diagnostics/dumps.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>

#include "d3d9/resources/diagnostics/dump_files.h"
#include "d3d9/resources/diagnostics/source_bytes.h"
#include "d3d9/resources/targets/target_reader.h"
#include "d3d9/resources/textures/block_codecs.h"
#include "zub/core/bits.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// Counted in calls of `ExpireDumpBudgets`, not in time.
constexpr uint32_t kDumpBudgetFrames = 240;

// An armed material filter decides alone, and the size and format flags are then ignored.
// Otherwise a flag of zero lets everything pass. The format flag holds the format plus one, so
// that format 0 can be asked for too, by setting it to 1.
bool PassesTextureFilter(const TrackerState& state, const TextureFetchDesc& fetch) {
  if (state.material_filter.armed) return state.material_filter.match;
  const uint32_t largest_side = FLAGS(qx4_d3d9_dbg_texdump_maxdim);
  const uint32_t format_plus_1 = FLAGS(qx4_d3d9_dbg_texdump_fmt1);
  return (!largest_side || std::max(fetch.width, HeightOf(fetch)) <= largest_side) &&
         (!format_plus_1 || format_plus_1 == static_cast<uint32_t>(fetch.format) + 1);
}

// Copies row by row because the rows of the host can be further apart than `width` pixels.
// D3DFMT_A8R8G8B8 lies in memory as blue, green, red, alpha, so the first and third bytes are
// swapped to get RGBA.
RgbaImage ImageOfHostPixels(ConstRows pixels, uint32_t width, uint32_t height) {
  RgbaImage image(width, height);
  for (uint32_t y = 0; y < height; ++y) {
    std::memcpy(&image.at(0, y), pixels[y], width * sizeof(Rgba));
  }
  for (Rgba& texel : image.texels) std::swap(texel[0], texel[2]);
  return image;
}

// The dumps of one decode.
class DecodeDump {
 public:
  // Keeps references into `decode`, which must outlive this object. The object itself is gone by
  // the time an observer runs.
  DecodeDump(TrackerState& state, MemoryMirror& mirror, const Decode& decode)
      : state_(state),
        mirror_(mirror),
        decode_(decode),
        fetch_(decode.fetch),
        base_(decode.plan.base),
        format_(decode.plan.host.format),
        address_(decode.fetch.base_address) {}

  void DumpTexture() const;
  LevelObserver DumpBuiltChain(const DecodeHistory& history) const;
  LevelObserver DumpGuestChain() const;

 private:
  // A mip address of zero, or one equal to the base address, gives no separate memory to read mips
  // from.
  bool HasMipsElsewhere() const { return fetch_.mip_address && fetch_.mip_address != address_; }
  RgbaImage BaseImage() const {
    return DecodeBcImage(format_, {decode_.base, base_.width, base_.height});
  }
  RgbaImage ImageOfGuestBlocks(const uint8_t* source, const GuestLevel& level) const;

  void DumpFirstMip() const;
  void ReportPageWrites() const;
  void DumpRawSource() const;
  void CompareLayouts() const;
  void DumpAlternativeSource() const;
  void CompareMirror() const;

  TrackerState& state_;
  MemoryMirror& mirror_;
  const Decode& decode_;
  const TextureFetchDesc& fetch_;
  const GuestLevel& base_;
  const D3DFORMAT format_;
  const uint32_t address_;
};

// Untiles into the scratch memory of the tracker state, then decodes from there into an image of
// its own. The blocks are needed only until the return, so a later call may use the scratch memory
// again.
RgbaImage DecodeDump::ImageOfGuestBlocks(const uint8_t* source, const GuestLevel& level) const {
  const Rows blocks{state_.DetileScratch(size_t{level.row_size()} * level.blocks_y),
                    level.row_size()};
  CopyTextureRows(blocks, source, level);
  return DecodeBcImage(format_, {blocks, level.width, level.height});
}

void DecodeDump::DumpTexture() const {
  std::string first_bytes;
  for (const uint8_t byte : decode_.source.first(32)) first_bytes += fmt::format("{:02X} ", byte);
  ZUB_INFO(Gpu,
           "qx4_d3d9: TEXDUMP sampler={} addr={:08X} fmt={} {}x{} dim={} depth={} pitch={} "
           "tiled={} endian={} swizzle=0x{:03X} sign={}{}{}{} mips={} packed={} host=0x{:08X} "
           "attribution={} src[0..31]= {}",
           decode_.sampler, address_, fetch_.format, fetch_.width, fetch_.height, fetch_.dimension,
           fetch_.depth, fetch_.pitch, uint32_t{fetch_.tiled}, fetch_.endian, fetch_.swizzle,
           fetch_.sign_x, fetch_.sign_y, fetch_.sign_z, fetch_.sign_w, fetch_.mip_max_level,
           fetch_.packed_mips, uint32_t{format_},
           state_.material_filter.match ? "MATERIAL-FILTERED" : "UNFILTERED-next-rebuild",
           first_bytes);

  // The name holds no frame number, so a later dump of the same address, size and format replaces
  // the file.
  const std::string name = fmt::format("texdump/tex_{:08X}_{}x{}_f{}.bmp", address_, base_.width,
                                       base_.height, fetch_.format);
  // Other host formats get the log line above but no picture.
  if (format_ == D3DFMT_A8R8G8B8) {
    WriteBmp(name, ImageOfHostPixels(decode_.base, base_.width, base_.height));
  } else if (IsBlockCompressed(format_)) {
    WriteBmp(name, BaseImage());
    // Both sides must be above 1, since halving a side of 1 would give an empty level.
    if (HasMipsElsewhere() && base_.width > 1 && base_.height > 1) DumpFirstMip();
  }
}

void DecodeDump::DumpFirstMip() const {
  const GuestLevel level = MeasureLevel(fetch_, base_.width / 2, base_.height / 2, base_.width / 2);
  const std::span<const uint8_t> source = mirror_.MirrorRead(fetch_.mip_address, level.size());
  // An empty span means that the mirror could not supply the level, and the picture is then left
  // out.
  if (source.empty()) return;
  WriteBmp(fmt::format("texdump/mip1_{:08X}_{}x{}_f{}.bmp", fetch_.mip_address, level.width,
                       level.height, fetch_.format),
           ImageOfGuestBlocks(source.data(), level));
  ZUB_INFO(Gpu, "qx4_d3d9: MIPDUMP base={:08X} -> mip1 from {:08X} ({}x{})", address_,
           fetch_.mip_address, level.width, level.height);
}

// For mips that were built on the CPU. Level 0 and the comparisons of the source are written at
// once, and the returned observer adds each further level it is given. `history` must already
// include this decode, because its last frame and hash are logged as the current ones.
LevelObserver DecodeDump::DumpBuiltChain(const DecodeHistory& history) const {
  const uint64_t frame = state_.frame;
  WriteBmp(fmt::format("texdump/mip_{:08X}_f{}_L0.bmp", address_, frame), BaseImage());
  ZUB_INFO(Gpu,
           "qx4_d3d9: mip dump s{} {}x{} fmt {} levels={} mip_filter={} aniso={} "
           "src_empty_pages={}/{} mip_address={:08X} | tiled={} pitch={} dim={} endian={} "
           "swizzle={:#05x} sign={},{},{},{} blocks={}x{} pitchblocks={}x{} -> "
           "texdump/mip_{:08X}_f{}_L*.bmp",
           decode_.sampler, base_.width, base_.height, fetch_.format, decode_.plan.levels,
           fetch_.mip_filter, fetch_.aniso_filter, decode_.empty_pages, decode_.page_count(),
           fetch_.mip_address, uint32_t{fetch_.tiled}, fetch_.pitch, fetch_.dimension,
           fetch_.endian, fetch_.swizzle, fetch_.sign_x, fetch_.sign_y, fetch_.sign_z,
           fetch_.sign_w, base_.blocks_x, base_.blocks_y, base_.pitch, base_.rows, address_, frame);
  ZUB_WARN(Gpu,
           "qx4_d3d9: DECODEHIST {:08X} decodes={} changes={} | first frame {} hash {:016X} | now "
           "frame {} hash {:016X} | {}",
           address_, history.decodes, history.changes, history.first_frame, history.first_hash,
           history.last_frame, history.last_hash,
           history.changes ? "CHANGED since first decode" : "IDENTICAL since first decode");
  ReportPageWrites();
  DumpRawSource();
  CompareLayouts();
  // Leaves at least one whole block after halving: with blocks of 4 texels, a width of 5 is
  // rounded up to 8 and halved to 4.
  if (HasMipsElsewhere() && base_.width > kBlockSide && base_.height > kBlockSide) {
    DumpAlternativeSource();
  }
  if (FLAGS(qx4_d3d9_texture_mirror)) CompareMirror();

  // Captures copies and not `this`, because the `DecodeDump` is a local of `DumpDecode` and no
  // longer exists when the observer is called.
  return [address = address_, format = format_, frame](uint32_t level, ConstRows blocks,
                                                       const RgbaImage* image) {
    // The image is used without a test, so this observer fits only a chain whose levels come with
    // one.
    WriteBmp(fmt::format("texdump/mip_{:08X}_f{}_L{}.bmp", address, frame, level), *image);
    // Decodes the finished blocks back into a picture. Beside the file written just before, it
    // shows what the block compression changed.
    const RgbaImage encoded = DecodeBcImage(format, {blocks, image->width, image->height});
    WriteBmp(fmt::format("texdump/mip_{:08X}_ENC{}.bmp", address, level), encoded);
    // The sizes are logged for level 1 only, which gives one line for the whole chain.
    if (level != 1) return;
    ZUB_WARN(Gpu,
             "qx4_d3d9: ENCTRIP {:08X} L1 {}x{} row={} (lock pitch {}, opaque_block={}) -> "
             "texdump/mip_{:08X}_ENC*.bmp",
             address, image->width, image->height,
             zub::DivideRoundingUp(image->width, kBlockSide) * BcBlockSize(format), blocks.pitch,
             format == D3DFMT_DXT1, address);
  };
}

// Every page counts towards `never_written`, but only the first 48 are listed, to keep the line
// short.
void DecodeDump::ReportPageWrites() const {
  constexpr uint32_t kListedPages = 48;
  uint32_t never_written = 0;
  std::string listed;
  for (uint32_t i = 0; i < decode_.page_count(); ++i) {
    const uint32_t writes = mirror_.WritesToPage(decode_.first_page() + i);
    never_written += !writes;
    if (i < kListedPages) listed += fmt::format("{}{}", i ? "," : "", writes);
  }
  ZUB_WARN(Gpu, "qx4_d3d9: PAGEWRITES {:08X} {} pages, {} never written | per-page: {}", address_,
           decode_.page_count(), never_written, listed);
}

// Dumps the source's first row of tiles, and the second to compare it with.
void DecodeDump::DumpRawSource() const {
  const std::span<const uint8_t> source = decode_.source;
  // One row of tiles is as many block rows as a tile is high, each `row_pitch()` bytes long. A
  // smaller source is written whole.
  const size_t size =
      std::min<size_t>(texture_layout::kTileSize * base_.row_pitch(), source.size());
  WriteDumpFile(fmt::format("texdump/raw_{:08X}_f{}.bin", address_, state_.frame),
                source.first(size));
  // The second row is written only if the source goes on beyond it: three rows of tiles give both
  // files, exactly two give just the first.
  if (2 * size >= source.size()) return;
  WriteDumpFile(fmt::format("texdump/rawok_{:08X}_f{}.bin", address_, state_.frame),
                source.subspan(size, size));
}

// Compares the texture's layout with the one by which the other renderer reads it.
void DecodeDump::CompareLayouts() const {
  // The reference takes its pitch in units, so the pitch of the fetch is divided first.
  const texture_layout::GuestTextureLayout reference = texture_layout::ComputeGuestTextureLayout(
      {fetch_.dimension, fetch_.pitch / xenos::TextureFetchConstant::kPitchUnit, base_.width,
       base_.height, 1, fetch_.tiled, fetch_.format, fetch_.packed_mips, true,
       fetch_.mip_max_level});
  // The row pitches must be equal, but the source may be larger than the reference's extent. Only
  // a source that is too short counts as a mismatch.
  const bool agree = base_.row_pitch() == reference.base.row_pitch &&
                     decode_.source.size() >= reference.base.level_extent;
  ZUB_WARN(Gpu,
           "qx4_d3d9: LAYOUTCMP {:08X} {} -- ours row={} bytes={} blocks={}x{} (pitch {}x{}) | ref "
           "row={} extent={} packed_level={}",
           address_, agree ? "AGREE" : "*** MISMATCH ***", base_.row_pitch(), decode_.source.size(),
           base_.blocks_x, base_.blocks_y, base_.pitch, base_.rows, reference.base.row_pitch,
           reference.base.level_extent, reference.packed_level);
}

// Compares the guest's own first mip with the one that was built. The sides are rounded up to a
// power of two before they are halved, so a base 300 texels wide is read with a level 1 of 256
// texels, from 512 / 2, and not of 150.
void DecodeDump::DumpAlternativeSource() const {
  const uint32_t width = std::bit_ceil(base_.width) / 2;
  const GuestLevel level = MeasureLevel(fetch_, width, std::bit_ceil(base_.height) / 2, width);
  const std::span<const uint8_t> source = mirror_.MirrorRead(fetch_.mip_address, level.size());
  if (source.empty()) return;
  WriteBmp(fmt::format("texdump/mip_{:08X}_GUEST1.bmp", address_),
           ImageOfGuestBlocks(source.data(), level));
  ZUB_WARN(Gpu,
           "qx4_d3d9: ALTSRC {:08X} guest mip1 from {:08X} ({}x{}) nonzero={}/{} -> "
           "texdump/mip_{:08X}_GUEST1.bmp",
           address_, fetch_.mip_address, level.width, level.height, CountNonZero(source),
           source.size(), address_);
}

// Takes the source of the decode to be the mirror's copy, which is why it is called only while the
// mirror flag is set. The picture is made from live memory with the layout of the base level, so
// it can be held against the L0 file.
void DecodeDump::CompareMirror() const {
  const std::span<const uint8_t> mirrored = decode_.source;
  const uint8_t* const live = GuestPhysicalToHost(address_, mirrored.size());
  uint32_t differing = 0;
  for (size_t i = 0; i < mirrored.size(); i += kPageSize) {
    // The last page may be partial: 10000 bytes are compared as 4096, 4096 and 1808.
    const size_t size = std::min<size_t>(kPageSize, mirrored.size() - i);
    differing += std::memcmp(&mirrored[i], live + i, size) != 0;
  }
  WriteBmp(fmt::format("texdump/mip_{:08X}_LIVE.bmp", address_), ImageOfGuestBlocks(live, base_));
  ZUB_WARN(Gpu,
           "qx4_d3d9: MIRRORDIFF {:08X} {} of {} pages differ from live guest memory -> "
           "texdump/mip_{:08X}_LIVE.bmp",
           address_, differing, decode_.page_count(), address_);
}

// For mips that the guest supplies itself. It writes level 0 now and leaves the others to the
// observer, which decodes the blocks it gets and does not need an image.
LevelObserver DecodeDump::DumpGuestChain() const {
  WriteBmp(fmt::format("texdump/gmip_{:08X}_L0.bmp", address_), BaseImage());
  // The bias is printed raw and in levels, with 32 steps to a level: a raw value of 48 is shown as
  // 1.50.
  ZUB_INFO(Gpu,
           "qx4_d3d9: guest mip dump {:08X} {}x{} fmt={} mip_address={:08X} levels={} "
           "mip_filter={} mip_min={} mip_max={} aniso={} lod_bias={} ({:.2f}) grad_exp={}/{} -> "
           "texdump/gmip_{:08X}_L*.bmp",
           address_, base_.width, base_.height, fetch_.format, fetch_.mip_address,
           decode_.plan.levels, fetch_.mip_filter, fetch_.mip_min_level, fetch_.mip_max_level,
           fetch_.aniso_filter, fetch_.lod_bias, fetch_.lod_bias / 32.0, fetch_.grad_exp_adjust_h,
           fetch_.grad_exp_adjust_v, address_);
  // `plan` is captured by reference and belongs to the decode, not to this object. The decode must
  // therefore live until the last level has been observed.
  return [address = address_, &plan = decode_.plan](uint32_t level, ConstRows blocks,
                                                    const RgbaImage*) {
    // The chain starts at level 1, so level 3 is found at index 2. Level 0 has no entry and must
    // not be passed in.
    const GuestLevel& guest = plan.chain[level - 1];
    WriteBmp(fmt::format("texdump/gmip_{:08X}_L{}.bmp", address, level),
             DecodeBcImage(plan.host.format, {blocks, guest.width, guest.height}));
  };
}

// Dumps a texture's memory as a picture. Only pixels of four bytes can be shown as they are.
void DumpGuestPixels(const std::string& name, const TextureFetchDesc& texture) {
  const GuestLevel level = MeasureBaseLevel(texture);
  // Turns away blocks of any other size, and formats in which one block covers several pixels
  // across, as the block count then differs from the width.
  if (level.bytes_per_block != sizeof(Rgba) || level.blocks_x != level.width) return;
  const uint8_t* const source = GuestPhysicalToHost(texture.base_address, level.size());
  if (!source) return;
  RgbaImage image(level.width, level.height);
  CopyTextureRows(image.rows(), source, level);
  WriteBmp(name, image);
}

}  // namespace

// Counts the frames in a row in which a dump is wanted, and starts again at zero once none is.
// With a limit of 240, the 241st such call disarms the flags.
void ExpireDumpBudgets(TrackerState& state) {
  state.dump_budget_frames = IsDumpWanted() ? state.dump_budget_frames + 1 : 0;
  if (state.dump_budget_frames <= kDumpBudgetFrames) return;
  // Logged before the flags are cleared, since the line prints what was left of them.
  ZUB_WARN(Gpu,
           "qx4_d3d9: dump budget expired after {} frames (mipdump {} texdump {} left) -- "
           "disarming so the forced rebuild cannot run forever",
           kDumpBudgetFrames, FLAGS(qx4_d3d9_dbg_mipdump), FLAGS(qx4_d3d9_dbg_texdump));
  FLAGS(qx4_d3d9_dbg_mipdump) = 0;
  FLAGS(qx4_d3d9_dbg_texdump) = 0;
  FLAGS(qx4_d3d9_dbg_texdump_force) = false;
  state.dump_budget_frames = 0;
}

// A texture dump forces each texture that passes the filter, but only if the force flag is set
// too. A mip dump forces only the match of an armed material filter; with no filter armed, it
// waits for decodes that happen anyway.
void ForceDecodeForDump(const TrackerState& state, const TextureFetchDesc& fetch,
                        TextureCacheEntry& entry) {
  if (FLAGS(qx4_d3d9_dbg_texdump) && FLAGS(qx4_d3d9_dbg_texdump_force) &&
      PassesTextureFilter(state, fetch)) {
    entry.dirty = true;
    entry.committed = false;
  }
  if (FLAGS(qx4_d3d9_dbg_mipdump) && state.material_filter.armed && state.material_filter.match) {
    entry.dirty = true;
    entry.retry_frame = 0;
  }
}

// Expects that `reports.Report` has already run for this decode, because `HistoryOf` throws when
// the texture has no history.
LevelObserver DumpDecode(TrackerState& state, MemoryMirror& mirror, const DecodeReports& reports,
                         const Decode& decode) {
  const DecodeDump dump(state, mirror, decode);
  // The filter comes before the budget, so that textures it turns away cost nothing. The same
  // order is kept in the conditions below.
  if (PassesTextureFilter(state, decode.fetch) && TakeFromBudget(FLAGS(qx4_d3d9_dbg_texdump))) {
    dump.DumpTexture();
  }
  const DecodePlan& plan = decode.plan;
  const bool is_chosen = !state.material_filter.armed || state.material_filter.match;
  // One unit of the budget pays for a whole chain. The size and format flags play no part here,
  // only the material filter.
  if (plan.mip_source == MipSource::kCpuBuilt && is_chosen &&
      TakeFromBudget(FLAGS(qx4_d3d9_dbg_mipdump))) {
    return dump.DumpBuiltChain(reports.HistoryOf(decode));
  }
  if (plan.mip_source == MipSource::kGuestChain && IsBlockCompressed(plan.host.format) &&
      TakeFromBudget(FLAGS(qx4_d3d9_dbg_mipdump))) {
    return dump.DumpGuestChain();
  }
  // An empty observer tells the caller that no further levels are to be dumped.
  return nullptr;
}

// Writes two pictures under the same address and frame: "ours" is read back from the host texture,
// "ref" is taken from guest memory. The budget is used up even if one of them can't be made, for
// example because the guest format does not have four bytes to a pixel.
void DumpResolveComparison(IDirect3DDevice9Ex& device, TrackerState& state,
                           IDirect3DTexture9& texture, const TextureFetchDesc& destination) {
  if (!TakeFromBudget(FLAGS(qx4_d3d9_dbg_framediff))) return;
  const uint32_t address = destination.base_address;
  TargetReader(device).Read(texture, [&](ConstRows pixels) {
    WriteBmp(fmt::format("texdump/ours_{:08X}_f{}.bmp", address, state.frame),
             ImageOfHostPixels(pixels, destination.width, destination.height));
  });
  DumpGuestPixels(fmt::format("texdump/ref_{:08X}_f{}.bmp", address, state.frame), destination);
  ZUB_WARN(Gpu, "qx4_d3d9: FRAMEDIFF {:08X} {}x{} -> texdump/ours_* and texdump/ref_*", address,
           destination.width, destination.height);
}

}  // namespace qx4::d3d9
