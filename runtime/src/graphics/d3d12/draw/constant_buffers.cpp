/*
 * Keeps one GPU address for each kind of constants and uploads again where that address is 0.
 * Register writes and new frames zero addresses, and `Update` fills them before a draw. System
 * constants are compared by content instead, and float constants are packed to the set that the
 * current shader reads. Addresses stay valid only within the frame, so `OnFrameBegin` must run
 * before the first draw of each.
 */
#include "draw/constant_buffers.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "draw/draw.h"
#include "zub/graphics/d3d12/submission_timeline.h"

namespace zub::graphics::d3d12 {
namespace {

constexpr size_t kFloatConstantSize = 4 * sizeof(float);

}  // namespace

ConstantBuffers::ConstantBuffers(const ui::d3d12::D3D12Provider& provider,
                                 const SubmissionTimeline& timeline, const RegisterFile& regs)
    : timeline_(timeline), regs_(regs), pool_(provider) {}

void ConstantBuffers::OnFrameBegin() {
  addresses_ = {};
  float_maps_ = {};
  // The GPU may still read the pages of later frames.
  pool_.RecycleCompletedPages(timeline_.frame_completed());
}

// Marks a stage out of date only if its last shader reads one of the constants written. For 60 to
// 70, the mask is bits 60..63 in word 0 and bits 0..6 in word 1.
void ConstantBuffers::OnFloatConstantsWritten(uint32_t first_constant, uint32_t last_constant) {
  for (uint32_t word = first_constant / 64; word <= last_constant / 64; ++word) {
    uint64_t written = UINT64_MAX;
    if (word == first_constant / 64) written &= UINT64_MAX << first_constant % 64;
    if (word == last_constant / 64) written &= UINT64_MAX >> (63 - last_constant % 64);
    const uint32_t stage = word / FloatMap().size();
    if (float_maps_[stage][word % FloatMap().size()] & written) addresses_.floats[stage] = 0;
  }
}

bool ConstantBuffers::Update(const Draw& draw) {
  if (!addresses_.system ||
      std::memcmp(&system_constants_, &uploaded_system_constants_, sizeof system_constants_) != 0) {
    uploaded_system_constants_ = system_constants_;
    addresses_.system = Upload(&system_constants_, sizeof system_constants_);
  }
  if (!addresses_.bool_loop) {
    addresses_.bool_loop =
        UploadRegisters(reg::SHADER_CONSTANT_BOOL_000_031, kBoolLoopRegisterCount);
  }
  if (!addresses_.fetch) {
    addresses_.fetch = UploadRegisters(reg::SHADER_CONSTANT_FETCH_00_0, xenos::kFetchRegisterCount);
  }
  // A failed upload leaves its address at 0, so the next draw tries again.
  return addresses_.system && addresses_.bool_loop && addresses_.fetch &&
         UpdateFloats(0, draw.vertex_shader) && UpdateFloats(1, draw.pixel_shader);
}

// A translation has only the constants that it reads, one after the other.
bool ConstantBuffers::UpdateFloats(uint32_t stage, const Shader* shader) {
  const FloatMap map = shader ? shader->constant_register_map().float_bitmap : FloatMap{};
  const uint32_t count = shader ? shader->constant_register_map().float_count : 0;
  D3D12_GPU_VIRTUAL_ADDRESS& address = addresses_.floats[stage];
  // A shader without constants can keep any address. The map is replaced even so, and a later
  // shader that does read some differs from it and gets a fresh upload.
  if (std::exchange(float_maps_[stage], map) != map && count != 0) address = 0;
  if (address) return true;

  // Room for at least one constant gives even an empty set an address other than 0.
  const ui::d3d12::UploadSpace space = Acquire(std::max(count, 1u) * kFloatConstantSize);
  if (!space) return false;
  const uint32_t* const constants =
      regs_.data() + reg::SHADER_CONSTANT_000_X + stage * kFloatConstantsPerStage * 4;
  uint8_t* packed = space.data;
  for (uint32_t word = 0; word < map.size(); ++word) {
    // Takes the set bits from the lowest up: if only constants 0 and 5 are read, 5 lands in the
    // second place.
    for (uint64_t bits = map[word]; bits; bits &= bits - 1) {
      std::memcpy(packed, constants + 4 * (64 * word + std::countr_zero(bits)), kFloatConstantSize);
      packed += kFloatConstantSize;
    }
  }
  address = space.gpu_address;
  return true;
}

ui::d3d12::UploadSpace ConstantBuffers::Acquire(size_t size) {
  return pool_.AcquireUploadSpace(timeline_.frame_current(), size,
                                  D3D12_CONSTANT_BUFFER_DATA_PLACEMENT_ALIGNMENT);
}

D3D12_GPU_VIRTUAL_ADDRESS ConstantBuffers::Upload(const void* data, size_t size) {
  const ui::d3d12::UploadSpace space = Acquire(size);
  if (space) std::memcpy(space.data, data, size);
  return space.gpu_address;
}

}  // namespace zub::graphics::d3d12
