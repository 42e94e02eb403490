/*
 * Runs a Dear ImGui context for a window: it keeps the dialogs, draws them and passes the
 * triangles to the immediate drawer. The first dialog attaches the drawer to the window's input
 * and to the presenter, and the last one to go detaches it. In between, PaintUI asks for the next
 * paint at the end of each frame, so the drawing goes on by itself. Dialogs may come and go while
 * they are being drawn, and next_dialog_ keeps the place in the list meanwhile.
 */
#include "zub/ui/imgui_drawer.h"

#include <imgui.h>
#include <imgui_internal.h>

#include <algorithm>
#include <ranges>
#include <string>
#include <utility>

#include "imgui_input.h"
#include "imgui_look.h"
#include "platform/window.h"
#include "zub/core/clock.h"
#include "zub/ui/imgui_dialog.h"
#include "zub/ui/immediate_drawer.h"
#include "zub/ui/presenter.h"
#include "zub/ui/window.h"

namespace zub::ui {
namespace {

// SubmitBatch hands ImGui's vertices over without converting them, so both layouts must agree.
static_assert(sizeof(ImDrawVert) == sizeof(ImmediateDrawerVertex) &&
              offsetof(ImDrawVert, uv) == offsetof(ImmediateDrawerVertex, u) &&
              offsetof(ImDrawVert, col) == offsetof(ImmediateDrawerVertex, color));

// The time between two frames when the clock has not moved: ImGui needs time to pass.
constexpr float kUsualFrameSeconds = 1.0f / 60;

void UseHostClipboard(ImGuiPlatformIO& host) {
  host.Platform_GetClipboardTextFn = [](ImGuiContext*) {
    static std::string text;  // lasts until ImGui asks again
    text = platform::GetClipboardText();
    return text.c_str();
  };
  host.Platform_SetClipboardTextFn = [](ImGuiContext*, const char* text) {
    platform::SetClipboardText(text);
  };
}

}  // namespace

ImGuiDrawer::ImGuiDrawer(Window* window, uint64_t z_order,
                         const std::function<void(ImFontAtlas*)>& font_hook)
    : window_(window),
      z_order_(z_order),
      context_(ImGui::CreateContext()),
      input_(std::make_unique<ImGuiInput>(*this, *window)),
      last_frame_ticks_(thread::HostTickCount()) {
  ImGuiIO& io = AcquireIo();
  // ImGui writes no file with the places of its windows.
  io.IniFilename = nullptr;
  // Lets ImGui put more than 65536 vertices into one list, which SubmitBatch relies on to split
  // them.
  io.BackendFlags |= ImGuiBackendFlags_RendererHasVtxOffset;
  UseHostClipboard(ImGui::GetPlatformIO());
  AddOverlayFonts(*io.Fonts);
  if (font_hook) font_hook(io.Fonts);
  SetOverlayStyle(ImGui::GetStyle());
}

ImGuiDrawer::~ImGuiDrawer() {
  while (!dialogs_.empty()) delete dialogs_.back();
  ImGui::DestroyContext(context_);
}

ImGuiIO& ImGuiDrawer::AcquireIo() {
  // ImGui works on one current context, and another drawer may have set its own. Calls into ImGui
  // from outside a frame have to come through here first.
  ImGui::SetCurrentContext(context_);
  return ImGui::GetIO();
}

bool ImGuiDrawer::wants_input() const {
  return has_keys_ || window_->pointer_owner() == input_.get();
}

void ImGuiDrawer::AttachPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  if (presenter_) presenter_->DetachUIDrawerFromUIThread(this);
  presenter_ = presenter;
  // Without dialogs there is nothing to paint, and RegisterDialog attaches the presenter later.
  if (presenter_ && is_active()) presenter_->AttachUIDrawerFromUIThread(this, z_order_);
}

void ImGuiDrawer::AttachImmediateDrawer(ImmediateDrawer* immediate_drawer) {
  if (immediate_drawer == immediate_drawer_) return;
  // The atlas holds the bare address of the texture, so it has to forget it before the texture is
  // destroyed. The texture goes before the drawer that made it is replaced.
  if (font_texture_) AcquireIo().Fonts->SetTexID(ImTextureID_Invalid);
  font_texture_.reset();
  immediate_drawer_ = immediate_drawer;
  if (immediate_drawer_) CreateFontTexture();
}

