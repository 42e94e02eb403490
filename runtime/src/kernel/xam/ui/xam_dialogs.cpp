/*
 * Shows the system's dialogs one at a time, in the order in which they were made. Each XamDialog
 * joins a shared queue when constructed and leaves it when destroyed, and OnDraw draws nothing for
 * a dialog that isn't at the front. The derived dialog draws its contents each frame and returns
 * true once the user has answered, upon which the base closes the popup and asks to be closed.
 */
#include "xam_dialogs.h"

#include <fmt/format.h>
#include <imgui.h>

#include <algorithm>
#include <atomic>
#include <utility>

namespace zub::kernel::xam {
namespace {

// Oldest first. The pointers own nothing: constructor and destructor keep them in step with the
// dialogs that exist.
std::vector<const XamDialog*> turns;
// Mirrors whether turns has entries, so that HasOpenXamDialog can be asked from another thread
// without touching the vector.
std::atomic<bool> has_open_dialog = false;

// Dear ImGui would hide all from "##" on, and take a label for a name that nothing else has.
std::string Label(std::string_view text, size_t id) {
  // A space parts neighbouring marks: "a##b" with id 3 becomes "a# #b###3". One at the end gets a
  // space too, or it would join the "###", after which Dear ImGui takes the rest alone as the
  // identity.
  std::string shown;
  for (const char letter : text) {
    if (letter == '#' && shown.ends_with('#')) shown += ' ';
    shown += letter;
  }
  return fmt::format("{}{}###{}", shown, shown.ends_with('#') ? " " : "", id);
}

// Gives two dialogs with the same title different popup names.
size_t NewDialogId() {
  static size_t count = 0;
  return ++count;
}

std::string_view TitleOf(const KeyboardInputDialog::Request& request) {
  if (!request.title.empty()) return request.title;
  if (!request.description.empty()) return request.description;
  return "Keyboard Input";
}

// The first bytes of a text, without cutting a character in two.
std::string_view CutText(std::string_view text, size_t size) {
  while (size && size < text.size() && (text[size] & 0xC0) == 0x80) --size;
  // Bytes of the form 10xxxxxx continue a UTF-8 character. For the two bytes C3 A9 and a size of
  // 1, the byte at 1 is such a one, so the cut moves back to 0.
  return text.substr(0, size);
}

// What the window has room for.
float LargestWidth() {
  const ImGuiStyle& style = ImGui::GetStyle();
  return ImGui::GetIO().DisplaySize.x -
         2 * (style.DisplaySafeAreaPadding.x + style.WindowPadding.x);
}

// A dialog is as wide as its contents, so they cannot take their width from it.
float Width() { return std::min(400.0f, LargestWidth()); }

void DrawText(const std::string& text) {
  if (text.empty()) return;
  ImGui::PushTextWrapPos(ImGui::GetCursorPosX() + Width());
  ImGui::TextUnformatted(text.c_str());
  ImGui::PopTextWrapPos();
}

}  // namespace

bool HasOpenXamDialog() { return has_open_dialog; }

XamDialog::XamDialog(ui::ImGuiDrawer* drawer, std::string_view title)
    : ImGuiDialog(drawer), popup_name_(Label(title, NewDialogId())) {
  turns.push_back(this);
  has_open_dialog = true;
}

XamDialog::~XamDialog() {
  std::erase(turns, this);
  has_open_dialog = !turns.empty();
}

void XamDialog::OnDraw(ImGuiIO&) {
  if (turns.front() != this) return;
  // Dear ImGui closes the popup for other windows too, which is no answer.
  const bool is_open = ImGui::IsPopupOpen(popup_name_.c_str());
  if (!is_open) ImGui::OpenPopup(popup_name_.c_str());
  if (!ImGui::BeginPopupModal(popup_name_.c_str(), nullptr, ImGuiWindowFlags_AlwaysAutoResize)) {
    return;
  }
  // A popup that had to be opened again counts as a first frame too, so the contents take the
  // focus once more.
  if (DrawContents(!is_open)) {
    ImGui::CloseCurrentPopup();
    RequestClose();
  }
  ImGui::EndPopup();
}

MessageBoxDialog::MessageBoxDialog(ui::ImGuiDrawer* drawer, const Request& request,
                                   std::function<void(Answer)> close_callback)
    : XamDialog(drawer, request.title.empty() ? "Message Box" : request.title),
      text_(request.text),
      buttons_(request.buttons),
      close_callback_(std::move(close_callback)),
      chosen_button_(request.active_button) {}

bool MessageBoxDialog::DrawContents(bool is_first_frame) {
  DrawText(text_);
  if (is_first_frame) {
    // Keys move the focus only while the box is open: under other overlays the arrows and the space
    // bar are the game's.
    ImGui::GetIO().ConfigFlags |= ImGuiConfigFlags_NavEnableKeyboard;
    ImGui::SetKeyboardFocusHere();
    ImGui::SetNavCursorVisible(true);
  }
  bool is_pressed = false;
  for (uint32_t i = 0; i < buttons_.size(); ++i) {
    // The index as id keeps buttons with the same text apart.
    const std::string label = Label(buttons_[i], i);
    // Where this button would end, measured from the start of the contents: the cursor's offset,
    // the visible text, and the padding on both sides.
    const float end = ImGui::GetCursorPosX() - ImGui::GetCursorStartPos().x +
                      ImGui::CalcTextSize(label.c_str(), nullptr, true).x +
                      2 * ImGui::GetStyle().FramePadding.x;
    // The first button never wraps, however wide, as that would only leave an empty line above it.
    if (i && end > LargestWidth()) ImGui::NewLine();
    if (ImGui::Button(label.c_str())) {
      chosen_button_ = i;
      is_pressed = true;
    }
    ImGui::SameLine();
  }
  // The first of these ends the line that the last SameLine left open; the second makes the gap.
  ImGui::Spacing();
  ImGui::Spacing();
  return is_pressed;
}

// Takes back the flag set on the first frame. If no button was pressed, the answer is the
// request's active button.
void MessageBoxDialog::OnDismissed() {
  ImGui::GetIO().ConfigFlags &= ~ImGuiConfigFlags_NavEnableKeyboard;
  close_callback_(chosen_button_);
}

KeyboardInputDialog::KeyboardInputDialog(ui::ImGuiDrawer* drawer, const Request& request,
                                         std::function<void(Answer)> close_callback)
    : XamDialog(drawer, TitleOf(request)),
      description_(request.title.empty() ? "" : request.description),
      close_callback_(std::move(close_callback)),
      edit_buffer_(request.maximum_length) {
  // The last byte is kept for the terminating zero: a maximum length of 8 leaves room for 7 bytes
  // of text.
  std::ranges::copy(CutText(request.default_text, edit_buffer_.size() - 1), edit_buffer_.begin());
}

bool KeyboardInputDialog::DrawContents(bool is_first_frame) {
  DrawText(description_);
  if (is_first_frame) ImGui::SetKeyboardFocusHere();
  ImGui::SetNextItemWidth(Width());
  bool is_accepted = ImGui::InputText("##body", edit_buffer_.data(), edit_buffer_.size(),
                                      ImGuiInputTextFlags_EnterReturnsTrue);
  // Not a short-circuit, so the button is drawn even in the frame in which Enter was pressed.
  is_accepted |= ImGui::Button("OK");
  ImGui::SameLine();
  const bool is_cancelled = ImGui::Button("Cancel") || ImGui::IsKeyPressed(ImGuiKey_Escape);
  ImGui::Spacing();
  // Cancelling leaves result_text_ alone, whatever has been typed.
  if (is_accepted) result_text_ = edit_buffer_.data();
  return is_accepted || is_cancelled;
}

}  // namespace zub::kernel::xam
