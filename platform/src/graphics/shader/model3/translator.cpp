/*
 * Wraps a translated shader in an entry point and assembles the module. Constructing a Module
 * emits the shader's routines, opens the main function and clears the registers; after that the
 * inputs are loaded, the shader is called, the outputs are stored and Finish closes the function,
 * in that order, because each step appends to the same function. Vertex outputs are matched to
 * pixel inputs by semantic and travel in the location numbered after the pixel shader's register.
 */
#include "shader/model3/translator.h"

#include <algorithm>

#include "platform/d3d9.h"
#include "shader/model3/statements.h"

namespace platform::shader::model3 {
namespace {

using spv::Op;
using spv::StorageClass;

constexpr Vector kUnprovided{0, 0, 0, 1};

// Several varyings may share a register, each filling some of its components, so a count above 1
// is normal.
bool HasRegister(std::span<const Varying> varyings, uint32_t number) {
  return std::ranges::count(varyings, number, &Varying::number);
}

// The entry point: fills the registers, calls the shader, and hands its outputs on.
class Module {
 public:
  Module(const Program& program, const Options& options);

  void LoadVertex(const VertexInputs& inputs);
  void LoadPixel();
  void Run() { b_.Emit(Op::OpFunctionCall, b_.Void(), {body_}); }
  void StoreVertex(std::span<const Varying> pixel_inputs);
  void StorePixel();
  Words Finish(spv::ExecutionModel model);

 private:
  Id At(uint32_t location, StorageClass storage, Id type);
  Id At(spv::BuiltIn value, StorageClass storage, Id type);
  // The type of `where` selects the overload of At: a number means a location, a spv::BuiltIn a
  // built-in. Each call declares another variable, so a given place should be loaded once.
  Id Load(auto where, Id type) {
    return b_.Emit(Op::OpLoad, type, {At(where, StorageClass::Input, type)});
  }
  Id Store(auto where, Id type, Id value) {
    const Id variable = At(where, StorageClass::Output, type);
    b_.EmitVoid(Op::OpStore, {variable, value});
    return variable;
  }
  void Fill(RegisterType type, uint32_t number, Id value) {
    b_.EmitVoid(Op::OpStore, {registers_.Place(type, number), value});
  }
  Id LoadElement(uint32_t location, ComponentType components);
  Id Output(Semantic semantic, uint32_t mask, Id others);

