/*
 * Offers cheaper ways to bring the front buffer to the presenter's output than the gamma pass.
 * TryPresent either copies the image and ends the submission itself, or returns false so that the
 * caller carries on with gamma. TryCopy prefers a plain texture copy, then a compute shader copy,
 * and reports a fallback when neither works. Separately, TryAllocateGammaDescriptors lends the
 * gamma pass descriptors from the same pages that the shader copy uses; OnSubmissionCompleted
 * makes those pages available again.
 */
#include "guest_output/present_short_cuts.h"

#include <array>
#include <string>
#include <string_view>

#include "diagnostics/hitch_log.h"
#include "guest_output/swap.h"
#include "shaders/native_present_cs.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using util::RootParameter;

constexpr uint32_t kDescriptorPageSize = 256;

using Mode = PresentShortCuts::Mode;
// NameOf indexes this by the value of Mode, so the order must follow the enum.
constexpr std::string_view kModeNames[] = {"off", "auto", "direct_copy", "shader_copy"};

std::string_view NameOf(Mode mode) { return kModeNames[static_cast<size_t>(mode)]; }
std::string_view NameOf(GammaRampKind gamma) {
  return gamma == GammaRampKind::kPwl ? "pwl" : "table";
}

// The direct-copy flag wins over the mode text. Text that matches none of the three names, a
// misspelling included, gives kAuto, so "auto" needs no check of its own.
Mode ReadMode() {
  if (FLAGS(qx4_native_present_direct_copy)) return Mode::kDirectCopy;
  const std::string text = cvar::GetFlagString("qx4_native_present_mode");
  for (const Mode mode : {Mode::kOff, Mode::kDirectCopy, Mode::kShaderCopy}) {
    if (text == NameOf(mode)) return mode;
  }
  return Mode::kAuto;
}

// A larger texture will do, since only its top left part is copied: 1280x720 fits in 1920x1080 but
// not in 1280x704. Multisampled textures are refused, because a box can't copy a part of them.
bool Covers(const D3D12_RESOURCE_DESC& texture, ui::PixelSize size) {
  return texture.Dimension == D3D12_RESOURCE_DIMENSION_TEXTURE2D && texture.SampleDesc.Count == 1 &&
         texture.Width >= size.width && texture.Height >= size.height;
}

}  // namespace

PresentShortCuts::PresentShortCuts(D3D12CommandProcessor& processor)
    : processor_(processor),
      descriptor_pages_(processor.provider(), D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV,
                        kDescriptorPageSize) {}

bool PresentShortCuts::Initialize() {
  const auto& provider = processor_.provider();
  const auto signature = util::MakeRootSignature(
      provider, {RootParameter::Constants(0, 2), RootParameter::Uav(0), RootParameter::Srv(0)});
  if (!signature) {
    ZUB_ERROR(Gpu, "Failed to create the QX4 native-present root signature");
    return false;
  }
  if (!copy_.Initialize(provider.GetDevice(), signature, native_present_cs)) {
    ZUB_ERROR(Gpu, "Failed to create the QX4 native-present copy compute pipeline");
    return false;
  }
  return true;
}

void PresentShortCuts::OnSubmissionCompleted() {
  // The GPU may read a descriptor until its submission completes, so pages are reused by completed
  // submission. AllocateDescriptors requests them under the current one.
  descriptor_pages_.RecycleCompletedPages(processor_.submission_completed());
}

bool PresentShortCuts::TryPresent(const Swap& swap, ID3D12Resource* output, GammaRampKind gamma,
                                  bool use_fxaa) {
  const Mode mode = mode_.Get(ReadMode);
  if (mode == Mode::kOff) return false;
  // Both copies leave out the gamma ramp, so a mode alone doesn't enable them: the bypass flag
  // must be set too. Otherwise the swap is at most logged here and goes to the gamma pass.
  if (!FLAGS(qx4_native_present_bypass_gamma)) {
    LogGammaPass(swap, mode, gamma, use_fxaa);
    return false;
  }

  return TryCopy(swap, output, mode, use_fxaa);
}

void PresentShortCuts::LogGammaPass(const Swap& swap, Mode mode, GammaRampKind gamma,
                                    bool use_fxaa) {
  if (!FLAGS(qx4_native_present_log) || !gamma_passes_.Next()) return;
  ZUB_INFO(Gpu,
           "[QX4 native-present] gamma-preserving path #{} mode={} native_descriptors={} "
           "fxaa={} gamma={} guest={}x{}",
           gamma_passes_.count(), NameOf(mode), FLAGS(qx4_native_present_gamma_descriptors),
           use_fxaa, NameOf(gamma), swap.output_size.width, swap.output_size.height);
}

