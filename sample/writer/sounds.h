// The effects: noise that dies away, as compressed sound of one channel at 24,000 Hz.
#pragma once

#include "xma_writer/xma_writer.h"

namespace sample::writer {

xma_writer::Stream MakeStep();
xma_writer::Stream MakeHit();

}  // namespace sample::writer
