/*
 * Draws a console along the bottom of the display: level and category filters, the log, and a line
 * for commands that show, set or run flags. OnDraw brings in new log entries first, so that their
 * categories have checkboxes before the lines are tested against them. An entered command goes
 * from DrawCommandLine to ExecuteCommand, which stores it in the history and picks the method that
 * answers it. The answers are kept in answers_, apart from the captured log, and are drawn after
 * it.
 */
#include <imgui.h>

#include <iterator>

#include "zub/core/text.h"
#include "zub/ui/developer_dialogs.h"

namespace zub::ui {
namespace {

constexpr float kShareOfHeight = 0.45f;
constexpr size_t kHistoryLength = 32;
constexpr char kOwnCategory[] = "console";

// By log level.
constexpr const char* kLevelNames[] = {"trace", "debug", "info", "warn", "error", "critical"};
constexpr ImVec4 kLevelColors[] = {{0.5f, 0.5f, 0.5f, 1}, {0.4f, 0.9f, 0.9f, 1}, {1, 1, 1, 1},
                                   {1, 1, 0, 1},          {1, 0.4f, 0.4f, 1},    {1, 0, 0, 1}};

void DrawLine(const CapturedLogEntry& line) {
  const size_t level = line.level;
  // A level beyond the table, such as 6, gets the colour of info, so the six entries are not
  // overrun.
  ImGui::PushStyleColor(ImGuiCol_Text,
                        kLevelColors[level < std::size(kLevelColors) ? level : SPDLOG_LEVEL_INFO]);
  // Unformatted, because a percent sign in a log line must not be read as a format.
  ImGui::TextUnformatted(line.text.c_str());
  ImGui::PopStyleColor();
}

}  // namespace

// Drawing

void ConsoleDialog::OnDraw(ImGuiIO& io) {
  constexpr ImGuiWindowFlags kFlags = ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize |
                                      ImGuiWindowFlags_NoMove | ImGuiWindowFlags_NoCollapse;
  RefreshLog();
  // On a display 720 high the console is 324 high and starts at 396.
  const float height = io.DisplaySize.y * kShareOfHeight;
  ImGui::SetNextWindowPos({0, io.DisplaySize.y - height});
  ImGui::SetNextWindowSize({io.DisplaySize.x, height});
  ImGui::SetNextWindowBgAlpha(0.8f);
  if (ImGui::Begin("Console##zub", nullptr, kFlags)) {
    DrawFilters();
    DrawLines();
    ImGui::Separator();
    DrawCommandLine();
  }
  // ImGui wants End after Begin even when Begin has answered false.
  ImGui::End();
}

void ConsoleDialog::RefreshLog() {
  if (!log_) return;
  const uint64_t count = log_->TotalCaptured();
  // While the total stays the same, log_lines_ still holds the last snapshot and nothing is
  // copied.
  if (std::exchange(seen_entry_count_, count) == count) return;
  log_->Snapshot(log_lines_);
  for (const CapturedLogEntry& line : log_lines_) {
    // The console's own category gets no checkbox, so only the level can hide its lines.
    if (line.logger_name.empty() || line.logger_name == kOwnCategory) continue;
    // A category that is already known keeps the user's choice; a new one starts out shown.
    category_is_shown_.try_emplace(line.logger_name, true);
  }
}

void ConsoleDialog::DrawFilters() {
  ImGui::TextUnformatted("Level:");
  ImGui::SameLine();
  ImGui::SetNextItemWidth(80);
  ImGui::Combo("##lvl", &min_level_, kLevelNames, std::size(kLevelNames));
  ImGui::SameLine();
  ImGui::TextUnformatted("Categories:");
  for (auto& [category, is_shown] : category_is_shown_) {
    ImGui::SameLine();
    ImGui::Checkbox(category.c_str(), &is_shown);
  }
}

void ConsoleDialog::DrawLines() {
  const auto is_shown = [this](const CapturedLogEntry& line) {
    if (line.level < min_level_) return false;
    const auto category = category_is_shown_.find(line.logger_name);
    // Whatever has no checkbox is hidden, except the console's own answers.
    return category == category_is_shown_.end() ? line.logger_name == kOwnCategory
                                                : category->second;
  };
  // Keeps room for the separator and the command line: a negative height ends the child window
  // that far above the bottom.
  const float room_below = ImGui::GetFrameHeightWithSpacing() + 4;
  ImGui::BeginChild("##log", {0, -room_below}, ImGuiChildFlags_None,
                    ImGuiWindowFlags_HorizontalScrollbar);
  // Asked before the lines are added, so the list follows new lines only if the user had not
  // scrolled up. Two pixels of slack still count as the bottom.
  const bool was_at_bottom = ImGui::GetScrollY() >= ImGui::GetScrollMaxY() - 2;
  for (const std::vector<CapturedLogEntry>* lines : {&log_lines_, &answers_}) {
    for (const CapturedLogEntry& line : *lines) {
      if (is_shown(line)) DrawLine(line);
    }
  }
  // The exchange stands first, so that a request is used up even when the list was at the bottom
  // anyway.
  if (std::exchange(scroll_to_bottom_, false) || was_at_bottom) ImGui::SetScrollHereY(1);
  ImGui::EndChild();
}

void ConsoleDialog::DrawCommandLine() {
  const ImGuiInputTextCallback browse = [](ImGuiInputTextCallbackData* input) {
    static_cast<ConsoleDialog*>(input->UserData)->BrowseHistory(*input);
    return 0;
  };
  ImGui::SetNextItemWidth(-1);
  // Has to come before the box, since it gives the focus to the next item. The request is spent
  // after one frame.
  if (std::exchange(focus_command_, false)) ImGui::SetKeyboardFocusHere();
  if (ImGui::InputText("##cmd", command_.data(), command_.size(),
                       ImGuiInputTextFlags_EnterReturnsTrue | ImGuiInputTextFlags_CallbackHistory,
                       browse, this)) {
    ExecuteCommand(command_.data());
    command_[0] = '\0';
    // Enter takes the focus from the box; -1 means the item just drawn, so the user can type on.
    ImGui::SetKeyboardFocusHere(-1);
  }
}

// History

void ConsoleDialog::Remember(std::string_view line) {
  // The newest line is at the front. Entering the same command twice in a row stores it once.
  if (history_.empty() || history_.front() != line) history_.emplace_front(line);
  if (history_.size() > kHistoryLength) history_.pop_back();
  history_depth_ = 0;
}

// The depth counts from 1 for the newest line, and 0 is the empty line. With "b" entered after
// "a", Up shows "b", then "a", and then does nothing; Down goes back to "b" and then clears the
// box.
void ConsoleDialog::BrowseHistory(ImGuiInputTextCallbackData& input) {
  const bool back = input.EventKey == ImGuiKey_UpArrow;
  if (history_depth_ == (back ? history_.size() : 0)) return;
  history_depth_ += back ? 1 : -1;
  input.DeleteChars(0, input.BufTextLen);
  if (history_depth_) input.InsertChars(0, history_[history_depth_ - 1].c_str());
}

// Commands

void ConsoleDialog::ExecuteCommand(std::string_view line) {
  line = Trim(line, " ");
  if (line.empty()) return;
  Remember(line);
  if (line == "?" || line == "help") return ListFlags();
  // The first space ends the name, and the rest is the value, with its inner spaces: "title  my
  // game" sets title to "my game". A name alone shows the flag or runs it.
  const size_t space = line.find(' ');
  if (space == line.npos) return ShowOrRunFlag(line);
  SetFlag(line.substr(0, space), TrimLeft(line.substr(space), " "));
}

void ConsoleDialog::ListFlags() {
  for (const std::string& name : cvar::ListFlagNames()) {
    const cvar::FlagEntry* flag = cvar::FindFlag(name);
    if (!flag) continue;
    Answer(spdlog::level::info,
           fmt::format("  {} = {}  ({})", name, cvar::GetFlagValue(name), flag->description));
  }
}

void ConsoleDialog::SetFlag(std::string_view name, std::string_view value) {
  if (cvar::SetFlagByName(name, value)) {
    Answer(spdlog::level::info, fmt::format("[console] {} = {}", name, value));
  } else {
    Answer(spdlog::level::warn, fmt::format("[console] unknown cvar: {}", name));
  }
  scroll_to_bottom_ = true;
}

void ConsoleDialog::ShowOrRunFlag(std::string_view name) {
  const cvar::FlagEntry* flag = cvar::FindFlag(name);
  if (!flag) return Answer(spdlog::level::warn, fmt::format("[console] unknown cvar: {}", name));
  // A command without a function to run is shown like any other flag.
  if (flag->type != cvar::FlagType::kCommand || !flag->execute) {
    return Answer(spdlog::level::info,
                  fmt::format("[console] {} = {}", name, cvar::GetFlagValue(name)));
  }
  flag->execute();
  Answer(spdlog::level::info, fmt::format("[console] executed {}", name));
  scroll_to_bottom_ = true;
}

void ConsoleDialog::Answer(LogLevel level, std::string text) {
  answers_.push_back({level, kOwnCategory, std::move(text)});
}

}  // namespace zub::ui
