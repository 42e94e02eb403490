// The library reads descriptions. All that comes from the network is read here, in bounded pieces
// and times: any device in the house may answer a search. Whatever URLs it names, only the device
// itself is asked.

#include "platform/port_mapper.h"

#include <arpa/inet.h>
#include <miniupnpc/miniupnpc.h>

#include <algorithm>
#include <charconv>
#include <set>
#include <string_view>

#include "platform/sockets.h"

namespace platform {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr SocketAddress kEveryDevice{.port = 1900, .address = 0xEFFFFFFA};
// Routers of the second version answer to the first one's name too.
constexpr std::string_view kQuestion =
    "M-SEARCH * HTTP/1.1\r\n"
    "HOST: 239.255.255.250:1900\r\n"
    "MAN: \"ssdp:discover\"\r\n"
    "MX: 1\r\n"
    "ST: urn:schemas-upnp-org:device:InternetGatewayDevice:1\r\n\r\n";
constexpr int kQuestions = 2;  // each is one datagram, and may get lost
constexpr auto kLongestSearch = milliseconds(1000);
constexpr int kMostAnswers = 16;
constexpr auto kSearchPause = std::chrono::seconds(30);  // after one that found nothing
constexpr auto kLongestAnswer = milliseconds(3000);

// Of an answer to the search: where the device describes itself.
std::string LocationIn(std::string_view answer) {
  constexpr std::string_view kHeader = "\nlocation:";
  const auto is_same = [](char a, char b) { return std::tolower(static_cast<uint8_t>(a)) == b; };
  const auto header = std::ranges::search(answer, kHeader, is_same);
  std::string_view line(header.end(), answer.end());
  line = line.substr(0, line.find_first_of("\r\n"));
  line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
  return std::string(line);
}

// What stands in the element of that name.
std::string_view TextOf(std::string_view xml, std::string_view name) {
  const size_t tag = xml.find(name);
  if (tag == xml.npos) return "";
  const size_t begin = std::min(xml.find('>', tag), xml.size() - 1) + 1;
  return xml.substr(begin, xml.find('<', begin) - begin);
}

std::string FormatAddress(uint32_t address) { return inet_ntoa({htonl(address)}); }

std::string EscapeForXml(const std::string& text) {
  std::string escaped;
  for (const char letter : text) {
    const bool is_markup = letter == '&' || letter == '<' || letter == '>';
    escaped += is_markup ? "&#" + std::to_string(letter) + ";" : std::string(1, letter);
  }
  return escaped;
}

PortMapper::Outcome OutcomeOf(const HttpResponse& response) {
  uint32_t error = response.status;
  const std::string_view code = TextOf(response.body, "errorCode");
  std::from_chars(code.begin(), code.end(), error);
  return {response.succeeded(), response.succeeded() ? 0 : error};
}

}  // namespace

// A house may have several, and each several ways out: one that is connected is the right one.
std::optional<PortMapper::Service> PortMapper::Search() {
  const auto socket = Socket::Create(kFamilyIpv4, kSocketDatagram, kProtocolUdp);
  if (!socket) return std::nullopt;
  const std::span question(reinterpret_cast<const uint8_t*>(kQuestion.data()), kQuestion.size());
  for (int i = 0; i < kQuestions; ++i) socket->Send(question, 0, &kEveryDevice);

  std::optional<Service> found;
  std::set<std::string> devices;
  const Clock::time_point deadline = Clock::now() + kLongestSearch;
  for (int i = 0; i < kMostAnswers; ++i) {
    // What has come while a device was asked is still there after the deadline.
    const auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now());
    socket->SetOption(kOptionReceiveTimeout, std::max<int64_t>(left.count(), 1));
    uint8_t answer[2048];
    SocketAddress device;
    const int32_t length = socket->Receive(answer, 0, &device);
    if (length < 0) break;
    const std::string url = LocationIn({reinterpret_cast<const char*>(answer), size_t(length)});
    if (!devices.insert(url).second) continue;
    for (const Service& service : ReadDescription(FormatAddress(device.address), url)) {
      const HttpResponse status = Send(service, "GetStatusInfo", {});
      if (TextOf(status.body, "NewConnectionStatus") == "Connected") return service;
      if (!found) found = service;
    }
  }
  return found;
}

