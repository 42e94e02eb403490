// The kernel state: its block in guest memory, the title's executable, asynchronous requests, and
// saving.

#include <fstream>

#include "empty_image.h"
#include "kernel_fixture.h"
#include "title_data.h"
#include "zub/core/clock.h"
#include "zub/image/executable_format.h"
#include "zub/system/file_object.h"
#include "zub/system/notify_listener.h"
#include "zub/system/symbolic_link.h"

namespace zub::test {
namespace {

using system::MakeObject;
using system::object_ref;
using system::UserModule;
using system::XEvent;
using system::XThread;

// Negative times are relative and count units of 100 nanoseconds, so this is a limit of ten
// seconds from the call on.
constexpr int64_t kTenSeconds = -100'000'000;

class KernelStateTest : public KernelTest {
 protected:
  // A folder for the title's files, and memory for its image.
  void PrepareTitle() {
    // The tests write to the image's addresses themselves, and the loader they install maps
    // nothing, so the range has to be committed first. The assertion leaves just this function,
    // which is why callers wrap it in ASSERT_NO_FATAL_FAILURE.
    ASSERT_TRUE(memory.HeapForAddress(GuestKernel::kImageBase)
                    ->AllocFixed(GuestKernel::kImageBase, 0x10000, 0x10000,
                                 memory::kMemoryAllocationReserveCommit,
                                 memory::kMemoryProtectReadWrite));
    // The host folder "disk" is what the guest sees as "game:", so files are written under one
    // name and opened under the other.
    guest.MountGame("disk", true);
  }
};

TEST_F(KernelStateTest, TheGuestFindsTheKernelsRecords) {
  const uint8_t* block = reinterpret_cast<uint8_t*>(kernel->kernel_block());
  // Guest memory is big-endian, so words are converted on reading.
  const auto word = [&](size_t offset) { return LoadBig<uint32_t>(block + offset); };
  const uint32_t address = kernel->kernel_block_address();
  // The tags are four characters without a terminating zero, hence the explicit length.
  EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(block) + 0x18, 4), "Thrd");
  EXPECT_EQ(std::string_view(reinterpret_cast<const char*>(block) + 0x114, 4), "ObSl");
  EXPECT_EQ(word(0x118), 0x01000000u);
  // A list head that points to itself is an empty list. The value depends on where the block lies,
  // so it is computed from the block's address.
  EXPECT_EQ(word(0x120), address + 0x120);
  EXPECT_EQ(word(0x134), 127u);
  EXPECT_EQ(word(0x18C), address + 0x18C);
  EXPECT_EQ(word(0x1A0), 6u);
  EXPECT_EQ(word(0x1A4), 0x4000u);
  EXPECT_EQ(word(0x1B4), 0x00800001u);
  EXPECT_EQ(word(0x200), 0x02050906u);
  EXPECT_EQ(word(0x218), 0x7FFFFFFFu);
  EXPECT_EQ(word(0x254), 0x01000000u);
  EXPECT_EQ(word(0x258), 1u);
}

TEST_F(KernelStateTest, AtDispatchLevelAThreadHasItsOwnProcessType) {
  // The processor record belongs to a guest thread, so the calls have to be made on one.
  guest.Run([&] {
    const auto processor = guest.At<KPCR>(XThread::Current()->kpcr_address());
    uint8_t level_before;
    guest.Call("KfRaiseIrql", 1);
    // Entering raises the level from 1 to 2 and hands out the old one, which has to be given back
    // on leaving. Raising it to 1 first shows that leaving restores that level and does not simply
    // go to 0.
    kernel->EnterGuestDispatchLevel(level_before);
    EXPECT_EQ(processor->irql, 2);
    guest.Call("KeSetCurrentProcessType", 7);
    EXPECT_EQ(guest.Call("KeGetCurrentProcessType"), 7u);
    kernel->LeaveGuestDispatchLevel(level_before);
    EXPECT_EQ(processor->irql, 1);
    // The type set at dispatch level ends with it, and the thread has its former one again.
    EXPECT_NE(guest.Call("KeGetCurrentProcessType"), 7u);
  });
}

