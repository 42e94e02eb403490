/*
 * Interprets a decoded shader program over a small group of lanes in lockstep, so that a test can
 * see what the shader computes. One instruction pointer walks the program while a bit mask says
 * which lanes take part; branches, loops and switches narrow that mask and put it back together at
 * their ends. Each other instruction first computes results for its active lanes and then writes
 * them, which lets derivatives look at neighbouring lanes. Temporaries belong to one run, while
 * inputs, outputs and discard flags live in the caller's lanes, and stores change the caller's
 * resources in place.
 */
#include "shader_executor.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "component_arithmetic.h"

namespace shader_executor {
namespace {

using namespace platform::shader;

// A loop aborts the test when it completes this many rounds, so a shader whose exit condition
// never comes true cannot hang it.
constexpr int kMostRounds = 100'000;

// NaN fails the comparison and becomes 0, which a plain clamp would not ensure.
float Saturate(float value) { return value > 0 ? std::min(value, 1.0f) : 0; }

// Holds references to the program, resources and lanes, which must outlive it. The mask passes
// through the control flow methods by reference: a callee takes out the lanes that leave, and the
// structure they left decides where they come back.
class Executor {
 public:
  Executor(const Program& program, Resources& resources, std::span<Lane> lanes)
      : program_(program), resources_(resources), lanes_(lanes), registers_(lanes.size()) {
    for (Registers& registers : registers_) {
      // Resizing fills the new registers with zeros, so a temp that is read before it is written
      // gives 0 in every run.
      registers.temps.resize(program.temps);
      for (const IndexableTemp& temp : program.indexable_temps) {
        registers.arrays[temp.id].resize(temp.registers);
      }
    }
  }

  void Run() {
    size_t next = 0;
    // Bit n stands for lane n, so four lanes start as binary 1111.
    uint32_t mask = (1u << lanes_.size()) - 1;
    Jumps jumps;
    Block(next, mask, jumps);
  }

 private:
  struct Registers {
    std::vector<Vector> temps;
    std::map<uint32_t, std::vector<Vector>> arrays;
  };
  // The lanes that have left the structures around a block.
  struct Jumps {
    // These lanes wait here until the innermost loop or switch ends, then go on behind it.
    uint32_t broken = 0;
    // These lanes wait only for the end of the loop's current round. A switch hands them outwards,
    // since it cannot continue by itself.
    uint32_t continued = 0;
  };

  Opcode At(size_t index) const { return program_.instructions[index].opcode; }

  // Runs up to the structure's end; `mask` loses the lanes that leave it.
  void Block(size_t& next, uint32_t& mask, Jumps& jumps) {
    while (next < program_.instructions.size()) {
      const Instruction& instruction = program_.instructions[next];
      // The end instruction is left for the caller to step over, because only the caller knows
      // whether it expects an else, a label or the end of a loop. An empty mask does not stop the
      // walk: the instructions must still be passed to find that end.
      if (IsEnd(instruction.opcode)) return;
      ++next;
      Statement(instruction, next, mask, jumps);
    }
  }

  // Reads the condition as raw bits, so any set bit counts as nonzero, even the sign of a float
  // -0. Lanes outside the mask are read too but never pass.
  uint32_t Passing(const Instruction& instruction, uint32_t mask) {
    uint32_t passing = 0;
    for (size_t lane = 0; lane < lanes_.size(); ++lane) {
      const bool is_set = Read(lane, instruction.operands[0], 0, true) != 0;
      if (mask >> lane & 1 && is_set == instruction.when_nonzero) passing |= 1 << lane;
    }
    return passing;
  }

