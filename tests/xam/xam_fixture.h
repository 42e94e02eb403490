#pragma once

#include <gmock/gmock.h>

#include "console_with_title.h"

namespace zub::test {

using testing::ElementsAre;
using testing::IsEmpty;
using Words = ConsoleWithTitle::Words;

// The body runs on a guest thread, as a member of the console.
#define XAM_TEST_ON(Console, suite, name) \
  struct suite##name : Console {          \
    void Body();                          \
  };                                      \
  TEST(suite, name) {                     \
    suite##name console;                  \
    console.Run([&] { console.Body(); }); \
  }                                       \
  void suite##name::Body()
#define XAM_TEST(suite, name) XAM_TEST_ON(ConsoleWithTitle, suite, name)

}  // namespace zub::test