TEST(KernelState, GivesBackWhatItsFibersHold) {
  GuestKernel guest;
  memory::BaseHeap& stacks = *guest.memory.HeapForAddress(0x70000000);
  const uint32_t own = 0x7E000000, borrowed = 0x7E100000;
  // Two stacks that differ in one thing: the second is marked as borrowed, so it belongs to
  // someone other than the fiber.
  for (const uint32_t stack : {own, borrowed}) {
    ASSERT_TRUE(stacks.AllocFixed(stack, 0x10000, 0, memory::kMemoryAllocationReserveCommit,
                                  memory::kMemoryProtectReadWrite));
    guest.kernel_state->StoreFiberRecord(stack, {.host_fiber = thread::HostFiber::Create(
                                                     0, [](void*) {}, nullptr),
                                                 .stack_address = stack,
                                                 .stack_is_borrowed = stack == borrowed});
  }
  // A second record for the same stack, this time without the mark. Removing it just forgets the
  // record; the stack is still there at the end.
  guest.kernel_state->StoreFiberRecord(1, {.stack_address = borrowed});
  guest.kernel_state->RemoveFiberRecord(1);
  EXPECT_FALSE(guest.kernel_state->FindFiberRecord(1));
  EXPECT_EQ(guest.kernel_state->FindFiberRecord(own)->stack_address, own);

  // Ending the kernel state frees the stacks that its fibers own. A region state of 0 means free,
  // so the first must be gone and the borrowed one must remain.
  guest.kernel_state.reset();
  for (const uint32_t stack : {own, borrowed}) {
    memory::HeapRegionInfo region = {};
    stacks.QueryRegionInfo(stack, &region);
    EXPECT_EQ(region.state != 0, stack == borrowed);
  }
}

TEST_F(KernelStateTest, SlotsAreOfferedInFoursWithoutTheFirst) {
  // The guest address of the process record; the reference below is the same record as the host
  // sees it.
  const uint32_t process = kernel->kernel_block_address() +
                           static_cast<uint32_t>(offsetof(GuestKernelBlock, title_process));
  const KPROCESS& title = kernel->kernel_block()->title_process;
  const struct {
    uint32_t slot_count;
    uint16_t bytes;
    uint32_t free_slots;
  } cases[] = {{5, 32, 7}, {1, 16, 3}, {300, 1200, 255}, {0, 0, 0}};
  for (const auto& [slot_count, bytes, free_slots] : cases) {
    kernel->SetupProcessTlsSlots(process, slot_count, 0x1234);
    uint32_t count = 0;
    // Each free slot is one set bit, so the number of bits is the number of slots on offer.
    for (const be_u32& word : title.tls_free_slots) count += std::popcount(word.value());
    EXPECT_EQ(count, free_slots) << slot_count;
    EXPECT_EQ(title.tls_slot_bytes, bytes);
  }
}

// An image whose header says what the kernel asks for.
struct Image : EmptyImage {
  Image(bool is_library, uint32_t entry) : is_library(is_library), entry(entry) {
    using namespace runtime::executable;
    // Two of the values are offsets into this same header, where the thread-local data (0x60) and
    // the execution information (0x70) are described. The stack size is odd on purpose, to show
    // the rounding.
    const struct {
      uint32_t key, value;
    } fields[] = {{kTls, 0x60}, {kDefaultStackSize, 0x12345}, {kExecutionInformation, 0x70}};
    // The last word of the header says how many fields follow; each is a key and a value of 4
    // bytes, directly behind it.
    StoreBig<uint32_t>(&bytes[sizeof(Header) - 4], std::size(fields));
    for (size_t i = 0; i < std::size(fields); ++i) {
      StoreBig<uint32_t>(&bytes[sizeof(Header) + 8 * i], fields[i].key);
      StoreBig<uint32_t>(&bytes[sizeof(Header) + 8 * i + 4], fields[i].value);
    }
    // Five slots, and static data that begins at the image base, followed by its two sizes.
    const uint32_t tls[] = {5, GuestKernel::kImageBase, 12, 8};
    for (size_t i = 0; i < 4; ++i) StoreBig<uint32_t>(&bytes[0x60 + 4 * i], tls[i]);
    // The title's id, 12 bytes into the execution information at 0x70.
    StoreBig<uint32_t>(&bytes[0x7C], 0x4156081C);
  }

