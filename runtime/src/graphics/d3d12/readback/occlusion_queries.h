// The guest's occlusion queries, measured by the host's.
//
// The guest asks for a running count of samples before and after its draws, and subtracts. A host
// query cannot outlive its submission; where one cannot serve, the count rises by a made-up number.
#pragma once

#include <cstdint>
#include <optional>

#include "readback/readback_cache.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/packets.h"

namespace zub::graphics::d3d12 {

class OcclusionQueries {
 public:
  explicit OcclusionQueries(D3D12CommandProcessor& processor) : processor_(processor) {}

  // Without them no event is served.
  bool InitializeOcclusionQueryResources();

  bool is_active() const { return active_.has_value(); }
  // False, after a probe's line, when events have to be answered without the host.
  bool ServesEvents();

  // What is to be written over the guest's record. An end waits for the GPU.
  std::optional<pm4::SampleCounts> HandleEvent(uint32_t initiator, uint32_t address,
                                               const pm4::SampleCounts& record);
  void HandleEventOutsideOfMemory(uint32_t address);

  // In the open submission, before that ends.
  void AbandonActiveQuery();

 private:
  using Counter = LogCounter<128, 1000>;

  struct Query {
    uint32_t address;
    uint32_t index;
  };

  std::optional<pm4::SampleCounts> HandleBegin(uint32_t address);
  std::optional<pm4::SampleCounts> HandleEnd(uint32_t address);
  bool BeginGuestOcclusionQuery(uint32_t address);
  bool EndGuestOcclusionQuery(uint32_t address);
  std::optional<pm4::SampleCounts> FakeEnd();
  pm4::SampleCounts Total() const;
  void Disable();

  D3D12CommandProcessor& processor_;
  platform::ComPtr<ID3D12QueryHeap> heap_;
  ReadbackBuffer results_;
  bool available_ = false;
  uint32_t next_index_ = 0;
  std::optional<Query> active_;
  uint64_t total_ = 0;

  struct {
    Counter unavailable, invalid_address, event, result, split, end_failed, end_alone, mismatch,
        begin_failed;
  } probes_;
};

}  // namespace zub::graphics::d3d12
