// A kernel with a title loaded, as the system library needs it. Its user's data lies in "user".
#pragma once

#include <cstring>
#include <fstream>
#include <string>
#include <vector>

#include "bare_runtime.h"
#include "guest_kernel.h"
#include "image_writer/image_writer.h"
#include "zub/core/flags.h"
#include "zub/image/image_loader.h"
#include "zub/kernel/guest_text.h"
#include "zub/system/content_packages.h"

namespace zub::test {

// Writes a small executable, loads it through the guest image loader and makes it the kernel's
// running title, with a user whose id is fixed. The flag and the user's folder are set before the
// kernel is built on that runtime. The helpers then place text, words and records in guest memory
// for calls to the exports, and read back what the calls have left there. Two more write and read
// whole files through the kernel's file system.
struct SignedInUser {
  static constexpr uint64_t kXuid = 0xB100001122334455;

  SignedInUser() {
    cvar::SetFlagByName("user_xuid", std::to_string(kXuid));
    surroundings.folder = "user";
  }

  BareRuntime surroundings;
};

// The order of the bases matters: GuestKernel is given the address of `surroundings`, so
// SignedInUser must be built first.
class ConsoleWithTitle : public SignedInUser, public GuestKernel {
 public:
  using Words = std::vector<uint32_t>;

  static constexpr uint32_t kTitleId = 0x5A550002;
  static constexpr uint32_t kStackSize = 0x10001;
  static constexpr uint32_t kPrivilege = 11;
  static constexpr uint32_t kData = kImageBase + 0x2000, kDataSize = 0x2000;

  explicit ConsoleWithTitle(std::string_view title_data = "none") : GuestKernel(&surroundings) {
    // The title's data begins where the .data section ends: 0x2000 + 0x2000. It must fit into what
    // is left of kImageSize.
    constexpr uint32_t kTitleDataOffset = 0x4000;
    image_writer::Image image = {.base = kImageBase,
                                 .bytes = image_writer::Bytes(kImageSize),
                                 .entry_point = kRunBody,
                                 .title_id = kTitleId,
                                 .stack_size = kStackSize,
                                 .system_flags = 1 << kPrivilege,
                                 .sections = {{".data", kData, kDataSize, 0xC0000040}}};
    std::ranges::copy(title_data, &image.bytes[kTitleDataOffset]);
    // The resource's name is kTitleId in hexadecimal digits, so the two must change together.
    image.resources = {
        {"5A550002", kImageBase + kTitleDataOffset, static_cast<uint32_t>(title_data.size())}};
    MountGame("game", true);
    const image_writer::Bytes file = image_writer::WriteImage(image);
    // The stream creates no folder, so "game" must exist by now. It is a temporary, so the file is
    // closed and complete before the module is loaded from it.
    std::ofstream("game/title.xex").write(reinterpret_cast<const char*>(file.data()), file.size());

    load_image = runtime::MakeGuestImageLoader({&memory, &file_system, &export_tables});
    auto module = system::MakeObject<system::UserModule>(kernel_state.get());
    Require(XSucceeded(module->LoadFromFile("game:\\title.xex")), "title");
    kernel_state->SetExecutableModule(std::move(module));
  }

  uint32_t NewText(std::string_view text) {
    // New() is given a size in bytes. The extra one is for the terminator, which is not written
    // here, so the text relies on that memory being zero.
    const auto copy = New<char>(static_cast<uint32_t>(text.size() + 1));
    text.copy(copy.get(), text.size());
    return copy.guest_address();
  }
  MappedPtr<be_u16> NewWideText(std::u16string_view text) {
    // Two bytes for each unit and two for the terminator, which again is left as New() gave it.
    const auto copy = New<be_u16>(static_cast<uint32_t>(2 * text.size() + 2));
    std::ranges::copy(text, copy.get());
    return copy;
  }
  uint32_t NewWords(const Words& words) {
    // The spare word means that even an empty list asks for some memory.
    const auto copy = New<be_u32>(static_cast<uint32_t>(4 * words.size() + 4));
    std::ranges::copy(words, copy.get());
    return copy.guest_address();
  }
  MappedPtr<system::xam::XCONTENT_DATA> NewContent(std::string_view name, uint32_t type = 1) {
    const auto content = New<system::xam::XCONTENT_DATA>();
    content->device_id = 1;
    content->content_type = type;
    content->SetFileName(name);
    return content;
  }
  // A record for a call that answers later, with an event.
  MappedPtr<XOVERLAPPED> NewRequest() {
    const auto request = New<XOVERLAPPED>();
    // The new event's handle goes straight into the request's own field.
    Call("NtCreateEvent", request.member(&XOVERLAPPED::event), kNull, 0, 0);
    return request;
  }

  Words WordsAt(uint32_t address, size_t count) {
    return {At<be_u32>(address).get(), At<be_u32>(address).get() + count};
  }
  uint32_t WordAt(uint32_t address) { return *At<be_u32>(address); }
  std::string WideTextAt(uint32_t address) {
    return kernel::ReadWideText(At<be_u16>(address).get());
  }
  // A request's result, extended error and length, once it is complete.
  Words Outcome(MappedPtr<XOVERLAPPED> request) {
    // The elements of a braced list are evaluated from left to right, so the call comes before the
    // two fields are read.
    return {Call("XamGetOverlappedResult", request, kNull), request->extended_error,
            request->length};
  }
  // The notifications' ids and data, one after the other.
  Words TakeNotifications(uint32_t listener) {
    // One pair of words is used again for each notification: the id goes to `out`, the data to
    // `out + 4`.
    const uint32_t out = NewWords({0, 0});
    Words taken;
    while (CallHere("XNotifyGetNext", listener, 0, out, out + 4)) {
      taken.insert(taken.end(), {WordAt(out), WordAt(out + 4)});
    }
    return taken;
  }

  X_STATUS WriteFile(std::string_view path, std::string_view bytes) {
    std::unique_ptr<filesystem::File> file;
    const X_STATUS status =
        file_system.OpenFile(nullptr, path, filesystem::FileDisposition::kOverwriteIf,
                             filesystem::FileAccess::kGenericWrite, false, true, &file, nullptr);
    uint32_t written;
    // When the file can't be opened, that status is returned and nothing is written.
    return XFailed(status) ? status : file->Write(bytes.data(), bytes.size(), 0, &written);
  }
  std::string ReadFile(std::string_view path) {
    const auto entry = file_system.ResolvePath(path);
    std::unique_ptr<filesystem::File> file;
    // A file that is missing or can't be opened reads as "none", so a test should not use that
    // text as real contents.
    if (!entry || XFailed(entry->Open(filesystem::FileAccess::kGenericRead, &file))) return "none";
    std::string bytes(entry->GetInfo().size, 0);
    uint32_t read;
    file->Read(bytes.data(), bytes.size(), 0, &read);
    return bytes;
  }
};

}  // namespace zub::test
