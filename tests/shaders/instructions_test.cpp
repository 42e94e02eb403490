// Every instruction on the device and on the executor, with the same inputs.
#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <string>

#include "device_resources.h"
#include "translated.h"

namespace {

using shader_executor::Lane;
using shader_executor::Vector;

// Registers hold bits without a type, so floats are written as their bits next to plain integers.
constexpr uint32_t F(float value) { return std::bit_cast<uint32_t>(value); }
constexpr uint32_t kNan = 0x7FC00000;

// Sources of the cases: r2 to r5 hold a row's four vectors.
constexpr uint32_t kRows = 4;
// Row 0 has ordinary floats. Row 1 has halves for rounding and floats beyond the range of
// integers. Row 2 has integers, among them shift counts above 31 and a zero as divisor. Row 3 has
// NaNs and infinities. Small integers such as 1 or 5 are denormal when read as floats, which is
// why Check::kFloat exists.
const Vector kInputs[kRows][4] = {
    {{F(1.5f), F(-2.25f), F(0.5f), F(8)},
     {F(0.25f), F(3), F(-0.5f), F(2)},
     {F(1), F(0), F(-1), F(0.125f)},
     {F(7), F(-7), F(0.75f), F(100)}},
    {{F(2.5f), F(3.5f), F(-2.5f), F(0)},
     {F(-1e10f), F(1e10f), F(4294967296.0f), F(0.1f)},
     {0, 1, 0x80000000, 0xFFFFFFFF},
     {F(3), F(5), F(1e-3f), F(1)}},
    {{0x12345678, 0xFFFFFFFF, 0x80000000, 0x00010000},
     {7, 0xFFFFFFFE, 31, 33},
     {5, 8, 0, 32},
     {0xDEADBEEF, 0, 0x0000FFFF, 0x7FFFFFFF}},
    {{kNan, F(2), kNan, F(INFINITY)},
     {F(1), kNan, kNan, F(-INFINITY)},
     {1, 0, 1, 0},
     {F(2), F(3), F(4), F(5)}},
};

constexpr uint32_t kIntegerRow = 2;  // no sensible numbers for transcendental functions

// How far the device may differ from the executor. Outside of programs that start with a move, two
// NaNs agree under each of these, whatever their bits.
enum class Check {
  kExact,
  kFloat,  // exact, but drivers may take denormal operands for zeros
  // Within the tolerance of IsClose, and not compared at all in the integer row.
  kClose,
};

// The code finds its sources in r2 to r5 and zeros in r0 and r1. It may overwrite all of these,
// but has to leave r7.x alone, where ProgramOf keeps the place of the next result.
struct Case {
  const char* code;  // leaves its result in r1
  Check check = Check::kExact;
};

// Several cases go over an edge on purpose: cb0[99] lies behind the 16 declared vectors, and raw
// reads at 56 and -4 leave the 64 bytes of t1 in part or at their start. In the case with x0,
// x0[1] holds r2 and x0[3] holds r3, so r1 ends as their integer sum.
constexpr Case kCases[] = {
    {"mov r1, r2"},
    {"mov r1.xz, -r2.wzyx"},
    {"mov r1, |r2|"},
    {"mov r1, -|r2.xxyy|"},
    {"mov_sat r1, r2", Check::kFloat},
    {"mov r1, l(1.5, -2, 0x12345678, nan)"},
    {"mov r1.y, l(3.5)"},
    {"movc r1, r4, r2, -r3"},
    {"movc_sat r1.yw, r4.zzyx, r2, r3", Check::kFloat},
    {"movc r1, -|r4|, r2, r3"},
    {"add r1, r2, -r3.yxwz", Check::kFloat},
    {"add_sat r1, r2, r3", Check::kFloat},
    {"mul r1, r2, |r3|", Check::kFloat},
    {"mad r1.xyz, r2, r3, -r5", Check::kFloat},
    {"div r1, r5, r2", Check::kClose},
    {"min r1, r2, r3", Check::kFloat},
    {"max r1, r2, r3", Check::kFloat},
    // The pair that the device makes one question of, and two that only look like it.
    {"min r1.xzw, |r2|, |r4|\neq r1.xzw, r1, l(0.0)", Check::kFloat},
    {"min r1, |r2|, |r4|\neq r1, r1.wzyx, l(0.0)", Check::kFloat},
    {"min r1, |r2|, r4\neq r1, r1, l(0.0)", Check::kFloat},
    {"dp2 r1, r2, r3", Check::kClose},
    {"dp4 r1.xw, r5, r5.wzyx", Check::kClose},
    {"eq r1, r2, r2"},
    {"ne r1, r2, r2"},
    {"lt r1, r2, r3", Check::kFloat},
    {"ge r1, r2, r3", Check::kFloat},
    {"frc r1, r5", Check::kClose},
    {"round_ne r1, r2"},
    {"round_ni r1, r2"},
    {"round_z r1, r2"},
    {"exp r1, r5.zzxy", Check::kClose},
    {"log r1, |r5|", Check::kClose},
    {"rcp r1, r5", Check::kClose},
    {"rsq r1, |r5|", Check::kClose},
    {"sqrt r1, |r5|", Check::kClose},
    {"sincos r1.xy, r0.xy, r5.xz\nmov r1.zw, r0.xxxy", Check::kClose},
    {"sincos null, r1.x, r5", Check::kClose},
    {"iadd r1, r2, -r3"},
    {"imad r1, r2, r3, r4"},
    {"umad r1, r2, r3, -r4"},
    {"ieq r1, r2, r2.yxwz"},
    {"ine r1, r2, r2.yxwz"},
    {"ilt r1, r2, r3"},
    {"imax r1, r2, r3"},
    {"imin r1, r2, r3"},
    {"ult r1, r2, r3"},
    {"uge r1, r2, r3"},
    {"umax r1, r2, r3"},
    {"umin r1, r2, r3"},
    {"and r1, r2, r5"},
    {"or r1, r2, r5"},
    {"xor r1, r2, r5"},
    {"not r1, r2"},
    {"ishl r1, r2, r3"},
    {"ishr r1, r2, r3"},
    {"ushr r1, r2, r3"},
    {"udiv r1, r0, r5, r4\nxor r1, r1, r0"},
    {"udiv null, r1.yz, r5, r3"},
    {"umul null, r1, r2, r5"},
    {"umul r1, null, r2, r5"},
    {"udiv r2.xy, r2.zw, r2, r3.zwxy\nmov r1, r2"},
    {"ubfe r1, r4, r3, r2"},
    {"ibfe r1, r4, r3, r2"},
    {"bfi r1, r4, r3, r2, r5"},
    {"bfrev r1, r2"},
    {"firstbit_hi r1, r4"},
    {"firstbit_lo r1, r4"},
    {"ftoi r1, r3"},
    {"ftou r1, r3"},
    {"ftoi r1, r2"},
    {"ftou r1, r2"},
    {"itof r1, r4"},
    {"utof r1, r4"},
    {"f32tof16 r1, r5.xyzz", Check::kClose},
    {"f32tof16 r0, l(1.5, -2, 0, 65504)\nf16tof32 r1, r0"},
    {"mov r0.x, l(1)\nmov x0[1], r2\nmov x0[r0.x+2], r3\nmov r1, x0[3]\niadd r1, r1, x0[r0.x]"},
    {"and r0.x, r4.x, l(1)\nmov r1, cb0[r0.x+1]"},
    {"mov r1, cb0[99]"},
    {"ld_raw r1, l(8), t1"},
    {"ld_raw r1.yz, l(16), t1.xwzy"},
    {"ld_raw r1, l(56), t1"},
    {"ld_raw r1, l(-4), t1"},
    {"ld r1, l(2), t2"},
    {"ld r1.xy, l(1), t2.yxzw"},
};

// cb0 has room for four rows of four vectors. A group is a single thread, so the number of groups
// in a dispatch is the number of rows.
constexpr const char* kPrologue =
    "dcl_constantbuffer cb0[16]\n"
    "dcl_resource_raw t1\n"
    "dcl_resource t2 buffer uint\n"
    "dcl_uav_raw u0\n"
    "dcl_input vThreadID.x\n"
    "dcl_temps 8\n"
    "dcl_indexable_temp x0[4]\n"
    "dcl_thread_group 1 1 1\n";

// All cases in one program: case n of row m stores its result at 16 * (m * cases + n).
std::string ProgramOf(std::span<const Case> cases) {
  std::string text = kPrologue;
  // With 10 cases, thread 2 starts at byte 2 * 160 = 320, and its case 3 is stored at 368.
  text += "umul null, r7.x, vThreadID.x, l(" + std::to_string(16 * cases.size()) + ")\n";
  for (const Case& test : cases) {
    // The sources are loaded again for each case, because a case may write to them, as the udiv
    // into r2 does. Row m begins at vector 4 * m.
    text += "ishl r6.x, vThreadID.x, l(2)\n";
    for (int i = 0; i < 4; ++i) {
      text += "mov r" + std::to_string(2 + i) + ", cb0[r6.x+" + std::to_string(i) + "]\n";
    }
    // Cases that write some components, such as r1.xz, would otherwise store what the case before
    // them left in the others.
    text += "mov r1, l(0, 0, 0, 0)\nmov r0, r1\n";
    text += test.code;
    text += "\nstore_raw u0, r7.x, r1\niadd r7.x, r7.x, l(16)\n";
  }
  return text + "ret\n";
}

bool IsClose(uint32_t a, uint32_t b) {
  const float x = std::bit_cast<float>(a);
  const float y = std::bit_cast<float>(b);
  // A NaN is close to nothing but another NaN.
  if (std::isnan(x) || std::isnan(y)) return std::isnan(x) && std::isnan(y);
  // Equality comes first for infinities, whose difference is NaN. The tolerance is relative, but
  // for values below 1e-3 it stays at 2e-8, so results near zero need not agree in all their
  // digits.
  return x == y || std::abs(x - y) <= 2e-5f * std::max({std::abs(x), std::abs(y), 1e-3f});
}

void RunOnExecutor(const Translated& translated, shader_executor::Resources& resources,
                   uint32_t threads) {
  // Threads run one after the other, each as a lane of its own, and share the resources. Later
  // threads see what earlier ones stored, so a program gives the same result on the device only if
  // it does not depend on the order of threads.
  for (uint32_t i = 0; i < threads; ++i) {
    Lane lane;
    lane.specials[shader_executor::OperandType::kThreadId] = {i};
    shader_executor::Run(translated.program, resources, {&lane, 1});
  }
}

// Runs `text` on the device for `threads` threads, after the executor did with `resources`; returns
// what the device stored in u0.
std::vector<uint32_t> RunOnBoth(test_device::TestDevice& gpu, const std::string& text,
                                shader_executor::Resources& resources, uint32_t threads) {
  const Translated translated = TranslateText("cs", text);
  // Leaves the executor's result in resources.raw_outputs[0], which callers compare with the
  // returned words. They have to give it its size beforehand.
  RunOnExecutor(translated, resources, threads);

  const DeviceResources bound(gpu, translated.program, resources);
  const auto pipeline =
      gpu.CreatePipeline(bound.root_signature.Get(), test_device::Code(translated.container));
  EXPECT_TRUE(pipeline);
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    ID3D12DescriptorHeap* const heaps[] = {bound.views.heap.Get()};
    list.SetDescriptorHeaps(1, heaps);
    list.SetPipelineState(pipeline.Get());
    list.SetComputeRootSignature(bound.root_signature.Get());
    list.SetComputeRootDescriptorTable(0, bound.views.At(0).gpu);
    // One group per thread, which fits programs that declare groups of 1 by 1 by 1.
    list.Dispatch(threads, 1, 1);
  });
  return test_device::As<uint32_t>(gpu.Read(bound.raw_output.Get()));
}