  void Statement(const Instruction& instruction, size_t& next, uint32_t& mask, Jumps& jumps) {
    switch (instruction.opcode) {
      case Opcode::kIf: {
        uint32_t when_true = Passing(instruction, mask);
        // This must be settled before the first block runs, since that block may change the
        // condition's register and removes lanes from when_true.
        uint32_t when_false = mask & ~when_true;
        Block(next, when_true, jumps);
        // Both sides are walked even if no lane takes them. With mask 1111 and lanes 0 and 2
        // passing, the first block gets 0101 and the second 1010.
        if (At(next) == Opcode::kElse) Block(++next, when_false, jumps);
        ++next;
        // Only lanes that reached the end of their side go on; those that broke, continued or
        // returned are already gone from both masks.
        mask = when_true | when_false;
        return;
      }
      case Opcode::kLoop: {
        const size_t body = next;
        uint32_t after = 0;
        int rounds = 0;
        // The body is walked at least once even with an empty mask, because that is how next
        // reaches the end of the loop.
        do {
          next = body;
          Jumps own;
          Block(next, mask, own);
          after |= own.broken;
          // Continued lanes rejoin for the next round. Broken lanes collect in after, and returned
          // lanes are in neither set, so they stay off for good.
          mask |= own.continued;
          if (++rounds == kMostRounds) std::abort();
        } while (mask);
        ++next;
        mask = after;
        return;
      }
      case Opcode::kSwitch:
        return Switch(instruction, next, mask, jumps);
      case Opcode::kBreak:
        // Moves the active lanes out of the mask in one step, so the rest of the block does
        // nothing for them.
        jumps.broken |= std::exchange(mask, 0);
        return;
      case Opcode::kContinue:
        jumps.continued |= std::exchange(mask, 0);
        return;
      case Opcode::kRet:
        mask = 0;
        return;
      case Opcode::kRetc:
        mask &= ~Passing(instruction, mask);
        return;
      case Opcode::kDiscard:
        // A discarded lane stays in the mask and keeps computing, so its neighbours can still take
        // derivatives from it. Store checks the flag and drops its writes.
        if (program_.stage != Stage::kPixel) return;
        for (size_t lane = 0; lane < lanes_.size(); ++lane) {
          if (Passing(instruction, mask) >> lane & 1) lanes_[lane].discarded = true;
        }
        return;
      default:
        // Skipped code is walked with an empty mask and must have no effect.
        if (mask) Execute(instruction, mask);
    }
  }

  void Switch(const Instruction& instruction, size_t& next, uint32_t& mask, Jumps& jumps) {
    // The selectors are read once, before any case runs, because a case body may overwrite the
    // register they come from.
    std::vector<uint32_t> selectors;
    for (size_t lane = 0; lane < lanes_.size(); ++lane) {
      selectors.push_back(Read(lane, instruction.operands[0], 0, true));
    }
    // A lane takes the default where no label of the whole switch is its own.
    uint32_t labelled = 0;
    int depth = 1;
    // Looks ahead through the whole switch, since a default may stand before the cases that take
    // lanes away from it. The depth keeps labels of nested switches out.
    for (size_t i = next; depth > 0; ++i) {
      if (depth == 1 && At(i) == Opcode::kCase) labelled |= Matching(i, selectors);
      depth += DepthChange(At(i));
    }
    // Lanes without a label skip the switch, unless a default turns up below and takes them in.
    uint32_t after = mask & ~labelled;
    uint32_t broken = 0;
    while (At(next) != Opcode::kEndSwitch) {
      uint32_t entering = 0;
      // Labels that follow each other directly share one body, so their lanes are gathered before
      // it runs.
      for (; IsLabel(At(next)); ++next) {
        if (At(next) == Opcode::kDefault) {
          entering |= mask & ~labelled;
          after = 0;
        } else {
          entering |= mask & Matching(next, selectors);
        }
      }
      Jumps own;
      Block(next, entering, own);
      // Lanes still in entering ran to the next label without a break. They leave the switch as
      // well and do not enter the next body.
      broken |= own.broken | entering;
      jumps.continued |= own.continued;
    }
    ++next;
    mask = after | broken;
  }

  uint32_t Matching(size_t label, const std::vector<uint32_t>& selectors) const {
    uint32_t matching = 0;
    for (size_t lane = 0; lane < selectors.size(); ++lane) {
      if (selectors[lane] == program_.instructions[label].operands[0].immediate[0]) {
        matching |= 1 << lane;
      }
    }
    return matching;
  }

  // A negative temp means a constant index. Otherwise the lane's own register is added: for r0.x+4
  // with r0.x at 2 the result is 6, and another lane may get a different one.
  uint32_t IndexOf(size_t lane, const Index& index) const {
    return index.value + (index.temp < 0 ? 0 : registers_[lane].temps[index.temp][index.component]);
  }

