// What callers and this device itself do wrong.
#pragma once

#include <string>

namespace platform::graphics {

// Tells the debugger why a call fails.
void Explain(const std::string& reason);

// Turns the driver's validation layer on, and passes on what it finds. To be called before the
// process's first factory or device is made. False without the layer.
using ValidationHandler = void (*)(const char* message);
bool ValidateWith(ValidationHandler handler);

}  // namespace platform::graphics
