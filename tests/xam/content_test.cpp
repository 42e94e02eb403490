// Saved games and other content, as the title sees them and as they lie on the host.

#include <signal.h>
#include <sys/resource.h>

#include <thread>

#include "container_writer.h"
#include "eventually.h"
#include "text_files.h"
#include "xam_fixture.h"

namespace zub::test {
namespace {

namespace fs = std::filesystem;
using system::xam::XCONTENT_DATA;
using system::xam::XCONTENT_RECORD;

constexpr uint32_t kCreateNew = 1, kCreateAlways = 2, kOpen = 3, kOpenAlways = 4, kTruncate = 5;
constexpr uint32_t kCreated = 1, kOpened = 2;  // what became of the package
const fs::path kSaves = "user/B100001122334455/5A550002/00000001";
const fs::path kHeaders = "user/B100001122334455/5A550002/Headers/00000001";

// The iterator throws if the folder is absent, so it has to exist by then. The entry "locks" lies
// beside the backups without being one.
std::vector<fs::path> Backups() {
  std::vector<fs::path> backups;
  for (const fs::path& path : fs::directory_iterator("user/Unfinished")) {
    if (path.filename() != "locks") backups.push_back(path);
  }
  return backups;
}

struct Saver : ConsoleWithTitle {
  // The package appears to the title as a drive called root, so different roots let several
  // packages be open at once, or one package twice.
  uint32_t Open(std::string_view name, uint32_t creation, const char* root = "save") {
    return CallHere("XamContentCreate", 0, NewText(root), NewContent(name), creation, disposition);
  }
  uint32_t Close(const char* root = "save") { return CallHere("XamContentClose", NewText(root)); }
  uint32_t Delete(std::string_view name) {
    return CallHere("XamContentDelete", 0, NewContent(name));
  }
  void Save(std::string_view name, std::string_view contents) {
    EXPECT_EQ(Open(name, kCreateAlways), 0);
    EXPECT_EQ(WriteFile("save:\\data", contents), 0);
    EXPECT_EQ(Close(), 0);
  }
  // Tells two absences apart: "no package" when the open fails for whatever reason, and "none",
  // from ReadFile, when the package opens but has no such file. It mounts the package as "save",
  // so that root must be free.
  std::string Load(std::string_view name) {
    if (Open(name, kOpen)) return "no package";
    const std::string contents = ReadFile("save:\\data");
    Close();
    return contents;
  }
  // Fetches one item per call and stops at the first nonzero result, so an error ends the list
  // just as its real end does.
  std::vector<std::string> List(uint32_t type = 1, uint32_t device = 0) {
    const uint32_t handle = NewWords({0});
    EXPECT_EQ(CallHere("XamContentCreateEnumerator", 0, device, type, 0, 1, kNull, handle), 0);
    const auto item = New<XCONTENT_DATA>();
    std::vector<std::string> names;
    while (!CallHere("XamEnumerate", WordAt(handle), 0, item)) names.emplace_back(item->FileName());
    return names;
  }
  system::xam::ContentPackageStore& store() { return *kernel_state->content_packages(); }

