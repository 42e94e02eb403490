// The microcode interpreter, the translation in the executor and the translation on the device
// share no arithmetic. Here they run the same vertex shaders, and have to agree.

#include <fmt/format.h>

#include <cfloat>
#include <cmath>

#include "random_programs.h"
#include "shader_assembler.h"
#include "shader_test.h"
#include "zub/graphics/shader_interpreter.h"
#include "zub/memory/memory.h"

namespace guest_shaders {
namespace {

// A vertex has three inputs, which a body finds in r1 to r3, and the place of its point. What the
// body leaves in r4 to r7 is compared.
using Inputs = std::array<Float4, 3>;
using Results = std::array<Float4, 4>;

// Runs a vertex shader three ways over the same vertices and constants, and reports the first
// vertex whose results differ. A test fills state_ and calls SetVertices, then passes Compare a
// body, which goes into kProgram between the fetch of the inputs and the export of r4 to r7.
// Interpret, Execute and Draw each turn the exports into Results, and Agree compares the
// interpreter with the executor and the executor with the device. Some tests also hold the
// returned results against numbers worked out by hand, which catches a mistake that all three
// share.
constexpr uint32_t kVertexWords = 16;
// A byte address, as the next one is. Vertices take 64 bytes each from address 0, so 512 fit below
// it; the largest set here, all pairs of thirteen values, has 169.
constexpr uint32_t kRawDataAddress = 0x8000;
// The results lie last, so SetVertices can size the memory by the number of vertices.
constexpr uint32_t kResultsAddress = 0x10000;

// Stride and offsets count words, and a vertex is four vectors of four: the inputs at 0, 4 and 8,
// and the position at 12. Bodies must keep to this use of registers: r0.x holds the vertex index,
// and r4 begins with the position, not with zeros.
constexpr const char* kProgram = R"(
  exec
    vfetch_full r1, r0.x, vf95, DataFormat=FMT_32_32_32_32_FLOAT, Stride=16
    vfetch_mini r2, Offset=4, DataFormat=FMT_32_32_32_32_FLOAT
    vfetch_mini r3, Offset=8, DataFormat=FMT_32_32_32_32_FLOAT
    vfetch_mini r4, Offset=12, DataFormat=FMT_32_32_32_32_FLOAT
    max oPos, r4, r4
  {}
  exece
    max o0, r4, r4
    max o1, r5, r5
    max o2, r6, r6
    max o3, r7, r7
)";

constexpr const char* kStoreResults = R"(
dcl_uav_raw u0
dcl_input_ps v0.xyzw constant
dcl_input_ps v1.xyzw constant
dcl_input_ps v2.xyzw constant
dcl_input_ps v3.xyzw constant
dcl_input_ps_siv v4.xyzw noperspective position
dcl_temps 1
ftou r0.x, v4.x
imad r0, r0.x, l(64), l(0x10000, 0x10010, 0x10020, 0x10030)
store_raw u0.xyzw, r0.x, v0
store_raw u0.xyzw, r0.y, v1
store_raw u0.xyzw, r0.z, v2
store_raw u0.xyzw, r0.w, v3
ret
)";

struct Interpolators : ShaderInterpreter::ExportSink {
  void Export(uint32_t number, const Float4& value, uint32_t) override {
    // Exports beyond the four results are dropped.
    if (number < results.size()) results[number] = value;
  }
  Results results{};
};

class ThreeOpinions : public DeviceTest {
 protected:
  ThreeOpinions() { EXPECT_TRUE(memory_.Initialize()); }

  void SetVertices(const std::vector<Inputs>& vertices) {
    vertices_ = vertices;
    state_.memory.resize(kResultsAddress / 4 + vertices.size() * sizeof(Results) / 4);
    for (size_t i = 0; i < vertices.size(); ++i) {
      // Puts point i on the centre of pixel i in a row as wide as there are vertices: of three,
      // the first lies at 0.5 / 3 * 2 - 1, about -0.67. The pixel shader finds the slot for the
      // results from this place.
      const Float4 position{(i + 0.5f) / vertices.size() * 2 - 1, 0, 0, 1};
      std::memcpy(&state_.memory[i * kVertexWords], &vertices[i], sizeof(Inputs));
      std::memcpy(&state_.memory[i * kVertexWords + 12], &position, sizeof position);
    }
    // Buffer 0 is what the program calls vf95. Numbers run downwards, so buffer 4 is vf91.
    state_.SetVertexBuffer(0, 0);
  }

