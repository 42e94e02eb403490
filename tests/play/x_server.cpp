/*
 * Runs an Xvfb process, learns from its output which display it has taken, and opens a connection
 * of its own to it. Over that connection the shown window is photographed, closed and resized,
 * while keys and mouse go through xdotool. No window is remembered: each of those methods looks
 * for it anew, since it may have been replaced or closed. Errors on the connection are ignored for
 * the whole program, so a request for a window that has just gone shows up as a missing result.
 */
#include "x_server.h"

#include <signal.h>

#include <regex>
#include <stdexcept>
#include <utility>
#include <vector>

#include "eventually.h"

// Last, since its macros have common names.
#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace zub::test {
namespace {

// It takes the first free number, and prints it when it is ready.
std::vector<std::string> ServerCommand(XServer::Place place) {
  // The number goes to standard output, where the constructor looks for it. With -noreset the
  // server does not start over when its last client leaves.
  std::vector<std::string> command = {"Xvfb",    "-displayfd", "1",          "-noreset",
                                      "-screen", "0",          "1280x720x24"};
  // The socket in /tmp would take the place of the machine's own display; the other one belongs to
  // the network.
  if (place == XServer::Place::kOwnHost) command.insert(command.end(), {"-nolisten", "unix"});
  if (place == XServer::Place::kAnotherMachine) command.insert(command.end(), {"-listen", "tcp"});
  return command;
}

struct ShownWindow {
  Window id;
  int width, height;
};

// Only direct children of the root are considered. They come from the bottom of the stack to the
// top, so the last one that is viewable, and thus the topmost, wins. A window that goes during the
// search fails the attribute query and is passed over.
std::optional<ShownWindow> FindShownWindow(Display* display) {
  Window root, parent, *children = nullptr;
  unsigned count = 0;
  XQueryTree(display, DefaultRootWindow(display), &root, &parent, &children, &count);
  std::optional<ShownWindow> shown;
  for (const Window child : std::span(children, count)) {
    XWindowAttributes attributes;
    if (XGetWindowAttributes(display, child, &attributes) && attributes.map_state == IsViewable) {
      shown = {child, attributes.width, attributes.height};
    }
  }
  XFree(children);
  return shown;
}

}  // namespace

XServer::XServer(const std::string& output_file, Place place)
    : process_(ServerCommand(place), output_file) {
  const bool is_ready = Eventually(
      [&] {
        const std::string output = process_.Output();
        std::smatch number;
        if (!std::regex_search(output, number, std::regex(R"((?:^|\n)(\d+)\n)"))) return false;
        name_ = number.format(place == Place::kAnotherMachine ? "127.0.0.1:$1" : ":$1");
        return true;
      },
      std::chrono::minutes(1));
  if (is_ready) display_ = XOpenDisplay(name_.c_str());
  if (!display_) throw std::runtime_error("There is no display: " + process_.Output());
  // A window may go at any moment.
  XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
}

// So that it takes its socket away.
XServer::~XServer() {
  // This has to come while the server still runs: when a connection breaks, Xlib ends the whole
  // program, and the handler set in the constructor does not cover that case.
  XCloseDisplay(display_);
  process_.Signal(SIGTERM);
  process_.Wait();
}

std::optional<Thumbnail> XServer::LookAtWindow() const {
  const std::optional<ShownWindow> window = FindShownWindow(display_);
  if (!window) return std::nullopt;
  XImage* const image =
      XGetImage(display_, window->id, 0, 0, window->width, window->height, AllPlanes, ZPixmap);
  // The window may have gone or shrunk since it was found. That counts as no window, and the
  // caller can look again.
  if (!image) return std::nullopt;
  ui::CapturedImage picture = {.width = static_cast<uint32_t>(image->width),
                               .height = static_cast<uint32_t>(image->height),
                               .stride = static_cast<uint64_t>(image->bytes_per_line)};
  picture.pixels.assign(image->data, image->data + picture.stride * picture.height);
  XDestroyImage(image);
  // Blue comes first in the server's pixels.
  Thumbnail thumbnail = Shrink(picture);
  // A red pixel lies in memory as 0, 0, 255, so its cell becomes 255, 0, 0 here. Swapping after
  // the shrinking touches a few cells instead of all pixels.
  for (size_t cell = 0; cell < thumbnail.size(); cell += 3) {
    std::swap(thumbnail[cell], thumbnail[cell + 2]);
  }
  return thumbnail;
}

void XServer::CloseWindow() const {
  const std::optional<ShownWindow> window = FindShownWindow(display_);
  ASSERT_TRUE(window);
  XEvent event = {.xclient = {.type = ClientMessage,
                              .window = window->id,
                              .message_type = XInternAtom(display_, "WM_PROTOCOLS", False),
                              .format = 32}};
  // This asks the program to close its window, so it can still end in its own way. With no event
  // mask, the message goes to the client that made the window.
  event.xclient.data.l[0] = XInternAtom(display_, "WM_DELETE_WINDOW", False);
  XSendEvent(display_, window->id, False, NoEventMask, &event);
  XSync(display_, False);
}

void XServer::ResizeWindow(int width, int height) const {
  const std::optional<ShownWindow> window = FindShownWindow(display_);
  ASSERT_TRUE(window);
  // The window is moved to the corner too, because XGetImage fails on a window that is not wholly
  // on the screen. Sizes up to 1280 by 720 fit.
  XMoveResizeWindow(display_, window->id, 0, 0, width, height);
  XSync(display_, False);
}

void XServer::Act(const std::string& commands) const {
  Shell("DISPLAY=" + name_ + " xdotool " + commands);
}

}  // namespace zub::test