  bool IsExecutable() const override { return !is_library; }
  bool IsLibrary() const override { return is_library; }
  uint32_t entry_point() const override { return entry; }
  uint32_t base_address() const override {
    return is_library ? 0x88000000 : GuestKernel::kImageBase;
  }
  uint32_t image_size() const override { return GuestKernel::kImageSize; }
  // The library alone has a code section; its address is where the functions of a recompiled
  // library are expected.
  const runtime::PeSection* FindPeSection(std::string_view name) const override {
    return is_library && name == text.name ? &text : nullptr;
  }
  // Resources go by the title's id in hexadecimal. Without title data it answers false, though the
  // outputs are written all the same.
  bool FindResource(std::string_view name, uint32_t* out_address,
                    uint32_t* out_size) const override {
    *out_address = title_data;
    *out_size = 0x1000;
    return name == "4156081C" && title_data;
  }
  // The span points into the image, so it is good for as long as the image lives.
  std::span<const uint8_t> header() const override { return bytes; }

  const bool is_library;
  const uint32_t entry;
  const runtime::PeSection text = {".text", 0x88010000, 0x1000, 0};
  uint8_t bytes[0x90] = {};
  uint32_t title_data = 0;
};

// A library's entry point that refuses to be loaded while its record says so.
uint32_t last_reason;
bool accept_load;

// The second argument says why it is called, 1 for loading and 0 for unloading, and the result
// says whether the library agrees.
void LibraryMain(PPCContext& ctx, uint8_t*) {
  last_reason = ctx.r4.u32;
  ctx.r3.u64 = accept_load;
}

// Register 13 holds the thread's processor record, which leads to its thread-local block. The word
// at 4 is a copy of the one at image base + 4.
void ReadStaticData(PPCContext& ctx, uint8_t* base) {
  const KPCR& kpcr = At<KPCR>(base, ctx.r13.u32);
  ctx.r3.u64 = At<be_u32>(base, kpcr.tls_block + 4);
}