  // Finds where a lane's operand is stored, for reading and writing alike. The pointer is for
  // immediate use; it can refer to the shared zero row below.
  Vector* Register(size_t lane, const Operand& operand) {
    Lane& state = lanes_[lane];
    const uint32_t first = operand.dimensions ? IndexOf(lane, operand.indices[0]) : 0;
    switch (operand.type) {
      case OperandType::kTemp:
        return &registers_[lane].temps[first];
      case OperandType::kIndexableTemp:
        return &registers_[lane].arrays[first].at(IndexOf(lane, operand.indices[1]));
      case OperandType::kInput:
        // With two dimensions the first index picks the vertex and the second the register; with
        // one, the register belongs to the first vertex.
        return operand.dimensions == 2 ? &state.inputs.at(first).at(operand.indices[1].value)
                                       : &state.inputs[0].at(first);
      case OperandType::kOutput:
        return &state.outputs.at(first);
      case OperandType::kConstantBuffer: {
        static Vector zero;
        // Cleared on each call so that a row past the end of a constant buffer reads as zeros,
        // whatever was done through an earlier pointer.
        zero = {};
        auto& rows = resources_.constants[first];
        const uint32_t row = IndexOf(lane, operand.indices[2]);
        return row < rows.size() ? &rows[row] : &zero;
      }
      default:
        return &state.specials[operand.type];
    }
  }

  // The component that a destination's component `i` takes.
  uint32_t Read(size_t lane, const Operand& operand, uint32_t i, bool integer) {
    const uint32_t component = operand.swizzle[i];
    uint32_t value = operand.type == OperandType::kImmediate
                         ? operand.immediate[component]
                         : (*Register(lane, operand))[component];
    if (integer) {
      // Modifiers follow the instruction's type, and the absolute value comes before the negation.
      // As an integer, -5 under both becomes 5 and then -5 again.
      if (operand.absolute && I(value) < 0) value = -value;
      return operand.negate ? -value : value;
    }
    // For floats only the sign bit changes, so without modifiers the bits pass through untouched,
    // and integers can travel this way too.
    if (operand.absolute) value &= 0x7FFFFFFF;
    return operand.negate ? value ^ 0x80000000 : value;
  }

  // Components outside the destination's mask keep their old value. Sources were already swizzled
  // to line up with the destination, so component i goes to component i.
  void Write(size_t lane, const Instruction& instruction, const Operand& destination,
             const Vector& value) {
    for (uint32_t i = 0; i < 4; ++i) {
      if (!(destination.mask >> i & 1)) continue;
      (*Register(lane, destination))[i] =
          instruction.saturate ? U(Saturate(F(value[i]))) : value[i];
    }
  }

  void Execute(const Instruction& instruction, uint32_t mask) {
    // All lanes read before any writes, because neighbours read each other's values.
    std::vector<std::array<Vector, 2>> results(lanes_.size());
    for (size_t lane = 0; lane < lanes_.size(); ++lane) {
      if (mask >> lane & 1) results[lane] = Results(lane, instruction);
    }
    for (size_t lane = 0; lane < lanes_.size(); ++lane) {
      if (!(mask >> lane & 1)) continue;
      switch (instruction.opcode) {
        case Opcode::kEmitStream:
          lanes_[lane].emitted.push_back(lanes_[lane].outputs);
          break;
        case Opcode::kCutStream:
        case Opcode::kStoreRaw:
        case Opcode::kStoreUavTyped:
        case Opcode::kAtomicAnd:
        case Opcode::kAtomicOr:
          // Stores read their operands here, lane by lane in ascending order, so a later lane's
          // atomic works on what an earlier lane left.
          Store(lane, instruction);
          break;
        case Opcode::kSinCos:
        case Opcode::kUDiv:
        case Opcode::kUMul:
          // These have two destinations. The second is written first, so if both name the same
          // component, the first destination's value remains.
          Write(lane, instruction, instruction.operands[1], results[lane][1]);
          [[fallthrough]];
        default:
          Write(lane, instruction, instruction.operands[0], results[lane][0]);
      }
    }
  }

