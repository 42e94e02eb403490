// The title's online layer, against a web service in memory.

#include <nlohmann/json.hpp>

#include "await_background.h"
#include "netplay_service.h"
#include "set_flag.h"
#include "xam_fixture.h"
#include "zub/net/session.h"

namespace zub::test {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;

constexpr uint32_t kCreate = 0xB0010, kDelete = 0xB0011, kJoin = 0xB0012, kLeave = 0xB0013;
constexpr uint32_t kSearch = 0xB0016, kModify = 0xB0018, kDetails = 0xB001D;

struct Online : ConsoleWithTitle {
  Online() {
    SetFlag("xlive_web_api_address", service.url());
    SetFlag("xlive_web_timeout_ms", "10000");
  }

  uint32_t SendAt(uint32_t message, uint32_t buffer) {
    return Call("XMsgInProcessCall", 0xFB, message, buffer, 0);
  }
  uint32_t Send(uint32_t message, const Words& words) { return SendAt(message, NewWords(words)); }

  // Answers its guest object.
  uint32_t NewSession(uint32_t flags, uint32_t info = kNull, uint32_t nonce = kNull) {
    const uint32_t out = NewWords({0});
    EXPECT_EQ(Call("XamSessionCreateHandle", out), 0);
    EXPECT_EQ(Call("XamSessionRefObjByHandle", WordAt(out), out), 0);
    EXPECT_EQ(Send(kCreate, {WordAt(out), flags, 4, 2, 0, info, nonce}), 0);
    return WordAt(out);
  }
  // Slots in all and free ones, both public and private; members, twice; the state.
  Words Details(uint32_t session) {
    const uint32_t details = NewWords(Words(32));
    EXPECT_EQ(Send(kDetails, {session, 128, details, 0, 0, 0}), 0);
    return WordsAt(details + 16, 7);
  }

  // What the service has been asked since the last call.
  std::vector<std::string> TakeRequests() {
    AwaitBackground();
    return service.TakeRequests();
  }