  const uint32_t disposition = NewWords({0});
};

// Each row starts from an empty store, because the row before deleted its package. Slot, SLOT and
// slot must mean one package, and save and SAVE one root, so the row also checks that case is
// ignored.
TEST(Content, IsCreatedOrOpenedAsTheFlagsSay) {
  const struct {
    uint32_t creation;
    bool exists;
    uint32_t result, disposition;
    const char* data;
  } kCases[] = {
      {kCreateNew, false, 0, kCreated, "none"},
      {kCreateNew, true, X_ERROR_ALREADY_EXISTS, 0, "old"},
      {kCreateAlways, false, 0, kCreated, "none"},
      {kCreateAlways, true, 0, kCreated, "none"},
      {kOpen, false, X_ERROR_PATH_NOT_FOUND, 0, "no package"},
      {0x10 | kOpen, true, 0, kOpened, "old"},
      {kOpenAlways, false, 0, kCreated, "none"},
      {kOpenAlways, true, 0, kOpened, "old"},
      {kTruncate, false, X_ERROR_PATH_NOT_FOUND, 0, "no package"},
      {kTruncate, true, 0, kCreated, "none"},
      {6, true, X_ERROR_INVALID_PARAMETER, 0, "old"},
  };
  Saver saver;
  for (const auto& [creation, exists, result, disposition, data] : kCases) {
    SCOPED_TRACE(testing::Message() << creation << " " << exists);
    if (exists) saver.Save("Slot", "old");
    EXPECT_EQ(saver.Open("SLOT", creation), result);
    // In the rows with an existing package, Save has just left 1 (kCreated) in this word. The 0
    // expected after a failure therefore shows that a failed call clears it.
    EXPECT_EQ(saver.WordAt(saver.disposition), disposition);
    // A failed open must not leave the root mounted, so there is nothing to close.
    EXPECT_EQ(saver.Close("SAVE"), result ? X_ERROR_FILE_NOT_FOUND : X_ERROR_SUCCESS);
    EXPECT_EQ(saver.Load("slot"), data);
    // The package is there if it was saved beforehand or the open made one. For example, kOpen
    // without a package fails and leaves nothing to delete, while kOpenAlways creates one.
    EXPECT_EQ(saver.Delete("slot"), exists || !result ? X_ERROR_SUCCESS : X_ERROR_FILE_NOT_FOUND);
    EXPECT_THAT(saver.List(), IsEmpty());
  }
  EXPECT_THAT(Backups(), IsEmpty());
}

XAM_TEST_ON(Saver, Content, LiesWhereItsRecordSays) {
  const std::string longest(42, 'n');
  Save(longest, "bytes");
  EXPECT_EQ(ReadText(kSaves / longest / "data"), "bytes");
  const std::string header = ReadText(kHeaders / (longest + ".header"));
  // The expected header adds up to 8 + 256 + 42 + 14 + 8 = 328 bytes, the size that the damaged
  // header below also has.
  EXPECT_EQ(header, std::string("\0\0\0\1\0\0\0\1", 8) + std::string(256, 0) + longest +
                        std::string(14, 0) + std::string("\x5A\x55\0\2\0\0\0\0", 8));

  EXPECT_EQ(Call("XamContentCreate", 0, NewText("a"), NewContent("map", 2), 1, 0, 0, 0), 0);
  // Content of type 2 goes to the folder of user zero, although the saves of type 1 above went to
  // the profile's own.
  EXPECT_TRUE(fs::exists("user/0000000000000000/5A550002/00000002/map"));
  const auto record = New<XCONTENT_RECORD>();
  *record = {.data = *NewContent("theirs"), .xuid = 0x77, .title_id = 0x99};
  // The internal call takes user and title from the record, not from the running title, so 0x77
  // and 0x99 become the folder names.
  EXPECT_EQ(Call("XamContentCreateInternal", NewText("b"), record, 1, 0, 0, 0, 0, 0), 0);
  EXPECT_TRUE(fs::exists("user/0000000000000077/00000099/Headers/00000001/theirs.header"));
  EXPECT_EQ(store().ForceDeletePackage(kXuid, *record), 0);
  EXPECT_EQ(Call("XamContentDeleteInternal", record, kNull), X_ERROR_FILE_NOT_FOUND);

  // Three headers that differ from what the store writes: four bytes too many, one byte too few,
  // and the right size with nothing but 0xFF in it.
  for (const auto& [name, bytes] : {std::pair("long", header + "more"),
                                    {"short", header.substr(1)},
                                    {"damaged", std::string(328, '\xFF')}}) {
    fs::create_directory(kSaves / name);
    WriteText(kHeaders / (name + std::string(".header")), bytes);
  }
  fs::create_directory(kSaves / "bare");
  // A header that is too short, or absent as for "bare", hides the package, while surplus or
  // senseless bytes don't. The names come from the folders: the header of "long" still contains
  // the name of 42 letters.
  EXPECT_THAT(List(), ElementsAre("damaged", "long", longest));
  // Device 1 has the content, device 2 exists but has none, and device 3 is refused when the
  // enumerator is created.
  EXPECT_THAT(List(2, 1), ElementsAre("map"));
  EXPECT_THAT(List(1, 2), IsEmpty());
  EXPECT_EQ(Call("XamContentCreateEnumerator", 0, 3, 1, 0, 1, kNull, disposition),
            X_E_INVALID_ARGUMENT);
}

XAM_TEST_ON(Saver, Content, HasNoNameThatLeavesItsFolder) {
  Save("kept", "bytes");
  for (const char* name : {"", ".", "..", "../Headers", "a/b", "/tmp", "a\\b", "c:", "\n"}) {
    EXPECT_EQ(Open(name, kCreateAlways), X_ERROR_INVALID_PARAMETER) << name;
    // Opening reports a bad name as a package that doesn't exist, whereas creating, deleting and
    // setting a thumbnail report a bad parameter.
    EXPECT_EQ(Open(name, kOpen), X_ERROR_PATH_NOT_FOUND) << name;
    EXPECT_EQ(Delete(name), X_ERROR_INVALID_PARAMETER) << name;
    EXPECT_EQ(Call("XamContentSetThumbnail", 0, NewContent(name), disposition, 4, kNull),
              X_ERROR_INVALID_PARAMETER);
  }
  // The root "game" is taken by the title itself. The refusal has to come before kCreateAlways
  // empties the package, which the last line checks by loading it.
  EXPECT_EQ(Open("kept", kCreateAlways, "game"), X_ERROR_ALREADY_EXISTS);
  // Closing works on roots of packages alone, so the title can't unmount its own files this way.
  EXPECT_EQ(Close("game"), X_ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(Load("kept"), "bytes");
}

XAM_TEST_ON(Saver, Content, ThatIsOpenIsKeptAndClosesWithItsFiles) {
  Save("slot", "old");
  ASSERT_EQ(Open("slot", kOpen), 0);
  EXPECT_EQ(Open("other", kOpenAlways, "SAVE"), X_ERROR_ALREADY_EXISTS);
  // Opening a package a second time is allowed elsewhere, but emptying it while it is open would
  // pull the files from under the first root.
  EXPECT_EQ(Open("slot", kCreateAlways, "second"), X_ERROR_ACCESS_DENIED);
  const auto record = New<XCONTENT_RECORD>();
  *record = {.data = *NewContent("slot"), .title_id = kTitleId};
  EXPECT_EQ(Call("XamContentDeleteInternal", record, kNull), X_ERROR_ACCESS_DENIED);
  EXPECT_EQ(store().PackageHostFolder("save"), fs::absolute(kSaves / "slot"));

  const uint32_t handles = NewWords({0, 0}), status = NewWords({0, 0});
  // The first handle is to a file in the package, the second to one outside it. Closing the
  // package must take the first and spare the second.
  Call("NtCreateFile", handles, 0x40100000, NewAttributes("save:\\data"), status, 0, 0, 0, 5, 0x60);
  Call("NtOpenFile", handles + 4, 0x80100000, NewAttributes("game:\\title.xex"), status, 0x60);
  EXPECT_EQ(Call("NtWriteFile", WordAt(handles), 0, 0, 0, status, NewText("new"), 3, kNull), 0);
  EXPECT_EQ(Close(), 0);
  EXPECT_FALSE(kernel_state->object_table()->ObjectRefForHandle(WordAt(handles)));
  EXPECT_TRUE(kernel_state->object_table()->ObjectRefForHandle(WordAt(handles + 4)));
  // Until the title closes it, the handle is nobody else's.
  const uint32_t next = NewWords({0});
  // The comma operator makes the call first and then yields the handle it stored.
  const auto create_event = [&] { return Call("NtCreateEvent", next, kNull, 0, 0), WordAt(next); };
  // If the number were given out again at once, the title's late NtClose would close the new event
  // instead. After that NtClose the number is free, and the next event gets it.
  EXPECT_NE(create_event(), WordAt(handles));
  EXPECT_EQ(Call("NtClose", WordAt(handles)), 0);
  EXPECT_EQ(create_event(), WordAt(handles));
  // The root is gone, so the file can't be found, yet the bytes written through the forcibly
  // closed handle are in the package.
  EXPECT_EQ(ReadFile("save:\\data"), "none");
  EXPECT_EQ(Load("slot"), "new");
}

// Laid out as the title sees it, with big-endian fields: 4 + 4 + 8 + 8 + 28 * 2 = 80 bytes.
struct ContentDevice {
  be_u32 id;
  be_u32 type;
  be_u64 total_bytes;
  be_u64 free_bytes;
  be_u16 name[28];
};

XAM_TEST_ON(Saver, Content, RequestsAreCompletedLater) {
  const uint32_t root = NewText("save");
  auto request = NewRequest();
  EXPECT_EQ(Call("XamContentCreateEx", 0, root, NewContent("a"), 1, disposition, 0, 0, 0, request),
            X_ERROR_IO_PENDING);
  *At<char>(root) = 'X';
  // The text of the root was changed after the call returned, but the package must still be
  // mounted as "save", so the call has to take its own copy. The last word is 1, the same as
  // kCreated.
  EXPECT_THAT(Outcome(request), ElementsAre(0, 0, 1));
  EXPECT_EQ(Close(), 0);
  request = NewRequest();
  Call("XamContentCreate", 0, root, NewContent("b"), kOpen, disposition, 0, request);
  EXPECT_THAT(Outcome(request),
              ElementsAre(X_ERROR_PATH_NOT_FOUND, HResultOf(X_ERROR_PATH_NOT_FOUND), 0));

  const uint32_t size = NewWords({0}), enumerator = NewWords({0});
  Call("XamContentCreateDeviceEnumerator", 0, 0, 3, size, enumerator);
  const auto devices = New<std::array<ContentDevice, 3>>();
  request = NewRequest();
  EXPECT_EQ(Call("XamEnumerate", WordAt(enumerator), 0, devices, sizeof(*devices), size, request),
            X_ERROR_IO_PENDING);
  // The title may close the enumerator while its request is still pending; the request has to
  // deliver its items all the same.
  Call("NtClose", WordAt(enumerator));
  EXPECT_THAT(Outcome(request), ElementsAre(0, 0, 2));
  // The size is that of the whole buffer, 3 * 80 = 240 bytes, although two devices filled just 160
  // of them.
  EXPECT_EQ(WordAt(size), sizeof(*devices));
  const auto& [hard_disk, disc_drive, none] = *devices;
  EXPECT_EQ(kernel::ReadWideText(hard_disk.name), "Dummy HDD");
  EXPECT_EQ(disc_drive.id, 2);
  EXPECT_EQ(disc_drive.type, 4);
  EXPECT_EQ(disc_drive.total_bytes, 7ull << 30);
  EXPECT_EQ(disc_drive.free_bytes, 0);

  constexpr uint32_t kNoDevice = 3;
  const auto device = New<ContentDevice>();
  EXPECT_EQ(Call("XamContentGetDeviceData", kNoDevice, device), X_ERROR_DEVICE_NOT_CONNECTED);
  EXPECT_EQ(Call("XamContentGetDeviceData", 1, device), 0);
  EXPECT_EQ(device->id, 1);
  EXPECT_EQ(device->type, 1);
  const auto name = New<be_u16>(20);
  // "Dummy HDD" has nine characters and needs a tenth place for the closing zero.
  EXPECT_EQ(Call("XamContentGetDeviceName", 1, name, 9), X_ERROR_INSUFFICIENT_BUFFER);
  EXPECT_EQ(Call("XamContentGetDeviceName", 1, name, 10), 0);
  EXPECT_EQ(kernel::ReadWideText(name.get()), kernel::ReadWideText(device->name));
  EXPECT_EQ(Call("XamContentGetDeviceState", kNoDevice, request), X_ERROR_IO_PENDING);
  // The first word says merely that the request failed; the reason is in the second.
  EXPECT_THAT(Outcome(request),
              ElementsAre(X_ERROR_FUNCTION_FAILED, X_ERROR_DEVICE_NOT_CONNECTED, 0));
}

XAM_TEST_ON(Saver, Content, HasAThumbnailAndACreator) {
  const auto content = NewContent("slot");
  const uint32_t size = NewWords({9}), out = NewWords({7, 7, 7});
  EXPECT_EQ(Call("XamContentGetCreator", 0, content, out, out + 4, kNull), X_ERROR_PATH_NOT_FOUND);
  EXPECT_EQ(Call("XamContentGetThumbnail", 0, content, out, size, kNull), X_ERROR_FILE_NOT_FOUND);
  // A thumbnail can be set before its package exists. It doesn't make the package exist: it isn't
  // listed, kOpen fails with 3 (path not found) and kCreateNew succeeds, keeping the thumbnail.
  EXPECT_EQ(Call("XamContentSetThumbnail", 0, content, NewText("abcd"), 4, kNull), 0);
  EXPECT_THAT(List(), IsEmpty());
  EXPECT_EQ(Open("slot", kOpen), 3);
  EXPECT_EQ(Open("slot", kCreateNew), 0);
  EXPECT_EQ(Close(), 0);
  EXPECT_THAT(List(), ElementsAre("slot"));
  EXPECT_EQ(Call("XamContentGetCreator", 0, content, out, out + 4, kNull), 0);
  EXPECT_EQ(WordAt(out), true);
  EXPECT_EQ(*At<be_u64>(out + 4), kXuid);
  EXPECT_EQ(Call("XamContentGetThumbnail", 0, content, out, size, kNull),
            X_ERROR_INSUFFICIENT_BUFFER);
  // The size word is input and output: the refused call stores the 4 bytes needed there, and with
  // that the next call succeeds.
  EXPECT_EQ(WordAt(size), 4);
  EXPECT_EQ(Call("XamContentGetThumbnail", 0, content, out, size, kNull), 0);
  // The letters "abcd" read as one big-endian word.
  EXPECT_EQ(WordAt(out), 0x61626364);
}

XAM_TEST_ON(Saver, Content, IsInstalledFromAContainer) {
  const std::string large(5 << 20, 'x');
  // The entry ending in a backslash is a folder, and the file of 5 MiB lies inside it. The empty
  // file covers a length of zero.
  WriteText("maps", MakeStfsContainer(u"Maps", {{"a\\", ""}, {"a\\b", large}, {"empty", ""}}));
  EXPECT_EQ(store().InstallPackageFile("maps"), 0);
  const auto records = store().ListPackages(0, 2, kTitleId);
  ASSERT_EQ(records.size(), 1);
  EXPECT_EQ(kernel::ReadWideText(records[0].data.display_name), "Maps");

  WriteText("maps", MakeStfsContainer(u"", {{"../../escaped", "x"}}));
  // The result doesn't matter here, only where the file went. From the package folder,
  // user/0000000000000000/5A550002/00000002/maps, two steps up lead to 5A550002, where "escaped"
  // would appear.
  store().InstallPackageFile("maps");
  EXPECT_FALSE(fs::exists("user/0000000000000000/5A550002/escaped"));
  WriteText("maps", "no container");
  EXPECT_EQ(store().InstallPackageFile("maps"), X_ERROR_ACCESS_DENIED);
  EXPECT_EQ(store().InstallPackageFile("missing"), X_ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(store().OpenPackage("maps", kXuid, records[0]), 0);
  // The later attempts under the same file name have left the first package intact. Comparing with
  // == keeps a failure from printing 5 MiB.
  EXPECT_TRUE(ReadFile("maps:\\a\\b") == large);
}

// Leaves four packages open, each with a change behind its last close or flush.
void BeginSaves(Saver& saver) {
  for (const char* name : {"replaced", "changed", "flushed"}) saver.Save(name, "old");
  for (const auto& [name, creation] : {std::pair("replaced", kCreateAlways),
                                       {"changed", kOpen},
                                       {"flushed", kCreateAlways},
                                       {"first", kCreateNew}}) {
    // Each package gets its own name as root, so that all four stay open together.
    saver.Open(name, creation, name);
  }
  saver.WriteFile("flushed:\\data", "flushed");
  // The flush makes "flushed" the state to return to; the "new" written next comes after it and is
  // not covered.
  saver.CallHere("XamContentFlush", saver.NewText("flushed"));
  for (const std::string name : {"replaced", "changed", "flushed", "first"}) {
    saver.WriteFile(name + ":\\data", "new");
  }
}

TEST(Saves, AreNotCommittedByWhoeverReadsThemMeanwhile) {
  const auto crash = [] {
    Saver saver;
    saver.Save("slot", "old");
    saver.Open("slot", kOpen);
    // Both roots show the same files, so the reader sees the unfinished "half". Closing the reader
    // must not commit it, because the writer's root is still open.
    saver.Open("slot", kOpen, "reader");
    saver.WriteFile("save:\\data", "half");
    const std::string read = saver.ReadFile("reader:\\data");
    const uint32_t result = saver.Close("reader");
    // SIGKILL runs no destructors, so nothing can be tidied up on the way out. SIGTERM stands for
    // a failed check in the child, whose own expectations the parent wouldn't see.
    raise(result || read != "half" ? SIGTERM : SIGKILL);
  };
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGKILL), "");
  // The half-written save is undone when a new console starts on the same folder.
  EXPECT_EQ(Saver().Load("slot"), "old");
}

// Constructing a Saver after the crash does the recovery. What was saved or flushed comes back,
// while "first" had no earlier state and so disappears altogether.
void ExpectSavesTakenBack() {
  Saver saver;
  EXPECT_THAT(saver.List(), ElementsAre("changed", "flushed", "replaced"));
  EXPECT_EQ(saver.Load("replaced"), "old");
  EXPECT_EQ(saver.Load("changed"), "old");
  EXPECT_EQ(saver.Load("flushed"), "flushed");
  EXPECT_EQ(saver.Load("first"), "no package");
}

TEST(Saves, DoNotCountAfterACrash) {
  const auto crash = [] {
    Saver saver;
    BeginSaves(saver);
    raise(SIGKILL);
  };
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGKILL), "");
  ExpectSavesTakenBack();
}

