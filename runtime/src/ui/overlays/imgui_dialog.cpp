/*
 * Ties a dialog's life to its drawer: it registers when made, is drawn once a frame, and deletes
 * itself after a request to close. Such a dialog must therefore come from new, as ShowMessageBox
 * does it.
 */
#include "zub/ui/imgui_dialog.h"

#include <imgui.h>

#include <utility>

namespace zub::ui {

ImGuiDialog::ImGuiDialog(ImGuiDrawer* drawer) : drawer_(drawer) { drawer_->RegisterDialog(this); }

ImGuiDialog::~ImGuiDialog() {
  // The drawer lets go of the dialog before the waiters wake.
  drawer_->UnregisterDialog(this);
  for (const DialogCloseWaiter& waiter : close_waiters_) waiter.closed_->Set();
}

void ImGuiDialog::DrawFrame() {
  OnDraw(drawer_->AcquireIo());
  if (!close_requested_) return;
  OnDismissed();
  // Nothing may touch the dialog after this.
  delete this;
}

MessageBoxDialog* MessageBoxDialog::ShowMessageBox(ImGuiDrawer* drawer, std::string title,
                                                   std::string body) {
  return new MessageBoxDialog(drawer, std::move(title), std::move(body));
}

MessageBoxDialog::MessageBoxDialog(ImGuiDrawer* drawer, std::string title, std::string body)
    : ImGuiDialog(drawer), title_(std::move(title)), body_(std::move(body)) {}

void MessageBoxDialog::OnDraw(ImGuiIO&) {
  // Opened only once, or a popup that has been closed would come back.
  if (!std::exchange(popup_opened_, true)) ImGui::OpenPopup(title_.c_str());
  if (!ImGui::BeginPopupModal(title_.c_str(), nullptr, ImGuiWindowFlags_AlwaysAutoResize)) {
    // The popup has closed without the button, so the dialog goes too.
    return RequestClose();
  }
  // A text box, so that the text can be copied.
  ImGui::InputTextMultiline("##body", body_.data(), body_.size() + 1, {600, 0},
                            ImGuiInputTextFlags_ReadOnly | ImGuiInputTextFlags_AutoSelectAll);
  if (ImGui::Button("OK")) {
    ImGui::CloseCurrentPopup();
    RequestClose();
  }
  ImGui::EndPopup();
}

}  // namespace zub::ui
