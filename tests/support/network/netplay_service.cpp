/*
 * Answers HTTP requests out of a store in memory, on the threads of an httplib server. A request
 * has its headers checked and is noted, then goes to the first script that matches its request
 * line, or else through a table of routes whose patterns cover the request line and the whole
 * body. The route's function reads or changes the store and returns a status with a body, which
 * Handle turns into a response or into a misbehaviour. One mutex guards the store, the scripts and
 * the notes, because the test's thread uses them while the server runs.
 */
#include "netplay_service.h"

#include <gtest/gtest.h>
#include <httplib.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <regex>
#include <set>
#include <thread>

namespace zub::test {
namespace {

using Json = nlohmann::json;
using namespace std::chrono_literals;

// The status may also be one of the negative values for Script. With a status from 300 to 399 the
// body is the place to redirect to.
struct Answer {
  int status = 200;
  std::string body;
};

// The functions below index the body without checks, since the route's pattern has already matched
// it. For text that is not JSON, body is a discarded value and only text is of use.
struct Call {
  std::string id;  // what the path names: a session, or a hardware address
  std::string sender;
  std::string text;
  Json body;
};

struct Session {
  Json record;
  std::map<std::string, bool> members;  // whether in a private slot
  Json properties = Json::array();
  std::string qos;

