/*
 * Answers the guest's sample count events with running totals, taken from one host query for each
 * draw inside a guest query. Events wait in events_ in the guest's order, and an ended query names
 * the span of host queries that belongs to it. BeginDraw and EndDraw use up host queries, and
 * OnSubmissionEnd resolves the new ones into the readback buffer. WriteRecords then adds them up
 * as submissions complete. Indices start again at 0 only when no waiting event refers to them.
 */
#include "readback/occlusion_queries.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>
#include <utility>

#include "zub/core/bits.h"
#include "zub/core/log.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/flags.h"
#include "zub/graphics/d3d12/texture_cache.h"
#include "zub/graphics/flags.h"
#include "zub/ui/d3d12/d3d12_provider.h"

// The line's first value is its number.
#define PROBE(counter, format, ...)                                                         \
  do {                                                                                      \
    if (probes_.counter.Next() && FLAGS(qx4_gpu_probe_logging)) {                           \
      ZUB_WARN(Gpu, "[QX4 occlusion-probe] " format, probes_.counter.count(), __VA_ARGS__); \
    }                                                                                       \
  } while (false)

namespace zub::graphics::d3d12 {
namespace {

// When a software driver's memory for a submission is full, it counts the query that ends then too
// high. With these few that is rare.
constexpr uint32_t kQueryCount = 1024;
// Counts the samples, where the binary type would only tell whether any passed.
constexpr D3D12_QUERY_TYPE kType = D3D12_QUERY_TYPE_OCCLUSION;

}  // namespace

bool OcclusionQueries::InitializeOcclusionQueryResources() {
  const auto& provider = processor_.provider();
  const D3D12_QUERY_HEAP_DESC desc = {D3D12_QUERY_HEAP_TYPE_OCCLUSION, kQueryCount, 0};
  if (FAILED(provider.GetDevice()->CreateQueryHeap(&desc,
                                                   IID_PPV_ARGS(heap_.ReleaseAndGetAddressOf())))) {
    ZUB_WARN(
        Gpu,
        "D3D12CommandProcessor: Failed to create occlusion query heap, using fake sample counts");
    return false;
  }
  results_ = ReadbackBuffer::Create(provider, kQueryCount * sizeof(uint64_t));
  if (!results_.data) {
    ZUB_WARN(
        Gpu,
        "D3D12CommandProcessor: Failed to {} occlusion query readback buffer, using fake sample "
        "counts",
        results_.resource ? "map" : "allocate");
    return false;
  }
  // Set only when both the heap and the mapped buffer exist, so draws begin no query on a missing
  // heap.
  available_ = true;
  return true;
}

bool OcclusionQueries::ServesEvents() {
  // While the title's own renderer draws, there is nothing here to be counted.
  if (processor_.skips_raster()) return false;
  if (FLAGS(occlusion_query_enable) && available_) return true;
  PROBE(unavailable, "fallback #{}: resources unavailable enabled={} available={}",
        FLAGS(occlusion_query_enable), available_);
  return false;
}

// The record passed in decides whether this is a begin or an end. Whatever the GPU has already
// counted is written before returning, so a begin with nothing waiting ahead of it is answered at
// once.
void OcclusionQueries::HandleEvent(uint32_t initiator, uint32_t address,
                                   const pm4::SampleCounts& record) {
  PROBE(event,
        "event #{} initiator={} sample_addr=0x{:08X} is_end={} end_zpass={} end_zfail={} active={} "
        "active_addr=0x{:08X} values={:08X}",
        initiator, address, record.IsQueryEnd(),
        pm4::SampleCounts{.passed = record.passed}.IsQueryEnd(),
        pm4::SampleCounts{.depth_failed = record.depth_failed}.IsQueryEnd(), active_.has_value(),
        active_ ? active_->address : 0,
        fmt::join(std::bit_cast<std::array<uint32_t, 8>>(record), " "));
  if (record.IsQueryEnd()) {
    HandleEnd(address);
  } else {
    HandleBegin(address);
  }
  WriteRecords();
}

void OcclusionQueries::HandleEventOutsideOfMemory(uint32_t address) {
  PROBE(invalid_address, "disable #{}: invalid sample_count_addr=0x{:08X}", address);
  Disable();
}

void OcclusionQueries::HandleBegin(uint32_t address) {
  // Host queries can be used again only when no event has still to read their results. Both
  // indices go back together, since OnSubmissionEnd resolves what lies between them.
  if (events_.empty() && !active_) next_index_ = next_to_resolve_ = 0;
  // Queued before the checks, so the guest gets its starting total even when the query is then
  // refused. It names no host queries and gets the total as it stands when its turn comes.
  events_.push_back({.address = address});
  // A second begin at the same address gets past this test, but BeginGuestOcclusionQuery then
  // finds the active query and disables as well.
  if (active_ && active_->address != address) {
    PROBE(mismatch, "disable #{}: begin address mismatch active=0x{:08X} new=0x{:08X}",
          active_->address, address);
    Disable();
  } else if (!BeginGuestOcclusionQuery(address)) {
    PROBE(begin_failed, "fallback #{}: begin failed sample_addr=0x{:08X}", address);
  }
}

void OcclusionQueries::HandleEnd(uint32_t address) {
  if (!active_) {
    PROBE(end_alone, "fallback #{}: end without active query sample_addr=0x{:08X}", address);
    FakeEnd(address);
    return;
  }
  // A different address is no error here: the total goes to the address of the end.
  if (active_->address != address) {
    PROBE(split, "split query #{}: begin_addr=0x{:08X} end_addr=0x{:08X}", active_->address,
          address);
  }
  EndGuestOcclusionQuery(address);
}

bool OcclusionQueries::BeginGuestOcclusionQuery(uint32_t address) {
  if (active_) {
    ZUB_WARN(Gpu,
             "D3D12CommandProcessor: Occlusion query begin issued while another query is active");
    Disable();
    return false;
  }
  active_ = {address, next_index_};
  return true;
}

// Needs an active query. The span excludes its end: with first index 5 and three draws, end_index
// is 8 and results 5 to 7 are added. A query without draws adds 0. Without an address, this closes
// only a part of a longer query.
void OcclusionQueries::EndGuestOcclusionQuery(std::optional<uint32_t> address) {
  const Query query = *std::exchange(active_, std::nullopt);
  events_.push_back({.address = address,
                     .first_index = query.first_index,
                     .end_index = next_index_,
                     .submission = last_submission_});
}

// A guest's query can have more draws than there are host queries. The results of those are then
// fetched, so that they can be used again.
void OcclusionQueries::MakeRoom() {
  // Index 1024 would lie outside the heap. A query of 1500 draws is split into a part with results
  // 0 to 1023 and one with 0 to 475. The first has no address, so its sum stays in samples_ until
  // the second part's record is written.
  if (!active_ || next_index_ < kQueryCount) return;
  const uint32_t address = active_->address;
  EndGuestOcclusionQuery(std::nullopt);
  Settle();
  next_index_ = next_to_resolve_ = 0;
  BeginGuestOcclusionQuery(address);
}

// The query has to end in the command list in which it begins, so nothing between here and EndDraw
// may end the submission.
void OcclusionQueries::BeginDraw() {
  if (active_) processor_.recorder().list().BeginQuery(heap_.Get(), kType, next_index_);
}

void OcclusionQueries::EndDraw() {
  if (!active_) return;
  processor_.recorder().list().EndQuery(heap_.Get(), kType, next_index_++);
  last_submission_ = processor_.submission_current();
}

// A negative setting leaves the guest's record untouched. Otherwise the total rises by the setting
// when the event's turn comes: from 300 to 400 with a setting of 100.
void OcclusionQueries::FakeEnd(uint32_t address) {
  const int32_t samples = FLAGS(query_occlusion_fake_sample_count);
  if (samples < 0) return;
  events_.push_back({.address = address, .made_up_samples = static_cast<uint32_t>(samples)});
}

bool OcclusionQueries::AreOwedIn(SharedMemory::ByteRange range) const {
  return std::ranges::any_of(events_, [&](const Event& event) {
    // Parts of a split query have no record to write. The address is reduced to a physical one to
    // match the range.
    return event.address && Overlap(range, {*event.address & xenos::kPhysicalAddressMask,
                                            sizeof(pm4::SampleCounts)});
  });
}

void OcclusionQueries::Settle() {
  if (events_.empty()) return;
  // The wait has to come after this, as queries in the open submission are not yet with the GPU.
  SubmitQueries();
  processor_.CheckSubmissionFence(last_submission_);
  WriteRecords();
}

bool OcclusionQueries::TrySettle() {
  if (events_.empty()) return true;
  SubmitQueries();
  processor_.CheckSubmissionFence(0);
  WriteRecords();
  return events_.empty();
}

// Ends the submission that runs the last queries, so that the GPU gets to work on them.
void OcclusionQueries::SubmitQueries() {
  if (last_submission_ == processor_.submission_current()) processor_.EndSubmission(false);
}

// Writes the records in the guest's order, up to the first for which the GPU has still to count.
void OcclusionQueries::WriteRecords() {
  const auto* const results = reinterpret_cast<const uint64_t*>(results_.data);
  const uint32_t area = processor_.texture_cache().draw_resolution_scale().area();
  auto event = events_.begin();
  // Stops at the first event that is not ready, even if later ones are, since each record holds
  // the total of all before it. Begins and made-up ends have submission 0 and wait only for the
  // events ahead of them.
  for (; event != events_.end() && event->submission <= processor_.submission_completed();
       ++event) {
    if (event->first_index) {
      // Starts from samples_, so the parts of a split query add up.
      samples_ =
          std::accumulate(results + *event->first_index, results + event->end_index, samples_);
    }
    if (!event->address) continue;
    if (event->first_index) {
      const uint64_t raw = std::exchange(samples_, 0);
      // Brings the count back to the guest's resolution, rounded to the nearest: at a scale of 2
      // by 2, 10 raw samples become (10 + 2) / 4 = 3. It is done once for the whole query, so
      // parts add no rounding errors of their own.
      const uint64_t normalized = (raw + area / 2) / area;
      total_ += normalized;
      PROBE(result,
            "result #{} host_index={} sample_addr=0x{:08X} raw={} normalized={} cumulative={}",
            *event->first_index, *event->address, raw, normalized, total_);
    }
    total_ += event->made_up_samples;
    // The record takes the low 32 bits, so the count that the guest sees wraps while total_ goes
    // on.
    const pm4::SampleCounts counts = {.total = {LowHalf(total_), 0},
                                      .passed = {LowHalf(total_), 0}};
    processor_.WritePhysical(*event->address, &counts, sizeof counts);
  }
  events_.erase(events_.begin(), event);
}

void OcclusionQueries::OnSubmissionEnd() {
  const uint32_t first = std::exchange(next_to_resolve_, next_index_);
  if (first == next_index_) return;
  // Puts each result at its own index: with 3 resolved and 7 used, four results go to byte 24
  // onwards. Being in the same submission as the queries, the results are there once that has
  // completed.
  processor_.recorder().list().ResolveQueryData(heap_.Get(), kType, first, next_index_ - first,
                                                results_.resource.Get(), first * sizeof(uint64_t));
}

// Gives up the host's queries for good: this guest does not use queries in a way that they can
// follow.
void OcclusionQueries::Disable() {
  // Drops the active query with its samples. Events already queued stay, and their records are
  // still written.
  active_.reset();
  available_ = false;
}

}  // namespace zub::graphics::d3d12