  // Computes without writing registers. Sources start at operand 1, or at operand 2 where an
  // instruction has two destinations; the second vector stays zero unless there are two.
  std::array<Vector, 2> Results(size_t lane, const Instruction& instruction) {
    const auto& operands = instruction.operands;
    std::array<Vector, 2> results{};
    Vector& result = results[0];
    const auto read = [&](size_t operand, uint32_t i) {
      return Read(lane, operands[operand], i, false);
    };
    switch (instruction.opcode) {
      case Opcode::kEmitStream:
      case Opcode::kCutStream:
      case Opcode::kStoreRaw:
      case Opcode::kStoreUavTyped:
      case Opcode::kAtomicAnd:
      case Opcode::kAtomicOr:
        return results;
      case Opcode::kDp2:
      case Opcode::kDp4: {
        float sum = 0;
        for (uint32_t i = 0; i < (instruction.opcode == Opcode::kDp2 ? 2 : 4); ++i) {
          sum += F(read(1, i)) * F(read(2, i));
        }
        result.fill(U(sum));
        return results;
      }
      case Opcode::kSinCos:
        for (uint32_t i = 0; i < 4; ++i) {
          results[0][i] = U(std::sin(F(read(2, i))));
          results[1][i] = U(std::cos(F(read(2, i))));
        }
        return results;
      case Opcode::kUDiv:
      case Opcode::kUMul:
        for (uint32_t i = 0; i < 4; ++i) {
          const uint32_t a = read(2, i);
          const uint32_t b = read(3, i);
          const uint64_t product = uint64_t{a} * b;
          const bool is_product = instruction.opcode == Opcode::kUMul;
          // The product splits into high and low words: 0x80000000 times 2 gives 1 and 0. Division
          // gives quotient and remainder, 7 by 2 being 3 and 1, and a zero divisor sets all bits
          // in both.
          results[0][i] = is_product ? product >> 32 : b ? a / b : kAllOnes;
          results[1][i] = is_product ? product : b ? a % b : kAllOnes;
        }
        return results;
      case Opcode::kDerivRtxCoarse:
      case Opcode::kDerivRtxFine:
      case Opcode::kDerivRtyCoarse:
        for (uint32_t i = 0; i < 4; ++i) {
          result[i] = U(Derivative(lane, instruction, operands[1], i));
        }
        return results;
      case Opcode::kLdRaw:
        return {LoadRaw(operands[2], read(1, 0))};
      case Opcode::kLd:
      case Opcode::kLdMs:
      case Opcode::kLdUavTyped:
      case Opcode::kSampleL:
      case Opcode::kSampleD:
      case Opcode::kLod: {
        const Vector texel = ReadTexture(lane, instruction);
        // The resource operand's swizzle chooses which texel component lands in each result
        // component.
        for (uint32_t i = 0; i < 4; ++i) result[i] = texel[operands[2].swizzle[i]];
        return results;
      }
      default:
        return {ComputeComponents(lane, instruction)};
    }
  }

  Vector ComputeComponents(size_t lane, const Instruction& instruction) {
    Vector result;
    const bool integer = IsInteger(instruction.opcode);
    for (uint32_t i = 0; i < 4; ++i) {
      // Sources the instruction does not have stay 0.
      uint32_t sources[4] = {};
      for (size_t s = 1; s < instruction.operand_count; ++s) {
        sources[s - 1] = Read(lane, instruction.operands[s], i, integer);
      }
      result[i] = Compute(instruction.opcode, sources[0], sources[1], sources[2], sources[3]);
    }
    return result;
  }

  Vector LoadRaw(const Operand& view, uint32_t address) {
    auto& buffers =
        view.type == OperandType::kResource ? resources_.raw_views : resources_.raw_outputs;
    const auto& words = buffers[view.indices[0].value];
    Vector result;
    for (uint32_t i = 0; i < 4; ++i) {
      // The address counts bytes and the swizzle counts words from there: address 20 with
      // component y reads word 5 + 1 = 6. Each word past the end reads as 0 on its own.
      const uint32_t word = (address >> 2) + view.swizzle[i];
      result[i] = word < words.size() ? words[word] : 0;
    }
    return result;
  }

  float Derivative(size_t lane, const Instruction& instruction, const Operand& source, uint32_t i) {
    // Differences need a full quad, with lanes 0 and 1 above lanes 2 and 3; anything else has a
    // derivative of 0.
    if (program_.stage != Stage::kPixel || lanes_.size() != 4) return 0;
    const auto read = [&](size_t neighbour) { return F(Read(neighbour, source, i, false)); };
    switch (instruction.opcode) {
      case Opcode::kDerivRtxFine:
        // Fine uses the lane's own row, so lane 2 gets lane 3 minus lane 2. The coarse forms give
        // the whole quad the difference from lane 0.
        return read(lane | 1) - read(lane & ~1u);
      case Opcode::kDerivRtyCoarse:
        return read(2) - read(0);
      default:
        return read(1) - read(0);
    }
  }