TEST(Instructions, DeviceAndExecutorAgree) {
  constexpr size_t kCaseCount = std::size(kCases);
  shader_executor::Resources resources;
  for (const auto& row : kInputs) {
    // Puts the rows behind each other, so row 2 takes vectors 8 to 11.
    resources.constants[0].insert(resources.constants[0].end(), std::begin(row), std::end(row));
  }
  // Each word tells its own place: a read at byte 8 gives 0x1002 to 0x1005.
  for (uint32_t i = 0; i < 16; ++i) resources.raw_views[1].push_back(0x1000 + i);
  resources.textures[2] = {.width = 4,
                           .texels = {{1, 0, 0, 1}, {2, 0, 0, 1}, {3, 0, 0, 1}, {4, 0, 0, 1}}};
  // A reference and not a copy: RunOnBoth fills it through resources.
  std::vector<uint32_t>& expected = resources.raw_outputs[0];
  expected.resize(4 * kCaseCount * kRows);
  // Copied after the output has its size and before anything has run, so that both runs start
  // alike.
  shader_executor::Resources flushed = resources;
  for (Vector& row : flushed.constants[0]) {
    for (uint32_t& bits : row) {
      // Keeps the sign and clears the rest, as a driver does that takes denormals for zeros. The
      // integer 1 in row 1 becomes 0, while 0x80000000 is a zero already and stays.
      if (std::fpclassify(std::bit_cast<float>(bits)) == FP_SUBNORMAL) bits &= 0x80000000;
    }
  }
  // A second set of answers, for devices that flush their operands. It counts for kFloat cases
  // alone.
  RunOnExecutor(TranslateText("cs", ProgramOf(kCases)), flushed, kRows);
  test_device::TestDevice gpu;
  const std::vector<uint32_t> actual = RunOnBoth(gpu, ProgramOf(kCases), resources, kRows);

  const auto is_nan = [](uint32_t bits) { return std::isnan(std::bit_cast<float>(bits)); };
  for (size_t word = 0; word < expected.size(); ++word) {
    // Undoes the layout of ProgramOf. With 10 cases, word 93 belongs to result 23, which is row 2,
    // case 3, component 1.
    const uint32_t row = word / 4 / kCaseCount;
    const Case& test = kCases[word / 4 % kCaseCount];
    if (test.check == Check::kClose && row == kIntegerRow) continue;
    // Moves keep a NaN's bits, arithmetic need not.
    const bool same_nan = is_nan(expected[word]) && is_nan(actual[word]) &&
                          !std::string_view(test.code).starts_with("mov");
    // One of these is enough: equal bits, two NaNs, the flushed answer for kFloat, or a near one
    // for kClose.
    EXPECT_TRUE(expected[word] == actual[word] || same_nan ||
                (test.check == Check::kFloat && flushed.raw_outputs[0][word] == actual[word]) ||
                (test.check == Check::kClose && IsClose(expected[word], actual[word])))
        << test.code << "\nrow " << row << " component " << word % 4 << std::hex << ": expected "
        << expected[word] << ", got " << actual[word];
  }
}

