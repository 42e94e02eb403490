// The back end on a validated device. Whatever the layer finds, and every error in the log that a
// test has not taken, fails it.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <initializer_list>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "captured_log.h"
#include "guest_scene.h"
#include "rendering_path.h"
#include "set_flag.h"

namespace zub::test {

class BackendTest : public testing::Test {
 protected:
  BackendTest();
  ~BackendTest() override;

  // Anew. Unless the flags say otherwise, no draw is skipped and resolves reach guest memory.
  GuestScene& Start(const Flags& flags = {});
  void Stop() { scene_.reset(); }
  GuestScene& scene() { return *scene_; }
  std::string ResolveAndSketch(uint32_t width, uint32_t height);

  // The lines with this text in them, since the test began.
  std::vector<std::string> Logged(std::string_view text);
  void ExpectErrors() { expects_errors_ = true; }

 private:
  CapturedLog log_;
  bool expects_errors_ = false;
  std::unique_ptr<GuestScene> scene_;
};

struct Path : RenderingPath {
  const char* name;
};

inline void PrintTo(const Path& path, std::ostream* out) { *out << path.name; }

// Runs on every path that the device has.
class PathTest : public BackendTest, public testing::WithParamInterface<Path> {
 protected:
  void SetUp() override;
};

}  // namespace zub::test
