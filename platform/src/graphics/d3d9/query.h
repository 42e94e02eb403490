// Occlusion queries.
#pragma once

#include "d3d9/recorder.h"
#include "graphics/com_object.h"
#include "platform/d3d9.h"

namespace platform::d3d9 {

// Counts the pixels of an occlusion query as the sum of its tally's counts. Its calls hold the
// recorder's lock, and a result is ready once last_batch_ is done.
class Query final : public graphics::ComObject<IDirect3DQuery9> {
 public:
  explicit Query(std::shared_ptr<Recorder> recorder) : recorder_(std::move(recorder)) {}

  HRESULT Issue(DWORD flags) override;
  HRESULT GetData(void* data, DWORD size, DWORD flags) override;

 private:
  ~Query() override;

  const std::shared_ptr<Recorder> recorder_;
  const std::shared_ptr<Tally> tally_ = std::make_shared<Tally>();
  bool is_counting_ = false;
  uint64_t last_batch_ = 0;
};

}  // namespace platform::d3d9