bool PresentShortCuts::TryCopy(const Swap& swap, ID3D12Resource* output, Mode mode, bool use_fxaa) {
  const bool logs = FLAGS(qx4_native_present_log);
  const auto [width, height] = swap.output_size;
  const D3D12_RESOURCE_DESC from = swap.texture->GetDesc(), to = output->GetDesc();
  const uint32_t swizzle = swap.view.Shader4ComponentMapping;
  // A texture copy moves texels as they are and can't reorder channels. Any other swizzle needs
  // the shader, which reads through the view.
  const bool is_swizzle_default = swizzle == D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
  // FXAA rules out both copies, since neither would apply it.
  const bool can_copy = !use_fxaa && Covers(from, swap.output_size) && Covers(to, swap.output_size);

  // The view's format counts, since the texture itself may be typeless.
  if (can_copy && is_swizzle_default && swap.view.Format == kGuestOutputFormat &&
      to.Format == kGuestOutputFormat) {
    // Next comes before `logs`, so it is called for each direct copy even while logging is off.
    // LogGammaPass tests its flag first and doesn't.
    if (direct_copies_.Next() && logs) {
      ZUB_INFO(Gpu,
               "[QX4 native-present] direct copy #{} mode={} bypass_gamma={} source={}x{} fmt={} "
               "output={}x{} guest={}x{} swizzle=0x{:08X}",
               direct_copies_.count(), NameOf(mode), true, from.Width, from.Height, +from.Format,
               to.Width, to.Height, width, height, swizzle);
    }
    CopyDirectly(swap, output);
    return true;
  }

  // kAuto and kShaderCopy get here when the direct copy didn't fit; kDirectCopy goes on to the
  // fallback instead. The direct copy above isn't tied to a mode, so kShaderCopy takes it too when
  // it fits.
  if (can_copy && mode != Mode::kDirectCopy) {
    // Allocated before anything is recorded, so that after a shortage the caller can still run the
    // gamma pass.
    if (const auto descriptors = AllocateDescriptors(2)) {
      if (shader_copies_.Next() && logs) {
        ZUB_INFO(Gpu,
                 "[QX4 native-present] shader copy #{} mode={} bypass_gamma={} source={}x{} "
                 "resource_fmt={} srv_fmt={} output={}x{} fmt={} guest={}x{} swizzle=0x{:08X}",
                 shader_copies_.count(), NameOf(mode), true, from.Width, from.Height, +from.Format,
                 +swap.view.Format, to.Width, to.Height, +to.Format, width, height, swizzle);
      }
      CopyWithShader(swap, output, *descriptors);
      return true;
    }
    ZUB_WARN(Gpu, "[QX4 native-present] shader copy descriptor allocation failed");
  }

  if (fallbacks_.Next() && logs) {
    ZUB_WARN(Gpu,
             "[QX4 native-present] fallback #{} mode={} bypass_gamma={} fxaa={} swizzle_default={} "
             "swizzle=0x{:08X} source={}x{} fmt={} samples={} dest={}x{} fmt={} samples={} "
             "guest={}x{}",
             fallbacks_.count(), NameOf(mode), true, use_fxaa, is_swizzle_default, swizzle,
             from.Width, from.Height, +from.Format, from.SampleDesc.Count, to.Width, to.Height,
             +to.Format, to.SampleDesc.Count, width, height);
  }
  return false;
}

std::optional<DescriptorRun> PresentShortCuts::TryAllocateGammaDescriptors(const Swap& swap,
                                                                           GammaRampKind gamma) {
  const Mode mode = mode_.Get(ReadMode);
  // The bypass flag plays no part here, because gamma is still applied; only the source of the
  // descriptors changes.
  if (mode == Mode::kOff || !FLAGS(qx4_native_present_gamma_descriptors)) return std::nullopt;
  // GuestOutput reads these as destination, source and ramp, in that order.
  const auto descriptors = AllocateDescriptors(3);
  if (descriptors && FLAGS(qx4_native_present_log) && gamma_descriptors_.Next()) {
    ZUB_INFO(Gpu, "[QX4 native-present] gamma descriptor heap #{} mode={} gamma={} guest={}x{}",
             gamma_descriptors_.count(), NameOf(mode), NameOf(gamma), swap.output_size.width,
             swap.output_size.height);
  }
  return descriptors;
}

