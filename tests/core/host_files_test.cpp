/*
 * Checks the layer for files, names and libraries against the real file system. The tests work in
 * the current folder and count its entries, so each needs an empty one at its start. Reads and
 * writes carry their own offsets, and names are found in any case and carried whatever their
 * bytes. Whole files are replaced through a second file, which must neither be left behind nor
 * damage the old one on failure. Some tests change limits or variables of the process and do not
 * restore them.
 */
#include "zub/core/host_files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>

#include <csignal>

#include "platform/error.h"
#include "platform/files.h"
#include "platform/modules.h"
#include "platform/names.h"
#include "text_files.h"

namespace {

using namespace zub::filesystem;
using Path = std::filesystem::path;
using testing::ElementsAre;
using testing::UnorderedElementsAre;
using zub::test::ReadText;
using zub::test::WriteText;

std::string ReadAt(FileHandle& file, uint64_t offset, uint64_t count) {
  std::string text(count, 0);
  // Starts with a wrong count, so a Read that succeeds without setting it would show.
  uint64_t read = 99;
  EXPECT_TRUE(file.Read(offset, text.data(), count, &read));
  text.resize(read);
  return text;
}

TEST(HostFiles, ReadsAndWritesAtOffsets) {
  WriteText("file", "0123456789");
  const auto file = FileHandle::OpenExisting("file", FileAccess::kGenericAll);
  ASSERT_TRUE(file);
  EXPECT_EQ(ReadAt(*file, 4, 3), "456");
  EXPECT_EQ(ReadAt(*file, 8, 100), "89");
  // Reading at or behind the end is a success with no bytes.
  EXPECT_EQ(ReadAt(*file, 10, 5), "");
  EXPECT_EQ(ReadAt(*file, 1000, 5), "");

  uint64_t written = 0;
  EXPECT_TRUE(file->Write(2, "ab", 2, &written));
  EXPECT_EQ(written, 2u);
  // "01ab456789" is cut to its first five characters.
  EXPECT_TRUE(file->SetLength(5));
  EXPECT_TRUE(file->Flush());
  EXPECT_EQ(ReadText("file"), "01ab4");
}

TEST(HostFiles, AppendAccessWritesWhereItIsTold) {
  WriteText("file", "0123");
  // On Linux a descriptor opened with O_APPEND writes at the end even when pwrite names an offset,
  // so this access must not be turned into that flag.
  const auto file = FileHandle::OpenExisting("file", FileAccess::kAppendData);
  uint64_t written = 0;
  EXPECT_TRUE(file->Write(1, "x", 1, &written));
  EXPECT_EQ(ReadText("file"), "0x23");
}

TEST(HostFiles, OpensOnlyWhatExists) {
  EXPECT_FALSE(FileHandle::OpenExisting("missing", FileAccess::kGenericAll));
  EXPECT_FALSE(std::filesystem::exists("missing"));
  EXPECT_TRUE(FileHandle::OpenExisting(".", FileAccess::kGenericAll));
  // A failed query clears the old contents, too.
  HostFileInfo info{.size = 7};
  EXPECT_FALSE(GetHostFileInfo("missing", &info));
  EXPECT_EQ(info.size, 0u);
  EXPECT_TRUE(ListHostFolder("missing").empty());
  // Also shows that none of the attempts above created a file.
  EXPECT_TRUE(ListHostFolder(".").empty());
}

// The kernel cuts such a read short and calls it a success.
TEST(HostFiles, ReadIntoProtectedMemoryFails) {
  WriteText("file", std::string(8192, 'x'));
  auto* pages = static_cast<uint8_t*>(
      mmap(nullptr, 8192, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  // Only the first of the two pages can take data. The call must report no bytes at all, not the
  // 4096 that fit.
  mprotect(pages + 4096, 4096, PROT_READ);
  const auto file = FileHandle::OpenExisting("file", FileAccess::kGenericRead);
  uint64_t read = 99;
  EXPECT_FALSE(file->Read(0, pages, 8192, &read));
  EXPECT_EQ(read, 0u);
  EXPECT_EQ(GetLastError(), ERROR_NOACCESS);
  munmap(pages, 8192);
}

TEST(HostFiles, FindsNamesInAnyCase) {
  std::filesystem::create_directories("Data/Maps");
  WriteText("Data/Maps/Level.bin", "level");
  WriteText("Data/Maps/LEVEL.BIN", "other");
  // Two names match apart from case and LEVEL.BIN is taken. The exact name in the next line goes
  // before it.
  EXPECT_EQ(ReadAt(*FileHandle::OpenExisting("data/MAPS/level.bin", 1), 0, 9), "other");
  EXPECT_EQ(ReadAt(*FileHandle::OpenExisting("data/MAPS/Level.bin", 1), 0, 9), "level");
  // The new file goes into the existing folders; no second tree called DATA may appear.
  EXPECT_TRUE(CreateEmptyFile("DATA/maps/new"));
  EXPECT_TRUE(std::filesystem::exists("Data/Maps/new"));
}

TEST(HostFiles, CarriesNamesOfAnyBytes) {
  // Plain UTF-8, a lone byte that is not UTF-8, a character that needs two UTF-16 units, and an
  // encoded surrogate, which UTF-8 forbids. A conversion that put replacement characters in their
  // place would lead to names that do not exist.
  const std::string names[] = {"gr\xC3\xBC\xC3\x9F", "caf\xE9", "\xF0\x9F\x98\x80",
                               "\xED\xA0\x80x"};
  for (const std::string& name : names) {
    EXPECT_EQ(platform::HostName(platform::WideName(name)), name);
    EXPECT_EQ(PathToUtf8(PathFromUtf8(name)), name);
    WriteText(name, "x");
  }
  std::vector<std::string> listed;
  for (const HostFileInfo& info : ListHostFolder(".")) {
    listed.push_back(info.name.native());
    EXPECT_TRUE(FileHandle::OpenExisting(info.folder / info.name, FileAccess::kGenericRead));
  }
  EXPECT_THAT(listed, UnorderedElementsAre(names[0], names[1], names[2], names[3]));
  EXPECT_EQ(platform::WideName(names[0]), u"gr\u00FC\u00DF");
}

TEST(HostFiles, TellsSizeKindAndTimes) {
  WriteText("file", "12345");
  HostFileInfo info;
  ASSERT_TRUE(GetHostFileInfo("./file", &info));
  EXPECT_EQ(info.kind, HostFileKind::kFile);
  EXPECT_EQ(info.name, "file");
  EXPECT_EQ(info.folder, ".");
  EXPECT_EQ(info.size, 5u);
  // Between 2020 and 2200, as 100 ns since 1601.
  EXPECT_GT(info.last_write_time, 132'223'104'000'000'000u);
  EXPECT_LT(info.last_write_time, 189'000'000'000'000'000u);
  std::filesystem::create_directory("folder");
  ASSERT_TRUE(GetHostFileInfo("folder", &info));
  EXPECT_EQ(info.kind, HostFileKind::kFolder);
  EXPECT_EQ(info.size, 0u);
}

TEST(HostFiles, TruncatesStreams) {
  FILE* file = OpenStdioFile("file", "wb+");
  fputs("0123456789", file);
  // A length beyond the end does not make the file grow, and the position stays at 10.
  EXPECT_TRUE(TruncateStdioFile(file, 20));
  EXPECT_EQ(Tell(file), 10);
  // The ten characters may still be in the stream's buffer, so they must be written out before the
  // cut, or fclose would bring them back.
  EXPECT_TRUE(TruncateStdioFile(file, 4));
  EXPECT_EQ(Tell(file), 4);
  fclose(file);
  EXPECT_EQ(ReadText("file"), "0123");
}

TEST(HostFiles, ReplacesWholeFilesOrNone) {
  WriteText("file", "old");
  std::filesystem::create_symlink("file", "link");
  // The text goes to the file that the link points to; replacing the name itself would turn the
  // link into a plain file.
  EXPECT_TRUE(ReplaceFile("link", "new text"));
  EXPECT_EQ(ReadText("file"), "new text");
  EXPECT_TRUE(std::filesystem::is_symlink("link"));
  EXPECT_EQ(ListHostFolder(".").size(), 2u);
  EXPECT_FALSE(ReplaceFile("missing/file", "x"));

  using enum std::filesystem::perms;
  std::filesystem::permissions("file", owner_read | owner_write);
  EXPECT_TRUE(ReplaceFile("link", "new text"));
  EXPECT_EQ(std::filesystem::status("file").permissions(), owner_read | owner_write);
  // A rename needs permission only for the folder and would succeed, but a file that may not be
  // written has to be refused.
  std::filesystem::permissions("file", owner_read);
  EXPECT_FALSE(ReplaceFile("file", "newer"));
  EXPECT_EQ(ReadText("file"), "new text");
  std::filesystem::permissions("file", owner_read | owner_write);

  // As on a full disk.
  signal(SIGXFSZ, SIG_IGN);
  // No file may grow beyond 3 bytes, and with the signal ignored the write fails instead of ending
  // the process.
  const rlimit limit{3, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &limit);
  EXPECT_FALSE(ReplaceFile("file", "newer"));
  EXPECT_EQ(ReadText("file"), "new text");
  EXPECT_EQ(ListHostFolder(".").size(), 2u);
}

TEST(HostFiles, ClearsAwayWhatAKilledWriterLeft) {
  // Runs in a child process. Its write passes the limit and the handler kills it at once, so it
  // has no chance to remove its unfinished file.
  const auto write_and_die = [] {
    const rlimit limit{3, RLIM_INFINITY};
    setrlimit(RLIMIT_FSIZE, &limit);
    signal(SIGXFSZ, [](int) { raise(SIGKILL); });
    ReplaceFile("first", "too long");
  };
  EXPECT_EXIT(write_and_die(), testing::KilledBySignal(SIGKILL), "");
  ASSERT_EQ(ListHostFolder(".").size(), 1u);
  // The name carries the number of a living process, here the parent's, so the file counts as
  // still in use. The dead child's file is removed, although it belongs to another target.
  const std::string being_written = "other." + std::to_string(getppid()) + "-1.zub-next";
  WriteText(being_written, "");

  EXPECT_TRUE(ReplaceFile("second", "text"));
  EXPECT_THAT(ListHostFolder("."),
              UnorderedElementsAre(testing::Field(&HostFileInfo::name, "second"),
                                   testing::Field(&HostFileInfo::name, being_written)));
}

TEST(HostFiles, KnowsTheProgramAndTheDocuments) {
  EXPECT_EQ(GetExecutablePath().filename(), "test_core");
  const Path home = std::filesystem::current_path();
  setenv("HOME", home.c_str(), 1);
  unsetenv("XDG_CONFIG_HOME");
  // Folders that do not exist are left out; at first only the home folder is there.
  EXPECT_THAT(GetUserDocumentsFolders(), ElementsAre(home));
  std::filesystem::create_directory("Documents");
  EXPECT_THAT(GetUserDocumentsFolders(), ElementsAre(home / "Documents", home));
  std::filesystem::create_directories(".config");
  std::filesystem::create_directories("Papiere");
  // The folder named here comes before the others, with $HOME replaced by its value.
  WriteText(".config/user-dirs.dirs", "# comment\nXDG_DOCUMENTS_DIR=\"$HOME/Papiere\"\n");
  EXPECT_THAT(GetUserDocumentsFolders(), ElementsAre(home / "Papiere", home / "Documents", home));
  unsetenv("HOME");
  EXPECT_TRUE(GetUserDocumentsFolders().front().is_absolute());
}

void Answer() {}

TEST(Modules, LoadsBuiltInAndHostLibraries) {
  static constexpr platform::ModuleFunction kFunctions[] = {{"Answer", Answer}};
  // Found without regard to case and to the ending ".dll", while the names of its functions must
  // match exactly.
  static const platform::BuiltInModule built_in("sample", kFunctions);
  const HMODULE module = LoadLibraryW(u"Sample.DLL");
  EXPECT_EQ(GetProcAddress(module, "Answer"), Answer);
  EXPECT_FALSE(GetProcAddress(module, "answer"));
  EXPECT_TRUE(FreeLibrary(module));
  // Freeing a built-in library does not take it away: loading it again gives the same handle.
  EXPECT_EQ(LoadLibraryW(u"sample"), module);

  const HMODULE host = LoadLibraryW(u"libc.so.6");
  EXPECT_TRUE(GetProcAddress(host, "printf"));
  EXPECT_TRUE(FreeLibrary(host));
  EXPECT_FALSE(LoadLibraryW(u"missing.dll"));
  EXPECT_EQ(GetLastError(), ERROR_MOD_NOT_FOUND);
}

}  // namespace
