// The choice of the path, and what the cache does for submissions and draws.

#include "zub/graphics/d3d12/render_target_cache.h"

#include "render_target/parts.h"
#include "render_target/target_formats.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/flags.h"

// Only "rov" and "rtv" are recognised. With any other text the adapter's vendor decides.
ZUB_FLAG_STRING(render_target_path_d3d12, "", "GPU/D3D12",
                "D3D12 render target implementation path")
    .lifecycle(zub::cvar::Lifecycle::kInitOnly);
ZUB_FLAG_BOOL(native_stencil_value_output, true, "GPU", "Enable native stencil value output")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);
// Matters only while native_stencil_value_output is on and the adapter has Intel's vendor ID. It
// lifts the exception that ChooseSettings makes for that vendor.
ZUB_FLAG_BOOL(native_stencil_value_output_d3d12_intel, false, "GPU/D3D12",
              "Native stencil value output for Intel D3D12")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::graphics::d3d12 {
namespace {

namespace util = ui::d3d12::util;

using ui::d3d12::D3D12Provider;
using Writes = EdramBuffer::Writes;

// On this vendor's devices shaders are not trusted to write stencil. That takes eight more draws
// for each transfer of depth.
constexpr uint32_t kIntelVendorId = 0x8086;

// A wish for "rov" is no guarantee: without rasterizer-ordered views the result is kRtvDsv. An
// Intel adapter gets kRov by default if it supports them, and "rtv" turns that off. Other vendors
// get kRov only on request.
RenderTargetPath ChoosePath(const D3D12Provider& provider) {
  const std::string wish = cvar::GetFlagString("render_target_path_d3d12");
  const bool wants_rov =
      wish == "rov" || (wish != "rtv" && provider.GetAdapterVendorId() == kIntelVendorId);
  return wants_rov && provider.AreRasterizerOrderedViewsSupported() ? RenderTargetPath::kRov
                                                                    : RenderTargetPath::kRtvDsv;
}

// The query can succeed and still report zero quality levels, which is how D3D12 says that a
// format lacks this sample count. Hence both tests.
bool HasTwoSamples(ID3D12Device* device, DXGI_FORMAT format) {
  D3D12_FEATURE_DATA_MULTISAMPLE_QUALITY_LEVELS levels{.Format = format, .SampleCount = 2};
  return SUCCEEDED(device->CheckFeatureSupport(D3D12_FEATURE_MULTISAMPLE_QUALITY_LEVELS, &levels,
                                               sizeof levels)) &&
         levels.NumQualityLevels;
}

// Whether the device has targets of two samples, for every format that is drawn to.
bool HasTwoSamples(ID3D12Device* device, const RenderTargetSettings& settings) {
  // Goes through the guest's format numbers and skips those without a host format. Both the draw
  // and the exact format are tested, because a target gets a view in each when they differ.
  for (uint32_t format = 0; format < std::size(xenos::kColorTargetComponentCount); ++format) {
    const TargetFormats color = TargetFormatsOf({false, format}, settings);
    if (color.resource == DXGI_FORMAT_UNKNOWN) continue;
    if (!HasTwoSamples(device, color.draw) || !HasTwoSamples(device, color.exact)) return false;
  }
  // The two depth formats are asked for by name, whatever the settings say. One format without
  // support is enough to turn native 2x off for all targets.
  return HasTwoSamples(device, DXGI_FORMAT_D24_UNORM_S8_UINT) &&
         HasTwoSamples(device, DXGI_FORMAT_D32_FLOAT_S8X24_UINT);
}

RenderTargetSettings ChooseSettings(const D3D12Provider& provider, RenderTargetPath path,
                                    ResolutionScale scale) {
  RenderTargetSettings settings{.scale = scale};
  // On an Intel adapter with the flags at their defaults, the last term is false || false, so
  // native output is off even where the device supports it.
  settings.native_stencil_output = FLAGS(native_stencil_value_output) &&
                                   provider.IsPsSpecifiedStencilReferenceSupported() &&
                                   (FLAGS(native_stencil_value_output_d3d12_intel) ||
                                    provider.GetAdapterVendorId() != kIntelVendorId);
  // The flags for the host path are not read here, and the other settings keep their defaults. The
  // forced conversion also makes HostDepthEncodingDiffers return false on this path.
  if (path == RenderTargetPath::kRov) {
    settings.depth_float24_round = true;
    settings.depth_float24_convert_in_ps = true;
    return settings;
  }
  settings.gamma_as_unorm16 = FLAGS(gamma_render_target_as_unorm16);
  settings.depth_float24_round = FLAGS(depth_float24_round);
  settings.depth_float24_convert_in_ps = FLAGS(depth_float24_convert_in_pixel_shader);
  // HasTwoSamples takes its formats from `settings`, so the fields above must be filled in before
  // this call. With the flag off, the device isn't asked.
  settings.msaa_2x_native = FLAGS(native_2x_msaa) && HasTwoSamples(provider.GetDevice(), settings);
  if (!settings.msaa_2x_native) {
    ZUB_WARN(Gpu,
             "2x MSAA is not supported, emulated via top-left and bottom-right samples of 4x MSAA");
  }
  return settings;
}

}  // namespace

D3D12RenderTargetCache::D3D12RenderTargetCache(const RegisterFile& register_file,
                                               const GuestMemoryReader& memory_reader,
                                               TraceWriter& trace_writer, ResolutionScale scale,
                                               D3D12CommandProcessor& command_processor,
                                               bool bindless)
    : RenderTargetCache(register_file, memory_reader, scale),
      command_processor_(command_processor),
      trace_writer_(trace_writer),
      bindless_(bindless) {}

D3D12RenderTargetCache::~D3D12RenderTargetCache() { Shutdown(); }

// The order matters: the settings depend on the path, and the parts are built from the settings.
// If a part fails, Shutdown drops those already made, and the destructor can call it again.
bool D3D12RenderTargetCache::Initialize() {
  const D3D12Provider& provider = command_processor_.provider();
  path_ = ChoosePath(provider);
  settings_ = ChooseSettings(provider, path_, draw_resolution_scale());
  if (CreateParts()) return true;
  Shutdown();
  return false;
}

bool D3D12RenderTargetCache::CreateParts() {
  // Parts keeps its own copy of the context, and HostRenderTargets holds a reference to that copy.
  // Allocating Parts on the heap keeps the address fixed for as long as the parts live.
  parts_ = std::make_unique<Parts>(RenderTargetContext{command_processor_, settings_, bindless_});
  if (!parts_->edram.Initialize() || !parts_->copies.Initialize()) return false;
  // All parts are constructed on either path, but those of the other path stay uninitialised. On
  // the ROV path the targets have no descriptor pools, so nothing may be created through them.
  if (path_ == RenderTargetPath::kRov) return parts_->edram_clears.Initialize();
  return parts_->targets.Initialize() && parts_->transfers.Initialize() &&
         parts_->dumps.Initialize();
}

void D3D12RenderTargetCache::Shutdown() {
  // The targets hold descriptors from the pools in the parts, so they go first. Left to the
  // destructors, the order would be reversed: members of this class are destroyed before its base
  // class.
  DiscardAllRenderTargets();
  parts_.reset();
}

DXGI_FORMAT D3D12RenderTargetCache::HostFormatForColorRenderTarget(
    xenos::ColorTargetFormat format) const {
  return TargetFormatsOf({false, static_cast<uint32_t>(format)}, settings_).draw;
}

DXGI_FORMAT D3D12RenderTargetCache::HostFormatForDepthRenderTarget(
    xenos::DepthRenderTargetFormat format) {
  // Passes default settings, so the answer depends on the guest format alone and not on the flags
  // or the path.
  return TargetFormatsOf({true, static_cast<uint32_t>(format)}, {}).draw;
}

void D3D12RenderTargetCache::CopyEdramRawSrvTo(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  util::CopyView(parts_->context.device(), handle, parts_->edram.RawSrv().original);
}

void D3D12RenderTargetCache::CopyEdramRawUavTo(D3D12_CPU_DESCRIPTOR_HANDLE handle) const {
  util::CopyView(parts_->context.device(), handle, parts_->edram.RawUav().original);
}

void D3D12RenderTargetCache::CopyEdramTypedSrvTo(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                 uint32_t element_size_log2) const {
  // For an element size without a typed view, `handle` is left as it was, and the caller isn't
  // told.
  if (!BufferViews::HasTypedView(element_size_log2)) return;
  util::CopyView(parts_->context.device(), handle,
                 parts_->edram.TypedSrv(element_size_log2).original);
}

void D3D12RenderTargetCache::CopyEdramTypedUavTo(D3D12_CPU_DESCRIPTOR_HANDLE handle,
                                                 uint32_t element_size_log2) const {
  if (!BufferViews::HasTypedView(element_size_log2)) return;
  util::CopyView(parts_->context.device(), handle,
                 parts_->edram.TypedUav(element_size_log2).original);
}

void D3D12RenderTargetCache::OnSubmissionBegin() {
  // Needed because a fresh command list has no targets bound, so the remembered slots would
  // wrongly skip the first binding. It runs on the ROV path too, where it merely resets an empty
  // optional.
  parts_->targets.ForgetBinding();
  // On the host path the owners hold the EDRAM's contents, and must never be forgotten.
  if (parts_->edram.ForgetWrites() && path_ == RenderTargetPath::kRov) ResetTileOwnership();
}

void D3D12RenderTargetCache::OnSubmissionCompleted() {
  // Pages are reused only up to the last completed submission, because the GPU may still read
  // those of later ones.
  parts_->snapshot_upload_pool.RecycleCompletedPages(command_processor_.submission_completed());
  parts_->transfers.OnSubmissionCompleted();
}

void D3D12RenderTargetCache::ClearCache() {
  // The picture leads to a render target, which the next call may destroy, so it is forgotten
  // first.
  parts_->resolved_picture.Forget();
  DropUnownedRenderTargets();
}

bool D3D12RenderTargetCache::Update(bool is_rasterization_done,
                                    reg::DepthControl normalized_depth_control,
                                    uint32_t normalized_color_mask, const Shader& vertex_shader,
                                    const Shader* pixel_shader) {
  // Before the draw takes its tiles, which the next one has to find taken.
  const bool is_rov_path = path_ == RenderTargetPath::kRov;
  if (is_rov_path && parts_->edram.CommitEdramBufferUavWrites(Writes::kCompute)) {
    ResetTileOwnership();
  }

  if (!RenderTargetCache::Update(is_rasterization_done, normalized_depth_control,
                                 normalized_color_mask, vertex_shader, pixel_shader)) {
    return false;
  }
  if (is_rov_path) {
    // The mark records that this draw writes the buffer, so that a later commit of kRovDraws finds
    // something to commit.
    parts_->edram.SetEdramBufferState(D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
    parts_->edram.MarkEdramBufferModified(Writes::kRovDraws);
    return true;
  }
  // Transfers come before the binding, because they draw to targets of their own and replace what
  // is bound. The other way round, the guest's draw would go to the target of the last transfer.
  if (!parts_->transfers.ExecuteOwnershipTransfers(last_used())) return false;
  parts_->targets.BindHostRenderTargets(bound());
  return true;
}

void D3D12RenderTargetCache::MakeTransferPipelines(TransferPipelineKey key) {
  // The key comes from a file, which may be another path's.
  if (path_ == RenderTargetPath::kRtvDsv) parts_->transfers.pipelines().Prepare(key);
}

void D3D12RenderTargetCache::RequestInterlockBarrier() {
  // The owners are reset only if there were writes to commit. ClearAfterResolve also calls this,
  // to put the writes of earlier draws before its compute clear.
  if (parts_->edram.CommitEdramBufferUavWrites(Writes::kRovDraws)) ResetTileOwnership();
}

bool D3D12RenderTargetCache::IsNewerOnGpu(uint32_t address, uint32_t length) const {
  return command_processor_.shared_memory().IsWrittenByGpu(address, length);
}

// With the setting off, gamma targets report plain k_8_8_8_8, so the two guest formats count as
// one.
xenos::ColorTargetFormat D3D12RenderTargetCache::GammaRenderTargetResourceFormat() const {
  return settings_.gamma_as_unorm16 ? xenos::ColorTargetFormat::k_8_8_8_8_GAMMA
                                    : xenos::ColorTargetFormat::k_8_8_8_8;
}

uint32_t D3D12RenderTargetCache::MaxHostRenderTargetWidth() const {
  // The limit, 16384, is on the host's texture, which is the guest's size times the scale. At a
  // scale of 2, a width of 8192 guest pixels already fills it.
  return D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;
}

uint32_t D3D12RenderTargetCache::MaxHostRenderTargetHeight() const {
  return D3D12_REQ_TEXTURE2D_U_OR_V_DIMENSION;
}

std::unique_ptr<RenderTargetCache::RenderTarget> D3D12RenderTargetCache::CreateRenderTarget(
    RenderTargetKey key) {
  // The key holds no height. It is computed from the pitch and the sample count, so equal keys
  // give equal heights. The result is null if the texture or one of its views can't be made.
  return parts_->targets.Create(key, ComputeRenderTargetHeight(key.pitch_tiles, key.msaa));
}

// True only for floating-point depth that pixel shaders don't convert to the guest's encoding. The
// depth that the host keeps may then differ from the guest's bits.
bool D3D12RenderTargetCache::HostDepthEncodingDiffers(xenos::DepthRenderTargetFormat format) const {
  return format == xenos::DepthRenderTargetFormat::kD24FS8 &&
         !settings_.depth_float24_convert_in_ps;
}

}  // namespace zub::graphics::d3d12