  // Works out the slot counts afresh from the members: with publicSlotsCount 4 and one public
  // member, filledPublicSlotsCount is 1 and openPublicSlotsCount is 3. A missing count is taken as
  // 0. As emplace leaves existing keys alone, a record that brings its own filled or open counts
  // keeps them.
  Json Describe() const {
    Json described = record;
    for (const bool is_private : {false, true}) {
      const std::string kind = is_private ? "PrivateSlotsCount" : "PublicSlotsCount";
      const int all = record.value(is_private ? "privateSlotsCount" : "publicSlotsCount", 0);
      const int filled =
          std::ranges::count(members, is_private, &decltype(members)::value_type::second);
      described.emplace("filled" + kind, filled);
      described.emplace("open" + kind, all - filled);
    }
    return described;
  }
};

struct Store {
  std::map<std::string, Session> sessions;
  std::map<std::string, Json> players;  // by address
};

// Both patterns have to match in full. The first group in the request pattern, if it has one,
// becomes the call's id.
struct Route {
  std::regex request;
  std::regex body;
  Answer (*answer)(Store& store, const Call& call);
};

// In the patterns, ID is sixteen hexadecimal digits, and ' stands for ".
std::regex Pattern(std::string text) {
  // Replaced from top to bottom. The quote comes last because earlier meanings contain it: TEXT
  // becomes '[^']*' and then "[^"]*".
  constexpr std::pair<const char*, const char*> kWords[] = {
      {"SESSIONS", "title/[0-9A-F]{8}/sessions"},
      {"ID", "[0-9A-F]{16}"},
      {"MAC", "[0-9A-F]{12}"},
      {"WORD", "'[0-9A-F]{8}'"},
      {"IP", R"('\d+\.\d+\.\d+\.\d+')"},
      {"TEXT", "'[^']*'"},
      {"NUMBER", R"(\d+)"},
      {"'", "\""}};
  for (const auto& [word, meaning] : kWords) {
    text = std::regex_replace(text, std::regex(word), meaning);
  }
  return std::regex(text);
}

// Wraps a function that needs an existing session, and answers 404 without one. Paths for qos
// carry the id in small letters while Create stores it in capitals, so the id is raised first:
// 00ab... finds 00AB.... A session stored under small letters would not be found here.
template <auto kAnswer>
Answer OfSession(Store& store, const Call& call) {
  std::string id = call.id;
  for (char& digit : id) digit = std::toupper(digit);
  const auto found = store.sessions.find(id);
  return found != store.sessions.end() ? kAnswer(found->second, call) : Answer{404};
}

Answer WhoAmI(Store&, const Call& call) {
  // How a socket of both families names an IPv4 address.
  constexpr std::string_view kMapped = "::ffff:";
  const bool is_mapped = call.sender.starts_with(kMapped);
  return {200, Json{{"address", call.sender.substr(is_mapped ? kMapped.size() : 0)}}.dump()};
}

Answer Register(Store& store, const Call& call) {
  // A second player from the same address replaces the first.
  store.players[call.body["hostAddress"]] = call.body;
  return {201};
}

Answer FindPlayer(Store& store, const Call& call) {
  const auto found = store.players.find(call.body["hostAddress"]);
  if (found == store.players.end()) return {404};
  // A copy, so that the sessionId added below stays out of the store and cannot outlive the
  // membership.
  Json player = found->second;
  for (const auto& [id, session] : store.sessions) {
    // A player in several sessions is given the last id in the map's order; one in none gets no
    // sessionId at all.
    if (session.members.contains(player["xuid"])) player["sessionId"] = id;
  }
  return {200, player.dump()};
}

Answer Create(Store& store, const Call& call) {
  // An id that exists already starts again, without its old members, properties and qos.
  Session& session = store.sessions[call.body["sessionId"]] = {call.body};
  session.record["id"] = call.body["sessionId"];
  return {201};
}

Answer Search(Store& store, const Call&) {
  constexpr int kUsesMatchmaking = 0x08;
  Json found = Json::array();
  for (const auto& [id, session] : store.sessions) {
    // A record without flags counts as open to matchmaking, since the default is the bit itself.
    // Flags of 0x0c are found, 0x04 are not. The numbers in the request do not narrow or cut the
    // result.
    if (session.record.value("flags", kUsesMatchmaking) & kUsesMatchmaking) {
      found.push_back(session.Describe());
    }
  }
  return {200, found.dump()};
}

Answer Delete(Store& store, const Call& call) {
  // Works on the map itself, so it does without OfSession; erase returns how many it removed, here
  // 0 or 1.
  return {store.sessions.erase(call.id) ? 200 : 404};
}

Answer Prune(Store& store, const Call& call) {
  // With a hardware address in the path, that machine's sessions go; without one the id is empty,
  // and the sessions go whose hostAddress is the sender's. Having nothing to remove is still a
  // 200.
  std::erase_if(store.sessions, [&](const auto& entry) {
    const Json& record = entry.second.record;
    return call.id.empty() ? record.value("hostAddress", "") == call.sender
                           : record.value("macAddress", "") == call.id;
  });
  return {};
}

Answer Get(Session& session, const Call&) { return {200, session.Describe().dump()}; }
// Reserves nothing: it only tells, through OfSession, whether the session exists.
Answer PreJoin(Session&, const Call&) { return {}; }

Answer Modify(Session& session, const Call& call) {
  // Overwrites just the keys that the request brings. Describe then counts open slots from the new
  // totals.
  session.record.update(call.body);
  return {};
}

Answer Join(Session& session, const Call& call) {
  // The two lists run in parallel: xuids[1] gets the kind of slot in privateSlots[1], and at()
  // throws when that list is shorter. A player who joins again changes slot and is not counted
  // twice.
  for (size_t i = 0; i < call.body["xuids"].size(); ++i) {
    session.members[call.body["xuids"][i]] = call.body["privateSlots"].at(i);
  }
  return {};
}

Answer Leave(Session& session, const Call& call) {
  // Erasing somebody who is not a member does nothing.
  for (const Json& xuid : call.body["xuids"]) session.members.erase(xuid.get<std::string>());
  return {};
}

Answer SetProperties(Session& session, const Call& call) {
  // Replaces the whole list; nothing is merged.
  session.properties = call.body["properties"];
  return {};
}

Answer GetProperties(Session& session, const Call&) {
  return {200, Json{{"properties", session.properties}}.dump()};
}

Answer SetQos(Session& session, const Call& call) {
  // Kept as raw bytes, because this body need not be JSON.
  session.qos = call.text;
  return {};
}

Answer GetQos(Session& session, const Call&) {
  // Empty data means that none was set, so a session whose host sent an empty body also gives 204.
  return {session.qos.empty() ? 204 : 200, session.qos};
}

// Built at the first call and shared by the server's threads, which only read it.
const std::vector<Route>& Routes() {
  // As the whole body has to match, this accepts only an empty one.
  static const std::regex none("");
  static const std::regex xuids = Pattern(R"(\{'xuids':\[('ID',?)+\]\})");
  static const std::vector<Route> routes = {
      {Pattern("GET whoami"), none, WhoAmI},
      {Pattern("POST players"),
       Pattern(R"(\{'gamertag':TEXT,'hostAddress':IP,'macAddress':'MAC','machineId':'FA00MAC',)"
               R"('settings':\{\},'xuid':'ID'\})"),
       Register},
      {Pattern("POST players/find"), Pattern(R"(\{'hostAddress':IP\})"), FindPlayer},
      {Pattern("POST SESSIONS"),
       Pattern(R"(\{'flags':NUMBER,'hostAddress':IP,'macAddress':'MAC','mediaId':WORD,)"
               R"('port':NUMBER,'privateSlotsCount':NUMBER,'publicSlotsCount':NUMBER,)"
               R"('sessionId':'ID','title':TEXT,'version':WORD,'xuid':'ID'\})"),
       Create},
      {Pattern("POST SESSIONS/search"),
       Pattern(R"(\{'numUsers':NUMBER,'resultsCount':NUMBER,'searchIndex':NUMBER)"
               R"((,'searcher_xuid':'ID')?\})"),
       Search},
      {Pattern("GET SESSIONS/(ID)"), none, OfSession<Get>},
      {Pattern("POST SESSIONS/(ID)/modify"),
       Pattern(R"(\{'flags':NUMBER,'privateSlotsCount':NUMBER,'publicSlotsCount':NUMBER\})"),
       OfSession<Modify>},
      {Pattern("POST SESSIONS/(ID)/join"),
       Pattern(R"(\{'privateSlots':\[((true|false),?)+\],'xuids':\[('ID',?)+\]\})"),
       OfSession<Join>},
      {Pattern("POST SESSIONS/(ID)/prejoin"), xuids, OfSession<PreJoin>},
      {Pattern("POST SESSIONS/(ID)/leave"), xuids, OfSession<Leave>},
      {Pattern("POST SESSIONS/(ID)/properties"),
       Pattern(R"(\{'properties':\[('[A-Za-z0-9+/]+=*',?)+\]\})"), OfSession<SetProperties>},
      {Pattern("GET SESSIONS/(ID)/properties"), none, OfSession<GetProperties>},
      {Pattern("POST SESSIONS/([0-9a-f]{16})/qos"), std::regex(R"([\s\S]*)"), OfSession<SetQos>},
      {Pattern("GET SESSIONS/([0-9a-f]{16})/qos"), none, OfSession<GetQos>},
      {Pattern("DELETE SESSIONS/(ID)"), none, Delete},
      {Pattern("DELETE DeleteSessions(?:/(MAC))?"), none, Prune},
  };
  return routes;
}

// Runs on the server's threads. A missing header reads as "", so a request without a body has to
// come without a Content-Type.
void CheckHeaders(const httplib::Request& request) {
  const char* const content_type =
      request.path.ends_with("/qos") ? "application/octet-stream" : "application/json";
  EXPECT_EQ(request.get_header_value("Content-Type"), request.body.empty() ? "" : content_type);
  EXPECT_EQ(request.get_header_value("Accept"), "application/json");
  EXPECT_EQ(request.get_header_value("User-Agent"), "Quorvyn XLive/0.1");
  EXPECT_FALSE(request.has_header("Expect"));
}

// A server whose certificate nobody but itself has signed.
std::unique_ptr<httplib::Server> MakeImpostor(const std::string& name) {
  EVP_PKEY* const key = EVP_EC_gen("P-256");
  X509* const certificate = X509_new();
  X509_NAME* const subject = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC,
                             reinterpret_cast<const unsigned char*>(name.c_str()), -1, -1, 0);
  // Issuer and subject are the same, which makes the certificate self-signed.
  X509_set_issuer_name(certificate, subject);
  // Valid from an hour ago to an hour ahead, so that its dates give no reason to refuse it.
  X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
  X509_set_pubkey(certificate, key);
  // The signature covers the fields above, so it has to come after them.
  X509_sign(certificate, key, EVP_sha256());
  auto server = std::make_unique<httplib::SSLServer>(certificate, key);
  // The server's TLS context holds references of its own, so these can be released.
  X509_free(certificate);
  EVP_PKEY_free(key);
  return server;
}

}  // namespace