  // Answers with the interpreter's results.
  std::vector<Results> Compare(const std::string& body, const Configuration& configuration = {}) {
    // The key names the four interpolators that kProgram exports.
    const GuestShader shader = GuestShader::Vertex(fmt::format(fmt::runtime(kProgram), body),
                                                   GuestShader::VertexKey(0b1111), configuration);
    const std::vector<Results> interpreted = Interpret(shader);
    const std::vector<Results> executed = Execute(shader);
    const std::vector<Results> drawn = Draw(shader);
    for (size_t i = 0; i < vertices_.size(); ++i) {
      if (Agree(interpreted[i], executed[i], 1e-6f) &&
          Agree(executed[i], drawn[i], device_tolerance_)) {
        continue;
      }
      ADD_FAILURE() << body << "\ninputs " << testing::PrintToString(vertices_[i])
                    << "\ninterpreter " << testing::PrintToString(interpreted[i])
                    << "\nexecutor    " << testing::PrintToString(executed[i]) << "\ndevice      "
                    << testing::PrintToString(drawn[i]);
      // One vertex is enough to show the fault; a wrong operation would often fail on dozens.
      break;
    }
    return interpreted;
  }

  // Applies between the executor and the device only; the interpreter and the executor are held to
  // 1e-6.
  float device_tolerance_ = 1e-6f;
  bool heeds_sign_of_zero_ = false;

 private:
  // Hosts may flush denormals.
  bool Agree(const Results& left, const Results& right, float tolerance) const {
    // The tolerance is absolute up to 1 and relative above: 1e-6 allows 0.0003 at 300. A flushed
    // denormal is therefore equal to zero.
    for (size_t i = 0; i < 16; ++i) {
      const float a = left[i / 4][i % 4];
      const float b = right[i / 4][i % 4];
      // Has to come before the comparison below, for which 0 and -0 are equal.
      if (heeds_sign_of_zero_ && a == 0 && b == 0 && std::signbit(a) != std::signbit(b)) {
        return false;
      }
      if (a == b || (std::isnan(a) && std::isnan(b))) continue;
      // An infinite `a` would make the tolerance infinite and let any number pass. The negated
      // comparison also turns down a NaN on one side only, since comparing with NaN is false.
      if (std::isinf(a) || !(std::abs(a - b) <= tolerance * std::max(std::abs(a), 1.0f))) {
        return false;
      }
    }
    return true;
  }

  std::vector<Results> Interpret(const GuestShader& shader) {
    const auto registers = std::make_unique<RegisterFile>();
    const auto load = [&](uint32_t first, const auto& block) {
      std::memcpy(registers->data() + first, &block, sizeof block);
    };
    load(reg::SHADER_CONSTANT_000_X, state_.floats);
    load(reg::SHADER_CONSTANT_FETCH_00_0, state_.fetch);
    load(reg::SHADER_CONSTANT_BOOL_000_031, state_.flow);
    // Gives the vertex shader the whole range of float constants, so that c0 is the first of
    // state_.floats.
    load(reg::SQ_VS_CONST, reg::ConstantRange{.last_index = kUcodeFloatConstantCount - 1});
    // Copied to physical address 0, so that the addresses in the fetch constants mean the same
    // here as for the other two.
    std::ranges::copy(test_device::Bytes(state_.memory), memory_.HostAddressOfPhysical(0));

    std::vector<Results> results;
    for (size_t i = 0; i < vertices_.size(); ++i) {
      Interpolators sink;
      // A new interpreter for each vertex, so no register, predicate or address is left over from
      // the one before.
      ShaderInterpreter interpreter(*registers, GuestMemoryReader(memory_));
      interpreter.SetShader(xenos::ShaderType::kVertex, shader.shader().ucode_data());
      interpreter.SetExportSink(&sink);
      interpreter.registers()[0][0] = i;
      EXPECT_TRUE(interpreter.Execute());
      results.push_back(sink.results);
    }
    return results;
  }

