/*
 * Connects guest audio clients to host drivers. Each client has a slot, a driver and a semaphore
 * that counts the frames it may still render. The worker waits on the semaphores, takes one count
 * and runs that client's guest callback. A frame that comes in through SubmitFrame goes to the
 * slot's driver, which releases the semaphore once it has finished with the frame, and so the
 * cycle goes on. The global mutex guards the slots, but drivers are made and destroyed, and
 * callbacks run, without it being taken for them here.
 */
#include "zub/audio/audio_system.h"

#include <algorithm>
#include <utility>

#include "platform/guest_code.h"
#include "worker.h"
#include "xma/xma_decoder.h"
#include "zub/core/flags.h"
#include "zub/core/global_mutex.h"
#include "zub/core/log.h"
#include "zub/guest/function_dispatcher.h"
#include "zub/memory/memory.h"

ZUB_FLAG_INT32(audio_maxqframes, 8, "Audio",
               "Max buffered audio frames (range 4-64). Lower reduces latency but may cause "
               "stuttering.")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::audio {
namespace {

// Restore refuses a stream that does not begin with this value.
constexpr uint32_t kSaveMagic = 0x58415544;
// Limits a turn of the worker that has nothing to do. Its loop looks for the platform's end only
// between turns.
constexpr int64_t kIdleLogMs = 500;

}  // namespace

// The queue length is held to the range from 4 to 64: a flag of 2 gives 4 and one of 100 gives 64.
// A negative flag becomes a huge unsigned number and gives 64.
AudioSystem::AudioSystem(runtime::FunctionDispatcher* function_dispatcher)
    : function_dispatcher_(function_dispatcher),
      queued_frames_(std::clamp<uint32_t>(FLAGS(audio_maxqframes), 4, 64)),
      xma_decoder_(std::make_unique<XmaDecoder>(function_dispatcher->memory())),
      worker_(std::make_unique<Worker>()) {
  for (auto& semaphore : client_semaphores_) {
    // Begins at zero, so that the worker is not signaled for a slot before StartClient releases
    // its frames.
    semaphore = thread::Semaphore::Create(0, queued_frames_);
  }
}

AudioSystem::~AudioSystem() { AudioSystem::Shutdown(); }

X_STATUS AudioSystem::Setup(system::KernelState* kernel_state) {
  // The decoder comes before the worker, whose callbacks may need it.
  if (const X_STATUS status = xma_decoder_->Setup(kernel_state)) return status;
  return worker_->Start(kernel_state, "Audio Worker", [this] { WorkerThreadMain(); });
}

// The worker goes first: the clients that it calls use the decoder.
void AudioSystem::Shutdown() {
  worker_->Stop();
  xma_decoder_->Shutdown();
  for (uint32_t index = 0; index < kMaxClients; ++index) UnregisterClient(index);
}

system::IXmaDecoder* AudioSystem::xma_decoder() { return xma_decoder_.get(); }

// The callback does not get `callback_arg` itself but the guest address of a big-endian cell that
// holds it. The cell belongs to the slot once the client has started; on failure it is freed here.
X_STATUS AudioSystem::RegisterClient(uint32_t callback, uint32_t callback_arg,
                                     const std::function<void(uint32_t index)>& announce) {
  ZUB_DEBUG(Apu, "AudioSystem::RegisterClient: callback={:08X} callback_arg={:08X}", callback,
            callback_arg);
  memory::Memory& memory = *function_dispatcher_->memory();
  const uint32_t wrapped_arg = memory.AllocKernelMemory(sizeof(be_u32));
  if (!wrapped_arg) return X_STATUS_NO_MEMORY;
  *memory.TranslateVirtual<be_u32>(wrapped_arg) = callback_arg;

  // This stays the answer when all slots are taken.
  X_STATUS status = X_STATUS_UNSUCCESSFUL;
  const uint32_t index = TakeFreeSlot();
  if (index < kMaxClients) {
    ZUB_DEBUG(Apu, "AudioSystem::RegisterClient: using client index={} queued_frames={}", index,
              queued_frames_);
    status = StartClient(index, {callback, callback_arg, wrapped_arg}, announce);
  }
  if (XFailed(status)) memory.FreeKernelMemory(wrapped_arg);
  return status;
}

void AudioSystem::UnregisterClient(uint32_t index) {
  function_dispatcher_->memory()->FreeKernelMemory(StopClient(index));
}

// Reserves a slot, or returns kMaxClients when there is none. Until StartClient fills it, the slot
// is taken but has no driver, so SubmitFrame and StopClient pass it over.
uint32_t AudioSystem::TakeFreeSlot() {
  const GlobalLock lock = AcquireGlobalMutex();
  uint32_t index = 0;
  while (index < kMaxClients && clients_[index].is_taken) ++index;
  if (index < kMaxClients) clients_[index].is_taken = true;
  return index;
}

X_STATUS AudioSystem::StartClient(uint32_t index, AudioClient client,
                                  const std::function<void(uint32_t index)>& announce) {
  thread::Semaphore* const semaphore = client_semaphores_[index].get();
  // Made before the lock is taken, so that opening a device does not hold up the other users of
  // the global mutex.
  const X_STATUS status = CreateDriver(semaphore, &client.driver);
  const GlobalLock lock = AcquireGlobalMutex();
  // A failed start also gives the reserved slot back.
  client.is_taken = clients_[index].is_taken = XSucceeded(status);
  if (XFailed(status)) return status;
  clients_[index] = std::move(client);
  if (announce) announce(index);
  // Comes last: the client must be in its slot and announced before its first callback. With a
  // queue of 8, eight callbacks are now due.
  semaphore->Release(queued_frames_, nullptr);
  return X_STATUS_SUCCESS;
}

// Returns the address of the argument's cell, which the caller must free or keep, or 0 for a bad
// index or a slot without a driver.
uint32_t AudioSystem::StopClient(uint32_t index) {
  GlobalLock lock = AcquireGlobalMutex();
  if (index >= kMaxClients || !clients_[index].driver) return 0;
  // The slot stays taken while the lock is released, so no new client can move in before the
  // semaphore is empty. Its driver and callback are already gone from the table.
  AudioClient client = std::exchange(clients_[index], {.is_taken = true});
  lock.unlock();

  // Goes before the semaphore is emptied, since a living driver could release it again.
  client.driver.reset();
  // Empties the semaphore: the slot's next client begins with frames of its own.
  while (thread::Wait(client_semaphores_[index].get(), false, 0) ==
         thread::WaitOutcome::kSignaled) {
  }
  lock.lock();
  clients_[index].is_taken = false;
  return client.wrapped_callback_arg;
}

void AudioSystem::SubmitFrame(uint32_t index, uint32_t samples) {
  // Held throughout, so that StopClient cannot take the driver away during the call.
  const GlobalLock lock = AcquireGlobalMutex();
  if (submitted_frames_.Next()) {
    ZUB_DEBUG(Apu, "AudioSystem::SubmitFrame called: index={} samples_ptr={:08X}", index, samples);
  }
  AudioDriver* const driver = index < kMaxClients ? clients_[index].driver.get() : nullptr;
  if (!driver || !samples) return;
  driver->SubmitFrame(*function_dispatcher_->memory()->TranslateVirtual<AudioFrame>(samples),
                      samples);
}

// One turn of the worker: at most one callback.
void AudioSystem::WorkerThreadMain() {
  std::array<thread::WaitHandle*, kMaxClients + 1> handles;
  std::ranges::transform(client_semaphores_, handles.begin(), [](auto& s) { return s.get(); });
  // Sits behind the semaphores, at index kMaxClients. Its signal matches no branch below and just
  // ends the turn, so that the worker can see that it is to pause.
  handles.back() = worker_->wake_event();

  const auto [outcome, index] = thread::WaitForHandleSet(handles, false, true, kIdleLogMs);
  if (outcome == thread::WaitOutcome::kSignaled && index < kMaxClients) {
    CallClient(static_cast<uint32_t>(index));
  } else if (outcome == thread::WaitOutcome::kFailed && !platform::IsEnding()) {
    ZUB_WARN(Apu, "AudioWorker: WaitAny failed");
  } else if (outcome == thread::WaitOutcome::kTimedOut && dispatched_callbacks_.count() < 5 &&
             FLAGS(log_noisy)) {
    ZUB_DEBUG(Apu, "AudioWorker: WaitAny timed out (no semaphore signals)");
  }
}

void AudioSystem::CallClient(uint32_t index) {
  // The slot is copied under the lock, which is released before guest code runs for an unknown
  // time.
  GlobalLock lock = AcquireGlobalMutex();
  const uint32_t callback = clients_[index].callback;
  const uint64_t argument = clients_[index].wrapped_callback_arg;
  lock.unlock();
  // StopClient may have emptied the slot after the semaphore was signaled.
  if (!callback) {
    ZUB_DEBUG(Apu, "AudioWorker: semaphore signaled for client {} but callback is 0", index);
    return;
  }

  const bool is_logged = dispatched_callbacks_.Next();
  if (is_logged) {
    ZUB_DEBUG(Apu, "AudioWorker: dispatching callback {:08X} with arg {:08X} for client {}",
              callback, argument, index);
  }
  function_dispatcher_->ExecuteWithArgs(system::XThread::Current()->thread_state(), callback,
                                        &argument, 1);
  if (is_logged) ZUB_DEBUG(Apu, "AudioWorker: callback returned for client {}", index);
}

void AudioSystem::Pause() {
  // Returns when no callback is under way, so none runs while the decoder is being paused.
  worker_->Pause();
  xma_decoder_->Pause();
}

void AudioSystem::Resume() {
  worker_->Resume();
  xma_decoder_->Resume();
}

bool AudioSystem::Save(stream::ByteStream* stream) {
  // Covers both passes over the slots, so the count matches the records that follow. Each record
  // has four words: two clients make 2 + 2 * 4 = 10 words with the magic and the count.
  const GlobalLock lock = AcquireGlobalMutex();
  stream->Write(kSaveMagic);
  stream->Write(static_cast<uint32_t>(
      std::ranges::count_if(clients_, [](const AudioClient& c) { return c.driver != nullptr; })));
  for (uint32_t index = 0; index < kMaxClients; ++index) {
    const AudioClient& client = clients_[index];
    if (!client.driver) continue;
    stream->Write(index);
    stream->Write(client.callback);
    stream->Write(client.callback_arg);
    stream->Write(client.wrapped_callback_arg);
  }
  return stream->ok();
}

// The clients' wrapped arguments are restored with guest memory, at the same addresses.
bool AudioSystem::Restore(stream::ByteStream* stream) {
  if (stream->Read<uint32_t>() != kSaveMagic) {
    ZUB_ERROR(Apu, "AudioSystem::Restore - Invalid magic value!");
    return false;
  }
  for (uint32_t count = stream->Read<uint32_t>(); count; --count) {
    const auto index = stream->Read<uint32_t>();
    // Braces evaluate from left to right, so the reads follow the order in which Save wrote.
    AudioClient client{stream->Read<uint32_t>(), stream->Read<uint32_t>(),
                       stream->Read<uint32_t>()};
    if (!stream->ok() || index >= kMaxClients) return false;
    const uint32_t old_argument = StopClient(index);
    // When the addresses are equal, the old cell is the very one that the restored client will
    // use, so it must not be freed.
    if (old_argument != client.wrapped_callback_arg) {
      function_dispatcher_->memory()->FreeKernelMemory(old_argument);
    }
    // Nobody is told of the index here. The client starts with a full queue's worth of callbacks,
    // whatever was pending when it was saved.
    if (const X_STATUS status = StartClient(index, std::move(client)); XFailed(status)) {
      ZUB_ERROR(Apu, "AudioSystem::Restore - Call to CreateDriver failed with status {:08X}",
                status);
      return false;
    }
  }
  return stream->ok();
}

}  // namespace zub::audio