// Binds a heap of its own. Nobody needs the other heaps again, because the submission ends with the
// swap.
std::optional<DescriptorRun> PresentShortCuts::AllocateDescriptors(uint32_t count) {
  const auto reservation = descriptor_pages_.Request(processor_.submission_current(), count);
  if (!reservation) return std::nullopt;
  // There is no sampler heap to bind, since neither the copy nor the gamma root signature declares
  // a sampler.
  processor_.recorder().BindDescriptorHeaps(reservation->heap, nullptr);
  return reservation->descriptors;
}

void PresentShortCuts::CopyDirectly(const Swap& swap, ID3D12Resource* output) {
  Qx4HitchScope stage("D3D12.IssueSwap.NativePresentDirectCopyWork", processor_.frame_current(),
                      swap.index);
  CommandRecorder& recorder = processor_.recorder();
  recorder.QueueTransitionBarrier(swap.texture, kSwapTextureState,
                                  D3D12_RESOURCE_STATE_COPY_SOURCE);
  recorder.QueueTransitionBarrier(output, kGuestOutputState, D3D12_RESOURCE_STATE_COPY_DEST);
  // Both textures must be in their copy states before the copy is recorded, and one flush covers
  // the two barriers.
  recorder.FlushQueuedBarriers();
  // The right and bottom edges are exclusive, so 1280x720 covers columns 0 to 1279 and rows 0 to
  // 719. The box leaves out whatever a larger source holds beyond the guest's size.
  const D3D12_BOX box = {0, 0, 0, swap.output_size.width, swap.output_size.height, 1};
  recorder.list().CopyTextureRegion(util::SubresourceLocation(output, 0), 0, 0, 0,
                                    util::SubresourceLocation(swap.texture, 0), &box);
  // Both textures return to their resting states, because the next swap's barriers name those as
  // the states before.
  recorder.QueueTransitionBarrier(swap.texture, D3D12_RESOURCE_STATE_COPY_SOURCE,
                                  kSwapTextureState);
  recorder.QueueTransitionBarrier(output, D3D12_RESOURCE_STATE_COPY_DEST, kGuestOutputState);
  recorder.FlushQueuedBarriers();

  stage.Next("D3D12.IssueSwap.NativePresentDirectCopyEndSubmission");
  processor_.EndSubmission(true);
}

void PresentShortCuts::CopyWithShader(const Swap& swap, ID3D12Resource* output,
                                      DescriptorRun descriptors) {
  Qx4HitchScope stage("D3D12.IssueSwap.NativePresentBarrierBefore", processor_.frame_current(),
                      swap.index);
  CommandRecorder& recorder = processor_.recorder();
  // Only the output changes state. The source stays in kSwapTextureState, in which the shader
  // reads it.
  recorder.QueueTransitionBarrier(output, kGuestOutputState, D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
  recorder.FlushQueuedBarriers();

  stage.Next("D3D12.IssueSwap.NativePresentDescriptorWrite");
  ID3D12Device* device = processor_.provider().GetDevice();
  const DescriptorHandles destination = descriptors[0], source = descriptors[1];
  util::WriteTexture2DUav(device, destination.cpu, output, kGuestOutputFormat);
  // The swap's own view carries its format and swizzle, so this path can handle sources that the
  // direct copy must refuse.
  device->CreateShaderResourceView(swap.texture, &swap.view, source.cpu);

  stage.Next("D3D12.IssueSwap.NativePresentShaderDispatch");
  const auto [width, height] = swap.output_size;
  copy_.DispatchPixels(recorder, std::array{width, height}, {destination.gpu, source.gpu}, width,
                       height);

  stage.Next("D3D12.IssueSwap.NativePresentBarrierAfter");
  // The flush that follows puts this barrier into the same submission as the dispatch, so the
  // output is back in its resting state when that submission ends.
  recorder.QueueTransitionBarrier(output, D3D12_RESOURCE_STATE_UNORDERED_ACCESS, kGuestOutputState);
  recorder.FlushQueuedBarriers();

  stage.Next("D3D12.IssueSwap.NativePresentEndSubmission");
  // This ends the frame as GuestOutput::EndFrame would, which is why Refresh returns at once after
  // a successful short cut.
  processor_.EndSubmission(true);
}

}  // namespace zub::graphics::d3d12