TEST(Instructions, RangesAreIndexedBySpaceAndRegister) {
  shader_executor::Resources resources;
  // Two words, for the one component that each of the two loads leaves.
  resources.raw_outputs[0].resize(2);
  // Keys are space and register. This texture is the wrong answer to both loads: the first wants
  // register 6 in space 1, the second register 5 in space 2.
  resources.indexed_textures[{1, 5}].texels = {{15}};
  resources.indexed_textures[{1, 6}].texels = {{16}};
  resources.indexed_textures[{2, 5}].texels = {{25}};
  const Translated translated = TranslateText(
      "cs",
      "dcl_uav_raw u0\ndcl_resource t0[4:*] 2d uint space=1\ndcl_resource t1[0:7] 2d uint space=2\n"
      "dcl_temps 2\ndcl_thread_group 1 1 1\nmov r0.x, l(2)\nld r1.x, l(0, 0, 0, 0), t0[r0.x+4].x\n"
      "ld r1.y, l(0, 0, 0, 0), t1[5].x\nstore_raw u0.xy, l(0), r1\nret\n");
  RunOnExecutor(translated, resources, 1);
  // r0.x + 4 = 6 names the register itself and is not counted from the range's start at 4, so the
  // first load gives 16. The second one gives 25 from the other space.
  EXPECT_EQ(resources.raw_outputs[0], (std::vector<uint32_t>{16, 25}));
}

