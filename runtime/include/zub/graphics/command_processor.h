// The GPU's front end: a thread, "GPU Commands", that executes the guest's ring of packets.
//
// Packets change the register file and guest memory here; shaders, draws and swaps go to the back
// end that derives from this class. The packets are the guest's and are not trusted: one that is
// short, unknown or reaches outside of memory fails, and takes the rest of its buffer with it.
//
// Everything runs on that thread, unless it says otherwise.
//
// What has no caller here is there for other titles and tools: docs/rooms.md lists it.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "platform/ranked_mutex.h"
#include "zub/core/flag_memo.h"
#include "zub/core/threading.h"
#include "zub/graphics/gamma_ramps.h"
#include "zub/graphics/guest_memory_reader.h"
#include "zub/graphics/packets.h"
#include "zub/graphics/register_file.h"
#include "zub/graphics/trace_writer.h"

namespace zub::memory {
class Memory;
}
namespace zub::stream {
class ByteStream;
}
namespace zub::system {
class KernelState;
}

namespace zub::graphics {

class GpuThread;
class GraphicsSystem;
class PacketReader;
class Shader;

class CommandProcessor {
 public:
  enum class SwapPostEffect : uint32_t { kNone, kFxaa, kFxaaExtreme };
  enum class ReadbackResolveMode : uint32_t { kNone, kFast, kSome, kFull };

  virtual ~CommandProcessor();

  // Any thread: the worker's life.

  virtual bool Initialize();
  // Returns when the worker has torn the back end down and ended.
  virtual void StopWorker();
  void PostToWorker(std::function<void()> job);
  // Returns when the job has run, or the worker has ended. While the worker is paused, the job runs
  // on the calling thread.
  void CallOnWorker(std::function<void()> job);
  // Returns when the worker rests, between two passes over the ring.
  void Pause();
  void Resume();

  // Any thread: the ring. Indices count words.

  void ConfigureRingBuffer(uint32_t guest_address, uint32_t size_log2);
  void ConfigureReadPointerWriteBack(uint32_t guest_address, uint32_t block_size_log2);
  void SetRingWritePointer(uint32_t write_index);
  bool SaveRingState(stream::ByteStream* stream);
  bool RestoreRingState(stream::ByteStream* stream);

  // Any thread.

  // Guests can ask for the number of vertical blanks and swaps.
  void IncrementProgressCounter() { ++progress_counter_; }
  void SetDesiredSwapPostEffect(SwapPostEffect effect);
  // Called when another renderer owns the window: swaps are counted from then on, not shown.
  void SuppressPresent() { present_suppressed_ = true; }

  // Traces the frame that follows the next swap.
  virtual void RequestFrameTrace(const std::filesystem::path& folder);
  // Traces everything from the next pass over the ring on.
  virtual void BeginTracing(const std::filesystem::path& folder);
  virtual void StopTracing();

  // What the graphics system posts to the worker.

  virtual void ResetCachedState() {}
  virtual void InvalidateSharedMemory() {}
  virtual void OpenShaderStorage(const std::filesystem::path& /*cache_root*/, uint32_t /*title_id*/,
                                 bool /*blocking*/) {}

  // What plays a trace back.

  // False when a packet failed.
  bool ExecutePacket(uint32_t guest_address, uint32_t word_count);
  void RestoreRegisters(uint32_t first_index, std::span<const uint32_t> values,
                        bool through_write_register);
  void RestoreGammaRamp(const GammaRamps& ramps, uint32_t next_component);
  virtual void OnTracePlaybackMemoryWritten(uint32_t physical_start, uint32_t length) = 0;
  virtual void LoadEdramSnapshot(const void* snapshot) = 0;

  // Takes any index: registers behind the register file keep what was written, too.
  uint32_t GetRegisterValue(uint32_t index) const;

  Shader* active_vertex_shader() const { return active_vertex_shader_; }
  Shader* active_pixel_shader() const { return active_pixel_shader_; }

