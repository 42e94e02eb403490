// A frame as a picture file: the one place where the game's CPU reads what the GPU has drawn.
#pragma once

namespace sample {

// Saves a picture of the display's surface, which has to be bound. It waits for the GPU, and logs
// how it went.
void R_SaveScreenshot();

}  // namespace sample