void ImGuiDrawer::CreateFontTexture() {
  ImFontAtlas& atlas = *AcquireIo().Fonts;
  uint8_t* pixels;
  int width, height;
  atlas.GetTexDataAsRGBA32(&pixels, &width, &height);
  font_texture_ =
      immediate_drawer_->CreateTexture(width, height, ImmediateDrawerFilter::kLinear, true, pixels);
  // SubmitBatch turns this ID back into the pointer. font_texture_ remains the owner.
  atlas.SetTexID(reinterpret_cast<uintptr_t>(font_texture_.get()));
}

// The dialogs

void ImGuiDrawer::RegisterDialog(ImGuiDialog* dialog) {
  if (std::ranges::count(dialogs_, dialog)) return;
  // Asked before the dialog is added, so it holds for the first one only.
  if (!is_active()) {
    window_->AttachInputListener(input_.get(), z_order_);
    if (presenter_) presenter_->AttachUIDrawerFromUIThread(this, z_order_);
  }
  dialogs_.push_back(dialog);
  ForgetHeldKeys();
}

void ImGuiDrawer::UnregisterDialog(ImGuiDialog* dialog) {
  const auto found = std::ranges::find(dialogs_, dialog);
  if (found == dialogs_.end()) return;
  // Keeps a running DrawDialogs in step. With A, B and C, while A is drawn the next place is 1; if
  // A goes, B moves to 0 and the place must follow, or B would miss this frame.
  if (next_dialog_ && found < dialogs_.begin() + *next_dialog_) --*next_dialog_;
  dialogs_.erase(found);
  ForgetHeldKeys();
  AskForPointer();
  DetachWhenEmpty();
}

// Otherwise the key that has answered one dialog would answer the next.
void ImGuiDrawer::ForgetHeldKeys() {
  AcquireIo().ClearInputKeys();
  window_->ForgetHeldKeys();
}

void ImGuiDrawer::AskForPointer() {
  const bool is_needed = std::ranges::any_of(dialogs_, &ImGuiDialog::NeedsPointer);
  // The hook hears of changes only. As long as there is no hook, the remembered state stays as it
  // was.
  if (!pointer_hook_ || std::exchange(pointer_is_needed_, is_needed) == is_needed) return;
  pointer_hook_(is_needed);
}

void ImGuiDrawer::DetachWhenEmpty() {
  if (is_active()) return;
  if (presenter_) presenter_->DetachUIDrawerFromUIThread(this);
  window_->DetachInputListener(input_.get());
  input_->ResetInputState();
  has_keys_ = false;
  window_->AcceptText(false);
}

// A frame

void ImGuiDrawer::PaintUI(UIDrawContext& context) {
  if (!immediate_drawer_ || dialogs_.empty()) return;
  BeginFrame();
  DrawDialogs();
  // A dialog may have made another context current.
  AcquireIo();
  ImGui::Render();
  SubmitDrawData(*ImGui::GetDrawData(), context);
  // The order matters: FindPointerOwner can ask the input whether it lies at a place, and that is
  // answered from the areas noted here.
  input_->NoteFrame();
  AskForPointer();
  window_->FindPointerOwner();
  // If the last dialog went during this frame, it has detached already, but NoteFrame has filled
  // in the areas again. This clears them.
  DetachWhenEmpty();
  if (presenter_ && is_active()) presenter_->RequestUIPaintFromUIThread();
}

void ImGuiDrawer::BeginFrame() {
  ImGuiIO& io = AcquireIo();
  const uint64_t now = thread::HostTickCount();
  const uint64_t before = std::exchange(last_frame_ticks_, now);
  io.DeltaTime = now > before ? static_cast<float>(now - before) / thread::HostTickFrequency()
                              : kUsualFrameSeconds;
  const ImVec2 old_size = io.DisplaySize;
  io.DisplaySize = ToImGuiUnits(*window_, window_->actual_width(), window_->actual_height());
  // Has to happen before NewFrame, so that this frame is already drawn at the new places.
  if (io.DisplaySize.x < old_size.x || io.DisplaySize.y < old_size.y) KeepDialogsInSight();
  ImGui::NewFrame();
  // A popup has the keys wherever the pointer is.
  has_keys_ = io.WantTextInput || !context_->OpenPopupStack.empty();
  window_->AcceptText(io.WantTextInput);
}

