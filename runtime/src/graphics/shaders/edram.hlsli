// Where samples lie in the EDRAM buffer: in tiles of 80 x 16 words, row by row. With SCALED, tiles
// are as many times wider and higher as the resolution is. A resolve may also read plain rows, which
// begin with the first tile.
#ifndef EDRAM_HLSLI
#define EDRAM_HLSLI

#include "bit_fields.hlsli"

static const uint kEdramTileCount = 2048;
static const uint2 kEdramTileSize = uint2(80, 16);

// As xenos::MsaaSamples.
static const uint kMsaa2X = 1;
static const uint kMsaa4X = 2;

// As xenos::ColorTargetFormat.
static const uint kTarget_8_8_8_8 = 0;
static const uint kTarget_8_8_8_8_GAMMA = 1;
static const uint kTarget_2_10_10_10 = 2;
static const uint kTarget_2_10_10_10_FLOAT = 3;
static const uint kTarget_16_16 = 4;
static const uint kTarget_16_16_16_16 = 5;
static const uint kTarget_16_16_FLOAT = 6;
static const uint kTarget_16_16_16_16_FLOAT = 7;
static const uint kTarget_2_10_10_10_AS_10_10_10_10 = 10;
static const uint kTarget_2_10_10_10_FLOAT_AS_16_16_16_16 = 12;

// The samples of a pixel lie below each other, and with four also beside each other.
uint2 SamplesPerPixelLog2(uint msaa) { return uint2(msaa >= kMsaa4X, msaa >= kMsaa2X); }

struct Surface {
  uint first_tile;
  uint pitch_tiles;
  uint2 scale;
  uint words_per_sample_log2;
  bool is_depth;
  uint plain_row_words;  // 0: tiles
};

uint WordsPerRow(Surface surface) {
  return surface.plain_row_words != 0 ? surface.plain_row_words
                                      : kEdramTileSize.x * surface.scale.x;
}

// The first word of a sample. Eight samples from a multiple of eight on follow each other.
uint EdramWord(Surface surface, uint2 sample_position) {
  const uint2 tile_size = kEdramTileSize * surface.scale;
  const uint2 position =
      uint2(sample_position.x << surface.words_per_sample_log2, sample_position.y);
  [branch]
  if (surface.plain_row_words != 0) return position.y * surface.plain_row_words + position.x;
  const uint2 tile = position / tile_size;
  uint2 inside = position - tile * tile_size;
  // Depth has the two halves of a tile the other way round.
  if (surface.is_depth) {
    const uint half_width = tile_size.x >> 1;
    inside.x = inside.x < half_width ? inside.x + half_width : inside.x - half_width;
  }
  const uint number = (surface.first_tile + tile.y * surface.pitch_tiles + tile.x) % kEdramTileCount;
  return (number * tile_size.y + inside.y) * tile_size.x + inside.x;
}

// What a resolve copies or clears, in the host's pixels.
struct Region {
  Surface surface;
  uint format;
  uint2 samples_log2;
  uint2 origin;  // in the first tile
  uint width;
  // The guest's pixel centres leave half of a guest pixel undrawn at the top and on the left. Host
  // pixels before this one take its value.
  uint2 first_drawn;
};

// Of draw_util::ResolveEdramInfo and ResolveCoordinateInfo.
Region UnpackRegion(uint edram_info, uint coordinate_info) {
  Region region;
#ifdef SCALED
  const uint2 scale = uint2(Field(coordinate_info, 16, 3), Field(coordinate_info, 19, 3));
#else
  const uint2 scale = 1;
#endif
  region.surface.pitch_tiles = Field(edram_info, 0, 10);
  region.surface.is_depth = Field(edram_info, 12, 1) != 0;
  region.surface.first_tile = Field(edram_info, 13, 11);
  region.surface.words_per_sample_log2 = Field(edram_info, 28, 1);
  region.surface.scale = scale;
  region.surface.plain_row_words = Field(edram_info, 30, 1) * region.surface.pitch_tiles * 64;
  region.samples_log2 = SamplesPerPixelLog2(Field(edram_info, 10, 2));
  region.format = Field(edram_info, 24, 4);
  region.origin = uint2(Field(coordinate_info, 0, 4), Field(coordinate_info, 4, 1)) * 8 * scale;
  region.width = Field(coordinate_info, 5, 11) * 8 * scale.x;
  region.first_drawn = (scale >> 1) * Field(edram_info, 29, 1);
  return region;
}

#endif
