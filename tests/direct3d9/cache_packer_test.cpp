// The packer of the renderer's shader cache.
#include <gmock/gmock.h>
#include <xxhash.h>
#include <zstd.h>

#include "model3_assembler/model3_assembler.h"
#include "platform/shader_tokens.h"
#include "shader_cache_packer/shader_cache_packer.h"

namespace {

using qx4::d3d9::ShaderCacheEntry;
using shader_cache_packer::Twin;

TEST(CachePacker, NumbersTheConstantsAndKeepsTheOrder) {
  // In the first case the guest's constants are packed in ascending order, 3 to c0 and 20 to c1,
  // with the view constants behind them; guest7 stands in a comment and takes no place. The second
  // has texel_size15 at c18, which is 3 + 15. In the third, relative addressing keeps the guest's
  // own numbers, so there is nothing to remap. An empty text still gets an entry, of size 0.
  const struct {
    Twin twin;
    std::string numbered;
    std::vector<uint16_t> remaps;
    uint32_t flags;
  } kCases[] = {
      {{"a",
        {1},
        "vs_3_0 \n mad r0, guest20, -guest3_abs.x, guest20 // guest7 \n"
        "mad r0, r0, view_scale, view_offset"},
       "vs_3_0 \n mad r0, c1, -c0_abs.x, c1 \n mad r0, r0, c2, c3",
       {3, 20},
       0},
      {{"b", {2}, "ps_3_0 \n mad r0, alpha_reference, alpha_function, texel_size15"},
       "ps_3_0 \n mad r0, c1, c2, c18",
       {},
       1},
      {{"c", {3}, "vs_3_0 \n add r0, guest9, guest40[a0.x]"},
       "vs_3_0 \n add r0, c9, c40[a0.x]",
       {},
       6},
      {{"d", {4}, ""}, "", {}, 0},
  };
  std::vector<Twin> twins;
  for (const auto& each : kCases) twins.push_back(each.twin);
  const shader_cache_packer::PackedCache cache = Pack(twins);
  std::vector<uint32_t> image(cache.decompressed_size / 4);
  ASSERT_EQ(ZSTD_decompress(image.data(), cache.decompressed_size, cache.compressed.data(),
                            cache.compressed.size()),
            cache.decompressed_size);
  // Sorted by hash, the index can be searched by bisection.
  EXPECT_TRUE(std::ranges::is_sorted(cache.index, {}, &ShaderCacheEntry::hash));

  for (const auto& [twin, numbered, remaps, flags] : kCases) {
    SCOPED_TRACE(twin.name);
    // Entries are found by the hash of the microcode, not by the name or text of the twin.
    const auto entry = std::ranges::find(cache.index, XXH3_64bits(twin.microcode.data(), 1),
                                         &ShaderCacheEntry::hash);
    ASSERT_NE(entry, cache.index.end());
    EXPECT_EQ(entry->flags, flags);
    EXPECT_THAT(remaps, testing::ElementsAreArray(cache.remaps.data() + entry->remap_start,
                                                  entry->remap_count));
    ASSERT_EQ(entry->size == 0, numbered.empty());
    if (numbered.empty()) continue;
    // Offset and size are in bytes, the image is in words.
    std::vector words(image.begin() + entry->offset / 4,
                      image.begin() + (entry->offset + entry->size) / 4);
    EXPECT_EQ(std::string_view(reinterpret_cast<char*>(&words[2]), 4), "CTAB");
    // The constant table sits in a comment directly behind the version token. Once it is cut out,
    // the rest must equal the numbered text assembled on its own.
    words.erase(words.begin() + 1, words.begin() + 1 + platform::tokens::LengthOf(words[1]));
    EXPECT_EQ(words, model3::Assemble(numbered));
  }
}

TEST(CachePacker, NamesTheShaderThatIsWrong) {
  // A constant number past 255, an instruction without its source, and relative addressing
  // together with a view constant. Each has to throw with the name of the shader in front.
  for (const char* text : {"vs_3_0 \n mov r0, guest256", "vs_3_0 \n mov r0",
                           "vs_3_0 \n mul r0, guest0[a0.x], view_scale"}) {
    const Twin twin{"wall.vs", {1}, text};
    EXPECT_THAT(
        [&] {
          shader_cache_packer::Pack({&twin, 1});
        },
        testing::ThrowsMessage<std::runtime_error>(testing::StartsWith("wall.vs: ")));
  }
}

}  // namespace
