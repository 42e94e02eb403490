/*
 * Builds small guest images with the image writer, stores them as files in a host directory and
 * loads them back through the real file system, guest memory and export tables. The tests then
 * compare guest memory and the answers of the loaded image with what was written, or change single
 * words of a file and look for the reason in the log. One fixture owns the services that the
 * loader is given, and its helper writes the file, releases the last image and loads, in that
 * order. The files go to the working directory, which the fixture does not clear.
 */
#include "zub/image/image_loader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <fstream>

#include "image_writer/image_writer.h"
#include "zub/core/flags.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/virtual_file_system.h"
#include "zub/image/export_tables.h"
#include "zub/image/pe_format.h"
#include "zub/memory/memory.h"

ZUB_DECLARE_STRING(image_key_file);

namespace {

using namespace zub;
using namespace zub::runtime::executable;
using image_writer::Bytes;
using image_writer::Image;

constexpr image_writer::Key kKey = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                                    0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};

// The image that the tests start from. Bytes 0x20000 to 0x48000 hold a pattern and the rest stay
// zero, so each way of packing meets both data and empty stretches.
Image SomeImage() {
  Image image;
  image.bytes.resize(0x50000);
  for (size_t i = 0x20000; i < 0x48000; ++i) image.bytes[i] = static_cast<uint8_t>(i * i >> 7);
  image.entry_point = 0x82020010;
  image.title_id = 0x41424344;
  image.sections = {{".rdata", 0x82010000, 0x8000, 0x40000040},
                    {".text", 0x82020000, 0x2000, 0x60000020}};
  // Against the fixture's table these are four different cases: 1 is a function, 3 a variable with
  // an address, 4 a variable without one, and 500 lies past the end of the table. The two function
  // imports also have a second address, inside .text.
  image.imports = {{"xboxkrnl.exe", 1, 0x82010000, 0x82020100},
                   {"xboxkrnl.exe", 3, 0x82010004},
                   {"xboxkrnl.exe", 4, 0x82010008},
                   {"xboxkrnl.exe", 500, 0x8201000C, 0x82020110},
                   {"other.xex", 0x1234, 0x82010010}};
  image.exports = {{7, "First", 0x82020040}, {9, "Second", 0x82020080}};
  // "broken" starts at 0x90000000, past the image's end at 0x82050000, so a lookup must not find
  // it.
  image.resources = {{"41424344", 0x82030000, 0x100}, {"broken", 0x90000000, 0x100}};
  return image;
}

class ImageLoader : public testing::Test {
 protected:
  ImageLoader() {
    std::filesystem::create_directories("game");
    std::filesystem::create_directories("update");
    for (const std::string name : {"game", "update"}) {
      auto device = std::make_unique<filesystem::HostPathDevice>("\\Device\\" + name, name);
      EXPECT_TRUE(device->Initialize());
      file_system.AddDevice(std::move(device));
      file_system.RegisterSymbolicLink(name + ":", "\\Device\\" + name);
    }
    EXPECT_TRUE(memory.Initialize());
    export_tables.AddModuleTable("xboxkrnl.exe", &exports_by_ordinal);
    // Ordinal 4 is a variable too but gets no address here, which the test of the bindings relies
    // on.
    export_tables.MapVariable("xboxkrnl.exe", 3, 0x30001000);
    // The same sixteen bytes as kKey, in mixed case and with a line end, so the reader has to
    // accept both. The flag is global and one test changes it, hence it is set again for each
    // test.
    std::ofstream("key.txt") << "00112233445566778899AABBccddeeff\n";
    FLAGS(image_key_file) = "key.txt";
  }

  // The stream is a temporary that closes at the end of the statement, so the whole file is
  // written before the loader opens it.
  static void Write(const std::string& path, const Bytes& data) {
    std::ofstream(path, std::ios::binary)
        .write(reinterpret_cast<const char*>(data.data()),
               static_cast<std::streamsize>(data.size()));
  }

  X_STATUS Load(const Bytes& file) {
    Write("game/title.xex", file);
    // Frees the guest addresses first. While the last image still held them, a new one at the same
    // place would be refused.
    image.reset();
    return load("game:\\title.xex", &image);
  }

  uint32_t Word(uint32_t address) { return LoadBig<uint32_t>(memory.TranslateVirtual(address)); }

