/*
 * Keeps the best score and one screenshot as content packages on the hard disk. Writing creates a
 * package under the root "save", writes one file by a path on that root and closes it; reading
 * lists the packages and opens them in turn. They share the root, so one is closed before the next
 * is opened.
 */
#include "engine/saves.h"

#include <span>

#include "engine/common.h"
#include "engine/files.h"

namespace sample {

struct Content {
  be_u32 device;
  be_u32 type;
  be_u16 display_name[128];
  char file_name[42];
};
// 4 + 4 + 256 + 42 bytes make 306, which the alignment of 4 rounds up to 308.
static_assert(sizeof(Content) == 308);

namespace {

constexpr char kRoot[] = "save";
constexpr char kScorePath[] = "save:\\best.dat";
constexpr char kScreenshotPath[] = "save:\\screenshot.ppm";
constexpr char kScreenshotSave[] = "screenshot";
constexpr uint32_t kHardDisk = 1;
constexpr uint32_t kSavedGame = 1;
constexpr uint32_t kCreateAlways = 2;
constexpr uint32_t kOpenExisting = 3;
constexpr uint32_t kMostSaves = 8;

std::span<const Content> ListSaves() {
  be_u32* const handle = Local<be_u32>();
  if (XamContentCreateEnumerator(kUser, kHardDisk, kSavedGame, 0, kMostSaves, nullptr, handle)) {
    return {};
  }
  Content* const saves = LocalArray<Content>(kMostSaves);
  be_u32* const count = Local<be_u32>();
  XamEnumerate(*handle, 0, saves, kMostSaves * sizeof(Content), count, nullptr);
  NtClose(*handle);
  return {saves, count->value()};
}

bool Open(const Content& save, uint32_t creation) {
  return XamContentCreate(kUser, kRoot, &save, creation, nullptr, nullptr, nullptr) == 0;
}

bool IsNamed(const Content& save, const char* file_name) {
  return std::strncmp(save.file_name, file_name, sizeof(save.file_name)) == 0;
}

Content* NewSave(const char* display_name) {
  Content* const save = Local<Content>({.device = kHardDisk, .type = kSavedGame});
  CopyText(save->display_name, display_name);
  return save;
}

bool Write(const Content& save, const char* path, const void* bytes, uint32_t size) {
  if (!Open(save, kCreateAlways)) return false;
  const bool is_written = FS_Write(path, bytes, size);
  // The close stands first in the condition, so it also happens after a failed write, and a failed
  // close makes the result false too.
  return XamContentClose(kRoot, nullptr) == 0 && is_written;
}

}  // namespace

uint32_t Save_ReadBestScore() {
  be_u32* const score = Local<be_u32>();
  uint32_t best = 0;
  // Several scores may be left if a delete failed, so the highest wins. A package without the
  // score's file, such as the screenshot's, adds nothing.
  for (const Content& save : ListSaves()) {
    if (!Open(save, kOpenExisting)) continue;
    if (FS_Read(kScorePath, score, sizeof(*score))) best = std::max<uint32_t>(best, *score);
    XamContentClose(kRoot, nullptr);
  }
  return best;
}

bool Save_WriteBestScore(uint32_t score) {
  Content* const save = NewSave("Best score");
  _snprintf(save->file_name, sizeof(save->file_name) - 1, "score_%u", score);
  if (!Write(*save, kScorePath, Local<be_u32>(score), sizeof(be_u32))) return false;

  // The old scores go only now, so a failed write leaves them in place. Nothing is compared: a
  // lower score would replace them too.
  for (const Content& other : ListSaves()) {
    if (!IsNamed(other, save->file_name) && !IsNamed(other, kScreenshotSave)) {
      XamContentDelete(kUser, &other, nullptr);
    }
  }
  return true;
}

bool Save_WriteScreenshot(const void* bytes, uint32_t size) {
  Content* const save = NewSave("Screenshot");
  CopyText(save->file_name, kScreenshotSave);
  return Write(*save, kScreenshotPath, bytes, size);
}

}  // namespace sample
