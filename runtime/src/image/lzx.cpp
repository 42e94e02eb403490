#include "lzx.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <vector>

namespace zub::runtime {
namespace {

constexpr size_t kFrameSize = 0x8000;
constexpr uint32_t kLiterals = 256;
constexpr uint32_t kLengthSymbols = 249;
constexpr uint32_t kSmallestMatch = 2;
constexpr uint32_t kLongestInSymbol = 7;  // longer matches have a length symbol of their own
constexpr int kLongestCode = 16;

enum BlockType : uint32_t { kVerbatim = 1, kAligned = 2, kUncompressed = 3 };

// Bits come from 16-bit little-endian words, the highest first. Past the end they are zeros, which
// the caller finds out with IsPastEnd.
class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> input) : input_(input) {}

  uint32_t Peek(int count) {
    while (available_ < count) {
      uint64_t word = 0;
      if (position_ + 1 < input_.size()) word = input_[position_] | input_[position_ + 1] << 8;
      position_ += 2;
      bits_ |= word << (48 - available_);
      available_ += 16;
    }
    return count ? static_cast<uint32_t>(bits_ >> (64 - count)) : 0;
  }

  void Skip(int count) {
    bits_ <<= count;
    available_ -= count;
  }

  uint32_t Read(int count) {
    const uint32_t value = Peek(count);
    Skip(count);
    return value;
  }

  void AlignToWord() { Skip(available_ % 16); }

  // Bytes that follow an uncompressed block's header lie at the next word.
  std::span<const uint8_t> ReadBytes(size_t count) {
    position_ -= available_ / 8;
    bits_ = 0;
    available_ = 0;
    if (position_ > input_.size() || count > input_.size() - position_) {
      position_ = input_.size() + 3;
      return {};
    }
    const auto bytes = input_.subspan(position_, count);
    position_ += count;
    return bytes;
  }

  bool IsPastEnd() const { return position_ - available_ / 8 > input_.size() + 1; }

 private:
  const std::span<const uint8_t> input_;
  size_t position_ = 0;
  uint64_t bits_ = 0;  // the next bit is the highest
  int available_ = 0;
};

// A Huffman code: short codes are looked up at once, longer ones by their length.
class Code {
 public:
  // False when the lengths make no code. A code without symbols is allowed as long as nobody reads
  // one.
  bool Build(std::span<const uint8_t> lengths) {
    std::array<uint32_t, kLongestCode + 2> counts{};
    for (const uint8_t length : lengths) ++counts[length];
    counts[0] = 0;

    uint32_t code = 0;
    uint32_t index = 0;
    for (int length = 1; length <= kLongestCode; ++length) {
      code <<= 1;
      first_code_[length] = code;
      first_index_[length] = index;
      code += counts[length];
      index += counts[length];
      if (code > 1u << length) return false;
      end_code_[length] = code;
    }
    if (index && code != 1u << kLongestCode) return false;

    symbols_.resize(index);
    std::array<uint32_t, kLongestCode + 1> next = first_index_;
    for (size_t symbol = 0; symbol < lengths.size(); ++symbol) {
      if (lengths[symbol]) symbols_[next[lengths[symbol]]++] = static_cast<uint16_t>(symbol);
    }
    BuildTable();
    return true;
  }

  // 0 from an empty code.
  uint32_t Read(BitReader& bits) const {
    const uint32_t next = bits.Peek(kLongestCode);
    const Entry entry = table_[next >> (kLongestCode - kTableBits)];
    if (entry.length) {
      bits.Skip(entry.length);
      return entry.symbol;
    }
    for (int length = kTableBits + 1; length <= kLongestCode; ++length) {
      const uint32_t code = next >> (kLongestCode - length);
      if (code >= end_code_[length]) continue;
      bits.Skip(length);
      return symbols_[first_index_[length] + code - first_code_[length]];
    }
    return 0;
  }

  bool is_empty() const { return symbols_.empty(); }

 private:
  static constexpr int kTableBits = 10;
  struct Entry {
    uint16_t symbol;
    uint8_t length;  // 0: the code is longer than the table
  };

  void BuildTable() {
    table_.fill({});
    for (int length = 1; length <= kTableBits; ++length) {
      for (uint32_t code = first_code_[length]; code < end_code_[length]; ++code) {
        const uint16_t symbol = symbols_[first_index_[length] + code - first_code_[length]];
        const size_t start = size_t{code} << (kTableBits - length);
        std::fill_n(&table_[start], size_t{1} << (kTableBits - length),
                    Entry{symbol, static_cast<uint8_t>(length)});
      }
    }
  }

  std::array<Entry, 1 << kTableBits> table_{};
  std::array<uint32_t, kLongestCode + 1> first_code_{};
  std::array<uint32_t, kLongestCode + 1> end_code_{};
  std::array<uint32_t, kLongestCode + 1> first_index_{};
  std::vector<uint16_t> symbols_;
};

