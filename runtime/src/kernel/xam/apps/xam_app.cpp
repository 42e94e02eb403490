/*
 * Answers the messages of the XAM app. DispatchMessageSync picks a handler by the message's
 * number, and Handle turns the buffer's guest address into the handler's record or refuses it.
 * Only the enumeration of content does real work; the other known messages are little more than
 * logged and succeed, and unknown ones fail.
 */
#include "xam/apps/xam_app.h"

#include <algorithm>

#include "guest_objects.h"
#include "xam/apps/messages.h"
#include "zub/system/enumerator.h"

namespace zub::kernel::xam::apps {
namespace {

struct EnumerateMessage {
  be_u32 user_index;
  be_u32 word_04;
  be_u32 enumerator;  // of a record whose second word is the handle
  be_u32 buffer;
  be_u32 buffer_size;
  be_u32 word_14;
  be_u32 out_count;
  be_u32 word_1c;
};

// It tells of one item, however many it has copied.
X_HRESULT EnumerateContentAggregate(const EnumerateMessage& message) {
  ZUB_DEBUG(Krnl,
            "XamAppEnumerateContentAggregate({}, {:08X}, {:08X}, {:08X}, {}, {:08X}, {:08X}, "
            "{:08X})",
            message.user_index, message.word_04, message.enumerator, message.buffer,
            message.buffer_size, message.word_14, message.out_count, message.word_1c);
  const auto enumerator =
      ObjectOfHandle<system::XEnumerator>(ReadWord(message.enumerator + sizeof(be_u32)));
  const auto buffer = GuestArray<uint8_t>(message.buffer, message.buffer_size);
  // An address of 0 is refused whatever the size, and so is a buffer that is not there in its full
  // length, before anything is written.
  if (!enumerator || !message.buffer || buffer.size() != message.buffer_size) {
    return X_E_INVALID_ARGUMENT;
  }
  // Cleared first, so that the part which the items do not fill reads as zeros.
  std::ranges::fill(buffer, 0);
  const X_RESULT result = enumerator->CopyItemsOut(
      message.buffer, GuestMemory().TranslateVirtual(message.buffer), message.buffer_size, nullptr);
  // Any failure is told as the end of the list, and out_count is then left as it was.
  if (result != X_ERROR_SUCCESS) return X_E_NO_MORE_FILES;
  WriteWord(message.out_count, 1);
  return X_S_OK;
}

struct NamedQueryMessage {
  char name[64];
  be_u32 word_40;
  be_u32 out_answer;
  be_u32 word_48;
};

X_HRESULT AnswerNamedQuery(const NamedQueryMessage& message) {
  // The name ends at its first zero, or after 64 characters when it has none.
  ZUB_DEBUG(Krnl, "XamApp(0x00020021)('{}', {:08X}, {:08X}, {:08X})",
            std::string_view(message.name, std::ranges::find(message.name, 0)), message.word_40,
            message.out_answer, message.word_48);
  WriteWord(message.out_answer, 0);
  return X_S_OK;
}

}  // namespace

X_HRESULT XamApp::DispatchMessageSync(uint32_t message, uint32_t buffer, uint32_t length) {
  switch (message) {
    case 0x0002000E:
      return Handle(buffer, EnumerateContentAggregate);
    case 0x00020021:
      return Handle(buffer, AnswerNamedQuery);
    case 0x00021012:
      ZUB_DEBUG(Krnl, "XamApp(0x00021012)");
      return X_S_OK;
    case 0x00022005:
      // Read without Handle, so a missing buffer does not make the message fail.
      ZUB_DEBUG(Krnl, "XamApp(0x00022005)({:08X}, {:08X})", ReadWord(buffer),
                ReadWord(buffer + sizeof(be_u32)));
      return X_S_OK;
  }
  return RefuseUnknownMessage("XAM", app_id(), message, buffer, length);
}

}  // namespace zub::kernel::xam::apps