  std::vector<Results> Execute(const GuestShader& shader) {
    constexpr size_t kLanesInRun = 16;
    std::vector<Lane> lanes(vertices_.size());
    for (uint32_t i = 0; i < lanes.size(); ++i) lanes[i].inputs[0][0][0] = i;
    for (size_t i = 0; i < lanes.size(); i += kLanesInRun) {
      // The lanes go in groups of at most sixteen: 169 vertices make ten full groups and one of
      // nine.
      shader.Run(state_, {&lanes[i], std::min(kLanesInRun, lanes.size() - i)});
    }
    std::vector<Results> results(lanes.size());
    for (size_t i = 0; i < lanes.size(); ++i) {
      // The first four outputs are o0 to o3, in the order of Results.
      std::memcpy(&results[i], &lanes[i].outputs, sizeof(Results));
    }
    return results;
  }

  std::vector<Results> Draw(const GuestShader& shader) {
    const UINT count = vertices_.size();
    DeviceDraw draw(
        gpu_,
        {shader, test_device::Code(store_results_), count, 1, count, true, DXGI_FORMAT_UNKNOWN},
        state_);
    std::vector<Results> results(count);
    std::memcpy(results.data(), &draw.Run().ReadMemory()[kResultsAddress / 4],
                count * sizeof(Results));
    return results;
  }

  zub::memory::Memory memory_;
  const std::vector<uint8_t> store_results_ = shader_assembler::Assemble("ps", kStoreResults);
  std::vector<Inputs> vertices_;
};

// Every pair of the values meets in x and in w of r1 and r2, and in x and y of r1.
std::vector<Inputs> AllPairs(const std::vector<float>& values) {
  std::mt19937 random = MakeRandom();
  // Fills the remaining components, so that operations over more than two of them see mixtures as
  // well.
  const auto any = [&] { return values[random() % values.size()]; };
  std::vector<Inputs> vertices;
  for (const float a : values) {
    for (const float b : values) {
      vertices.push_back({{{a, b, any(), a}, {b, any(), any(), b}, {any(), any(), any(), any()}}});
    }
  }
  return vertices;
}

// NaN has to stay last: VectorOperations removes it with pop_back.
const std::vector<float> kEdgeValues = {0.0f,   -0.0f, 1,        -1,        0.5f,       -0.5f, 2.5f,
                                        300.7f, -1000, -FLT_MAX, kInfinity, -kInfinity, kNan};

// r5 gets the predicate, and r6 tells the address register.
constexpr const char* kShowState = "(p0) seq r5, r0, r0\n max r6, c[128+a0], c[128+a0]\n";

TEST_F(ThreeOpinions, VectorOperations) {
  // Each constant holds its own number, so c[128+a0] reads as 128 plus the address register.
  for (uint32_t i = 0; i < state_.floats.size(); ++i) state_.floats[i].fill(i);
  for (uint32_t number = 0; number <= static_cast<uint32_t>(AluVectorOpcode::kMaxA); ++number) {
    const AluVectorOpcode opcode{number};
    const AluVectorOpcodeInfo& info = GetAluOpcodeInfo(opcode);
    // Which of NaN and a number is the largest of four is open, and so is the sign of a sum of
    // zeros.
    std::vector<float> values = kEdgeValues;
    if (opcode == AluVectorOpcode::kMax4) values.pop_back();
    // Operations from kDp4 on may add zeros of both signs, so only those before it are held to the
    // sign.
    heeds_sign_of_zero_ = opcode < AluVectorOpcode::kDp4;
    SetVertices(AllPairs(values));

    const auto operation = [&](const char* result, std::array<const char*, 3> operands) {
      std::string line = fmt::format("{}{}", info.name, result);
      // An empty source mask marks the end of the operands, so the same three strings serve
      // operations of one, two or three.
      for (uint32_t i = 0; i < 3 && info.source_masks[i]; ++i) {
        line += fmt::format(", {}", operands[i]);
      }
      return line + "\n";
    };
    // kShowState directly follows the first operation, because the two after it may change the
    // predicate and the address register again. Those try modifiers, swizzles and write masks, and
    // between them fill all of r7.
    Compare("exec\n" + operation(" r4", {"r1", "r2", "r3"}) + kShowState +
            operation("_sat r7.x_z_", {"-r1.wzyx", "r_abs[2].yxxw", "-r_abs[3]"}) +
            operation(" r7._y_w", {"r1", "r1.xyxx", "r3"}));
  }
}