// Never closed or flushed, and neither is one of its files.
std::unique_ptr<filesystem::File> SaveAndKeepOpen(Saver& saver) {
  saver.Open("slot", kCreateAlways);
  saver.WriteFile("save:\\data", "closed");
  std::unique_ptr<filesystem::File> file;
  // Goes to the file system directly to get a file object that outlives the call; the caller holds
  // it, so the file is still open when the title ends.
  saver.file_system.OpenFile(nullptr, "save:\\open", filesystem::FileDisposition::kCreate,
                             filesystem::FileAccess::kGenericWrite, false, true, &file, nullptr);
  uint32_t written;
  file->Write("open", 4, 0, &written);
  return file;
}

void ExpectOpenPackageSaved() {
  Saver saver;
  // The temporary writes nothing, so what it loads was already kept. "open" is then read on the
  // host, which works because the package is no longer in use.
  EXPECT_EQ(saver.Load("slot"), "closed");
  EXPECT_EQ(ReadText(kSaves / "slot/open"), "open");
}

TEST(Saves, ThatWereLeftAloneForAWhileSurviveACrash) {
  const auto crash = [] {
    Saver saver;
    saver.Save("emptied", "old");
    saver.Open("emptied", kCreateAlways, "other");
    const auto file = SaveAndKeepOpen(saver);
    // Waits until the store has committed "slot" without being asked. The backup that remains is
    // that of "emptied": a package emptied by kCreateAlways and not yet refilled is not taken for
    // a finished save, however long it is left alone.
    Eventually([] { return Backups().size() == 1; });
    uint32_t written;
    file->Write("HA", 2, 0, &written);
    // Flushing one file doesn't commit the package. After the crash the file must read "open"
    // again, not "HAen".
    file->Flush();
    saver.WriteFile("save:\\data", "half of the next save");
    raise(SIGKILL);
  };
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGKILL), "");
  ExpectOpenPackageSaved();
  EXPECT_EQ(Saver().Load("emptied"), "old");
}

