// Temporary registers that are given back at the end of a scope.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zub/graphics/dxbc/operand.h"

namespace zub::graphics {

class DxbcTempStack {
 public:
  // The registers below `reserved` are the caller's.
  explicit DxbcTempStack(uint32_t reserved = 0) : next_(reserved), count_(reserved) {}

  DxbcRegister Push() {
    count_ = std::max(count_, next_ + 1);
    return dxbc::Temp(next_++);
  }
  void Pop() { --next_; }

  // How many temporaries the shader has to declare.
  uint32_t count() const { return count_; }

 private:
  friend class DxbcTempScope;

  uint32_t next_;
  uint32_t count_;
};

class DxbcScratch : public DxbcRegister {
 public:
  explicit DxbcScratch(DxbcTempStack& temps) : DxbcRegister(temps.Push()), temps_(temps) {}
  DxbcScratch(const DxbcScratch&) = delete;
  DxbcScratch& operator=(const DxbcScratch&) = delete;
  ~DxbcScratch() { temps_.Pop(); }

 private:
  DxbcTempStack& temps_;
};

// Gives back whatever is pushed during its life.
class DxbcTempScope {
 public:
  explicit DxbcTempScope(DxbcTempStack& temps) : temps_(temps), next_(temps.next_) {}
  DxbcTempScope(const DxbcTempScope&) = delete;
  DxbcTempScope& operator=(const DxbcTempScope&) = delete;
  ~DxbcTempScope() { temps_.next_ = next_; }

 private:
  DxbcTempStack& temps_;
  const uint32_t next_;
};

}  // namespace zub::graphics
