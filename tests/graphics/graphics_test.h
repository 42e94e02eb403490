// A device whose every complaint of the validation layer fails the test.
#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "abilities.h"
#include "test_device.h"
#include "validation.h"

class GraphicsTest : public testing::Test {
 protected:
  test_device::TestDevice& device() { return *device_; }

  // Goes on with a new device, whose driver can do less.
  void Restrict(void (*restriction)(platform::graphics::Abilities&)) {
    platform::graphics::RestrictAbilities(restriction);
    device_.emplace();
    platform::graphics::RestrictAbilities(nullptr);
  }

 private:
  test_device::Validation validation_;
  std::optional<test_device::TestDevice> device_{std::in_place};
};
