// The presenter's policy and an immediate drawer without a graphics API: tests say what it answers
// and see what it was asked.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "zub/ui/immediate_drawer.h"
#include "zub/ui/presenter.h"
#include "zub/ui/surface.h"

namespace zub::test {

// The base class's own logic runs unchanged. The overrides below it write each call into a log and
// answer with what the test has put into the public fields.
class ScriptedPresenter : public ui::Presenter {
 public:
  using Presenter::ConnectResult;
  using Presenter::PaintResult;

  explicit ScriptedPresenter(ui::HostGpuLossCallback on_gpu_loss = {})
      : Presenter(std::move(on_gpu_loss)) {
    InitializeBaseSurfaceIndependent();
  }

  // The presenter's calls since this was last asked.
  std::vector<std::string> TakeCalls() { return std::exchange(calls_, {}); }

  ConnectResult connect_result = ConnectResult::kConnectedRepaint;
  bool is_host_paced = false;
  std::deque<PaintResult> paint_results;  // then kPresented

  uint32_t SupportedSurfaceKinds() const override { return ui::Surface::kWindowHandleBit; }
  bool CaptureGuestOutput(ui::CapturedImage&) override { return false; }

 private:
  ConnectResult ConnectOrReconnectPaintingToSurfaceFromUIThread(ui::Surface&, ui::PixelSize size,
                                                                bool was_connected,
                                                                bool& host_paced) override {
    // Gives "connect 1280" or "reconnect 1280". The height is not logged, so a change of it alone
    // looks like the same call.
    calls_.push_back((was_connected ? "reconnect " : "connect ") + std::to_string(size.width));
    // Kept for PaintAndPresent, which is not told the size.
    size_ = size;
    host_paced = is_host_paced;
    return connect_result;
  }
  void DetachPaintingFromSurfaceFromUIThread() override { calls_.push_back("disconnect"); }
  bool RefreshGuestOutputImpl(uint32_t, ui::PixelSize, const Refresher& refresher,
                              bool& is_8bpc) override {
    // There is no image behind the context; the refresher runs at once and its answer is handed
    // on.
    GuestOutputRefreshContext context(is_8bpc);
    return refresher(context);
  }
  PaintResult PaintAndPresent(bool paint_ui_drawers) override {
    // Each paint consumes the guest output, and the log has its width, as in "paint 1280 ui" when
    // the drawers take part.
    calls_.push_back("paint " + std::to_string(ConsumeGuestOutput().info.frontbuffer_width) +
                     (paint_ui_drawers ? " ui" : ""));
    ui::UIDrawContext context(*this, size_.width, size_.height);
    // Runs before the scripted result is looked at, so the drawers draw even in a paint that then
    // reports a failure.
    if (paint_ui_drawers) PaintUIDrawersFromUIThread(context);
    if (paint_results.empty()) return PaintResult::kPresented;
    // Each scripted result serves one paint.
    const PaintResult result = paint_results.front();
    paint_results.pop_front();
    return result;
  }

  std::vector<std::string> calls_;
  ui::PixelSize size_;
};

// Draws nothing, but counts what it is given and fails the running test when a batch or a call
// reaches outside its vertices or indices.
class CountingDrawer : public ui::ImmediateDrawer {
 public:
  int textures = 0;  // that are alive
  int draws = 0;
  size_t largest_batch = 0;  // in vertices

  std::unique_ptr<ui::ImmediateTexture> CreateTexture(uint32_t width, uint32_t height,
                                                      ui::ImmediateDrawerFilter, bool,
                                                      const uint8_t*) override {
    // The texture keeps a reference to `textures`, so the drawer has to outlive the textures it
    // makes.
    return std::make_unique<Texture>(width, height, textures);
  }
  void BeginUIDraw(ui::UIDrawContext& context, float width, float height) override {
    StartDraw(&context, width, height);
  }
  void BeginDrawBatch(const ui::ImmediateDrawerBatch& batch) override {
    largest_batch = std::max(largest_batch, batch.vertices.size());
    // If the largest index is in range, they all are. An empty list gives end() and passes.
    const auto last = std::ranges::max_element(batch.indices);
    EXPECT_TRUE(last == batch.indices.end() || *last < batch.vertices.size());
    index_count_ = batch.indices.size();
  }
  void SubmitDraw(const ui::ImmediateDrawerCall& call) override {
    ++draws;
    // Added in 64 bits, since a sum that wrapped around in 32 would look small. The limit comes
    // from the latest BeginDrawBatch and is 0 before the first one.
    EXPECT_LE(uint64_t{call.first_index} + call.count, index_count_);
  }
  void FinishDrawBatch() override {}
  void EndUIDraw() override { FinishDraw(); }

 private:
  struct Texture final : ui::ImmediateTexture {
    // The increment yields the caller's own counter, and the member is bound to that, not to a
    // copy.
    Texture(uint32_t width, uint32_t height, int& count)
        : ImmediateTexture(width, height), count(++count) {}
    ~Texture() override { --count; }

    int& count;
  };

  size_t index_count_ = 0;  // of the batch
};

}  // namespace zub::test
