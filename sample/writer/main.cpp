// Writes the sample's game folder: the executable image, and the files that the program reads.
//
//   write_sample_game <folder> <folder of the shaders> <TrueType font>

#include <cstdio>
#include <string_view>

#include "guest/guest.h"
#include "image_writer/image_writer.h"
#include "sample/data.h"
#include "writer/font.h"
#include "writer/paintings.h"
#include "writer/sounds.h"
#include "writer/zone_writer.h"
#include "zub/core/text.h"
#include "zub/system/title_variables.h"

namespace sample::writer {
namespace {

using std::filesystem::path;

constexpr uint32_t kTitleId = 0x5A550001;
constexpr uint32_t kEntryPoint = 0x820C1000;  // zub_Start
constexpr uint32_t kTlsSlots = 64;
constexpr uint32_t kGameData = 0x82600000;

constexpr uint32_t kReadOnlyData = 0x40000040;
constexpr uint32_t kWritableData = 0xC0000040;
constexpr uint32_t kCode = 0x60000020;

// Both programs go straight into their places in the image, chosen by the number of their stage.
void WriteClearShaders(const path& shaders, ClearShaders& place) {
  for (const auto& [stage, name] :
       {std::pair{Stage::kVertex, "clear.vs"}, {Stage::kPixel, "clear.ps"}}) {
    const std::vector<uint32_t> words = ShaderText::Assemble(shaders / name).words;
    ClearShaders::Program& program = place.programs[static_cast<int>(stage)];
    // The place has a fixed size, and a longer shader would run over what follows it.
    if (words.size() > std::size(program.words)) {
      throw std::runtime_error("a clear shader is too long");
    }
    program.word_count = words.size();
    std::ranges::copy(words, program.words);
  }
}

// Fills the image in memory, then describes it for the writer. The bytes need their full size
// before anything is written at an address, and resize also zeroes them, which WriteImageData
// counts on.
Bytes Executable(const path& shaders) {
  image_writer::Image image;
  image.base = kImage.image_base;
  image.bytes.resize(kImage.image_size);
  WriteImageData(image.bytes.data());
  // An address less the base is the offset in the bytes, and the struct is laid over them there.
  WriteClearShaders(
      shaders, reinterpret_cast<ClearShaders&>(image.bytes[ClearShaders::kAddress - image.base]));
  image.entry_point = kEntryPoint;
  image.title_id = kTitleId;
  image.stack_size = 0x40000;
  image.tls = {.slot_count = kTlsSlots};
  // The last section takes all from kGameData to the image's end, so its size follows kImage.
  image.sections = {
      {".rdata", 0x82010000, 0x10000, kReadOnlyData},
      {".data", 0x82020000, 0x10000, kWritableData},
      {".text", kImage.code_base, kImage.code_size, kCode},
      {".bss", kGameData, kImage.image_base + kImage.image_size - kGameData, kWritableData}};
  // The program reaches the kernel's variables through these addresses; zub_Main loads from the
  // first for its opening message.
  image.imports = {{"xboxkrnl.exe", zub::system::kLoadedImageName.ordinal, kLoadedImageNameImport},
                   {"xboxkrnl.exe", zub::system::kLoadedCommandLine.ordinal, kCommandLineImport}};
  return image_writer::WriteImage(image, {.compression = zub::runtime::executable::kLzx});
}

// The engine's own assets, and all that is seen behind the menu.
Bytes CommonZone(const path& shaders, const path& font_file) {
  using enum Addressing;
  // Store puts data into the zone and gives what refers to it, and Add gives that a name. Textures
  // are therefore stored before the shapes that use them.
  ZoneWriter zone;
  const auto shader = [&](const std::string& name) { return ShaderText::Assemble(shaders / name); };
  zone.Add("mesh", zone.StoreVertexShader({shader("mesh.vs"), shader("mesh_depth.vs")}));
  zone.Add("flat", zone.StoreVertexShader({shader("flat.vs")}));
  for (const std::string name : {"lit", "unlit", "flat", "average", "grade"}) {
    zone.Add(name.c_str(), zone.StorePixelShader(shader(name + ".ps")));
  }

  Font font;
  // RenderFont fills in the glyphs before the assignment happens, so the font is complete only
  // after this line. Dxt5 keeps the smooth alpha that holds the glyphs' shapes, where Dxt1 has one
  // bit at most.
  font.texture = zone.Store(RenderFont(ReadFile(font_file), font), Format::kDxt5, kClamp, true);
  zone.Add("sans", font);
  const Texture white = zone.Store(PaintWhite(), Format::k8888, kClamp, false);
  zone.Add("white", white);
  zone.Add("spot", zone.Store(PaintSpot(), Format::k8888, kClamp, true));

  // Patterns that tile are added with kRepeat, single motifs with kClamp. The pictures given here
  // are opaque, so Dxt1 costs them no alpha.
  const auto add_mesh = [&](const char* name, const Shape& shape, const Picture& picture,
                            Addressing addressing) {
    zone.Add(name, zone.Store(shape, zone.Store(picture, Format::kDxt1, addressing, true)));
  };
  add_mesh("floor", MakeFloor(), PaintFlagstones(), kRepeat);
  add_mesh("walls", MakeWalls(), PaintBricks(), kRepeat);
  add_mesh("stonework", MakeStonework(), PaintStone(), kRepeat);
  add_mesh("banner", MakeBanner(), PaintBanner(), kClamp);
  add_mesh("target", MakeTarget(), PaintTarget(), kClamp);
  zone.Add("sky", zone.Store(MakeSky(), zone.Store(PaintSky(), Format::k8888, kClamp, false)));
  zone.Add("sun", zone.Store(MakeSphere(), white));
  zone.Add("board", zone.Store(MakeBoard(), white));
  zone.Add("step", zone.Store(MakeStep()));
  zone.Add("hit", zone.Store(MakeHit()));
  return zone.Finish();
}

// Stores a white texture of its own, as the one in CommonZone belongs to another ZoneWriter.
Bytes MapZone() {
  ZoneWriter zone;
  const Texture white = zone.Store(PaintWhite(), Format::k8888, Addressing::kClamp, false);
  zone.Add("ball", zone.Store(MakeSphere(), white));
  zone.Add("figure", zone.Store(MakeFigure(), white));
  return zone.Finish();
}

// A failed step throws, so a new executable appears only once the other files are written.
void WriteGame(const path& folder, const path& shaders, const path& font_file) {
  constexpr std::string_view kGreeting = "Hello from the game folder.";
  // The guest opens this file as game:\data\greeting.txt, the name that WriteImageData stores.
  WriteFile(folder / "data/greeting.txt", Bytes(kGreeting.begin(), kGreeting.end()));
  WriteFile(folder / "zone/common_mp.zone", CommonZone(shaders, font_file));
  WriteFile(folder / "zone/mp_qx_courtyard.zone", MapZone());
  // Last, because the build knows the folder by it.
  WriteFile(folder / zub::FileNameOf(kImagePath), Executable(shaders));
}

}  // namespace
}  // namespace sample::writer

int main(int argc, char** argv) {
  // The program's own name counts too. The exit code is 2 for a wrong call and 1 for a failure
  // while writing.
  if (argc != 4) {
    std::fprintf(stderr, "usage: %s <folder> <folder of the shaders> <TrueType font>\n", argv[0]);
    return 2;
  }
  try {
    sample::writer::WriteGame(argv[1], argv[2], argv[3]);
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
