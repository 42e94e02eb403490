// A plain LZX encoder: one block for each frame. Verbatim and aligned blocks take turns, since real
// images have both.

#include <algorithm>
#include <utility>

#include "image_writer/image_writer.h"

namespace image_writer {
namespace {

constexpr size_t kFrameSize = 0x8000;
constexpr uint32_t kLiterals = 256;
// Of the code for the lowest three bits of a distance. It favours those between whole words.
const std::vector<uint8_t> kAlignedLengths = {4, 4, 2, 3, 4, 4, 2, 3};
// A match of 257 leaves 257 - 2 - 7 = 248 for the length symbol, so the symbols run from 0 to 248.
constexpr uint32_t kLengthSymbols = 249;
constexpr uint32_t kShortestMatch = 3;  // two bytes are allowed, and seldom worth it
constexpr uint32_t kLongestMatch = 257;
constexpr int kLongestCode = 16;

class BitWriter {
 public:
  // Bits go out from the highest of `count` down: Write(6, 3) appends 1, 1, 0. A count of 0
  // appends nothing, as for tokens without extra bits.
  void Write(uint32_t value, int count) {
    for (int i = count - 1; i >= 0; --i) {
      word_ = static_cast<uint16_t>(word_ << 1 | (value >> i & 1));
      if (++filled_ == 16) Flush();
    }
  }

  // To the next whole word, as every frame begins at one.
  Bytes TakeFrame() {
    while (filled_) Write(0, 1);
    // The exchange leaves the writer empty for the next frame.
    return std::exchange(bytes_, {});
  }

 private:
  void Flush() {
    bytes_.push_back(static_cast<uint8_t>(word_));
    bytes_.push_back(static_cast<uint8_t>(word_ >> 8));
    word_ = 0;
    filled_ = 0;
  }

  Bytes bytes_;
  uint16_t word_ = 0;
  int filled_ = 0;
};

// Lengths of a complete code for the symbols that occur.
std::vector<uint8_t> CodeLengths(std::vector<uint32_t> counts, int longest) {
  std::vector<uint8_t> lengths(counts.size());
  if (std::ranges::all_of(counts, [](uint32_t count) { return count == 0; })) return lengths;
  // One symbol alone makes no complete code.
  for (size_t i = 0; std::ranges::count_if(counts, [](uint32_t n) { return n != 0; }) < 2; ++i) {
    // The lowest symbols step in with a count of 1. Where only symbol 5 occurs, symbol 0 joins it;
    // where only symbol 0 does, the first round changes nothing and symbol 1 joins.
    counts[i] = std::max(counts[i], 1u);
  }

  // A leaf has -1 for both children. The leaves come first in `nodes`, in the order of `symbols`,
  // and a parent lies behind its children.
  struct Node {
    uint64_t weight;
    int left;
    int right;
  };
  while (true) {
    std::vector<Node> nodes;
    std::vector<int> open;
    std::vector<size_t> symbols;
    for (size_t i = 0; i < counts.size(); ++i) {
      if (!counts[i]) continue;
      open.push_back(static_cast<int>(nodes.size()));
      symbols.push_back(i);
      nodes.push_back({counts[i], -1, -1});
    }
    const auto heavier = [&](int a, int b) { return nodes[a].weight > nodes[b].weight; };
    std::ranges::make_heap(open, heavier);
    const auto take = [&] {
      std::ranges::pop_heap(open, heavier);
      const int node = open.back();
      open.pop_back();
      return node;
    };
    while (open.size() > 1) {
      const int left = take();
      const int right = take();
      nodes.push_back({nodes[left].weight + nodes[right].weight, left, right});
      open.push_back(static_cast<int>(nodes.size()) - 1);
      std::ranges::push_heap(open, heavier);
    }
    std::vector<int> depths(nodes.size());
    // The root is last and has depth 0. Going backwards, a depth is final before it is handed on
    // to the children.
    for (size_t i = nodes.size(); i-- > symbols.size();) {
      depths[nodes[i].left] = depths[nodes[i].right] = depths[i] + 1;
    }
    if (*std::ranges::max_element(depths) <= longest) {
      for (size_t i = 0; i < symbols.size(); ++i) {
        lengths[symbols[i]] = static_cast<uint8_t>(depths[i]);
      }
      return lengths;
    }
    // Flatter counts make a shallower tree.
    for (uint32_t& count : counts) {
      // A count stays above 0, so no symbol loses its code: 1000 becomes 501, then 251, then 126,
      // and in the end 1 or 2. `longest` must leave room for as many codes as there are symbols,
      // or the loop has no end.
      if (count) count = count / 2 + 1;
    }
  }
}

// Canonical codes: shorter ones first, and those of one length in the order of their symbols, so
// that the lengths alone determine them. For kAlignedLengths, symbols 2 and 6 get 00 and 01, 3 and
// 7 get 100 and 101, and 0 gets 1100.
std::vector<uint32_t> CodesOf(const std::vector<uint8_t>& lengths) {
  std::vector<uint32_t> codes(lengths.size());
  uint32_t code = 0;
  for (int length = 1; length <= kLongestCode; ++length) {
    code <<= 1;
    for (size_t i = 0; i < lengths.size(); ++i) {
      if (lengths[i] == length) codes[i] = code++;
    }
  }
  return codes;
}

struct Slot {
  uint32_t base;
  int extra_bits;
};

// Slots 0 to 3 have bases 0 to 3 and no extra bits. Then two slots at a time share a bit count:
// bases 4 and 6 take 1 bit, 8 and 12 take 2, 16 and 24 take 3. From slot 36 on it stays at 17.
std::vector<Slot> SlotsFor(uint32_t window_size) {
  std::vector<Slot> slots;
  uint32_t base = 0;
  while (base < window_size) {
    const int i = static_cast<int>(slots.size());
    const int extra_bits = i < 4 ? 0 : std::min(i / 2 - 1, 17);
    slots.push_back({base, extra_bits});
    base += 1u << extra_bits;
  }
  return slots;
}

struct Token {
  uint32_t symbol;
  uint32_t length_symbol = 0;  // when the symbol asks for it
  uint32_t extra = 0;
  int extra_bits = 0;

