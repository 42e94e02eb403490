/*
 * Backs the guest's event objects with host events. An event gets its host side from new
 * arguments, from a header that the guest has laid out, or from a saved stream. Until then Set,
 * Pulse and Reset change nothing, and QueryState reports it as signaled.
 */
#include "zub/core/log.h"
#include "zub/system/kernel_state.h"
#include "zub/system/sync_objects.h"

namespace zub::system {
namespace {

// The guest's functions report a previous state of their own, and titles rely on none.
constexpr int32_t kPreviousState = 1;

std::unique_ptr<thread::Event> MakeHostEvent(bool manual_reset, bool initially_set) {
  return manual_reset ? thread::Event::CreateManualResetEvent(initially_set)
                      : thread::Event::CreateAutoResetEvent(initially_set);
}

}  // namespace

XEvent::XEvent(KernelState* kernel_state) : XObject(kernel_state, kKind) {}
XEvent::XEvent() : XObject(kKind) {}
XEvent::~XEvent() = default;

void XEvent::SetupNew(bool manual_reset, bool initially_signaled) {
  AllocateGuestObject(sizeof(DISPATCHER_HEADER));
  manual_reset_ = manual_reset;
  event_ = MakeHostEvent(manual_reset, initially_signaled);
}

void XEvent::SetupFromGuest(const DISPATCHER_HEADER* header) {
  // A header of any higher type is not an event, and event_ stays as it was.
  if (header->type > kSynchronizationEvent) return;
  manual_reset_ = header->type == kNotificationEvent;
  event_ = MakeHostEvent(manual_reset_, header->signal_state != 0);
}

int32_t XEvent::Set(uint32_t, bool) {
  if (event_) event_->Set();
  return kPreviousState;
}

int32_t XEvent::Pulse(uint32_t, bool) {
  if (event_) event_->Pulse();
  return kPreviousState;
}

int32_t XEvent::Reset() {
  if (event_) event_->Reset();
  return kPreviousState;
}

void XEvent::QueryState(uint32_t* out_type, uint32_t* out_state) {
  if (out_type) *out_type = manual_reset_ ? kNotificationEvent : kSynchronizationEvent;
  // An event without a host side counts as signaled.
  if (out_state) *out_state = !event_ || event_->IsSet();
}

bool XEvent::Save(stream::ByteStream* stream) {
  ZUB_DEBUG(Sys, "XEvent {:08X} ({})", handle(), manual_reset_ ? "manual" : "auto");
  uint32_t state;
  QueryState(nullptr, &state);
  SaveCommonState(stream);
  // Restore reads these two bytes in the same order, so a change here needs the same change there.
  stream->Write(static_cast<uint8_t>(state));
  stream->Write(static_cast<uint8_t>(manual_reset_));
  return stream->ok();
}

bool XEvent::Restore(stream::ByteStream* stream) {
  const bool signaled = stream->Read<uint8_t>();
  manual_reset_ = stream->Read<uint8_t>();
  // The host event is made last because its kind and its first state both come from the stream.
  event_ = MakeHostEvent(manual_reset_, signaled);
  return stream->ok();
}

}  // namespace zub::system
