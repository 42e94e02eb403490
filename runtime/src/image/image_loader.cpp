#include "zub/image/image_loader.h"

#include <charconv>

#include "elf_module.h"
#include "executable_file.h"
#include "xex_module.h"
#include "zub/core/flags.h"
#include "zub/core/host_files.h"
#include "zub/core/log.h"
#include "zub/core/text.h"
#include "zub/filesystem/virtual_file_system.h"

ZUB_FLAG_STRING(image_key_file, "", "Runtime",
                "File with the key of encrypted executable images: 32 hexadecimal digits")
    .lifecycle(zub::cvar::Lifecycle::kRequiresRestart);

namespace zub::runtime {
namespace {

constexpr uint64_t kLargestFile = 0x20000000;

// Answers with what is wrong, or with an empty text.
std::string ReadWholeFile(filesystem::Entry& entry, std::vector<uint8_t>* out_file) {
  std::unique_ptr<filesystem::File> file;
  const X_STATUS status = entry.Open(filesystem::FileAccess::kGenericRead, &file);
  const uint64_t size = entry.GetInfo().size;
  if (XFailed(status) || entry.IsDirectory()) return "it cannot be opened";
  if (size > kLargestFile) return "it is too large for an executable image";
  out_file->resize(size);
  uint32_t read = 0;
  if (size) file->Read(out_file->data(), static_cast<uint32_t>(size), 0, &read);
  return read == size ? "" : "it cannot be read";
}

std::optional<ImageKey> ReadImageKey() {
  const std::string path = cvar::GetFlagString("image_key_file");
  if (path.empty()) return std::nullopt;
  char text[64] = {};
  if (FILE* file = filesystem::OpenStdioFile(filesystem::PathFromUtf8(path), "rb")) {
    if (!fread(text, 1, sizeof(text) - 1, file)) text[0] = 0;
    fclose(file);
  }
  const std::string_view digits = Trim(text, " \t\r\n");
  ImageKey key;
  bool is_key = digits.size() == 2 * key.size();
  for (size_t i = 0; is_key && i < key.size(); ++i) {
    const char* digit = &digits[2 * i];
    is_key = std::from_chars(digit, digit + 2, key[i], 16).ptr == digit + 2;
  }
  if (is_key) return key;
  ZUB_ERROR(Sys, "There is no key of 32 hexadecimal digits in {}", path);
  return std::nullopt;
}

// A patch has the image's name with a letter more. One of an update beats one that lies beside the
// image.
std::shared_ptr<filesystem::Entry> FindPatch(filesystem::VirtualFileSystem& file_system,
                                             std::string_view path) {
  const std::string below_root(path.substr(path.find(':') + 1));
  if (auto patch = file_system.ResolvePath("update:" + below_root + "p")) return patch;
  return file_system.ResolvePath(std::string(path) + "p");
}

std::string LoadPatched(const PackedExecutable& packed, filesystem::Entry& patch,
                        const std::optional<ImageKey>& key, XexModule* module) {
  Executable executable{{packed.header.begin(), packed.header.end()},
                        std::vector<uint8_t>(packed.image_size())};
  std::string error = packed.Expand(executable.image);
  if (!error.empty()) return error;
  std::vector<uint8_t> file;
  error = ReadWholeFile(patch, &file);
  if (error.empty()) error = ApplyPatch(file, key, &executable);
  if (!error.empty()) {
    return fmt::format("its patch {} cannot be used: {}", patch.absolute_path(), error);
  }
  return module->Load(executable.header, [&](std::span<uint8_t> image) -> std::string {
    std::ranges::copy(executable.image, image.begin());
    return {};
  });
}

std::string Load(const ImageLoaderServices& services, std::string_view path,
                 filesystem::Entry& entry, std::unique_ptr<GuestImage>* out_image) {
  std::vector<uint8_t> file;
  std::string error = ReadWholeFile(entry, &file);
  if (!error.empty()) return error;

  if (ElfModule::IsElf(file)) {
    auto image = std::make_unique<ElfModule>(services.memory, services.program_image);
    error = image->Load(file);
    if (error.empty()) *out_image = std::move(image);
    return error;
  }

  const std::optional<ImageKey> key = ReadImageKey();
  PackedExecutable packed;
  error = ReadExecutable(file, key, &packed);
  if (!error.empty()) return error;
  auto image = std::make_unique<XexModule>(services.memory, services.program_image);
  const auto patch = FindPatch(*services.file_system, path);
  if (patch) {
    error = LoadPatched(packed, *patch, key, image.get());
  } else {
    error =
        image->Load(packed.header, [&](std::span<uint8_t> place) { return packed.Expand(place); });
  }
  if (!error.empty()) return error;
  if (patch) ZUB_INFO(Sys, "{} is patched with {}", path, patch->absolute_path());
  if (services.export_tables) error = image->SetupLibraryImports(*services.export_tables);
  if (error.empty()) *out_image = std::move(image);
  return error;
}

}  // namespace

GuestImageLoader MakeGuestImageLoader(const ImageLoaderServices& services) {
  return [services](std::string_view path, std::unique_ptr<GuestImage>* out_image) -> X_STATUS {
    const auto entry = services.file_system->ResolvePath(path);
    if (!entry) {
      ZUB_ERROR(Sys, "There is no file {}", path);
      return X_STATUS_NO_SUCH_FILE;
    }
    const std::string error = Load(services, path, *entry, out_image);
    if (error.empty()) return X_STATUS_SUCCESS;
    ZUB_ERROR(Sys, "{} cannot be loaded: {}", path, error);
    return X_STATUS_INVALID_IMAGE_FORMAT;
  };
}

}  // namespace zub::runtime
