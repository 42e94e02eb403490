// Handles, names and the objects themselves, from the host's side.

#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "kernel_fixture.h"
#include "zub/core/clock.h"
#include "zub/system/enumerator.h"
#include "zub/system/io_completion.h"
#include "zub/system/notify_listener.h"
#include "zub/system/symbolic_link.h"

namespace zub::test {
namespace {

using system::MakeObject;
using system::object_ref;
using system::XEvent;
using system::XObject;
using system::XObjectKind;
using system::XSemaphore;
using system::XSymbolicLink;
using testing::ElementsAre;

constexpr int64_t kPoll = 0;

// This is a real wait, so asking can change the answer: each success takes one count from a
// semaphore.
bool IsSignaled(XObject& object) {
  return object.WaitForSignal(0, 0, false, &kPoll) == X_STATUS_SUCCESS;
}

class ObjectTest : public KernelTest {
 protected:
  // Tells when it goes, and is not found before it is there.
  struct Probe : system::XEnumerator {
    // The handle is already assigned when this body runs, yet the table must not give the object
    // out. Otherwise another thread could call virtual methods while the Probe part is still being
    // built.
    Probe(system::KernelState* kernel_state, std::atomic<int>* gone)
        : XEnumerator(kernel_state, 1, 1), gone(gone) {
      EXPECT_FALSE(kernel_state->object_table()->ObjectRefForHandle(handle())) << "half made";
    }
    ~Probe() override { ++*gone; }
    X_RESULT CopyItemsOut(uint32_t, uint8_t*, uint32_t, uint32_t*) override { return 0; }
    std::atomic<int>* const gone;
  };

