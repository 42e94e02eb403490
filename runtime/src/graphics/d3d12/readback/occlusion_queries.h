// The guest's occlusion queries, measured by the host's.
//
// The guest asks for a running count of samples before and after its draws, and subtracts. It
// cannot tell when it is answered until a packet tells it something else, so the answers wait for
// that, and the GPU goes on meanwhile.
//
// Each of its draws has a host query of its own, so nothing that the host draws for itself counts.
// Where they cannot serve, the count rises by a made-up number.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "readback/readback_cache.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/packets.h"

namespace zub::graphics::d3d12 {

class OcclusionQueries {
 public:
  explicit OcclusionQueries(D3D12CommandProcessor& processor) : processor_(processor) {}

  // Makes the host's queries. Without them no event is served.
  bool InitializeOcclusionQueryResources();

  // False, after a probe's line, when events have to be answered without the host.
  bool ServesEvents();

  void HandleEvent(uint32_t initiator, uint32_t address, const pm4::SampleCounts& record);
  void HandleEventOutsideOfMemory(uint32_t address);
  // Whether a record in the range is still to be written.
  bool AreOwedIn(SharedMemory::ByteRange range) const;

  // Called before a draw of the guest's begins to be recorded, and around its command.
  void MakeRoom();
  void BeginDraw();
  void EndDraw();

  // Waits until the GPU has counted, and writes all records.
  void Settle();
  // Writes the records for which the GPU has counted. False when some are left.
  bool TrySettle();

  // Called in the open submission, before that ends.
  void OnSubmissionEnd();

 private:
  using Counter = LogCounter<128, 1000>;

  // The guest's query whose draws are being counted.
  struct Query {
    uint32_t address;
    uint32_t first_index;  // of the host's
  };

  // An event of the guest's that has not been answered, or a part of a query that has very many
  // draws.
  struct Event {
    std::optional<uint32_t> address;  // of the record that gets the total
    std::optional<uint32_t> first_index;  // of the host queries whose samples are added
    uint32_t end_index = 0;
    uint64_t submission = 0;  // that runs the last of them
    uint32_t made_up_samples = 0;
  };

  void HandleBegin(uint32_t address);
  void HandleEnd(uint32_t address);
  bool BeginGuestOcclusionQuery(uint32_t address);
  void EndGuestOcclusionQuery(std::optional<uint32_t> address);
  void FakeEnd(uint32_t address);
  void SubmitQueries();
  void WriteRecords();
  void Disable();

  D3D12CommandProcessor& processor_;
  platform::ComPtr<ID3D12QueryHeap> heap_;
  ReadbackBuffer results_;
  bool available_ = false;
  uint32_t next_index_ = 0;
  uint32_t next_to_resolve_ = 0;
  std::optional<Query> active_;
  uint64_t last_submission_ = 0;  // that runs any

  std::vector<Event> events_;
  uint64_t samples_ = 0;  // of the query whose end comes next, as far as they are known
  uint64_t total_ = 0;

  struct {
    Counter unavailable, invalid_address, event, result, split, end_alone, mismatch, begin_failed;
  } probes_;
};

}  // namespace zub::graphics::d3d12