TEST_F(KernelStateTest, TheExecutableSetsTheTitleUp) {
  ASSERT_NO_FATAL_FAILURE(PrepareTitle());
  std::ofstream("disk/5-qx4MP_demo.xex") << "image";
  std::ofstream("disk/library.dll") << "image";
  const uint32_t entry = Place(ReadStaticData);
  const uint32_t library_entry = Place(LibraryMain);
  const uint32_t title_data = memory.AllocKernelMemory(0x1000);
  TitleData({{{3, 1}, TextTable({{0x8000, "Demo"}})}})
      .copy(memory.TranslateVirtual<char>(title_data), 0x1000);
  // No executable is loaded yet, so there is no title data to open.
  EXPECT_FALSE(kernel->OpenTitleXdbf().is_valid());
  // Stands in for the real loader and goes by the ending of the path, so that one function serves
  // the executable and the library.
  guest.load_image = [&](std::string_view path, std::unique_ptr<runtime::GuestImage>* out_image) {
    const bool is_library = path.ends_with("dll");
    auto image = std::make_unique<Image>(is_library, is_library ? library_entry : entry);
    image->title_data = title_data;
    *out_image = std::move(image);
    return X_STATUS_SUCCESS;
  };
  // The second word of the static data's template. It must be written before the main thread
  // starts, which gets its own copy.
  StoreBig<uint32_t>(memory.TranslateVirtual(GuestKernel::kImageBase + 4), 0xDA7A);

  auto module = MakeObject<UserModule>(kernel);
  ASSERT_EQ(module->LoadFromFile("game:\\5-qx4MP_demo.xex"), X_STATUS_SUCCESS);
  const object_ref<XThread> main = kernel->StartModule(module);
  ASSERT_TRUE(main);
  EXPECT_TRUE(main->thread_name().starts_with("Main XThread ("));
  // The entry point returns what it read from its static data, so this exit status shows that the
  // template was copied.
  EXPECT_EQ(Join(main), 0xDA7Au);
  uint32_t value;
  // The header's 5 slots are rounded up to 8, so 7 is the last valid index.
  EXPECT_TRUE(main->ReadTlsSlot(7, &value));
  EXPECT_FALSE(main->ReadTlsSlot(8, &value));
  EXPECT_EQ(kernel->GetTitleId(), 0x4156081Cu);
  EXPECT_EQ(kernel->OpenTitleXdbf().TitleName(), "Demo");
  // 0x12345 rounded up to whole pages of 0x1000.
  EXPECT_EQ(kernel->kernel_block()->title_process.default_stack_size, 0x13000u);
  const auto variable = [&](uint16_t ordinal) {
    return memory.TranslateVirtual<char>(
        static_cast<uint32_t>(guest.export_tables.FindByOrdinal("xboxkrnl.exe", ordinal)->value));
  };
  // The first text names default_mp.xex in quotation marks, whatever the file is called; the
  // second keeps the path that was loaded.
  EXPECT_STREQ(variable(430), "\"default_mp.xex\"");
  EXPECT_STREQ(variable(431), "game:\\5-qx4MP_demo.xex");
  EXPECT_EQ(LoadBig<uint32_t>(variable(403)), module->record_address());
  // An empty name stands for the executable.
  EXPECT_EQ(kernel->FindModule(""), module);
  EXPECT_FALSE(kernel->FindModule("Kernel32.DLL"));

  // A bare name stands for a file beside the executable; whoever refuses to start is not loaded.
  guest.Run([&] {
    // The entry point is asked and says no, so loading fails and the module is not left in the
    // list.
    accept_load = false;
    EXPECT_FALSE(kernel->LoadUserModule("library.dll", true));
    EXPECT_FALSE(kernel->FindModule("library.dll"));
    accept_load = true;
    const auto library = kernel->LoadUserModule("library.dll", true);
    ASSERT_TRUE(library);
    EXPECT_EQ(last_reason, 1u);
    // Loading again gives the same module and not a second copy.
    EXPECT_EQ(kernel->LoadUserModule("library.dll", true), library);
    // Neither the ending, the case nor the way to the file matters for finding it.
    for (const char* name : {"library", "LIBRARY.dll", "\\Device\\Disk\\library.dll"}) {
      EXPECT_EQ(kernel->FindModule(name), library) << name;
    }
    // One call is enough although the library was loaded twice. The entry point is told with 0.
    kernel->UnloadUserModule(library, true);
    EXPECT_EQ(last_reason, 0u);
    EXPECT_FALSE(kernel->FindModule("library"));
  });
}

TEST_F(KernelStateTest, RecompiledLibrariesBringTheirFunctions) {
  ASSERT_NO_FATAL_FAILURE(PrepareTitle());
  std::ofstream("disk/library.dll") << "image";
  std::ofstream("disk/broken.dll") << "image";
  guest.load_image = [&](std::string_view, std::unique_ptr<runtime::GuestImage>* out_image) {
    *out_image = std::make_unique<Image>(true, 0);
    return X_STATUS_SUCCESS;
  };
  // The registered path differs from the loaded one in case, and the next one also in its slash;
  // both mean the same file. The first registration wins, so the missing library named by the
  // second does no harm.
  kernel->RegisterRecompiledModule("library", "game:\\Library.dll", GUEST_LIBRARY);
  kernel->RegisterRecompiledModule("other", "game:/library.DLL", "/no/such/library.so");  // taken
  kernel->RegisterRecompiledModule("broken", "game:\\broken.dll", "/no/such/library.so");

  // The image itself loads, but its host library does not exist, and that makes the whole load
  // fail.
  EXPECT_FALSE(kernel->LoadUserModule("game:\\broken.dll", false));
  // The second round shows that unloading left the addresses free to be filled again.
  for (int i = 0; i < 2; ++i) {
    const auto library = kernel->LoadUserModule("game:\\library.dll", false);
    ASSERT_TRUE(library);
    // The start address is the beginning of the image's code section. The function there gets 70
    // and returns 77, so it was the library's own code that ran.
    EXPECT_EQ(Join(Start(0x88010000, 70)), 77u);
    kernel->UnloadUserModule(library, false);
    EXPECT_FALSE(guest.dispatcher.FindHostFunction(0x88010000));
  }
}