TEST_F(ThreeOpinions, ScalarOperations) {
  using enum AluScalarOpcode;
  for (uint32_t i = 0; i < state_.floats.size(); ++i) state_.floats[i].fill(i);
  // Operations that take a constant and a register get their constants from here. The other
  // constants keep their numbers, which kShowState needs.
  state_.floats[0] = {0, kInfinity, -2, kNan};
  for (uint32_t number = 0; number <= static_cast<uint32_t>(kRetainPrev); ++number) {
    const AluScalarOpcode opcode{number};
    const AluScalarOpcodeInfo& info = GetAluOpcodeInfo(opcode);
    if (std::string_view(info.name).starts_with("opcode_")) continue;
    const bool is_angle = opcode == kSin || opcode == kCos;
    // Sines, cosines and the operations from kExp to kRsq are approximated by the device, so they
    // get ten times the tolerance.
    device_tolerance_ = is_angle || (opcode >= kExp && opcode <= kRsq) ? 1e-5f : 1e-6f;
    heeds_sign_of_zero_ = !is_angle && opcode != kLog && opcode != kLogc;
    SetVertices(AllPairs(is_angle ? std::vector{0.0f, 0.5f, -1.0f, 3.0f} : kEdgeValues));

    // The operands of four uses, each of which finds r2.x as the previous scalar.
    std::array<const char*, 4> operands{"", "", "", ""};
    if (info.operands == AluScalarOperands::kConstantAndRegister) {
      operands = {", c0.x, r1.x", ", c0.y, r2.x", ", -c0.z, -r3.x", ", c0.w, r1.y"};
    } else if (info.component_count == 2) {
      operands = {", r1.xy", ", r1.xx", ", -r1.yx", ", r_abs[3].zw"};
    } else if (info.component_count == 1) {
      operands = {", r1.x", ", r3.w", ", -r1.y", ", r_abs[3].z"};
    }
    std::string body = "exec\n";
    // Each use writes one component of r4. The order runs backwards so that x, with the plain
    // operand, comes last, and its predicate and address are the ones kShowState finds. The maxs
    // in front resets the previous scalar, or each use would depend on the one before.
    for (const uint32_t i : {3, 2, 1, 0}) {
      body += fmt::format("maxs r0._, r2.xx\n{} r4.{}{}\n", info.name, "xyzw"[i], operands[i]);
    }
    // r7 shows the scalar that the last use leaves behind, plain and saturated.
    Compare(body + kShowState + "retain_prev r7.x\nretain_prev_sat r7.y\n");
  }
}

