/*
 * Turns pairs of guest microcode and assembly text into one compressed image of Direct3D 9 shaders
 * with an index. Pack hashes the microcode and hands the text to Translate, which swaps names for
 * registers, assembles the result and inserts a constant table. The translations wait in a map, so
 * they are laid end to end in order of hash, whatever the order of the twins. Source then prints
 * image, index and remaps as C++.
 */
#include "shader_cache_packer/shader_cache_packer.h"

#include <fmt/format.h>
#include <xxhash.h>
#include <zstd.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <regex>
#include <set>

#include "model3_assembler/model3_assembler.h"
#include "platform/shader_tokens.h"

namespace shader_cache_packer {
namespace {

namespace tokens = platform::tokens;
using qx4::d3d9::ShaderCacheEntry;

constexpr uint32_t kGuestConstants = 256;

constexpr char kSource[] = R"(// Written by shader_cache_packer.
#include <array>

#include "d3d9/shader_cache_image.h"

namespace {{
constexpr uint8_t kCompressed[] = {{{}}};
constexpr std::array<qx4::d3d9::ShaderCacheEntry, {}> kIndex{{{{
{}}}}};
constexpr std::array<uint16_t, {}> kRemaps{{{}}};
const qx4::d3d9::ShaderCacheRegistrar registrar({{kCompressed, {}, kIndex, kRemaps}});
}}  // namespace
)";

// The standard table of constants, without any: the renderer goes by the cache's own lists.
struct ConstantTable {
  char mark[4] = {'C', 'T', 'A', 'B'};
  uint32_t header_size = 28;  // from here on, as all offsets
  // Counted from header_size, four bytes into the struct: creator lies at byte 32, hence 28, and
  // target at byte 52, hence 48. A changed field size must be carried over to both.
  uint32_t creator_offset = 28;
  uint32_t version;
  uint32_t constant_count = 0;
  uint32_t constants_offset = 0;
  uint32_t flags = 0;
  uint32_t target_offset = 48;
  char creator[20] = "shader_cache_packer";
  char target[8] = "vs_3_0";
};

// The table goes behind the version token, which stays words[0]. It is 60 bytes, so kLength is 15
// and the shader grows by 16 words, the comment token included.
void InsertConstantTable(std::vector<uint32_t>& words) {
  constexpr uint32_t kLength = sizeof(ConstantTable) / sizeof(uint32_t);
  ConstantTable table{.version = words[0]};
  if (table.version != tokens::kVertexShader3) table.target[0] = 'p';
  words.insert(words.begin() + 1, 1 + kLength,
               tokens::Encode(tokens::CommentToken{.length = kLength}));
  std::memcpy(&words[2], &table, sizeof table);
}

struct Translation {
  std::vector<uint32_t> words;
  std::set<uint16_t> remaps;
  uint32_t flags = 0;
};

// A constant's name, its number, and the bracket of an index.
const std::regex kNamedConstant(
    R"(\b(guest|view_scale|view_offset|alpha_reference|alpha_function|texel_size)(\d*)(?=(?:_abs)?(\[?)))");

// A name without digits counts as 256 and so fails the same test as a number that is too high.
uint32_t NumberOf(const std::smatch& match) {
  const unsigned long number = match.length(2) ? std::stoul(match[2]) : kGuestConstants;
  if (number >= kGuestConstants) throw std::runtime_error(match.str() + " does not exist");
  return number;
}

// The guest's constants come first, by rank among those in use. With guest5 and guest9 they are c0
// and c1, view_scale or alpha_reference is c2, view_offset or alpha_function c3, and texel_size0
// c4. The set must be complete by now, since another number could shift the ranks.
uint32_t RegisterOf(const std::smatch& match, const Translation& translation) {
  const std::set<uint16_t>& remaps = translation.remaps;
  const bool is_remapped = !(translation.flags & ShaderCacheEntry::kNotRemapped);
  if (match[1] == "guest") {
    const uint32_t number = NumberOf(match);
    return is_remapped ? std::distance(remaps.begin(), remaps.find(number)) : number;
  }
  if (!is_remapped) throw std::runtime_error("indexed constants leave no room for " + match.str());
  // Without any guest constant the renderer's still begin at c1.
  const uint32_t first = std::max<uint32_t>(remaps.size(), 1);
  if (match[1] == "texel_size") return first + 2 + NumberOf(match);
  return match[1] == "view_scale" || match[1] == "alpha_reference" ? first : first + 1;
}

Translation Translate(const std::string& commented) {
  // Names in comments must not claim registers. The matches below point into `text`, so it has to
  // outlive them.
  const std::string text = std::regex_replace(commented, std::regex("//.*"), "");
  const std::vector<std::smatch> names(
      std::sregex_iterator(text.begin(), text.end(), kNamedConstant), {});
  Translation translation;
  for (const std::smatch& name : names) {
    if (name[1] != "guest") continue;
    translation.remaps.insert(NumberOf(name));
    // One indexed use decides for the whole shader: the index is known only at run time, so the
    // constants keep their own numbers, and guest8[a0.x] becomes c8[a0.x].
    if (name.length(3)) {
      translation.flags = ShaderCacheEntry::kNotRemapped | ShaderCacheEntry::kNoRendererConstants;
    }
  }
  if (translation.flags) translation.remaps.clear();

  std::string numbered;
  for (const std::smatch& name : names) {
    // Each prefix is the text since the previous match, and the bracket was only looked ahead at,
    // so both survive.
    numbered += fmt::format("{}c{}", name.prefix().str(), RegisterOf(name, translation));
  }
  numbered += names.empty() ? text : names.back().suffix().str();
  translation.words = model3::Assemble(numbered);
  if (translation.words[0] != tokens::kVertexShader3) {
    translation.flags |= ShaderCacheEntry::kPixelShader;
  }
  InsertConstantTable(translation.words);
  return translation;
}

std::vector<uint8_t> Compress(std::span<const std::byte> bytes) {
  std::vector<uint8_t> frame(ZSTD_compressBound(bytes.size()));
  const size_t size =
      ZSTD_compress(frame.data(), frame.size(), bytes.data(), bytes.size(), ZSTD_CLEVEL_DEFAULT);
  if (ZSTD_isError(size)) throw std::runtime_error(ZSTD_getErrorName(size));
  frame.resize(size);
  return frame;
}

}  // namespace