  // Textures

  static Vector Texel(const Texture& texture, int64_t x, int64_t y, int64_t layer, uint32_t level) {
    // Levels lie one after another, each with all its layers, row by row. In a 4x4 texture with
    // two layers, level 1 starts at 32, and its texel (1, 1) in layer 1 is at 32 + (1 * 2 + 1) * 2
    // + 1 = 39.
    size_t offset = 0;
    uint32_t width = texture.width;
    uint32_t height = texture.height;
    if (level >= texture.levels) return {};
    for (uint32_t i = 0; i < level; ++i) {
      offset += size_t{width} * height * texture.layers;
      width = std::max(width / 2, 1u);
      height = std::max(height / 2, 1u);
    }
    // Coordinates are signed and wide so that a negative offset shows up here as outside, giving
    // zeros, and does not wrap round.
    if (x < 0 || y < 0 || layer < 0 || x >= width || y >= height || layer >= texture.layers) {
      return {};
    }
    return texture.texels.at(offset + (layer * height + y) * width + x);
  }

  Vector ReadTexture(size_t lane, const Instruction& instruction) {
    const auto& operands = instruction.operands;
    const Operand& resource = operands[2];
    const auto& declaration = *program_.FindResource(resource);
    const ViewDimension dimension = declaration.dimension;
    auto& textures =
        resource.type == OperandType::kResource ? resources_.textures : resources_.typed_outputs;
    const Texture& texture =
        declaration.is_range()
            ? resources_.indexed_textures[{declaration.space, IndexOf(lane, resource.indices[1])}]
            : textures[resource.indices[0].value];
    const auto address = [&](uint32_t i) { return Read(lane, operands[1], i, false); };
    const auto& offset = instruction.texel_offset;

    if (instruction.opcode == Opcode::kLd || instruction.opcode == Opcode::kLdUavTyped ||
        instruction.opcode == Opcode::kLdMs) {
      const int64_t x = I(address(0)) + offset[0];
      if (dimension == ViewDimension::kBuffer) return Texel(texture, x, 0, 0, 0);
      const int64_t y = I(address(1)) + offset[1];
      if (instruction.opcode == Opcode::kLdMs) {
        // Samples of a multisampled texture are stored as layers, so the sample index takes the
        // layer's place.
        return Texel(texture, x, y, Read(lane, operands[3], 0, false), 0);
      }
      const int64_t layer = dimension == ViewDimension::k2D ? 0 : I(address(2)) + offset[2];
      return Texel(texture, x, y, layer, address(3));
    }

    std::array<float, 3> at{F(address(0)), F(address(1)), F(address(2))};
    float layer = 0;
    if (dimension == ViewDimension::k2DArray) layer = std::nearbyint(at[2]);
    // A cube is stored as six layers, and the face found for the direction becomes the layer.
    if (dimension == ViewDimension::kCube) at = OnFace(at, layer);
    if (instruction.opcode == Opcode::kLod) {
      // Takes the distances from lanes 1 and 2 to lane 0, so those lanes must exist and all lanes
      // get the same level. The clamped level comes first, the unclamped one second.
      const float level = Level(texture, Span(instruction, 1), Span(instruction, 2));
      return {U(std::clamp(level, 0.0f, texture.levels - 1.0f)), U(level), 0, 0};
    }
    float level;
    if (instruction.opcode == Opcode::kSampleL) {
      level = F(Read(lane, operands[4], 0, false));
    } else {
      const auto gradient = [&](size_t operand) {
        return std::array<float, 2>{F(Read(lane, operands[operand], 0, false)),
                                    F(Read(lane, operands[operand], 1, false))};
      };
      level = Level(texture, gradient(4), gradient(5));
    }
    // There is no blending between levels: 1.2 reads level 1. A gradient of zero makes the level
    // minus infinity, which the clamp turns into level 0.
    const auto nearest =
        static_cast<uint32_t>(std::clamp(std::nearbyint(level), 0.0f, texture.levels - 1.0f));
    // Picks the nearest texel and clamps to the edge. With size 8 at level 1 there are four
    // texels: 0.6 gives floor(2.4) = 2, and a shift of 2 would reach 4 but stops at 3.
    const auto place = [&](float coordinate, uint32_t size, int8_t shift) {
      const float last = std::max(size >> nearest, 1u) - 1.0f;
      return static_cast<int64_t>(
          std::clamp(std::floor(coordinate * (last + 1)) + shift, 0.0f, last));
    };
    if (dimension == ViewDimension::k3D) {
      // Slices shrink with the level, which Texel does not know: volumes have one.
      layer = place(at[2], texture.layers, offset[2]);
    }
    // When sampling, a layer out of range becomes the nearest existing one, whereas the loads
    // above return zeros for it.
    layer = std::clamp(layer, 0.0f, texture.layers - 1.0f);
    return Texel(texture, place(at[0], texture.width, offset[0]),
                 place(at[1], texture.height, offset[1]), static_cast<int64_t>(layer), nearest);
  }