  // As kLiterals is a multiple of 8, the remainder is the short length from MatchToken. A 7 there
  // means that a length symbol follows, even if that is 0.
  bool has_length() const { return symbol >= kLiterals && symbol % 8 == 7; }
};

// The lengths of the last block, the recent distances and the hash chains carry over from frame to
// frame, so the order of the frames matters. `slots_` has to stay declared before `main_lengths_`,
// which takes its size from it.
class Encoder {
 public:
  Encoder(std::span<const uint8_t> data, uint32_t window_size, std::span<const uint8_t> history)
      : data_(history.begin(), history.end()),
        start_(history.size()),
        window_size_(window_size),
        slots_(SlotsFor(window_size)),
        main_lengths_(kLiterals + 8 * slots_.size()),
        length_lengths_(kLengthSymbols),
        heads_(1 << 15, -1) {
    data_.insert(data_.end(), data.begin(), data.end());
    previous_.resize(data_.size(), -1);
    // This needs the new data in place, since the last two positions of the history hash bytes
    // that run into it.
    for (size_t i = 0; i < start_; ++i) Remember(i);
  }

  std::vector<Bytes> Encode() {
    std::vector<Bytes> frames;
    bits_.Write(0, 1);  // no x86 calls
    for (size_t frame = start_; frame < data_.size(); frame += kFrameSize) {
      EncodeBlock(frame, std::min(frame + kFrameSize, data_.size()));
      frames.push_back(bits_.TakeFrame());
    }
    return frames;
  }

 private:
  // Gives 15 bits, to index the 1 << 15 heads. It reads three bytes, so callers check that as many
  // are left. Different bytes may share a hash, which is why FindMatch compares them.
  uint32_t HashAt(size_t position) const {
    const uint32_t bytes = data_[position] | data_[position + 1] << 8 | data_[position + 2] << 16;
    return bytes * 0x9E3779B1u >> 17;
  }

  // Positions must come once each and in rising order. That keeps a chain sorted from near to far,
  // and a repeated position would link to itself.
  void Remember(size_t position) {
    if (position + 3 > data_.size()) return;
    int& head = heads_[HashAt(position)];
    previous_[position] = head;
    head = static_cast<int>(position);
  }

