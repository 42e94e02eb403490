/*
 * Tests how guest addresses find their host functions and how calls enter and leave them. Modules
 * claim ranges for code and image, and their functions are kept both in a map and in a table in
 * guest memory. Thunks take addresses from a reserve behind a module's code and go away with the
 * module. The last tests call thunks on a guest thread and check arguments, stack and the
 * registers restored afterwards.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "guest_program.h"
#include "zub/core/endian.h"

namespace zub::runtime {
namespace {

void DoNothing(PPCContext&, uint8_t*) {}

class FunctionDispatcherTest : public testing::Test {
 protected:
  static constexpr uint32_t kCode = 0x88010000;
  static constexpr uint32_t kCodeSize = 0x1000;
  static constexpr uint32_t kImage = 0x88000000;
  static constexpr uint32_t kImageSize = 0x20000;

  FunctionDispatcherTest() { EXPECT_TRUE(program_.loaded()); }

  bool AddLibrary() {
    return dispatcher_.InitializeFunctionTable(kCode, kCodeSize, kImage, kImageSize, false);
  }
  RecompiledFunction TableEntry(uint32_t address) {
    // The table stands directly behind the image. An instruction has 4 bytes and a host pointer 8,
    // so the distance doubles: kCode + 4 is found 8 bytes into the table.
    return *program_.memory.TranslateVirtual<RecompiledFunction>(kImage + kImageSize +
                                                                 2 * (address - kCode));
  }

  test::GuestProgram program_;
  FunctionDispatcher& dispatcher_ = program_.dispatcher;
};

TEST_F(FunctionDispatcherTest, ModulesMayTouchButNotOverlap) {
  ASSERT_TRUE(AddLibrary());
  // A module occupies more than its image and code: the table extends the one and the reserve for
  // thunks the other.
  constexpr uint32_t kImageEnd = kImage + kImageSize + FunctionTableSize(kCodeSize);
  constexpr uint32_t kCodeEnd = kCode + kCodeSize + kThunkReserve;
  const struct {
    uint32_t code;
    uint32_t image;
    // The first two rows each overlap by a single byte, one the end of the table and the other the
    // end of the reserve.
    bool is_entry_point;
  } refused[] = {
      {kCodeEnd + 0x100000, kImageEnd - 1, false},
      {kCodeEnd - 1, 0x8A000000, false},
      {0x8A010000, 0x8A000000, true},  // there is one already
  };
  for (const auto& module : refused) {
    EXPECT_FALSE(dispatcher_.InitializeFunctionTable(module.code, 0x100, module.image, 0x20000,
                                                     module.is_entry_point));
    // A refused module must leave no range behind. For the last row this is the very code it asked
    // for.
    EXPECT_EQ(dispatcher_.ModuleCodeBaseFor(0x8A010000), 0u);
  }
  // Starting exactly at the end of the reserve is allowed, and the byte before still belongs to
  // the first module.
  EXPECT_TRUE(dispatcher_.InitializeFunctionTable(kCodeEnd, 0x100, 0x8A000000, 0x20000, false));
  EXPECT_EQ(dispatcher_.ModuleCodeBaseFor(kCodeEnd - 1), kCode);
  EXPECT_EQ(dispatcher_.ModuleCodeBaseFor(kCodeEnd), kCodeEnd);
}

TEST_F(FunctionDispatcherTest, FunctionsStandInTheMapAndInTheTable) {
  ASSERT_TRUE(AddLibrary());
  // The reserve accepts functions like the code itself, up to its last instruction address.
  constexpr uint32_t kLastThunk = kCode + kCodeSize + kThunkReserve - 4;
  for (const uint32_t address : {kCode, kCode + 4, kLastThunk}) {
    EXPECT_TRUE(dispatcher_.SetFunction(address, DoNothing));
    EXPECT_EQ(dispatcher_.FindHostFunction(address), DoNothing);
    EXPECT_EQ(TableEntry(address), DoNothing);
  }
  EXPECT_EQ(TableEntry(kCode + 8), nullptr);
  // One instruction before the code and one behind the reserve.
  for (const uint32_t address : {kCode - 4, kLastThunk + 4}) {
    EXPECT_FALSE(dispatcher_.SetFunction(address, DoNothing));
    EXPECT_EQ(dispatcher_.FindHostFunction(address), nullptr);
  }
}

TEST_F(FunctionDispatcherTest, ThunksComeFromTheCallersModule) {
  ASSERT_TRUE(AddLibrary());
  // The program's code does not end at an instruction's address.
  EXPECT_EQ(dispatcher_.AllocateThunk(DoNothing, 0), 0x8256CC0Cu);
  // A caller of 0 is served from the program's reserve, as is this address inside the program, so
  // the two thunks are neighbours.
  EXPECT_EQ(dispatcher_.AllocateThunk(DoNothing, 0x820C0000), 0x8256CC10u);
  // This address lies in no module, which gives 0 and no thunk.
  EXPECT_EQ(dispatcher_.AllocateThunk(DoNothing, 0x10000), 0u);

  for (uint32_t i = 0; i < kThunkReserve / 4; ++i) {
    ASSERT_EQ(dispatcher_.AllocateThunk(DoNothing, kCode), kCode + kCodeSize + 4 * i);
  }
  // A used-up reserve gives 0 too, without turning to the program's.
  EXPECT_EQ(dispatcher_.AllocateThunk(DoNothing, kCode), 0u);
}

TEST_F(FunctionDispatcherTest, AModuleTakesItsFunctionsAndThunksAlong) {
  const auto register_functions = [](IModuleRegistrar* registrar) {
    for (uint32_t i = 0; i < 3; ++i) registrar->SetFunction(kCode + 4 * i, DoNothing);
  };
  ASSERT_TRUE(AddLibrary());
  dispatcher_.RegisterModule("library", kCode, register_functions);
  const uint32_t thunk = dispatcher_.AllocateThunk(DoNothing, kCode);
  EXPECT_EQ(dispatcher_.FindHostFunction(kCode + 8), DoNothing);

  // The result is the range of the module's thunks, with the end excluded: one thunk makes 4
  // bytes.
  EXPECT_EQ(dispatcher_.UnregisterModule("library"), std::pair(thunk, thunk + 4));
  EXPECT_EQ(dispatcher_.FindHostFunction(kCode + 8), nullptr);
  EXPECT_EQ(dispatcher_.FindHostFunction(thunk), nullptr);
  EXPECT_EQ(dispatcher_.ModuleCodeBaseFor(kCode), 0u);
  EXPECT_EQ(dispatcher_.UnregisterModule("library"), std::nullopt);
  // The same ranges can be claimed again, so nothing of the module was left.
  EXPECT_TRUE(AddLibrary());

  // Registering a module from within another's registration must end the process. The check does
  // so in a child process, which leaves this one's dispatcher as it is.
  EXPECT_DEATH(
      dispatcher_.RegisterModule("outer", kCode,
                                 [](IModuleRegistrar* registrar) {
                                   static_cast<FunctionDispatcher*>(registrar)->RegisterModule(
                                       "inner", kCode, [](IModuleRegistrar*) {});
                                 }),
      "");
}

TEST_F(FunctionDispatcherTest, ArgumentsBeyondTheEighthStandOnTheStack) {
  // Static, because the callee is a lambda without captures and has no other way to hand its
  // findings out.
  static PPCContext callee_context;
  static uint32_t stack_words[2];
  const uint32_t thunk = dispatcher_.AllocateThunk(
      [](PPCContext& ctx, uint8_t* base) {
        callee_context = ctx;
        // Stack arguments have slots of 8 bytes from 0x50 on. Guest memory is big-endian, so the
        // low half of the ninth is at 0x54 and that of the tenth at 0x5C.
        stack_words[0] = LoadBig<uint32_t>(base + ctx.r1.u32 + 0x54);
        stack_words[1] = LoadBig<uint32_t>(base + ctx.r1.u32 + 0x5C);
        ctx.r3.s64 = -1;
      },
      0);
  test::GuestThread thread(program_);
  const uint64_t stack_pointer = thread.context().r1.u64;
  thread.context().lr = 0x820C0004;
  // The eighth argument and the result use the upper 32 bits, which shows that neither is cut to a
  // word.
  EXPECT_EQ(thread.Call(thunk, {1, 2, 3, 4, 5, 6, 7, uint64_t{8} << 32, 9, 10}), ~uint64_t{0});
  // The context was copied before the callee wrote its result, so r3 still holds the first
  // argument.
  EXPECT_EQ(callee_context.r3.u64, 1u);
  EXPECT_EQ(callee_context.r10.u64, uint64_t{8} << 32);
  EXPECT_THAT(stack_words, testing::ElementsAre(9, 10));
  // The callee runs on a frame 176 bytes further down and with a marker as its return address.
  EXPECT_EQ(callee_context.r1.u64, stack_pointer - 176);
  EXPECT_EQ(callee_context.lr, 0xBCBCBCBCu);

  // No function is registered here. Even then the stack pointer and the return address come back
  // as they were.
  EXPECT_EQ(thread.Call(0x820C0004, {5}), FunctionDispatcher::kNotRegistered);
  EXPECT_EQ(thread.context().r1.u64, stack_pointer);
  EXPECT_EQ(thread.context().lr, 0x820C0004u);
}

TEST_F(FunctionDispatcherTest, InterruptsRunWithoutTheThreadsStorage) {
  static uint32_t tls_block;
  const uint32_t thunk = dispatcher_.AllocateThunk(
      [](PPCContext& ctx, uint8_t* base) { tls_block = LoadBig<uint32_t>(base + ctx.r13.u32); }, 0);
  test::GuestThread thread(program_);
  auto* kpcr = program_.memory.TranslateVirtual<KPCR>(thread.context().r13.u32);
  kpcr->tls_block = 0x1234;
  // Neither 0 nor the thread's value, so the 0 expected below can only come from the callee.
  tls_block = 1;
  thread.context().r8.u64 = 88;
  const uint64_t arguments[] = {1, 2, 3, 4, 5, 6};
  // Six arguments occupy r3 to r8, so r8 holds 6 during the call and must be 88 again afterwards.
  // The callee leaves r3 alone, and the first argument comes back as the result.
  EXPECT_EQ(dispatcher_.ExecuteInterrupt(thread.state(), thunk, arguments, 6), 1u);
  EXPECT_EQ(thread.context().r8.u64, 88u);
  EXPECT_EQ(tls_block, 0u);
  EXPECT_EQ(kpcr->tls_block, 0x1234u);
}

}  // namespace
}  // namespace zub::runtime
