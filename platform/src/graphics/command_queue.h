// The command queue: one thread replays what is executed, another waits for the driver and raises
// the fences.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "com_object.h"
#include "command_list.h"
#include "fence.h"
#include "platform/ranked_mutex.h"
#include "platform/ring_queue.h"
#include "submission.h"
#include "tiles.h"

namespace platform::graphics {

class Device;
class WindowImages;
enum class FrameChange;

class CommandQueue final : public NamedObject<ID3D12CommandQueue> {
 public:
  static HRESULT Create(Device& device, const D3D12_COMMAND_QUEUE_DESC& desc,
                        ComPtr<CommandQueue>* queue);

  explicit CommandQueue(Device& device);

  void UpdateTileMappings(ID3D12Resource* resource, UINT region_count,
                          const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                          const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                          UINT range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                          const UINT* heap_range_starts, const UINT* range_tile_counts,
                          D3D12_TILE_MAPPING_FLAGS flags) override;
  void ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) override;
  HRESULT Signal(ID3D12Fence* fence, UINT64 value) override;

  Device& device() const { return *device_; }

  // A submission that its caller has filled.
  void Execute(std::unique_ptr<Submission> submission);
  // Shows the frame after all that was executed before. Both have to stay until the queue is
  // drained.
  void Present(WindowImages& window, Image& frame, FrameChange change);
  // Waits for all that was given to the queue before.
  void Drain();

  std::unique_ptr<Submission> BeginSubmission();  // null without memory
  // For the queue's thread.
  void Submit(std::unique_ptr<Submission> submission, VkSemaphore wait = VK_NULL_HANDLE,
              VkSemaphore signal = VK_NULL_HANDLE);

 private:
  struct List {
    ComPtr<CommandAllocator> allocator;
    const CommandStream* stream = nullptr;
  };
  struct Task {
    List list;
    TileMapping mapping;
    std::unique_ptr<Submission> filled;
    WindowImages* window = nullptr;
    Image* frame = nullptr;
    FrameChange change{};
    ComPtr<Fence> fence;
    UINT64 value = 0;
  };
  // What follows when the driver is done.
  struct Completion {
    std::unique_ptr<Submission> submission;
    ComPtr<CommandAllocator> allocator;
    ComPtr<Fence> fence;
    UINT64 value = 0;
    bool ends_task = false;
  };

  ~CommandQueue() override;

  void Push(Task task);
  void Refuse(const char* reason);
  void Lose(VkResult reason);
  void ReplayTasks();
  void Run(Task& task);
  void InitializeNewMemory();
  void CompleteSubmissions();
  void Push(Completion completion);

  ComPtr<Device> device_;

  RankedMutex<std::mutex> mutex_{83, "a command queue's"};  // of all below
  std::condition_variable task_added_;
  std::condition_variable completion_added_;
  std::condition_variable task_ended_;
  RingQueue<Task> tasks_;
  RingQueue<Completion> completions_;
  std::vector<std::unique_ptr<Submission>> free_submissions_;
  uint64_t given_tasks_ = 0;
  uint64_t ended_tasks_ = 0;
  bool is_ending_ = false;

  std::thread replay_thread_;
  std::thread completion_thread_;
};

}  // namespace platform::graphics
