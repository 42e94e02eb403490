/*
 * Drives a virtual file system from guest paths down to host files, which are named relative to
 * the working directory. A path goes through symbolic links to a mounted device, and the device
 * hands out entries and open files. The folder "save" is mounted through a shared SavedFolder:
 * writes reach the host file at once, while Commit decides whether they stay or whether End, or
 * Recover after a crash, puts the old contents back. The fixture keeps one file system, one
 * SavedFolder and one current file, which Open replaces. Host failures are staged with resource
 * limits and with the two C functions defined at the top.
 */
#include "zub/filesystem/virtual_file_system.h"

#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <functional>
#include <future>

#include "text_files.h"
#include "zub/filesystem/host_path_device.h"
#include "zub/filesystem/null_device.h"
#include "zub/filesystem/wildcard_pattern.h"

namespace {

// Whether the disk is one of the network: some of those sync no folders and know no locks.
bool is_on_network = false;

}  // namespace

// In place of the host's.
extern "C" int fsync(int file) {
  // Only folders are refused, and only while the flag is set; a plain file is still synced. The
  // system call is made directly because a call to fsync by name would land in this function again
  // and never end.
  struct stat status;
  const bool is_folder = fstat(file, &status) == 0 && S_ISDIR(status.st_mode);
  if (!is_folder || !is_on_network) return static_cast<int>(syscall(SYS_fsync, file));
  errno = EINVAL;
  return -1;
}
// Unlike fsync above, this refuses every call while the flag is set, whatever the descriptor
// stands for.
extern "C" int flock(int file, int operation) {
  if (!is_on_network) return static_cast<int>(syscall(SYS_flock, file, operation));
  errno = ENOLCK;
  return -1;
}

namespace {

using namespace zub::filesystem;
namespace fs = std::filesystem;
using zub::test::ReadText;
using zub::test::WriteText;
using When = SavedFolder::When;

constexpr uint32_t kRead = FileAccess::kGenericRead;
// Includes the right to read, so that Contents can check a file through the same handle that wrote
// it.
constexpr uint32_t kWrite = FileAccess::kGenericRead | FileAccess::kGenericWrite;

// Reads at most 100 bytes from the start, so longer files are cut. The status is ignored: a read
// that reports no bytes gives an empty string.
std::string Contents(File& file) {
  std::string text(100, 0);
  uint32_t read = 0;
  file.Read(text.data(), 100, 0, &read);
  text.resize(read);
  return text;
}

// Also checks that a write is reported as all or nothing: on success every byte counts, on failure
// the count is 0, even when the host took a part of them before it ran out of room.
X_STATUS Write(File& file, std::string_view text, uint64_t offset = 0) {
  uint32_t written = 0;
  const X_STATUS status =
      file.Write(text.data(), static_cast<uint32_t>(text.size()), offset, &written);
  EXPECT_EQ(written, XSucceeded(status) ? text.size() : 0);
  return status;
}

// A game folder, a package of saved games and the partitions, mounted as the runtime does it.
class MountedFolders : public testing::Test {
 protected:
  // The mount path of the null device is the beginning of the game's path, so a lookup has to tell
  // the two apart. "d:" is a link to a link: "d:\data" becomes "game:\data" and then
  // "\Device\Harddisk0\Partition1\data". The file "secret" lies beside the mounted folders and is
  // what a path that climbs too far would find.
  MountedFolders() {
    fs::create_directories("game/Data/Maps");
    fs::create_directories("save");
    WriteText("game/Data/Maps/Level.bin", "level");
    WriteText("secret", "secret");
    Add(std::make_unique<HostPathDevice>("\\Device\\Harddisk0\\Partition1", "game"));
    Add(std::make_unique<NullDevice>("\\Device\\Harddisk0"));
    MountSave();
    vfs.RegisterSymbolicLink("game:", "\\Device\\Harddisk0\\Partition1");
    vfs.RegisterSymbolicLink("d:", "game:\\");
    vfs.RegisterSymbolicLink("save:", "\\Device\\Content\\1\\");
  }

  // A function of its own because ASSERT_TRUE returns without a value, which a constructor does
  // not allow. If Initialize fails, only this function is left and the device is not added.
  void Add(std::unique_ptr<Device> device) {
    ASSERT_TRUE(device->Initialize());
    vfs.AddDevice(std::move(device));
  }
  // Takes whatever "saves" holds at this moment. Two mounts made without changing it share one set
  // of unfinished changes; a test that wants a separate one has to replace "saves" first.
  void MountSave(std::string_view path = "\\Device\\Content\\1\\") {
    Add(std::make_unique<HostPathDevice>(path, saves));
  }

  // Closes the former file before it opens the next, so a test that needs both must move the old
  // one out of "file" first.
  X_STATUS Open(std::string_view path, uint32_t access = kRead,
                FileDisposition disposition = FileDisposition::kOpen) {
    file.reset();
    return vfs.OpenFile(nullptr, path, disposition, access, false, false, &file, &action);
  }

  // Each call gives an independent object over the same three places on the disk, with no
  // knowledge of what another one has open.
  static std::shared_ptr<SavedFolder> NewSaves() {
    return std::make_shared<SavedFolder>(SavedFolder::Places{"save", "header", "backup"});
  }

