// A dialog over the game. It is in its drawer as long as it lives, all of that on the UI thread.
//
// Either an owner deletes it, or it owns itself: it is made with `new` and ends by RequestClose.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zub/core/threading.h"
#include "zub/ui/imgui_drawer.h"

namespace zub::ui {

// Lets another thread wait for the end of a dialog. Copies stand for the same wait, so a thread
// that is ended may leave before the dialog does.
class DialogCloseWaiter {
 public:
  // False when the calling thread was ended instead.
  bool Wait() const { return thread::Wait(closed_.get(), false) == thread::WaitOutcome::kSignaled; }

 private:
  friend class ImGuiDialog;

  std::shared_ptr<thread::Event> closed_ = thread::Event::CreateManualResetEvent(false);
};

class ImGuiDialog {
 public:
  explicit ImGuiDialog(ImGuiDrawer* drawer);
  virtual ~ImGuiDialog();
  ImGuiDialog(const ImGuiDialog&) = delete;
  ImGuiDialog& operator=(const ImGuiDialog&) = delete;

  void RegisterCloseWaiter(const DialogCloseWaiter& waiter) { close_waiters_.push_back(waiter); }
  // The dialog deletes itself after it has been drawn once more.
  void RequestClose() { close_requested_ = true; }

  // Called by the drawer. The dialog may be gone afterwards.
  void DrawFrame();
  // Whether the game has to give up the pointer for this dialog.
  virtual bool NeedsPointer() const { return true; }

 protected:
  virtual void OnDraw(ImGuiIO& /*io*/) {}
  // Called just before a dialog that was asked to close is destroyed.
  virtual void OnDismissed() {}

 private:
  ImGuiDrawer* const drawer_;
  bool close_requested_ = false;
  std::vector<DialogCloseWaiter> close_waiters_;
};

// A text and an OK button, in front of all other dialogs.
class MessageBoxDialog final : public ImGuiDialog {
 public:
  // The box owns itself.
  static MessageBoxDialog* ShowMessageBox(ImGuiDrawer* drawer, std::string title, std::string body);

 private:
  MessageBoxDialog(ImGuiDrawer* drawer, std::string title, std::string body);

  void OnDraw(ImGuiIO& io) override;

  bool popup_opened_ = false;
  const std::string title_;
  std::string body_;
};

}  // namespace zub::ui