TEST(Saves, CountWhenTheTitleEndsItselfRightAfterThem) {
  {
    Saver saver;
    const auto file = SaveAndKeepOpen(saver);
    saver.Save("cleared", "old");
    saver.Open("cleared", kOpen, "other");
    // Emptied by deleting its file, the package counts as saved that way, in contrast to one that
    // kCreateAlways emptied and nobody filled.
    EXPECT_EQ(saver.file_system.ResolvePath("other:\\data")->Delete(), 0);
    saver.Run([&] { saver.Call("XamLoaderTerminateTitle"); });
  }
  ExpectOpenPackageSaved();
  EXPECT_TRUE(fs::is_empty(kSaves / "cleared"));
  // Clears the first round's results, so that the second way out has to produce them itself.
  fs::remove_all("user");
  const auto leave = [] {
    Saver saver;
    const auto file = SaveAndKeepOpen(saver);
    // This call ends the process with code 0, so the destructors of the Saver and the open file
    // don't run and can't be what commits the save.
    saver.CallHere("HalReturnToFirmware", 1);
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "");
  ExpectOpenPackageSaved();
}

TEST(Saves, OfOtherThreadsAreFinishedWhenTheTitleEndsItself) {
  {
    Saver saver;
    saver.Save("slot", "old");
    saver.Open("slot", kOpen);
    saver.WriteFile("save:\\data", "new");
    // Writes 300 ms later, when the other thread has already asked for the end. The end has to
    // wait for this write, or "more" would be lost.
    const auto other = saver.Start([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
      saver.WriteFile("save:\\more", "new");
    });
    const auto last = saver.Start([&] { saver.Call("XamLoaderTerminateTitle"); });
    // The player doesn't wait, and closes the window.
    Eventually([&] { return saver.store().IsFinishingSaves(); });
    // Ending the title from outside must not cut short the saves that are being finished.
    saver.kernel_state->TerminateTitle();
  }
  EXPECT_EQ(ReadText(kSaves / "slot/data") + ReadText(kSaves / "slot/more"), "newnew");
}