  const Program& program_;
  // Members are initialised in the order of their declaration, and those below use the builder, so
  // it has to stay ahead of them. Likewise registers_ must precede body_.
  SpirvBuilder b_;
  const Id vector_ = b_.Float(4);
  Registers registers_;
  // Its initialiser emits the routines in full. They are finished before the constructor opens the
  // main function, since SPIR-V functions cannot nest.
  const Id body_;
  const Id main_ = b_.NewId();
};

Module::Module(const Program& program, const Options& options)
    : program_(program),
      registers_(b_, program, options.first_binding),
      body_(EmitRoutines(b_, program, registers_)) {
  b_.Capability(spv::Capability::Shader);
  // Without this mode, a driver may optimise as if 32-bit infinities, NaNs and the sign of zero
  // did not matter.
  if (options.keeps_special_floats) {
    b_.Capability(spv::Capability::SignedZeroInfNanPreserve);
    b_.ExecutionMode(spv::ExecutionMode::SignedZeroInfNanPreserve, {32});
  }
  b_.BeginFunction(main_);
  registers_.Clear();
}

Id Module::At(uint32_t location, StorageClass storage, Id type) {
  const Id variable = b_.Global(storage, type);
  b_.Decorate(variable, spv::Decoration::Location, {location});
  return variable;
}

Id Module::At(spv::BuiltIn value, StorageClass storage, Id type) {
  const Id variable = b_.Global(storage, type);
  b_.Decorate(variable, spv::Decoration::BuiltIn, {static_cast<uint32_t>(value)});
  return variable;
}

// An integer attribute has to be declared with an integer type and is then converted by value, so
// 255 becomes 255.0, not 1.0. In the default case no variable is declared for the location at all.
Id Module::LoadElement(uint32_t location, ComponentType components) {
  switch (components) {
    case ComponentType::kFloat:
      return Load(location, vector_);
    case ComponentType::kUint:
      return b_.Emit(Op::OpConvertUToF, vector_, {Load(location, b_.Uint(4))});
    case ComponentType::kSint:
      return b_.Emit(Op::OpConvertSToF, vector_, {Load(location, b_.Int(4))});
    default:
      return ConstantOf(b_, kUnprovided);
  }
}

void Module::LoadVertex(const VertexInputs& inputs) {
  for (uint32_t number = 0; number < kVertexInputs; ++number) {
    if (!HasRegister(program_.inputs, number)) continue;
    Fill(RegisterType::kInput, number, LoadElement(number, inputs[number]));
  }
}

void Module::LoadPixel() {
  // Vulkan demands this origin of every fragment shader, so it is set whether or not the position
  // is read.
  b_.ExecutionMode(spv::ExecutionMode::OriginUpperLeft);
  for (uint32_t number = 0; number < kPixelInputs; ++number) {
    if (!HasRegister(program_.inputs, number)) continue;
    Fill(RegisterType::kInput, number, Load(number, vector_));
  }
  if (program_.reads_position) {
    const Id centre = Load(spv::BuiltIn::FragCoord, vector_);
    // FragCoord lies at pixel centres, while the register counts whole pixels: the first pixel's
    // (0.5, 0.5) becomes (0, 0). Depth and w pass unchanged.
    Fill(RegisterType::kMiscellaneous, 0,
         b_.Emit(Op::OpFSub, vector_, {centre, ConstantOf(b_, {0.5f, 0.5f, 0, 0})}));
  }
  if (program_.reads_face) {
    const Id is_front = Load(spv::BuiltIn::FrontFacing, b_.Bool());
    // The face register carries its answer in the sign: 1 for the front, -1 for the back.
    Fill(RegisterType::kMiscellaneous, 1,
         b_.Emit(Op::OpSelect, vector_, {is_front, b_.Constant(1.0f, 4), b_.Constant(-1.0f, 4)}));
  }
}

// Those components of an output that the mask names too. They keep their places.
Id Module::Output(Semantic semantic, uint32_t mask, Id others) {
  const auto output = std::ranges::find(program_.outputs, semantic, &Varying::semantic);
  // An output that the shader lacks leaves the fallback whole.
  if (output == program_.outputs.end()) return others;
  // A component must be both written by the vertex shader and wanted by the caller. If the output
  // has xyz and the input asks for xyzw, the mask is 7 and w comes from `others`.
  return Merge(b_, vector_, registers_.Load(RegisterType::kOutput, output->number),
               output->mask & mask, others);
}

void Module::StoreVertex(std::span<const Varying> pixel_inputs) {
  const Id unprovided = ConstantOf(b_, kUnprovided);
  // A pass that only writes depth has another translation of the shader, and must agree with it.
  const Id position = Output({D3DDECLUSAGE_POSITION, 0}, tokens::kAllComponents, unprovided);
  b_.Decorate(Store(spv::BuiltIn::Position, vector_, position), spv::Decoration::Invariant);
  // Without a size output, points are 1 wide.
  const Id size = Output({D3DDECLUSAGE_PSIZE, 0}, tokens::kAllComponents, b_.Constant(1.0f, 4));
  Store(spv::BuiltIn::PointSize, b_.Float(), Component(b_, size, 0));

  for (uint32_t number = 0; number < kPixelInputs; ++number) {
    if (!HasRegister(pixel_inputs, number)) continue;
    Id value = unprovided;
    for (const Varying& input : pixel_inputs) {
      // The value is carried from one input to the next, so semantics that share a register add
      // up: one may fill xy and another zw, and what neither provides keeps its default.
      if (input.number == number) value = Output(input.semantic, input.mask, value);
    }
    // Stored even if the vertex shader provides nothing, so the pixel shader's input has an output
    // to match.
    Store(number, vector_, value);
  }
}

void Module::StorePixel() {
  for (uint32_t number = 0; number < kColorOutputs; ++number) {
    // One bit per colour output: 0b101 declares locations 0 and 2. The others get no variable.
    if (!(program_.written_colors >> number & 1)) continue;
    Store(number, vector_, registers_.Load(RegisterType::kColorOutput, number));
  }
  if (program_.writes_depth) {
    // SPIR-V requires this mode of a shader that writes FragDepth. The value is limited to 0 to 1
    // before it is stored.
    b_.ExecutionMode(spv::ExecutionMode::DepthReplacing);
    const Id depth = Saturate(b_, registers_.Load(RegisterType::kDepthOutput, 0));
    Store(spv::BuiltIn::FragDepth, b_.Float(), Component(b_, depth, 0));
  }
}

Words Module::Finish(spv::ExecutionModel model) {
  b_.EndFunction();
  return b_.Assemble(model, main_);
}

}  // namespace

std::vector<uint32_t> TranslateVertexShader(const Program& program, const VertexInputs& inputs,
                                            std::span<const Varying> pixel_inputs,
                                            const Options& options) {
  Module writer(program, options);
  writer.LoadVertex(inputs);
  writer.Run();
  writer.StoreVertex(pixel_inputs);
  return writer.Finish(spv::ExecutionModel::Vertex);
}

std::vector<uint32_t> TranslatePixelShader(const Program& program, const Options& options) {
  Module writer(program, options);
  writer.LoadPixel();
  writer.Run();
  writer.StorePixel();
  return writer.Finish(spv::ExecutionModel::Fragment);
}

}  // namespace platform::shader::model3
