// The guest's run-time library, its locks and its display, on a kernel.

#include <gmock/gmock.h>

#include <atomic>

#include "console_with_title.h"
#include "guest_kernel.h"
#include "hex.h"
#include "xboxkrnl/critical_section.h"

namespace zub::test {
namespace {

struct Library : testing::Test {
  GuestKernel guest;

  // Copies no terminator: the extra byte is one because New hands out zeroed memory.
  MappedPtr<char> Text(std::string_view text) {
    const auto place = guest.New<char>(static_cast<uint32_t>(text.size()) + 1);
    text.copy(place.get(), text.size());
    return place;
  }
  // New counts bytes, hence the doubling. Assigning to be_u16 stores each unit in the guest's byte
  // order.
  MappedPtr<be_u16> WideText(std::u16string_view text) {
    const auto place = guest.New<be_u16>(2 * static_cast<uint32_t>(text.size() + 1));
    std::copy(text.begin(), text.end(), place.get());
    return place;
  }
  std::string Hex(uint32_t address, size_t size) {
    const uint8_t* bytes = guest.At<uint8_t>(address).get();
    return ToHex(std::vector(bytes, bytes + size));
  }
};

TEST_F(Library, ComparesAndFills) {
  guest.Run([&] {
    EXPECT_EQ(guest.Call("RtlCompareMemory", Text("abcd"), Text("abXd"), 4), 3u);
    // The difference comes first and the answer is still 3, so the call counts equal bytes and not
    // the length of a common start.
    EXPECT_EQ(guest.Call("RtlCompareMemory", Text("abcd"), Text("Xbcd"), 4), 3u);
    const auto words = guest.New<be_u32>(16);
    // 15 bytes hold three whole words, and the last three bytes are left alone.
    guest.Call("RtlFillMemoryUlong", words, 15, 0x01020304);
    EXPECT_EQ(Hex(words.guest_address(), 16), "01020304010203040102030400000000");
    EXPECT_EQ(guest.Call("RtlCompareMemoryUlong", words, 16, 0x01020304), 3u);
    // A length that is no multiple of 4 gives 0, and so does an address that isn't aligned to 4,
    // below.
    EXPECT_EQ(guest.Call("RtlCompareMemoryUlong", words, 6, 0x01020304), 0u);
    EXPECT_EQ(guest.Call("RtlCompareMemoryUlong", words.guest_address() + 1, 4, 0), 0u);

    EXPECT_EQ(guest.Call("RtlUpperChar", 'z'), uint32_t('Z'));
    EXPECT_EQ(guest.Call("RtlLowerChar", 'Z'), uint32_t('z'));
    // Only ASCII letters change case. 0xC9 is a capital in Latin-1 and comes back as it was.
    EXPECT_EQ(guest.Call("RtlLowerChar", 0xC9), 0xC9u);

    // An exact comparison answers only -1, 0 or 1, while one that ignores case answers the
    // difference of the first unequal characters: 0 - 'c' where "ab" ends first. Bytes count as
    // unsigned, so 0xFF is above 'a'.
    const struct {
      const char* left;
      const char* right;
      uint32_t exact;
      uint32_t ignoring_case;
    } cases[] = {
        {"abc", "abc", 0, 0},
        {"abc", "aBc", 1, 0},
        {"ab", "abc", uint32_t(-1), uint32_t(-'c')},
        {"\xFF", "a", 1, 0xFF - 'a'},
    };
    for (const auto& c : cases) {
      EXPECT_EQ(guest.Call("RtlCompareString", Text(c.left), Text(c.right), 0), c.exact) << c.left;
      EXPECT_EQ(guest.Call("RtlCompareString", Text(c.left), Text(c.right), 1), c.ignoring_case);
    }
    // Only the 2 characters that both lengths cover are compared, so neither the third one nor the
    // difference in length counts.
    EXPECT_EQ(guest.Call("RtlCompareStringN", Text("abX"), 3, Text("abY"), 2, 0), 0u);
  });
}

TEST_F(Library, CountedStrings) {
  guest.Run([&] {
    const auto string = guest.New<ANSI_STRING>();
    const auto text = Text("hello");
    guest.Call("RtlInitAnsiString", string, text);
    EXPECT_EQ(string->length, 5);
    // The maximum includes the terminator, the length doesn't.
    EXPECT_EQ(string->maximum_length, 6);
    EXPECT_EQ(string->buffer, text.guest_address());

    const auto copy = guest.New<ANSI_STRING>();
    copy->maximum_length = 4;
    copy->buffer = guest.New<char>(8).guest_address();
    // Four of the five characters fit. The copy fills the space without adding a terminator, and a
    // null source below just sets the length to 0.
    guest.Call("RtlCopyString", copy, string);
    EXPECT_EQ(copy->length, 4);
    EXPECT_EQ(Hex(copy->buffer, 5), "68656c6c00");
    guest.Call("RtlCopyString", copy, 0);
    EXPECT_EQ(copy->length, 0);

    // 10 characters do not fit; 3 do. A lone surrogate is no reason to fail.
    const auto wide = guest.New<ANSI_STRING>();
    guest.Call("RtlInitUnicodeString", wide, WideText(u"0123456789"));
    // Lengths of wide strings are in bytes: ten characters make 20, and the terminator makes 22.
    EXPECT_EQ(wide->length, 20);
    EXPECT_EQ(wide->maximum_length, 22);
    const auto wide_copy = guest.NewString("......");
    guest.Call("RtlCopyUnicodeString", wide_copy, wide);
    EXPECT_EQ(wide_copy->length, 6);
    EXPECT_EQ(Hex(wide_copy->buffer, 8), "0030003100320000");
    // Four bytes take three characters and a terminator. The cut text is written, but the status
    // reports it and the length stays 0.
    EXPECT_EQ(guest.Call("RtlUnicodeStringToAnsiString", copy, wide, 0), 0x80000005);
    EXPECT_EQ(Hex(copy->buffer, 5), "3031320000");
    EXPECT_EQ(copy->length, 0);
    guest.Call("RtlInitUnicodeString", wide, WideText(std::u16string(1, 0xD800)));
    EXPECT_EQ(guest.Call("RtlUnicodeStringToAnsiString", copy, wide, 0), 0u);
    // The surrogate becomes U+FFFD, three bytes in UTF-8, which with the terminator fill the four
    // bytes exactly.
    EXPECT_EQ(Hex(copy->buffer, 4), "efbfbd00");
    EXPECT_EQ(copy->length, 3);
    guest.Call("RtlInitUnicodeString", wide, WideText(u"\u00E9"));
    // The last argument, 1, has the call allocate the buffer itself, so this string must be given
    // back with RtlFreeAnsiString, which also clears the record.
    EXPECT_EQ(guest.Call("RtlUnicodeStringToAnsiString", string, wide, 1), 0u);
    EXPECT_EQ(Hex(string->buffer, 3), "c3a900");
    guest.Call("RtlFreeAnsiString", string);
    EXPECT_EQ(Hex(string.guest_address(), 8), "0000000000000000");

    const auto output = guest.New<be_u16>(16);
    const auto size = guest.New<be_u32>();
    // This pair maps single bytes to characters instead of using UTF-8: E9 becomes 00E9. Five
    // bytes of room hold two whole characters, so the size is 4 and the "!" is dropped.
    guest.Call("RtlMultiByteToUnicodeN", output, 5, size, Text("\xE9z!"), 3);
    EXPECT_EQ(Hex(output.guest_address(), 6), "00e9007a0000");
    EXPECT_EQ(*size, 4u);
    guest.Call("RtlUnicodeToMultiByteN", output, 9, size, WideText(u"\u0100\u00E9"), 4);
    // U+0100 has no single byte and becomes "?", which is 3F. The source length of 4 is in bytes,
    // so two characters are read.
    EXPECT_EQ(Hex(output.guest_address(), 2), "3fe9");
    EXPECT_EQ(*size, 2u);
  });
}

TEST_F(Library, ImageHeaders) {
  guest.Run([&] {
    const auto image = guest.New<uint8_t>(0x100);
    std::memcpy(image.get(), "MZ", 2);
    // The word at 0x3C is the offset of the second header. It is little-endian, unlike the guest's
    // own data, so setting its first byte gives 0x80.
    image.get()[0x3C] = 0x80;
    // "MZ" alone isn't enough: there must also be a "PE" where the offset points.
    EXPECT_EQ(guest.Call("RtlImageNtHeader", image), 0u);
    std::memcpy(image.get() + 0x80, "PE", 2);
    EXPECT_EQ(guest.Call("RtlImageNtHeader", image), image.guest_address() + 0x80);
    EXPECT_EQ(guest.Call("RtlImageNtHeader", 0), 0u);

    const auto header = guest.New<be_u32>(0x30);
    // Word 5 counts the pairs that follow, and words 6 and 7 are one pair of key and value. For
    // this key the value itself is returned.
    header.get()[5] = 1;
    header.get()[6] = 0x00010100;
    header.get()[7] = 0x12345678;
    EXPECT_EQ(guest.Call("RtlImageXexHeaderField", header, 0x00010100), 0x12345678u);
    EXPECT_EQ(guest.Call("RtlImageXexHeaderField", header, 0x00020200), 0u);
    // No title is loaded in this fixture, so a null header has nothing to fall back on. The next
    // test covers the case with one.
    EXPECT_EQ(guest.Call("RtlImageXexHeaderField", 0, 0x00010100), 0u);
  });
}

TEST(LibraryWithTitle, TakesTheExecutableForAHeaderWithoutAnAddress) {
  ConsoleWithTitle console;
  constexpr uint32_t kDefaultStackSizeKey = 0x00020200;
  EXPECT_EQ(console.CallHere("RtlImageXexHeaderField", 0, kDefaultStackSizeKey),
            console.kStackSize);
}

TEST_F(Library, CriticalSections) {
  const auto section = guest.New<uint8_t>(28);
  const uint32_t address = section.guest_address();
  guest.Run([&] {
    // The second byte holds the spin count in units of 256, rounded up and limited to FF: 10000 /
    // 256 is 39.06 and gives 0x28, which is 40, while 1000000 is beyond the limit.
    guest.Call("RtlInitializeCriticalSectionAndSpinCount", section, 1000000);
    EXPECT_EQ(Hex(address, 2), "01ff");
    guest.Call("RtlInitializeCriticalSectionAndSpinCount", section, 10000);
    EXPECT_EQ(Hex(address, 2), "0128");
    guest.Call("RtlInitializeCriticalSection", section);
    EXPECT_EQ(Hex(address, 2), "0100");
    // The state of a free section: a lock count of -1, then a depth and an owner of 0.
    EXPECT_EQ(Hex(address + 16, 12), "ffffffff0000000000000000");
    guest.Call("RtlEnterCriticalSection", section);
    EXPECT_EQ(guest.Call("RtlTryEnterCriticalSection", section), 1u);
    // The thread that owns a section may enter it again, and the second word counts the depth, now
    // 2. It takes as many leaves to free it.
    EXPECT_EQ(Hex(address + 16, 8), "0100000000000002");
    // This must be another thread, since the owner's own try would succeed.
    guest.Join(
        guest.Start([&] { EXPECT_EQ(guest.Call("RtlTryEnterCriticalSection", section), 0u); }));
    guest.Call("RtlLeaveCriticalSection", section);
    guest.Call("RtlLeaveCriticalSection", section);
    EXPECT_EQ(Hex(address + 16, 12), "ffffffff0000000000000000");
  });
}

// Guests free their records without notice, so a section may lie where another object's mark is.
TEST_F(Library, CriticalSectionsExcludeWhateverLayThereBefore) {
  using Section = MappedPtr<kernel::xboxkrnl::GuestCriticalSection>;
  // Filled at the end of each round of the loop, so the records must keep their order: "zeros"
  // runs first and supplies the section that the second one copies.
  Section contended;
  const struct {
    const char* name;
    std::function<void(Section)> make;
  } records[] = {
      {"zeros", [](Section) {}},
      {"a copy of a contended section", [&](Section section) { *section = *contended; }},
      {"a signalled event",
       [&](Section section) {
         guest.Call("KeInitializeEvent", section, 0, 0);
         guest.Call("KeSetEvent", section, 0, 0);
       }},
      {"a semaphore",
       [&](Section section) {
         guest.Call("KeInitializeSemaphore", section, 0, 1);
         guest.Call("KeReleaseSemaphore", section, 0, 1, 0);
       }},
  };
  for (const auto& record : records) {
    SCOPED_TRACE(record.name);
    const auto section = guest.New<kernel::xboxkrnl::GuestCriticalSection>();
    guest.Run([&] {
      record.make(section);
      // Runs on top of what make left behind. Any trace that still counted as a waiting or
      // signalled object could let two threads in at once.
      guest.Call("RtlInitializeCriticalSection", section);
    });
    constexpr int kThreads = 4, kRounds = 1000;
    // A plain int on purpose: only the section keeps the threads from losing each other's
    // additions.
    int unguarded = 0;
    std::vector<system::object_ref<system::XThread>> threads;
    for (int i = 0; i < kThreads; ++i) {
      threads.push_back(guest.Start([&] {
        for (int round = 0; round < kRounds; ++round) {
          guest.Call("RtlEnterCriticalSection", section);
          const int before = unguarded;
          // Giving way between the read and the write makes an overlap likely. Without exclusion
          // two threads would both store before + 1, and the sum would fall short of 4 * 1000.
          thread::YieldThread();
          unguarded = before + 1;
          guest.Call("RtlLeaveCriticalSection", section);
        }
      }));
    }
    // The threads hold references to this round's section and counter, so they must end before
    // either is read or goes away.
    for (const auto& thread : threads) guest.Join(thread);
    EXPECT_EQ(unguarded, kThreads * kRounds);
    EXPECT_EQ(Hex(section.guest_address() + 16, 12), "ffffffff0000000000000000");
    contended = section;
  }
}

TEST_F(Library, ThreadsAreNamedByExceptions) {
  guest.Run([&] {
    const auto record = guest.New<be_u32>(32);
    // The exception code by which programs name a thread for a debugger. Word 6 points to the
    // name, and word 7 is the thread's id, with all ones for the calling thread.
    record.get()[0] = 0x406D1388;
    record.get()[6] = Text("a\tb\xC3").guest_address();
    record.get()[7] = 0xFFFFFFFF;
    guest.Call("RtlRaiseException", record);
    // The tab and the unfinished UTF-8 sequence are replaced by "?", so the name stays printable.
    EXPECT_THAT(system::XThread::Current()->thread_name(), testing::StartsWith("a?b? ("));
    record.get()[6] = Text("other").guest_address();
    // An id that isn't this thread's must leave its name alone.
    record.get()[7] = 0x12345;
    guest.Call("RtlRaiseException", record);
    EXPECT_THAT(system::XThread::Current()->thread_name(), testing::StartsWith("a?b? ("));
    record.get()[0] = 0xE06D7363;
    guest.Call("RtlRaiseException", record);
    // The test can finish only if neither the exception above nor this call brings the process
    // down.
    guest.Call("KeBugCheck", 0x1234);
  });
}

TEST_F(Library, Display) {
  guest.Run([&] {
    EXPECT_EQ(guest.Call("VdQueryVideoFlags"), 3u);
    const auto information = guest.New<uint8_t>(88);
    guest.Call("VdGetCurrentDisplayInformation", information);
    // The mode is 1280 by 720, which shows up as 0500 and 02d0 in 16-bit and 32-bit fields.
    EXPECT_EQ(Hex(information.guest_address(), 88),
              "050002d0000000000000000000000000"
              "00000500000002d000000500000002d0"
              "00000001000000000000000000000000"
              "00000001000000000000000000000000"
              "014000b4014000b4050002d042700000"
              "0000000000000500");
    const auto second = guest.New<be_u32>();
    guest.Call("VdGetCurrentDisplayGamma", information, second);
    EXPECT_EQ(Hex(information.guest_address(), 4), "00000002");
    // The bits of a float, about 2.222.
    EXPECT_EQ(*second, 0x400E38E4u);
    guest.Call("XGetVideoMode", information);
    EXPECT_EQ(Hex(information.guest_address(), 8), "00000500000002d0");
    const auto commands = guest.New<be_u32>(152);
    // The record is 148 bytes. Filling 152 with sevens shows that its last word is cleared and the
    // word after it is untouched.
    std::fill_n(commands.get(), 38, 7u);
    guest.Call("VdGetSystemCommandBuffer", commands, second);
    EXPECT_EQ(*commands, 0xBEEF0000);
    EXPECT_EQ(Hex(commands.guest_address() + 144, 8), "0000000000000007");
    EXPECT_EQ(*second, 0xBEEF0001);

    // A front buffer in the view of large pages, with something in the low bits of its word.
    const uint32_t frame =
        guest.Call("MmAllocatePhysicalMemoryEx", 0, 0x10000, 0x20000004, 0, 0xFFFFFFFF, 0);
    // Drops the top three bits, which choose the view, and leaves the physical address.
    const uint32_t physical = frame & 0x1FFFFFFF;
    const auto fetch = guest.New<be_u32>(24);
    for (int i = 0; i < 6; ++i) fetch.get()[i] = i;
    fetch.get()[1] = frame | 0x123;
    const auto packet = guest.New<be_u32>(256);
    const auto width = guest.New<be_u32>();
    const auto height = guest.New<be_u32>();
    *width = 1280;
    *height = 720;
    const auto swap = [&] {
      guest.Call("VdSwap", packet, fetch, 0, 0, 0, width, width, width, width, height);
    };
    swap();
    const std::vector<uint32_t> words(packet.get(), packet.get() + 64);
    // The six fetch words are copied into the packet, but word 1 has its address turned into a
    // physical one while the low bits 0x123 stay. The physical address follows once more with the
    // size, and 0x80000000 fills the rest of the 64 words.
    EXPECT_THAT(std::vector(words.begin(), words.begin() + 13),
                testing::ElementsAre(0x00054800, 0, physical | 0x123, 2, 3, 4, 5, 0xC0036400,
                                     0x53574150, physical, 1280, 720, 0x80000000));
    EXPECT_EQ(words.back(), 0x80000000);
    // For this address no packet is started: the 5 put into the first word is still there
    // afterwards.
    fetch.get()[1] = 0x82000000;
    *packet = 5;
    swap();
    EXPECT_EQ(*packet, 5u);

    const auto address = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("VdPersistDisplay", 0, address), 1u);
    EXPECT_EQ(guest.Call("MmIsAddressValid", address->value()), 1u);
    EXPECT_EQ(guest.Call("VdPersistDisplay", 0, 0), 1u);
    // The last argument is the room in words, and the same number comes back. Two words become
    // filler, and the third still holds the address from the first swap.
    EXPECT_EQ(
        guest.Call("VdInitializeScalerCommandBuffer", 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, packet, 2), 2u);
    EXPECT_EQ(packet.get()[1], 0x80000000);
    EXPECT_EQ(packet.get()[2], physical | 0x123);
  });
}

TEST_F(Library, TellsTheDate) {
  guest.Run([&] {
    const auto now = guest.New<be_u64>(), back = guest.New<be_u64>();
    const auto fields = guest.New<be_u16>(16);
    guest.Call("KeQuerySystemTime", now);
    guest.Call("RtlTimeToTimeFields", now, fields);
    EXPECT_EQ(guest.Call("RtlTimeFieldsToTime", fields, back), 1u);
    // The fields go down to milliseconds, which are 10,000 units of 100 ns, so the way back loses
    // the remainder.
    EXPECT_EQ(*back, *now / 10'000 * 10'000);
    // Dividing by 1e7 gives seconds: the guest's clock must be within 30 of the host's.
    EXPECT_NEAR(*back / 1e7, thread::QuerySystemFileTime() / 1e7, 30);
    // Field 1 is the month, and 13 makes the conversion fail.
    fields.get()[1] = 13;
    EXPECT_EQ(guest.Call("RtlTimeFieldsToTime", fields, back), 0u);
  });
}

}  // namespace
}  // namespace zub::test
