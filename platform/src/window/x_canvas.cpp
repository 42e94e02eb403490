// Pictures reach the X server through memory that both see, or through its socket, which takes
// fifty times as long, when it runs on another machine.
//
// The connection is the canvas's own, since SDL's belongs to the window's thread.

#include "x_canvas.h"

#include <SDL3/SDL.h>
#include <X11/Xlib.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shm.h>

#include <cstdlib>
#include <cstring>
#include <span>

namespace platform {
namespace {

// Holds for XRGB8888, the one format that OpenXCanvas lets through.
constexpr size_t kPixelSize = 4;

// XCB allocates replies and errors with malloc, so they go back through free.
template <class Reply>
using Answer = std::unique_ptr<Reply, decltype([](Reply* reply) { std::free(reply); })>;

class XCanvas final : public WindowCanvas {
 public:
  XCanvas(xcb_connection_t* server, xcb_window_t window)
      : server_(server), window_(window), context_(xcb_generate_id(server)) {
    const xcb_query_extension_reply_t* const extension =
        xcb_get_extension_data(server_, &xcb_shm_id);
    // Only a first guess: a server on another machine can have the extension too. Share finds out
    // by attaching memory. The reply belongs to the connection and must not be freed.
    is_near_ = extension && extension->present;
    if (const auto geometry = Geometry()) depth_ = geometry->depth;
    xcb_create_gc(server_, context_, window_, 0, nullptr);
  }
  ~XCanvas() override {
    // The server drops the graphics context and its hold on the segment when the connection
    // closes, so neither is released by name.
    xcb_disconnect(server_);
    Unmap();
  }

  SIZE Size() override {
    const auto geometry = Geometry();
    return geometry ? SIZE{geometry->width, geometry->height} : SIZE{};
  }

  // Rows may be longer than the picture: with a width of 100 and a row_size of 448, the server is
  // told of rows of 112 pixels and draws 100 of them. row_size has to be a multiple of the pixel
  // size.
  void Put(const uint8_t* pixels, size_t row_size, SIZE size) override {
    const auto width = static_cast<uint16_t>(size.cx), height = static_cast<uint16_t>(size.cy);
    xcb_void_cookie_t last{};
    if (Share(row_size * height)) {
      std::memcpy(shared_.data(), pixels, row_size * height);
      last = xcb_shm_put_image_checked(server_, window_, context_, row_size / kPixelSize, height, 0,
                                       0, width, height, 0, 0, depth_, XCB_IMAGE_FORMAT_Z_PIXMAP,
                                       false, segment_, 0);
    } else {
      // This request knows no gap between rows, so each goes alone, without its padding: 400 of
      // the 448 bytes.
      for (uint16_t row = 0; row < height; ++row) {
        last =
            xcb_put_image_checked(server_, XCB_IMAGE_FORMAT_Z_PIXMAP, window_, context_, width, 1,
                                  0, row, 0, depth_, width * kPixelSize, pixels + row * row_size);
      }
    }
    // The wait also keeps the next Put from overwriting shared memory that the server still reads.
    Succeeds(last);  // or fails with the window
  }

 private:
  Answer<xcb_get_geometry_reply_t> Geometry() {
    return Answer<xcb_get_geometry_reply_t>(
        xcb_get_geometry_reply(server_, xcb_get_geometry(server_, window_), nullptr));
  }

  // Waits until the server has done it, and all before.
  bool Succeeds(xcb_void_cookie_t request) {
    return !Answer<xcb_generic_error_t>(xcb_request_check(server_, request));
  }

  // Makes shared_ hold at least this many bytes. It grows but never shrinks, so a smaller picture
  // reuses it. On false, Put uses the socket.
  bool Share(size_t size) {
    if (size <= shared_.size()) return true;
    if (!is_near_) return false;
    // Must come before segment_ gets its new value, which is the only record of the old one.
    if (!shared_.empty()) xcb_shm_detach(server_, segment_);
    Unmap();
    const int file = memfd_create("window", MFD_CLOEXEC);
    // If memfd_create fails, ftruncate fails on its -1 as well, so both end in MAP_FAILED.
    // is_near_ stays true then, and a later Put tries again.
    void* const memory = ftruncate(file, size)
                             ? MAP_FAILED
                             : mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (memory == MAP_FAILED) {
      close(file);
      return false;
    }
    shared_ = {static_cast<uint8_t*>(memory), size};
    segment_ = xcb_generate_id(server_);
    // The call closes the file.
    is_near_ = Succeeds(xcb_shm_attach_fd_checked(server_, segment_, file, true));
    // A refused attachment is final: is_near_ is now false, and later calls stop before they map
    // anything.
    if (!is_near_) Unmap();
    return is_near_;
  }

  void Unmap() {
    if (!shared_.empty()) munmap(shared_.data(), shared_.size());
    // Emptying the span makes Share see a size of 0, and a second Unmap do nothing.
    shared_ = {};
  }

  xcb_connection_t* const server_;
  const xcb_window_t window_;
  const xcb_gcontext_t context_;
  uint8_t depth_ = 0;
  bool is_near_;  // as far as has been tried
  xcb_shm_seg_t segment_ = 0;
  std::span<uint8_t> shared_;
};

}  // namespace

std::unique_ptr<WindowCanvas> OpenXCanvas(SDL_Window* window) {
  const SDL_PropertiesID properties = SDL_GetWindowProperties(window);
  auto* const display = static_cast<Display*>(
      SDL_GetPointerProperty(properties, SDL_PROP_WINDOW_X11_DISPLAY_POINTER, nullptr));
  if (!display || SDL_GetWindowPixelFormat(window) != SDL_PIXELFORMAT_XRGB8888) return nullptr;
  xcb_connection_t* const server = xcb_connect(DisplayString(display), nullptr);
  // xcb_connect returns an object even when it fails, and that has to be disconnected too.
  if (xcb_connection_has_error(server)) {
    xcb_disconnect(server);
    return nullptr;
  }
  // The canvas takes over the connection and closes it.
  return std::make_unique<XCanvas>(server, static_cast<xcb_window_t>(SDL_GetNumberProperty(
                                               properties, SDL_PROP_WINDOW_X11_WINDOW_NUMBER, 0)));
}

}  // namespace platform
