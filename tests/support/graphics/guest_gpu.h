// The console's GPU on the real device, without a window, for tests and benchmarks. It is driven by
// packets, or by calls on its command thread.
//
// Flags are read when it is made. All of physical memory below kFirstPacket is the caller's.
#pragma once

#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <vector>

#include "../guest_kernel.h"
#include "zub/graphics/d3d12/command_processor.h"
#include "zub/graphics/d3d12/graphics_system.h"
#include "zub/graphics/d3d12/shared_memory.h"
#include "zub/graphics/packets.h"
#include "zub/ui/d3d12/d3d12_util.h"

namespace zub::test {

class GuestGpu {
 public:
  static constexpr uint32_t kFirstPacket = 0x18000000;

  GuestGpu() {
    Require(XSucceeded(system.SetupPresentation(nullptr)), "presenter");
    Require(XSucceeded(system.SetupGuestGpu(&kernel.dispatcher, kernel.kernel_state.get())), "GPU");
    Run([] {});
  }

  graphics::d3d12::D3D12CommandProcessor& processor() {
    return static_cast<graphics::d3d12::D3D12CommandProcessor&>(*system.command_processor());
  }

  // Runs the job on the command thread, and returns when it is done.
  void Run(std::function<void()> job) { processor().CallOnWorker(std::move(job)); }

  // Memory, as the CPU sees it

  template <class T = uint8_t>
  T* At(uint32_t address) {
    return reinterpret_cast<T*>(kernel.memory.HostAddressOfPhysical(address));
  }
  // Writes to memory, and tells the GPU's caches as a guest's write would.
  template <class Items>
  void Write(uint32_t address, const Items& items) {
    const std::span bytes = std::as_bytes(std::span(items));
    std::memcpy(At(address), bytes.data(), bytes.size());
    kernel.memory.ReportWrite(address, static_cast<uint32_t>(bytes.size()));
  }

  // Read the GPU's copy of memory, or another of its buffers that is in the state of a copy source.
  // Both wait for the GPU.
  template <class T = uint8_t>
  std::vector<T> Download(uint32_t address, size_t count) {
    std::vector<T> items;
    Run([&] {
      processor().BeginSubmission(false);
      auto& memory = processor().shared_memory();
      Require(memory.EnsureRangeUploaded(address, static_cast<uint32_t>(count * sizeof(T))),
              "upload");
      memory.TransitionBuffer(D3D12_RESOURCE_STATE_COPY_SOURCE);
      items = Download<T>(memory.buffer(), address, count);
    });
    return items;
  }
  template <class T = uint8_t>
  std::vector<T> Download(ID3D12Resource* buffer, uint64_t offset, size_t count) {
    std::vector<T> items(count);
    Run([&] {
      const size_t size = count * sizeof(T);
      const auto copy = ui::d3d12::util::CreateReadbackBuffer(processor().provider(), size);
      processor().BeginSubmission(false);
      processor().recorder().FlushQueuedBarriers();
      processor().recorder().list().CopyBufferRegion(copy.Get(), 0, buffer, offset, size);
      void* mapping = nullptr;
      Require(processor().AwaitAllSubmissions() && SUCCEEDED(copy->Map(0, nullptr, &mapping)),
              "download");
      std::memcpy(items.data(), mapping, size);
    });
    return items;
  }

  // Packets, which wait for Execute

  // A register, or several: a number, a float, a structure of fields or an array of them.
  template <class T>
  void Set(uint32_t first_register, const T& value) {
    std::array<uint32_t, sizeof(T) / 4> words;
    static_assert(sizeof words == sizeof value);
    std::memcpy(words.data(), &value, sizeof value);
    packets.emplace_back(graphics::reg::ToWord(graphics::pm4::Type0Header{
        .first_register = first_register, .count_minus_1 = words.size() - 1}));
    packets.insert(packets.end(), words.begin(), words.end());
  }
  template <class Fields>
  void Set(const Fields& fields) {
    Set(Fields::kIndex, fields);
  }
  void Send(graphics::pm4::Opcode opcode, const std::vector<uint32_t>& payload) {
    graphics::pm4::Type3Header header{};
    header.opcode = opcode;
    header.count_minus_1 = static_cast<uint32_t>(payload.size() - 1);
    header.type = graphics::pm4::PacketType::kOperation;
    packets.emplace_back(graphics::reg::ToWord(header));
    packets.insert(packets.end(), payload.begin(), payload.end());
  }
  // Executes the packets. The submission stays open.
  void Execute() {
    Write(kFirstPacket, packets);
    const auto count = static_cast<uint32_t>(packets.size());
    packets.clear();
    Run([&] { Require(processor().ExecutePacket(kFirstPacket, count), "packets"); });
  }

  GuestKernel kernel;
  graphics::d3d12::D3D12GraphicsSystem system;
  std::vector<be_u32> packets;
};

}  // namespace zub::test
