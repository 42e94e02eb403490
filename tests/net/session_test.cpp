/*
 * Checks how a session counts members and free slots, which identity it has once created with or
 * without the host bit, and what it writes into guest memory. The fixture makes a session for each
 * test, and the calls build on one another, so an expectation holds only after the steps above it.
 * Slot counts are read back through the same details record whose byte layout is checked
 * separately.
 */
#include "online_console.h"

namespace zub::test {
namespace {

using namespace system;
using testing::ElementsAre;

class SessionTest : public testing::Test, public OnlineConsole {
 protected:
  XSessionDetails Details() const {
    XSessionDetails details;
    EXPECT_EQ(session->GetDetails(&details, sizeof(details)), X_STATUS_SUCCESS);
    return details;
  }
  // Members, free public slots, free private slots.
  std::array<uint32_t, 3> Counts() const {
    const XSessionDetails details = Details();
    return {details.member_count, details.available_public_slots, details.available_private_slots};
  }

  const object_ref<XSession> session = NewSession();
};

TEST_F(SessionTest, CountsMembersAndSlots) {
  session->JoinLocal(0);
  EXPECT_THAT(Counts(), ElementsAre(1, 3, 2));
  session->JoinLocal(2);
  EXPECT_THAT(Counts(), ElementsAre(2, 1, 2));
  session->JoinRemote(1, {true});
  EXPECT_THAT(Counts(), ElementsAre(3, 1, 1));
  // With no flag given the member takes a public slot, the last one. The next join still adds both
  // of its members, as free slots stop at 0.
  session->JoinRemote(1, {});
  EXPECT_THAT(Counts(), ElementsAre(4, 0, 1));
  session->JoinRemote(2, {false, true});
  EXPECT_THAT(Counts(), ElementsAre(6, 0, 0));
  // More than are present may leave. The public slots are all free again, but the private ones
  // stay at 0, so the private join that follows takes a public slot.
  session->Leave(UINT32_MAX);
  EXPECT_THAT(Counts(), ElementsAre(0, 4, 0));
  session->JoinRemote(1, {true});
  session->Modify(0x21, 8, 8);
  EXPECT_THAT(Counts(), ElementsAre(1, 3, 0));
  // A lower limit cuts the free public slots from 3 to 2; the higher one above added none.
  session->Modify(0x21, 2, 0);
  EXPECT_THAT(Counts(), ElementsAre(1, 2, 0));
}

TEST_F(SessionTest, IsMadeAnewUnlessAPeerHostsIt) {
  XSessionInfo info{};
  info.id = 0x1234;
  uint64_t nonce;
  // Bit 0 is clear: a peer hosts, so the given id is kept and the nonce follows from it. With 0x21
  // below, the session makes its own id, address and key.
  session->CreateHostSession(0x20, 1, 0, &info, &nonce);
  EXPECT_EQ(session->GetSessionId(), 0x1234u);
  EXPECT_EQ(nonce, SessionNonce(0x1234));

  FLAGS(systemlink_port_offset) = 0x0102;
  session->CreateHostSession(0x21, 1, 0, &info, &nonce);
  session->Start();
  EXPECT_NE(info.id.value(), 0x1234u);
  EXPECT_TRUE(IsSystemLinkXnKid(info.id.value()));
  EXPECT_EQ(FormatMacAddress(info.host.mac), "021020334455");
  EXPECT_EQ(info.host.port, 1001 + 0x0102);
  EXPECT_EQ(info.key, kSessionKey);

  XSessionDetails details = Details();
  const auto* const bytes = reinterpret_cast<const uint8_t*>(&details);
  EXPECT_EQ(LoadBig<uint32_t>(bytes + 40), 2u);
  EXPECT_EQ(LoadBig<uint64_t>(bytes + 48), nonce);
  EXPECT_EQ(std::memcmp(bytes + 56, &info, sizeof(info)), 0);
  EXPECT_EQ(LoadBig<uint64_t>(bytes + 116), info.id.value());
  EXPECT_EQ(session->GetDetails(&details, 127), X_STATUS_INVALID_PARAMETER);
}

TEST_F(SessionTest, ShowsTheGuestItsHandle) {
  ASSERT_EQ(session->Initialize(), X_STATUS_SUCCESS);
  EXPECT_EQ(*session->GuestRecord<be_u32>(), session->handle());
}

}  // namespace
}  // namespace zub::test