 protected:
  CommandProcessor(GraphicsSystem* graphics_system, system::KernelState* kernel_state);

  // The back end.

  // The worker's first and last deeds. Without a context the process ends.
  virtual bool SetupContext() = 0;
  virtual void TeardownContext() = 0;

  // Finds or makes the shader with this microcode. May answer null.
  virtual Shader* RegisterGuestShader(xenos::ShaderType type, uint32_t guest_address,
                                      std::span<const be_u32> microcode) = 0;
  // `index_buffer` is null for a draw without one. False when nothing was drawn.
  virtual bool IssueDraw(xenos::PrimitiveType primitive_type, uint32_t index_count,
                         const IndexBufferInfo* index_buffer, bool major_mode_explicit) = 0;
  virtual bool IssueCopy() = 0;
  virtual void IssueSwap(uint32_t front_buffer_address, uint32_t width, uint32_t height) = 0;
  // Called in place of IssueSwap while another renderer owns the window.
  virtual void OnSwapSuppressed() {}

  virtual void WriteRegister(uint32_t index, uint32_t value);
  // Calls WriteRegister for each value. Every run of registers in a packet comes this way.
  virtual void WriteRegisterBlock(uint32_t first_index, std::span<const be_u32> values);
  virtual void OnGammaTableWritten() {}
  virtual void OnGammaPwlWritten() {}
  virtual void MakeCoherent();

  // Called around the times in which the worker has nothing to do, or waits for the guest.
  virtual void OnBeforeWait();
  virtual void OnAfterWait() {}
  virtual void AfterPrimaryBuffer() {}

  // The begin or end of an occlusion query; the payload has a word at least. This version makes the
  // counts up.
  virtual bool ExecutePacketType3_EVENT_WRITE_ZPD(pm4::Payload payload);
  // Back ends may answer queries and bring exports to guest memory later. The first of these brings
  // all that is missing, the second at least what belongs in the range.
  virtual void SettleReadbacks() {}
  virtual void SettleReadbacksIn(uint32_t /*address*/, uint32_t /*size*/) {}
  // Brings the answers and exports that are ready, and does not wait: more packets can come. False
  // when some are missing. A guest that sends no packets may be waiting for just these.
  virtual bool TrySettleReadbacks() { return true; }
  virtual void RecordTraceInitialState();
  // Tells whoever keeps a copy of guest memory that a packet has written there.
  virtual void ReportWrite(uint32_t physical_address, uint32_t size);

  // For the back end.

  // The legacy arguments are the values of the back end's own, older flags.
  ReadbackResolveMode ParseReadbackResolveMode(bool legacy);
  bool ShouldReadbackMemexport(bool legacy);

  // The counts of a query, from any address of physical memory. Nothing, after a message, outside
  // of it.
  std::optional<pm4::SampleCounts> ReadSampleCounts(uint32_t address);
  // Writes what no packet has asked to write. Whoever keeps a copy of the range is told. False,
  // after a message, when the range does not end inside of physical memory.
  bool WritePhysical(uint32_t address, const void* data, uint32_t size);

  bool present_suppressed() const { return present_suppressed_; }
  SwapPostEffect swap_post_effect() const { return swap_post_effect_; }
  const GammaRamps& gamma_ramps() const { return gamma_ramps_; }

  memory::Memory& memory_;
  system::KernelState& kernel_state_;
  GraphicsSystem& graphics_system_;
  RegisterFile& register_file_;
  TraceWriter trace_writer_;
  const GuestMemoryReader memory_reader_;
  // The name of the back end's flag that overrides `readback_memexport`.
  std::string_view legacy_memexport_flag_name_;

 private:
  enum class TraceState : uint32_t { kTraceNone, kTraceStreaming, kTraceFrame };

  struct Operation;
  static const std::array<Operation, pm4::kOpcodeCount> kOperations;

