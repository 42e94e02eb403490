#include "d3d9/query.h"

#include "d3d9/results.h"

namespace platform::d3d9 {

Query::~Query() {
  const auto lock = recorder_->Lock();
  if (is_counting_) recorder_->EndTally(tally_);
}

HRESULT Query::Issue(DWORD flags) {
  if (flags != D3DISSUE_BEGIN && flags != D3DISSUE_END) return Refuse("a query begins or ends");
  const auto lock = recorder_->Lock();
  if (!recorder_->Open()) return D3DERR_DEVICEREMOVED;
  if (is_counting_) recorder_->EndTally(tally_);
  if (flags == D3DISSUE_BEGIN || !is_counting_) tally_->counts.clear();
  is_counting_ = flags == D3DISSUE_BEGIN;
  if (is_counting_) recorder_->BeginTally(tally_);
  last_batch_ = recorder_->batch();
  return D3D_OK;
}

// Callers that flush ask some thousand times and then give up. That is enough for a card, but a
// software driver is slower than their loop, so they are made to wait.
HRESULT Query::GetData(void* data, DWORD size, DWORD flags) {
  const auto lock = recorder_->Lock();
  if (is_counting_) return S_FALSE;
  if (!recorder_->IsDone(last_batch_)) {
    if (!(flags & D3DGETDATA_FLUSH)) return S_FALSE;
    if (!recorder_->FlushAndWait()) return D3DERR_DEVICEREMOVED;
  }
  if (!size) return D3D_OK;
  if (!data || size != sizeof(DWORD)) return Refuse("an occlusion query's result is a DWORD");
  DWORD sum = 0;
  for (const std::shared_ptr<VkQueryPool_T>& count : tally_->counts) {
    DWORD pixels = 0;
    if (vkGetQueryPoolResults(recorder_->vulkan(), count.get(), 0, 1, sizeof pixels, &pixels,
                              sizeof pixels, 0) != VK_SUCCESS) {
      return D3DERR_DEVICEREMOVED;
    }
    sum += pixels;
  }
  *static_cast<DWORD*>(data) = sum;
  return D3D_OK;
}

}  // namespace platform::d3d9
