// The developers' displays. The variables "developer" and "cg_drawFPS" show them, as far as the
// title lets their functions run.
#pragma once

namespace sample {

void DebugHud_Init();

}  // namespace sample
