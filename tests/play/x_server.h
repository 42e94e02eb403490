// A display of the test's own, and what somebody who sits before it can do.
#pragma once

#include <optional>
#include <string>

#include "own_network.h"
#include "thumbnail.h"

struct _XDisplay;

namespace zub::test {

class XServer {
 public:
  // One that is started on a host of the test's own network is for that host alone. Another machine
  // shares no memory.
  enum class Place { kMachine, kOwnHost, kAnotherMachine };

  XServer(const std::string& output_file, Place place);
  ~XServer();

  // For DISPLAY.
  const std::string& name() const { return name_; }

  // Nothing while no window is shown.
  std::optional<Thumbnail> LookAtWindow() const;
  // As a click on its frame does.
  void CloseWindow() const;
  void ResizeWindow(int width, int height) const;
  // With keys and mouse, in the words of xdotool: "key a click 1".
  void Act(const std::string& commands) const;

 private:
  ChildProcess process_;
  std::string name_;
  _XDisplay* display_ = nullptr;
};

}  // namespace zub::test