// Those that were whole when it was cut off, and no others.
TEST(Saves, CountWhenTheProcessLeavesBecauseAThreadHangs) {
  const auto leave = [] {
    Saver saver;
    saver.Save("changed", "old");
    saver.Open("changed", kOpen, "changed");
    const auto file = SaveAndKeepOpen(saver);
    // Leaves "slot" unchanged for more than a second, so it passes for whole. The write after the
    // pause makes "changed" unfinished again, and it goes back to "old".
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    saver.WriteFile("changed:\\data", "half");
    std::atomic<bool> hangs = false;
    const auto thread = saver.Start([&] {
      hangs = true;
      std::this_thread::sleep_for(std::chrono::minutes(1));
    });
    // Makes sure that the thread is already running its minute-long sleep when the title is told
    // to end, so that the process has to leave without it.
    Eventually([&] { return hangs.load(); });
    saver.kernel_state->TerminateTitle();
  };
  EXPECT_EXIT(leave(), testing::ExitedWithCode(0), "did not end");
  ExpectOpenPackageSaved();
  EXPECT_EQ(ReadText(kSaves / "changed/data"), "old");
}

TEST(Saves, StayBehindTheLinkThatThePlayerMade) {
  Saver saver;
  fs::create_directory("elsewhere");
  fs::create_directories(kSaves);
  // The target has to be absolute: a relative one would be looked up from the folder that contains
  // the link.
  fs::create_directory_symlink(fs::absolute("elsewhere"), kSaves / "slot");
  saver.Save("slot", "old");
  // Deleting removes the contents but has to keep the link, or the next save would create a plain
  // folder here and "elsewhere" would stay empty.
  EXPECT_EQ(saver.Delete("slot"), 0);
  EXPECT_EQ(saver.Load("slot"), "no package");
  saver.Save("slot", "new");
  EXPECT_EQ(ReadText("elsewhere/data"), "new");
}