// Programs whose way depends on the thread's number; r1 is what they leave.
constexpr const char* kFlows[] = {
    // Conditions inside each other, with a return in one of them.
    "ult r0.x, r2.x, l(5)\nif_nz r0.x\n  ieq r0.x, r2.x, l(2)\n  if_z r0.x\n"
    "    iadd r1.x, r2.x, l(10)\n  else\n    store_raw u0, r7.x, l(77, 0, 0, 0)\n    ret\n"
    "    mov r1.x, l(1)\n  endif\nelse\n  mov r1.x, l(99)\nendif",
    // A loop that is left and gone on with from inside of conditions.
    "loop\n  iadd r1.y, r1.y, l(1)\n  uge r0.x, r1.y, l(20)\n  if_nz r0.x\n    break\n  endif\n"
    "  and r0.x, r1.y, l(1)\n  if_nz r0.x\n    continue\n  endif\n  iadd r1.x, r1.x, r2.x\n"
    "  ult r0.x, l(30), r1.x\n  if_nz r0.x\n    break\n    mov r1, l(0, 0, 0, 0)\n  endif\nendloop",
    // Labels that share a block, a default, a loop around a switch.
    "switch r2.x\n  case l(0)\n  case l(3)\n    mov r1.x, l(30)\n    break\n  case l(4)\n"
    "    ieq r0.x, r2.x, l(4)\n    if_nz r0.x\n      mov r1.x, l(40)\n      break\n    endif\n"
    "    mov r1.x, l(41)\n    break\n  default\n    mov r1.x, l(50)\n    break\nendswitch",
    // A program with jumps, as the runtime writes it. Those back to 2 and to 5 overlap, and every
    // thread goes another way.
    "loop\nswitch r3.y\n  case l(0)\n    or r1.x, r1.x, l(1)\n    mov r3.y, l(5)\n    continue\n"
    "    break\n  case l(2)\n    iadd r1.y, r1.y, l(1)\n    uge r0.x, r1.y, r2.x\n    if_nz r0.x\n"
    "      mov r3.y, l(9)\n      continue\n    endif\n    mov r3.y, l(5)\n    continue\n    break\n"
    "  case l(5)\n    iadd r1.z, r1.z, l(1)\n    ieq r0.x, r1.z, l(9)\n    if_nz r0.x\n"
    "      mov r3.y, l(-1)\n      continue\n    endif\n    and r0.x, r1.z, l(1)\n    if_nz r0.x\n"
    "      mov r3.y, l(2)\n      continue\n    endif\n    mov r3.y, l(7)\n    continue\n    break\n"
    "  case l(7)\n    iadd r1.x, r1.x, l(4)\n    ult r0.x, r1.z, l(8)\n    if_nz r0.x\n"
    "      mov r3.y, l(5)\n      continue\n    endif\n    break\n"
    "  case l(9)\n    mov r1.w, r1.z\n    mov r3.y, l(-1)\n    continue\n    break\n"
    "endswitch\nbreak\nendloop",
    // Much the same, but the loop goes on behind the switch: 0 -> 5 -> 2 (back, three times) -> 9,
    // and blocks that are passed over.
    "loop\nswitch r3.y\n  case l(0)\n    or r1.x, r1.x, l(1)\n    mov r3.y, l(5)\n    continue\n"
    "    break\n  case l(2)\n    iadd r1.y, r1.y, l(1)\n    uge r0.x, r1.y, l(3)\n    if_nz r0.x\n"
    "      mov r3.y, l(9)\n      continue\n    endif\n    mov r3.y, l(5)\n    continue\n    break\n"
    "  case l(5)\n    or r1.x, r1.x, l(2)\n    ieq r0.x, r2.x, l(3)\n    if_nz r0.x\n"
    "      mov r3.y, l(-1)\n      continue\n    endif\n    mov r3.y, l(2)\n    continue\n    "
    "break\n"
    "  case l(7)\n    or r1.x, r1.x, l(4)\n    break\n  case l(9)\n    or r1.x, r1.x, l(8)\n"
    "    break\nendswitch\niadd r1.z, r1.z, l(1)\nbreak\nendloop",
    // Conditional returns, and a discard that means nothing here.
    "mov r1.x, l(5)\ndiscard_nz r2.x\nieq r0.x, r2.x, l(1)\nstore_raw u0, r7.x, r1\nretc_nz r0.x\n"
    "retc_z r2.x\nmov r1.x, l(6)",
    // Words that several threads change at once.
    "ishl r0.x, l(1), r2.x\natomic_or u0, l(0), r0.x\nnot r0.x, r0.x\natomic_and u0, l(4), r0.x\n"
    "atomic_or u0, l(4000), r0.x\nstore_raw u0.x, l(4000), r0.x\nmov r1, l(1, 2, 3, 4)",
};