  // Measures both gradients in texels and takes the longer. With width 256, a step of 1/64 covers
  // 4 texels, which is level 2.
  static float Level(const Texture& texture, std::array<float, 2> dx, std::array<float, 2> dy) {
    const auto length = [&](const std::array<float, 2>& d) {
      return std::hypot(d[0] * texture.width, d[1] * texture.height);
    };
    return std::log2(std::max(length(dx), length(dy)));
  }

  // How far a texture coordinate moves from the quad's first pixel to a neighbour.
  std::array<float, 2> Span(const Instruction& instruction, size_t neighbour) {
    std::array<float, 2> span{};
    for (uint32_t i = 0; i < 2; ++i) {
      span[i] = F(Read(neighbour, instruction.operands[1], i, false)) -
                F(Read(0, instruction.operands[1], i, false));
    }
    return span;
  }

  // The place on the face that a direction points at.
  static std::array<float, 3> OnFace(std::array<float, 3> direction, float& face) {
    const auto [x, y, z] = direction;
    const float ax = std::abs(x), ay = std::abs(y), az = std::abs(z);
    float s, t, major;
    // The largest component picks the face, with ties going to z, then y. Direction (0.5, 0, -1)
    // lands on face 5 with s = -0.5 and t = 0, which map to (0.25, 0.5).
    if (az >= ax && az >= ay) {
      face = z < 0 ? 5 : 4, s = z < 0 ? -x : x, t = -y, major = az;
    } else if (ay >= ax) {
      face = y < 0 ? 3 : 2, s = x, t = y < 0 ? -z : z, major = ay;
    } else {
      face = x < 0 ? 1 : 0, s = x < 0 ? z : -z, t = -y, major = ax;
    }
    return {(s / major + 1) / 2, (t / major + 1) / 2, 0};
  }

  void Store(size_t lane, const Instruction& instruction) {
    const auto& operands = instruction.operands;
    const uint32_t id = operands[0].indices[0].value;
    const uint32_t address = Read(lane, operands[1], 0, true);
    if (instruction.opcode == Opcode::kCutStream || lanes_[lane].discarded) return;
    if (instruction.opcode == Opcode::kStoreUavTyped) {
      auto& texels = resources_.typed_outputs[id].texels;
      // A typed store past the end is dropped. The address is a flat texel index, and all four
      // components are replaced.
      if (address >= texels.size()) return;
      for (uint32_t i = 0; i < 4; ++i) texels[address][i] = Read(lane, operands[2], i, false);
      return;
    }
    auto& words = resources_.raw_outputs[id];
    uint32_t word = address >> 2;
    // An atomic's operand has no components, and means one word.
    const uint32_t mask = instruction.opcode == Opcode::kStoreRaw ? operands[0].mask : 1;
    for (uint32_t i = 0; i < 4; ++i) {
      if (!(mask >> i & 1)) continue;
      // Each word is checked separately, so a store that crosses the end keeps the part that fits.
      // Address 8 with mask xy writes words 2 and 3.
      if (word < words.size()) {
        const uint32_t value = Read(lane, operands[2], i, true);
        if (instruction.opcode == Opcode::kStoreRaw) words[word] = value;
        if (instruction.opcode == Opcode::kAtomicAnd) words[word] &= value;
        if (instruction.opcode == Opcode::kAtomicOr) words[word] |= value;
      }
      ++word;
    }
  }

  const Program& program_;
  Resources& resources_;
  std::span<Lane> lanes_;
  std::vector<Registers> registers_;
};

}  // namespace

// Temporaries vanish when this returns; what the shader did is then found in lanes and resources.
void Run(const Program& program, Resources& resources, std::span<Lane> lanes) {
  Executor(program, resources, lanes).Run();
}

}  // namespace shader_executor