TEST_F(ThreeOpinions, HalvesOfAnInstructionMeet) {
  for (uint32_t i = 0; i < state_.floats.size(); ++i) state_.floats[i] = {i * 1.0f, 0, 0, 3};
  SetVertices({{{{1, 2, 3, 4}, {5, 6, 7, 8}}}});
  const struct {
    const char* body;
    Float4 r4;
  } kCases[] = {
      {"add r4, r1, r2\n + muls r4._y__, r1.zw", {6, 12, 10, 12}},
      {"max r4, r1, r1\n add r4.x, r4.w, r4.w\n + maxs r4.w, r4.xx", {8, 2, 3, 1}},
      {"maxa r4, r1, r1\n + maxs r4.x, c[10+a0].xx", {14, 2, 3, 4}},
      // An operation reads its constants before it changes the address register.
      {"maxa r4, c[10+a0], c[10+a0]", {10, 0, 0, 3}},
      {"max r4, r1, r1\n maxas r4.x, c[10+a0].wx", {10, 2, 3, 4}},
      {"max r4, r1, r1\n setp_gt r0._, r1.x\n (p0) setp_eq r4.x, r1.x\n (p0) max r4, r2, r2",
       {1, 2, 3, 4}},
      {"setp_gt r0._, r1.x\n (p0) exec\n max r4, r1, r1\n + setp_clr r0._\n (p0) max r4, r2, r2",
       {1, 2, 3, 4}},
  };
  for (const auto& [body, r4] : kCases) {
    EXPECT_EQ(Compare(std::string("exec\n") + body)[0][0], r4) << body;
  }
}

TEST_F(ThreeOpinions, VertexFormatsInEveryByteOrder) {
  SetVertices(std::vector<Inputs>(12));
  // No half and no float among these is a denormal, infinite or NaN, however the bytes are swapped.
  std::mt19937 random = MakeRandom();
  // Points into state_.memory, so SetVertices must not resize it from here on. Vertex 11 at stride
  // 5 and offset 7 ends at word 66, well within the 128.
  const std::span data(&state_.memory[kRawDataAddress / 4], 128);
  for (uint32_t number = 0; number < xenos::kTextureFormatCount; ++number) {
    const VertexFormatInfo* format = FindVertexFormat(xenos::TextureFormat{number});
    if (!format && number != 2) continue;
    for (uint32_t& word : data) word = random();
    if (format && format->numbers == VertexNumbers::kFloat) {
      // Each byte becomes x0111xxx in binary, so whichever byte ends up on top, the exponent of a
      // half is 14 or 15 and that of a float from 112 to 127, far from 0 and from all ones.
      for (uint32_t& word : data) word = (word & 0x87878787) | 0x38383838;
    } else {
      // Random words would seldom hit the ends of the ranges, so the first six are zero, all ones,
      // and words with the top bits of their fields set.
      std::ranges::copy(std::array{0u, ~0u, 0x80808080u, 0x80008000u, 0xA0080200u, 0x80000000u},
                        data.begin());
    }

    // The three fetches into r4 to r6 share one address. The fetch into r0.____ writes nothing and
    // only sets the address for the vfetch_mini after it.
    const std::string body = fmt::format(R"(exec
        vfetch_full r4, r0.x, vf91, DataFormat={0}, Stride=5
        vfetch_mini r5.wz1x, DataFormat={0}, Signed=true
        vfetch_mini r6.y0zy, DataFormat={0}, Offset=-1, Signed=true, SignedConversionMode=1
        add r0.y, r0.x, c0.x
        vfetch_full r0.____, r0.y, vf91, DataFormat={0}, Stride=3, RoundIndex=true
        vfetch_mini r7.xw__, DataFormat={0}, Offset=2, NumFormat=integer, ExpAdjust=-3
        vfetch_full r7.__zx, r0.x, vf91, DataFormat={0}, Offset=7, NumFormat=integer, Signed=true
      )",
                                         number);
    // Makes RoundIndex matter: index 0 becomes 0.6, which rounds to 1 but would be cut off to 0.
    state_.floats[0][0] = 0.6f;
    for (const uint32_t endian : {0, 1, 2, 3}) {
      // The interpreter reads nothing before a buffer.
      state_.SetVertexBuffer(4, kRawDataAddress - 4, xenos::Endian{endian});
      // Flips between the two ways of reading shared memory. Four byte orders flip it an even
      // number of times, so each format starts from the same one.
      state_.system.yv_flags ^= kSysFlagSharedMemoryIsUav;
      Compare(body);
    }
  }
}

