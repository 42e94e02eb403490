// A device whose every complaint fails the test: the validation layer's about this device, and what
// the device says of its callers.
#pragma once

#include <gtest/gtest.h>

#include "abilities.h"
#include "test_device.h"

class GraphicsTest : public testing::Test {
 protected:
  GraphicsTest();
  ~GraphicsTest() override;

  test_device::TestDevice& device() { return *device_; }
  // Goes on with a new device, whose driver can do less.
  void Restrict(void (*restriction)(platform::graphics::Abilities&));

 private:
  std::unique_ptr<test_device::TestDevice> device_;
};
