// The driver's validation layer, for the devices that a test makes.
#pragma once

#include <string>

namespace test_device {

// Called before the process's first device. False without the layer.
bool BeginValidation();
// All that the layer has said so far.
std::string ValidationComplaints();

}  // namespace test_device