  // Gives the longest match among up to 16 candidates, the nearest of equal ones, or {0, 0}. It
  // has to run before Remember(position), or the first candidate would be the position itself.
  // `end` keeps a match from crossing into the next frame.
  std::pair<uint32_t, uint32_t> FindMatch(size_t position, size_t end) const {
    constexpr int kTries = 16;
    uint32_t best_length = 0;
    uint32_t best_distance = 0;
    const size_t longest = std::min<size_t>(kLongestMatch, end - position);
    if (longest < kShortestMatch) return {0, 0};
    int other = heads_[HashAt(position)];
    for (int i = 0; i < kTries && other >= 0 && best_length < longest; ++i) {
      const size_t distance = position - other;
      // The formatted distance is 2 more and must stay below the window size to have a slot.
      // Further candidates are only farther away.
      if (distance > window_size_ - 3) break;
      // The two ranges may overlap: in a run of equal bytes, distance 1 matches up to 257 of them.
      const auto* const start = &data_[position];
      const auto length =
          static_cast<uint32_t>(std::mismatch(start, start + longest, &data_[other]).first - start);
      if (length > best_length) {
        best_length = length;
        best_distance = static_cast<uint32_t>(distance);
      }
      other = previous_[other];
    }
    return best_length < kShortestMatch ? std::pair(0u, 0u) : std::pair(best_length, best_distance);
  }

  // This changes recent_, so it must be called once for each match, in output order. Take length
  // 10 at distance 100, not a recent one: 102 falls into slot 13 with base 96, leaving 6 in 5
  // extra bits. The symbol is 256 + 13 * 8 + 7 = 367, and the length symbol 1.
  Token MatchToken(uint32_t length, uint32_t distance) {
    Token token{};
    uint32_t slot = 0;
    const auto recent = std::ranges::find(recent_, distance);
    if (recent != recent_.end()) {
      slot = static_cast<uint32_t>(recent - recent_.begin());
      std::swap(recent_[0], recent_[slot]);
    } else {
      // Slots 0 to 2 stand for the recent distances. A distance is at least 1, so the sum is at
      // least 3 and stays clear of them.
      const uint32_t formatted = distance + 2;
      slot = static_cast<uint32_t>(std::ranges::upper_bound(slots_, formatted, {}, &Slot::base) -
                                   slots_.begin() - 1);
      token.extra = formatted - slots_[slot].base;
      token.extra_bits = slots_[slot].extra_bits;
      recent_ = {distance, recent_[0], recent_[1]};
    }
    const uint32_t short_length = std::min(length - 2, 7u);
    token.symbol = kLiterals + slot * 8 + short_length;
    token.length_symbol = length - 2 - short_length;
    return token;
  }

  void EncodeBlock(size_t start, size_t end) {
    std::vector<Token> tokens;
    for (size_t position = start; position < end;) {
      const auto [length, distance] = FindMatch(position, end);
      tokens.push_back(length ? MatchToken(length, distance) : Token{data_[position]});
      // Positions inside a match are remembered too, so that later matches can refer to them. A
      // literal has length 0 and still advances by 1.
      for (const size_t next = position + std::max(length, 1u); position < next; ++position) {
        Remember(position);
      }
    }

    std::vector<uint32_t> main_counts(main_lengths_.size());
    std::vector<uint32_t> length_counts(kLengthSymbols);
    for (const Token& token : tokens) {
      ++main_counts[token.symbol];
      if (token.has_length()) ++length_counts[token.length_symbol];
    }
    const std::vector<uint8_t> main = CodeLengths(main_counts, kLongestCode);
    const std::vector<uint8_t> lengths = CodeLengths(length_counts, kLongestCode);

    constexpr uint32_t kVerbatim = 1, kAligned = 2;
    const bool is_aligned = (start - start_) / kFrameSize % 2;
    bits_.Write(is_aligned ? kAligned : kVerbatim, 3);
    bits_.Write(static_cast<uint32_t>(end - start), 24);
    if (is_aligned) {
      for (const uint8_t length : kAlignedLengths) bits_.Write(length, 3);
    }
    WriteLengths(main_lengths_, main, 0, kLiterals);
    WriteLengths(main_lengths_, main, kLiterals, main.size());
    WriteLengths(length_lengths_, lengths, 0, lengths.size());

    const std::vector<uint32_t> main_codes = CodesOf(main);
    const std::vector<uint32_t> length_codes = CodesOf(lengths);
    const std::vector<uint32_t> aligned_codes = CodesOf(kAlignedLengths);
    for (const Token& token : tokens) {
      bits_.Write(main_codes[token.symbol], main[token.symbol]);
      if (token.has_length()) {
        bits_.Write(length_codes[token.length_symbol], lengths[token.length_symbol]);
      }
      // Extra 6 in 5 bits becomes 00 and the aligned code 01, four bits in place of five. Below 3
      // extra bits there are no three low bits to code.
      if (is_aligned && token.extra_bits >= 3) {
        bits_.Write(token.extra >> 3, token.extra_bits - 3);
        bits_.Write(aligned_codes[token.extra % 8], kAlignedLengths[token.extra % 8]);
      } else {
        bits_.Write(token.extra, token.extra_bits);
      }
    }
  }

