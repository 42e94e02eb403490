// The constants that shaders read, in upload memory that lasts for the frame.
//
// A buffer is uploaded anew only when a value that the draw's shaders read has changed.
#pragma once

#include <array>
#include <cstdint>

#include "zub/graphics/pipeline/shader/system_constants.h"
#include "zub/graphics/register_file.h"
#include "zub/ui/d3d12/d3d12_upload_buffer_pool.h"

namespace zub::graphics {
class Shader;
}

namespace zub::graphics::d3d12 {

class SubmissionTimeline;
struct Draw;

inline constexpr uint32_t kFloatConstantsPerStage = xenos::kFloatConstantCount / 2;
inline constexpr uint32_t kFloatRegisterCount = xenos::kFloatConstantCount * 4;
inline constexpr uint32_t kBoolLoopRegisterCount =
    xenos::kBoolConstantCount / 32 + xenos::kLoopConstantCount;

class ConstantBuffers {
 public:
  // 0: out of date.
  struct Addresses {
    D3D12_GPU_VIRTUAL_ADDRESS system = 0;
    std::array<D3D12_GPU_VIRTUAL_ADDRESS, 2> floats{};  // vertex, pixel
    D3D12_GPU_VIRTUAL_ADDRESS bool_loop = 0;
    D3D12_GPU_VIRTUAL_ADDRESS fetch = 0;
  };

  ConstantBuffers(const ui::d3d12::D3D12Provider& provider, const SubmissionTimeline& timeline,
                  const RegisterFile& regs);

  void OnFrameBegin();
  // Called while the GPU is idle.
  void ClearCache() { pool_.ReleaseAllPages(); }

  // Constants are counted through both stages.
  void OnFloatConstantsWritten(uint32_t first_constant, uint32_t last_constant);
  void OnBoolLoopConstantsWritten() { addresses_.bool_loop = 0; }
  void OnFetchConstantsWritten() { addresses_.fetch = 0; }

  SystemConstants& system_constants() { return system_constants_; }

  // Uploads what has changed for the draw's translated shaders. False when there is no memory.
  bool Update(const Draw& draw);
  const Addresses& addresses() const { return addresses_; }

  // These make other constant buffers of the frame. The address is 0 when there is no memory.
  ui::d3d12::UploadSpace Acquire(size_t size);
  D3D12_GPU_VIRTUAL_ADDRESS Upload(const void* data, size_t size);
  D3D12_GPU_VIRTUAL_ADDRESS UploadRegisters(uint32_t first, uint32_t count) {
    return Upload(regs_.data() + first, count * sizeof(uint32_t));
  }

 private:
  using FloatMap = std::array<uint64_t, kFloatConstantsPerStage / 64>;

  bool UpdateFloats(uint32_t stage, const Shader* shader);

  const SubmissionTimeline& timeline_;
  const RegisterFile& regs_;
  ui::d3d12::D3D12UploadBufferPool pool_;

  Addresses addresses_;
  std::array<FloatMap, 2> float_maps_{};  // what the last draw's shaders read
  SystemConstants system_constants_{};
  SystemConstants uploaded_system_constants_{};
};

}  // namespace zub::graphics::d3d12
