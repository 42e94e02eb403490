/*
 * Turns the guest's front buffer into the presenter's image with compute passes. Refresh first
 * offers the swap to the present short cuts. If they decline, it uploads a stale ramp, allocates
 * descriptors, applies gamma and, if wanted, FXAA, and then ends the frame. With FXAA, the gamma
 * pass writes an intermediate texture that the second pass reads; without it, gamma writes the
 * output directly. Each pass expects its destination in a fixed resting state and returns it to
 * that state.
 */
#include "guest_output/guest_output.h"

#include <bit>

#include "diagnostics/hitch_log.h"
#include "diagnostics/swap_pixel_probe.h"
#include "shaders/apply_gamma_pwl_cs.h"
#include "shaders/apply_gamma_pwl_luma_cs.h"
#include "shaders/apply_gamma_table_cs.h"
#include "shaders/apply_gamma_table_luma_cs.h"
#include "shaders/fxaa_cs.h"
#include "shaders/fxaa_extreme_cs.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;
using util::RootParameter;

constexpr DXGI_FORMAT kFxaaTextureFormat = DXGI_FORMAT_R16G16B16A16_UNORM;
// The texture rests in the state in which FXAA reads it, so ApplyFxaa needs no barrier for its
// source.
constexpr D3D12_RESOURCE_STATES kFxaaTextureState = D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE;
constexpr D3D12_RESOURCE_STATES kWrittenState = D3D12_RESOURCE_STATE_UNORDERED_ACCESS;

// Front buffers with 10-bit colour go through the PWL ramp, other formats through the table.
// Refresh also derives is_8bpc from this choice.
GammaRampKind GammaRampFor(xenos::TextureFormat format) {
  const bool has_10_bits = format == xenos::TextureFormat::k_2_10_10_10 ||
                           format == xenos::TextureFormat::k_2_10_10_10_AS_16_16_16_16;
  return has_10_bits ? GammaRampKind::kPwl : GammaRampKind::kTable;
}

SystemView SystemViewOf(GammaRampKind gamma) {
  return gamma == GammaRampKind::kPwl ? SystemView::kGammaRampPwlSrv
                                      : SystemView::kGammaRampTableSrv;
}

}  // namespace

bool GuestOutput::Initialize() {
  if (!gamma_ramp_.Initialize() || !InitializeGammaPasses() || !present_short_cuts_.Initialize() ||
      !InitializeFxaaPasses()) {
    return false;
  }
  // With bindless descriptors, the ramp views are written once into system slots and stay valid,
  // since the buffer isn't recreated afterwards. Otherwise AllocateDescriptors writes a ramp view
  // for each swap.
  if (processor_.bindless()) {
    for (const GammaRampKind gamma : {GammaRampKind::kTable, GammaRampKind::kPwl}) {
      gamma_ramp_.WriteView(gamma, processor_.GetSystemViewHandles(SystemViewOf(gamma)).cpu);
    }
  }
  return true;
}

bool GuestOutput::InitializeGammaPasses() {
  const auto& provider = processor_.provider();
  // The order must match the arguments in ApplyGamma: width and height as constants, then
  // destination, source and ramp. The source is thus at Srv(1) and the ramp at Srv(0).
  const auto signature =
      util::MakeRootSignature(provider, {RootParameter::Constants(0, 2), RootParameter::Uav(0),
                                         RootParameter::Srv(1), RootParameter::Srv(0)});
  if (!signature) {
    ZUB_ERROR(Gpu, "Failed to create the gamma ramp application root signature");
    return false;
  }
  // Indexed like gamma_passes_, by ramp and then by luma. The table comes first because ApplyGamma
  // uses the GammaRampKind value as the index, and kTable is 0.
  const std::span<const uint32_t> shaders[2][2] = {
      {apply_gamma_table_cs, apply_gamma_table_luma_cs},
      {apply_gamma_pwl_cs, apply_gamma_pwl_luma_cs}};
  for (const bool pwl : {false, true}) {
    for (const bool luma : {false, true}) {
      if (!gamma_passes_[pwl][luma].Initialize(provider.GetDevice(), signature,
                                               shaders[pwl][luma])) {
        ZUB_ERROR(Gpu, "Failed to create the {} gamma ramp application compute pipeline{}",
                  pwl ? "PWL" : "256-entry table", luma ? " with perceptual luma output" : "");
        return false;
      }
    }
  }
  return true;
}