TEST(Saves, LeaveTheBackupAloneWhenADeletedFileIsWritten) {
  Saver saver;
  saver.Save("slot", "old");
  saver.Open("slot", kOpen);
  const auto entry = saver.file_system.ResolvePath("save:\\data");
  std::unique_ptr<filesystem::File> file;
  ASSERT_EQ(entry->Open(filesystem::FileAccess::kGenericWrite, &file), 0);
  EXPECT_EQ(entry->Delete(), 0);
  uint32_t written;
  // The file was opened before it was deleted and can still be written. If the backup were the
  // same file under another name, this write would change it too.
  EXPECT_EQ(file->Write("new", 3, 0, &written), 0);
  EXPECT_EQ(ReadText(Backups().at(0) / "files/data"), "old");
}

// Limits the size of each file this process writes, which imitates a full disk. Unless SIGXFSZ is
// ignored, exceeding the limit kills the process instead of failing the write. The hard limit
// stays unlimited, so the soft one can be raised again.
void LeaveRoom(rlim_t bytes) {
  signal(SIGXFSZ, SIG_IGN);
  const rlimit limit = {bytes, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &limit);
}

TEST(Saves, CountAgainOnceWhatDidNotFitIsWrittenAnew) {
  Saver saver;
  const std::string large(2000, 'x');
  saver.Open("slot", kCreateNew);
  LeaveRoom(1000);
  // 2000 bytes against a limit of 1000. The status is checked after the limit is lifted, so that
  // the test's own output isn't limited.
  const X_STATUS without_room = saver.WriteFile("save:\\data", large);
  LeaveRoom(RLIM_INFINITY);
  EXPECT_EQ(without_room, X_STATUS_DISK_FULL);
  EXPECT_EQ(saver.WriteFile("save:\\other", "fits"), 0);
  // Another file that fits doesn't make up for "data", which is still incomplete. Writing "data"
  // again in full does, and then the package closes without an error.
  EXPECT_EQ(saver.CallHere("XamContentFlush", saver.NewText("save")), X_ERROR_DISK_FULL);
  EXPECT_EQ(saver.WriteFile("save:\\data", large), 0);
  EXPECT_EQ(saver.Close(), 0);
  EXPECT_EQ(saver.Load("slot"), large);
}