// Each flow starts with the thread's number in r2.x and zeros in r1 and r3. In the first one,
// thread 3 leaves 13 and thread 6 leaves 99, while thread 2 stores 77 and returns before the
// common store at the end. In the loop, thread 7 adds on even rounds and leaves with 35 in round
// 10, and thread 0 goes on to round 20.
TEST(Instructions, FlowIsTheSameOnBoth) {
  constexpr uint32_t kThreads = 8;
  test_device::TestDevice gpu;
  for (const char* flow : kFlows) {
    shader_executor::Resources resources;
    // Four words that all threads share, then four for each thread: thread 2 stores at byte 48,
    // which is word 12. That makes 144 bytes, so the accesses at 4000 fall outside and must change
    // nothing.
    resources.raw_outputs[0].resize(4 + 4 * kThreads);
    const std::string text = std::string(
                                 "dcl_uav_raw u0\ndcl_input vThreadID.x\ndcl_temps 8\n"
                                 "dcl_thread_group 1 1 1\nmov r2.x, vThreadID.x\n"
                                 "imad r7.x, r2.x, l(16), l(16)\nmov r1, l(0, 0, 0, 0)\n"
                                 "mov r3, l(0, 0, 0, 0)\n") +
                             flow + "\nstore_raw u0, r7.x, r1\nret\n";
    const std::vector<uint32_t> actual = RunOnBoth(gpu, text, resources, kThreads);
    // Compares the shared words too. The atomic flow sets one bit per thread in the first of them,
    // which gives 0xFF in whatever order the threads come.
    EXPECT_EQ(actual, resources.raw_outputs[0]) << flow;
  }
}

}  // namespace