// The members from store to client_ports are used under the mutex. The url is set before the
// constructor returns and does not change afterwards.
class NetplayService::Server {
 public:
  Server(const std::string& address, Transport transport)
      : http_(transport == Transport::kPlain ? std::make_unique<httplib::Server>()
                                             : MakeImpostor(address)) {
    // Compiles the patterns now, so that the first request does not have to wait for it.
    Routes();
    // One handler for all paths, so that an unknown one reaches AnswerTo and fails the test there.
    const auto handler = [this](const auto& request, auto& response) { Handle(request, response); };
    http_->Get(".*", handler).Post(".*", handler).Delete(".*", handler);
    // The server cannot stop while a connection is idle, so connections are not kept for long.
    http_->set_keep_alive_max_count(1000).set_keep_alive_timeout(1).set_tcp_nodelay(true);
    // Binding before the thread starts makes the port known for the url.
    const int port = http_->bind_to_any_port(address);
    EXPECT_GT(port, 0);
    url = (transport == Transport::kPlain ? "http://" : "https://") +
          (address == "::" ? "localhost" : address) + ":" + std::to_string(port) + "/";
    // The constructor then waits until the server runs, unless binding has failed, so a test can
    // send its first request at once.
    thread_ = std::thread([this] { http_->listen_after_bind(); });
    while (port > 0 && !http_->is_running()) std::this_thread::sleep_for(1ms);
  }

  ~Server() {
    // Has to come first: hanging and endless answers end only when they see this flag, and the
    // join would otherwise wait for them.
    is_stopping_ = true;
    http_->stop();
    thread_.join();
  }

  std::string url;
  std::mutex mutex;
  Store store;
  // Newest first, as Script inserts them, so the first match is the one that counts.
  std::vector<std::pair<std::regex, Answer>> scripts;
  std::vector<std::string> requests;
  std::set<int> client_ports;