  // The order of these members matters: they are destroyed from the last to the first, so the open
  // file goes before the file system, and both before the test's own hold on the saved folder.
  std::shared_ptr<SavedFolder> saves = NewSaves();
  VirtualFileSystem vfs;
  std::unique_ptr<File> file;
  FileAction action{};
};

TEST_F(MountedFolders, PathsFindTheirFile) {
  for (const char* path :
       {"game:\\Data\\Maps\\Level.bin", "GAME:\\data\\MAPS\\level.BIN", "d:\\data/maps/level.bin",
        "\\??\\game:\\Data\\.\\Maps\\Level.bin", "game:\\..\\..\\Data\\Maps\\x\\..\\Level.bin",
        "\\Device\\Harddisk0\\Partition1\\Data\\Maps\\Level.bin"}) {
    // Letters of either case, both kinds of slash and "." are accepted. A ".." at the root stays
    // at the root, and "x\.." cancels out although there is no folder x.
    const auto entry = vfs.ResolvePath(path);
    ASSERT_TRUE(entry) << path;
    EXPECT_EQ(entry->GetInfo().size, 5u);
    // The 5 bytes of "level" are rounded up to one block of 4096.
    EXPECT_EQ(entry->GetInfo().allocation_size, 4096u);
  }
  const auto root = vfs.ResolvePath("save:");
  ASSERT_TRUE(root);
  EXPECT_EQ(root->absolute_path(), "\\Device\\Content\\1\\");
  EXPECT_TRUE(root->IsDirectory());
  const auto maps = vfs.ResolvePath("game:\\data\\Maps");
  // The folder is called "Data" on the host, but the path keeps the letters that were asked for.
  EXPECT_EQ(maps->absolute_path(), "\\Device\\Harddisk0\\Partition1\\data\\Maps");
  EXPECT_EQ(maps->name(), "Maps");
  // With an entry as the first argument the path is taken relative to it. The last argument may be
  // null when nobody asks what was done.
  ASSERT_EQ(vfs.OpenFile(maps.get(), "level.bin", FileDisposition::kOpen, kRead, false, true, &file,
                         nullptr),
            X_STATUS_SUCCESS);
  EXPECT_EQ(Contents(*file), "level");
}

TEST_F(MountedFolders, NoPathLeavesItsDevice) {
  using namespace std::string_view_literals;
  // Since ".." stops at the root, "game:\..\secret" means game/secret, which does not exist. The
  // sv literals keep the zero byte and what follows it; as a plain C string that name would end at
  // "Level.bin" and be found. "\Device\Content\10" begins with the same characters as the mounted
  // "\Device\Content\1" but is another folder, and the last path treats a file as if it were a
  // folder.
  for (const std::string_view path :
       {"game:\\..\\secret"sv, "game:\\Data\\..\\..\\..\\secret"sv, "game:/../secret"sv,
        "save:\\..\\game\\Data"sv, "\\Device\\Harddisk0\\Partition1\\..\\..\\secret"sv,
        "game:\\Data\\Maps\\Level.bin\0.txt"sv, "game:\\caf\xE9"sv, "gam\xFF:\\x"sv, ""sv, "\\"sv,
        "nowhere:\\x"sv, "\\Device\\Content\\10\\x"sv, "game:\\Data\\Maps\\Level.bin\\x"sv}) {
    EXPECT_FALSE(vfs.ResolvePath(path)) << path;
    EXPECT_TRUE(XFailed(Open(path))) << path;
  }
  // Far longer than a host name may be, and opened so that it would be created: the host's refusal
  // has to come back as a status.
  const std::string long_name(100'000, 'a');
  EXPECT_TRUE(XFailed(Open("save:\\" + long_name, kWrite, FileDisposition::kOpenIf)));
}

TEST_F(MountedFolders, LinksEndEvenInACircle) {
  // "a:\file" turns into "b:\x\file", then "a:\x\file", then "b:\x\x\file", longer with every
  // round, so the search has to give up by itself. A lookup of the link alone follows one step
  // only.
  vfs.RegisterSymbolicLink("a:", "b:\\x");
  vfs.RegisterSymbolicLink("b:", "a:");
  EXPECT_FALSE(vfs.ResolvePath("a:\\file"));
  std::string target;
  EXPECT_TRUE(vfs.LookupSymbolicLink("A:", &target));
  EXPECT_EQ(target, "b:\\x");
  EXPECT_TRUE(vfs.UnregisterSymbolicLink("a:"));
  EXPECT_FALSE(vfs.UnregisterSymbolicLink("a:"));
  EXPECT_FALSE(vfs.LookupSymbolicLink("a:", &target));
}

TEST_F(MountedFolders, OpenFilesOutliveTheirMount) {
  WriteText("save/file", "text");
  ASSERT_EQ(Open("save:\\file"), X_STATUS_SUCCESS);
  // The mount is found in other letters and without its final backslash. After that the link
  // "save:" still exists but leads to no device, hence a path that is not found instead of a
  // missing file.
  EXPECT_TRUE(vfs.UnregisterDevice("\\device\\content\\1"));
  EXPECT_FALSE(vfs.UnregisterDevice("\\Device\\Content\\1\\"));
  EXPECT_EQ(Contents(*file), "text");
  EXPECT_EQ(Open("save:\\file"), X_STATUS_OBJECT_PATH_NOT_FOUND);
}

TEST_F(MountedFolders, DispositionsDecide) {
  using enum FileDisposition;
  // One row for each way to open. Where the status is a failure, the action and the contents are
  // not looked at. The rows are opened for writing, which is why even kOpen is denied for the
  // game's file.
  const struct {
    FileDisposition disposition;
    const char* path;
    X_STATUS status;
    FileAction action;
    const char* contents;
  } cases[] = {
      {kOpen, "save:\\old", X_STATUS_SUCCESS, FileAction::kOpened, "old"},
      {kOpenIf, "save:\\old", X_STATUS_SUCCESS, FileAction::kOpened, "old"},
      {kCreate, "save:\\OLD", X_STATUS_OBJECT_NAME_COLLISION, {}, ""},
      {kSupersede, "save:\\old", X_STATUS_SUCCESS, FileAction::kSuperseded, ""},
      {kOverwrite, "save:\\old", X_STATUS_SUCCESS, FileAction::kOverwritten, ""},
      {kOverwriteIf, "save:\\old", X_STATUS_SUCCESS, FileAction::kOverwritten, ""},
      {kOpen, "save:\\new", X_STATUS_NO_SUCH_FILE, {}, ""},
      {kOverwrite, "save:\\new", X_STATUS_NO_SUCH_FILE, {}, ""},
      {kSupersede, "save:\\new", X_STATUS_SUCCESS, FileAction::kCreated, ""},
      {kCreate, "save:\\new", X_STATUS_SUCCESS, FileAction::kCreated, ""},
      {kOpenIf, "save:\\new", X_STATUS_SUCCESS, FileAction::kCreated, ""},
      {kOverwriteIf, "save:\\new", X_STATUS_SUCCESS, FileAction::kCreated, ""},
      {kCreate, "save:\\x\\new", X_STATUS_OBJECT_PATH_NOT_FOUND, {}, ""},
      {kOverwrite, "save:\\", X_STATUS_FILE_IS_A_DIRECTORY, {}, ""},
      {kCreate, "game:\\new", X_STATUS_ACCESS_DENIED, {}, ""},
      {kOverwrite, "game:\\Data\\Maps\\Level.bin", X_STATUS_ACCESS_DENIED, {}, ""},
      {kOpen, "game:\\Data\\Maps\\Level.bin", X_STATUS_ACCESS_DENIED, {}, ""},
      {FileDisposition{6}, "save:\\old", X_STATUS_INVALID_PARAMETER, {}, ""},
  };
  for (const auto& c : cases) {
    // Each row starts from the same disk: no file open, "old" with its text and no "new". The file
    // is closed first, so that the host's files are not replaced under an open handle.
    file.reset();
    WriteText("save/old", "old");
    fs::remove("save/new");
    ASSERT_EQ(Open(c.path, kWrite, c.disposition), c.status)
        << c.path << static_cast<int>(c.disposition);
    if (!file) continue;
    EXPECT_EQ(action, c.action);
    EXPECT_EQ(Contents(*file), c.contents);
  }
  file.reset();
  // Of the two flags, the first asks for a folder and the second refuses one: "old" fails with the
  // first, "Data" with the second. With the first flag kCreate makes a folder instead of a file.
  EXPECT_EQ(vfs.OpenFile(nullptr, "save:\\old", FileDisposition::kOpen, kRead, true, false, &file,
                         nullptr),
            X_STATUS_NOT_A_DIRECTORY);
  EXPECT_EQ(vfs.OpenFile(nullptr, "game:\\Data", FileDisposition::kOpen, kRead, false, true, &file,
                         nullptr),
            X_STATUS_FILE_IS_A_DIRECTORY);
  ASSERT_EQ(vfs.OpenFile(nullptr, "save:\\folder", FileDisposition::kCreate, kRead, true, false,
                         &file, nullptr),
            X_STATUS_SUCCESS);
  EXPECT_TRUE(fs::is_directory("save/folder"));
}

TEST_F(MountedFolders, SavesCountFromTheirCommitOn) {
  WriteText("save/file", "old text");
  ASSERT_EQ(Open("save:\\file", kWrite, FileDisposition::kOverwrite), X_STATUS_SUCCESS);
  EXPECT_EQ(Write(*file, "new"), X_STATUS_SUCCESS);
  // Everybody inside sees the new one.
  EXPECT_EQ(vfs.ResolvePath("save:\\file")->GetInfo().size, 3u);
  // One child: the old contents, kept for the case that the save is not finished, must not show up
  // in the guest's folder.
  EXPECT_EQ(vfs.ResolvePath("save:")->ListChildren().size(), 1u);
  std::unique_ptr<File> second;
  ASSERT_EQ(vfs.OpenFile(nullptr, "save:\\FILE", FileDisposition::kOpen, kWrite, false, false,
                         &second, nullptr),
            X_STATUS_SUCCESS);
  EXPECT_EQ(Contents(*second), "new");
  EXPECT_EQ(Write(*second, "er", 3), X_STATUS_SUCCESS);
  // From here on "newer" is what counts. The later "NE" is seen through both handles as "NEwer",
  // but End finds it uncommitted and takes the file back to "newer". After End a handle may no
  // longer write.
  EXPECT_TRUE(saves->Commit(When::kAsked));
  EXPECT_EQ(Write(*second, "NE"), X_STATUS_SUCCESS);
  EXPECT_EQ(Contents(*file), "NEwer");
  saves->End();
  EXPECT_EQ(ReadText("save/file"), "newer");
  EXPECT_EQ(Write(*second, "NE"), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(ReadText("save/file"), "newer");
}

// Leaving without any clean-up is what a crash looks like to the disk.
TEST_F(MountedFolders, ACrashLeavesTheOldFiles) {
  WriteText("save/old", "old");
  WriteText("save/empty", "");
  WriteText("header", "header");
  EXPECT_EXIT(
      {
        for (const char* path : {"save:\\old", "save:\\new", "save:\\empty"}) {
          // This runs in a child process, whose exit code tells what happened: 1 if a file did not
          // open, 2 if another object could recover too early or the text was not on the disk, 0
          // if all went as expected.
          if (XFailed(Open(path, kWrite, FileDisposition::kOverwriteIf))) _Exit(1);
          Write(*file, "half");
          // Gives up the handle without closing it. Otherwise the next Open would close it, and
          // the files would not all be open when the process ends.
          file.release();
        }
        // Another copy that still saves is left alone.
        _Exit(!NewSaves()->Recover(0) && ReadText("save/new") == "half" ? 0 : 2);
      },
      testing::ExitedWithCode(0), "");
  // The child is gone now, so its save can be undone: "old" gets its text back, "new" disappears
  // and "empty" stays, since it existed before. That makes two files, with no backup left over.
  EXPECT_TRUE(NewSaves()->Recover());
  EXPECT_EQ(ReadText("save/old"), "old");
  EXPECT_TRUE(fs::exists("save/empty"));
  EXPECT_EQ(std::distance(fs::directory_iterator("save"), {}), 2);
  EXPECT_EQ(ReadText("header"), "header");
  EXPECT_FALSE(fs::exists("backup"));
}

TEST_F(MountedFolders, ACrashOfAnotherRunLeavesNothingInTheNextSave) {
  WriteText("save/file", "old");
  EXPECT_EXIT(
      {
        Open("save:\\file", kWrite, FileDisposition::kOverwrite);
        Write(*file, "half");
        _Exit(0);
      },
      testing::ExitedWithCode(0), "");
  // Nobody calls Recover here. The first change of the new save has to undo the leftovers itself;
  // if it did not, the commit below would make "half" final.
  ASSERT_EQ(Open("save:\\other", kWrite, FileDisposition::kCreate), X_STATUS_SUCCESS);
  EXPECT_TRUE(saves->Commit(When::kAsked));
  EXPECT_EQ(ReadText("save/file"), "old");
}

TEST_F(MountedFolders, ASaveThatNeverBeganLeavesRoomForTheNext) {
  const SavedFolder::Places places = {"user/type/save", "user/headers/save", "backup"};
  SavedFolder refused(places);
  SavedFolder::Writer writer;
  // The callback reports a failure, so nothing was saved. A folder left at the destination would
  // look like a save, hence the check that none exists. The parent folders "user/type" and
  // "user/headers" are not there at the start either.
  EXPECT_TRUE(XFailed(refused.Fill(writer, [](const fs::path&) { return false; })));
  refused.End();
  SavedFolder next(places);
  EXPECT_TRUE(next.Recover());
  EXPECT_FALSE(fs::exists("user/type/save"));
  EXPECT_EQ(next.MakeAnew(writer, "header"), X_STATUS_SUCCESS);
  EXPECT_TRUE(next.Commit(When::kAsked));
}

TEST_F(MountedFolders, AGuestThatIsCutOffLeavesNoHalfSave) {
  ASSERT_EQ(Open("save:\\file", kWrite, FileDisposition::kCreate), X_STATUS_SUCCESS);
  // The moment of the write lies somewhere between these two readings. Therefore "before + 999" is
  // surely less than 1000 ms after it and "after + 1000" is surely enough, however slow the
  // machine is. kBetweenSaves is not content with such a short pause.
  const uint64_t before = zub::thread::TickCountMillis();
  EXPECT_EQ(Write(*file, "NEW"), X_STATUS_SUCCESS);
  const uint64_t after = zub::thread::TickCountMillis();
  EXPECT_FALSE(saves->Commit(When::kAfterPause, before + 999));
  EXPECT_FALSE(saves->Commit(When::kBetweenSaves, before + 1000));
  EXPECT_TRUE(saves->Commit(When::kAfterPause, after + 1000));
  EXPECT_EQ(Write(*file, "half"), X_STATUS_SUCCESS);
  // It went on for a moment.
  EXPECT_FALSE(saves->Commit(When::kAfterPause, before - 1));
  EXPECT_FALSE(saves->Commit(When::kBetweenSaves, before - 1));
  saves->End();
  EXPECT_EQ(ReadText("save/file"), "NEW");
}

TEST_F(MountedFolders, AFolderMountedTwiceHasOneSetOfFiles) {
  ASSERT_EQ(Open("save:\\file", kWrite, FileDisposition::kCreate), X_STATUS_SUCCESS);
  EXPECT_EQ(Write(*file, "first"), X_STATUS_SUCCESS);
  // The second device gets the same SavedFolder, so it must see "first" before any commit and add
  // to it at offset 5. With separate bookkeeping each mount would keep its own idea of the old
  // contents.
  MountSave("\\Device\\Content\\2\\");
  std::unique_ptr<File> second;
  ASSERT_EQ(vfs.OpenFile(nullptr, "\\Device\\Content\\2\\file", FileDisposition::kOpen, kWrite,
                         false, false, &second, nullptr),
            X_STATUS_SUCCESS);
  EXPECT_EQ(Write(*second, " second", 5), X_STATUS_SUCCESS);
  file.reset();
  second.reset();
  EXPECT_EQ(ReadText("save/file"), "first second");
}

// Changes only the soft limit, which a process may raise again up to the hard one. RLIM_INFINITY
// therefore means "as much as the hard limit allows".
void Limit(__rlimit_resource resource, rlim_t value) {
  rlimit limit;
  getrlimit(resource, &limit);
  limit.rlim_cur = std::min(value, limit.rlim_max);
  setrlimit(resource, &limit);
}

// The host takes no more bytes than this for a file.
void LimitFileSize(rlim_t size) {
  // By default this signal ends the process when a file would grow past the limit. Ignored, it
  // lets the write fail with an error that can be tested.
  std::signal(SIGXFSZ, SIG_IGN);
  Limit(RLIMIT_FSIZE, size);
}

// Until the guest has done something about what did not fit.
TEST_F(MountedFolders, AFullDiskKeepsTheOldSave) {
  const struct {
    const char* remedy;
    std::function<void()> apply;
    // What the host file holds at the end, and also the verdict: with "old" the second commit has
    // to fail as well, with other texts it has to succeed.
    const char* saved;
  } cases[] = {
      {"none", [] {}, "old"},
      {"less written", [&] { Write(*file, "cont", 4); }, "new cont"},
      {"written again", [&] { Write(*file, "cont", 4), Write(*file, "ents", 8); }, "new contents"},
      {"cut off", [&] { file->SetLength(3); }, "new"},
      {"deleted", [&] { file->entry()->Delete(); }, ""},
  };
  for (const auto& [remedy, apply, saved] : cases) {
    SCOPED_TRACE(remedy);
    // The SavedFolder of the round before has been ended and takes no more writes, so each round
    // needs a new one. The old device must leave its path before the new one is mounted there.
    saves = NewSaves();
    vfs.UnregisterDevice("\\Device\\Content\\1");
    MountSave();
    WriteText("save/file", "old");
    ASSERT_EQ(Open("save:\\file", kWrite, FileDisposition::kOverwrite), X_STATUS_SUCCESS);
    // "new " takes 4 bytes and fits. "contents" from offset 4 would end at 12, past the limit of
    // 5. The later offset of 2^63 does not fit in a signed 64-bit number and is a wrong argument,
    // not a full disk.
    LimitFileSize(5);
    EXPECT_EQ(Write(*file, "new "), X_STATUS_SUCCESS);
    EXPECT_EQ(Write(*file, "contents", 4), X_STATUS_DISK_FULL);
    EXPECT_EQ(file->Flush(), X_STATUS_DISK_FULL);
    EXPECT_EQ(Write(*file, "nowhere", uint64_t{1} << 63), X_STATUS_INVALID_PARAMETER);
    LimitFileSize(RLIM_INFINITY);
    // The host has room again, yet the commit is refused: the guest's text is still incomplete.
    // Only what the remedy does afterwards can change that.
    EXPECT_FALSE(saves->Commit(When::kAsked));
    apply();
    EXPECT_EQ(saves->Commit(When::kAsked), std::string_view(saved) != "old");
    saves->End();
    EXPECT_EQ(ReadText("save/file"), saved);
  }
}

// Once it is over, later ones count again: with the file as it was, or as the guest goes on with
// it.
TEST_F(MountedFolders, AFullDiskSpoilsOneSaveOnly) {
  for (const bool goes_on : {false, true}) {
    SCOPED_TRACE(goes_on);
    WriteText("save/file", "old");
    ASSERT_EQ(Open("save:\\file", kWrite, FileDisposition::kOverwrite), X_STATUS_SUCCESS);
    EXPECT_EQ(Write(*file, "half"), X_STATUS_SUCCESS);
    LimitFileSize(4);
    EXPECT_EQ(Write(*file, "of it", 4), X_STATUS_DISK_FULL);
    LimitFileSize(RLIM_INFINITY);
    // Moved away so that Open does not close it; the spoiled file has to stay open while another
    // one is saved.
    const std::unique_ptr<File> spoiled = std::move(file);
    ASSERT_EQ(Open("save:\\other", kWrite, FileDisposition::kOverwriteIf), X_STATUS_SUCCESS);
    EXPECT_FALSE(saves->Commit(When::kAsked));
    // A time 6000 ms ahead stands for a long silence. Even that does not commit a save with a
    // refused write in it, and the guest's own request afterwards is still answered with a
    // failure.
    EXPECT_FALSE(saves->Commit(When::kBetweenSaves, zub::thread::TickCountMillis() + 6000));
    EXPECT_FALSE(saves->Commit(When::kAsked));

    EXPECT_EQ(Write(*file, "new"), X_STATUS_SUCCESS);
    EXPECT_EQ(goes_on ? Write(*spoiled, "HA") : X_STATUS_SUCCESS, X_STATUS_SUCCESS);
    EXPECT_TRUE(saves->Commit(When::kAsked));
    // "HA" over "half" gives "HAlf", while over "old" it would give "HAd". So a guest that goes on
    // continues from its own text, and one that does not finds the old text again.
    EXPECT_EQ(Contents(*spoiled), goes_on ? "HAlf" : "old");
    EXPECT_EQ(ReadText("save/file"), goes_on ? "HAlf" : "old");
    EXPECT_EQ(ReadText("save/other"), "new");
  }
}

TEST_F(MountedFolders, ALaterSaveUnderAnotherNameHidesNoRefusal) {
  WriteText("save/file", "old");
  // Two writers stand for two sources of changes in one folder. Each has to learn of its own
  // refusals, and only of those.
  SavedFolder::Writer refused, later;
  std::shared_ptr<SavedFolder::OpenFile> open;
  ASSERT_EQ(saves->Open(saves->root() / "file", &open), X_STATUS_SUCCESS);
  uint32_t written = 0;
  EXPECT_EQ(saves->Write(refused, *open, "new", 3, 0, &written), X_STATUS_SUCCESS);
  // Twice the capacity of the disk cannot fit, whatever is free at the moment.
  EXPECT_EQ(saves->SetLength(refused, *open, 2 * fs::space(".").capacity), X_STATUS_DISK_FULL);
  EXPECT_FALSE(saves->Commit(When::kBetweenSaves, zub::thread::TickCountMillis() + 6000));

  EXPECT_EQ(saves->CreateFolder(later, saves->root() / "folder"), X_STATUS_SUCCESS);
  EXPECT_TRUE(saves->CommitChangesOf(later));
  EXPECT_EQ(ReadText("save/file"), "old");
  // The success of the other writer must not swallow the failure of this one. It is told once; the
  // second call succeeds because nothing is pending any more.
  EXPECT_FALSE(saves->CommitChangesOf(refused));
  EXPECT_TRUE(saves->CommitChangesOf(refused)) << "it has heard of it";
}

TEST_F(MountedFolders, AGuestMayDoWithoutWhatItWasRefused) {
  // The sanitizer opens a pipe for each type that it has not seen, which the limit below refuses.
  WriteText("save/other", "old");
  ASSERT_EQ(Open("save:\\other", kWrite), X_STATUS_SUCCESS);
  ASSERT_EQ(file->entry()->Delete(), X_STATUS_SUCCESS);
  ASSERT_TRUE(saves->Commit(When::kAsked));

  WriteText("save/file", "old");
  ASSERT_EQ(Open("save:\\file", kWrite), X_STATUS_SUCCESS);
  // Files that are open stay open, but no new descriptor can be had, so the old contents cannot be
  // set aside. The limit is lifted before the checks, since ReadText itself has to open a file.
  Limit(RLIMIT_NOFILE, 0);
  const X_STATUS without_backup = file->entry()->Delete();
  Limit(RLIMIT_NOFILE, RLIM_INFINITY);
  EXPECT_EQ(without_backup, X_STATUS_DISK_FULL);
  EXPECT_EQ(ReadText("save/file"), "old");
  // The refused deletion changed nothing, so there is nothing half done to hold against the guest.
  // A refused SetLength is different: the guest may have stopped in the middle, and only its next
  // successful write shows that it goes on.
  EXPECT_TRUE(saves->Commit(When::kAsked));
  EXPECT_EQ(file->SetLength(2 * fs::space(".").capacity), X_STATUS_DISK_FULL);
  EXPECT_FALSE(saves->Commit(When::kAsked)) << "it may have given up";
  EXPECT_EQ(Write(*file, "new"), X_STATUS_SUCCESS);
  EXPECT_TRUE(saves->Commit(When::kAsked));
  saves->End();
  EXPECT_EQ(ReadText("save/file"), "new");
}

// Two objects stand for two copies of the program.
TEST_F(MountedFolders, ASaveBelongsToOneCopyOfTheProgram) {
  WriteText("save/file", "old");
  // The declarations take effect from left to right: "first" keeps the fixture's object, then the
  // member is replaced and "second" shares the new one. The mount below therefore belongs to the
  // second copy.
  const std::shared_ptr<SavedFolder> first = saves, second = saves = NewSaves();
  MountSave("\\Device\\Content\\2\\");
  std::unique_ptr<File> theirs;
  ASSERT_EQ(vfs.OpenFile(nullptr, "\\Device\\Content\\2\\file", FileDisposition::kOpen, kWrite,
                         false, false, &theirs, nullptr),
            X_STATUS_SUCCESS);
  ASSERT_EQ(Open("save:\\file", kWrite), X_STATUS_SUCCESS);
  EXPECT_EQ(Write(*file, "NEW"), X_STATUS_SUCCESS);

  // Started in another thread because it has to block: the first copy has an unfinished save.
  // Still waiting after 100 ms, it may go on once the first has committed, and it then writes
  // behind "NEW".
  auto waiting = std::async(std::launch::async, [&] { return Write(*theirs, "er", 3); });
  EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
  EXPECT_TRUE(first->Commit(When::kAsked));
  EXPECT_EQ(waiting.get(), X_STATUS_SUCCESS);
  EXPECT_EQ(Contents(*theirs), "NEWer");
  // The second copy never committed its "er", so only the text of the first copy remains.
  second->End();
  EXPECT_EQ(ReadText("save/file"), "NEW");
}

// A save that has not begun, and one that the host has cut short.
TEST_F(MountedFolders, NobodyWaitsForASaveThatDoesNotGoOn) {
  for (const bool is_begun : {false, true}) {
    SCOPED_TRACE(is_begun);
    if (is_begun) {
      WriteText("save/file", "old");
      ASSERT_EQ(Open("save:\\file", kWrite), X_STATUS_SUCCESS);
      EXPECT_EQ(Write(*file, "half"), X_STATUS_SUCCESS);
      LimitFileSize(4);
      EXPECT_EQ(Write(*file, "of it", 4), X_STATUS_DISK_FULL);
      LimitFileSize(RLIM_INFINITY);
    } else {
      SavedFolder::Writer writer;
      EXPECT_EQ(saves->MakeAnew(writer, "header"), X_STATUS_SUCCESS);
    }
    // Plays the part of the regular check between saves, with a clock that is always 6000 ms
    // ahead, as if the guest had been silent that long.
    const auto commit = [&] {
      return saves->Commit(When::kBetweenSaves, zub::thread::TickCountMillis() + 6000);
    };
    EXPECT_FALSE(commit());
    // Another copy wants the folder and waits until it gets it. Meanwhile the loop keeps calling
    // the check, as it is this call that has to let go of a save that does not proceed.
    auto waiting = std::async(std::launch::async, [] { return NewSaves()->Recover(); });
    while (waiting.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) commit();
    EXPECT_TRUE(waiting.get());
    // What had not begun loses nothing by the interruption and can still be committed. The
    // half-written file was given up, so the guest has to be told that its save failed.
    EXPECT_EQ(saves->Commit(When::kAsked), !is_begun);
  }
  EXPECT_EQ(ReadText("save/file"), "old");
  EXPECT_EQ(Contents(*file), "old");
}

TEST_F(MountedFolders, ADiskOfTheNetworkTakesSaves) {
  // Set before the first write, so the whole save runs without locks and without synced folders.
  // Both errors have to be taken as the nature of the disk, not as a failed save.
  is_on_network = true;
  ASSERT_EQ(Open("save:\\file", kWrite, FileDisposition::kCreate), X_STATUS_SUCCESS);
  EXPECT_EQ(Write(*file, "new"), X_STATUS_SUCCESS);
  EXPECT_TRUE(saves->Commit(When::kAsked));
  EXPECT_TRUE(NewSaves()->Recover());
  EXPECT_EQ(ReadText("save/file"), "new");
}

TEST_F(MountedFolders, NoFileIsLongerThanItsDisk) {
  ASSERT_EQ(Open("save:\\long", kWrite, FileDisposition::kCreate), X_STATUS_SUCCESS);
  EXPECT_EQ(file->SetLength(1000), X_STATUS_SUCCESS);
  // Some hosts would accept such a length without reserving room for it, so the size of the disk
  // has to be considered. After both refusals the length is still 1000.
  const uint64_t too_much = 2 * fs::space(".").capacity;
  EXPECT_EQ(file->SetLength(too_much), X_STATUS_DISK_FULL);
  EXPECT_EQ(Write(*file, "nowhere", too_much), X_STATUS_INVALID_PARAMETER);
  EXPECT_EQ(file->entry()->GetInfo().size, 1000u);
}

TEST_F(MountedFolders, WhoOpenedForReadingCannotWrite) {
  WriteText("save/file", "old");
  ASSERT_EQ(Open("save:\\file"), X_STATUS_SUCCESS);
  // The folder could be written, so it is the right given at opening that decides.
  EXPECT_EQ(Write(*file, "new"), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(file->SetLength(0), X_STATUS_ACCESS_DENIED);
}

TEST_F(MountedFolders, ReadsTellTheEnd) {
  ASSERT_EQ(Open("game:\\Data\\Maps\\Level.bin"), X_STATUS_SUCCESS);
  char buffer[16];
  uint32_t read = 99;
  // Of 16 bytes wanted from offset 3 only 2 exist, which is a success. Exactly at the end, at 5,
  // the same request fails and sets the count to 0, while a request for no bytes succeeds even
  // there.
  EXPECT_EQ(file->Read(buffer, 16, 3, &read), X_STATUS_SUCCESS);
  EXPECT_EQ(read, 2u);
  EXPECT_EQ(file->Read(buffer, 16, 5, &read), X_STATUS_END_OF_FILE);
  EXPECT_EQ(read, 0u);
  EXPECT_EQ(file->Read(buffer, 0, 5, &read), X_STATUS_SUCCESS);
}

TEST_F(MountedFolders, MapsFilesWithTheRightsOfTheirDevice) {
  using Mode = zub::memory::MappedMemory::Mode;
  WriteText("game/Data/level", "text");
  const auto entry = vfs.ResolvePath("game:\\data\\LEVEL");
  // A length of 0 maps the whole file, here 4 bytes. Writing is refused because the game's device
  // is only for reading.
  const auto mapped = entry->OpenMapped(Mode::kRead, 0, 0);
  ASSERT_TRUE(mapped);
  EXPECT_EQ(std::string(mapped->data(), mapped->data() + mapped->size()), "text");
  EXPECT_FALSE(entry->OpenMapped(Mode::kReadWrite, 0, 0));
}

TEST_F(MountedFolders, RenamesAndDeletes) {
  WriteText("save/file", "text");
  WriteText("save/other", "other");
  fs::create_directory("save/folder");
  ASSERT_EQ(Open("save:\\file", kWrite), X_STATUS_SUCCESS);
  Write(*file, "T");
  Entry* entry = file->entry();
  // "OTHER" collides with "other" since letters of either case are the same name. "FILE" would
  // collide only with the file itself, so this one is allowed.
  EXPECT_EQ(entry->RenameTo("OTHER"), X_STATUS_OBJECT_NAME_COLLISION);
  EXPECT_EQ(entry->RenameTo("FILE"), X_STATUS_SUCCESS);
  // A leading backslash starts at the root of the device, where ".." leads no further: the file
  // lands in save/escaped, not outside.
  EXPECT_EQ(entry->RenameTo("\\..\\..\\escaped"), X_STATUS_SUCCESS);
  EXPECT_EQ(ReadText("save/escaped"), "Text");
  EXPECT_EQ(entry->RenameTo(vfs.DevicePathOf("save:\\folder\\new")), X_STATUS_SUCCESS);
  EXPECT_EQ(entry->absolute_path(), "\\Device\\Content\\1\\folder\\new");
  Write(*file, "t");
  EXPECT_EQ(vfs.ResolvePath("save:\\folder")->RenameTo("moved"), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(vfs.ResolvePath("save:\\folder")->Delete(), X_STATUS_DIRECTORY_NOT_EMPTY);
  file.reset();
  EXPECT_EQ(ReadText("save/folder/new"), "text");
  EXPECT_EQ(vfs.ResolvePath("save:\\other")->RenameTo("closed"), X_STATUS_SUCCESS);
  EXPECT_EQ(ReadText("save/closed"), "other");

  ASSERT_EQ(Open("save:\\folder\\new", kWrite), X_STATUS_SUCCESS);
  // The name is gone from the folder, but the handle can still write and read until it is closed,
  // and closing must not bring the file back.
  EXPECT_EQ(file->entry()->Delete(), X_STATUS_SUCCESS);
  EXPECT_EQ(Write(*file, "gone"), X_STATUS_SUCCESS);
  EXPECT_EQ(Contents(*file), "gone");
  file.reset();
  EXPECT_TRUE(fs::is_empty("save/folder"));
  EXPECT_EQ(vfs.ResolvePath("game:\\Data")->Delete(), X_STATUS_ACCESS_DENIED);
  EXPECT_EQ(vfs.ResolvePath("game:\\Data")->RenameTo("x"), X_STATUS_ACCESS_DENIED);
}

TEST_F(MountedFolders, EveryHandleStaysWithItsFile) {
  WriteText("save/file", "text");
  fs::create_directory("save/folder");
  ASSERT_EQ(Open("save:\\file", kWrite), X_STATUS_SUCCESS);
  const std::unique_ptr<File> first = std::move(file);
  ASSERT_EQ(Open("save:\\file", kWrite), X_STATUS_SUCCESS);
  EXPECT_EQ(first->entry()->RenameTo("\\folder\\moved"), X_STATUS_SUCCESS);
  // A stranger of 12 bytes takes the old name. The second handle has to follow its own file of 4
  // bytes to the new place instead of looking the old path up again. "again" has no backslash, so
  // the file stays in the folder it was moved to.
  WriteText("save/file", "another file");
  EXPECT_EQ(file->entry()->GetInfo().size, 4u);
  EXPECT_EQ(file->entry()->RenameTo("again"), X_STATUS_SUCCESS);
  EXPECT_EQ(ReadText("save/folder/again"), "text");

  EXPECT_EQ(first->entry()->Delete(), X_STATUS_SUCCESS);
  // After the deletion a stranger lies at the last path. "er" at offset 4 makes 6 bytes in the
  // deleted file, which both handles see. A second deletion has to fail, or it would remove the
  // stranger.
  WriteText("save/folder/again", "another file");
  EXPECT_EQ(Write(*first, "er", 4), X_STATUS_SUCCESS);
  for (const File* handle : {first.get(), file.get()}) {
    EXPECT_EQ(handle->entry()->GetInfo().size, 6u);
    EXPECT_TRUE(XFailed(handle->entry()->Delete()));
  }
  EXPECT_EQ(ReadText("save/folder/again"), "another file");
}

TEST_F(MountedFolders, NamesMayComeBackInOtherLetters) {
  // The same name comes and goes three times, in different letters and with no call of Commit in
  // between. Each kCreate succeeds only if the deletion of the round before has freed the name in
  // every spelling.
  for (const char* name : {"save:\\file", "save:\\FILE", "save:\\File"}) {
    ASSERT_EQ(Open(name, kWrite, FileDisposition::kCreate), X_STATUS_SUCCESS);
    EXPECT_EQ(Write(*file, "old"), X_STATUS_SUCCESS);
    ASSERT_EQ(Open(name, kWrite), X_STATUS_SUCCESS);
    EXPECT_EQ(Write(*file, "new"), X_STATUS_SUCCESS);
    EXPECT_EQ(file->entry()->RenameTo("other"), X_STATUS_SUCCESS);
    EXPECT_EQ(file->entry()->RenameTo("OTHER"), X_STATUS_SUCCESS);
    ASSERT_EQ(Open("save:\\Other", kWrite), X_STATUS_SUCCESS);
    EXPECT_EQ(Write(*file, "er", 3), X_STATUS_SUCCESS);
    file.reset();
    EXPECT_EQ(ReadText("save/OTHER"), "newer");
    // One file only: the renames must not leave another spelling of the name behind.
    EXPECT_EQ(std::distance(fs::directory_iterator("save"), {}), 1);
    EXPECT_EQ(vfs.ResolvePath("save:\\other")->Delete(), X_STATUS_SUCCESS);
  }
}

TEST_F(MountedFolders, ListsInOrderOfNames) {
  for (const char* name : {"b.txt", "A.txt", "c.dat"}) WriteText(fs::path("save") / name, name);
  const auto folder = vfs.ResolvePath("save:");
  std::string names;
  uint64_t index = 0;
  const WildcardPattern pattern("*.TXT");
  // The index carries the position from one call to the next. "c.dat" vanishes from the host
  // during the walk, which must not disturb it. Each file holds its own name, hence the size of 5.
  while (const auto child = folder->NextMatchingChild(pattern, &index)) {
    names.append(child->name()).append(" ");
    EXPECT_EQ(child->GetInfo().size, 5u);
    fs::remove("save/c.dat");
  }
  EXPECT_EQ(names, "A.txt b.txt ");
}

TEST_F(MountedFolders, ChangesOnTheHostAreSeen) {
  // This failed lookup must not be remembered, as the file appears on the host right afterwards,
  // without the file system being told.
  EXPECT_FALSE(vfs.ResolvePath("save:\\late"));
  WriteText("save/Late", "x");
  EXPECT_TRUE(vfs.ResolvePath("save:\\late"));
  fs::remove("save/Late");
  EXPECT_FALSE(vfs.ResolvePath("save:\\late"));
}

TEST_F(MountedFolders, AHostWithoutDescriptorsHidesFilesForAMomentOnly) {
  // With a time in the past the folder looks unchanged between the two lookups. If the failed
  // attempt were kept as an empty listing for that time, the second lookup would fail too.
  fs::last_write_time("game", fs::file_time_type::clock::now() - std::chrono::hours(1));
  Limit(RLIMIT_NOFILE, 0);
  EXPECT_FALSE(vfs.ResolvePath("game:\\Data"));
  Limit(RLIMIT_NOFILE, RLIM_INFINITY);
  EXPECT_TRUE(vfs.ResolvePath("game:\\Data"));
}

TEST_F(MountedFolders, RawPartitionsReadAsZeros) {
  ASSERT_EQ(Open("\\Device\\Harddisk0\\Cache0", kWrite, FileDisposition::kOverwrite),
            X_STATUS_SUCCESS);
  // The write is accepted even at an offset of 1 GiB but leaves no trace: reads give zeros as far
  // as they are asked. Nothing can be opened below such a partition, and the device lists no
  // children.
  EXPECT_EQ(Write(*file, "text", 1 << 30), X_STATUS_SUCCESS);
  EXPECT_EQ(Contents(*file), std::string(100, 0));
  EXPECT_EQ(Open("\\Device\\Harddisk0\\Cache0\\file"), X_STATUS_NO_SUCH_FILE);
  EXPECT_TRUE(vfs.ResolvePath("\\Device\\Harddisk0")->ListChildren().empty());
}

TEST(WildcardPattern, Matches) {
  // "*.*" also takes names without a dot, and "?" needs exactly one character. In "aXbXbc" the
  // first b is followed by X, so the matcher has to move on to the second b before c fits.
  const struct {
    const char* pattern;
    const char* name;
    bool matches;
  } cases[] = {{"*", "", true},
               {"*.*", "name", true},
               {"*.sav", "GAME.SAV", true},
               {"*.sav", "game.sav2", false},
               {"g?me", "Game", true},
               {"g?me", "gme", false},
               {"a*b*c", "aXbXbc", true},
               {"a*b*c", "aXbXb", false},
               {"", "", true},
               {"", "a", false},
               {"exact", "EXACT", true}};
  for (const auto& c : cases) {
    EXPECT_EQ(WildcardPattern(c.pattern).Matches(c.name), c.matches) << c.pattern << " " << c.name;
  }
  // A pattern made from nothing accepts every name, unlike the empty string above, which accepts
  // only the empty name.
  EXPECT_TRUE(WildcardPattern().Matches("anything"));
  // There is no b in the name, so this cannot match. A matcher that tries every way to share 5000
  // letters among 500 stars would practically never end.
  std::string stars;
  for (int i = 0; i < 500; ++i) stars += "*a";
  EXPECT_FALSE(WildcardPattern(stars + "b").Matches(std::string(5000, 'a')));
}

}  // namespace