TEST(Saves, CountWithoutANewFileThatWasRefused) {
  Saver saver;
  saver.Save("slot", "old");
  saver.Open("slot", kOpen);
  EXPECT_EQ(saver.WriteFile("save:\\first", "1"), 0);
  rlimit files;
  getrlimit(RLIMIT_NOFILE, &files);
  const rlimit none = {0, files.rlim_max};
  // With a soft limit of 0 no new file can be opened, while those already open keep working. The
  // old limit returns before anything is checked.
  setrlimit(RLIMIT_NOFILE, &none);
  const X_STATUS refused = saver.WriteFile("save:\\refused", "x");
  setrlimit(RLIMIT_NOFILE, &files);
  EXPECT_EQ(refused, X_STATUS_UNSUCCESSFUL);
  EXPECT_EQ(saver.WriteFile("save:\\second", "2"), 0);
  // The refused file was never begun, so no file in the package is incomplete and the others
  // count.
  EXPECT_EQ(saver.Close(), 0);
  EXPECT_EQ(ReadText(kSaves / "slot/first") + ReadText(kSaves / "slot/second"), "12");
}

XAM_TEST_ON(Saver, Saves, KeepAFileThatCouldNotComeBack) {
  Save("slot", "old");
  Open("slot", kOpen);
  // Deletes the way a title does, by setting a flag on an open handle, and returns the status of
  // that step.
  const auto delete_file = [&] {
    const uint32_t handle = NewWords({0}), status = NewWords({0, 0}), yes = NewText("\1");
    Call("NtOpenFile", handle, 0x40110000, NewAttributes("save:\\data"), status, 0x60);
    const uint32_t result = Call("NtSetInformationFile", WordAt(handle), status, yes, 1, 13);
    Call("NtClose", WordAt(handle));
    return result;
  };
  // There is no place for a backup.
  fs::remove_all("user/Unfinished");
  // A plain file in place of the folder keeps the store from creating anything below it. Without a
  // backup the old save couldn't be restored, so the deletion is refused and the file stays.
  WriteText("user/Unfinished", "");
  EXPECT_EQ(delete_file(), X_STATUS_DISK_FULL);
  EXPECT_EQ(ReadFile("save:\\data"), "old");
  fs::remove("user/Unfinished");
  // The same deletion succeeds as soon as the obstacle is gone, so the store makes the missing
  // folder itself.
  EXPECT_EQ(delete_file(), 0);
  EXPECT_EQ(ReadFile("save:\\data"), "none");
  EXPECT_EQ(Close(), 0);
}

