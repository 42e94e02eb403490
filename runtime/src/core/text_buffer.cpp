#include "zub/core/text_buffer.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include "zub/core/bits.h"

namespace zub {
namespace {

constexpr size_t kGrowthStep = 16 * 1024;

}  // namespace

TextBuffer::TextBuffer(size_t initial_capacity) : block_(std::max(initial_capacity, kGrowthStep)) {}

void TextBuffer::Reset() {
  length_ = 0;
  block_[0] = '\0';
}

void TextBuffer::Reserve(size_t count) {
  const size_t needed = length_ + count;
  if (needed > capacity()) block_.resize(std::max(2 * capacity(), RoundUp(needed, kGrowthStep)));
}

char* TextBuffer::Extend(size_t count) {
  Reserve(count + 1);
  char* piece = &block_[length_];
  length_ += count;
  block_[length_] = '\0';
  return piece;
}

void TextBuffer::Append(char character, size_t count) {
  std::fill_n(Extend(count), count, character);
}

void TextBuffer::Append(std::string_view text) { text.copy(Extend(text.size()), text.size()); }

void TextBuffer::AppendBytes(const void* bytes, size_t count) {
  Append({static_cast<const char*>(bytes), count});
}

void TextBuffer::AppendFormatV(const char* format, va_list arguments) {
  va_list measured;
  va_copy(measured, arguments);
  const int count = std::vsnprintf(nullptr, 0, format, measured);
  va_end(measured);
  if (count > 0) std::vsnprintf(Extend(count), count + 1, format, arguments);
}

void TextBuffer::AppendFormatted(fmt::string_view format, fmt::format_args arguments) {
  fmt::memory_buffer text;
  fmt::vformat_to(std::back_inserter(text), format, arguments);
  AppendBytes(text.data(), text.size());
}

}  // namespace zub
