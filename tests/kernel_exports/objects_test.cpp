/*
 * Calls the guest kernel's object exports by name and checks how they count, type-check, name and
 * duplicate handles. Each test runs its calls inside guest.Run, passes out-parameters as slots in
 * guest memory and reads the answers back from there. What the exports report is then held against
 * the kernel's own object table, which shows whether a handle has really gone. The order of calls
 * matters throughout, since closes and dereferences take back what earlier creations and look-ups
 * added.
 */
#include <gtest/gtest.h>

#include "guest_kernel.h"
#include "zub/core/status.h"

namespace {

using namespace zub;
using test::GuestKernel;
using test::kNull;

struct ObjectExports : testing::Test {
  uint32_t NewEvent(std::string_view name = {}) {
    const auto handle = guest.New<be_u32>();
    // An empty name passes a null attributes pointer, which makes the event unnamed.
    const auto attributes =
        name.empty() ? MappedPtr<OBJECT_ATTRIBUTES>() : guest.NewAttributes(name);
    // Type 0 is a manual-reset event and the final 1 makes it start signalled.
    EXPECT_EQ(guest.Call("NtCreateEvent", handle, attributes, 0, 1), X_STATUS_SUCCESS);
    return *handle;
  }
  // Asks the table directly, not through an export. The reference it gets is a temporary that is
  // dropped before the return, so asking does not keep the object alive.
  bool IsOpen(uint32_t handle) {
    return static_cast<bool>(guest.kernel_state->object_table()->ObjectRefForHandle(handle));
  }
  // Guest address of a type record, from its offset in GuestKernelBlock. ObReferenceObjectByHandle
  // takes this address as the type to expect.
  uint32_t TypeRecord(size_t offset) {
    return guest.kernel_state->kernel_block_address() + static_cast<uint32_t>(offset);
  }

  GuestKernel guest;
};

TEST_F(ObjectExports, PointersAreReferencesToTheHandle) {
  guest.Run([&] {
    const auto thread_id = guest.New<be_u32>();
    const auto handle = guest.New<be_u32>();
    const auto object = guest.New<be_u32>();
    // Created suspended, so that the thread is still there for both look-ups below.
    guest.Call("ExCreateThread", handle, 0, thread_id, 0, GuestKernel::kRunBody,
               GuestKernel::AddBody([] {}), system::kCreateSuspended);
    EXPECT_EQ(guest.Call("ObReferenceObjectByHandle", *handle,
                         TypeRecord(offsetof(GuestKernelBlock, thread_type)), object),
              X_STATUS_SUCCESS);
    // The record carries the handle, which ties the pointer given to the guest to the object in
    // the table.
    EXPECT_EQ(guest.At<DISPATCHER_HEADER>(*object)->native.handle, *handle);
    const auto looked_up = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("ObLookupThreadByThreadId", *thread_id, looked_up), X_STATUS_SUCCESS);
    EXPECT_EQ(*looked_up, *object);
    EXPECT_EQ(guest.Call("ObLookupThreadByThreadId", 12345, looked_up), X_STATUS_NOT_FOUND);

    // The thread has to run to its end first. Until then it would hold its handle open by itself
    // and hide the effect of the counts below.
    guest.Call("NtResumeThread", *handle, kNull);
    guest.Call("NtWaitForSingleObjectEx", *handle, 1, 0, kNull);
    guest.Call("NtClose", *handle);
    guest.Call("ObDereferenceObject", *object);
    // Two references were taken, one by handle and one by thread id. With the handle closed and
    // one reference given back, the other still keeps the entry.
    EXPECT_TRUE(IsOpen(*handle));
    guest.Call("ObDereferenceObject", *object);
    // An address that is no object's record is accepted and still answered with success.
    EXPECT_EQ(guest.Call("ObDereferenceObject", 0xDEADF00D), X_STATUS_SUCCESS);

    // 0xFFFFFFFE is the pseudo handle of the calling thread and leads to that thread's record.
    EXPECT_EQ(guest.Call("ObReferenceObjectByHandle", 0xFFFFFFFE, 0, object), X_STATUS_SUCCESS);
    EXPECT_EQ(*object, system::XThread::Current()->guest_object());

    // A mutant has no record to point to, so there is nothing to give back.
    guest.Call("NtCreateMutant", handle, kNull, 0);
    EXPECT_EQ(guest.Call("ObReferenceObjectByHandle", *handle, 0, object), X_STATUS_SUCCESS);
    EXPECT_EQ(*object, 0u);
    // One close is enough, so the call that gave back 0 has left no count behind.
    guest.Call("NtClose", *handle);
    EXPECT_FALSE(IsOpen(*handle));
  });
}

