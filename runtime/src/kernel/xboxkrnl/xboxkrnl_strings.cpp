// The guest's printing functions. Those with a v take the guest address of their arguments' slots.

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "xboxkrnl/guest_format.h"
#include "zub/core/log.h"
#include "zub/core/swap_copy.h"
#include "zub/core/text.h"

namespace zub::kernel::xboxkrnl {
namespace {

using NarrowText = MappedPtr<char>;
using WideText = MappedPtr<be_u16>;

// One overload for each kind of text, so that the templates below can serve both. The count is in
// units and must not exceed the text's size, as nothing is checked here.
void CopyOut(char* buffer, const std::string& text, size_t count) {
  std::memcpy(buffer, text.data(), count);
}

// The host formats in its own byte order, so the units are swapped to big-endian on their way to
// the guest.
void CopyOut(be_u16* buffer, const std::u16string& text, size_t count) {
  SwapCopy16Unaligned(buffer, text.data(), count);
}

// The thread's own, kept for its memory: games print in every frame.
template <class Unit>
auto& EmptyHostString() {
  // One string per thread and unit type. The reference is good only until the same thread asks
  // again for that type, as this clears the text.
  thread_local std::conditional_t<sizeof(Unit) == 1, std::string, std::u16string> text;
  text.clear();
  return text;
}

// The guest answers for a buffer that is large enough.
template <class Arguments, class Unit>
int32_t Print(MappedPtr<Unit> buffer, MappedPtr<Unit> format, ArgumentReader reader) {
  if (!buffer || !format) return -1;
  Arguments arguments(reader);
  auto& text = EmptyHostString<Unit>();
  const int32_t length = FormatGuestString(format.get(), arguments, &text);
  // A negative length means that formatting failed. Nothing is copied then, the buffer becomes an
  // empty string, and the guest still gets the negative result.
  const int32_t copied = std::max(length, 0);
  CopyOut(buffer.get(), text, copied);
  buffer.get()[copied] = Unit{};
  return length;
}

// Returns the length that the text would have had. It is ended only where the count leaves room.
template <class Arguments, class Unit>
int32_t PrintCounted(MappedPtr<Unit> buffer, int32_t count, MappedPtr<Unit> format,
                     ArgumentReader reader) {
  // Refusing a count below 1 also keeps the bounds of the clamp below in order.
  if (!buffer || !format || count <= 0) return -1;
  Arguments arguments(reader);
  auto& text = EmptyHostString<Unit>();
  const int32_t length = FormatGuestString(format.get(), arguments, &text);
  // For "hello", a count of 3 stores "hel" without a terminator, 5 stores all of it without one,
  // and 8 stores it with one. The result is 5 each time.
  const int32_t copied = std::clamp(length, 0, count);
  CopyOut(buffer.get(), text, copied);
  if (copied < count) buffer.get()[copied] = Unit{};
  return length;
}

// An exact fit is no cut: length 5 with count 5 stays 5, length 6 becomes -1. A failure's -1
// passes through.
int32_t FailWhenCut(int32_t length, int32_t count) { return length > count ? -1 : length; }

void LogPrinted(const char* prefix, NarrowText format, ArgumentReader reader) {
  if (!format) return;
  GuestRegisterArgs arguments(reader);
  std::string text;
  // Empty messages and failed formatting leave no line in the log.
  if (FormatGuestString(format.get(), arguments, &text) <= 0) return;
  // Guest messages tend to bring their own line end, which is trimmed because the log writes one
  // line per message.
  ZUB_INFO(Krnl, "{}: {}", prefix, TrimRight(text, kWhitespace));
}

}  // namespace

// The unit type follows from the buffer and format; only the source of the arguments has to be
// named. Here they are the call's own, in the v functions a list in guest memory.
int32_t sprintf_entry(NarrowText buffer, NarrowText format, ArgumentReader arguments) {
  return Print<GuestRegisterArgs>(buffer, format, arguments);
}
ZUB_EXPORT(sprintf);

int32_t swprintf_entry(WideText buffer, WideText format, ArgumentReader arguments) {
  return Print<GuestRegisterArgs>(buffer, format, arguments);
}
ZUB_EXPORT(swprintf);

int32_t vsprintf_entry(NarrowText buffer, NarrowText format, ArgumentReader arguments) {
  return Print<GuestVaListArgs>(buffer, format, arguments);
}
ZUB_EXPORT(vsprintf);

int32_t vswprintf_entry(WideText buffer, WideText format, ArgumentReader arguments) {
  return Print<GuestVaListArgs>(buffer, format, arguments);
}
ZUB_EXPORT(vswprintf);

int32_t _snprintf_entry(NarrowText buffer, int32_t count, NarrowText format,
                        ArgumentReader arguments) {
  return FailWhenCut(PrintCounted<GuestRegisterArgs>(buffer, count, format, arguments), count);
}
ZUB_EXPORT(_snprintf);

int32_t _snwprintf_entry(WideText buffer, int32_t count, WideText format,
                         ArgumentReader arguments) {
  return FailWhenCut(PrintCounted<GuestRegisterArgs>(buffer, count, format, arguments), count);
}
ZUB_EXPORT(_snwprintf);

int32_t _vsnprintf_entry(NarrowText buffer, int32_t count, NarrowText format,
                         ArgumentReader arguments) {
  // Unlike _snprintf, this hands on the full length when the text is cut: 10 characters with a
  // count of 4 answer 10, not -1.
  return PrintCounted<GuestVaListArgs>(buffer, count, format, arguments);
}
ZUB_EXPORT(_vsnprintf);

int32_t _vsnwprintf_entry(WideText buffer, int32_t count, WideText format,
                          ArgumentReader arguments) {
  return PrintCounted<GuestVaListArgs>(buffer, count, format, arguments);
}
ZUB_EXPORT(_vsnwprintf);

int32_t _vscwprintf_entry(WideText format, ArgumentReader reader) {
  if (!format) return -1;
  GuestVaListArgs arguments(reader);
  // Without a string to fill, only the length is worked out. It leaves out the terminator, so a
  // buffer for the text needs one unit more.
  return FormatGuestString(format.get(), arguments, nullptr);
}
ZUB_EXPORT(_vscwprintf);

uint32_t DbgPrint_entry(NarrowText format, ArgumentReader arguments) {
  // The result is 0 whether or not anything was logged.
  LogPrinted("DbgPrint", format, arguments);
  return 0;
}
ZUB_EXPORT(DbgPrint);

uint32_t XamDbgPrint_entry(NarrowText format, ArgumentReader arguments) {
  LogPrinted("XamDbgPrint", format, arguments);
  return 0;
}
ZUB_EXPORT(XamDbgPrint);

}  // namespace zub::kernel::xboxkrnl
