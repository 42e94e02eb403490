// What is done to draws for this one title, each behind a flag: finding out why its final picture
// is black, and stepping aside for its own renderer.
#pragma once

#include <cstdint>

#include "zub/core/flag_memo.h"
#include "zub/core/log_limits.h"
#include "zub/graphics/register_file.h"

namespace zub::graphics::d3d12 {

struct Draw;

class TitleWorkarounds {
 public:
  explicit TitleWorkarounds(RegisterFile& regs) : regs_(regs) {}

  // Whether to leave a resolve to the title's own renderer. Called while that has the window.
  bool SuppressesResolve();
  void CountSkippedDraw();

  void LogFetchSequence(const Draw& draw);

  void DisableSceneCompositeDepth(Draw& draw);
  // RB_COLORCONTROL as the draw's shaders are to see it.
  reg::ColorControl GetColorControl(const Draw& draw);

  // Makes fetch constant 0 show the scene where the draw would read the black picture. Answers
  // whether it has.
  bool BypassBlackComposite(const Draw& draw);
  void UndoBypass();

 private:
  RegisterFile& regs_;
  xenos::TextureFetchConstant::Words bypassed_fetch_{};

  cvar::FlagMemo<bool> title_writes_resolves_back_;
  uint64_t suppressed_resolves_ = 0;
  uint64_t skipped_draws_ = 0;
  uint64_t logged_fetches_ = 0;
  LogCounter<16, 240> depth_disabled_;
  LogCounter<16, 240> alpha_test_disabled_;
  LogCounter<16, 120> bypasses_;
};

}  // namespace zub::graphics::d3d12