bool GuestOutput::InitializeFxaaPasses() {
  static constexpr D3D12_STATIC_SAMPLER_DESC kLinearClamp =
      util::LinearClampSampler(D3D12_SHADER_VISIBILITY_ALL);
  const auto& provider = processor_.provider();
  // Both FXAA shaders share this signature, so ApplyFxaa can switch between them without changing
  // its arguments.
  const auto signature = util::MakeRootSignature(
      provider, {RootParameter::Constants(0, 4), RootParameter::Uav(0), RootParameter::Srv(0)},
      {.static_sampler = &kLinearClamp});
  if (!signature) {
    ZUB_ERROR(Gpu, "Failed to create the FXAA root signature");
    return false;
  }
  if (!fxaa_.Initialize(provider.GetDevice(), signature, fxaa_cs)) {
    ZUB_ERROR(Gpu, "Failed to create the FXAA compute pipeline");
    return false;
  }
  if (!fxaa_extreme_.Initialize(provider.GetDevice(), signature, fxaa_extreme_cs)) {
    ZUB_ERROR(Gpu, "Failed to create the extreme-quality FXAA compute pipeline");
    return false;
  }
  return true;
}

void GuestOutput::WarnOfUnscaledSource(const Swap& swap) {
  if (!unscaled_source_warning_.Take()) return;
  ZUB_WARN(
      Gpu,
      "D3D12 draw resolution scaling is enabled, but the swap source is unscaled ({}x{}). This "
      "title may be presenting from an unscaled resolve path.",
      swap.output_size.width, swap.output_size.height);
}

GuestOutput::Result GuestOutput::Refresh(const Swap& swap, ID3D12Resource* output,
                                         const GammaRamps& ramps, SwapPostEffect effect) {
  const uint64_t frame = processor_.frame_current();
  const Qx4HitchScope whole("D3D12.IssueSwap.RefreshGuestOutput", frame, swap.index);
  // If the texture can't be made, the swap goes on without FXAA. This is settled first because the
  // short cuts don't copy when FXAA is in use.
  bool use_fxaa = effect != SwapPostEffect::kNone && EnsureFxaaTexture(swap.output_size);
  const GammaRampKind gamma = GammaRampFor(swap.format);
  // A short cut that succeeds has already ended the submission, so nothing more may be recorded
  // for this swap.
  if (present_short_cuts_.TryPresent(swap, output, gamma, use_fxaa)) return {.is_filled = true};

  if (!gamma_ramp_.IsUpToDate(gamma)) {
    const Qx4HitchScope stage("D3D12.IssueSwap.GammaRampUpload", frame, swap.index);
    gamma_ramp_.Upload(gamma, ramps);
  }

  Qx4HitchScope stage("D3D12.IssueSwap.GammaDescriptorAlloc", frame, swap.index);
  std::optional<Descriptors> descriptors = AllocateDescriptors(swap, gamma, use_fxaa);
  // FXAA takes two more descriptors, so gamma alone may still fit. The second try can also use the
  // short cuts' own heap, which is passed over while FXAA is on.
  if (!descriptors && use_fxaa) {
    use_fxaa = false;
    descriptors = AllocateDescriptors(swap, gamma, use_fxaa);
  }
  // An empty result tells the caller that the output is untouched and the frame still open, though
  // a ramp upload may have been recorded.
  if (!descriptors) return {};

  stage.Next("D3D12.IssueSwap.ApplyGammaDispatch");
  ApplyGamma(swap, output, gamma, use_fxaa, *descriptors);
  if (use_fxaa) {
    stage.Next("D3D12.IssueSwap.FxaaDispatch");
    ApplyFxaa(swap, output, effect, *descriptors);
  }
  stage.End();

  EndFrame(swap, output);
  // The PWL ramp and the 16-bit FXAA input can both give values finer than 8 bits, so either one
  // clears the flag.
  return {.is_filled = true, .is_8bpc = gamma == GammaRampKind::kTable && !use_fxaa};
}

bool GuestOutput::EnsureFxaaTexture(ui::PixelSize size) {
  if (fxaa_texture_ && fxaa_texture_size_ == size) return true;
  // Submissions still in flight may use the old texture, so it is released only after the current
  // one. If creation then fails, the null texture makes the next call try again, even though the
  // size is already stored.
  processor_.ReleaseAfterCurrentSubmission(fxaa_texture_.Get());
  fxaa_texture_ =
      util::CreateGpuResource(processor_.provider(),
                              util::Texture2DDesc(kFxaaTextureFormat, size.width, size.height,
                                                  D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS),
                              kFxaaTextureState);
  fxaa_texture_size_ = size;
  if (!fxaa_texture_) ZUB_ERROR(Gpu, "Failed to create the FXAA input texture");
  return static_cast<bool>(fxaa_texture_);
}

