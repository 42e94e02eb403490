// What it costs to translate a shader of 300 instructions.
#include <benchmark/benchmark.h>

#include <string>

#include "shader/translator.h"
#include "shader_assembler.h"

namespace {

// Assembles a pixel shader of 75 groups of four instructions, then times its translation alone,
// since the assembling happens once before the loop. The groups feed their results to one another
// through r0 to r3, and the constant's index wraps at 16, the size of cb0.
std::vector<uint8_t> LongShader() {
  std::string text =
      "dcl_constantbuffer cb0[16]\ndcl_input_ps v0.xyzw linear\ndcl_output o0.xyzw\n"
      "dcl_temps 8\nmov r0, v0\n";
  for (int i = 0; i < 75; ++i) {
    const std::string row = std::to_string(i % 16);
    text += "mad r1.xyz, r0, cb0[" + row + "], -r2.zyxw\nadd r2, r1, |r0.wwzy|\n" +
            "movc r3.xw, r1, r2, r0\nushr r0.y, r3.x, l(3)\n";
  }
  return shader_assembler::Assemble("ps", text + "mov o0, r3\nret\n");
}

void TranslateLongShader(benchmark::State& state) {
  const std::vector<uint8_t> shader = LongShader();
  for (auto _ : state) benchmark::DoNotOptimize(platform::shader::Translate(shader));
}
BENCHMARK(TranslateLongShader);

}  // namespace
