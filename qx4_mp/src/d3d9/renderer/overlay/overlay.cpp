/*
 * Runs one ImGui frame per Draw while a window of the overlay is open. Initialize builds the whole
 * State and publishes it in state_ only on success, so Draw does nothing until then. Within a
 * frame, the queued input goes in before NewFrame, the windows follow, and the painter draws what
 * Render has left.
 */
#include "overlay/overlay.h"

#include <imgui.h>

#include <algorithm>
#include <utility>

#include "d3d9/timing.h"
#include "overlay/imgui_painter.h"
#include "overlay/log_window.h"
#include "overlay/overlay_input.h"
#include "overlay/picker_window.h"
#include "overlay/renderer_window.h"
#include "zub/core/log.h"

namespace qx4::d3d9 {
namespace {

// ImGui needs time to pass between two frames.
constexpr float kShortestFrameSeconds = 1e-6f;

// ImGui takes plain function pointers, so the callbacks cannot capture the input and find it
// through the user data instead.
void UseClipboardOf(OverlayInput& input) {
  static constexpr auto user = [] {
    return static_cast<OverlayInput*>(ImGui::GetPlatformIO().Platform_ClipboardUserData);
  };
  ImGuiPlatformIO& host = ImGui::GetPlatformIO();
  host.Platform_ClipboardUserData = &input;
  host.Platform_GetClipboardTextFn = [](ImGuiContext*) { return user()->pasted_text(); };
  host.Platform_SetClipboardTextFn = [](ImGuiContext*, const char* text) {
    user()->CopyText(text);
  };
}

}  // namespace

struct Overlay::State {
  explicit State(zub::ui::Window& window) : input(window) {}
  // The context goes before the members. The painter then still holds pointers to ImGui's
  // textures, but only as map keys that it does not follow.
  ~State() { ImGui::DestroyContext(context); }

  ImGuiContext* const context = ImGui::CreateContext();
  OverlayInput input;
  std::unique_ptr<ImGuiPainter> painter;
  RendererWindow renderer_window;
  PickerWindow picker_window;
  LogWindow log_window;
  uint64_t last_frame_ns = NowNs();
};

Overlay& Overlay::Get() {
  static Overlay overlay;
  return overlay;
}

Overlay::Overlay() = default;
Overlay::~Overlay() = default;

bool Overlay::Initialize(IDirect3DDevice9Ex* device, zub::ui::Window* window) {
  if (state_) return true;
  IMGUI_CHECKVERSION();
  auto state = std::make_unique<State>(*window);
  // CreateContext leaves an already current context in place, so this one is chosen explicitly
  // before it is set up.
  ImGui::SetCurrentContext(state->context);
  ImGui::GetIO().IniFilename = nullptr;
  ImGui::GetIO().LogFilename = nullptr;
  ImGui::StyleColorsDark();
  UseClipboardOf(state->input);
  state->painter = ImGuiPainter::Create(*device);
  // Returning here destroys the local state, which detaches its listeners and lets a later call
  // try again.
  if (!state->painter) {
    ZUB_ERROR(Gpu, "qx4_d3d9: overlay ImGui_ImplDX9_Init failed");
    return false;
  }
  state_ = std::move(state);
  ZUB_INFO(Gpu, "qx4_d3d9: overlay ready (F4 toggles)");
  return true;
}

void Overlay::Shutdown() { state_.reset(); }

bool Overlay::Draw(Picker& picker) {
  if (!state_) return false;
  const uint64_t now = NowNs();
  // Measured even while nothing is shown, so that the first frame after opening does not count the
  // hidden time. 16000000 ns gives 0.016 s.
  const float seconds = (now - std::exchange(state_->last_frame_ns, now)) / 1e9f;
  OverlayInput& input = state_->input;
  if (!input.shows_anything()) return false;

  ImGui::SetCurrentContext(state_->context);
  ImGuiIO& io = ImGui::GetIO();
  io.DeltaTime = std::max(seconds, kShortestFrameSeconds);
  input.FeedImGui(io);
  ImGui::NewFrame();
  if (input.shows_renderer_window()) state_->renderer_window.Draw();
  // The click is taken out only while the picker is shown, and at most once.
  if (input.shows_picker() && !state_->picker_window.Draw(picker, input.TakeSceneClick())) {
    input.ClosePicker();
  }
  if (input.shows_log() && !state_->log_window.Draw()) input.CloseLog();
  ImGui::Render();
  input.NoteFrame(io);
  state_->painter->Paint(*ImGui::GetDrawData());
  return true;
}

}  // namespace qx4::d3d9
