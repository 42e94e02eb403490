// For devices without a card, whose drivers may send each frame through the display's socket:
// images in memory that the host sees, and a thread that hands them to the window while the queue
// goes on.
#pragma once

#include <array>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/ring_queue.h"
#include "window_images.h"

namespace platform::graphics {

class CanvasImages final : public WindowImages {
 public:
  CanvasImages(CommandQueue& queue, const PresentationSurface& window, DXGI_SCALING scaling,
               std::unique_ptr<WindowCanvas> canvas);
  ~CanvasImages() override;

  VkExtent2D SizeFor(VkExtent2D frame) const override;
  void Show(Image& frame, FrameChange change) override;

 private:
  struct Picture {
    std::shared_ptr<Image> image;
    FrameChange change{};
  };

  // Both for the queue's thread.
  Picture& WaitForFree();
  bool Resize(Picture& picture) const;

  void Free(Picture& picture);
  void Finish(Picture& picture);
  void ShowFinished();
  void Put(const Image& image) const;

  const std::unique_ptr<WindowCanvas> canvas_;
  VkExtent2D extent_{};  // the window's, as far as the queue's thread knows
  // One is on its way to the window, the next one is finished, and the driver works on two.
  std::array<Picture, 4> pictures_;

  std::mutex mutex_;  // of all below
  std::condition_variable freed_;
  std::condition_variable finished_or_ending_;
  std::vector<Picture*> free_;
  RingQueue<Picture*> finished_;
  bool is_ending_ = false;

  std::thread thread_;
};

}  // namespace platform::graphics
