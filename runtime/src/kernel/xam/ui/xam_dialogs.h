// The system's dialogs over the game. They own themselves, and live on the UI thread.
//
// Dear ImGui closes a modal popup when another one opens, so they take turns, the oldest first.
// Each tells its answer when the user closes it. One that goes with its drawer tells none.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "zub/ui/imgui_dialog.h"

namespace zub::kernel::xam {

// Also while one waits for its turn. Any thread.
bool HasOpenXamDialog();

class XamDialog : public ui::ImGuiDialog {
 protected:
  XamDialog(ui::ImGuiDrawer* drawer, std::string_view title);
  ~XamDialog() override;

  // True when the user is done.
  virtual bool DrawContents(bool is_first_frame) = 0;

 private:
  void OnDraw(ImGuiIO& io) final;

  const std::string popup_name_;
};

class MessageBoxDialog final : public XamDialog {
 public:
  struct Request {
    std::string title;
    std::string text;
    std::vector<std::string> buttons;
    uint32_t active_button;  // the answer when none is pressed
  };
  using Answer = uint32_t;

  MessageBoxDialog(ui::ImGuiDrawer* drawer, const Request& request,
                   std::function<void(Answer)> close_callback);

 private:
  bool DrawContents(bool is_first_frame) override;
  void OnDismissed() override;

  const std::string text_;
  const std::vector<std::string> buttons_;
  const std::function<void(Answer)> close_callback_;
  uint32_t chosen_button_;
};

class KeyboardInputDialog final : public XamDialog {
 public:
  struct Request {
    std::string title;
    std::string description;
    std::string default_text;
    size_t maximum_length;  // in bytes, with the terminator
  };
  using Answer = std::optional<std::string>;  // nothing when it is cancelled

  KeyboardInputDialog(ui::ImGuiDrawer* drawer, const Request& request,
                      std::function<void(Answer)> close_callback);

 private:
  bool DrawContents(bool is_first_frame) override;
  void OnDismissed() override { close_callback_(result_text_); }

  const std::string description_;
  const std::function<void(Answer)> close_callback_;
  std::vector<char> edit_buffer_;
  Answer result_text_;
};

}  // namespace zub::kernel::xam
