// The ImGui drawer in a scripted window, and a user who reads, points, clicks and types.
#pragma once

#include <imgui.h>
#include <imgui_internal.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "platform/virtual_keys.h"
#include "scripted_presenter.h"
#include "window_fixture.h"
#include "zub/ui/imgui_dialog.h"

namespace zub::test {

class OverlayFixture : public WindowFixture {
 protected:
  using Kind = platform::WindowEvent::Kind;

  void RunWithDrawer(const std::function<void()>& body) {
    Run([&] {
      window->Open();
      presenter.is_host_paced = true;  // so that no frame waits for the monitor
      window->AttachPresenter(&presenter);
      drawer = std::make_unique<ui::ImGuiDrawer>(window.get(), 64, nullptr);
      drawer->AttachPresenter(&presenter);
      drawer->AttachImmediateDrawer(&immediate_drawer);
      body();
      drawer.reset();
    });
  }

  // Draws frames until ImGui has taken all input, and has had time to act on it.
  void Settle() {
    while (GImGui->InputEventsQueue.Size && DeliverPaint()) {
    }
    for (int i = 0; i < 3; ++i) DeliverPaint();
  }

  // All that the dialogs write in one frame, also what is scrolled out of sight.
  std::string Text() {
    Settle();
    ImGuiContextHook start, end;
    start.Type = ImGuiContextHookType_NewFramePost;
    start.Callback = [](ImGuiContext*, ImGuiContextHook*) { ImGui::LogToBuffer(); };
    std::string text;
    end.Type = ImGuiContextHookType_EndFramePre;
    end.UserData = &text;
    end.Callback = [](ImGuiContext* context, ImGuiContextHook* hook) {
      *static_cast<std::string*>(hook->UserData) = context->LogBuffer.c_str();
    };
    const ImGuiID hooks[] = {ImGui::AddContextHook(GImGui, &start),
                             ImGui::AddContextHook(GImGui, &end)};
    DeliverPaint();
    for (const ImGuiID hook : hooks) ImGui::RemoveContextHook(GImGui, hook);
    return text;
  }

  void Mouse(Kind kind, uint8_t button = 0) {
    host().Send({.kind = kind, .button = button, .x = pointer.x, .y = pointer.y});
  }
  void PointAt(POINT place) {
    pointer = place;
    Mouse(Kind::kMouseMoved);
    DeliverPaint();
  }

  // Moves the pointer over a window until it is on the item that the labels lead to. A child window
  // is named by the beginning of its own name.
  void PointAt(std::string_view window_name, std::initializer_list<const char*> labels) {
    Settle();
    const auto found = std::ranges::find_if(GImGui->Windows, [&](const ImGuiWindow* each) {
      const std::string_view name = each->Name;
      return each->Active && name.substr(name.rfind('/') + 1).starts_with(window_name);
    });
    ASSERT_NE(found, GImGui->Windows.end()) << window_name;
    ImGuiID item = (*found)->ID;
    for (const char* label : labels) item = ImHashStr(label, 0, item);
    const ImRect area = (*found)->Rect();
    for (LONG y = area.Min.y; y < area.Max.y; y += 12) {
      for (LONG x = area.Min.x; x < area.Max.x; x += 18) {
        PointAt({x, y});
        if (GImGui->HoveredId == item) return Settle();
      }
    }
    FAIL() << "no " << labels.end()[-1] << " in " << window_name;
  }

  void Click(uint8_t button = 1) {
    Mouse(Kind::kMouseDown, button);
    Mouse(Kind::kMouseUp, button);
    Settle();
  }

  void Press(uint16_t key, uint16_t modifier = 0) {
    if (modifier) host().Send({.kind = Kind::kKeyDown, .key = modifier});
    host().Send({.kind = Kind::kKeyDown, .key = key});
    host().Send({.kind = Kind::kKeyUp, .key = key});
    if (modifier) host().Send({.kind = Kind::kKeyUp, .key = modifier});
    Settle();
  }

  void Type(std::string_view text) {
    Settle();
    for (const uint16_t character : text) host().Send({.kind = Kind::kCharacter, .key = character});
    Settle();
  }

  ScriptedPresenter presenter;
  CountingDrawer immediate_drawer;
  std::unique_ptr<ui::ImGuiDrawer> drawer;
  POINT pointer{};
};

}  // namespace zub::test