TEST_F(ObjectExports, TypesAreChecked) {
  guest.Run([&] {
    const uint32_t event = NewEvent();
    const uint32_t semaphores = TypeRecord(offsetof(GuestKernelBlock, semaphore_type));
    EXPECT_EQ(guest.Call("ObReferenceObjectByHandle", event, semaphores, kNull),
              X_STATUS_OBJECT_TYPE_MISMATCH);
    // Type 0 accepts an object of whatever type, and the out-pointer may be null.
    EXPECT_EQ(guest.Call("ObReferenceObjectByHandle", event, 0, kNull), X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("ObReferenceObjectByHandle", 0xF8001000, 0, kNull),
              X_STATUS_INVALID_HANDLE);
  });
}

TEST_F(ObjectExports, Names) {
  guest.Run([&] {
    // The hex escape must end the literal, because a hex digit after it would be read as part of
    // the escape. The look-up below differs only in the case of the ASCII letters.
    const uint32_t event = NewEvent("Caf\xE9");
    const auto found = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("ObOpenObjectByName", guest.NewAttributes("cAF\xE9"), 0, 0, found),
              X_STATUS_SUCCESS);
    EXPECT_EQ(*found, event);
    guest.Call("NtClose", event);
    // Creating and opening count one each, so the first close leaves one.
    EXPECT_TRUE(IsOpen(event));
    EXPECT_EQ(guest.Call("ObOpenObjectByName", guest.NewAttributes("other"), 0, 0, found),
              X_STATUS_OBJECT_NAME_NOT_FOUND);
    EXPECT_EQ(guest.Call("ObOpenObjectByName", kNull, 0, 0, found), X_STATUS_INVALID_PARAMETER);
    const auto unreadable = guest.NewAttributes("event");
    // The name's text now points at memory that cannot be read. The look-up has to answer that
    // there is no such name.
    guest.At<ANSI_STRING>(unreadable->name)->buffer = 0x7F000000;
    EXPECT_EQ(guest.Call("ObOpenObjectByName", unreadable, 0, 0, found),
              X_STATUS_OBJECT_NAME_NOT_FOUND);

    // One dereference takes back what the look-up by name gave.
    const auto name = guest.New<char>(16);
    std::strcpy(name.get(), "Caf\xE9");
    // Raises the count from one to two, so it takes the two closes below to remove the event.
    EXPECT_EQ(guest.Call("ObReferenceObjectByName", name, 0, 0, 0, kNull), X_STATUS_SUCCESS);
    guest.Call("NtClose", event);
    EXPECT_TRUE(IsOpen(event));
    guest.Call("NtClose", event);
    EXPECT_FALSE(IsOpen(event));
  });
}

TEST_F(ObjectExports, DuplicatesAndQueries) {
  guest.Run([&] {
    const uint32_t event = NewEvent();
    const auto copy = guest.New<be_u32>();
    // Option 1 closes the source handle once the copy is made.
    EXPECT_EQ(guest.Call("NtDuplicateObject", event, copy, 1), X_STATUS_SUCCESS);
    EXPECT_FALSE(IsOpen(event));
    const auto information = guest.New<be_u64>();
    EXPECT_EQ(guest.Call("NtQueryEvent", *copy, information), X_STATUS_SUCCESS);
    // The two 32-bit answers are read as one big-endian number: type 0 in the upper half and state
    // 1 in the lower half give 1.
    EXPECT_EQ(*information, 1u);  // manual reset, signalled
    // Its record still leads to it, although the handle in there is closed.
    const auto record = guest.New<be_u32>();
    EXPECT_EQ(guest.Call("ObReferenceObjectByHandle", *copy, 0, record), X_STATUS_SUCCESS);
    // The reset returns the old state, 1. The wait through the copy then times out, so record and
    // handle lead to the same event.
    EXPECT_EQ(guest.Call("KeResetEvent", *record), 1u);
    EXPECT_EQ(guest.Call("NtWaitForSingleObjectEx", *copy, 1, 0, guest.New<be_s64>()),
              X_STATUS_TIMEOUT);

    EXPECT_EQ(guest.Call("NtDuplicateObject", event, copy, 0), X_STATUS_INVALID_HANDLE);
    // A failed duplication overwrites the out slot with the invalid handle value.
    EXPECT_EQ(*copy, 0xFFFFFFFF);

    // A thread's duplicate outlives the thread.
    guest.Call("ExCreateThread", copy, 0, kNull, 0, GuestKernel::kRunBody,
               GuestKernel::AddBody([] {}), system::kCreateSuspended);
    // The slot can serve as source and target, as its value is read before the call.
    EXPECT_EQ(guest.Call("NtDuplicateObject", *copy, copy, 1), X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("NtResumeThread", *copy, kNull), X_STATUS_SUCCESS);
    EXPECT_EQ(guest.Call("NtWaitForSingleObjectEx", *copy, 1, 0, kNull), X_STATUS_SUCCESS);
    EXPECT_TRUE(IsOpen(*copy));

    const auto header = guest.New<KEVENT>();
    const auto opened = guest.New<be_u32>();
    // No call has initialised this record. Opening it yields a handle that is also stored in its
    // header.
    EXPECT_EQ(guest.Call("ObOpenObjectByPointer", header, opened), X_STATUS_SUCCESS);
    EXPECT_EQ(*opened, header->native.handle);
  });
}

}  // namespace
