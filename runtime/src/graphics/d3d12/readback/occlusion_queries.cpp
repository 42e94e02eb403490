#include "readback/occlusion_queries.h"

#include <fmt/ranges.h>

#include <array>
#include <bit>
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

constexpr uint32_t kQueryCount = 8192;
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
  available_ = true;
  return true;
}

bool OcclusionQueries::ServesEvents() {
  if (FLAGS(occlusion_query_enable) && available_) return true;
  PROBE(unavailable, "fallback #{}: resources unavailable enabled={} available={}",
        FLAGS(occlusion_query_enable), available_);
  return false;
}

std::optional<pm4::SampleCounts> OcclusionQueries::HandleEvent(uint32_t initiator, uint32_t address,
                                                               const pm4::SampleCounts& record) {
  PROBE(event,
        "event #{} initiator={} sample_addr=0x{:08X} is_end={} end_zpass={} end_zfail={} active={} "
        "active_addr=0x{:08X} values={:08X}",
        initiator, address, record.IsQueryEnd(),
        pm4::SampleCounts{.passed = record.passed}.IsQueryEnd(),
        pm4::SampleCounts{.depth_failed = record.depth_failed}.IsQueryEnd(), is_active(),
        active_ ? active_->address : 0,
        fmt::join(std::bit_cast<std::array<uint32_t, 8>>(record), " "));
  return record.IsQueryEnd() ? HandleEnd(address) : HandleBegin(address);
}

void OcclusionQueries::HandleEventOutsideOfMemory(uint32_t address) {
  PROBE(invalid_address, "disable #{}: invalid sample_count_addr=0x{:08X}", address);
  Disable();
}

std::optional<pm4::SampleCounts> OcclusionQueries::HandleBegin(uint32_t address) {
  if (active_ && active_->address != address) {
    PROBE(mismatch, "disable #{}: begin address mismatch active=0x{:08X} new=0x{:08X}",
          active_->address, address);
    Disable();
  } else if (!BeginGuestOcclusionQuery(address)) {
    PROBE(begin_failed, "fallback #{}: begin failed sample_addr=0x{:08X}", address);
  }
  return Total();
}

std::optional<pm4::SampleCounts> OcclusionQueries::HandleEnd(uint32_t address) {
  if (!active_) {
    PROBE(end_alone, "fallback #{}: end without active query sample_addr=0x{:08X}", address);
    return FakeEnd();
  }
  if (active_->address != address) {
    PROBE(split, "split query #{}: begin_addr=0x{:08X} end_addr=0x{:08X}", active_->address,
          address);
  }
  if (!EndGuestOcclusionQuery(address)) {
    PROBE(end_failed, "fallback #{}: end failed sample_addr=0x{:08X}", address);
    return FakeEnd();
  }
  return Total();
}

bool OcclusionQueries::BeginGuestOcclusionQuery(uint32_t address) {
  if (active_) {
    ZUB_WARN(Gpu,
             "D3D12CommandProcessor: Occlusion query begin issued while another query is active");
    Disable();
    return false;
  }
  if (!processor_.BeginSubmission(true)) return false;
  active_ = {address, std::exchange(next_index_, (next_index_ + 1) % kQueryCount)};
  processor_.recorder().list().BeginQuery(heap_.Get(), kType, active_->index);
  return true;
}

bool OcclusionQueries::EndGuestOcclusionQuery(uint32_t address) {
  const uint32_t index = std::exchange(active_, std::nullopt)->index;
  if (!processor_.BeginSubmission(true)) return false;
  DeferredCommandList& list = processor_.recorder().list();
  list.EndQuery(heap_.Get(), kType, index);
  list.ResolveQueryData(heap_.Get(), kType, index, 1, results_.resource.Get(),
                        index * sizeof(uint64_t));
  if (!processor_.AwaitAllSubmissions()) return false;

  const uint64_t raw = reinterpret_cast<const uint64_t*>(results_.data)[index];
  const uint32_t area = processor_.texture_cache().draw_resolution_scale().area();
  const uint64_t normalized = (raw + area / 2) / area;
  total_ += normalized;
  PROBE(result, "result #{} host_index={} sample_addr=0x{:08X} raw={} normalized={} cumulative={}",
        index, address, raw, normalized, total_);
  return true;
}

std::optional<pm4::SampleCounts> OcclusionQueries::FakeEnd() {
  const int32_t samples = FLAGS(query_occlusion_fake_sample_count);
  if (samples < 0) return std::nullopt;
  total_ += samples;
  return Total();
}

pm4::SampleCounts OcclusionQueries::Total() const {
  return {.total = {LowHalf(total_), 0}, .passed = {LowHalf(total_), 0}};
}

void OcclusionQueries::AbandonActiveQuery() {
  if (const auto query = std::exchange(active_, std::nullopt)) {
    processor_.recorder().list().EndQuery(heap_.Get(), kType, query->index);
  }
}

// For good: this guest does not use queries in the way that the host's can follow.
void OcclusionQueries::Disable() {
  if (active_) processor_.EndSubmission(false);
  available_ = false;
}

}  // namespace zub::graphics::d3d12