  // As differences to the lengths of the block before, with codes for runs.
  void WriteLengths(std::vector<uint8_t>& old, const std::vector<uint8_t>& lengths, size_t start,
                    size_t end) {
    constexpr uint32_t kZeros = 17;
    constexpr uint32_t kManyZeros = 18;
    constexpr uint32_t kSame = 19;
    std::vector<Token> tokens;
    for (size_t i = start; i < end;) {
      const auto run_end = std::find_if(lengths.begin() + i, lengths.begin() + end,
                                        [&](uint8_t length) { return length != lengths[i]; });
      // The caps are what one token can hold: 4 + 1 equal lengths, or 20 + 31 zeros. The next
      // round takes up the rest of a longer run.
      const auto run = static_cast<uint32_t>(
          std::min<ptrdiff_t>(run_end - lengths.begin() - i, lengths[i] ? 5 : 51));
      // Old 3 and new 5 give (3 + 17 - 5) % 17 = 15, and 3 - 15 is 5 again modulo 17.
      const Token difference = {(old[i] + 17u - lengths[i]) % 17};
      if (run < 4) {
        tokens.push_back(difference);
      } else if (lengths[i]) {
        // The one difference, taken from the first old length, speaks for the whole run, whatever
        // the other old lengths are.
        tokens.insert(tokens.end(), {{kSame, 0, run - 4, 1}, difference});
      } else if (run < 20) {
        tokens.push_back({kZeros, 0, run - 4, 4});
      } else {
        tokens.push_back({kManyZeros, 0, run - 20, 5});
      }
      i += run >= 4 ? run : 1;
    }
    std::copy(lengths.begin() + start, lengths.begin() + end, old.begin() + start);

    std::vector<uint32_t> counts(20);
    for (const Token& token : tokens) ++counts[token.symbol];
    // The limit is 15 because these lengths are written in 4 bits each.
    const std::vector<uint8_t> code_lengths = CodeLengths(counts, 15);
    const std::vector<uint32_t> codes = CodesOf(code_lengths);
    for (const uint8_t length : code_lengths) bits_.Write(length, 4);
    for (const Token& token : tokens) {
      bits_.Write(codes[token.symbol], code_lengths[token.symbol]);
      bits_.Write(token.extra, token.extra_bits);
    }
  }

  std::vector<uint8_t> data_;  // the history first
  const size_t start_;
  const uint32_t window_size_;
  const std::vector<Slot> slots_;
  std::vector<uint8_t> main_lengths_;
  std::vector<uint8_t> length_lengths_;
  std::array<uint32_t, 3> recent_ = {1, 1, 1};
  BitWriter bits_;

  // Earlier places with the same hash, the latest first.
  std::vector<int> heads_;
  std::vector<int> previous_;
};

}  // namespace

// Gives one element for each frame, in order, and none for empty data. The history is only matched
// against, not written, so a decoder needs the same bytes in its window.
std::vector<Bytes> CompressLzx(std::span<const uint8_t> data, uint32_t window_size,
                               std::span<const uint8_t> history) {
  return Encoder(data, window_size, history).Encode();
}

}  // namespace image_writer
