// The title's online layer, against a web service in memory.

#include <nlohmann/json.hpp>

#include "await_background.h"
#include "netplay_service.h"
#include "set_flag.h"
#include "xam/apps/xgi_searches.h"
#include "xam/apps/xgi_sessions.h"
#include "xam_fixture.h"
#include "zub/net/session.h"
#include "zub/net/web_client.h"

namespace zub::test {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;

using namespace kernel::xam::apps::xgi;
using system::XSessionDetails;
using system::XSessionInfo;
using system::XSessionState;

// Lets a title host, join and search for sessions while NetplayService plays the web service.
// Messages are copied to guest memory by Send, or are built there and passed to SendAt when the
// handler writes into them. The title's view of a session is read back with kDetails, the
// service's from its list of ids and from TakeRequests. The service hears of changes from
// background work, so a test has to wait for that before it looks at the service or searches for a
// session it has just made.
constexpr uint32_t kSetContext = 0xB0006, kSetProperty = 0xB0007;
constexpr uint32_t kCreate = 0xB0010, kDelete = 0xB0011, kJoin = 0xB0012, kLeave = 0xB0013;
constexpr uint32_t kStart = 0xB0014, kEnd = 0xB0015, kModify = 0xB0018, kDetails = 0xB001D;
constexpr uint32_t kSearch = 0xB0016, kSearchById = 0xB001B, kSearchEx = 0xB001C;
constexpr uint32_t kSearchByIds = 0xB0060, kSearchWeighted = 0xB0065;

constexpr uint32_t kOnline = system::kSessionUsesPeerNetwork;
// Hosting includes the peer network flag. A session made without that flag is not joined at the
// service, even when it is given a known id.
constexpr uint32_t kHost = kOnline | system::kSessionHost;

struct Online : ConsoleWithTitle {
  // The body runs after the members are constructed, so the service already has its address. The
  // console, as the base, is up before either flag is set.
  Online() {
    SetFlag("xlive_web_api_address", service.url());
    SetFlag("xlive_web_timeout_ms", "10000");
  }

  uint32_t SendAt(uint32_t message, uint32_t buffer) {
    return Call("XMsgInProcessCall", 0xFB, message, buffer, 0);
  }
  // The record is copied, so whatever the handler writes into the message itself is lost to the
  // caller. Tests that need it, such as the search for the required size, keep a guest buffer and
  // use SendAt.
  template <class Message>
  uint32_t Send(uint32_t message, const Message& record) {
    const auto buffer = New<Message>();
    *buffer = record;
    return SendAt(message, buffer.guest_address());
  }

  // Answers its guest object.
  uint32_t NewSession(uint32_t flags, uint32_t info = kNull, uint32_t nonce = kNull) {
    const uint32_t out = NewWords({0});
    EXPECT_EQ(Call("XamSessionCreateHandle", out), 0);
    // The same word first receives the handle and is then overwritten with the object's address,
    // which is what the session messages take.
    EXPECT_EQ(Call("XamSessionRefObjByHandle", WordAt(out), out), 0);
    EXPECT_EQ(Send(kCreate, CreateMessage{.session = WordAt(out),
                                          .flags = flags,
                                          .max_public_slots = 4,
                                          .max_private_slots = 2,
                                          .session_info = info,
                                          .out_nonce = nonce}),
              0);
    return WordAt(out);
  }
  void ExpectDetails(uint32_t session, const XSessionDetails& expected) {
    const auto details = New<XSessionDetails>();
    EXPECT_EQ(Send(kDetails, DetailsMessage{session, sizeof(*details), details.guest_address()}),
              0);
    EXPECT_EQ(details->max_public_slots, expected.max_public_slots);
    EXPECT_EQ(details->max_private_slots, expected.max_private_slots);
    EXPECT_EQ(details->available_public_slots, expected.available_public_slots);
    EXPECT_EQ(details->available_private_slots, expected.available_private_slots);
    EXPECT_EQ(details->member_count, expected.member_count);
    // The count of returned members is held against member_count, so callers need not fill in that
    // field of the expected record.
    EXPECT_EQ(details->returned_member_count, expected.member_count);
    EXPECT_EQ(details->state, expected.state);
  }

  // What the service has been asked since the last call.
  std::vector<std::string> TakeRequests() {
    // Without the wait a request still on its way would be missed here and turn up in the next
    // call's list.
    AwaitBackground();
    return service.TakeRequests();
  }