// Match distances are told by a slot and further bits.
struct Slot {
  uint32_t base;
  int extra_bits;
};

constexpr auto kSlots = [] {
  std::array<Slot, 290> slots{};
  uint32_t base = 0;
  for (int i = 0; i < 290; ++i) {
    const int extra_bits = i < 4 ? 0 : std::min(i / 2 - 1, 17);
    slots[i] = {base, extra_bits};
    base += 1u << extra_bits;
  }
  return slots;
}();

// The slots that reach as far as the window.
uint32_t SlotCount(uint32_t window_size) {
  const auto* slot =
      std::ranges::find_if(kSlots, [&](const Slot& each) { return each.base >= window_size; });
  return static_cast<uint32_t>(slot - kSlots.begin());
}

class Decoder {
 public:
  Decoder(std::span<const uint8_t> input, uint32_t window_size, std::span<const uint8_t> history,
          std::span<uint8_t> output)
      : bits_(input),
        window_size_(window_size),
        history_(history),
        output_(output),
        main_lengths_(kLiterals + 8 * SlotCount(window_size)) {}

  bool Decode() {
    const bool has_calls = bits_.Read(1);
    uint32_t call_size = 0;
    if (has_calls) {
      call_size = bits_.Read(16) << 16;
      call_size |= bits_.Read(16);
    }
    while (position_ < output_.size()) {
      if (!block_left_ && !ReadBlockHeader()) return false;
      const size_t frame_end = std::min(output_.size(), (position_ / kFrameSize + 1) * kFrameSize);
      const size_t end = std::min(frame_end, position_ + block_left_);
      const size_t start = position_;
      if (!(type_ == kUncompressed ? CopyBytes(end) : DecodeSymbols(end)) || bits_.IsPastEnd()) {
        return false;
      }
      block_left_ -= static_cast<uint32_t>(position_ - start);
      if (position_ % kFrameSize == 0) bits_.AlignToWord();
    }
    if (has_calls) RestoreCalls(call_size);
    return true;
  }

 private:
  bool ReadBlockHeader() {
    // The bytes of an uncompressed block are padded to whole words.
    if (type_ == kUncompressed && block_size_ % 2) bits_.ReadBytes(1);
    type_ = bits_.Read(3);
    block_size_ = bits_.Read(16) << 8;
    block_size_ |= bits_.Read(8);
    block_left_ = block_size_;
    if (!block_size_) return false;

    if (type_ == kUncompressed) {
      // At least one bit is left out before the next word.
      bits_.Read(1);
      bits_.AlignToWord();
      const auto offsets = bits_.ReadBytes(12);
      if (offsets.empty()) return false;
      std::memcpy(recent_.data(), offsets.data(), 12);
      return true;
    }
    if (type_ != kVerbatim && type_ != kAligned) return false;
    if (type_ == kAligned) {
      std::array<uint8_t, 8> lengths;
      for (uint8_t& length : lengths) length = static_cast<uint8_t>(bits_.Read(3));
      if (!aligned_.Build(lengths)) return false;
    }
    const std::span<uint8_t> main(main_lengths_);
    return ReadLengths(main.first(kLiterals)) && ReadLengths(main.subspan(kLiterals)) &&
           main_.Build(main_lengths_) && ReadLengths(length_lengths_) &&
           lengths_.Build(length_lengths_) && !main_.is_empty();
  }

  // Lengths are told as differences to those of the block before, with codes for runs.
  bool ReadLengths(std::span<uint8_t> lengths) {
    std::array<uint8_t, 20> code_lengths;
    for (uint8_t& length : code_lengths) length = static_cast<uint8_t>(bits_.Read(4));
    Code code;
    if (!code.Build(code_lengths) || code.is_empty()) return false;

    constexpr uint32_t kZeros = 17;
    constexpr uint32_t kManyZeros = 18;
    constexpr uint32_t kSame = 19;
    const auto changed = [](uint8_t old, uint32_t symbol) {
      return static_cast<uint8_t>((old + 17 - symbol) % 17);
    };
    for (size_t i = 0; i < lengths.size();) {
      uint32_t symbol = code.Read(bits_);
      if (symbol < kZeros) {
        lengths[i] = changed(lengths[i], symbol);
        ++i;
        continue;
      }
      size_t run = symbol == kZeros       ? bits_.Read(4) + 4
                   : symbol == kManyZeros ? bits_.Read(5) + 20
                                          : bits_.Read(1) + 4;
      uint8_t value = 0;
      if (symbol == kSame) {
        symbol = code.Read(bits_);
        if (symbol >= kZeros) return false;
        value = changed(lengths[i], symbol);
      }
      if (run > lengths.size() - i) return false;
      for (; run; --run) lengths[i++] = value;
    }
    return true;
  }

