// The pages of a pool that hands out room for the work of one submission to the GPU.
//
// A page is current while requests are served from it, retired until the GPU has completed the last
// submission that used it, and then free to become current again. Pages only move between lists.
#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <utility>

namespace zub::ui {

template <class Page>
class SubmissionPages {
 public:
  bool has_current() const { return !writable_.empty(); }
  const Page& current() const { return writable_.front().page; }

  // Adds a page where there is no current one.
  void Add(Page page) { writable_.push_back({std::move(page), 0}); }
  void UseCurrent(uint64_t submission) { writable_.front().last_submission = submission; }
  // The next free page, if there is one, becomes current.
  void RetireCurrent() { submitted_.splice(submitted_.end(), writable_, writable_.begin()); }

  void RecycleCompleted(uint64_t completed_submission) {
    const auto first_in_use = std::ranges::find_if(
        submitted_, [&](const Entry& each) { return each.last_submission > completed_submission; });
    writable_.splice(writable_.end(), submitted_, submitted_.begin(), first_in_use);
  }

  void ResetMarks() {
    writable_.splice(writable_.end(), submitted_);
    for (Entry& each : writable_) each.last_submission = 0;
  }

  void Clear() {
    writable_.clear();
    submitted_.clear();
  }

 private:
  struct Entry {
    Page page;
    uint64_t last_submission;
  };

  std::list<Entry> writable_;   // the current page, then the free ones
  std::list<Entry> submitted_;  // in the order in which they were retired
};

}  // namespace zub::ui