PackedCache Pack(std::span<const Twin> twins) {
  std::map<uint64_t, Translation> translations;
  for (const Twin& twin : twins) {
    try {
      const uint64_t hash = XXH3_64bits(twin.microcode.data(), twin.microcode.size());
      if (translations.contains(hash)) throw std::runtime_error("its microcode is there twice");
      // A twin without text still gets an index entry, with size 0 and no remaps.
      translations[hash] = twin.text.empty() ? Translation() : Translate(twin.text);
    } catch (const std::runtime_error& error) {
      throw std::runtime_error(twin.name + ": " + error.what());
    }
  }

  PackedCache cache;
  std::vector<uint32_t> image;
  for (const auto& [hash, translation] : translations) {
    // Offset and size are bytes of the decompressed image, while remap_start counts elements. They
    // are taken before the appends below: after a first shader of 20 words the next has offset 80.
    cache.index.push_back({
        .hash = hash,
        .offset = static_cast<uint32_t>(image.size() * sizeof(uint32_t)),
        .size = static_cast<uint32_t>(translation.words.size() * sizeof(uint32_t)),
        .remap_start = static_cast<uint32_t>(cache.remaps.size()),
        .remap_count = static_cast<uint32_t>(translation.remaps.size()),
        .flags = translation.flags,
    });
    image.insert(image.end(), translation.words.begin(), translation.words.end());
    cache.remaps.insert(cache.remaps.end(), translation.remaps.begin(), translation.remaps.end());
  }
  cache.decompressed_size = image.size() * sizeof(uint32_t);
  cache.compressed = Compress(std::as_bytes(std::span(image)));
  return cache;
}

std::string PackedCache::Source() const {
  std::string entries;
  for (const ShaderCacheEntry& entry : index) {
    // The width of 18 includes the 0x. The values go by position, so their order must match the
    // fields of ShaderCacheEntry.
    entries += fmt::format("    {{{:#018x}, {}, {}, {}, {}, {}, 0}},\n", entry.hash, entry.offset,
                           entry.size, entry.remap_start, entry.remap_count, entry.flags);
  }
  return fmt::format(kSource, fmt::join(compressed, ","), index.size(), entries, remaps.size(),
                     fmt::join(remaps, ","), decompressed_size);
}

}  // namespace shader_cache_packer