TEST_F(ThreeOpinions, LoopsAndJumpsInBothForms) {
  // The vertices want different numbers of passes, so they part ways in the loops whose exit
  // depends on r1.x.
  SetVertices({{{{1, 0, 0, 0}}}, {{{3, 0, 0, 0}}}, {{{100, 0, 0, 0}}}});
  for (uint32_t i = 0; i < state_.floats.size(); ++i) state_.floats[i].fill(i);
  // Bit 5 of the second word is b37. b100 stays false, and loop i0, not set here, runs no pass.
  state_.flow.bools[1] = 1 << 5;
  // aL takes 10, 8 and 6, which add up to 24.
  state_.flow.loops[1] = {.count = 3, .start = 10, .step = -2};
  state_.flow.loops[6] = {.count = 4, .start = 1, .step = 1};
  const struct {
    const char* body;
    std::array<float, 3> r5;  // of each vertex
  } kCases[] = {
      {"loop i1, end\n label body\n exec\n add r5, r5, c[0+aL]\n endloop i1, body\n label end",
       {24, 24, 24}},
      {"loop i0, end\n label body\n exec\n add r5, r5, c1\n endloop i0, body\n label end",
       {0, 0, 0}},
      {R"(loop i1, end
          label outer
            loop i6, next
            label inner
              exec
                add r5, r5, c[0+aL]
            endloop i6, inner
            label next
            exec
              add r5, r5, c[100+aL]
          endloop i1, outer
          label end)",
       {354, 354, 354}},
      {R"(loop i6, end
          label body
            exec
              add r5, r5, c1
              add r2, r5, -r1
              setp_ge r0._, r2.x
          (p0) endloop i6, body
          label end)",
       {1, 3, 4}},
      {R"(loop i6, end
          label body
            exec
              add r[4+aL], r[3+aL], c[0+aL]
          endloop i6, body
          label end
          exec
            add r5, r8, -r4)",
       {10, 10, 10}},
      {R"(label again
          exec
            add r5, r5, c2
            add r2, r1, -r5
            setp_gt r0._, r2.x
          (p0) jmp again)",
       {2, 4, 100}},
      {R"(cexec b37
            add r5, r5, c1
          cexec !b37
            add r5, r5, c2
          cjmp !b100, skip
          exec
            add r5, r5, c4
          label skip
          cjmp b100, end
          exec
            add r5, r5, c8
          jmp end
          exec
            add r5, r5, c16
          label end)",
       {9, 9, 9}},
  };
  for (const auto& [body, r5] : kCases) {
    // The same program is translated once for each vendor id, and both translations have to give
    // the numbers above.
    for (const uint32_t vendor : {0, 0x8086}) {
      const std::vector<Results> results =
          Compare(body, {.gpu_vendor_id = vendor, .force_source_map = true});
      for (size_t i = 0; i < r5.size(); ++i) EXPECT_NEAR(results[i][1][0], r5[i], 1e-5) << body;
    }
  }
}

TEST_F(ThreeOpinions, RandomPrograms) {
  std::mt19937 random = MakeRandom();
  const auto randomize = [&](Float4& vector) {
    // Halves from -2 to 2: sums and products of a few of them are exact in a float, and equal
    // values and zeros turn up often. The cast to int undoes the wrap of the unsigned subtraction.
    for (float& value : vector) value = static_cast<int>(random() % 9 - 4) / 2.0f;
  };
  for (int i = 0; i < 20; ++i) {
    std::vector<Inputs> vertices(16);
    for (Inputs& inputs : vertices) std::ranges::for_each(inputs, randomize);
    SetVertices(vertices);
    std::ranges::for_each(state_.floats, randomize);
    state_.flow.bools[0] = random();
    for (xenos::LoopConstant& loop : state_.flow.loops) {
      // Up to three passes from a start of 2 to 4 in steps of -1 to 1 keep aL between 0 and 6, so
      // indexing by it stays near the base.
      loop = {uint8_t(random() % 4), uint8_t(2 + random() % 3), int8_t(random() % 3 - 1)};
    }
    // Every fourth program is translated for the other vendor id, five of the twenty.
    Compare(RandomProgramBody(random), {.gpu_vendor_id = i % 4 ? 0u : 0x8086});
  }
}

}  // namespace
}  // namespace guest_shaders
