/*
 * Keeps validation on from before a device exists until after it is released, so that complaints
 * made at its creation and its end also fail the test.
 */
#include "graphics_test.h"

#include "validation.h"

GraphicsTest::GraphicsTest() {
  EXPECT_TRUE(test_device::BeginValidation());
  device_ = std::make_unique<test_device::TestDevice>();
}

GraphicsTest::~GraphicsTest() {
  device_.reset();
  EXPECT_EQ(test_device::ValidationComplaints(), "");
}

void GraphicsTest::Restrict(void (*restriction)(platform::graphics::Abilities&)) {
  // The old device goes first, and the restriction is lifted once the new one exists.
  device_.reset();
  platform::graphics::RestrictAbilities(restriction);
  device_ = std::make_unique<test_device::TestDevice>();
  platform::graphics::RestrictAbilities(nullptr);
}