std::vector<PortMapper::Service> PortMapper::ReadDescription(const std::string& address,
                                                             const std::string& url) {
  const HttpResponse response =
      http_.Send({.method = "GET", .url = url, .timeout = kLongestAnswer, .address = address});
  if (!response.succeeded()) return {};
  IGDdatas data{};
  parserootdesc(response.body.data(), static_cast<int>(response.body.size()), &data);
  std::vector<Service> services;
  for (const IGDdatas_service& way_out : {data.first, data.second}) {
    if (!*way_out.servicetype) continue;
    data.first = way_out;  // the library resolves only the URLs of this one
    UPNPUrls urls{};
    GetUPNPUrls(&urls, &data, url.c_str(), 0);
    if (urls.controlURL) services.push_back({address, urls.controlURL, way_out.servicetype});
    FreeUPNPUrls(&urls);
  }
  return services;
}

HttpResponse PortMapper::Send(const Service& service, const char* action,
                              const Arguments& arguments) {
  std::string body = R"(<?xml version="1.0"?>)"
                     R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" )"
                     R"(s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/"><s:Body>)";
  body += "<u:" + std::string(action) + " xmlns:u=\"" + service.type + "\">";
  for (const auto& [name, value] : arguments) {
    body.append("<").append(name).append(">").append(EscapeForXml(value));
    body.append("</").append(name).append(">");
  }
  body += "</u:" + std::string(action) + "></s:Body></s:Envelope>";
  return http_.Send({.method = "POST",
                     .url = service.url,
                     .headers = {"Content-Type: text/xml; charset=\"utf-8\"",
                                 "SOAPAction: \"" + service.type + "#" + action + "\""},
                     .body = body,
                     .timeout = kLongestAnswer,
                     .address = service.address});
}

HttpResponse PortMapper::Ask(const char* action, const Arguments& arguments) {
  if (!service_ && Clock::now() >= next_search_) {
    service_ = Search();
    if (!service_) next_search_ = Clock::now() + kSearchPause;
  }
  if (!service_) return {};
  HttpResponse response = Send(*service_, action, arguments);
  // A router that was restarted listens elsewhere.
  if (response.status == 0) service_.reset();
  return response;
}

PortMapper::Arguments PortMapper::PortArguments(uint16_t port) {
  return {{"NewRemoteHost", ""}, {"NewExternalPort", std::to_string(port)}, {"NewProtocol", "UDP"}};
}

PortMapper::Outcome PortMapper::Add(uint16_t port, const std::string& client,
                                    const std::string& description, std::chrono::seconds lease) {
  const auto add = [&](std::chrono::seconds duration) {
    Arguments arguments = PortArguments(port);
    arguments.insert(arguments.end(), {{"NewInternalPort", std::to_string(port)},
                                       {"NewInternalClient", client},
                                       {"NewEnabled", "1"},
                                       {"NewPortMappingDescription", description},
                                       {"NewLeaseDuration", std::to_string(duration.count())}});
    return OutcomeOf(Ask("AddPortMapping", arguments));
  };
  const Outcome outcome = add(lease);
  if (!outcome.error || outcome.error == kPortIsTaken) return outcome;
  // Routers that know only endless leases refuse all others, by various codes. Some also refuse to
  // add a mapping that they still have.
  const Outcome endless = add(std::chrono::seconds(0));
  return endless.error == kPortIsTaken && FindClient(port) == client ? Outcome{true} : endless;
}

PortMapper::Outcome PortMapper::Remove(uint16_t port) {
  return OutcomeOf(Ask("DeletePortMapping", PortArguments(port)));
}

std::string PortMapper::FindClient(uint16_t port) {
  const HttpResponse response = Ask("GetSpecificPortMappingEntry", PortArguments(port));
  if (!response.succeeded()) return "";
  const std::string client(TextOf(response.body, "NewInternalClient"));
  const std::optional<uint32_t> address = ParseInternetAddress(client.c_str());
  return address ? FormatAddress(*address) : "";
}

}  // namespace platform
