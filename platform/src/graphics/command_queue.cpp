/*
 * Takes the calls of a D3D12 queue as tasks, which a replay thread runs in the order given and
 * turns into driver submissions. What it submits goes on as completions to a second thread, which
 * waits for the driver, ends the allocator's execution, signals the fence and keeps the submission
 * for reuse. Both queues are first in, first out, so a fence is signalled only after the work
 * given before it. One mutex guards the queues, the counters and the free submissions, and is
 * released during replay and driver waits. After an error the device is removed: remaining tasks
 * do no work but still pass through both threads, so that Drain returns.
 */
#include "command_queue.h"

#include <pthread.h>

#include "device.h"
#include "diagnostics.h"
#include "replay.h"
#include "resource.h"
#include "window_images.h"

namespace platform::graphics {

HRESULT CommandQueue::Create(Device& device, const D3D12_COMMAND_QUEUE_DESC& desc,
                             ComPtr<CommandQueue>* queue) {
  if (desc.Type != D3D12_COMMAND_LIST_TYPE_DIRECT) return E_INVALIDARG;
  // The host gives nobody precedence over the whole system.
  if (desc.Priority >= D3D12_COMMAND_QUEUE_PRIORITY_GLOBAL_REALTIME) return E_ACCESSDENIED;
  *queue = Make<CommandQueue>(device);
  return S_OK;
}

CommandQueue::CommandQueue(Device& device) : device_(&device) {
  // The threads start in the body because they use the mutex, the queues and the counters at once,
  // and by then all of these are constructed.
  replay_thread_ = std::thread([this] { ReplayTasks(); });
  completion_thread_ = std::thread([this] { CompleteSubmissions(); });
  // Linux allows a thread name 15 characters and its terminator. Both names have exactly 15, and a
  // longer one would be rejected.
  pthread_setname_np(replay_thread_.native_handle(), "Graphics replay");
  pthread_setname_np(completion_thread_.native_handle(), "Graphics fences");
}

CommandQueue::~CommandQueue() {
  // This has to come before is_ending_ is set. Otherwise the completion thread could find its
  // queue empty and leave while the replay thread still had completions to add.
  Drain();
  {
    const std::lock_guard lock(mutex_);
    // Set under the mutex so that a thread between testing its condition and going to sleep cannot
    // miss the wake-up.
    is_ending_ = true;
  }
  task_added_.notify_all();
  completion_added_.notify_all();
  replay_thread_.join();
  completion_thread_.join();
}

void CommandQueue::UpdateTileMappings(ID3D12Resource* resource, UINT region_count,
                                      const D3D12_TILED_RESOURCE_COORDINATE* region_starts,
                                      const D3D12_TILE_REGION_SIZE* region_sizes, ID3D12Heap* heap,
                                      UINT range_count, const D3D12_TILE_RANGE_FLAGS* range_flags,
                                      const UINT* heap_range_starts, const UINT* range_tile_counts,
                                      D3D12_TILE_MAPPING_FLAGS) {
  TileMapping mapping;
  if (resource) mapping.buffer = static_cast<Resource*>(resource)->buffer();
  if (heap) mapping.tiles = static_cast<TileHeap*>(heap)->tiles();
  // Tested before the size is read below, since the buffer is null when there is no resource.
  if (!mapping.buffer || !mapping.buffer->is_reserved()) {
    return Refuse("tiles are mapped to what is no reserved buffer");
  }
  // Without sizes a region is one tile; without starts, too, the whole buffer.
  const auto all_tiles =
      static_cast<UINT>(mapping.buffer->size() / D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES);
  std::vector<TileRun> regions;
  UINT tile_count = 0;
  for (UINT i = 0; i < region_count; ++i) {
    // With 64 KiB tiles a buffer of 1 MiB has 16 of them. A region without start and size covers
    // all 16, while two starts without sizes make two regions of one tile each.
    const UINT count = region_sizes ? region_sizes[i].NumTiles : region_starts ? 1 : all_tiles;
    regions.push_back({region_starts ? region_starts[i].X : 0, count});
    tile_count += count;
  }
  std::vector<TileRun> ranges;
  // A range without a count takes the tiles of all regions together: regions of 4 and 12 tiles are
  // matched by one range of 16.
  for (UINT i = 0; i < range_count; ++i) {
    ranges.push_back({heap_range_starts ? heap_range_starts[i] : 0,
                      range_tile_counts ? range_tile_counts[i] : tile_count,
                      range_flags && range_flags[i] == D3D12_TILE_RANGE_FLAG_NULL});
  }
  if (!mapping.Pair(regions, ranges)) {
    return Refuse("mapped tiles are outside their buffer or heap, or differ in their number");
  }
  Push(Task{.mapping = std::move(mapping)});
}

void CommandQueue::ExecuteCommandLists(UINT count, ID3D12CommandList* const* lists) {
  if (FAILED(device_->GetDeviceRemovedReason())) return;
  // The cast goes down through the interfaces and keeps a null pointer null, so the result can be
  // tested.
  const auto list_at = [lists](UINT i) {
    return static_cast<CommandList*>(static_cast<ID3D12GraphicsCommandList*>(lists[i]));
  };
  // All lists are tested before the first is pushed. If the third of three is still open, none of
  // them runs.
  for (UINT i = 0; i < count; ++i) {
    if (!list_at(i) || !list_at(i)->recorded()) {
      return Refuse("a command list is executed that is open or has an error");
    }
  }
  for (UINT i = 0; i < count; ++i) {
    List list{list_at(i)->allocator(), list_at(i)->recorded()};
    // Counted before the push. In the other order the completion thread could end the execution
    // first and take the unsigned count below zero.
    list.allocator->BeginExecution();
    Push(Task{.list = std::move(list)});
  }
}

HRESULT CommandQueue::Signal(ID3D12Fence* fence, UINT64 value) {
  if (!fence) return E_INVALIDARG;
  if (FAILED(device_->GetDeviceRemovedReason())) return DXGI_ERROR_DEVICE_REMOVED;
  // The fence is not touched here. Its value travels through both threads and is signalled behind
  // all earlier submissions.
  Push(Task{.fence = static_cast<Fence*>(fence), .value = value});
  return S_OK;
}

void CommandQueue::Execute(std::unique_ptr<Submission> submission) {
  Push(Task{.filled = std::move(submission)});
}

void CommandQueue::Present(WindowImages& window, Image& frame, FrameChange change) {
  Push(Task{.window = &window, .frame = &frame, .change = change});
}

void CommandQueue::Drain() {
  std::unique_lock lock(mutex_);
  // The target is read once, under the lock: with 7 tasks given and 5 ended it waits for the
  // seventh and ignores later ones. Called from within a task, this would wait for that very task
  // and never return.
  task_ended_.wait(lock, [this, last = given_tasks_] { return ended_tasks_ >= last; });
}

void CommandQueue::Push(Task task) {
  {
    const std::lock_guard lock(mutex_);
    tasks_.push_back(std::move(task));
    ++given_tasks_;
  }
  task_added_.notify_one();
}

// Calls without a result have no other way to fail.
void CommandQueue::Refuse(const char* reason) {
  Explain(reason);
  // The device is lost before the empty task is pushed, because the completion thread looks for
  // the loss when that task ends.
  device_->Lose(DXGI_ERROR_INVALID_CALL);
  Push(Task());  // when it ends, the fences are finished
}

void CommandQueue::Lose(VkResult reason) {
  device_->Lose(reason == VK_ERROR_DEVICE_LOST ? DXGI_ERROR_DEVICE_HUNG
                                               : DXGI_ERROR_DRIVER_INTERNAL_ERROR);
}

void CommandQueue::Push(Completion completion) {
  {
    const std::lock_guard lock(mutex_);
    completions_.push_back(std::move(completion));
  }
  completion_added_.notify_one();
}

void CommandQueue::ReplayTasks() {
  while (true) {
    std::unique_lock lock(mutex_);
    task_added_.wait(lock, [this] { return is_ending_ || !tasks_.empty(); });
    // Ending alone does not stop the loop: tasks still in the queue are run first.
    if (tasks_.empty()) return;
    Task task = tasks_.TakeFront();
    lock.unlock();
    // Runs without the mutex, so callers can go on pushing. BeginSubmission and Submit also lock
    // it themselves.
    Run(task);
    // Pushed even if Run gave up early, or Drain would wait forever. It stands behind the task's
    // own submissions, so allocator and fence wait for them.
    Push(Completion{.allocator = std::move(task.list.allocator),
                    .fence = std::move(task.fence),
                    .value = task.value,
                    .ends_task = true});
  }
}

void CommandQueue::Run(Task& task) {
  if (FAILED(device_->GetDeviceRemovedReason())) return;
  if (task.filled) return Submit(std::move(task.filled));
  InitializeNewMemory();
  if (task.window) return task.window->Show(*task.frame, task.change);
  if (const TileMapping& mapping = task.mapping; !mapping.binds.empty()) {
    const VkResult result = device_->vulkan().BindSparse(mapping.buffer->handle(), mapping.binds);
    if (result != VK_SUCCESS) Lose(result);
  }
  // Tasks that only map tiles, signal a fence or follow a refusal end here.
  if (!task.list.stream) return;
  std::unique_ptr<Submission> submission = BeginSubmission();
  if (!submission) return;
  if (!Replay(*device_, *submission).Run(*task.list.stream)) {
    device_->Lose(DXGI_ERROR_DRIVER_INTERNAL_ERROR);
  }
  Submit(std::move(submission));
}

// The device's other queues wait until it is submitted: their commands may use it too.
void CommandQueue::InitializeNewMemory() {
  const auto lock = device_->LockNewMemory();
  const std::vector<NewMemory> made = device_->TakeNewMemory();
  if (made.empty()) return;
  std::unique_ptr<Submission> submission = BeginSubmission();
  if (!submission) return;
  // The qualifier is needed because the member function hides the free function of the same name.
  if (!graphics::InitializeNewMemory(*device_, *submission, made)) {
    device_->Lose(DXGI_ERROR_DRIVER_INTERNAL_ERROR);
  }
  Submit(std::move(submission));
}

std::unique_ptr<Submission> CommandQueue::BeginSubmission() {
  std::unique_ptr<Submission> submission;
  {
    const std::lock_guard lock(mutex_);
    if (!free_submissions_.empty()) {
      submission = std::move(free_submissions_.back());
      free_submissions_.pop_back();
    }
  }
  if (!submission) submission = Submission::Create(*device_);
  // New and reused submissions are both begun here. A caller that gets null need not report it, as
  // the device is already lost.
  if (!submission || submission->Begin() != VK_SUCCESS) {
    device_->Lose(DXGI_ERROR_DRIVER_INTERNAL_ERROR);
    return nullptr;
  }
  return submission;
}

void CommandQueue::Submit(std::unique_ptr<Submission> submission, VkSemaphore wait,
                          VkSemaphore signal) {
  const VkResult result = submission->Submit(wait, signal);
  if (result != VK_SUCCESS) return Lose(result);
  // This completion does not end the task: one task may submit twice, for new memory and for its
  // list.
  Push(Completion{.submission = std::move(submission)});
}

void CommandQueue::CompleteSubmissions() {
  while (true) {
    std::unique_lock lock(mutex_);
    completion_added_.wait(lock, [this] { return is_ending_ || !completions_.empty(); });
    if (completions_.empty()) return;
    Completion completion = completions_.TakeFront();
    lock.unlock();

    bool is_usable = true;
    if (completion.submission && completion.submission->Finish() != VK_SUCCESS) {
      device_->Lose(DXGI_ERROR_DEVICE_HUNG);
      // A submission the driver did not finish is not reused but destroyed with its completion.
      is_usable = false;
    }
    // Whoever waits for the fence may reset the allocator.
    if (completion.allocator) completion.allocator->EndExecution();
    if (completion.fence) completion.fence->Signal(completion.value);

    lock.lock();
    if (completion.submission && is_usable) {
      free_submissions_.push_back(std::move(completion.submission));
    }
    if (!completion.ends_task) continue;
    ++ended_tasks_;
    task_ended_.notify_all();
    // Fences are finished only when no given task is left, so none is still on its way to signal
    // one.
    const bool is_idle = ended_tasks_ == given_tasks_;
    lock.unlock();
    if (is_idle && FAILED(device_->GetDeviceRemovedReason())) device_->FinishFences();
  }
}

}  // namespace platform::graphics