TEST_F(KernelStateTest, RequestsAreCompletedAtOnceOrInTurn) {
  ASSERT_NO_FATAL_FAILURE(PrepareTitle());
  std::ofstream("disk/title.xex") << "image";
  guest.load_image = [&](std::string_view, std::unique_ptr<runtime::GuestImage>* out_image) {
    *out_image = std::make_unique<Image>(false, 0);
    return X_STATUS_SUCCESS;
  };
  auto module = MakeObject<UserModule>(kernel);
  ASSERT_EQ(module->LoadFromFile("game:\\title.xex"), X_STATUS_SUCCESS);
  kernel->SetExecutableModule(module);

  uint32_t addresses[2];
  MappedPtr<XOVERLAPPED> requests[2];
  object_ref<XEvent> events[2];
  for (int i = 0; i < 2; ++i) {
    requests[i] = guest.New<XOVERLAPPED>();
    addresses[i] = requests[i].guest_address();
    events[i] = MakeObject<XEvent>(kernel);
    // The events start unsignaled and reset themselves when a wait succeeds, so each wait below
    // stands for one completion.
    events[i]->SetupNew(false, false);
    requests[i]->event = events[i]->handle();
  }
  // Completes on the calling thread: the record is filled in by the time the call returns, and the
  // event is already set.
  kernel->CompleteOverlappedNow(addresses[0], 5);
  EXPECT_EQ(requests[0]->result, 5u);
  EXPECT_EQ(requests[0]->extended_error, 5u);
  EXPECT_EQ(requests[0]->length, 0xFFFFFFFFu);
  EXPECT_EQ(events[0]->WaitForSignal(0, 0, false, &kTenSeconds), X_STATUS_SUCCESS);

  std::string order;
  const uint64_t begin = thread::TickCountMillis();
  // The three functions run in the order a, b, c, with b filling in the error and the length and
  // giving the result.
  kernel->CompleteOverlappedDeferredEx(
      [&](uint32_t& extended_error, uint32_t& length) {
        order += 'b';
        extended_error = 6;
        length = 7;
        return X_ERROR_NOT_FOUND;
      },
      addresses[0], [&] { order += 'a'; }, [&] { order += 'c'; });
  kernel->CompleteOverlappedDeferred([&] { order += 'd'; }, addresses[1], X_ERROR_SUCCESS);
  // Until its turn comes the request reads as pending. This is checked while the delay is still
  // running.
  EXPECT_EQ(requests[0]->result, X_ERROR_IO_PENDING);
  // Waiting for the second request is enough, since they are completed in turn. The text must not
  // be read before, as it is written while the requests are completed.
  EXPECT_EQ(events[1]->WaitForSignal(0, 0, false, &kTenSeconds), X_STATUS_SUCCESS);
  // Deferred requests are held back for a while, so two of them take about 200 milliseconds.
  EXPECT_GE(thread::TickCountMillis() - begin, 199u);
  EXPECT_EQ(order, "abcd");
  EXPECT_EQ(requests[0]->result, X_ERROR_NOT_FOUND);
  EXPECT_EQ(requests[0]->extended_error, 6u);
  EXPECT_EQ(requests[0]->length, 7u);

  // Requests that are still queued at the end are never completed.
  kernel->CompleteOverlappedDeferred([] {}, addresses[0], 0);
  kernel->CompleteOverlappedDeferred([] { FAIL(); }, addresses[1], 0);
}

