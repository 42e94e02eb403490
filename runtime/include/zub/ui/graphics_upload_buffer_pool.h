// Memory that the CPU writes and the GPU reads within one submission, whatever the graphics API.
//
// One owner, one thread at a time. The owner waits for the GPU before it releases pages.
#pragma once

#include <cstdint>
#include <memory>

#include "zub/ui/submission_pages.h"

namespace zub::ui {

class GraphicsUploadBufferPool {
 public:
  virtual ~GraphicsUploadBufferPool() = default;

  uint64_t page_size() const { return page_size_; }

  void RecycleCompletedPages(uint64_t completed_submission) {
    pages_.RecycleCompleted(completed_submission);
  }
  // Called when all submissions are complete and the owner counts them from the start again.
  void ResetSubmissionMarks() { pages_.ResetMarks(); }
  void ReleaseAllPages();

 protected:
  struct Page {
    virtual ~Page() = default;
  };

  struct Reservation {
    Page* page = nullptr;  // null: there is no room
    uint64_t offset = 0;
    uint64_t size = 0;
  };

  explicit GraphicsUploadBufferPool(uint64_t page_size) : page_size_(page_size) {}

  Reservation ReserveSpace(uint64_t submission, uint64_t size, uint64_t alignment);
  // Reserves as much of `size` as the current page has left, or as a new one holds.
  Reservation ReservePartialSpace(uint64_t submission, uint64_t size, uint64_t alignment);

  // Null on failure.
  virtual std::unique_ptr<Page> CreatePageImplementation() = 0;
  // Makes what the CPU wrote visible to the GPU, where that needs doing.
  virtual void FlushPageWrites(Page& /*page*/, uint64_t /*offset*/, uint64_t /*size*/) {}

 private:
  const uint64_t page_size_;
  SubmissionPages<std::unique_ptr<Page>> pages_;
  uint64_t used_ = 0;  // bytes of the current page
};

}  // namespace zub::ui
