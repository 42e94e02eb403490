// Each guest tells the host where its player is, and the host tells each of all the others. Every
// packet says everything, so none is ever repeated: the next one makes up for one that is lost.

#include "engine/network.h"

#include <algorithm>
#include <cmath>

#include "engine/common.h"
#include "engine/dvars.h"
#include "engine/net_info.h"
#include "engine/net_system.h"

namespace sample {
namespace {

// In milliseconds.
constexpr uint32_t kPacketPeriod = 15;
constexpr uint32_t kProbePeriod = 500;
constexpr uint32_t kShowPeriod = 250;
constexpr uint32_t kLongestGameSilence = 4000;
constexpr uint32_t kLongestPeerSilence = 30000;  // a slow machine's first frames take long

// One less than a full game, since the player on this machine is not among the others.
constexpr uint32_t kMaxOthers = kMaxPlayers - 1;
constexpr uint32_t kMaxGames = 16;
// The number is limited so that a flood of packets cannot hold a frame up.
constexpr uint32_t kMostPacketsInAFrame = 256;
constexpr float kFarthest = 1000;

// Only the part up to the last used player is sent. size() gives that length to the sender, and
// the receiver checks the datagram against it.
struct Packet {
  be_u64 nonce;  // of the session
  be_u32 sequence;
  be_u16 is_farewell;
  be_u16 player_count;
  PlayerState players[kMaxOthers];

  uint32_t size() const { return offsetof(Packet, players) + player_count * sizeof(PlayerState); }
};

// The host, or one of its guests.
struct Peer {
  NetAddress address;
  // The highest number heard so far. It starts at 0 and senders count from 1, so a peer's first
  // packet is accepted.
  be_u32 sequence;
  be_u32 heard_at;
  bool is_playing;  // a guest is not, until it has heard the host
  PlayerState player;
};

struct Listing {
  GameInfo info;
  be_u32 heard_at;
};

// A list in fixed storage, without pointers of its own. Removing items moves the later ones down,
// so a pointer to an item holds only until the next RemoveIf.
template <class T, uint32_t capacity>
struct List {
  T* begin() { return items; }
  T* end() { return items + count; }
  // Null when the list is full.
  T* Add(const T& item) {
    if (count == capacity) return nullptr;
    count += 1;
    return &(items[count - 1] = item);
  }
  template <class Test>
  void RemoveIf(Test test) {
    count = std::remove_if(begin(), end(), test) - begin();
  }

  be_u32 count;
  T items[capacity];
};

struct Period {
  bool IsOver(uint32_t now, uint32_t length) {
    // The unsigned difference stays right when the clock wraps around: from 4294967291 to 5 it is
    // 10. A true answer also starts the next period, so ask once per use.
    if (now - began_at < length) return false;
    began_at = now;
    return true;
  }

