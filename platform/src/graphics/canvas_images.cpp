/*
 * Shows frames in a window by copying them into images that the processor can read, which a thread
 * of its own puts on a canvas. The four pictures go round: Show takes one from free_, records a
 * copy into it and submits that; Finish, given to the submission, moves it to finished_;
 * ShowFinished hands it to the canvas and frees it. The mutex guards the lists and is_ending_, but
 * not the pictures, which belong to whoever took them off a list.
 */
#include "canvas_images.h"

#include <pthread.h>

#include "command_queue.h"
#include "device.h"
#include "vertical_blank.h"

namespace platform::graphics {
namespace {

constexpr VkFormat kFormat = VK_FORMAT_B8G8R8A8_UNORM;  // as canvases have it

}  // namespace

CanvasImages::CanvasImages(CommandQueue& queue, const PresentationSurface& window,
                           DXGI_SCALING scaling, std::unique_ptr<WindowCanvas> canvas)
    : WindowImages(queue, window, scaling), canvas_(std::move(canvas)) {
  for (Picture& picture : pictures_) free_.push_back(&picture);
  // Started last, when all that the thread uses exists.
  thread_ = std::thread([this] { ShowFinished(); });
  pthread_setname_np(thread_.native_handle(), "Graphics window");
}

CanvasImages::~CanvasImages() {
  {
    const std::lock_guard lock(mutex_);
    // Set under the lock, or the thread could miss the notification between its test and its wait.
    is_ending_ = true;
  }
  finished_or_ending_.notify_one();
  thread_.join();
}

VkExtent2D CanvasImages::SizeFor(VkExtent2D) const {
  const SIZE size = canvas_->Size();
  return {static_cast<uint32_t>(size.cx), static_cast<uint32_t>(size.cy)};
}

void CanvasImages::Show(Image& frame, FrameChange change) {
  if (MayHaveResized(SizeOf(frame))) extent_ = SizeFor(SizeOf(frame));
  // A window without an area gets no picture. Leaving before WaitForFree means that there is none
  // to give back.
  if (extent_.width == 0 || extent_.height == 0) return;
  Picture& picture = WaitForFree();
  picture.change = change;
  // Every early exit from here on has to free the picture, or WaitForFree would in the end wait
  // for good.
  if (!Resize(picture)) return Free(picture);
  std::unique_ptr<Submission> submission = queue_.BeginSubmission();
  if (!submission) return Free(picture);
  submission->rendering().Leave();
  Copy(submission->commands(), frame,
       {picture.image->handle(), kFormat, extent_, VK_IMAGE_LAYOUT_GENERAL});
  submission->Then([this, &picture] { Finish(picture); });
  queue_.Submit(std::move(submission));
}

CanvasImages::Picture& CanvasImages::WaitForFree() {
  std::unique_lock lock(mutex_);
  // Holds up the queue's thread while all four pictures are under way, which bounds how far it
  // runs ahead.
  freed_.wait(lock, [this] { return !free_.empty(); });
  Picture& picture = *free_.back();
  free_.pop_back();
  return picture;
}

bool CanvasImages::Resize(Picture& picture) const {
  if (picture.image && SizeOf(*picture.image) == extent_) return true;
  const VkImageCreateInfo info{
      .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
      .imageType = VK_IMAGE_TYPE_2D,
      .format = kFormat,
      .extent = {extent_.width, extent_.height, 1},
      .mipLevels = 1,
      .arrayLayers = 1,
      .samples = VK_SAMPLE_COUNT_1_BIT,
      .tiling = VK_IMAGE_TILING_LINEAR,
      .usage = VK_IMAGE_USAGE_TRANSFER_DST_BIT,
  };
  picture.image = Image::Create(queue_.device().memory(), info);
  return picture.image != nullptr;
}

void CanvasImages::Free(Picture& picture) {
  {
    const std::lock_guard lock(mutex_);
    free_.push_back(&picture);
  }
  freed_.notify_one();
}

void CanvasImages::Finish(Picture& picture) {
  {
    const std::lock_guard lock(mutex_);
    // A frame that does not wait for the blank replaces those that are finished but not yet shown.
    // Frames for the blank line up behind them instead.
    if (picture.change != FrameChange::kAtBlank) {
      while (!finished_.empty()) free_.push_back(finished_.TakeFront());
    }
    finished_.push_back(&picture);
  }
  freed_.notify_one();
  finished_or_ending_.notify_one();
}

void CanvasImages::ShowFinished() {
  while (true) {
    std::unique_lock lock(mutex_);
    finished_or_ending_.wait(lock, [this] { return is_ending_ || !finished_.empty(); });
    // Ending comes first: finished pictures that still wait are not shown.
    if (is_ending_) return;
    Picture& picture = *finished_.TakeFront();
    // Waiting for the blank and drawing take long, and Finish and WaitForFree need the mutex
    // meanwhile.
    lock.unlock();
    if (picture.change == FrameChange::kAtBlank) WaitForBlank(LastBlank() + 1);
    Put(*picture.image);
    Free(picture);
  }
}

void CanvasImages::Put(const Image& image) const {
  const VkImageSubresource whole{VK_IMAGE_ASPECT_COLOR_BIT, 0, 0};
  VkSubresourceLayout layout;
  // The driver may pad the rows of a linear image, so its offset and pitch have to be asked for.
  vkGetImageSubresourceLayout(queue_.device().vulkan(), image.handle(), &whole, &layout);
  const VkExtent2D size = SizeOf(image);
  canvas_->Put(image.data() + layout.offset, layout.rowPitch,
               {static_cast<LONG>(size.width), static_cast<LONG>(size.height)});
}

}  // namespace platform::graphics
