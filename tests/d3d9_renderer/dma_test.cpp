// The image cache's copies, done and judged on the CPU.

#include <thread>

#include "diagnostics/dma_diagnostics.h"
#include "scene_fixture.h"

namespace zub::test {
namespace {

using Dma = SceneFixture;

TEST_F(Dma, AMirroredCopyReachesTheTextureAndVerifiesAsExact) {
  ASSERT_TRUE(Start());
  // Source and texture differ in the last byte of each texel: three bytes of four agree, hence 75%
  // and a first difference at 3.
  const Texture texture = MakeTexture(0xFF000001);
  const auto source = Make<Texels>();
  source->fill(0xFF000002);
  UseTexture(texture);
  EXPECT_EQ(DrawnColor(), 1u);

  const d3d9::DmaCopy copy = {texture.texels.address, source.address, sizeof(Texels)};
  const auto verify = [&] {
    d3d9::QueueDmaVerification(copy);
    // Gives the queued check time to fall due before it is asked for.
    std::this_thread::sleep_for(std::chrono::milliseconds(260));
    d3d9::VerifyPendingDma();
  };
  verify();
  EXPECT_EQ(Count("75% identical, first difference at 3 "), 1u);

  // Neither a source outside memory nor an oversized copy may change the texture; the third call
  // does.
  d3d9::MirrorDmaCopy({copy.destination, 0x7E000000, copy.size});
  d3d9::MirrorDmaCopy({copy.destination, copy.source, 0x1000000});
  d3d9::MirrorDmaCopy(copy);
  EXPECT_EQ(DrawnColor(), 2u);
  verify();
  // The mean of 75% and 100%, rounded down.
  EXPECT_EQ(Count("first difference at -1 | running: 2 copies, 1 byte-exact, 87% mean"), 1u);
}

}  // namespace
}  // namespace zub::test
