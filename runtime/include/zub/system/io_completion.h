// A completion port: a queue of finished operations that guest threads wait on.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

#include "zub/system/object.h"

namespace zub::system {

struct IOCompletionRecord {
  uint32_t key;
  uint32_t apc_context;
  uint32_t status;
  uint32_t information;  // bytes transferred
};

class XIOCompletion : public XObject {
 public:
  static constexpr XObjectKind kKind = XObjectKind::kIOCompletion;

  explicit XIOCompletion(KernelState* kernel_state);

  void QueueCompletion(const IOCompletionRecord& record);
  // The oldest record. Relative timeouts in 100 ns, not scaled; all others poll.
  bool WaitForCompletion(int64_t timeout, IOCompletionRecord* out_record);

 protected:
  ~XIOCompletion() override;

 private:
  std::mutex queue_mutex_;
  std::deque<IOCompletionRecord> queue_;
  std::unique_ptr<thread::Event> not_empty_;  // manual reset, changed under the mutex
};

}  // namespace zub::system
