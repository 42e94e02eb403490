// A device whose every complaint fails the test: the validation layer's about this device, and what
// the device says of its callers.
#pragma once

#include <gtest/gtest.h>

#include "test_device.h"

class GraphicsTest : public testing::Test {
 protected:
  GraphicsTest();
  ~GraphicsTest() override;

  test_device::TestDevice& device() { return *device_; }

 private:
  std::unique_ptr<test_device::TestDevice> device_;
};
