#include "zub/core/byte_stream.h"

#include <algorithm>

namespace zub::stream {

bool ByteStream::Reserve(uint64_t count) {
  ok_ = ok_ && offset_ <= data_length_ && count <= data_length_ - offset_;
  return ok_;
}

void ByteStream::Advance(uint64_t count) {
  if (Reserve(count)) offset_ += count;
}

void ByteStream::Read(std::span<uint8_t> destination) {
  if (!Reserve(destination.size())) {
    std::fill(destination.begin(), destination.end(), 0);
    return;
  }
  std::copy_n(data_ + offset_, destination.size(), destination.begin());
  offset_ += destination.size();
}

void ByteStream::Write(std::span<const uint8_t> source) {
  if (!Reserve(source.size())) return;
  std::copy(source.begin(), source.end(), data_ + offset_);
  offset_ += source.size();
}

// The stored length is checked before anything is allocated for it.
template <class Text>
Text ByteStream::ReadText() {
  const uint64_t length = Read<uint32_t>();
  const uint64_t size = length * sizeof(typename Text::value_type);
  if (!Reserve(size)) return {};
  Text text(length, 0);
  Read({reinterpret_cast<uint8_t*>(text.data()), size});
  return text;
}

template <class Text>
void ByteStream::WriteText(Text text) {
  Write(static_cast<uint32_t>(text.size()));
  Write({reinterpret_cast<const uint8_t*>(text.data()),
         text.size() * sizeof(typename Text::value_type)});
}

std::string ByteStream::ReadLengthPrefixedString() { return ReadText<std::string>(); }
std::u16string ByteStream::ReadLengthPrefixedU16String() { return ReadText<std::u16string>(); }
void ByteStream::WriteLengthPrefixedString(std::string_view text) { WriteText(text); }
void ByteStream::WriteLengthPrefixedString(std::u16string_view text) { WriteText(text); }

}  // namespace zub::stream
