#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <utility>
#include <vector>

#include "text_words.h"
#include "zub/graphics/dxbc/container.h"

namespace zub::graphics::dxbc {

// Appends the data of one chunk. Records find each other by byte offsets from its beginning.
class ChunkWriter {
 public:
  explicit ChunkWriter(std::vector<uint32_t>& container)
      : container_(container), start_(container.size()) {}

  // The offset of what is appended next.
  uint32_t offset() const {
    return static_cast<uint32_t>((container_.size() - start_) * sizeof(uint32_t));
  }

  template <typename Record>
  void Append(const Record& record) {
    static_assert(sizeof record % sizeof(uint32_t) == 0);
    const uint32_t at = offset();
    container_.resize(container_.size() + sizeof record / sizeof(uint32_t));
    Store(at, record);
  }

  template <typename Record>
  void Store(uint32_t offset, const Record& record) {
    std::memcpy(&container_[start_ + offset / sizeof(uint32_t)], &record, sizeof record);
  }

  void AppendWords(const std::vector<uint32_t>& words) {
    container_.insert(container_.end(), words.begin(), words.end());
  }

  // The offset of a name, which is appended when it is asked for the first time.
  uint32_t Name(std::string_view name) {
    for (const auto& [known, at] : names_) {
      if (known == name) return at;
    }
    names_.emplace_back(name, offset());
    AppendText(container_, name);
    return names_.back().second;
  }

 private:
  std::vector<uint32_t>& container_;
  const size_t start_;
  std::vector<std::pair<std::string_view, uint32_t>> names_;
};

enum class SignatureKind { kInput, kOutput, kStreamOutput };

void WriteSignature(ChunkWriter& chunk, const Signature& signature, SignatureKind kind);
void WriteResourceDefinition(ChunkWriter& chunk, const ResourceDefinition& resources,
                             ProgramType program);

}  // namespace zub::graphics::dxbc
