// What the title's developers read in the log about resolves.
#pragma once

#include <cstdint>
#include <vector>

#include "zub/core/log_limits.h"
#include "zub/graphics/resolve_info.h"

namespace zub::graphics::d3d12 {

class ResolveProbe {
 public:
  // In the order of a resolve.
  void OnBegin(const draw_util::ResolveInfo& info, bool is_scaled);
  void OnDump(const draw_util::ResolveInfo& info, const draw_util::ResolveCopyDispatch& copy,
              bool is_direct) const;
  void OnCopied(uint32_t address, uint32_t length);
  void OnEnd(bool copied, bool cleared, uint32_t address, uint32_t length) const;

 private:
  LogCounter<128, 500> resolves_;
  bool is_probing_ = false;
  std::vector<uint32_t> destinations_;  // the first few
};

}  // namespace zub::graphics::d3d12
