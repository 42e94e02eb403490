/*
 * Calls the guest kernel's file, volume, symbolic link and device exports by name, and checks what
 * they return, what they write to guest memory and what the host folder "disk" then holds. The
 * fixture owns one guest kernel and, in guest memory, a handle cell, a status block and a transfer
 * buffer, which Open, ReadAt and the direct calls overwrite as they go. An expectation on one of
 * these therefore has to come before the next call that writes it. Kernel calls are made inside
 * guest.Run, except in the device test, which uses CallHere.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <filesystem>

#include "guest_kernel.h"
#include "text_files.h"
#include "zub/core/status.h"

namespace {

using namespace zub;
using test::GuestKernel;
using test::kNull;
using test::ReadText;
using test::WriteText;
namespace fs = std::filesystem;

// These go to NtCreateFile as raw numbers in three different arguments: access rights first, then
// the disposition (kOpen, kCreate), then option bits, which may be combined with |.
enum : uint32_t {
  kRead = 0x80000000,
  kReadWrite = 0xC0000000,
  kOpen = 1,
  kCreate = 2,
  kSynchronous = 0x20,
  kDirectory = 0x01,
  kDeleteOnClose = 0x1000,
};

// The folder "disk" as "game:", writable.
struct FileExports : testing::Test {
  FileExports() { guest.MountGame("disk", false); }

  // Puts the new handle into the shared cell without closing the one that was there, so a test
  // that needs the close to happen must call NtClose before it opens again.
  X_STATUS Open(std::string_view path, uint32_t access, uint32_t disposition,
                uint32_t options = kSynchronous) {
    return guest.Call("NtCreateFile", handle, access, guest.NewAttributes(path), status_block,
                      kNull, 0x80, 0, disposition, options);
  }
  // Answers a range at a time, as the guest's buffer holds it.
  std::string ReadAt(MappedPtr<be_u64> offset, uint32_t length) {
    const X_STATUS status =
        guest.Call("NtReadFile", *handle, 0, 0, 0, status_block, buffer, length, offset);
    // The block must repeat the returned status even when the read fails, as it does at the end of
    // the file.
    EXPECT_EQ(status_block->status, status);
    // The length comes from the status block and not from a terminator, so old bytes in the buffer
    // stay out of the result, and a read at the end of the file must report 0 bytes to give "".
    return {buffer.get(), status_block->information};
  }
  // Makes a new cell for each call, so two offsets or timeouts in use together can't overwrite
  // each other.
  MappedPtr<be_u64> Offset(uint64_t value) {
    const auto offset = guest.New<be_u64>();
    *offset = value;
    return offset;
  }

  // Must stay the first member: the initializers below allocate from it, and members are
  // initialized in the order of their declaration.
  GuestKernel guest;
  const MappedPtr<be_u32> handle = guest.New<be_u32>();
  const MappedPtr<IO_STATUS_BLOCK> status_block = guest.New<IO_STATUS_BLOCK>();
  // New counts bytes, not elements. 0x2000 is two pages of 0x1000, which the scattered read needs.
  const MappedPtr<char> buffer = guest.New<char>(0x2000);
};

TEST_F(FileExports, WriteAndReadBack) {
  guest.Run([&] {
    ASSERT_EQ(Open("game:\\save.bin", kReadWrite, kCreate), X_STATUS_SUCCESS);
    EXPECT_EQ(status_block->information, 2u);  // created
    std::strcpy(buffer.get(), "0123456789");
    EXPECT_EQ(guest.Call("NtWriteFile", *handle, 0, 0, 0, status_block, buffer, 10, kNull),
              X_STATUS_SUCCESS);
    EXPECT_EQ(status_block->information, 10u);

    // The four reads share one file position. The first sets it to 0 and leaves it at 4, a null
    // offset goes on from there to 7, and an offset of all ones also means "go on" and gets the
    // last 3 of the 100 bytes asked for. The fourth starts at 10, the end, and gets nothing.
    EXPECT_EQ(ReadAt(Offset(0), 4), "0123");
    EXPECT_EQ(ReadAt({}, 3), "456");
    EXPECT_EQ(ReadAt(Offset(~0ull), 100), "789");
    EXPECT_EQ(ReadAt({}, 1), "");
    EXPECT_EQ(status_block->status, X_STATUS_END_OF_FILE);
    EXPECT_EQ(guest.Call("NtFlushBuffersFile", *handle, status_block), X_STATUS_SUCCESS);
    EXPECT_EQ(ReadText("disk/save.bin"), "0123456789");
    guest.Call("NtClose", *handle);

    // kCreate refuses a file that exists. The cell still held the closed handle's number, so the 0
    // below shows that a failed open clears it.
    EXPECT_EQ(Open("game:\\save.bin", kReadWrite, kCreate), X_STATUS_OBJECT_NAME_COLLISION);
    EXPECT_EQ(*handle, 0u);
    EXPECT_EQ(Open("game:\\none.bin", kRead, kOpen), X_STATUS_NO_SUCH_FILE);
    EXPECT_EQ(Open(" \\??\\GAME:\\Save.BIN\r\n", kRead, kOpen), X_STATUS_SUCCESS);
  });
}

TEST_F(FileExports, CompletionsReachEventRoutineAndPort) {
  WriteText("disk/data", "abcdef");
  guest.Run([&] {
    ASSERT_EQ(Open("game:\\data", kRead, kOpen, 0), X_STATUS_SUCCESS);
    const auto event = guest.New<be_u32>();
    const auto port = guest.New<be_u32>();
    guest.Call("NtCreateEvent", event, kNull, 0, 1);
    guest.Call("NtCreateIoCompletion", port, 0, kNull, 0);
    // Two words, the port's handle and a key of the caller's choice. The key comes back with the
    // completion, which is how a port serving several files could tell them apart.
    const auto attachment = guest.New<be_u32>(8);
    attachment.get()[0] = *port;
    attachment.get()[1] = 0x77;
    EXPECT_EQ(guest.Call("NtSetInformationFile", *handle, status_block, attachment, 8, 30),
              X_STATUS_SUCCESS);

    std::atomic<int> calls{0};
    // AddBody gives a number for the body. The read passes kRunBody as its completion routine and
    // this number as the routine's context, so the port reports the same number as its context
    // further down.
    const uint32_t routine = GuestKernel::AddBody([&] { ++calls; });
    EXPECT_EQ(guest.Call("NtReadFile", *handle, *event, GuestKernel::kRunBody, routine,
                         status_block, buffer, 6, kNull),
              X_STATUS_SUCCESS);
    // The read has succeeded, but its routine is only queued: it runs once the thread waits in a
    // way that lets such routines in.
    EXPECT_EQ(calls, 0);
    // The second 1 makes the delay alertable. A delay of zero is enough to let the queued routine
    // run.
    guest.Call("KeDelayExecutionThread", 1, 1, Offset(0));
    EXPECT_EQ(calls, 1);
    EXPECT_EQ(guest.Call("NtWaitForSingleObjectEx", *event, 1, 0, Offset(0)), X_STATUS_SUCCESS);

    const auto key = guest.New<be_u32>();
    const auto context = guest.New<be_u32>();
    // A null timeout waits without limit, so this would hang if the read had not queued its
    // completion.
    EXPECT_EQ(guest.Call("NtRemoveIoCompletion", *port, key, context, status_block, kNull),
              X_STATUS_SUCCESS);
    EXPECT_EQ(*key, 0x77u);
    EXPECT_EQ(*context, routine);
    EXPECT_EQ(status_block->information, 6u);
    // The zero timeout polls, and finding nothing proves that the one read queued a single
    // completion.
    EXPECT_EQ(guest.Call("NtRemoveIoCompletion", *port, key, context, status_block, Offset(0)),
              X_STATUS_TIMEOUT);
    // A completion can also be posted by hand. The four different numbers show that key, context,
    // status and information each come back in their own place.
    EXPECT_EQ(guest.Call("NtSetIoCompletion", *port, 1, 2, 3, 4), X_STATUS_SUCCESS);
    guest.Call("NtRemoveIoCompletion", *port, key, context, status_block, kNull);
    EXPECT_EQ(
        (std::array<uint32_t, 4>{*key, *context, status_block->status, status_block->information}),
        (std::array{1u, 2u, 3u, 4u}));

    // The handle is valid but belongs to an event, so a file call must reject it by its type.
    EXPECT_EQ(guest.Call("NtReadFile", *event, 0, 0, 0, status_block, buffer, 1, kNull),
              X_STATUS_INVALID_HANDLE);
  });
}

TEST_F(FileExports, ScatteredPages) {
  std::string contents(0x1800, 'a');
  // The first 0x1000 bytes stay 'a' and the last 0x800 become 'b', so one byte is enough to tell
  // which part of the file a page received.
  contents.replace(0x1000, 0x800, 0x800, 'b');
  WriteText("disk/pages", contents);
  guest.Run([&] {
    ASSERT_EQ(Open("game:\\pages", kRead, kOpen), X_STATUS_SUCCESS);
    const auto segments = guest.New<be_u32>(8);
    // The pages are given in reverse order, since a plain contiguous read would pass with them in
    // order. File bytes 0 to 0xFFF go to the buffer's second page and the remaining 0x800 to its
    // first.
    segments.get()[0] = buffer.guest_address() + 0x1000;
    segments.get()[1] = buffer.guest_address();
    EXPECT_EQ(guest.Call("NtReadFileScatter", *handle, 0, 0, 0, status_block, segments, 0x1800,
                         Offset(0)),
              X_STATUS_SUCCESS);
    EXPECT_EQ(status_block->information, 0x1800u);
    EXPECT_EQ(buffer.get()[0x1000], 'a');
    EXPECT_EQ(buffer.get()[0], 'b');

    // Past the end, also where that is the end of a page.
    WriteText("disk/page", contents.substr(0, 0x1000));
    ASSERT_EQ(Open("game:\\page", kRead, kOpen), X_STATUS_SUCCESS);
    const auto read = [&](uint64_t offset) {
      return guest.Call("NtReadFileScatter", *handle, 0, 0, 0, status_block, segments, 0x1800,
                        Offset(offset));
    };
    // 0x1800 bytes are asked for and the file has 0x1000: a short read is a success. Starting at
    // 0x1000 leaves nothing to read, and that is the end of the file.
    EXPECT_EQ(read(0), X_STATUS_SUCCESS);
    EXPECT_EQ(status_block->information, 0x1000u);
    EXPECT_EQ(read(0x1000), X_STATUS_END_OF_FILE);
  });
}

TEST_F(FileExports, Listings) {
  // Written out of order, so that the listing below shows its own sorting, and with one name that
  // the pattern must leave out.
  for (const char* name : {"b.map", "a.map", "c.txt"}) WriteText(fs::path("disk") / name, "1");
  guest.Run([&] {
    ASSERT_EQ(Open("game:\\", kRead, kOpen, kDirectory), X_STATUS_SUCCESS);
    const auto information = guest.New<FILE_DIRECTORY_INFORMATION>(256);
    // Fetches one entry and answers its name, or the status in hex on failure, so that both kinds
    // of outcome can be compared as text.
    const auto next = [&](uint32_t pattern, uint32_t restart, uint32_t length = 256) {
      const X_STATUS status = guest.Call("NtQueryDirectoryFile", *handle, 0, 0, 0, status_block,
                                         information, length, pattern, restart);
      if (XFailed(status)) return fmt::format("{:X}", status);
      // The name starts 64 bytes into the record, so "a.map" makes 69 bytes in all.
      EXPECT_EQ(status_block->information, 64 + information->name_length);
      return std::string(information->name, information->name_length);
    };
    EXPECT_EQ(next(guest.NewString("*.map").guest_address(), 0), "a.map");
    // "b.map" needs 64 + 5 = 69 bytes and gets 66. The refused entry isn't used up: the next call
    // still returns it.
    EXPECT_EQ(next(0, 0, 66), "C000000F");
    EXPECT_EQ(next(0, 0), "b.map");
    // The pattern of the first call stays in force when later calls pass none, so the listing ends
    // here and "c.txt" is not returned. A restart keeps the pattern too.
    EXPECT_EQ(next(0, 0), "80000006");
    EXPECT_EQ(next(0, 1), "a.map");
    // A new pattern replaces the old one even without a restart. Having no match at all gives
    // another status than reaching the end of a list.
    EXPECT_EQ(next(guest.NewString("*.none").guest_address(), 0), "C000000F");
  });
}

TEST_F(FileExports, InformationAndChanges) {
  WriteText("disk/file", "12345");
  guest.Run([&] {
    const auto open_information = guest.New<be_u64>(56);
    EXPECT_EQ(guest.Call("NtQueryFullAttributesFile", guest.NewAttributes("game:\\file"),
                         open_information),
              X_STATUS_SUCCESS);
    // Bytes 40 to 47 of the record hold the file's size, here the 5 bytes of "12345".
    EXPECT_EQ(open_information.get()[5], 5u);
    ASSERT_EQ(Open("game:\\file", kReadWrite, kOpen), X_STATUS_SUCCESS);

    const auto information = guest.New<uint8_t>(64);
    const auto query = [&](uint32_t information_class, uint32_t length) {
      return guest.Call("NtQueryInformationFile", *handle, status_block, information, length,
                        information_class);
    };
    // Information classes with the exact size of their records. The largest, 56, stays below the
    // 64 bytes of the buffer, which leaves room for the guard byte after it.
    const struct {
      uint32_t information_class;
      uint32_t size;
    } kRecords[] = {{4, 40}, {5, 24}, {6, 8}, {14, 8}, {16, 4}, {17, 4}, {34, 56}};
    for (const auto& record : kRecords) {
      // One byte too few must be refused. With the exact size, the 0x55 just behind the record
      // must survive, which shows that the call writes no further than it reports.
      EXPECT_EQ(query(record.information_class, record.size - 1), X_STATUS_INFO_LENGTH_MISMATCH);
      std::memset(information.get(), 0x55, 64);
      EXPECT_EQ(query(record.information_class, record.size), X_STATUS_SUCCESS);
      EXPECT_EQ(status_block->information, record.size);
      EXPECT_EQ(information.get()[record.size], 0x55);
    }
    EXPECT_EQ(query(99, 64), X_STATUS_INVALID_INFO_CLASS);

    const auto change = [&](uint32_t information_class, uint32_t length) {
      return guest.Call("NtSetInformationFile", *handle, status_block, information, length,
                        information_class);
    };
    // Class 14 moves the position to 3, so "45" is what remains of "12345". Class 20 then takes
    // the same 3 as the new size and cuts the file to "123".
    StoreBig<uint64_t>(information.get(), 3);
    EXPECT_EQ(change(14, 8), X_STATUS_SUCCESS);
    EXPECT_EQ(ReadAt({}, 9), "45");
    EXPECT_EQ(change(20, 8), X_STATUS_SUCCESS);
    EXPECT_EQ(ReadAt(Offset(0), 9), "123");
    EXPECT_EQ(change(20, 7), X_STATUS_INFO_LENGTH_MISMATCH);

    // A rename record has a flag in its first byte and an 8-byte string header at offset 8. The
    // flag is 0 here because the 3 stored above is big-endian and its first byte is zero.
    std::memcpy(information.get() + 8, guest.NewString("renamed").get(), 8);
    EXPECT_EQ(change(10, 16), X_STATUS_SUCCESS);
    EXPECT_TRUE(fs::exists("disk/renamed"));
    // With a whole path, in place of another file.
    WriteText("disk/Old", "old");
    // "OLD" names the existing "Old" in another case, so the rename collides until the flag in the
    // first byte allows replacing. The file on disk then keeps the spelling "Old" but has the
    // contents "123".
    std::memcpy(information.get() + 8, guest.NewString("\\??\\game:\\OLD").get(), 8);
    EXPECT_EQ(change(10, 16), X_STATUS_OBJECT_NAME_COLLISION);
    *information = 1;
    EXPECT_EQ(change(10, 16), X_STATUS_SUCCESS);
    EXPECT_EQ(ReadText("disk/Old"), "123");
    std::memcpy(information.get() + 8, guest.NewString("renamed").get(), 8);
    EXPECT_EQ(change(10, 16), X_STATUS_SUCCESS);
    // Class 13 reads its one byte from the same place as the rename flag, which is still 1, and
    // marks the file for deletion. The file stays until its handle is closed.
    EXPECT_EQ(change(13, 1), X_STATUS_SUCCESS);
    EXPECT_TRUE(fs::exists("disk/renamed"));
    guest.Call("NtClose", *handle);
    EXPECT_FALSE(fs::exists("disk/renamed"));

    ASSERT_EQ(Open("game:\\short", kReadWrite, kCreate, kSynchronous | kDeleteOnClose),
              X_STATUS_SUCCESS);
    EXPECT_TRUE(fs::exists("disk/short"));
    guest.Call("NtClose", *handle);
    // The folder is empty only if the renames left no copy behind and both deletions took effect.
    EXPECT_TRUE(fs::is_empty("disk"));

    fs::create_directories("disk/full/empty");
    ASSERT_EQ(Open("game:\\full", kReadWrite, kOpen, kDirectory), X_STATUS_SUCCESS);
    *information = 1;
    // A folder with contents is refused when it is marked, not later at its close.
    EXPECT_EQ(change(13, 1), X_STATUS_DIRECTORY_NOT_EMPTY);
    // This replaces the handle of "full" in the cell, so the mark and the close below act on
    // "empty" alone.
    ASSERT_EQ(Open("game:\\full\\empty", kReadWrite, kOpen, kDirectory), X_STATUS_SUCCESS);
    EXPECT_EQ(change(13, 1), X_STATUS_SUCCESS);
    guest.Call("NtClose", *handle);
    EXPECT_TRUE(fs::is_empty("disk/full"));
  });
}

TEST_F(FileExports, TellFilesApartAndHowTheyWereOpened) {
  WriteText("disk/file", "");
  WriteText("disk/other", "");
  guest.Run([&] {
    const auto id = guest.New<be_u64>(8);
    const auto mode = guest.New<be_u32>(4);
    // Returns the file's id and leaves its mode in the captured cell, so the mode has to be
    // checked before the next look.
    const auto look_at = [&](const char* path, uint32_t options) {
      EXPECT_EQ(Open(path, kReadWrite, kOpen, options), X_STATUS_SUCCESS);
      guest.Call("NtQueryInformationFile", *handle, status_block, id, 8, 6);
      guest.Call("NtQueryInformationFile", *handle, status_block, mode, 4, 16);
      return id->value();
    };
    const uint64_t first = look_at("game:\\file", kSynchronous);
    EXPECT_EQ(*mode, 0x20u);
    // The id belongs to the file and not to the handle or the spelling of the path, while the mode
    // follows the options of this particular open.
    EXPECT_EQ(look_at("GAME:\\File", 0), first);
    EXPECT_EQ(*mode, 0u);
    EXPECT_NE(look_at("game:\\other", 0), first);
  });
}

TEST_F(FileExports, VolumesAndLinks) {
  guest.Run([&] {
    ASSERT_EQ(Open("game:\\", kRead, kOpen, kDirectory), X_STATUS_SUCCESS);
    const auto size = guest.New<be_u64>(24);
    EXPECT_EQ(guest.Call("NtQueryVolumeInformationFile", *handle, status_block, size, 24, 3),
              X_STATUS_SUCCESS);
    // The first number is the volume's total of allocation units and the second those available,
    // so the second can't be larger.
    EXPECT_GE(size.get()[0], size.get()[1]);
    // Two 32-bit words read as one number: 8 sectors for each unit and 0x200 bytes for each
    // sector, which makes units of 4096 bytes.
    EXPECT_EQ(size.get()[2], 0x0000000800000200u);
    const auto attributes = guest.New<be_u32>(16);
    EXPECT_EQ(guest.Call("NtQueryVolumeInformationFile", *handle, status_block, attributes, 16, 5),
              X_STATUS_SUCCESS);
    EXPECT_EQ(attributes.get()[1], 255u);  // the longest name
    EXPECT_EQ(guest.Call("NtQueryVolumeInformationFile", *handle, status_block, size, 23, 1),
              X_STATUS_INFO_LENGTH_MISMATCH);
    EXPECT_EQ(guest.Call("NtQueryVolumeInformationFile", *handle, status_block, size, 24, 1),
              X_STATUS_SUCCESS);
    EXPECT_EQ(size.get()[1], 0u);  // no serial number and no label

    // The target's "x\.." is resolved, so the query below gives "\Device\Disk". The link is then
    // opened with a capital C, as its name ignores case.
    EXPECT_EQ(guest.Call("ObCreateSymbolicLink", guest.NewString("\\??\\cache:"),
                         guest.NewString("\\Device\\Disk\\x\\..")),
              X_STATUS_SUCCESS);
    const auto link = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("NtOpenSymbolicLinkObject", link, guest.NewAttributes("\\??\\Cache:")),
              X_STATUS_SUCCESS);
    const auto target = guest.NewString(std::string(32, ' '));
    EXPECT_EQ(guest.Call("NtQuerySymbolicLinkObject", *link, target), X_STATUS_SUCCESS);
    EXPECT_EQ(std::string(guest.At<char>(target->buffer).get(), target->length), "\\Device\\Disk");
    // The target has 12 characters, so room for 3 is refused.
    target->maximum_length = 3;
    EXPECT_EQ(guest.Call("NtQuerySymbolicLinkObject", *link, target), X_STATUS_BUFFER_TOO_SMALL);
    EXPECT_EQ(guest.Call("ObDeleteSymbolicLink", guest.NewString("\\??\\cache:")),
              X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("ObDeleteSymbolicLink", guest.NewString("cache:")), X_STATUS_UNSUCCESSFUL);
    EXPECT_EQ(guest.Call("ObCreateSymbolicLink", guest.NewString("\xFF"), guest.NewString("x")),
              X_STATUS_UNSUCCESSFUL);
  });
}

TEST_F(FileExports, DeviceHasRoomForItsDriver) {
  const auto create = [&](uint32_t extension_size) {
    // The cell receives the address of the device object here, not a handle.
    return guest.CallHere("IoCreateDevice", 0, extension_size, 0, 0, 0, handle);
  };
  ASSERT_EQ(create(0x2000), X_STATUS_SUCCESS);
  // The word at 0x18 of the object points to the driver's extension, which must lie behind that
  // word and be zeroed over its whole length.
  const uint32_t extension = *guest.At<be_u32>(*handle + 0x18);
  ASSERT_GT(extension, *handle + 0x18);
  EXPECT_EQ(std::string(guest.At<char>(extension).get(), 0x2000), std::string(0x2000, 0));
  // The object's own bytes are added to the size asked for. In 32 bits 0xFFFFFFF0 + 0x1C would
  // wrap to 0xC and seem to fit, so such sizes have to fail instead.
  for (const uint32_t too_much : {0x7FFFFFFFu, 0xFFFFFFF0u}) {
    EXPECT_EQ(create(too_much), X_STATUS_NO_MEMORY);
  }
}

TEST_F(FileExports, AFolderHasNoBytes) {
  guest.Run([&] {
    ASSERT_EQ(Open("game:\\maps", kReadWrite, kCreate, kDirectory | kSynchronous),
              X_STATUS_SUCCESS);
    for (const char* transfer : {"NtReadFile", "NtWriteFile"}) {
      EXPECT_EQ(guest.Call(transfer, *handle, 0, 0, 0, status_block, buffer, 1, kNull),
                X_STATUS_FILE_IS_A_DIRECTORY);
      // A refused transfer must still fill in the block, with a count of 0.
      EXPECT_EQ(status_block->information, 0u);
    }
  });
}

}  // namespace