TEST(Saves, ThatDoNotFitSaySoAndLoseNothing) {
  Saver saver;
  saver.Save("slot", "old");
  LeaveRoom(1000);
  // The items of a braced list are evaluated from left to right, so the open, the write and the
  // close happen in that order.
  const Words results = {saver.Open("slot", kCreateAlways),
                         saver.WriteFile("save:\\data", std::string(2000, 'x')), saver.Close()};
  LeaveRoom(0);
  // With no room at all the open is refused before the old contents are touched. Loading and
  // deleting still work, as neither depends on room.
  const uint32_t without_room = saver.Open("slot", kCreateAlways);
  const std::string loaded = saver.Load("slot");
  const uint32_t deleted = saver.Delete("slot");
  LeaveRoom(RLIM_INFINITY);

  EXPECT_THAT(results, ElementsAre(0, X_STATUS_DISK_FULL, X_ERROR_DISK_FULL));
  EXPECT_EQ(without_room, X_ERROR_ACCESS_DENIED);
  EXPECT_EQ(loaded, "old");
  EXPECT_EQ(deleted, 0);
}

TEST(Saves, CountWithoutClosingUnlessTheTitleEndsInTheMiddle) {
  {
    Saver saver;
    BeginSaves(saver);
    saver.Save("emptied", "old");
    saver.Open("emptied", kCreateAlways);
    // Gives the other packages more than a second without changes before the end. "replaced" is
    // written once more after it and so counts as caught in the middle: it returns to "old", not
    // to the "new" from before the pause.
    std::this_thread::sleep_for(std::chrono::milliseconds(1100));
    saver.WriteFile("replaced:\\more", "begun");
  }
  Saver saver;
  EXPECT_EQ(saver.Load("first"), "new");
  EXPECT_EQ(saver.Load("changed"), "new");
  EXPECT_EQ(saver.Load("replaced"), "old");
  // Time alone doesn't make an emptied package a save.
  EXPECT_EQ(saver.Load("emptied"), "old");
}

}  // namespace
}  // namespace zub::test