// Allocates all descriptors at once, so that a shortage is known before anything is recorded.
std::optional<GuestOutput::Descriptors> GuestOutput::AllocateDescriptors(const Swap& swap,
                                                                         GammaRampKind gamma,
                                                                         bool use_fxaa) {
  // This heap serves gamma alone: its three entries are destination, source and ramp. The ramp
  // view is written even with bindless descriptors, because binding this heap replaces the one
  // that holds the system views.
  if (const auto own =
          use_fxaa ? std::nullopt : present_short_cuts_.TryAllocateGammaDescriptors(swap, gamma)) {
    gamma_ramp_.WriteView(gamma, (*own)[2].cpu);
    return Descriptors{(*own)[0], (*own)[1], (*own)[2]};
  }

  const bool bindless = processor_.bindless();
  std::array<DescriptorHandles, 5> handles{};
  // Without bindless descriptors, this gives 2 + 0 + 1 = 3 for gamma alone and 2 + 2 + 1 = 5 with
  // FXAA. With them it gives 2 or 4, since the ramp already has a system view.
  const size_t count = 2 + (use_fxaa ? 2 : 0) + (bindless ? 0 : 1);
  if (!processor_.AllocateTransientViewDescriptors(std::span(handles).first(count))) {
    return std::nullopt;
  }
  // The ramp takes the last handle, index 2 without FXAA and index 4 with it, which leaves 2 and 3
  // to FXAA.
  const DescriptorHandles ramp =
      bindless ? processor_.GetSystemViewHandles(SystemViewOf(gamma)) : handles[count - 1];
  if (!bindless) gamma_ramp_.WriteView(gamma, ramp.cpu);
  // Without FXAA, the last two fields don't hold FXAA descriptors and must not be used.
  return Descriptors{handles[0], handles[1], ramp, handles[2], handles[3]};
}

void GuestOutput::ApplyGamma(const Swap& swap, ID3D12Resource* output, GammaRampKind gamma,
                             bool use_fxaa, const Descriptors& descriptors) {
  ID3D12Device* device = processor_.provider().GetDevice();
  ID3D12Resource* destination = use_fxaa ? fxaa_texture_.Get() : output;
  const D3D12_RESOURCE_STATES resting_state = use_fxaa ? kFxaaTextureState : kGuestOutputState;
  util::WriteTexture2DUav(device, descriptors.gamma_destination.cpu, destination,
                          use_fxaa ? kFxaaTextureFormat : kGuestOutputFormat);
  device->CreateShaderResourceView(swap.texture, &swap.view, descriptors.gamma_source.cpu);

  processor_.recorder().QueueTransitionBarrier(destination, resting_state, kWrittenState);
  // Upload leaves the buffer as a copy destination, so the shader can't read it without this
  // transition.
  gamma_ramp_.QueueTransition(D3D12_RESOURCE_STATE_NON_PIXEL_SHADER_RESOURCE);
  const auto [width, height] = swap.output_size;
  // The second index picks the variant that also gives luma, by which FXAA finds edges.
  gamma_passes_[static_cast<size_t>(gamma)][use_fxaa].DispatchPixels(
      processor_.recorder(), std::array{width, height},
      {descriptors.gamma_destination.gpu, descriptors.gamma_source.gpu, descriptors.gamma_ramp.gpu},
      width, height);
  processor_.recorder().QueueTransitionBarrier(destination, kWrittenState, resting_state);
}

void GuestOutput::ApplyFxaa(const Swap& swap, ID3D12Resource* output, SwapPostEffect effect,
                            const Descriptors& descriptors) {
  ID3D12Device* device = processor_.provider().GetDevice();
  util::WriteTexture2DUav(device, descriptors.fxaa_destination.cpu, output, kGuestOutputFormat);
  util::WriteTexture2DSrv(device, descriptors.fxaa_source.cpu, fxaa_texture_.Get(),
                          kFxaaTextureFormat);

  processor_.recorder().QueueTransitionBarrier(output, kGuestOutputState, kWrittenState);
  const auto [width, height] = swap.output_size;
  const ComputePass& pass = effect == SwapPostEffect::kFxaaExtreme ? fxaa_extreme_ : fxaa_;
  // Root constants are raw 32-bit values, so the reciprocals are passed as float bits. A width of
  // 1280 gives 0.00078125, the distance between neighbouring pixels in texture coordinates.
  const uint32_t constants[] = {width, height, std::bit_cast<uint32_t>(1.0f / width),
                                std::bit_cast<uint32_t>(1.0f / height)};
  pass.DispatchPixels(processor_.recorder(), constants,
                      {descriptors.fxaa_destination.gpu, descriptors.fxaa_source.gpu}, width,
                      height);
  processor_.recorder().QueueTransitionBarrier(output, kWrittenState, kGuestOutputState);
}

void GuestOutput::EndFrame(const Swap& swap, ID3D12Resource* output) {
  if (swap.is_probed) return EndFrameWithPixelProbe(processor_, swap, output);
  Qx4HitchScope stage("D3D12.IssueSwap.FinalSubmitBarriers", processor_.frame_current(),
                      swap.index);
  // The output's transition back to its resting state may still be queued, and it belongs in this
  // submission.
  processor_.recorder().FlushQueuedBarriers();
  stage.Next("D3D12.IssueSwap.FinalEndSubmission");
  processor_.EndSubmission(true);
}

}  // namespace zub::graphics::d3d12