class SnapshotTest : public KernelStateTest {
 protected:
  // Takes a snapshot of the objects and of the memory that their records lie in, and ends them all.
  void SetUp() override {
    const auto event = MakeObject<XEvent>(kernel);
    event->SetupNew(false, true);
    const auto semaphore = MakeObject<system::XSemaphore>(kernel);
    semaphore->SetupNew(3, 9);
    const auto mutant = MakeObject<system::XMutant>(kernel);
    mutant->SetupNew(false);
    const auto link = MakeObject<system::XSymbolicLink>(kernel);
    link->SetupNew("game:", "\\Device\\Disk");
    const auto listener = MakeObject<system::XNotifyListener>(kernel);
    listener->SetupNew(1 << 5, 0);
    // The listener takes areas by bit, and 0x0A000001 shifted right by 25 is 5, the bit in its
    // mask.
    listener->PostNotification(0x0A000001, 3);
    // Suspended, the thread stays where it is while the snapshot is taken.
    const auto thread = Start(GuestKernel::kRunBody, 0, system::kCreateSuspended);
    thread->AssignName("Sleeper");
    thread_id = thread->thread_id();

    TakeSnapshot();
    // The numbers are written down while the objects exist; they are how a test finds them after
    // restoring.
    handles = {event->handle(), semaphore->handle(), mutant->handle(),
               link->handle(),  listener->handle(),  thread->handle()};
    EndAll();
  }

  void TakeSnapshot() {
    // Room for the largest expected snapshot, cut down afterwards to what was written. Its exact
    // size matters, since a test counts places from the end.
    bytes.resize(1 << 20);
    stream::ByteStream memory_writer(memory_bytes.data(), memory_bytes.size());
    ASSERT_TRUE(memory.Save(&memory_writer));
    stream::ByteStream writer(bytes.data(), bytes.size());
    ASSERT_TRUE(kernel->Save(&writer));
    bytes.resize(writer.offset());
  }

  void EndAll() {
    // Threads are ended before the objects are dropped, as they may still use them.
    kernel->TerminateTitle();
    kernel->object_table()->DropGuestObjects();
  }

  // Has to come before the kernel's own restoring, which looks for the objects' records in guest
  // memory.
  void RestoreMemory() {
    stream::ByteStream reader(memory_bytes.data(), memory_bytes.size());
    ASSERT_TRUE(memory.Restore(&reader));
  }
  // A size below the full one gives a snapshot that breaks off early.
  bool Restore(size_t size) {
    stream::ByteStream reader(bytes.data(), size);
    return kernel->Restore(&reader);
  }

  std::vector<uint8_t> memory_bytes = std::vector<uint8_t>(64 << 20);
  std::vector<uint8_t> bytes;
  std::vector<uint32_t> handles;
  uint32_t thread_id;
};

TEST_F(SnapshotTest, ObjectsComeBackUnderTheirHandles) {
  RestoreMemory();
  ASSERT_TRUE(Restore(bytes.size()));
  auto* table = kernel->object_table();
  uint32_t type, state;
  table->ObjectRefForHandle<XEvent>(handles[0])->QueryState(&type, &state);
  EXPECT_EQ(type, 1u);
  EXPECT_EQ(state, 1u);
  int32_t count;
  // 3 and 6 make 9, the highest count allowed, so this succeeds only if the count and the limit
  // both came back.
  EXPECT_TRUE(table->ObjectRefForHandle<system::XSemaphore>(handles[1])->Release(6, &count));
  EXPECT_EQ(count, 3);
  EXPECT_EQ(table->ObjectRefForHandle<system::XMutant>(handles[2])->Release(0, false, false),
            X_STATUS_MUTANT_NOT_OWNED);
  EXPECT_EQ(table->ObjectRefForHandle<system::XSymbolicLink>(handles[3])->path(), "game:");
  uint32_t id, data;
  const auto listener = table->ObjectRefForHandle<system::XNotifyListener>(handles[4]);
  // The notification that was waiting is still there, and the listener is signaled because of it.
  EXPECT_EQ(listener->WaitForSignal(0, 0, false, &kTenSeconds), X_STATUS_SUCCESS);
  EXPECT_TRUE(listener->TakeNotification(&id, &data));
  EXPECT_EQ(data, 3u);
  const auto thread = table->ObjectRefForHandle<XThread>(handles[5]);
  ASSERT_TRUE(thread);
  EXPECT_TRUE(thread->thread_name().starts_with("Sleeper"));
  EXPECT_EQ(kernel->FindThreadById(thread_id), thread);
  // New threads are numbered on from the restored ones, so no id is given out twice.
  EXPECT_GT(MakeObject<XThread>(kernel, XThread::StartOptions{})->thread_id(), thread_id);
}

