/*
 * Gives ImGui the font and the colours that the overlays share. AddOverlayFonts puts ImGui's
 * built-in font in the atlas and tries to merge Japanese glyphs into it; when that fails, it logs
 * a warning and the built-in font stays in use alone. SetOverlayStyle squares the corners and
 * writes two colour tables into the style, the literal colours first, because the second table
 * copies from them.
 */
#include "imgui_look.h"

#include <string>
#include <utility>

#include "platform/window.h"
#include "zub/core/log.h"

namespace zub::ui {
namespace {

constexpr float kJapaneseFontSize = 12;

// Red, green, blue and alpha, from 0 to 1. A colour listed neither here nor in kSharedColors keeps
// what the style held before.
constexpr std::pair<ImGuiCol, ImVec4> kColors[] = {
    {ImGuiCol_Text, {0.89f, 0.90f, 0.90f, 1.00f}},
    {ImGuiCol_TextDisabled, {0.60f, 0.60f, 0.60f, 1.00f}},
    {ImGuiCol_WindowBg, {0.00f, 0.06f, 0.00f, 1.00f}},
    {ImGuiCol_ChildBg, {0.00f, 0.00f, 0.00f, 0.00f}},
    {ImGuiCol_PopupBg, {0.20f, 0.20f, 0.20f, 0.99f}},
    {ImGuiCol_Border, {0.00f, 0.35f, 0.00f, 1.00f}},
    {ImGuiCol_BorderShadow, {0.00f, 0.00f, 0.00f, 0.00f}},
    {ImGuiCol_FrameBg, {0.80f, 0.80f, 0.80f, 0.30f}},
    {ImGuiCol_FrameBgHovered, {0.90f, 0.80f, 0.80f, 0.40f}},
    {ImGuiCol_FrameBgActive, {0.90f, 0.65f, 0.65f, 0.45f}},
    {ImGuiCol_TitleBg, {0.00f, 0.40f, 0.00f, 1.00f}},
    {ImGuiCol_TitleBgActive, {0.16f, 0.65f, 0.00f, 1.00f}},
    {ImGuiCol_TitleBgCollapsed, {0.00f, 0.33f, 0.00f, 1.00f}},
    {ImGuiCol_MenuBarBg, {0.00f, 0.35f, 0.00f, 1.00f}},
    {ImGuiCol_ScrollbarBg, {0.00f, 0.40f, 0.11f, 0.59f}},
    {ImGuiCol_ScrollbarGrab, {0.00f, 0.68f, 0.00f, 0.68f}},
    {ImGuiCol_ScrollbarGrabHovered, {0.00f, 1.00f, 0.15f, 0.62f}},
    {ImGuiCol_ScrollbarGrabActive, {0.00f, 0.91f, 0.09f, 0.40f}},
    {ImGuiCol_CheckMark, {0.74f, 0.90f, 0.72f, 0.50f}},
    {ImGuiCol_SliderGrab, {1.00f, 1.00f, 1.00f, 0.30f}},
    {ImGuiCol_SliderGrabActive, {0.34f, 0.75f, 0.11f, 1.00f}},
    {ImGuiCol_Button, {0.15f, 0.56f, 0.11f, 0.60f}},
    {ImGuiCol_ButtonHovered, {0.19f, 0.72f, 0.09f, 1.00f}},
    {ImGuiCol_ButtonActive, {0.19f, 0.60f, 0.09f, 1.00f}},
    {ImGuiCol_Header, {0.00f, 0.40f, 0.00f, 0.71f}},
    {ImGuiCol_HeaderHovered, {0.00f, 0.60f, 0.26f, 0.80f}},
    {ImGuiCol_HeaderActive, {0.00f, 0.75f, 0.00f, 0.80f}},
    {ImGuiCol_Separator, {0.00f, 0.35f, 0.00f, 1.00f}},
    {ImGuiCol_SeparatorHovered, {0.36f, 0.89f, 0.38f, 1.00f}},
    {ImGuiCol_SeparatorActive, {0.13f, 0.50f, 0.11f, 1.00f}},
    {ImGuiCol_ResizeGrip, {1.00f, 1.00f, 1.00f, 0.30f}},
    {ImGuiCol_ResizeGripHovered, {1.00f, 1.00f, 1.00f, 0.60f}},
    {ImGuiCol_ResizeGripActive, {1.00f, 1.00f, 1.00f, 0.90f}},
    {ImGuiCol_PlotLines, {1.00f, 1.00f, 1.00f, 1.00f}},
    {ImGuiCol_PlotLinesHovered, {0.90f, 0.70f, 0.00f, 1.00f}},
    {ImGuiCol_PlotHistogram, {0.90f, 0.70f, 0.00f, 1.00f}},
    {ImGuiCol_PlotHistogramHovered, {1.00f, 0.60f, 0.00f, 1.00f}},
    {ImGuiCol_TextSelectedBg, {0.00f, 1.00f, 0.00f, 0.21f}},
    {ImGuiCol_ModalWindowDimBg, {0.20f, 0.20f, 0.20f, 0.35f}},
};

// The first of a pair takes the colour of the second.
constexpr std::pair<ImGuiCol, ImGuiCol> kSharedColors[] = {
    {ImGuiCol_Tab, ImGuiCol_Button},
    {ImGuiCol_TabHovered, ImGuiCol_ButtonHovered},
    {ImGuiCol_TabSelected, ImGuiCol_ButtonActive},
    {ImGuiCol_TabDimmed, ImGuiCol_FrameBg},
    {ImGuiCol_TabDimmedSelected, ImGuiCol_FrameBgHovered},
};

// MergeMode adds the glyphs to the font that went into the atlas last, so one has to be there
// already. The config is a copy, which keeps the merge settings out of the caller's. Answers false
// both when no font file was found and when ImGui could not load it.
bool MergeJapaneseFont(ImFontAtlas& atlas, ImFontConfig config) {
  const std::string path = platform::FindJapaneseFont();
  config.MergeMode = true;
  // With this flag a file that cannot be loaded gives a null font, which becomes false below,
  // instead of tripping ImGui's own error handling.
  config.Flags |= ImFontFlags_NoLoadError;
  return !path.empty() && atlas.AddFontFromFileTTF(path.c_str(), kJapaneseFontSize, &config,
                                                   atlas.GetGlyphRangesJapanese());
}

}  // namespace

void AddOverlayFonts(ImFontAtlas& atlas) {
  ImFontConfig crisp;
  crisp.PixelSnapH = true;
  // One sample per pixel, with advances snapped to whole pixels, keeps the small glyphs sharp. The
  // merged font inherits both through its copy of the config.
  crisp.OversampleH = crisp.OversampleV = 1;
  atlas.AddFontDefault(&crisp);
  if (!MergeJapaneseFont(atlas, crisp)) {
    ZUB_WARN(Core, "Unable to load Japanese font; JP characters will be boxes");
  }
}

void SetOverlayStyle(ImGuiStyle& style) {
  style.WindowRounding = style.ScrollbarRounding = style.TabRounding = 0;
  for (const auto& [index, color] : kColors) style.Colors[index] = color;
  // Reads back what the loop above has just written: ImGuiCol_Tab becomes {0.15, 0.56, 0.11,
  // 0.60}, the colour of ImGuiCol_Button. So a model has to be listed in kColors.
  for (const auto& [index, model] : kSharedColors) style.Colors[index] = style.Colors[model];
}

}  // namespace zub::ui