  runtime::ExportRecord records[4] = {{1, runtime::ExportKind::kFunction, "Function"},
                                      {2, runtime::ExportKind::kFunction, "Unused"},
                                      {3, runtime::ExportKind::kVariable, "Placed"},
                                      {4, runtime::ExportKind::kVariable, "Missing"}};
  // The index is the ordinal, so slot 0 stays empty.
  const std::vector<runtime::ExportRecord*> exports_by_ordinal = {nullptr, &records[0], &records[1],
                                                                  &records[2], &records[3]};
  memory::Memory memory;
  filesystem::VirtualFileSystem file_system;
  runtime::ExportTableSet export_tables;
  runtime::GuestImageLoader load =
      runtime::MakeGuestImageLoader({&memory, &file_system, &export_tables});
  // Declared last and therefore destroyed first, while the memory it was loaded into still exists.
  std::unique_ptr<runtime::GuestImage> image;
};

TEST_F(ImageLoader, ReadsEveryPacking) {
  const Image written = SomeImage();
  for (const Compression compression : {kUncompressed, kZerosLeftOut, kLzx}) {
    for (const auto& key : {std::optional<image_writer::Key>(), std::optional(kKey)}) {
      ASSERT_EQ(Load(WriteImage(written, {compression, key})), X_STATUS_SUCCESS) << compression;
      // Compares from the end of .text to the end of the image: 0x22000 + 0x2E000 = 0x50000. The
      // addresses of the imports lie below that range, where binding may put other words than the
      // written ones.
      EXPECT_EQ(std::memcmp(memory.TranslateVirtual(0x82022000), &written.bytes[0x22000], 0x2E000),
                0);
      EXPECT_EQ(image->base_address(), 0x82000000u);
      EXPECT_EQ(image->image_size(), 0x50000u);
      EXPECT_EQ(image->recorded_size(), 0x50000u);
      EXPECT_EQ(image->entry_point(), 0x82020010u);
      EXPECT_TRUE(image->IsExecutable());
      EXPECT_FALSE(image->IsLibrary());
    }
  }
}

TEST_F(ImageLoader, KnowsSectionsExportsAndResources) {
  ASSERT_EQ(Load(WriteImage(SomeImage())), X_STATUS_SUCCESS);
  ASSERT_EQ(image->pe_sections().size(), 2u);
  const runtime::PeSection* text = image->FindPeSection(".text");
  ASSERT_TRUE(text);
  EXPECT_EQ(text->address, 0x82020000u);
  EXPECT_EQ(text->size, 0x2000u);
  EXPECT_EQ(text->flags, 0x60000020u);
  EXPECT_FALSE(image->FindPeSection(".data"));
  EXPECT_EQ(image->FindExport(7), 0x82020040u);
  EXPECT_EQ(image->FindExport(8), 0u);
  EXPECT_EQ(image->FindExport("Second"), 0x82020080u);
  EXPECT_EQ(image->FindExport("Third"), 0u);
  uint32_t address = 0;
  uint32_t size = 0;
  EXPECT_TRUE(image->FindResource("41424344", &address, &size));
  EXPECT_EQ(address, 0x82030000u);
  EXPECT_EQ(size, 0x100u);
  EXPECT_FALSE(image->FindResource("broken", &address, &size));
  // One character short of a real name: a name has to match as a whole.
  EXPECT_FALSE(image->FindResource("4142434", &address, &size));
}

// All 0x1000 names point at one text of 0x8000 letters, so copying each would take 128 MiB out of
// an image of 320 KiB. The image must still load, but without these exports, and then even ordinal
// 7 finds nothing.
TEST_F(ImageLoader, LeavesOutExportsWhoseNamesLieOverEachOther) {
  constexpr uint32_t kNames = 0x30000, kText = 0x40000, kCount = 0x1000;
  Image library = SomeImage();
  // The letters end at 0x48000, where the image's zeros begin and terminate the text.
  std::fill_n(&library.bytes[kText], 0x8000, 'x');
  for (uint32_t i = 0; i < kCount; ++i) std::memcpy(&library.bytes[kNames + 4 * i], &kText, 4);
  Bytes file = WriteImage(library);
  // The word at 8 is the length of the header and the image's bytes follow it, so this is where
  // image offset 0x1000 lies in the file. The check of the first ordinal confirms that the export
  // directory is there.
  const uint32_t exports = LoadBig<uint32_t>(&file[8]) + 0x1000;
  auto* const directory = reinterpret_cast<runtime::pe::ExportDirectory*>(&file[exports]);
  ASSERT_EQ(directory->first_ordinal, 7u);
  directory->name_count = kCount;
  directory->names = kNames;
  directory->name_indices = 0x8000;  // zeros
  ASSERT_EQ(Load(file), X_STATUS_SUCCESS);
  EXPECT_EQ(image->FindExport(7), 0u);
}

