/*
 * Routes the messages of the XGI app. Those about sessions go to free functions, searches go to
 * searches_, which keeps state from one search to the next, and the user's contexts and properties
 * are passed to the web client from here. The switch is tried first and then the table of idle
 * messages, which are only logged and get a fixed result. A number found in neither is refused.
 */
#include "xam/apps/xgi_app.h"

#include <fmt/args.h>

#include <algorithm>

#include "xam/apps/messages.h"
#include "xam/apps/xgi_sessions.h"
#include "zub/net/web_client.h"

namespace zub::kernel::xam::apps {
namespace {

using system::XLiveWebClient;

// Achievements, statistics, arbitration: what there is no service for.
constexpr struct IdleMessage {
  // Must not be the number of a case in the switch, which would hide the entry.
  uint32_t id;
  X_HRESULT result;
  std::string_view log;  // shows the buffer's fields in their order
} kIdleMessages[] = {
    {0x000B0008, X_S_OK, "XGIUserWriteAchievements({:08X}, {:08X})"},
    {0x000B0019, X_S_OK, "XSessionGetInvitationData - unimplemented({}, {:08X})"},
    {0x000B001A, X_S_OK,
     "XSessionArbitrationRegister({:08X}, {:08X}, {:08X}{:08X}, {:08X}, {:08X}, {:08X})"},
    {0x000B001E, X_S_OK, "XSessionMigrateHost({:08X}, {:08X}, {}, {}, {}, {})"},
    {0x000B001F, X_S_OK, "XSessionModifySkill({:08X}, {}, {:08X}, {}, {}, {})"},
    {0x000B0020, X_S_OK, "XUserResetStatsView({:08X}, {})"},
    {0x000B0021, X_S_OK, "XUserReadStats({}, {}, {:08X}, {}, {:08X}, {}, {:08X})"},
    {0x000B0025, X_S_OK, "XSessionWriteStats({:08X}, {:08X}{:08X}, {:08X}, {:08X})"},
    {0x000B0026, X_S_OK, "XSessionFlushStats({:08X}, {:08X}{:08X}, {:08X}, {:08X})"},
    {0x000B0036, X_E_FAIL, "XInvalidateGamerTileCache, unimplemented"},
    {0x000B003D, X_S_OK, "XUserGetANID({:08X}, {:08X}, {:08X}, {:08X})"},
    {0x000B0071, X_S_OK, "XGI 0x000B0071, unimplemented"},
};

// The opening braces tell how many words to read: "XUserResetStatsView({:08X}, {})" has two, so
// the words at buffer and buffer + 4 are shown, and a text without braces reads none. An escaped
// brace would be counted too, so the formats must do without. Each placeholder has to suit a
// uint32_t, or fmt throws.
std::string FormatWords(std::string_view format, uint32_t buffer) {
  fmt::dynamic_format_arg_store<fmt::format_context> words;
  for (uint32_t i = 0; i < std::ranges::count(format, '{'); ++i) {
    // A word that is not there is shown as 0, so a bad buffer spoils only the log.
    words.push_back(ReadWord(buffer + i * sizeof(be_u32)));
  }
  return fmt::vformat(format, words);
}

// Takes 16 bytes, so the fields of the message proper start at offset 16.
struct UserHeader {
  be_u32 index;
  be_u32 unused_04[3];
};

struct SetContextMessage {
  UserHeader user;
  be_u32 id;
  be_u32 value;
};

X_HRESULT SetContext(const SetContextMessage& message) {
  ZUB_DEBUG(Krnl, "XGIUserSetContextEx({:08X}, {:08X}, {:08X})", message.user.index, message.id,
            message.value);
  // The user's index is only logged; the client is given the context alone.
  XLiveWebClient::Get().SetUserContext(message.id, message.value);
  return X_S_OK;
}

struct GetContextMessage {
  UserHeader user;
  be_u32 context;  // the address of an id and its value
};

X_HRESULT GetContext(const GetContextMessage& message) {
  ZUB_DEBUG(Krnl, "XGIUserGetContext({:08X}, {:08X}, {:08X}))", message.user.index, message.context,
            ReadWord(message.context));
  // The title finds a value of 0 along with the failure, and its id untouched.
  if (auto* const context = GuestPointer<xgi::GuestContext>(message.context)) context->value = 0;
  return X_E_FAIL;
}

struct SetPropertyMessage {
  UserHeader user;
  be_u32 id;
  be_u32 size;
  // The guest address of the value's bytes, not the value itself.
  be_u32 value;
};

X_HRESULT SetProperty(const SetPropertyMessage& message) {
  ZUB_DEBUG(Krnl, "XGIUserSetPropertyEx({:08X}, {:08X}, {}, {:08X})", message.user.index,
            message.id, message.size, message.value);
  // A size of 0 still maps one byte, though the client is told 0.
  const auto value = GuestArray<const uint8_t>(message.value, std::max(message.size.value(), 1u));
  XLiveWebClient::Get().SetUserProperty(message.id, value.data(), message.size);
  return X_S_OK;
}

}  // namespace

X_HRESULT XgiApp::DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) {
  using xgi::SessionSearches;
  switch (message) {
    case 0x000B0006:
      return Handle(buffer, SetContext);
    case 0x000B0007:
      return Handle(buffer, SetProperty);
    case 0x000B0010:
      return Handle(buffer, xgi::CreateSession);
    case 0x000B0011:
      return Handle(buffer, xgi::DeleteSession);
    case 0x000B0012:
      return Handle(buffer, xgi::JoinSession);
    case 0x000B0013:
      return Handle(buffer, xgi::LeaveSession);
    case 0x000B0014:
      return Handle(buffer, xgi::StartSession);
    case 0x000B0015:
      return Handle(buffer, xgi::EndSession);
    case 0x000B0016:
      // The searches are methods, so they take the overload of Handle that is given the object as
      // well.
      return Handle(buffer, searches_, &SessionSearches::Search);
    case 0x000B0018:
      return Handle(buffer, xgi::ModifySession);
    case 0x000B001B:
      return Handle(buffer, searches_, &SessionSearches::SearchById);
    case 0x000B001C:
      return Handle(buffer, searches_, &SessionSearches::SearchEx);
    case 0x000B001D:
      return Handle(buffer, xgi::GetSessionDetails);
    case 0x000B0041:
      return Handle(buffer, GetContext);
    case 0x000B0060:
      return Handle(buffer, searches_, &SessionSearches::SearchByIds);
    case 0x000B0065:
      return Handle(buffer, searches_, &SessionSearches::SearchWeighted);
  }
  // Idle messages do not go through Handle, so they get their fixed result even without a usable
  // buffer.
  const auto idle = std::ranges::find(kIdleMessages, message, &IdleMessage::id);
  if (idle == std::end(kIdleMessages)) {
    return RefuseUnknownMessage("XGI", app_id(), message, buffer, length);
  }
  ZUB_DEBUG(Krnl, "{}", FormatWords(idle->log, buffer));
  return idle->result;
}

}  // namespace zub::kernel::xam::apps
