// Microcode comes from the guest: whatever it is, there is an answer.

#include <spirv-tools/libspirv.hpp>

#include "shader_test.h"
#include "zub/core/log.h"

namespace guest_shaders {
namespace {

using testing::ElementsAre;
using xenos::ShaderType;

// Keeps the order of the translation's errors and puts "fatal: " before the fatal ones, so that
// one comparison of lists checks the texts, their number, their order and their severity.
std::vector<std::string> Errors(const GuestShader& shader) {
  std::vector<std::string> messages;
  for (const auto& [is_fatal, message] : shader.translation().errors()) {
    messages.push_back((is_fatal ? "fatal: " : "") + message);
  }
  return messages;
}

// Each text in the table must give exactly one error and a translation all the same; the error's
// severity decides whether that translation counts as valid.
TEST(DamagedMicrocode, IsReported) {
  const struct {
    const char* text;
    const char* error;
  } kCases[] = {
      {"exece\n opcode_30 r0", "fatal: Unknown ALU vector operation"},
      {"exece\n opcode_51 r0._", "fatal: Unknown ALU scalar operation"},
      {"exece\n getBCF2D r0, r0.xy, tf0", "getBCF is unimplemented"},
      {"exece\n getCompTexLOD2D r0, r0.xy, tf0",
       "getCompTexLOD used with explicit LOD or gradients - contradicts MSDN"},
      {"label L0\n call L0\n exece", "Subroutine calls are unimplemented"},
      {"exece\n jmp end\n label end", "Control flow target outside the program"},
  };
  for (const auto& [text, error] : kCases) {
    const GuestShader shader = GuestShader::Vertex(text);
    EXPECT_THAT(Errors(shader), ElementsAre(error));
    EXPECT_TRUE(shader.translation().is_translated());
    // The two booleans must differ: a translation is valid exactly when its expected text does not
    // begin with "fatal".
    EXPECT_NE(shader.translation().is_valid(), std::string_view(error).starts_with("fatal"))
        << text;
  }

  // The pair of control flow instructions takes words 0 to 2, so tfetch1D starts at word 3,
  // vfetch_full at 6 and nop at 9. Without the last of the twelve words nop has only two of its
  // three, and the exec reaches past the microcode. That error is expected ahead of the two about
  // the fetches.
  std::vector<uint32_t> words =
      microcode::Assemble("exece\n tfetch1D r0, r0.x, tf0\n vfetch_full r0, r0.x, vf0\n nop");
  words[3] += 2;         // an opcode that there is not
  words[6] |= 3u << 25;  // the fourth of three constants
  words.pop_back();
  EXPECT_THAT(Errors({ShaderType::kVertex, words, GuestShader::VertexKey()}),
              ElementsAre("Exec instructions outside the microcode", "Unknown fetch operation",
                          "fatal: Unknown vertex fetch constant"));
}

// The jump back has no condition, so the translation itself has to stop the loop. Each pass adds
// the 1 in c0 to r1 and copies r1 to o0, which makes the output the number of passes: 65536 with
// either vendor id.
TEST(DamagedMicrocode, AnEndlessLoopEnds) {
  for (const uint32_t vendor : {0, 0x8086}) {
    DrawState state;
    state.floats[0].fill(1);
    const GuestShader shader =
        GuestShader::Vertex("label again\n exec\n add r1, r1, c0\n max o0, r1, r1\n jmp again",
                            GuestShader::VertexKey(1), {.gpu_vendor_id = vendor});
    EXPECT_EQ(Floats(shader.RunVertex(state).outputs[0])[0], 65536);
  }
}

// Plain noise seldom gets past its first exec, so most of this is steered towards what exists.
std::vector<uint32_t> RandomMicrocode(std::mt19937& random) {
  // A pair packs two control flow instructions of 48 bits into three words, and every later
  // instruction takes three words too. Up to two words more give sizes that are no multiple of
  // three.
  const uint32_t pairs = 1 + random() % 4;
  const uint32_t instructions = random() % 12;
  std::vector<uint32_t> words(3 * (pairs + instructions) + random() % 3);
  for (uint32_t& word : words) word = random();
  // One program in eight stays pure noise.
  if (random() % 8 == 0) return words;

  for (uint32_t i = 0; i < 2 * pairs; ++i) {
    UcodeControlFlowInstruction instruction = ReadControlFlowInstruction(words, i);
    if (i == 0) instruction.dword_1 = 0x1000;
    // The first instruction gets the first address after the control flow. The others may also get
    // the one just past the last instruction, so that running off the end is among the cases.
    const uint32_t address = pairs + (i ? random() % (instructions + 1) : 0);
    instruction.dword_0 &= ~0x1FFFu;
    // Targets count control flow instructions, not addresses: with one pair, 0 to 3 are drawn, of
    // which only 0 and 1 exist.
    instruction.dword_0 |= instruction.has_target() ? random() % (2 * pairs + 2) : address;
    // The second instruction of a pair starts in the middle of a word, so exactly six bytes are
    // copied and its neighbour is left alone.
    std::memcpy(reinterpret_cast<char*>(words.data()) + 6 * i, &instruction, 6);
  }
  for (uint32_t i = pairs; i < pairs + instructions; ++i) {
    constexpr uint32_t kLowBits[] = {0, 0, 1, 1, 1, 17, 18, 19, 24, 25, 32, 33, 34, 61, 62, 63};
    auto alu = ReadInstruction(words, i).As<UcodeAluInstruction>();
    alu.vector_dest = kLowBits[random() % std::size(kLowBits)];
    // The opcodes stay below 30 and 51, the unknown ones in IsReported, whose fatal errors would
    // make the translation invalid.
    alu.vector_opcode = AluVectorOpcode(random() % 30);
    alu.scalar_opcode = AluScalarOpcode(random() % 51);
    std::memcpy(&words[3 * i], &alu, sizeof alu);
  }
  return words;
}

TEST(DamagedMicrocode, TheDeviceTakesEveryValidTranslationOfNoise) {
  zub::GetCategoryLogger(zub::GpuLogCategory())->set_level(spdlog::level::off);
  std::mt19937 random = MakeRandom();
  const auto maybe = [&] { return random() % 2 == 0; };
  spvtools::SpirvTools validator(SPV_ENV_VULKAN_1_3);
  std::string complaint;
  // Keeps the last message alone, for the failure text below.
  validator.SetMessageConsumer([&](auto, auto, auto, const char* message) { complaint = message; });

  int valid = 0;
  for (int i = 0; i < 60; ++i) {
    const ShaderType type = maybe() ? ShaderType::kVertex : ShaderType::kPixel;
    ShaderModificationBits key(uint64_t{random()} << 32 | random());
    if (type == ShaderType::kVertex) {
      key.vertex.host_vertex_shader_kind = HostVertexShaderKind(maybe() ? 0 : random() % 8);
      key.vertex.user_clip_plane_count = random() % 7;
    }
    // Braces fix the order in which these values are drawn, so a seed leads to the same
    // configuration everywhere.
    const Configuration configuration{
        maybe() ? 0u : 0x8086, maybe(), maybe() && maybe(), maybe(), maybe(), 1u + maybe(),
        1u + maybe(),          maybe()};
    const GuestShader shader(type, RandomMicrocode(random), key, configuration);
    // Being invalid is an acceptable answer to noise; it only has to be reached without a crash.
    if (!shader.translation().is_valid()) continue;
    ++valid;
    const auto on_device = platform::shader::Translate(shader.translation().translated_binary());
    ASSERT_EQ(on_device.error, "") << shader.shader().ucode_disassembly();
    ASSERT_TRUE(validator.Validate(on_device.spirv))
        << complaint << shader.shader().ucode_disassembly();
  }
  // Without this, a translator that refused everything would pass.
  EXPECT_GT(valid, 15);
}

using DamagedMicrocodeOnTheDevice = DeviceTest;

// Nothing is said about the picture: the draw has to come to an end without the device being lost.
// Even rounds put the noise in the vertex shader and odd ones in the pixel shader, with a plain
// partner for the other stage.
TEST_F(DamagedMicrocodeOnTheDevice, IsDrawnToItsEnd) {
  zub::GetCategoryLogger(zub::GpuLogCategory())->set_level(spdlog::level::off);
  std::mt19937 random = MakeRandom();
  const GuestShader full_screen = FullScreenVertexShader();
  const GuestShader nothing = GuestShader::Pixel("exece");
  // Whatever view the noise asks for gets one zeroed texel per layer, and a cube needs six layers.
  state_.textures = [](const DxbcShader::TextureBinding& view) {
    const uint32_t layers = view.dimension == xenos::DataDimension::kCube ? 6 : 1;
    return shader_executor::Texture{.layers = layers, .texels = std::vector<Word4>(layers)};
  };
  state_.system.yv_flags |= kSysFlagSharedMemoryIsUav;

  for (int i = 0; i < 12; ++i) {
    for (uint32_t& word : state_.fetch) word = random();
    for (Float4& constant : state_.floats) {
      // The first two components are arbitrary bits, so they can be NaN or infinite; the others
      // are 0 and 1.0.
      constant = Floats({uint32_t(random()), uint32_t(random()), 0, 0x3F800000});
    }
    for (auto& loop : state_.flow.loops) {
      loop = std::bit_cast<xenos::LoopConstant>(uint32_t(random()));
    }
    const bool is_pixel = i % 2;
    const GuestShader noise(is_pixel ? ShaderType::kPixel : ShaderType::kVertex,
                            RandomMicrocode(random),
                            is_pixel ? GuestShader::PixelKey(1) : GuestShader::VertexKey());
    if (!noise.translation().is_valid()) continue;
    DeviceDraw draw(gpu_, {is_pixel ? full_screen : noise, is_pixel ? noise : nothing, 2, 2},
                    state_);
    ASSERT_TRUE(draw.has_pipeline()) << noise.shader().ucode_disassembly();
    draw.Run();
    ASSERT_EQ(gpu_->GetDeviceRemovedReason(), S_OK) << noise.shader().ucode_disassembly();
  }
}

}  // namespace
}  // namespace guest_shaders