  // The ring of commands, which the guest sets up from its own threads.
  struct Ring {
    std::array<std::atomic<uint32_t>*, 6> SavedFields() {
      return {&base, &size, &read_index, &write_back_block_size, &write_back_address, &write_index};
    }

    std::atomic<uint32_t> base{0};
    std::atomic<uint32_t> size{0};  // bytes
    std::atomic<uint32_t> read_index{0};
    std::atomic<uint32_t> write_back_block_size{0};  // words
    std::atomic<uint32_t> write_back_address{0};     // 0: none
    std::atomic<uint32_t> write_index{0};
  };

  // command_processor.cpp
  void WaitForWorker(thread::Event& event) const;
  void RunWorker();
  void RunJobs();
  bool HasPackets(uint32_t write_index) const;
  void WaitForWork();
  void ExecutePrimaryBuffer(uint32_t read_index, uint32_t write_index);

  // packet_execution.cpp
  bool ExecuteIndirectBuffer(uint32_t address, uint32_t word_count);
  bool ExecutePackets(PacketReader& reader);
  bool ExecutePacket(PacketReader& reader);
  bool ExecutePacketType0(PacketReader& reader, pm4::Type0Header header);
  bool ExecutePacketType1(PacketReader& reader, pm4::Type1Header header);
  bool ExecutePacketType2(PacketReader& reader);
  bool ExecutePacketType3(PacketReader& reader, pm4::Type3Header header);
  bool PassesPredicate(pm4::Type3Header header) const;

  // operations.cpp and draw_operations.cpp. Payloads are as long as kOperations demands.
  bool ExecutePacketType3_NOP(pm4::Payload payload);
  bool ExecutePacketType3_REG_RMW(pm4::Payload payload);
  bool ExecutePacketType3_DRAW_INDX(pm4::Payload payload);
  bool ExecutePacketType3_DRAW_INDX_2(pm4::Payload payload);
  bool ExecutePacketType3_VIZ_QUERY(pm4::Payload payload);
  bool ExecutePacketType3_WAIT_FOR_IDLE(pm4::Payload payload);
  bool ExecutePacketType3_IM_LOAD(pm4::Payload payload);
  bool ExecutePacketType3_IM_LOAD_IMMEDIATE(pm4::Payload payload);
  bool ExecutePacketType3_SET_CONSTANT(pm4::Payload payload);
  bool ExecutePacketType3_SET_CONSTANT2(pm4::Payload payload);
  bool ExecutePacketType3_LOAD_ALU_CONSTANT(pm4::Payload payload);
  bool ExecutePacketType3_INDIRECT_BUFFER(pm4::Payload payload);
  bool ExecutePacketType3_WAIT_REG_MEM(pm4::Payload payload);
  bool ExecutePacketType3_COND_WRITE(pm4::Payload payload);
  bool ExecutePacketType3_MEM_WRITE(pm4::Payload payload);
  bool ExecutePacketType3_REG_TO_MEM(pm4::Payload payload);
  bool ExecutePacketType3_EVENT_WRITE(pm4::Payload payload);
  bool ExecutePacketType3_EVENT_WRITE_SHD(pm4::Payload payload);
  bool ExecutePacketType3_EVENT_WRITE_EXT(pm4::Payload payload);
  bool ExecutePacketType3_ME_INIT(pm4::Payload payload);
  bool ExecutePacketType3_INTERRUPT(pm4::Payload payload);
  bool ExecutePacketType3_CONTEXT_UPDATE(pm4::Payload payload);
  bool ExecutePacketType3_SET_BIN_MASK(pm4::Payload payload);
  bool ExecutePacketType3_SET_BIN_MASK_LO(pm4::Payload payload);
  bool ExecutePacketType3_SET_BIN_MASK_HI(pm4::Payload payload);
  bool ExecutePacketType3_SET_BIN_SELECT(pm4::Payload payload);
  bool ExecutePacketType3_SET_BIN_SELECT_LO(pm4::Payload payload);
  bool ExecutePacketType3_SET_BIN_SELECT_HI(pm4::Payload payload);
  bool ExecutePacketType3_SWAP(pm4::Payload payload);
  bool ExecutePacketType3Draw(std::string_view name, pm4::Payload payload);
  Shader* LoadShader(xenos::ShaderType type, uint32_t guest_address, pm4::Payload microcode);
  bool Poll(pm4::Payload payload);
  void WriteEventInitiator(pm4::EventInfo event);