  be_u32 began_at;
};

// The part of the state that Net_Leave clears.
struct Connection {
  endian_store<NetState> mode;
  NetSession session;
  NetSocket match_socket;
  NetSocket search_socket;
  char map[32];
  be_u32 sequence;
  // Net_Leave sets this to 0 and a host counts at least itself, so a new game is announced in its
  // first frame.
  be_u32 announced_players;
  Period packets, probes, shows;
  // For a host, its guests. For a guest, only the host.
  List<Peer, kMaxOthers> peers;
  List<Listing, kMaxGames> listings;
  List<FoundGame, kMaxGames> found_games;
  List<PlayerState, kMaxOthers> others;
};

// What stands here rather than in Connection outlives Net_Leave.
struct State : Connection {
  Ptr<Dvar> shows_players;
  be_u32 now;
  // One buffer serves for receiving and sending, as a match packet or as text. Sending anything
  // overwrites the datagram received last, so that must have been dealt with before.
  union {
    Packet packet;
    char text[1024];
  };
};
constexpr Global<State, Owner::kNetwork> state;

bool IsSound(const PlayerState& player) {
  const Vec3& at = player.position;
  // The name is printed as a C string, so it has to end within its array. The comparison below is
  // also false for NaN, which is thus turned away with numbers that are too large.
  return player.name[kNameSize - 1] == 0 &&
         std::ranges::all_of(std::initializer_list<float>{at.x, at.y, at.z, player.yaw},
                             [](float number) { return std::abs(number) < kFarthest; });
}

bool IsMatchPacket(uint32_t size) {
  const Packet& packet = state->packet;
  // The count is checked before size() and the walk over the players use it, which keeps both
  // within the array. The exact size also rules out datagrams shorter than the header, whose other
  // fields would be left over from earlier ones.
  return packet.nonce == state->session.nonce() && packet.player_count <= kMaxOthers &&
         size == packet.size() &&
         std::all_of(packet.players, packet.players + packet.player_count, IsSound);
}

// Notes that a packet has come from the peer. False if a newer one has overtaken it.
bool Hear(Peer& peer) {
  // Equal numbers are refused too, so a duplicate has no effect. Of packets 5, 7 and 6, in that
  // order, the last is dropped.
  if (state->packet.sequence <= peer.sequence) return false;
  peer.sequence = state->packet.sequence;
  peer.heard_at = state->now;
  return true;
}

bool IsSilent(const Peer& peer) { return state->now - peer.heard_at > kLongestPeerSilence; }

void Send(const Peer& receiver, const PlayerState* self, bool is_farewell = false) {
  state->sequence += 1;
  Packet& packet = state->packet = {state->session.nonce(), state->sequence, is_farewell, 0};
  const auto add = [&](const PlayerState& player) {
    packet.players[packet.player_count] = player;
    packet.player_count += 1;
  };
  // The sender's own player goes first, because HearGuest takes players[0] for the guest. A
  // guest's only peer is the receiver, so it sends nobody else.
  if (self) add(*self);
  for (const Peer& peer : state->peers) {
    // The receiver's own player is left out, so no guest sees itself among the others.
    if (&peer != &receiver && peer.is_playing) add(peer.player);
  }
  state->match_socket.Send(&packet, packet.size(), receiver.address);
}

template <class Handle>
void ReceiveAll(NetSocket& socket, Handle handle) {
  for (uint32_t i = 0; i < kMostPacketsInAFrame; ++i) {
    const std::optional<uint32_t> size = socket.Receive(state->text, sizeof(state->text));
    if (!size) return;
    // The text handed on lies in the shared buffer, and the next round overwrites it.
    handle(std::string_view(state->text, *size), socket.sender());
  }
}

void Announce(const PlayerState& self, const NetAddress& receiver) {
  GameInfo info = {{.player_count = 1 + state->peers.count}, state->session.info()};
  CopyText(info.game.host, self.name);
  state->match_socket.Send(state->text, Info_WriteAnswer(state->text, info, state->map), receiver);
}

void HearGuest(const NetAddress& sender) {
  const Packet& packet = state->packet;
  const auto is_sender = [&](const Peer& peer) { return peer.address == sender; };
  // A farewell is dealt with before the search below, so one from an unknown sender does not add
  // it as a guest.
  if (packet.is_farewell) return state->peers.RemoveIf(is_sender);
  Peer* guest = std::ranges::find_if(state->peers, is_sender);
  if (guest == state->peers.end()) {
    guest = state->peers.Add({.address = sender, .heard_at = state->now});
  }
  // The guest is null when the list is full, and then its packet is ignored.
  if (!guest || !Hear(*guest)) return;
  // A guest sends no player until it has heard the host. players[0] means nothing then, and
  // is_playing keeps it from being used.
  guest->is_playing = packet.player_count != 0;
  guest->player = packet.players[0];
}

void RunHost(const PlayerState& self) {
  ReceiveAll(state->match_socket, [&](std::string_view datagram, const NetAddress& sender) {
    if (datagram.starts_with(kInfoProbe)) {
      Announce(self, sender);
    } else if (IsMatchPacket(datagram.size())) {
      HearGuest(sender);
    }
  });
  // This comes after receiving, so that a packet which waited through a long frame still counts.
  state->peers.RemoveIf(IsSilent);
  // The web service learns of a game from the host's answers to probes. It sends none itself, so
  // the host answers without one.
  if (state->announced_players != 1 + state->peers.count) {
    state->announced_players = 1 + state->peers.count;
    Announce(self, NetAddress::OfHost(NetAddress::kLoopback));
  }
  state->others.count = 0;
  for (const Peer& guest : state->peers) {
    if (guest.is_playing) state->others.Add(guest.player);
  }
  // The others are brought up to date every frame, but packets go out at most once per period.
  if (!state->packets.IsOver(state->now, kPacketPeriod)) return;
  for (const Peer& guest : state->peers) Send(guest, &self);
}

// A guest's frame, also while it waits for the host's first word.
void RunGuest(const PlayerState& self) {
  Peer& host = *state->peers.begin();
  if (state->packets.IsOver(state->now, kPacketPeriod)) {
    // Joining takes no message of its own. The empty packet makes the host add this guest and send
    // to it, the first packet from the host sets kJoined, and from then on the player is sent
    // along.
    Send(host, state->mode == NetState::kJoined ? &self : nullptr);
  }
  bool has_left = false;
  ReceiveAll(state->match_socket, [&](std::string_view datagram, const NetAddress&) {
    if (!IsMatchPacket(datagram.size()) || !Hear(host)) return;
    const Packet& packet = state->packet;
    has_left = packet.is_farewell;
    if (has_left) return;
    state->mode = NetState::kJoined;
    state->others.count = packet.player_count.value();
    std::copy_n(packet.players, packet.player_count.value(), state->others.begin());
  });
  if (!has_left && !IsSilent(host)) return;
  state->peers.count = state->others.count = 0;
  // A guest that had joined goes offline. One that was still waiting stays in kSearching, so
  // another game can be chosen.
  if (state->mode == NetState::kJoined) state->mode = NetState::kOffline;
}

void HearHost(const GameInfo& info) {
  // Hosts answer each probe, so a game is known by its session id, and a further answer only
  // renews its entry.
  Listing* const known = std::ranges::find_if(state->listings, [&](const Listing& listing) {
    return std::ranges::equal(listing.info.session.id, info.session.id);
  });
  if (known != state->listings.end()) {
    *known = {info, state->now};
  } else if (state->listings.Add({info, state->now})) {
    Com_Printf("a game of %s is found", state->listings.end()[-1].info.game.host);
  }
}

void RunSearch() {
  if (state->probes.IsOver(state->now, kProbePeriod)) {
    // copy returns the probe's length, so no terminating zero is sent.
    state->search_socket.Send(state->text, kInfoProbe.copy(state->text, sizeof(state->text)),
                              NetAddress::OfHost(NetAddress::kEverybody));
  }
  ReceiveAll(state->search_socket, [](std::string_view datagram, const NetAddress&) {
    if (const std::optional<GameInfo> info = Info_ReadAnswer(datagram)) HearHost(*info);
  });
  state->listings.RemoveIf(
      [](const Listing& listing) { return state->now - listing.heard_at > kLongestGameSilence; });
  // This list keeps the order of the listings, so an index into Net_FoundGames is also the one
  // that Net_Join expects.
  state->found_games.count = 0;
  for (const Listing& listing : state->listings) state->found_games.Add(listing.info.game);
}

void ShowPlayers() {
  if (!state->shows_players->integer || !state->shows.IsOver(state->now, kShowPeriod)) return;
  for (const PlayerState& player : state->others) {
    Com_Printf("%s is at %d %d cm", player.name, static_cast<int>(100 * player.position.x),
               static_cast<int>(100 * player.position.z));
  }
}

bool Enter(NetState mode, bool is_possible) {
  // The caller has already tried to open everything when this runs. Leaving closes whatever part
  // of it succeeded.
  if (!is_possible) Net_Leave();
  state->mode = is_possible ? mode : NetState::kOffline;
  return is_possible;
}

}  // namespace

void Net_Init() {
  state->shows_players = Dvar_RegisterInt("net_showPlayers", 0, 0, 1);
  Net_StartLibrary();
}

bool Net_Host(const char* map) {
  Net_Leave();
  // The map has to be copied after Net_Leave, which clears it.
  CopyText(state->map, map);
  return Enter(NetState::kHosting, state->match_socket.Open(NetSocket::Role::kHost) &&
                                       state->session.Host(kMaxPlayers));
}

bool Net_Search() {
  Net_Leave();
  // The match socket is opened along with the search, since Net_Join opens none.
  return Enter(NetState::kSearching, state->search_socket.Open(NetSocket::Role::kSearcher) &&
                                         state->match_socket.Open(NetSocket::Role::kGuest));
}

void Net_Join(uint32_t index) {
  state->peers.count = 0;
  // The index must be that of a current listing. The mode stays kSearching until RunGuest hears
  // the host.
  if (!state->session.Join(state->listings.items[index].info.session, kMaxPlayers)) return;
  // The clock is read here because state->now is from the last frame. With heard_at left at 0, the
  // host could count as silent at once.
  state->peers.Add({.address = state->session.HostAddress(), .heard_at = Com_Milliseconds()});
}

void Net_Leave() {
  // The farewells need the open socket and the session's nonce, so they go out before anything is
  // closed.
  for (const Peer& peer : state->peers) Send(peer, nullptr, true);
  state->match_socket.Close();
  state->search_socket.Close();
  state->session.End();
  // The cast limits the clearing to the connection, so the dvar and the time stay.
  static_cast<Connection&>(*state) = {};
}

void Net_Frame(const PlayerState& self) {
  // The time is read once, so that all periods and silences within a frame are measured against
  // the same moment.
  state->now = Com_Milliseconds();
  if (state->mode == NetState::kSearching) RunSearch();
  if (state->mode == NetState::kHosting) {
    RunHost(self);
  } else if (state->peers.count != 0) {
    RunGuest(self);
  }
  ShowPlayers();
}

NetState Net_State() { return state->mode; }
std::span<const FoundGame> Net_FoundGames() { return state->found_games; }
std::span<const PlayerState> Net_OtherPlayers() { return state->others; }

}  // namespace sample