  bool CopyBytes(size_t end) {
    const auto bytes = bits_.ReadBytes(end - position_);
    if (bytes.empty()) return false;
    std::ranges::copy(bytes, &output_[position_]);
    position_ = end;
    return true;
  }

  bool DecodeSymbols(size_t end) {
    while (position_ < end) {
      const uint32_t symbol = main_.Read(bits_);
      if (symbol < kLiterals) {
        output_[position_++] = static_cast<uint8_t>(symbol);
        continue;
      }
      uint32_t length = (symbol - kLiterals) % 8;
      if (length == kLongestInSymbol) {
        if (lengths_.is_empty()) return false;
        length += lengths_.Read(bits_);
      }
      length += kSmallestMatch;
      const uint32_t distance = ReadDistance((symbol - kLiterals) / 8);
      // No match leaves its frame.
      if (length > end - position_ || !CopyMatch(distance, length) || bits_.IsPastEnd()) {
        return false;
      }
    }
    return true;
  }

  // The first three slots stand for the distances used last.
  uint32_t ReadDistance(uint32_t slot) {
    if (slot < recent_.size()) {
      std::swap(recent_[0], recent_[slot]);
      return recent_[0];
    }
    const int extra_bits = kSlots[slot].extra_bits;
    uint32_t extra;
    if (type_ == kAligned && extra_bits >= 3) {
      extra = bits_.Read(extra_bits - 3) << 3;
      extra |= aligned_.Read(bits_);
    } else {
      extra = bits_.Read(extra_bits);
    }
    const uint32_t distance = kSlots[slot].base + extra - 2;
    recent_ = {distance, recent_[0], recent_[1]};
    return distance;
  }

  bool CopyMatch(uint32_t distance, uint32_t length) {
    if (!distance || distance > window_size_ || distance > position_ + history_.size()) {
      return false;
    }
    if (distance > position_) {
      const size_t from_history = std::min<size_t>(length, distance - position_);
      const uint8_t* source = history_.data() + history_.size() - (distance - position_);
      std::memcpy(&output_[position_], source, from_history);
      position_ += from_history;
      length -= static_cast<uint32_t>(from_history);
      if (!length) return true;
    }
    uint8_t* to = output_.data() + position_;
    const uint8_t* const from = to - distance;
    position_ += length;
    // A match that overlaps itself repeats its start: what is copied can be copied again.
    for (uint32_t ready = distance; length; ready *= 2) {
      const uint32_t count = std::min(length, ready);
      std::memcpy(to, from, count);
      to += count;
      length -= count;
    }
    return true;
  }

  // Compressors may write the targets of x86 calls as absolute ones, whatever the data is.
  void RestoreCalls(uint32_t call_size) {
    constexpr uint8_t kCall = 0xE8;
    constexpr size_t kUntouchedTail = 10;
    constexpr size_t kMostFrames = 0x8000;
    const auto size = static_cast<int64_t>(call_size);
    for (size_t frame = 0; frame < output_.size() && frame < kMostFrames * kFrameSize;
         frame += kFrameSize) {
      const size_t frame_end = std::min(frame + kFrameSize, output_.size());
      if (frame_end - frame <= kUntouchedTail) break;
      for (size_t i = frame; i < frame_end - kUntouchedTail; ++i) {
        if (output_[i] != kCall) continue;
        int32_t target;
        std::memcpy(&target, &output_[i + 1], 4);
        const auto position = static_cast<int64_t>(i);
        if (target >= -position && target < size) {
          target += static_cast<int32_t>(target >= 0 ? -position : size);
          std::memcpy(&output_[i + 1], &target, 4);
        }
        i += 4;
      }
    }
  }

  BitReader bits_;
  const uint32_t window_size_;
  const std::span<const uint8_t> history_;
  const std::span<uint8_t> output_;
  size_t position_ = 0;

  uint32_t type_ = 0;
  uint32_t block_size_ = 0;
  uint32_t block_left_ = 0;
  std::array<uint32_t, 3> recent_ = {1, 1, 1};
  std::vector<uint8_t> main_lengths_;
  std::array<uint8_t, kLengthSymbols> length_lengths_{};
  Code main_;
  Code lengths_;
  Code aligned_;
};

}  // namespace

bool DecodeLzx(std::span<const uint8_t> input, uint32_t window_size,
               std::span<const uint8_t> history, std::span<uint8_t> output) {
  constexpr uint32_t kSmallestWindow = 1 << 15;
  constexpr uint32_t kLargestWindow = 1 << 25;
  if (!std::has_single_bit(window_size) || window_size < kSmallestWindow ||
      window_size > kLargestWindow) {
    return false;
  }
  return Decoder(input, window_size, history, output).Decode();
}

}  // namespace zub::runtime