  NetplayService service;
};

XAM_TEST_ON(Online, Sessions, AreHostedFromCreationToDeletion) {
  const auto info = New<system::XSessionInfo>();
  const auto nonce = New<be_u64>();
  const uint32_t session = NewSession(0x21, info.guest_address(), nonce.guest_address());
  EXPECT_EQ(*nonce, system::SessionNonce(info->id.value()));
  AwaitBackground();
  EXPECT_EQ(service.SessionIds().size(), 1);

  const uint32_t xuids = NewWords({0xB1000000, 0x77, 0xB1000000, 0x88});
  EXPECT_EQ(Send(kJoin, {session, 2, xuids, kNull, NewWords({0, 1})}), 0);
  EXPECT_THAT(Details(session), ElementsAre(4, 2, 3, 1, 2, 2, 0));
  EXPECT_THAT(TakeRequests(), Contains(AllOf(HasSubstr("/join"), HasSubstr("00000088"),
                                             HasSubstr("[false,true]"))));
  EXPECT_EQ(Send(kLeave, {session, 1, xuids, kNull, 0}), 0);
  EXPECT_EQ(Send(kModify, {session, 0x21, 6, 3}), 0);
  EXPECT_EQ(Send(0xB0014, {session, 0, 0, 0}), 0);
  EXPECT_THAT(Details(session), ElementsAre(6, 3, 4, 1, 1, 1, 2));
  EXPECT_THAT(TakeRequests(), AllOf(Contains(HasSubstr("/leave")), Contains(HasSubstr("/modify"))));
  EXPECT_EQ(Send(0xB0015, {session, 0, 0, 0}), 0);
  EXPECT_EQ(Details(session).back(), 3);
  TakeRequests();
  EXPECT_THAT(service.SessionIds(), IsEmpty());
  EXPECT_EQ(Send(0xB0014, {session, 0, 0, 0}), 0);
  EXPECT_THAT(TakeRequests(), Contains(AllOf(HasSubstr("/join"), HasSubstr("00000088"))))
      << "in the next match";
  EXPECT_EQ(service.SessionIds().size(), 1);

  EXPECT_EQ(Send(kJoin, {session, ~0u, xuids, kNull, kNull}), 0x80070057);
  EXPECT_EQ(Send(kJoin, {session, ~0u, kNull, kNull, kNull}), 0x80070057);
  EXPECT_EQ(Send(kDetails, {session, 127, xuids, 0, 0, 0}), 0x80004005);
  EXPECT_EQ(Send(kDelete, {NewWords({NewRequest()->event}), 0, 0, 0}), 0x80004005);
  SetFlag("xlive_web_delete_session_on_end", "false");  // which is about the end of a match
  EXPECT_EQ(Send(kDelete, {session, 0, 0, 0}), 0);
  AwaitBackground();
  EXPECT_THAT(service.SessionIds(), IsEmpty());
}

XAM_TEST_ON(Online, Sessions, OfOthersAreJoinedAndLeft) {
  service.AddSession({{"id", "0000000000000042"}, {"hostAddress", "203.0.113.9"}});
  const auto info = New<system::XSessionInfo>();
  info->id = 0x42;
  const uint32_t session = NewSession(0x20, info.guest_address());
  EXPECT_THAT(TakeRequests(), Contains(AllOf(HasSubstr("42/join"), HasSubstr("22334455"))));
  EXPECT_EQ(Send(kDelete, {session, 0, 0, 0}), 0);
  EXPECT_THAT(TakeRequests(), Contains(HasSubstr("42/leave")));
  NewSession(0x00, info.guest_address());
  EXPECT_THAT(TakeRequests(), Not(Contains(HasSubstr("/join"))));
}

XAM_TEST_ON(Online, Searches, FindWhatTheHostsHaveSaid) {
  // The results' size stands at `at`, and their address behind it.
  const struct {
    uint32_t message, at;
  } kSearches[] = {{kSearch, 6}, {0xB001C, 6}, {0xB0065, 9}, {0xB001B, 3}, {0xB0060, 3}};
  Words ids = {0, 0x999};
  for (uint32_t id = 1; id <= 4; ++id) {
    // A context 0x8001 of 5, a binary property 0x60000002 of "abcdef", an integer 0x10000003 of 9.
    service.AddSession({{"id", fmt::format("{:016x}", id)},
                        {"hostAddress", "203.0.113.9"},
                        {"openPublicSlotsCount", 3},
                        {"filledPrivateSlotsCount", 1}},
                       {"AYAAAAAAAAAAAAAAAAAABQAAAAA=", "AgAAYAYAAAAAAAAAYWJjZGVmAABhYmNkZWY=",
                        "AwAAEAEAAAAAAAAAAAAACQAAAAA="});
    if (id < 4) ids.insert(ids.end(), {0, id});
  }
  for (const auto& [message, at] : kSearches) {
    SCOPED_TRACE(message);
    const bool by_id = at == 3;
    Words words = by_id ? Words{0, 4, NewWords(ids)} : Words{0, 0, 4};
    words.resize(13);
    const uint32_t buffer = NewWords(words);
    EXPECT_EQ(SendAt(message, buffer), 0x80155207);
    EXPECT_EQ(WordAt(buffer + 4 * at), 368);

    const uint32_t results = NewWords(Words(92));
    *At<be_u32>(buffer + 4 * at + 4) = results;
    EXPECT_EQ(SendAt(message, buffer), 0);
    ASSERT_EQ(WordAt(results), by_id ? 3 : 4);
    EXPECT_EQ(WordAt(results + 4) == results + 8, by_id);  // three fit

    const uint32_t third = WordAt(results + 4) + 2 * 92;
    EXPECT_THAT(WordsAt(third, 3), ElementsAre(0, 3, 0xCB007109));
    EXPECT_THAT(WordsAt(third + 60, 6), ElementsAre(3, 0, 0, 1, 2, 1));
    EXPECT_THAT(WordsAt(WordAt(third + 88), 2), ElementsAre(0x8001, 5));
    const uint32_t properties = WordAt(third + 84);
    EXPECT_THAT(WordsAt(properties, 5), ElementsAre(0x60000002, 0, 0x06000000, 0, 6));
    EXPECT_STREQ(At<char>(WordAt(properties + 20)).get(), "abcdef");
    EXPECT_THAT(WordsAt(properties + 24, 6), ElementsAre(0x10000003, 0, 0x01000000, 0, 9, 0));
  }
}

// Thirty thousand properties would fill the title's memory, search by search.
XAM_TEST_ON(Online, Searches, TakeOnlySoMuchFromAStranger) {
  service.AddSession({{"id", "0000000000000001"}, {"hostAddress", "203.0.113.9"}},
                     std::vector<std::string>(30000, "AwAAEAEAAAAAAAAAAAAACQAAAAA="));
  const uint32_t results = NewWords(Words(92));
  EXPECT_EQ(Send(kSearch, {0, 0, 4, 0, 0, 0, 368, results}), 0);
  ASSERT_EQ(WordAt(results), 1);
  EXPECT_EQ(WordAt(WordAt(results + 4) + 76), (8 << 10) / 24);
}

// Before a match a host says what is played, and enters its own player by index.
XAM_TEST_ON(Online, Sessions, AreFoundWithTheContextsAndPropertiesOfTheirHost) {
  EXPECT_EQ(Send(0xB0006, {0, 0, 0, 0, 0x8003, 7}), 0);
  EXPECT_EQ(Send(0xB0007, {0, 0, 0, 0, 0x10000003, 4, NewWords({9})}), 0);
  const auto info = New<system::XSessionInfo>();
  const uint32_t session = NewSession(0x21, info.guest_address());
  EXPECT_EQ(Send(kJoin, {session, 1, kNull, NewWords({0}), NewWords({0})}), 0);
  EXPECT_THAT(Details(session), ElementsAre(4, 2, 3, 2, 1, 1, 0));

  const uint32_t results = NewWords(Words(92));
  const uint64_t id = info->id.value();
  const uint32_t ids = NewWords({static_cast<uint32_t>(id >> 32), static_cast<uint32_t>(id)});
  AwaitBackground();
  EXPECT_EQ(Send(0xB0060, {0, 1, ids, 368, results}), 0);
  ASSERT_EQ(WordAt(results), 1);
  const uint32_t found = WordAt(results + 4);
  std::map<uint32_t, uint32_t> properties, contexts;
  for (uint32_t i = 0; i < WordAt(found + 76); ++i) {
    const uint32_t property = WordAt(found + 84) + 24 * i;
    properties[WordAt(property)] = WordAt(property + 16);
  }
  for (uint32_t i = 0; i < WordAt(found + 80); ++i) {
    const uint32_t context = WordAt(found + 88) + 8 * i;
    contexts[WordAt(context)] = WordAt(context + 4);
  }
  EXPECT_THAT(properties, Contains(Pair(0x10000003, 9)));
  EXPECT_THAT(contexts, Contains(Pair(0x8003, 7)));
}

}  // namespace
}  // namespace zub::test
