/*
 * Answers the messages of the online service's base with fixed results and keeps no state between
 * them. Two of the messages get a word written to the address in buffer, the others just a result
 * code. A number without a case falls through to RefuseUnknownMessage.
 */
#include "xam/apps/xlivebase_app.h"

#include "xam/apps/messages.h"

namespace zub::kernel::xam::apps {
namespace {

constexpr uint32_t kLogonId = 1;
constexpr uint32_t kOpenNat = 1;
// The whole answer to a request for service information: nothing is written beside it.
constexpr X_HRESULT kNotLoggedOn = 0x80151802;

}  // namespace

X_HRESULT XLiveBaseApp::DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) {
  switch (message) {
    case 0x00058004:
      ZUB_DEBUG(Krnl, "XLiveBaseGetLogonId({:08X})", buffer);
      WriteWord(buffer, kLogonId);
      return X_S_OK;
    case 0x00058006:
      ZUB_DEBUG(Krnl, "XLiveBaseGetNatType({:08X})", buffer);
      WriteWord(buffer, kOpenNat);
      return X_S_OK;
    case 0x00058007:
      ZUB_DEBUG(Krnl, "CXLiveLogon::GetServiceInfo({:08X}, {:08X})", buffer, length);
      return kNotLoggedOn;
    case 0x00058020:
      ZUB_DEBUG(Krnl, "CXLiveFriends::Enumerate({:08X}, {:08X}) unimplemented", buffer, length);
      return X_E_FAIL;
    case 0x00058023:
      ZUB_DEBUG(Krnl,
                "CXLiveMessaging::XMessageGameInviteGetAcceptedInfo({:08X}, {:08X}) unimplemented",
                buffer, length);
      return X_E_FAIL;
    // Success here brings no data: the buffer stays as the title left it.
    case 0x00058046:
      ZUB_DEBUG(Krnl, "XLiveBaseUnk58046({:08X}, {:08X}) unimplemented", buffer, length);
      return X_S_OK;
  }
  return RefuseUnknownMessage("XLIVEBASE", app_id(), message, buffer, length);
}

}  // namespace zub::kernel::xam::apps
