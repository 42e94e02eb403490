// An image in the console's own format.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "executable_file.h"
#include "placed_image.h"
#include "zub/image/export_tables.h"

namespace zub::runtime {

class XexModule final : public PlacedImage {
 public:
  using PlacedImage::PlacedImage;

  // `expand` writes the image into its place. Both answer with what is wrong, or with an empty
  // text.
  std::string Load(Bytes header, const std::function<std::string(std::span<uint8_t>)>& expand);

  // Writes the addresses of the console's variables into the image. Functions are bound by the
  // recompiled code.
  std::string SetupLibraryImports(const ExportTableSet& export_tables);

  bool IsExecutable() const override { return flags_ & executable::kTitle; }
  bool IsLibrary() const override { return flags_ & executable::kLibrary; }
  uint32_t recorded_size() const override;
  bool FindResource(std::string_view name, uint32_t* out_address,
                    uint32_t* out_size) const override;
  uint32_t FindExport(uint16_t ordinal) const override;
  uint32_t FindExport(std::string_view name) const override;
  std::span<const uint8_t> header() const override { return header_; }

 private:
  struct Export {
    uint16_t ordinal;
    std::string name;  // may be empty
    uint32_t address;
  };

  std::string ReadPeHeaders();
  std::string CheckHeaderFields() const;
  void ReadExports(uint32_t address);
  void ImportFrom(const ExportTableSet& export_tables, std::string_view library,
                  std::span<const be_u32> imports);

  std::vector<uint8_t> header_;
  uint32_t flags_ = 0;
  std::vector<Export> exports_;
};

}  // namespace zub::runtime
