// The worker, its jobs and the ring.

#include "zub/graphics/command_processor.h"

#include <cstring>

#include "gpu_thread.h"
#include "packet_reader.h"
#include "zub/core/byte_stream.h"
#include "zub/core/log.h"
#include "zub/graphics/flags.h"
#include "zub/graphics/graphics_system.h"
#include "zub/memory/memory.h"

ZUB_FLAG_BOOL(clear_memory_page_state, true, "GPU",
              "Refresh page-valid state from GPU-written memory at frame end. Disable for minor "
              "CPU overhead reduction, but may break memory coherency.");
ZUB_FLAG_BOOL(occlusion_query_enable, true, "GPU", "Enable host occlusion query handling");
ZUB_FLAG_STRING(readback_resolve, "none", "GPU",
                "Controls CPU readback of render-to-texture resolve results.\n"
                " none: Disable readback (default)\n"
                " fast: Read previous frame (delayed, copy every frame)\n"
                " some: Read previous frame (delayed, copy on cache miss)\n"
                " full: Immediate sync readback (accurate but stalls)")
    .allowed({"none", "fast", "some", "full"});
ZUB_FLAG_BOOL(readback_resolve_half_pixel_offset, false, "GPU",
              "When draw resolution scaling is active, sample from the center of each scaled block "
              "during resolve readback downscale");
ZUB_FLAG_BOOL(readback_memexport, false, "GPU",
              "Enable CPU readback of shader memexport writes for guest memory coherency (can "
              "reduce correctness issues, but may add GPU/CPU sync cost)");
ZUB_FLAG_BOOL(readback_memexport_fast, true, "GPU",
              "Use fast double-buffered memexport readback when possible, with automatic fallback "
              "to full synchronous readback");
ZUB_FLAG_BOOL(
    async_shader_compilation, true, "GPU",
    "Compile shaders and create pipelines asynchronously in background threads. This reduces "
    "stutter but may cause brief visual artifacts while pipelines are being prepared.");

