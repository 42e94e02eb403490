// What the guest's packets come to, apart from draws: registers, shaders, queries, resolves and
// swaps.

#include <fmt/ranges.h>

#include <algorithm>
#include <utility>

#include "diagnostics/frame_probes.h"
#include "diagnostics/hitch_log.h"
#include "draw/constant_buffers.h"
#include "draw/memory_residency.h"
#include "guest_output/guest_output.h"
#include "pipeline_cache/pipeline_cache.h"
#include "readback/memexport_readback.h"
#include "readback/occlusion_queries.h"
#include "readback/resolve_readback.h"
#include "zub/core/display_settings.h"
#include "zub/core/log.h"
#include "zub/core/swap_copy.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/render_target_cache.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/graphics_system.h"
#include "zub/ui/d3d12/d3d12_presenter.h"

namespace zub::graphics::d3d12 {

void D3D12CommandProcessor::WriteRegister(uint32_t index, uint32_t value) {
  // The base class stores the value first. The result of the call below is of no interest, since
  // other registers need nothing more.
  CommandProcessor::WriteRegister(index, value);
  OnConstantsWritten(index, 1);
}

// Constants are most of what guests write, and none of them has an effect of its own.
void D3D12CommandProcessor::WriteRegisterBlock(uint32_t first_index,
                                               std::span<const be_u32> values) {
  // A block that lies wholly within one kind of constants is byte-swapped into the register file
  // in one go; one that straddles a border or touches other registers takes the base class's way.
  // Here the caches hear of the write before the values arrive, so their handlers must not read
  // the new values yet. An empty block is kept out because its last register would come before its
  // first.
  if (!values.empty() && OnConstantsWritten(first_index, values.size())) {
    SwapCopy32Unaligned(register_file_.data() + first_index, values.data(), values.size());
  } else {
    CommandProcessor::WriteRegisterBlock(first_index, values);
  }
}

// False, and nothing is done, unless the registers all lie in one block of constants.
bool D3D12CommandProcessor::OnConstantsWritten(uint32_t first_index, size_t count) {
  // Takes the float constants to be the lowest of the three blocks, and spares lower registers the
  // tests below.
  if (first_index < reg::SHADER_CONSTANT_000_X) return false;
  uint32_t first = 0, last = 0;
  const auto lie_in = [&](reg::Index block, uint32_t size) {
    // For a register below the block the subtraction wraps to a huge number, which fails the test
    // against size.
    first = first_index - block;
    last = static_cast<uint32_t>(first + count - 1);
    // Written as a subtraction so that a large count cannot overflow. In a block of 8 registers, a
    // write of 3 from register 6 fails, as only 2 are left. The values of first and last mean
    // something only when this returns true.
    return first < size && count <= size - first;
  };

  if (lie_in(reg::SHADER_CONSTANT_000_X, kFloatRegisterCount)) {
    // A float constant takes four registers, so a write to registers 5 to 9 of the block touches
    // constants 1 and 2.
    constant_buffers_->OnFloatConstantsWritten(first / 4, last / 4);
  } else if (lie_in(reg::SHADER_CONSTANT_FETCH_00_0, xenos::kFetchRegisterCount)) {
    // Textures and vertex buffers share these registers, and the write does not tell which is
    // meant, so both sides are told, each in its own units. For vertex buffers that is two
    // registers each: 6 and 7 are constant 3.
    constant_buffers_->OnFetchConstantsWritten();
    texture_cache_->OnFetchConstantsWritten(first / xenos::kTextureFetchConstantWords,
                                            last / xenos::kTextureFetchConstantWords);
    residency_->ForgetVertexBuffers(first / 2, last / 2);
  } else if (lie_in(reg::SHADER_CONSTANT_BOOL_000_031, kBoolLoopRegisterCount)) {
    constant_buffers_->OnBoolLoopConstantsWritten();
  } else {
    return false;
  }
  return true;
}

// By asking for coherent memory, the guest tells of vertices that it has written while the GPU was
// running.
void D3D12CommandProcessor::MakeCoherent() {
  residency_->ForgetVertexBuffers();
  CommandProcessor::MakeCoherent();
}

void D3D12CommandProcessor::ReportWrite(uint32_t physical_address, uint32_t size) {
  shared_memory_->RangeWrittenByPacket(physical_address, size);
}

void D3D12CommandProcessor::OnGammaTableWritten() {
  guest_output_->gamma_ramp().Invalidate(GammaRampKind::kTable);
}

void D3D12CommandProcessor::OnGammaPwlWritten() {
  guest_output_->gamma_ramp().Invalidate(GammaRampKind::kPwl);
}

Shader* D3D12CommandProcessor::RegisterGuestShader(xenos::ShaderType type,
                                                   uint32_t /*guest_address*/,
                                                   std::span<const be_u32> microcode) {
  // The microcode alone decides which shader this is; where it lies in guest memory plays no part.
  return pipeline_cache_->FindOrCreateShader(type, microcode);
}

bool D3D12CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(pm4::Payload payload) {
  if (!occlusion_queries_->ServesEvents()) {
    return CommandProcessor::ExecutePacketType3_EVENT_WRITE_ZPD(payload);
  }
  const uint32_t initiator = reg::FromWord<pm4::EventInfo>(payload[0]).event_type;
  WriteRegister(reg::VGT_EVENT_INITIATOR, initiator);

  // The packet carries only the event. The address of the counts comes from a register that the
  // guest must have set before.
  const uint32_t address = register_file_[reg::RB_SAMPLE_COUNT_ADDR];
  if (const std::optional<pm4::SampleCounts> record = ReadSampleCounts(address)) {
    occlusion_queries_->HandleEvent(initiator, address, *record);
  } else {
    // An address without readable counts still goes to the queries, and the packet still counts as
    // executed.
    occlusion_queries_->HandleEventOutsideOfMemory(address);
  }
  return true;
}

void D3D12CommandProcessor::SettleReadbacks() {
  occlusion_queries_->Settle();
  memexport_readback_->Settle();
}

void D3D12CommandProcessor::SettleReadbacksIn(uint32_t address, uint32_t size) {
  const SharedMemory::ByteRange range{address & xenos::kPhysicalAddressMask, size};
  // Nothing is settled unless something is owed in this range, since settling can cost the open
  // submission. Once it is needed, everything is settled, not just what lies in the range.
  if (!occlusion_queries_->AreOwedIn(range) && !memexport_readback_->AreOwedIn(range)) return;
  // Has to be read before settling, which may change it.
  const bool is_recording = submission_open_;
  SettleReadbacks();
  // Settling may have ended the submission. A draw that was being recorded goes on in the next one.
  if (is_recording) BeginSubmission(true);
}

bool D3D12CommandProcessor::TrySettleReadbacks() {
  // Kept in a variable so that both are tried each time: joined directly by &&, a failure of the
  // first would skip the second.
  const bool has_counts = occlusion_queries_->TrySettle();
  return memexport_readback_->TrySettle() && has_counts;
}

bool D3D12CommandProcessor::IssueCopy() {
  const uint64_t number = probes_->frame().copy_packets;
  const Qx4HitchScope whole("D3D12.IssueCopy", frame_current(), number);
  if (!BeginSubmission(true)) return false;
  const ReadbackResolveMode mode = ParseReadbackResolveMode(FLAGS(d3d12_readback_resolve));
  const bool reads_back = mode != ReadbackResolveMode::kNone;
  // Stays unnamed without a readback. With one, it spans both the resolve and the readback until
  // the method returns, while stage covers the resolve alone.
  Qx4HitchScope path(frame_current(), number);
  if (reads_back) path.Next("D3D12.IssueCopy.ReadbackResolvePath");

  Qx4HitchScope stage(reads_back ? "D3D12.IssueCopy.ResolveReadback" : "D3D12.IssueCopy.Resolve",
                      frame_current(), number);
  uint32_t address = 0, length = 0;
  const bool resolved = render_target_cache_->Resolve(memory_reader_, *shared_memory_,
                                                      *texture_cache_, address, length);
  stage.End();
  // Failed resolves are counted as well.
  probes_->CountResolve(resolved, address, length);

  // Comes after the resolve because it reads what that has written; a length of 0 means that there
  // is nothing to read. The return value tells of the resolve only, not of the readback.
  if (reads_back && resolved && length != 0) resolve_readback_->ReadBack(mode, address, length);
  return resolved;
}

void D3D12CommandProcessor::IssueSwap(uint32_t front_buffer_address, uint32_t width,
                                      uint32_t height) {
  Swap swap = {.index = probes_->CountSwap(),
               .packet_address = front_buffer_address,
               .packet_size = {width, height}};
  swap.is_probed = FrameProbes::IsProbeSwap(swap.index);
  const Qx4HitchScope whole("D3D12.IssueSwap", frame_current(), swap.index);
  // A start is black until there is a whole picture. The title waits for what its first frame
  // lacks: each of the next may bring something new.
  if (std::exchange(is_first_frame_, false) && lacks_draws_) {
    // The flag is cleared by the first swap whether or not draws are lacking, so at most one
    // picture is held back this way. The second is presented even if it lacks draws too.
    pipeline_cache_->AwaitCreations();
  } else {
    Present(swap);
  }
  // Shown or not, the frame is over: only that gives its memory back.
  EndSubmission(true);
}

void D3D12CommandProcessor::OnSwapSuppressed() { EndSubmission(true); }

// Opens a submission, gets the guest's front buffer as a texture, then has the presenter call back
// to fill its output. Each early return leaves the output unrefreshed, but IssueSwap ends the
// frame all the same.
void D3D12CommandProcessor::Present(Swap& swap) {
  ui::Presenter* presenter = graphics_system_.presenter();
  if (!presenter) {
    ZUB_ERROR(Gpu, "IssueSwap: presenter is null");
    return;
  }
  if (!BeginSubmission(true)) {
    ZUB_ERROR(Gpu, "IssueSwap: BeginSubmission failed");
    return;
  }
  if (!RequestSwapTexture(swap)) return;
  if (swap.is_probed) probes_->LogSwap(swap);

  const ui::PixelSize size = swap.texture_size;
  swap.output_size = {
      ComputeOutputExtent(size.width, swap.packet_size.width, swap.unscaled_size.width),
      ComputeOutputExtent(size.height, swap.packet_size.height, swap.unscaled_size.height)};
  // Scaling is on, yet the texture came at its guest size.
  if (size == swap.unscaled_size && texture_cache_->draw_resolution_scale().is_scaled()) {
    guest_output_->WarnOfUnscaledSource(swap);
  }

  // A zero width or height is raised to 1, so the presenter never gets an empty display size.
  const ui::VideoMode display = ui::CurrentVideoMode();
  presenter->RefreshGuestOutput(
      swap.output_size.width, swap.output_size.height, std::max(display.width, 1u),
      std::max(display.height, 1u), [&](ui::Presenter::GuestOutputRefreshContext& context) {
        using Context = ui::d3d12::D3D12Presenter::D3D12GuestOutputRefreshContext;
        // The lambda holds swap by reference, so it must run before RefreshGuestOutput returns.
        // The cast needs the presenter to be the D3D12 one. Returning false tells the presenter
        // that the output was not filled.
        const GuestOutput::Result result = guest_output_->Refresh(
            swap, static_cast<Context&>(context).resource(), gamma_ramps(), swap_post_effect());
        context.SetIs8bpc(result.is_8bpc);
        return result.is_filled;
      });
  probes_->ClearFrame();
}

bool D3D12CommandProcessor::RequestSwapTexture(Swap& swap) {
  const Qx4HitchScope stage("D3D12.IssueSwap.RequestSwapTexture", frame_current(), swap.index);
  const auto texture = texture_cache_->RequestSwapTexture();
  if (!texture) {
    ZUB_ERROR(Gpu, "IssueSwap: RequestSwapTexture failed - fetch0: {:08X}",
              fmt::join(register_file_.GetTextureFetchConstant(0).words(), " "));
    return false;
  }
  swap.texture = texture->resource;
  swap.view = texture->view;
  swap.format = texture->format;
  swap.unscaled_size = {texture->width, texture->height};
  // A 1280x720 texture at a scale of 2x2 becomes 2560x1440. Present compares this with
  // unscaled_size to find sources that were not scaled.
  swap.texture_size = {texture->width * texture->scale.x, texture->height * texture->scale.y};
  return true;
}

}  // namespace zub::graphics::d3d12