TEST_F(ImageLoader, BindsVariables) {
  ASSERT_EQ(Load(WriteImage(SomeImage())), X_STATUS_SUCCESS);
  EXPECT_EQ(Word(0x82010000), 1u);  // a function
  EXPECT_EQ(Word(0x82010004), 0x30001000u);
  EXPECT_EQ(Word(0x82010008), 0xD004BEEFu);  // nobody has placed it
  EXPECT_EQ(Word(0x8201000C), 500u);         // a function that no table knows
  // The placeholder of an unplaced variable carries the low twelve bits of its ordinal: 0x1234
  // leaves 0x234, which gives 0xD234BEEF, just as 4 gives 0xD004BEEF.
  EXPECT_EQ(Word(0x82010010), 0xD000BEEFu + (0x234 << 16));
}

TEST_F(ImageLoader, AppliesThePatchOfAnUpdate) {
  const Image old_image = SomeImage();
  Image new_image = old_image;
  new_image.title_id = 0x55555555;
  new_image.bytes.resize(0x60000);
  for (size_t i = 0x30000; i < 0x31000; ++i) new_image.bytes[i] ^= 0xFF;
  for (size_t i = 0x40000; i < 0x48000; ++i) new_image.bytes[i] = 0;
  // Puts data at the very end of the part that is new, so the comparison up to 0x60000 notices if
  // the patch stops early.
  new_image.bytes[0x5FFFF] = 1;
  for (const auto& key : {std::optional<image_writer::Key>(), std::optional(kKey)}) {
    Write("update/title.xexp", WritePatch(old_image, new_image, key));
    // An empty file is no usable patch, so the load succeeds only if the one under "update" is
    // taken.
    Write("game/title.xexp", {});  // the update's comes first
    ASSERT_EQ(Load(WriteImage(old_image, {kLzx, key})), X_STATUS_SUCCESS);
    EXPECT_EQ(image->image_size(), 0x60000u);
    EXPECT_EQ(std::memcmp(memory.TranslateVirtual(0x82022000), &new_image.bytes[0x22000], 0x3E000),
              0);
    const Bytes whole = WriteImage(new_image);
    // The header is patched along with the data: its length must be that of a header written for
    // the new image.
    EXPECT_EQ(image->header().size(), LoadBig<uint32_t>(&whole[8]));
  }
  // A patch that does not fit must not give half a program.
  EXPECT_EQ(Load(WriteImage(new_image)), X_STATUS_INVALID_IMAGE_FORMAT);
  // Now the empty patch beside the title is the one that is found, and it must be refused rather
  // than ignored.
  std::filesystem::remove("update/title.xexp");
  EXPECT_EQ(Load(WriteImage(old_image)), X_STATUS_INVALID_IMAGE_FORMAT);
  // The directory outlives the test, so a patch left here would also meet the title.xex of other
  // tests.
  std::filesystem::remove("game/title.xexp");
  EXPECT_EQ(Load(WriteImage(old_image)), X_STATUS_SUCCESS);
}

TEST_F(ImageLoader, LoadsElfFiles) {
  Image written = SomeImage();
  written.base = 0x82000000;
  ASSERT_EQ(Load(WriteElf(written)), X_STATUS_SUCCESS);
  EXPECT_EQ(image->entry_point(), 0x82020010u);
  EXPECT_EQ(image->image_size(), 0x60000u);
  EXPECT_TRUE(image->header().empty());
  ASSERT_TRUE(image->FindPeSection(".text"));
  EXPECT_EQ(image->FindPeSection(".text")->address, 0x82020000u);
  EXPECT_EQ(std::memcmp(memory.TranslateVirtual(0x82020000), &written.bytes[0x20000], 0x30000), 0);
  const Bytes file = WriteElf(written);
  // The first cut loses the last 0x31000 bytes, the second keeps only the first 60. Neither may
  // load in part.
  EXPECT_EQ(Load({file.begin(), file.end() - 0x31000}), X_STATUS_INVALID_IMAGE_FORMAT);
  EXPECT_EQ(Load({file.begin(), file.begin() + 60}), X_STATUS_INVALID_IMAGE_FORMAT);
}