// Moves the dialogs into a window that has shrunk: ImGui would leave no more than an edge of them
// in it.
void ImGuiDrawer::KeepDialogsInSight() {
  const auto move = [](float place, float size, float display) {
    // A dialog 300 wide at 900 moves to 700 on a display of 1000. One that is larger than the
    // display starts at 0.
    return std::clamp(place, 0.0f, std::max(display - size, 0.0f));
  };
  const ImVec2 display = context_->IO.DisplaySize;
  for (ImGuiWindow* dialog : context_->Windows) {
    // A child window moves along with its parent.
    if (dialog->Flags & ImGuiWindowFlags_ChildWindow) continue;
    if (dialog->HiddenFramesCannotSkipItems) {
      // ImGui is only measuring this dialog, and would place it for the window's old size.
      dialog->SetWindowPosAllowFlags |= ImGuiCond_FirstUseEver;
      continue;
    }
    ImGui::SetWindowPos(dialog, {move(dialog->Pos.x, dialog->Size.x, display.x),
                                 move(dialog->Pos.y, dialog->Size.y, display.y)});
  }
}

// A dialog that is drawn may make and destroy dialogs, itself too.
void ImGuiDrawer::DrawDialogs() {
  // Goes by index and reads the size each time, because the list may grow or shrink during a call.
  // The index moves on before the call, so a dialog that removes itself counts as passed. A new
  // dialog is drawn in the same frame.
  for (next_dialog_ = 0; *next_dialog_ < dialogs_.size();) dialogs_[(*next_dialog_)++]->DrawFrame();
  next_dialog_.reset();
}

void ImGuiDrawer::SubmitDrawData(const ImDrawData& data, UIDrawContext& context) {
  immediate_drawer_->BeginUIDraw(context, data.DisplaySize.x, data.DisplaySize.y);
  for (const ImDrawList* list : data.CmdLists) {
    std::span<const ImDrawCmd> commands(list->CmdBuffer.begin(), list->CmdBuffer.end());
    while (!commands.empty()) {
      // Collects the commands up to the next change of vertex offset: offsets 0, 0 and 65000 make
      // a batch of two and a batch of one.
      const auto end = std::ranges::find_if(commands, [&](const ImDrawCmd& command) {
        return command.VtxOffset != commands[0].VtxOffset;
      });
      const size_t count = end - commands.begin();
      SubmitBatch(*list, commands.first(count));
      commands = commands.subspan(count);
    }
  }
  immediate_drawer_->EndUIDraw();
}

// An index has 16 bits, so a long list counts its vertices anew from time to time. All of
// `commands` count from the same vertex.
void ImGuiDrawer::SubmitBatch(const ImDrawList& list, std::span<const ImDrawCmd> commands) {
  constexpr size_t kMostVertices = 1 << 16;
  const std::span vertices(reinterpret_cast<const ImmediateDrawerVertex*>(list.VtxBuffer.Data),
                           static_cast<size_t>(list.VtxBuffer.Size));
  const size_t first_vertex = commands.front().VtxOffset;
  // Indices are not in the order of their commands: the veil behind a modal dialog, which is drawn
  // first, has the last ones.
  const uint32_t first_index = std::ranges::min(commands, {}, &ImDrawCmd::IdxOffset).IdxOffset;
  const uint32_t end_index = std::ranges::max(std::views::transform(
      commands, [](const ImDrawCmd& each) { return each.IdxOffset + each.ElemCount; }));
  immediate_drawer_->BeginDrawBatch({
      .vertices =
          vertices.subspan(first_vertex, std::min(vertices.size() - first_vertex, kMostVertices)),
      .indices = {list.IdxBuffer.Data + first_index, list.IdxBuffer.Data + end_index},
  });
  for (const ImDrawCmd& command : commands) {
    immediate_drawer_->SubmitDraw({
        .primitive = ImmediateDrawerPrimitive::kTriangleList,
        .count = command.ElemCount,
        .first_index = command.IdxOffset - first_index,
        .texture = reinterpret_cast<ImmediateTexture*>(command.GetTexID()),
        .scissor = true,
        .scissor_left = command.ClipRect.x,
        .scissor_top = command.ClipRect.y,
        .scissor_right = command.ClipRect.z,
        .scissor_bottom = command.ClipRect.w,
    });
  }
  immediate_drawer_->FinishDrawBatch();
}

}  // namespace zub::ui
