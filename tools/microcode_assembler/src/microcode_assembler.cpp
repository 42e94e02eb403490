// A program is its control flow, in pairs of three words, and behind it the steps of its execs.
#include "microcode_assembler/microcode_assembler.h"

#include <algorithm>
#include <map>
#include <utility>

#include "alu.h"
#include "control_flow.h"
#include "fetch.h"

namespace microcode {
namespace {

// Empty lines are kept, so that the numbers in messages match the text. The lines only view the
// text, which must outlive them.
std::vector<Line> SplitLines(std::string_view text) {
  std::vector<Line> lines;
  while (!text.empty()) {
    const size_t length = std::min(text.find('\n'), text.size());
    lines.emplace_back(lines.size() + 1, text.substr(0, length));
    text.remove_prefix(std::min(length + 1, text.size()));
  }
  return lines;
}

// The disassembly numbers control flow as "/* pair.half */".
bool IsControlFlowNumber(std::string_view comment) {
  return comment.find('.') != comment.npos &&
         comment.find_first_not_of(" .0123456789") == comment.npos;
}

// Works in two passes: the constructor collects control flow, steps and labels, and Link places
// them, since a label or an exec's first step may lie further on.
class Program {
 public:
  explicit Program(std::string_view text) {
    std::vector<Line> lines = SplitLines(text);
    for (size_t i = 0; i < lines.size(); ++i) {
      Line& line = lines[i];
      SkipComments(line);
      if (line.AtEnd()) continue;
      if (line.Take("label")) {
        AddLabel(line);
      } else if (line.Take("serialize")) {
        is_serialized_ = true;
        line.ExpectEnd();
      } else if (const std::optional<ControlFlow> flow = ControlFlow::Assemble(line)) {
        Add(*flow);
      } else if (const std::optional<Instruction> fetch = fetches_.Assemble(line)) {
        // The ALU comes last because it has no test of its own: whatever is neither control flow
        // nor a fetch is handed to it.
        AddStep(line, *fetch, true);
      } else if (i + 1 < lines.size() && lines[i + 1].Take("+")) {
        // A "+" in front of the next line makes it the second half of this instruction, so both
        // lines are consumed.
        AddStep(line, AssembleAlu(line, lines[++i]), false);
      } else {
        AddStep(line, AssembleAlu(line, std::nullopt), false);
      }
    }
    CloseExec();
  }

  std::vector<uint32_t> Link() {
    // An odd count is rounded up: three flows take two pairs, six words, and the unused half stays
    // zero.
    const size_t pair_count = (flows_.size() + 1) / 2;
    std::vector<uint32_t> words(pair_count * 3);
    for (size_t i = 0; i < flows_.size(); ++i) {
      ControlFlow& flow = flows_[i];
      if (!flow.label.empty()) {
        if (!labels_.contains(flow.label)) flow.line.Fail("there is no such label");
        flow.SetTarget(labels_[flow.label]);
      }
      // This must precede the insertion below. Pairs and steps both have three words, so the size
      // divided by three is the number of the next step.
      if (flow.is_exec()) flow.SetFirstStep(words.size() / 3);
      for (const Step& step : flow.steps) {
        words.insert(words.end(), step.instruction.words().begin(), step.instruction.words().end());
      }
      const uint64_t bits =
          uint64_t{flow.instruction.words()[1]} << 32 | flow.instruction.words()[0];
      // Two flows of 48 bits share three words. Flow 3 starts in the upper half of word 4 and
      // fills word 5; flow 2 has word 3 and the lower half of word 4, hence the "|=".
      const uint64_t placed = i % 2 ? bits << 16 : bits;
      words[i / 2 * 3 + i % 2] |= static_cast<uint32_t>(placed);
      words[i / 2 * 3 + i % 2 + 1] |= static_cast<uint32_t>(placed >> 32);
    }
    return words;
  }

 private:
  void SkipComments(Line& line) {
    while (line.Take("/*")) {
      // A number with no instruction behind it marks an ignored place. It is added as a flow, so
      // that the later ones keep their positions.
      if (IsControlFlowNumber(line.Through("*/")) &&
          (line.AtEnd() || line.StartsWith("/*") || line.StartsWith("label"))) {
        Add(ControlFlow::Ignored(line));
      }
    }
  }

  void AddLabel(Line& line) {
    // Closing first lets the flows of a split exec be counted, so the label gets the index of the
    // flow that comes next.
    CloseExec();
    if (!labels_.emplace(line.Word(), flows_.size()).second) line.Fail("the label exists already");
    line.ExpectEnd();
  }

  void Add(const ControlFlow& flow) {
    CloseExec();
    if (flow.is_exec()) {
      // An exec waits here until its steps are known, as their number decides into how many flows
      // it splits.
      exec_ = flow;
    } else {
      flows_.push_back(flow);
    }
  }

  void AddStep(const Line& line, const Instruction& instruction, bool is_fetch) {
    if (!exec_) line.Fail("it belongs to no exec");
    // The exchange clears the flag, so "serialize" holds for one step only.
    exec_->steps.push_back({instruction, is_fetch, std::exchange(is_serialized_, false)});
  }

  void CloseExec() {
    if (!exec_) return;
    for (const ControlFlow& part : exec_->Split()) flows_.push_back(part);
    exec_.reset();
  }

  std::vector<ControlFlow> flows_;
  std::map<std::string_view, uint32_t> labels_;
  std::optional<ControlFlow> exec_;  // the one that takes steps now
  bool is_serialized_ = false;       // of the next step
  FetchAssembler fetches_;
};

}  // namespace

std::vector<uint32_t> Assemble(std::string_view text) { return Program(text).Link(); }

std::vector<uint8_t> GuestBytes(std::span<const uint32_t> words) {
  std::vector<uint8_t> bytes;
  for (const uint32_t word : words) {
    // The highest byte goes first: 0x12345678 becomes 12 34 56 78.
    for (const int shift : {24, 16, 8, 0}) bytes.push_back(word >> shift);
  }
  return bytes;
}

}  // namespace microcode