namespace zub::graphics {
namespace {

// What the guest's library leaves in the register before its first commands.
constexpr uint32_t kNoWriteIndex = 0xBAADF00D;

// More commands usually follow soon, so the worker yields for a while before it sleeps.
constexpr uint32_t kIdleYields = 501;
constexpr int64_t kIdleSleepMillis = 5;
// Used while readbacks are still outstanding, so that they are asked about more often.
constexpr int64_t kUnsettledSleepMillis = 1;

constexpr uint32_t kLargestRingSizeLog2 = 26;  // all of memory

// The mode that the user has chosen; nothing while the flag is untouched.
std::optional<CommandProcessor::ReadbackResolveMode> ReadChosenResolveMode() {
  using enum CommandProcessor::ReadbackResolveMode;
  if (!cvar::IsFlagNonDefault("readback_resolve")) return std::nullopt;
  const std::string mode = cvar::GetFlagString("readback_resolve");
  if (mode == "fast") return kFast;
  if (mode == "some") return kSome;
  return mode == "full" ? kFull : kNone;
}

}  // namespace

CommandProcessor::CommandProcessor(GraphicsSystem* graphics_system,
                                   system::KernelState* kernel_state)
    : memory_(*graphics_system->memory()),
      kernel_state_(*kernel_state),
      graphics_system_(*graphics_system),
      register_file_(graphics_system->register_file()),
      trace_writer_(memory_.physical_membase()),
      memory_reader_(memory_, &trace_writer_,
                     [this](uint32_t address, uint32_t size) { SettleReadbacksIn(address, size); }),
      work_event_(thread::Event::CreateAutoResetEvent(false)),
      resume_event_(thread::Event::CreateAutoResetEvent(false)) {}

CommandProcessor::~CommandProcessor() = default;

// The flag is set before the thread starts, or RunWorker could find it false and leave at once. On
// failure worker_ is empty again, which CallOnWorker and Pause take as having no worker.
bool CommandProcessor::Initialize() {
  gamma_ramps_ = GammaRamps::Linear();
  worker_running_ = true;
  worker_ = std::make_unique<GpuThread>(kernel_state_, "GPU Commands", [this] { RunWorker(); });
  if (worker_->Start()) return true;
  worker_.reset();
  return false;
}

// The flag must fall first: Resume then frees a worker that rests in a pause, the event wakes one
// that sleeps, and both find that they should end.
void CommandProcessor::StopWorker() {
  StopTracing();
  worker_running_ = false;
  Resume();
  work_event_->Set();
  // The worker's last jobs may still ask which thread is the worker, so that is forgotten after its
  // end.
  if (worker_) thread::Wait(worker_->end(), false);
  worker_.reset();
}

void CommandProcessor::PostToWorker(std::function<void()> job) {
  std::unique_lock lock(jobs_mutex_);
  // On the worker itself a job runs at once, but only when none is waiting; otherwise it would
  // overtake them. The lock is released before the call because the job may post another.
  if (jobs_.empty() && worker_ && worker_->IsCurrent()) {
    lock.unlock();
    job();
    return;
  }
  jobs_.push_back(std::move(job));
  // Follows jobs_ under the lock, so the worker can ask for jobs without taking it.
  has_jobs_ = true;
  lock.unlock();
  work_event_->Set();
}

// Returns when the job is done or the worker has ended. While paused the job runs on the calling
// thread, since the worker would not reach it before Resume. With no worker the job is dropped.
void CommandProcessor::CallOnWorker(std::function<void()> job) {
  if (!worker_) return;
  if (paused_ || worker_->IsCurrent()) {
    job();
    return;
  }
  // Shared with the job: the wait may end because the worker did, and the event must not vanish
  // while the job can still set it.
  const std::shared_ptr<thread::Event> done = thread::Event::CreateManualResetEvent(false);
  PostToWorker([job = std::move(job), done] {
    job();
    done->Set();
  });
  WaitForWorker(*done);
}

// Stops the worker inside a job, so that later jobs and packets wait until Resume. The exchange
// makes a second call do nothing.
void CommandProcessor::Pause() {
  if (!worker_ || paused_.exchange(true)) return;
  const std::shared_ptr<thread::Event> resting = thread::Event::CreateManualResetEvent(false);
  PostToWorker([this, resting] {
    SettleReadbacks();
    resting->Set();
    thread::Wait(resume_event_.get(), false);
  });
  WaitForWorker(*resting);
}

void CommandProcessor::Resume() {
  // Only a real pause may set the event. It resets itself only when a wait takes it, so a needless
  // set would stay and end the next pause at once.
  if (paused_.exchange(false)) resume_event_->Set();
}

// Waits for the worker's end as well, because a worker that has ended sets no more events. Needs
// worker_ to exist.
void CommandProcessor::WaitForWorker(thread::Event& event) const {
  thread::WaitHandle* const event_or_end[] = {&event, worker_->end()};
  thread::WaitForHandleSet(event_or_end, false, false);
}

void CommandProcessor::ConfigureRingBuffer(uint32_t guest_address, uint32_t size_log2) {
  ring_.base = guest_address;
  // The size is in bytes: a log2 of 12 gives 8 << 12 = 32768, or 8192 words. A log2 above the
  // limit gives 0, for which ExecutePrimaryBuffer runs no packets and logs an error.
  ring_.size = size_log2 <= kLargestRingSizeLog2 ? 8u << size_log2 : 0;
  ring_.read_index = 0;
}

void CommandProcessor::ConfigureReadPointerWriteBack(uint32_t guest_address,
                                                     uint32_t block_size_log2) {
  ring_.write_back_address = guest_address;
  // The remainder keeps the shift below 32, where it is defined. A log2 of 6 gives 64 bytes, or 16
  // words.
  ring_.write_back_block_size = (1u << block_size_log2 % 32) / sizeof(uint32_t);
}

void CommandProcessor::SetRingWritePointer(uint32_t write_index) {
  // Stored before the event is set, so that the woken worker finds the new index.
  ring_.write_index = write_index;
  work_event_->Set();
}

bool CommandProcessor::SaveRingState(stream::ByteStream* stream) {
  for (const std::atomic<uint32_t>* field : ring_.SavedFields()) stream->Write(field->load());
  return stream->ok();
}

bool CommandProcessor::RestoreRingState(stream::ByteStream* stream) {
  for (std::atomic<uint32_t>* field : ring_.SavedFields()) *field = stream->Read<uint32_t>();
  return stream->ok();
}

void CommandProcessor::SetDesiredSwapPostEffect(SwapPostEffect effect) {
  // A repeated choice posts no job. The desired effect changes at once, while swap_post_effect_
  // changes only when the worker comes to the job.
  if (desired_swap_post_effect_.exchange(effect) == effect) return;
  PostToWorker([this, effect] { swap_post_effect_ = effect; });
}

bool CommandProcessor::SetupContext() { return true; }

void CommandProcessor::TeardownContext() {}

void CommandProcessor::OnBeforeWait() { trace_writer_.Flush(); }

// The context is set up, used and torn down on this one thread. Jobs run before each look at the
// ring, and not between the packets of one stretch.
void CommandProcessor::RunWorker() {
  if (!SetupContext()) AbortWithFatalError("Unable to setup command processor internal state");
  while (worker_running_) {
    RunJobs();
    // Read once, so that the stretch executed, the new read index and the value written back agree
    // even if the guest moves the index meanwhile.
    const uint32_t write_index = ring_.write_index;
    if (!HasPackets(write_index)) {
      WaitForWork();
      continue;
    }
    ExecutePrimaryBuffer(ring_.read_index, write_index);
    // Moves on even when a packet failed, so a broken stretch is not executed again and again.
    ring_.read_index = write_index;
    if (const uint32_t address = ring_.write_back_address) {
      const uint32_t big_endian = ByteSwap(write_index);
      WritePhysical(address, &big_endian, sizeof(big_endian));
    }
  }
  TeardownContext();
}

void CommandProcessor::RunJobs() {
  while (has_jobs_) {
    std::unique_lock lock(jobs_mutex_);
    // Only the worker takes jobs out, so one that has_jobs_ announced is still there. It is moved
    // out and run without the lock, which lets it post further jobs.
    const std::function<void()> job = std::move(jobs_.front());
    jobs_.pop_front();
    has_jobs_ = !jobs_.empty();
    lock.unlock();
    job();
  }
}

bool CommandProcessor::HasPackets(uint32_t write_index) const {
  return write_index != kNoWriteIndex && write_index != ring_.read_index;
}

// Yields in rounds 0 to 500 and sleeps from round 501 on. The count starts anew with each call, so
// any work brings back the quick answers. Readbacks are tried in each round, and the timeouts keep
// that going when nobody sets the event.
void CommandProcessor::WaitForWork() {
  OnBeforeWait();
  for (uint64_t round = 0; worker_running_ && !has_jobs_ && !HasPackets(ring_.write_index);
       ++round) {
    const bool is_settled = TrySettleReadbacks();
    if (round < kIdleYields) {
      thread::YieldThread();
    } else {
      thread::Wait(work_event_.get(), true, is_settled ? kIdleSleepMillis : kUnsettledSleepMillis);
    }
  }
  OnAfterWait();
}

void CommandProcessor::ExecutePrimaryBuffer(uint32_t read_index, uint32_t write_index) {
  const uint32_t base = ring_.base;
  TracePassStart();
  // The index counts words of four bytes. The sum is masked and the base's upper bits are put
  // back, so a carry cannot change them.
  trace_writer_.WritePrimaryBufferStart((base & ~xenos::kPhysicalAddressMask) |
                                        ((base + read_index * 4) & xenos::kPhysicalAddressMask));
  const std::optional<pm4::Payload> ring = PhysicalWords(base, ring_.size / sizeof(be_u32));
  bool executed = false;
  if (ring && !ring->empty()) {
    PacketReader reader(base & xenos::kPhysicalAddressMask, *ring, read_index, write_index);
    executed = ExecutePackets(reader);
  }
  if (!executed) ZUB_ERROR(Gpu, "**** PRIMARY RINGBUFFER: Failed to execute packet.");
  // Runs after a failure too, and the trace still gets the end that belongs to its start.
  AfterPrimaryBuffer();
  trace_writer_.WritePrimaryBufferEnd();
}

CommandProcessor::ReadbackResolveMode CommandProcessor::ParseReadbackResolveMode(bool legacy) {
  // The user's choice goes first, even over the legacy flag; that one only decides between kFast
  // and kNone when nothing was chosen.
  return chosen_resolve_mode_.Get(ReadChosenResolveMode)
      .value_or(legacy ? ReadbackResolveMode::kFast : ReadbackResolveMode::kNone);
}

bool CommandProcessor::ShouldReadbackMemexport(bool legacy) {
  // Here the order is the other way round: a legacy flag that has been changed overrides the newer
  // one.
  const bool legacy_is_set = legacy_memexport_flag_is_set_.Get(
      [this] { return cvar::IsFlagNonDefault(legacy_memexport_flag_name_); });
  return legacy_is_set ? legacy : FLAGS(readback_memexport);
}

}  // namespace zub::graphics
