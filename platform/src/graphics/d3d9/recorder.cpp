/*
 * Records commands into numbered batches and hands out upload memory for them. Open starts a
 * submission when there is none, and Flush sends it, signals the fence with the batch's number and
 * moves on to the next. Chunks of upload memory are reused once the fence has passed the last
 * batch that used them. Occlusion counts are cut at the end of a batch and resumed by the next
 * Open.
 */
#include "d3d9/recorder.h"

#include <algorithm>

#include "platform/rounding.h"

namespace platform::d3d9 {
namespace {

using graphics::Buffer;
using graphics::MemoryKind;

constexpr size_t kChunkSize = 2 << 20;
constexpr size_t kLargestBlock = 16;  // of texels
// Lets calls without uploads fill a batch too: some 32768 of them reach the heaviest weight.
constexpr size_t kWeightOfCall = 1024;
constexpr size_t kHeaviestBatch = 32 << 20;
constexpr uint64_t kBatchesInFlight = 2;

}  // namespace

Recorder::Recorder(graphics::Device& device)
    : device_(&device),
      queue_(graphics::Make<graphics::CommandQueue>(device)),
      fence_(graphics::Make<graphics::Fence>(device, 0)),
      upload_alignment_(
          std::max(vulkan().limits().minUniformBufferOffsetAlignment, kLargestBlock)) {}

// Memory and pools may go only after the driver is done with them.
Recorder::~Recorder() {
  Flush();
  queue_->Drain();
}

bool Recorder::Open() {
  // Flushing comes before the call records anything, so its commands are not split between
  // batches.
  if (weight_ > kHeaviestBatch) Flush();
  weight_ += kWeightOfCall;
  if (submission_) return true;
  if (FAILED(device_->GetDeviceRemovedReason())) return false;
  submission_ = queue_->BeginSubmission();
  if (!submission_) return false;
  BeginCount();
  return true;
}

VkCommandBuffer Recorder::Transfer() {
  rendering().Barrier();
  rendering().Leave();
  rendering().Barrier();
  return submission_->commands();
}

Upload Recorder::Allocate(size_t size) {
  weight_ += size;
  if (size > kChunkSize) {
    Used<Buffer> own{Buffer::Create(device_->memory(), MemoryKind::kUpload, size)};
    return own.object ? Upload{Use(own).handle(), 0, own->data()} : Upload{};
  }
  // A chunk that would be filled to its very end is passed over, unless it is new. With an
  // alignment of 256, 100 bytes at offset 0 put the next upload at 256.
  if ((chunks_.empty() || chunk_used_ + size >= kChunkSize) && !TakeChunk()) return {};
  const Buffer& chunk = Use(chunks_.back());
  const size_t offset = std::exchange(chunk_used_, RoundUp(chunk_used_ + size, upload_alignment_));
  return {chunk.handle(), offset, chunk.data() + offset};
}

bool Recorder::TakeChunk() {
  Used<Buffer> chunk;
  // The front was used longest ago, so if it is still busy the others are too.
  if (!chunks_.empty() && IsDone(chunks_.front().batch)) {
    chunk = chunks_.TakeFront();
  } else {
    chunk.object = Buffer::Create(device_->memory(), MemoryKind::kUpload, kChunkSize);
    if (!chunk.object) return false;
  }
  chunks_.push_back(std::move(chunk));
  chunk_used_ = 0;
  return true;
}

void Recorder::CopyAtEnd(Used<Buffer>& source, Used<Buffer>& target) {
  copies_at_end_.push_back({Use(source).handle(), Use(target).handle(), {.size = source->size()}});
}

// Each change of the active queries starts a new count. If A begins, then B, then A ends, A sums
// counts 1 and 2, and B sums 2 and 3.
void Recorder::BeginTally(std::shared_ptr<Tally> tally) {
  EndCount();
  tallies_.push_back(std::move(tally));
  BeginCount();
}

void Recorder::EndTally(const std::shared_ptr<Tally>& tally) {
  EndCount();
  std::erase(tallies_, tally);
  BeginCount();
}

void Recorder::BeginCount() {
  if (tallies_.empty() || !submission_) return;
  const VkQueryPoolCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_QUERY_POOL_CREATE_INFO,
      .queryType = VK_QUERY_TYPE_OCCLUSION,
      .queryCount = 1,
  };
  const VkDevice driver = vulkan();
  if (vkCreateQueryPool(driver, &info, nullptr, &count_) != VK_SUCCESS) {
    count_ = VK_NULL_HANDLE;
    return device_->Lose(DXGI_ERROR_DRIVER_INTERNAL_ERROR);
  }
  const std::shared_ptr<VkQueryPool_T> count(
      count_, [driver](VkQueryPool pool) { vkDestroyQueryPool(driver, pool, nullptr); });
  submission_->Keep(count);
  for (const std::shared_ptr<Tally>& tally : tallies_) tally->counts.push_back(count);
  // Vulkan resets pools only outside of rendering, and a query begun outside must end outside.
  rendering().Leave();
  vkCmdResetQueryPool(submission_->commands(), count_, 0, 1);
  vkCmdBeginQuery(submission_->commands(), count_, 0, VK_QUERY_CONTROL_PRECISE_BIT);
}

void Recorder::EndCount() {
  if (!count_) return;
  rendering().Leave();
  vkCmdEndQuery(submission_->commands(), std::exchange(count_, VK_NULL_HANDLE), 0);
}

void Recorder::Flush() {
  if (!submission_) return;
  EndCount();
  rendering().Leave();
  for (const auto& [source, target, region] : copies_at_end_) {
    vkCmdCopyBuffer(submission_->commands(), source, target, 1, &region);
  }
  copies_at_end_.clear();
  queue_->Execute(std::move(submission_));
  queue_->Signal(fence_.Get(), batch_);
  // With batch 3 just sent, this waits for batch 1.
  if (batch_ > kBatchesInFlight && !IsDone(batch_ - kBatchesInFlight)) {
    fence_->SetEventOnCompletion(batch_ - kBatchesInFlight, nullptr);
  }
  ++batch_;
  weight_ = 0;
}

bool Recorder::IsDone(uint64_t batch) {
  // The open batch has not been signalled, so the fence is not asked about it.
  if (batch > done_batch_ && batch < batch_) done_batch_ = fence_->GetCompletedValue();
  return batch <= done_batch_;
}

bool Recorder::FlushAndWait() {
  // If nothing was open, batch_ - 1 is the batch sent before, or 0, which the fence starts with.
  Flush();
  return SUCCEEDED(fence_->SetEventOnCompletion(batch_ - 1, nullptr)) &&
         SUCCEEDED(device_->GetDeviceRemovedReason());
}

}  // namespace platform::d3d9