  NetplayService service;
};

XAM_TEST_ON(Online, Sessions, AreHostedFromCreationToDeletion) {
  const auto info = New<XSessionInfo>();
  const auto nonce = New<be_u64>();
  const uint32_t session = NewSession(kHost, info.guest_address(), nonce.guest_address());
  // Creating a hosted session fills in both records, and the nonce can be computed again from the
  // id alone.
  EXPECT_EQ(*nonce, system::SessionNonce(info->id.value()));
  AwaitBackground();
  EXPECT_EQ(service.SessionIds().size(), 1);

  const auto xuids = New<std::array<be_u64, 2>>();
  *xuids = {0xB100000000000077, 0xB100000000000088};
  // The list of private slots has one word for each member: the first takes a public slot and the
  // second a private one, which leaves 4 - 1 = 3 and 2 - 1 = 1.
  const MembersMessage members = {.session = session,
                                  .count = 2,
                                  .xuids = xuids.guest_address(),
                                  .private_slots = NewWords({false, true})};
  EXPECT_EQ(Send(kJoin, members), 0);
  ExpectDetails(session, {.max_public_slots = 4,
                          .max_private_slots = 2,
                          .available_public_slots = 3,
                          .available_private_slots = 1,
                          .member_count = 2,
                          .state = XSessionState::kLobby});
  EXPECT_THAT(TakeRequests(), Contains(AllOf(HasSubstr("/join"), HasSubstr("00000088"),
                                             HasSubstr("[false,true]"))));
  // With a count of 1 only the first id, ending in 77, leaves. Its public slot is free again, so 4
  // public and 1 private are open, with one member left.
  EXPECT_EQ(Send(kLeave, MembersMessage{session, 1, xuids.guest_address()}), 0);
  EXPECT_EQ(Send(kModify, ModifyMessage{session, kHost, 6, 3}), 0);
  EXPECT_EQ(Send(kStart, StateMessage{session}), 0);
  // The modification shows in the maximums, now 6 and 3, while the open slots are still the 4 and
  // 1 counted before it.
  XSessionDetails details = {.max_public_slots = 6,
                             .max_private_slots = 3,
                             .available_public_slots = 4,
                             .available_private_slots = 1,
                             .member_count = 1,
                             .state = XSessionState::kInGame};
  ExpectDetails(session, details);
  EXPECT_THAT(TakeRequests(), AllOf(Contains(HasSubstr("/leave")), Contains(HasSubstr("/modify"))));
  EXPECT_EQ(Send(kEnd, StateMessage{session}), 0);
  details.state = XSessionState::kReporting;
  ExpectDetails(session, details);
  // Waits until the end of the match has reached the service, and drops the requests so far, so
  // that the join looked for below can only be a new one.
  TakeRequests();
  EXPECT_THAT(service.SessionIds(), IsEmpty());
  // Ending the match removed the session from the service. Starting again brings it back there and
  // enters the member who had stayed, without a new kJoin.
  EXPECT_EQ(Send(kStart, StateMessage{session}), 0);
  EXPECT_THAT(TakeRequests(), Contains(AllOf(HasSubstr("/join"), HasSubstr("00000088"))))
      << "in the next match";
  EXPECT_EQ(service.SessionIds().size(), 1);

  // A list of this many ids cannot lie in 32 bits of address space. The count is refused both with
  // a list and without one.
  EXPECT_EQ(Send(kJoin, MembersMessage{session, ~0u, xuids.guest_address()}), X_E_INVALID_ARGUMENT);
  EXPECT_EQ(Send(kJoin, MembersMessage{session, ~0u}), X_E_INVALID_ARGUMENT);
  // One byte too few has to be refused before anything is written, since the address given leads
  // to a mere 16 bytes.
  EXPECT_EQ(
      Send(kDetails, DetailsMessage{session, sizeof(XSessionDetails) - 1, xuids.guest_address()}),
      X_E_FAIL);
  // An object that carries an event's handle is not taken for a session.
  EXPECT_EQ(Send(kDelete, StateMessage{NewWords({NewRequest()->event})}), X_E_FAIL);
  SetFlag("xlive_web_delete_session_on_end", "false");  // which is about the end of a match
  EXPECT_EQ(Send(kDelete, StateMessage{session}), 0);
  AwaitBackground();
  EXPECT_THAT(service.SessionIds(), IsEmpty());
}

XAM_TEST_ON(Online, Sessions, OfOthersAreJoinedAndLeft) {
  service.AddSession({{"id", "0000000000000042"}, {"hostAddress", "203.0.113.9"}});
  const auto info = New<XSessionInfo>();
  // A session that is not hosted takes its id from the title's record, where hosting writes it.
  // The service spells the same id as 16 hexadecimal digits.
  info->id = 0x42;
  const uint32_t session = NewSession(kOnline, info.guest_address());
  // Creation alone enters the signed-in user, whose id ends in these digits; no kJoin is sent.
  // Deletion likewise takes the user out again.
  EXPECT_THAT(TakeRequests(), Contains(AllOf(HasSubstr("42/join"), HasSubstr("22334455"))));
  EXPECT_EQ(Send(kDelete, StateMessage{session}), 0);
  EXPECT_THAT(TakeRequests(), Contains(HasSubstr("42/leave")));
  NewSession(0, info.guest_address());
  EXPECT_THAT(TakeRequests(), Not(Contains(HasSubstr("/join"))));
}

// What a search leaves with the title.
struct SearchResults {
  be_u32 count;
  be_u32 sessions;
};

// The properties and contexts are not part of the record: each pair of a count and an address
// leads to an array elsewhere in guest memory.
struct FoundSession {
  XSessionInfo info;
  be_u32 open_public_slots;
  be_u32 open_private_slots;
  be_u32 filled_public_slots;
  be_u32 filled_private_slots;
  be_u32 property_count;
  be_u32 context_count;
  be_u32 properties;
  be_u32 contexts;
};

// The type is a single byte at offset 8, and the filler behind it brings the value to 16 and the
// whole record to 24 bytes.
struct Property {
  be_u32 id;
  be_u32 unused_04;
  system::UserDataType type;
  uint8_t unused_09[7];
  be_u32 value;  // of a number its bits, else the size of what lies at the address
  be_u32 address;
};

// The top four bits of a property's id give its type: 6 for binary data, 1 for a 32-bit number.
constexpr uint32_t kBinaryProperty = 0x60000002, kNumberProperty = 0x10000003;
constexpr uint32_t kGameType = 0x8001, kGameMode = 0x8003;

XAM_TEST_ON(Online, Searches, FindWhatTheHostsHaveSaid) {
  constexpr X_HRESULT kResultBufferTooSmall = 0x80155207;
  constexpr uint32_t kWanted = 4;
  // Each message keeps its ResultBuffer at a different offset, so the table records the place and
  // one loop can serve them all.
  const struct {
    uint32_t message;
    size_t results;  // where the message has its ResultBuffer
    bool by_id = false;
  } kSearches[] = {{kSearch, offsetof(SearchMessage, results)},
                   {kSearchEx, offsetof(SearchExMessage, results)},
                   {kSearchWeighted, offsetof(WeightedSearchMessage, results)},
                   {kSearchById, offsetof(SearchByIdsMessage, results), true},
                   {kSearchByIds, offsetof(SearchByIdsMessage, results), true}};
  // An id is 64 bits, here a high and a low word. The list comes to four: 0x999, which no session
  // has, and 1 to 3. Session 4 is known to the service but not asked for, so a search by id finds
  // three.
  Words ids = {0, 0x999};
  for (uint32_t id = 1; id <= 4; ++id) {
    // The game type 5, the binary property "abcdef", the number 9.
    service.AddSession({{"id", fmt::format("{:016x}", id)},
                        {"hostAddress", "203.0.113.9"},
                        {"openPublicSlotsCount", 3},
                        {"filledPrivateSlotsCount", 1}},
                       {"AYAAAAAAAAAAAAAAAAAABQAAAAA=", "AgAAYAYAAAAAAAAAYWJjZGVmAABhYmNkZWY=",
                        "AwAAEAEAAAAAAAAAAAAACQAAAAA="});
    if (id < 4) ids.insert(ids.end(), {0, id});
  }
  for (const auto& [message, place, by_id] : kSearches) {
    SCOPED_TRACE(message);
    const auto buffer = New<WeightedSearchMessage>();  // the largest
    if (by_id) {
      *At<SearchByIdsMessage>(buffer.guest_address()) = {.id_count = kWanted, .ids = NewWords(ids)};
    } else {
      buffer->query.result_count = kWanted;
    }
    const auto room = At<ResultBuffer>(buffer.guest_address() + static_cast<uint32_t>(place));
    // The first round has no room and is answered with the size needed. That size is counted from
    // the four sessions wanted, not from those found.
    EXPECT_EQ(SendAt(message, buffer.guest_address()), kResultBufferTooSmall);
    EXPECT_EQ(room->size, kWanted * sizeof(FoundSession));

    const auto results = New<SearchResults>(room->size);
    room->address = results.guest_address();
    EXPECT_EQ(SendAt(message, buffer.guest_address()), 0);
    // Asserted, because the lines below read the third result.
    ASSERT_EQ(results->count, by_id ? 3 : 4);
    // The size asked for covers four sessions but not the 8 bytes of the header before them. Four
    // results therefore lie elsewhere in guest memory, while three fit right behind the header.
    const bool is_in_the_buffer = results->sessions == results.guest_address() + sizeof(*results);
    EXPECT_EQ(is_in_the_buffer, by_id) << "three fit";

    const FoundSession& third = At<FoundSession>(results->sessions).get()[2];
    EXPECT_EQ(third.info.id.value(), 3);
    // The address as one number: CB, 00, 71 and 09 are 203, 0, 113 and 9.
    EXPECT_EQ(third.info.host.ip, 0xCB007109);
    EXPECT_EQ(third.open_public_slots, 3);
    EXPECT_EQ(third.filled_private_slots, 1);
    ASSERT_EQ(third.context_count, 1);
    EXPECT_THAT(WordsAt(third.contexts, 2), ElementsAre(kGameType, 5));
    ASSERT_EQ(third.property_count, 2);
    const auto& [binary, number] = *At<std::array<Property, 2>>(third.properties);
    EXPECT_EQ(binary.id, kBinaryProperty);
    EXPECT_EQ(binary.type, system::UserDataType::kBinary);
    EXPECT_EQ(binary.value, 6);
    // The comparison needs a zero behind the six bytes, which the size in value does not count.
    EXPECT_STREQ(At<char>(binary.address).get(), "abcdef");
    EXPECT_EQ(number.id, kNumberProperty);
    EXPECT_EQ(number.type, system::UserDataType::kInt32);
    EXPECT_EQ(number.value, 9);
  }
}

// Thirty thousand properties would fill the title's memory, search by search.
XAM_TEST_ON(Online, Searches, TakeOnlySoMuchFromAStranger) {
  constexpr uint32_t kMostBytes = 8 << 10;
  service.AddSession({{"id", "0000000000000001"}, {"hostAddress", "203.0.113.9"}},
                     std::vector<std::string>(30000, "AwAAEAEAAAAAAAAAAAAACQAAAAA="));
  constexpr uint32_t kRoom = 4 * sizeof(FoundSession);
  const auto results = New<SearchResults>(kRoom);
  EXPECT_EQ(Send(kSearch, SearchMessage{.query = {.result_count = 4},
                                        .results = {kRoom, results.guest_address()}}),
            0);
  ASSERT_EQ(results->count, 1);
  // At 24 bytes a property, 8192 bytes hold 341 of the 30000, and the division drops the 8 bytes
  // left over.
  EXPECT_EQ(At<FoundSession>(results->sessions)->property_count, kMostBytes / sizeof(Property));
}

// Before a match a host says what is played, and enters its own player by index.
XAM_TEST_ON(Online, Sessions, AreFoundWithTheContextsAndPropertiesOfTheirHost) {
  const auto tell = [&](uint32_t message, const Words& words) {
    EXPECT_EQ(SendAt(message, NewWords(words)), 0);
  };
  // The context's id and value are the fifth and sixth word of the message. A property has its id
  // there too, followed by the size of its value and the address where it lies.
  tell(kSetContext, {0, 0, 0, 0, kGameMode, 7});
  tell(kSetProperty, {0, 0, 0, 0, kNumberProperty, 4, NewWords({9})});
  const auto info = New<XSessionInfo>();
  const uint32_t session = NewSession(kHost, info.guest_address());
  // The player is named by index and the list of ids stays null. One public slot is taken, which
  // leaves 3 and 2.
  EXPECT_EQ(Send(kJoin, MembersMessage{.session = session,
                                       .count = 1,
                                       .user_indices = NewWords({0}),
                                       .private_slots = NewWords({false})}),
            0);
  ExpectDetails(session, {.max_public_slots = 4,
                          .max_private_slots = 2,
                          .available_public_slots = 3,
                          .available_private_slots = 2,
                          .member_count = 1,
                          .state = XSessionState::kLobby});

  constexpr uint32_t kRoom = 4 * sizeof(FoundSession);
  const auto results = New<SearchResults>(kRoom);
  const auto id = New<be_u64>();
  *id = info->id.value();
  // The session has to be at the service before the search, or nothing would be found.
  AwaitBackground();
  EXPECT_EQ(Send(kSearchByIds, SearchByIdsMessage{.id_count = 1,
                                                  .ids = id.guest_address(),
                                                  .results = {kRoom, results.guest_address()}}),
            0);
  ASSERT_EQ(results->count, 1);
  const FoundSession& found = *At<FoundSession>(results->sessions);
  // Gathered by id, so that neither the order nor anything else the session carries matters to the
  // checks below.
  std::map<uint32_t, uint32_t> properties, contexts;
  for (uint32_t i = 0; i < found.property_count; ++i) {
    const Property& property = At<Property>(found.properties).get()[i];
    properties[property.id] = property.value;
  }
  for (uint32_t i = 0; i < found.context_count; ++i) {
    const GuestContext& context = At<GuestContext>(found.contexts).get()[i];
    contexts[context.id] = context.value;
  }
  EXPECT_THAT(properties, Contains(Pair(kNumberProperty, 9)));
  EXPECT_THAT(contexts, Contains(Pair(kGameMode, 7)));
}

}  // namespace
}  // namespace zub::test