TEST_F(SnapshotTest, FilesAndModulesAreOpenedAgain) {
  ASSERT_NO_FATAL_FAILURE(PrepareTitle());
  std::ofstream("disk/library.dll") << "image";
  guest.load_image = [](std::string_view, std::unique_ptr<runtime::GuestImage>* out_image) {
    *out_image = std::make_unique<Image>(true, 0);
    return X_STATUS_SUCCESS;
  };
  std::unique_ptr<filesystem::File> opened;
  ASSERT_EQ(guest.file_system.OpenFile(
                nullptr, "game:\\library.dll", filesystem::FileDisposition::kOpen,
                filesystem::FileAccess::kGenericRead, false, true, &opened, nullptr),
            X_STATUS_SUCCESS);
  auto file = MakeObject<system::XFile>(kernel, std::move(opened), true);
  // Neither 0 nor the end of the 5 bytes in the file, so a position that was not saved would show.
  file->SetPosition(3);
  auto library = kernel->LoadUserModule("game:\\library.dll", false);
  ASSERT_TRUE(library);
  handles = {file->handle(), library->handle()};
  TakeSnapshot();
  // The test's own references are given up too, so nothing of the old objects is left when the
  // others come back.
  kernel->UnloadUserModule(std::move(library), false);
  file.reset();
  EndAll();

  RestoreMemory();
  ASSERT_TRUE(Restore(bytes.size()));
  file = kernel->object_table()->ObjectRefForHandle<system::XFile>(handles[0]);
  ASSERT_TRUE(file);
  EXPECT_EQ(file->Position(), 3u);
  EXPECT_EQ(file->GetInfo().size, 5u);
  EXPECT_TRUE(file->is_synchronous());
  // The restored module is found under its path, so this hands it out again instead of loading
  // another.
  EXPECT_EQ(kernel->LoadUserModule("game:\\library.dll", false)->handle(), handles[1]);
}

TEST_F(SnapshotTest, BadOnesLeaveTheKernelWhole) {
  const auto object_count = [&] { return kernel->object_table()->CollectAllObjects().size(); };
  const size_t host_objects = object_count();
  // The guest's records are not in memory.
  EXPECT_FALSE(Restore(bytes.size()));
  EXPECT_EQ(object_count(), host_objects);

  // Between the counts of the handles and the last object, without the registers.
  std::vector<size_t> places = {4, 1000};
  // 8 + 4 * 0x4000 is 65544, where the part behind the handle tables begins. Steps of 5 move
  // through the fields at changing offsets within their words.
  const size_t threads = 8 + 4 * 0x4000;
  for (size_t i = 0; i < 120; i += 5) places.push_back(threads + i);
  // Starts at 1, because the full size is not a broken snapshot and lies beyond the last byte.
  for (size_t i = 1; i < 200; i += 5) places.push_back(bytes.size() - i);
  bool cut_off = false;
  for (const size_t place : places) {
    RestoreMemory();
    // Alternates between a snapshot that ends at the place and one with a wrong byte there.
    cut_off = !cut_off;
    if (cut_off) {
      EXPECT_FALSE(Restore(place)) << place;
    } else {
      const uint8_t saved = std::exchange(bytes[place], 0xFF);
      // The answer is not checked, since 0xFF may still be a valid value at that place. What
      // counts is that the attempt ends and can be cleaned up.
      Restore(bytes.size());
      // Put back, so that damage does not add up from place to place.
      bytes[place] = saved;
    }
    EndAll();
  }
  EXPECT_EQ(object_count(), host_objects);
}

}  // namespace
}  // namespace zub::test