TEST_F(ImageLoader, SaysWhyItRefusesAnImage) {
  const Bytes plain = WriteImage(SomeImage());
  const Bytes packed = WriteImage(SomeImage(), {kLzx, std::nullopt});
  // Takes the file by value, so each case changes a copy and "plain" stays whole for the next.
  const auto with_word = [](Bytes file, size_t offset, uint32_t value) {
    StoreBig<uint32_t>(&file[offset], value);
    return file;
  };
  // The word at 16 is the offset of a block whose second word is the image's size, hence "security
  // + 4" in the cases below.
  const uint32_t security = LoadBig<uint32_t>(&plain[16]);
  Image elsewhere = SomeImage();
  elsewhere.base = 0x12340000;
  const auto with_tls = [](image_writer::Tls tls) {
    Image changed = SomeImage();
    changed.tls = tls;
    return WriteImage(changed);
  };
  // In place of the first word of the header that holds `old_value`.
  const auto with_other = [&](uint32_t old_value, uint32_t value) {
    // If no word matches, at() throws instead of letting the search run past the end. For the
    // entry point this changes the first place that names it, and another one still says
    // 0x82020010.
    size_t offset = 0;
    while (LoadBig<uint32_t>(&plain.at(offset)) != old_value) offset += 4;
    return with_word(plain, offset, value);
  };

  const struct {
    const char* reason;
    Bytes file;
  } cases[] = {
      {"it is no executable image", {}},
      {"it is no executable image", with_word(plain, 0, 0x12345678)},
      {"its header is cut short", with_word(plain, 8, 0x7FFFFFFF)},
      {"its header is broken", with_word(plain, 16, 0xFFFFFFF0)},
      {"its header is broken", with_word(plain, 20, 0xFFFFFFFF)},
      {"its size is none of an image", with_word(plain, security + 4, 0xFFFFFFFF)},
      {"it is a patch of another image", with_word(plain, 4, 0x11)},
      {"its entry point lies outside it", with_word(plain, security + 4, 1)},
      {"its headers name different entry points", with_other(0x82020010, 0x82020040)},
      {"an import from xboxkrnl.exe lies outside it", with_other(0x82010004, 0)},
      {"its thread-local storage is too large", with_tls({0x01000000, 0, 0, 0})},
      {"its thread-local storage is too large", with_tls({64, 0, 0x01000000, 0})},
      {"its thread-local data lies outside it", with_tls({64, 0, 0x1000, 0x1000})},
      {"it is cut short", {plain.begin(), plain.end() - 1}},
      {"it is cut short", {packed.begin(), packed.end() - 1}},
      {"its data is damaged", with_word(packed, packed.size() - 8, 0x12345678)},
  };
  for (const auto& c : cases) {
    // GoogleTest allows one capture of stderr at a time, so each must be fetched before the next
    // begins.
    testing::internal::CaptureStderr();
    EXPECT_EQ(Load(c.file), X_STATUS_INVALID_IMAGE_FORMAT) << c.reason;
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(c.reason));
  }
  EXPECT_EQ(load("game:\\missing.xex", &image), X_STATUS_NO_SUCH_FILE);
  EXPECT_EQ(load("game:", &image), X_STATUS_INVALID_IMAGE_FORMAT);

  // Two of them at one address.
  ASSERT_EQ(Load(plain), X_STATUS_SUCCESS);
  // A second owner keeps the first image alive, so both would need the addresses from 0x82000000.
  std::unique_ptr<runtime::GuestImage> second;
  EXPECT_EQ(load("game:\\title.xex", &second), X_STATUS_INVALID_IMAGE_FORMAT);

  image.reset();
  const Bytes encrypted = WriteImage(SomeImage(), {kLzx, kKey});
  for (const char* key : {"", "missing.txt", "wrong.txt", "short.txt"}) {
    // As long as the right key, with E for F as its last digit, so its length gives nothing away.
    // The short one has two bytes of sixteen.
    std::ofstream("wrong.txt") << "00112233445566778899AABBCCDDEEFE";
    std::ofstream("short.txt") << "0011";
    FLAGS(image_key_file) = key;
    EXPECT_EQ(Load(encrypted), X_STATUS_INVALID_IMAGE_FORMAT) << key;
  }

  // Functions of another image.
  const struct {
    uint32_t size;
    uint32_t function;
    const char* reason;
  } programs[] = {{0x50000, 0x82020010, ""},
                  {0x40000, 0x82020010, "it is not the image that this program was made from"},
                  {0x60000, 0x82020010, "it is not the image that this program was made from"},
                  {0x50000, 0x82020020, "func_mappings has no row for its entry point, 82020010"}};
  for (const auto& [size, function, reason] : programs) {
    // An empty row ends the table. In the last program no row holds the entry point 0x82020010.
    const GuestFunctionMapping functions[] = {{0x82020000}, {function}, {}};
    const PPCImageInfo program = {
        .image_base = 0x82000000, .image_size = size, .func_mappings = functions};
    // The program and its table live for one turn of the loop, so each turn needs a new loader.
    load = runtime::MakeGuestImageLoader({&memory, &file_system, &export_tables, &program});
    testing::internal::CaptureStderr();
    EXPECT_EQ(Load(plain), *reason ? X_STATUS_INVALID_IMAGE_FORMAT : X_STATUS_SUCCESS);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), testing::HasSubstr(reason));
  }
}

}  // namespace