  system::util::ObjectTable& table = *kernel->object_table();
  // Only the pointer is temporary. The handle keeps the link alive, so this slot stays taken and
  // the first object a test makes gets first_free + 4.
  uint32_t first_free = MakeObject<XSymbolicLink>(kernel)->handle();
};

TEST_F(ObjectTest, HandlesKeepObjectsAndAreUsedAgain) {
  std::atomic<int> gone = 0;
  auto object = MakeObject<Probe>(kernel, &gone);
  const uint32_t handle = object->handle();
  EXPECT_EQ(handle, first_free + 4);
  uint32_t clone = 0;
  EXPECT_EQ(table.CloneHandle(handle, &clone), X_STATUS_SUCCESS);
  EXPECT_EQ(clone, handle + 4);
  object.reset();
  // The lookup ignores the low two bits, since handles go up in steps of 4.
  EXPECT_TRUE(table.ObjectRefForHandle(handle | 3));
  EXPECT_FALSE(table.ObjectRefForHandle<XEvent>(handle));

  EXPECT_EQ(table.AddHandleReference(handle), X_STATUS_SUCCESS);
  // The clone has its own references, so the object outlives this handle and then names the clone
  // as its own.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(table.DropHandleReference(handle), X_STATUS_SUCCESS);
  EXPECT_FALSE(table.ObjectRefForHandle(handle));
  EXPECT_EQ(table.ObjectRefForHandle(clone)->handle(), clone);
  EXPECT_EQ(gone, 0);
  EXPECT_EQ(table.RemoveHandle(clone), X_STATUS_SUCCESS);
  EXPECT_EQ(gone, 1);
  EXPECT_EQ(MakeObject<XSymbolicLink>(kernel)->handle(), handle);

  // 0xF9000000 lies above the handles in use: counted from 0xF8000000 it would be slot 4194304.
  for (const uint32_t bad : {0u, 0xFFFFFFFFu, 0xF9000000u, 0x1234u}) {
    EXPECT_FALSE(table.ObjectRefForHandle(bad));
    EXPECT_EQ(table.CloneHandle(bad, nullptr), X_STATUS_INVALID_HANDLE);
    EXPECT_EQ(table.DropHandleReference(bad), X_STATUS_INVALID_HANDLE);
  }
}

// The guest duplicates a handle and closes the source, while a pointer holds the object too.
TEST_F(ObjectTest, ReferencesGoOverToTheHandleThatIsLeft) {
  const auto event = MakeObject<XEvent>(kernel);
  event->AddHandleReference();
  uint32_t clone;
  table.CloneHandle(event->handle(), &clone);
  // The reference added through the event is still open here and goes over to the clone. The
  // event's own drop then counts against the clone, which is left with one reference for the last
  // drop to end.
  table.RemoveHandle(event->handle());
  event->DropHandleReference();
  EXPECT_EQ(table.ObjectRefForHandle(clone), event);
  table.DropHandleReference(clone);
  EXPECT_FALSE(table.ObjectRefForHandle(clone));
}

// Every thread makes objects and closes handles more often than it may, so also those of others.
TEST_F(ObjectTest, ManyThreadsShareTheTable) {
  constexpr int kThreads = 8;
  constexpr int kRounds = 3000;
  std::atomic<int> gone = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      for (int round = 0; round < kRounds; ++round) {
        const auto object = MakeObject<Probe>(kernel, &gone);
        const uint32_t handle = object->handle();
        uint32_t clone = 0;
        table.CloneHandle(handle, &clone);
        // Each lookup takes a short reference to whatever a thread holds there, so a thread other
        // than the maker may be the one that destroys a probe.
        for (uint32_t other = 1; other <= kThreads; ++other) {
          table.ObjectRefForHandle(first_free + 4 * other);
        }
        // The second pair is one drop too many for each handle. By then the number may belong to
        // another thread's probe, which loses its handle early. The loop after this strips
        // whatever handles are left, so that this thread's pointer no longer shares the object
        // with the table when the round ends.
        for (const uint32_t closed : {handle, clone, handle, clone}) {
          table.DropHandleReference(closed);
        }
        while (object->handle()) object->RemoveFromTable();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(gone, kThreads * kRounds);
  EXPECT_EQ(MakeObject<XSymbolicLink>(kernel)->handle(), first_free + 4);
}

TEST_F(ObjectTest, TheTableGrowsPastItsFirstSlots) {
  // Handles keep the links alive, so each pass takes a new slot, up to 0xF800FFFC, the last of
  // 16384. The next handle is 0xF8010004, not 0xF8010000, and old handles must survive the growth.
  uint32_t last = 0;
  while (last != 0xF8000000 + 4 * 16383) last = MakeObject<XSymbolicLink>(kernel)->handle();
  EXPECT_EQ(MakeObject<XSymbolicLink>(kernel)->handle(), 0xF8010004);
  EXPECT_EQ(MakeObject<XSymbolicLink>(kernel)->handle(), 0xF8010008);
  EXPECT_TRUE(table.ObjectRefForHandle(last));
}

TEST_F(ObjectTest, NamesGoWithTheLastHandleOfTheirOwner) {
  const uint32_t attributes = guest.NewAttributes("Caf\xE9 One").guest_address();
  auto owner = MakeObject<XEvent>(kernel);
  owner->ApplyObjectAttributes(attributes);
  auto second = MakeObject<XEvent>(kernel);
  // The first event has the name, so this one does not get it, and its removal below must leave
  // the owner's binding alone.
  second->ApplyObjectAttributes(attributes);
  const auto found = [&] { return kernel->LookupNamedObject<XEvent>(attributes); };

  EXPECT_EQ(table.BindObjectName("cAF\xE9 oNE", 1), X_STATUS_OBJECT_NAME_COLLISION);
  second->RemoveFromTable();
  EXPECT_EQ(found(), owner);
  uint32_t clone;
  table.CloneHandle(owner->handle(), &clone);
  table.RemoveHandle(owner->handle());
  EXPECT_EQ(found(), owner);
  // The pointer still holds the event, but the name goes with the last handle.
  table.RemoveHandle(clone);
  EXPECT_FALSE(found());
}

TEST_F(ObjectTest, RecordsInGuestMemoryLeadToTheirObjects) {
  const auto records = guest.New<KSEMAPHORE[2]>();
  KSEMAPHORE& first = (*records)[0];
  // The record is filled in as a guest would do it. The first lookup builds a semaphore with a
  // count of 2 from it, and the next one leads back to that object.
  first.header.type = kSemaphoreObject;
  first.header.signal_state = 2;
  first.limit = 5;
  const auto semaphore = XObject::FromGuestObject<XSemaphore>(kernel, &first.header);
  ASSERT_TRUE(semaphore);
  EXPECT_EQ(XObject::FromGuestObject(kernel, &first.header), semaphore);
  EXPECT_FALSE(XObject::FromGuestObject<XEvent>(kernel, &first.header));
  EXPECT_TRUE(IsSignaled(*semaphore) && IsSignaled(*semaphore) && !IsSignaled(*semaphore));

  // A copy of the record is not the object, nor is a record whose handle went to another one.
  (*records)[1] = first;
  EXPECT_FALSE(XObject::FromGuestObject(kernel, &(*records)[1].header));
  const uint32_t handle = semaphore->handle();
  semaphore->RemoveFromTable();
  // The old record still carries this number, which now belongs to an event, so the lookup cannot
  // go by the handle alone.
  EXPECT_EQ(MakeObject<XEvent>(kernel)->handle(), handle);
  EXPECT_FALSE(XObject::FromGuestObject(kernel, &first.header));

  // The guest begins anew in the same place, without telling.
  first = {};
  first.header.signal_state = 1;
  // Type zero makes an event. Clearing the record wipes its tie to that event, so the next lookup
  // makes a new one and the old one must leave the table.
  const auto event = XObject::FromGuestObject<XEvent>(kernel, &first.header);
  ASSERT_TRUE(event);
  const uint32_t event_handle = event->handle();
  first = {};
  const auto next = XObject::FromGuestObject<XEvent>(kernel, &first.header);
  EXPECT_NE(next, event);
  // The new event may have the same handle number, so this compares objects.
  EXPECT_FALSE(table.ObjectRefForHandle(event_handle) == event);

  first.header = {};
  first.header.type = kNotificationTimer;
  EXPECT_FALSE(XObject::FromGuestObject(kernel, &first.header));
  EXPECT_FALSE(first.header.is_bound());
}

TEST_F(ObjectTest, ObjectsWithoutAHostPartCountAsSignaled) {
  auto link = MakeObject<XSymbolicLink>(kernel);
  auto event = MakeObject<XEvent>(kernel);
  event->SetupNew(false, false);
  auto set = MakeObject<XEvent>(kernel);
  set->SetupNew(true, true);
  const auto wait = [](std::initializer_list<XObject*> objects, uint32_t type) {
    return XObject::WaitForMany({objects.begin(), objects.size()}, type, 0, 0, false, &kPoll);
  };
  EXPECT_EQ(link->WaitForSignal(0, 0, false, nullptr), X_STATUS_SUCCESS);
  // The first signaled index wins. The event at 0 is not set and the link at 1 counts as signaled,
  // so the answer is 1.
  EXPECT_EQ(wait({event.get(), link.get(), set.get()}, XObject::kWaitAny), 1u);
  EXPECT_EQ(wait({set.get(), link.get()}, XObject::kWaitAny), 0u);
  EXPECT_EQ(wait({link.get(), set.get()}, XObject::kWaitAll), 0u);
  EXPECT_EQ(wait({link.get(), event.get()}, XObject::kWaitAll), X_STATUS_TIMEOUT);
  EXPECT_EQ(wait({}, XObject::kWaitAny), X_STATUS_UNSUCCESSFUL);
}

TEST_F(ObjectTest, TimeoutsAreRelativeOrGuestTimes) {
  auto event = MakeObject<XEvent>(kernel);
  event->SetupNew(false, false);
  const auto millis = [&](int64_t timeout) {
    const uint64_t begin = thread::TickCountMillis();
    EXPECT_EQ(event->WaitForSignal(0, 0, false, &timeout), X_STATUS_TIMEOUT);
    return thread::TickCountMillis() - begin;
  };
  // Times are in units of 100 ns, negative ones from now: -300'000 is 30 ms, and 29 allows for
  // rounding. Taken as relative, 1'000'000'000 would last 100 s and break the limit.
  EXPECT_GE(millis(-300'000), 29u);
  EXPECT_LT(millis(1'000'000'000), 10'000u);  // long past
  EXPECT_GE(millis(GuestClock::ReadGuestFileTime() + 400'000), 29u);
}

TEST_F(ObjectTest, CompletionPortsHandRecordsOutInOrder) {
  auto port = MakeObject<system::XIOCompletion>(kernel);
  constexpr uint32_t kRecords = 3000;
  system::IOCompletionRecord record = {};
  for (uint32_t i = 0; i < kRecords; ++i) port->QueueCompletion({i, 0, 0, 0});
  uint32_t taken = 0;
  while (port->WaitForCompletion(0, &record)) EXPECT_EQ(record.key, taken++);
  EXPECT_EQ(taken, kRecords);

  std::thread producer([&] { port->QueueCompletion({7, 1, 2, 3}); });
  EXPECT_TRUE(port->WaitForCompletion(-100'000'000, &record));
  producer.join();
  EXPECT_EQ(record.information, 3u);
  EXPECT_FALSE(port->WaitForCompletion(-100'000, &record));
}

TEST_F(ObjectTest, EnumeratorsHandOutPagesThatFit) {
  struct Item {
    uint32_t value;
  };
  auto enumerator = MakeObject<system::XStaticEnumerator<Item>>(kernel, 2);
  EXPECT_EQ(enumerator->SetupNew(1, 0xFA, 2, 3, 4), X_STATUS_SUCCESS);
  EXPECT_EQ(enumerator->GuestRecord<EnumeratorHeader>()->items_per_call, 2u);
  for (uint32_t i = 0; i < 6; ++i) enumerator->AddItem()->value = i;
  std::vector<Item> page(2);
  const auto next = [&](uint32_t buffer_size) -> std::pair<X_RESULT, uint32_t> {
    uint32_t count = 0;
    const X_RESULT result =
        enumerator->CopyItemsOut(0, reinterpret_cast<uint8_t*>(page.data()), buffer_size, &count);
    return {result, count};
  };
  // A size of 0 turns the size check off. 3 bytes cannot hold a 4-byte item, and that failure must
  // not move the position; 7 bytes hold one. The six items thus come out as 2, 1, 2 and 1.
  EXPECT_EQ(next(0), std::pair(X_ERROR_SUCCESS, 2u));
  EXPECT_EQ(next(3), std::pair(X_ERROR_INSUFFICIENT_BUFFER, 0u));
  EXPECT_EQ(next(7), std::pair(X_ERROR_SUCCESS, 1u));
  EXPECT_EQ(page[0].value, 2u);
  // The page has room for two items. The enumerator's limit per call, not the 100 bytes stated
  // here, keeps the copy inside it.
  EXPECT_EQ(next(100), std::pair(X_ERROR_SUCCESS, 2u));
  EXPECT_EQ(next(100), std::pair(X_ERROR_SUCCESS, 1u));
  EXPECT_EQ(page[0].value, 5u);
  EXPECT_EQ(next(100), std::pair(X_ERROR_NO_MORE_FILES, 0u));
}

TEST_F(ObjectTest, QueuedCallsAreLinkedThroughGuestMemory) {
  const auto entries = guest.New<GuestListEntry[3]>();
  const GuestListEntry* const links = *entries;
  const uint32_t items = entries.guest_address();
  system::GuestLinkedList& list = *kernel->queued_dpcs();
  for (uint32_t i = 0; i < 3; ++i) list.Insert(items + 8 * i);
  EXPECT_EQ(links[2].next, items + 8);
  EXPECT_EQ(links[0].next, system::GuestLinkedList::kEnd);
  // Insert works at the front, so the list is 2, 1, 0 here. Taking out the middle must join its
  // neighbours in both directions.
  list.Remove(items + 8);
  EXPECT_FALSE(list.IsQueued(items + 8));
  EXPECT_EQ(links[2].next, items);
  EXPECT_EQ(links[0].previous, items + 16);
  EXPECT_EQ(list.Shift(), items + 16);
  EXPECT_TRUE(list.IsQueued(items));
  EXPECT_EQ(list.Shift(), items);
  EXPECT_EQ(list.Shift(), system::GuestLinkedList::kEnd);
  EXPECT_FALSE(list.HasAny());
}

TEST_F(ObjectTest, ListenersHearWhatTheyAskedFor) {
  struct Listener {
    object_ref<system::XNotifyListener> object;
    std::vector<uint32_t> Hear() {
      std::vector<uint32_t> heard;
      uint32_t id, data;
      while (object->TakeNotification(&id, &data)) heard.insert(heard.end(), {id, data});
      return heard;
    }
  };
  const auto listen = [&](uint64_t mask) {
    Listener listener{MakeObject<system::XNotifyListener>(kernel)};
    listener.object->SetupNew(mask, 0);
    return listener;
  };
  // The bits of an id from 25 up choose the mask bit: 0x0A000001 >> 25 is 5, and 9 >> 25 is 0.
  Listener music = listen(1 << 5);
  Listener system_area = listen(1);
  Listener late = listen(1 | 1 << 5);
  EXPECT_THAT(music.Hear(), ElementsAre());
  // The first listener for this area finds these waiting. The later one with the same mask bit
  // does not get them again.
  EXPECT_THAT(system_area.Hear(),
              ElementsAre(9, 1, 9, 0, 10, 1, 10, 1, 18, 0, 18, 0, 19, 0, 19, 0));

  kernel->BroadcastNotification(0x0A000001, 3);
  kernel->BroadcastNotification(0x0A010001, 4);  // a later version than the title knows
  kernel->BroadcastNotification(9, 1);
  EXPECT_TRUE(IsSignaled(*music.object));
  EXPECT_THAT(music.Hear(), ElementsAre(0x0A000001, 3));
  EXPECT_FALSE(IsSignaled(*music.object));
  EXPECT_THAT(system_area.Hear(), ElementsAre(9, 1));
  uint32_t data = 0;
  // This takes a record from behind an older one, which stays queued for the next Hear.
  EXPECT_TRUE(late.object->TakeNotificationById(9, &data));
  EXPECT_FALSE(late.object->TakeNotificationById(9, &data));
  EXPECT_THAT(late.Hear(), ElementsAre(0x0A000001, 3));
}

}  // namespace
}  // namespace zub::test