  // packet_memory.cpp. All that packets read from guest memory, apart from packets, and all that
  // they write to it. Nothing and false, after a message, when it is not all there.
  std::optional<pm4::Payload> ReadMemory(uint32_t address, uint32_t count);
  uint32_t ReadWord(pm4::MemoryAddress address);
  bool WriteMemory(uint32_t address, const void* data, uint32_t size);
  void WriteWord(pm4::MemoryAddress address, uint32_t value);
  uint8_t* PhysicalRange(uint32_t address, uint32_t size) const;
  std::optional<pm4::Payload> PhysicalWords(uint32_t address, uint32_t count) const;

  // register_writes.cpp
  void OnRegisterWritten(uint32_t index, uint32_t value);
  void WriteExtendedRegister(uint32_t index, uint32_t value);
  void WriteScratchRegister(uint32_t number, uint32_t value);
  void WriteGammaTableComponent(uint32_t value);
  void WriteGammaTableEntry(uint32_t value);
  void WriteGammaPwlComponent(uint32_t value);
  bool IsGammaComponentEnabled(uint32_t component) const;
  uint32_t GammaEntry(uint32_t entry_count) const;
  void AdvanceGammaEntry(uint32_t entry_count);

  // trace_capture.cpp
  void TracePassStart();
  void TraceSwap();
  void OpenTrace(TraceState kind, std::string_view name);

  std::unique_ptr<GpuThread> worker_;
  std::atomic<bool> worker_running_{true};
  std::unique_ptr<thread::Event> work_event_;
  std::mutex jobs_mutex_;
  std::deque<std::function<void()>> jobs_;
  std::atomic<bool> has_jobs_{false};
  std::atomic<bool> paused_{false};
  std::unique_ptr<thread::Event> resume_event_;

  Ring ring_;
  uint32_t packet_address_ = 0;  // of the header that is being executed
  uint32_t indirect_depth_ = 0;
  bool abandon_indirect_buffers_ = false;
  std::atomic<uint32_t> progress_counter_{0};

  // Predicated packets run when these two have a bit in common.
  uint64_t bin_select_ = UINT32_MAX;
  uint64_t bin_mask_ = UINT32_MAX;
  std::vector<uint32_t> micro_engine_setup_;
  std::unordered_map<uint32_t, uint32_t> extended_registers_;
  Shader* active_vertex_shader_ = nullptr;
  Shader* active_pixel_shader_ = nullptr;

  GammaRamps gamma_ramps_{};
  uint32_t gamma_component_ = 0;  // that the next sequential write fills: red, green, blue
  std::atomic<bool> present_suppressed_{false};
  std::atomic<SwapPostEffect> desired_swap_post_effect_{SwapPostEffect::kNone};
  SwapPostEffect swap_post_effect_ = SwapPostEffect::kNone;

  cvar::FlagMemo<std::optional<ReadbackResolveMode>> chosen_resolve_mode_;
  cvar::FlagMemo<bool> legacy_memexport_flag_is_set_;
  cvar::FlagMemo<std::string> shader_dump_folder_;

  // Held to change the request, and to open or close the file.
  platform::RankedMutex<std::mutex> trace_mutex_{87, "the trace request's"};
  std::atomic<TraceState> trace_state_{TraceState::kTraceNone};
  std::filesystem::path trace_folder_;
};

}  // namespace zub::graphics
