// The exports that answer by themselves: the debug monitor's and a few of the system library's.

#include <gtest/gtest.h>

#include <cstring>

#include "guest_kernel.h"

namespace {

using namespace zub;
using test::GuestKernel;
using test::kNull;

constexpr uint32_t kSuccess = 0x02DA0000;
constexpr uint32_t kBadBuffer = 0x82DA0004;

// GoogleTest builds a new fixture for each test, so no guest state carries over from one to the
// next.
struct Answers : testing::Test {
  GuestKernel guest;
};

TEST_F(Answers, DebugMonitor) {
  guest.Run([&] {
    const auto walk = guest.New<be_u32>();
    const auto record = guest.New<uint8_t>(288);
    EXPECT_EQ(guest.Call("DmWalkLoadedModules", walk, kNull), kBadBuffer);
    EXPECT_EQ(guest.Call("DmWalkLoadedModulesEx", walk, record), 0x82DA0104);  // no executable
    EXPECT_EQ(*walk, 0u);

    // The name needs 7 characters and a terminator. A size of 7 is refused, but the call stores
    // the needed 8, which the second call then passes back unchanged.
    const auto name = guest.New<char>(16);
    const auto size = guest.New<be_u32>();
    *size = 7;
    EXPECT_EQ(guest.Call("DmGetXboxName", name, size), kBadBuffer);
    EXPECT_EQ(*size, 8u);
    EXPECT_EQ(guest.Call("DmGetXboxName", name, size), kSuccess);
    EXPECT_STREQ(name.get(), "QUORVYN");

    const auto frames = guest.New<be_u32>(16);
    // Marks four words. Asking for 3 frames must write words 0 to 2 and leave word 3 as it was.
    std::memset(frames.get(), 0x55, 16);
    EXPECT_EQ(guest.Call("DmCaptureStackBackTrace", 3, frames), kSuccess);
    EXPECT_EQ(frames.get()[2], 0u);
    EXPECT_EQ(frames.get()[3], 0x55555555u);
    // Four bytes for each of so many frames would not fit in 32 bits.
    EXPECT_EQ(guest.Call("DmCaptureStackBackTrace", 0xFFFFFFFF, frames), kBadBuffer);
  });
}

// The guest says how much room the record has.
TEST_F(Answers, ThreadInformationStaysInItsRecord) {
  guest.Run([&] {
    const auto record = guest.New<be_u32>(64);
    const KTHREAD* thread = system::XThread::Current()->Record();
    // The first word carries the size both ways. A request of 0 or one above 56 gives the full 56
    // bytes; the sizes between are kept as asked.
    const struct {
      uint32_t asked;
      uint32_t used;
    } kSizes[] = {{0, 56}, {12, 12}, {40, 40}, {52, 52}, {100, 56}};
    for (const auto& size : kSizes) {
      // Refilled in each round, so that the word just past the used size shows whether the call
      // wrote too far. For 12 bytes that is word 3, for 56 it is word 14.
      std::memset(record.get(), 0x55, 64);
      *record = size.asked;
      ASSERT_EQ(guest.Call("DmGetThreadInfoEx", 999, record), kSuccess);
      EXPECT_EQ(*record, size.used);
      // The call is given 999, yet the record describes the current thread.
      EXPECT_EQ(record.get()[1], thread->thread_id);
      EXPECT_EQ(record.get()[size.used / 4], 0x55555555u) << size.asked;
    }
    // The record still holds the last round's answer, with all 56 bytes filled in.
    EXPECT_EQ(record.get()[5], thread->stack_base);
    // Word 10 is a guest pointer into the same record, to the name at byte 48. That leaves 56 - 48
    // = 8 bytes, so the name is cut to 7 characters and a terminator: thread 12 would read
    // "Thread1".
    EXPECT_EQ(record.get()[10], record.guest_address() + 48);
    const std::string name = "Thread" + std::to_string(thread->thread_id);
    EXPECT_EQ(reinterpret_cast<char*>(record.get() + 12), name.substr(0, 7));
  });
}

TEST_F(Answers, SystemLibrary) {
  guest.Run([&] {
    const auto first = guest.New<be_u32>();
    const auto second = guest.New<be_u32>();
    const auto third = guest.New<be_u32>();
    // Pairs of user index and expected result. Success overwrites the 5 with 0, while a refusal
    // such as 1317 for user 2 leaves the 5 in place.
    const std::pair<uint32_t, uint32_t> kPrivileges[] = {{0, 0}, {0xFF, 0}, {2, 1317}, {4, 87}};
    for (const auto& [user, result] : kPrivileges) {
      *first = 5;
      EXPECT_EQ(guest.Call("XamUserCheckPrivilege", user, 1, first), result);
      EXPECT_EQ(*first, result ? 5u : 0u);
    }
    EXPECT_EQ(guest.Call("XamUserContentRestrictionGetRating", 0, 0, first, second), 0u);
    EXPECT_EQ(*first, 63u);
    EXPECT_EQ(guest.Call("XamUserContentRestrictionGetFlags", 1, first), 1317u);
    EXPECT_EQ(guest.Call("XamUserGetMembershipTier", 0), 6u);
    EXPECT_EQ(guest.Call("XamParseGamerTileKey", 0, first, second, third), 0u);
    EXPECT_EQ(*third, 0xC0DE0003);

    EXPECT_EQ(guest.Call("XamUserGetDeviceContext", 0x1FF, 0, first), 0u);
    EXPECT_EQ(guest.Call("XamUserGetDeviceContext", 1, 0, kNull), 0x8007048F);
    EXPECT_EQ(guest.Call("XamVoiceCreate", 0, 0, kNull), 5u);
    EXPECT_EQ(guest.Call("XamLoaderGetDvdTrayState", first), 0u);
    EXPECT_EQ(*first, 1u);
  });
}

TEST_F(Answers, Network) {
  guest.Run([&] {
    const auto address = guest.New<be_u32>();
    // The third argument must not be 0. With 7 the address comes back unchanged.
    EXPECT_EQ(guest.Call("NetDll_XNetServerToInAddr", 1, 0x0A000001, 0, address), 10022u);
    EXPECT_EQ(guest.Call("NetDll_XNetServerToInAddr", 1, 0x0A000001, 7, address), 0u);
    EXPECT_EQ(*address, 0x0A000001u);

    // Word 0 is the count and the sockets follow. The count claims 70, but only 64 entries are
    // searched: 11 in word 64 is the last one found, and 12 in word 65 is already outside.
    const auto set = guest.New<be_u32>(75 * 4);
    set.get()[0] = 70;
    set.get()[64] = 11;
    set.get()[65] = 12;
    EXPECT_EQ(guest.Call("NetDll___WSAFDIsSet", 11, set), 1u);
    EXPECT_EQ(guest.Call("NetDll___WSAFDIsSet", 12, set), 0u);
    EXPECT_EQ(guest.Call("NetDll___WSAFDIsSet", 12, kNull), 0u);

    guest.Call("NetDll_WSASetLastError", 10035);
    // The export and the kernel's own accessor share one value, that of the current thread.
    EXPECT_EQ(system::XThread::CurrentLastError(), 10035u);
  });
}

}  // namespace