 private:
  void Handle(const httplib::Request& request, httplib::Response& response) {
    CheckHeaders(request);
    const Answer answer = AnswerTo(request);
    // The negative statuses cannot be sent, so a flood or a trickle starts out as a normal 200.
    response.status = answer.status > 0 ? answer.status : 200;
    // AnswerTo has released the mutex by now, so a hanging request holds up neither the test's
    // calls nor other requests.
    if (answer.status == kHang) {
      while (!is_stopping_) std::this_thread::sleep_for(5ms);
    } else if (answer.status == kFlood || answer.status == kTrickle) {
      const std::string piece(answer.status == kFlood ? 0x10000 : 1, ' ');
      // Called again and again for the next piece until it returns false. A flood sends 64 KiB at
      // a time, a trickle one space every 10 ms, so at most about 100 bytes a second.
      response.set_chunked_content_provider("application/json", [=, this](size_t, auto& sink) {
        if (piece.size() == 1) std::this_thread::sleep_for(10ms);
        return !is_stopping_ && sink.write(piece.data(), piece.size());
      });
    } else if (answer.status / 100 == 3) {
      response.set_redirect(answer.body, answer.status);
    } else if (!answer.body.empty()) {
      response.set_content(answer.body, "application/json");
    }
  }

  Answer AnswerTo(const httplib::Request& request) {
    const std::string line = request.method + " " + request.path.substr(1);
    // Held until the answer is made, so the routes' functions need no lock and must not take this
    // one.
    const std::lock_guard lock(mutex);
    // Noted before any matching, so scripted and malformed requests appear in TakeRequests as
    // well.
    requests.push_back(request.body.empty() ? line : line + " " + request.body);
    client_ports.insert(request.remote_port);
    for (const auto& [pattern, answer] : scripts) {
      // A script comes before the check of the body and leaves the store as it is.
      if (std::regex_match(line, pattern)) return answer;
    }
    for (const Route& route : Routes()) {
      std::smatch path;
      if (!std::regex_match(line, path, route.request)) continue;
      // The request line fits but the body does not, so the search ends and the failure below
      // reports it.
      if (!std::regex_match(request.body, route.body)) break;
      // str(1) is empty where the pattern has no group. The false keeps parse from throwing on an
      // empty body or on raw bytes.
      return route.answer(store, {path.str(1), request.remote_addr, request.body,
                                  Json::parse(request.body, nullptr, false)});
    }
    ADD_FAILURE() << "The service does not understand " << requests.back();
    return {400};
  }

  const std::unique_ptr<httplib::Server> http_;
  std::atomic<bool> is_stopping_{false};
  std::thread thread_;
};

NetplayService::NetplayService(const std::string& address, Transport transport)
    : server_(std::make_unique<Server>(address, transport)) {}
NetplayService::~NetplayService() = default;

std::string NetplayService::url() const { return server_->url; }

void NetplayService::Script(const std::string& pattern, int status, const std::string& body) {
  const std::lock_guard lock(server_->mutex);
  // The pattern is a plain regular expression for the whole line; ID, MAC and the other short
  // forms of Pattern mean nothing here.
  server_->scripts.insert(server_->scripts.begin(), {std::regex(pattern), {status, body}});
}

void NetplayService::ClearScripts() {
  const std::lock_guard lock(server_->mutex);
  server_->scripts.clear();
}

void NetplayService::AddSession(const Json& record, const std::vector<std::string>& properties) {
  const std::lock_guard lock(server_->mutex);
  // The record needs an "id", even if it lacks all else. The session has no members, and replaces
  // one of the same id.
  server_->store.sessions[record["id"]] = {.record = record, .properties = properties};
}

std::vector<std::string> NetplayService::SessionIds() const {
  const std::lock_guard lock(server_->mutex);
  // In ascending order, as the map keeps them.
  std::vector<std::string> ids;
  for (const auto& [id, session] : server_->store.sessions) ids.push_back(id);
  return ids;
}

void NetplayService::ForgetEverything() {
  const std::lock_guard lock(server_->mutex);
  // Scripts and noted requests remain.
  server_->store = {};
}

std::vector<std::string> NetplayService::TakeRequests() {
  const std::lock_guard lock(server_->mutex);
  // Takes and empties the list under one lock, so a request that arrives meanwhile is kept for the
  // next call.
  return std::exchange(server_->requests, {});
}

size_t NetplayService::request_count() const {
  const std::lock_guard lock(server_->mutex);
  return server_->requests.size();
}

size_t NetplayService::connection_count() const {
  const std::lock_guard lock(server_->mutex);
  // Requests over one kept connection share the client's port, so distinct ports stand for
  // connections.
  return server_->client_ports.size();
}

}  // namespace zub::test
