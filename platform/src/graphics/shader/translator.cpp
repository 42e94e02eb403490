// Registers hold bits: a register is a vector of four unsigned integers, and instructions cast what
// they read and write. Guest integers and denormal patterns travel through registers that look like
// floats, and a float move must not touch them.

#include "shader/translator.h"

#include <algorithm>
#include <utility>

#include "shader/container.h"
#include "shader/program.h"
#include "shader/spirv_module.h"
#include "shader/statements.h"

namespace platform::shader {
namespace {

// Indexed by Stage, so the order has to be that enum's: kHull is 3 and gets TessellationControl.
constexpr spv::ExecutionModel kModels[] = {
    spv::ExecutionModel::Fragment,
    spv::ExecutionModel::Vertex,
    spv::ExecutionModel::Geometry,
    spv::ExecutionModel::TessellationControl,
    spv::ExecutionModel::TessellationEvaluation,
    spv::ExecutionModel::GLCompute,
};

void DeclareGeometry(SpirvBuilder& b, const Program& program) {
  using Mode = spv::ExecutionMode;
  b.Capability(spv::Capability::Geometry);
  // The shader runs once for each input primitive, and OutputVertices below is the most that this
  // one run may emit.
  b.ExecutionMode(Mode::Invocations, {1});
  switch (program.input_primitive) {
    case InputPrimitive::kPoint:
      b.ExecutionMode(Mode::InputPoints);
      break;
    case InputPrimitive::kLine:
      b.ExecutionMode(Mode::InputLines);
      break;
    case InputPrimitive::kTriangle:
      b.ExecutionMode(Mode::Triangles);
      break;
    case InputPrimitive::kLineAdjacent:
      b.ExecutionMode(Mode::InputLinesAdjacency);
      break;
  }
  switch (program.output_topology) {
    case OutputTopology::kPointList:
      b.ExecutionMode(Mode::OutputPoints);
      break;
    case OutputTopology::kLineStrip:
      b.ExecutionMode(Mode::OutputLineStrip);
      break;
    case OutputTopology::kTriangleStrip:
      b.ExecutionMode(Mode::OutputTriangleStrip);
      break;
  }
  b.ExecutionMode(Mode::OutputVertices, {program.max_output_vertices});
}

void DeclareStage(SpirvBuilder& b, const Program& program) {
  using Mode = spv::ExecutionMode;
  b.Capability(spv::Capability::Shader);
  switch (program.stage) {
    case Stage::kPixel:
      b.ExecutionMode(Mode::OriginUpperLeft);
      // Early tests also write depth and stencil before the shader runs, so a pixel that it
      // discards has left its depth behind already. Hence they are declared only when the program
      // asks for them.
      if (program.global_flags & kForceEarlyDepthStencil) {
        b.ExecutionMode(Mode::EarlyFragmentTests);
      }
      break;
    case Stage::kGeometry:
      DeclareGeometry(b, program);
      break;
    case Stage::kDomain:
      b.Capability(spv::Capability::Tessellation);
      b.ExecutionMode(program.domain == TessellatorDomain::kQuad ? Mode::Quads : Mode::Triangles);
      break;
    case Stage::kCompute: {
      const auto [x, y, z] = program.thread_group;
      b.ExecutionMode(Mode::LocalSize, {x, y, z});
      break;
    }
    default:
      break;
  }
}

// Expects a program that CheckInterface has passed. Resources and StageInterface are made before
// the body, because its instructions refer to what they declare; Resources is also handed
// shader.bindings to fill.
void WriteModule(const Container& container, const Program& program, const Options& options,
                 Shader& shader) {
  SpirvBuilder b;
  Resources resources(b, program, options, shader.bindings);
  StageInterface interface(b, container, program);
  DeclareStage(b, program);
  if (options.keeps_special_floats) {
    // The mode applies to floats of one width, here those of 32 bits.
    b.Capability(spv::Capability::SignedZeroInfNanPreserve);
    b.ExecutionMode(spv::ExecutionMode::SignedZeroInfNanPreserve, {32});
  }
  // A single ordered view is enough to put the whole body between the interlock's begin and end,
  // so that invocations on the same pixel take turns.
  shader.is_ordered = std::ranges::any_of(program.resources, &ResourceDeclaration::is_ordered);
  if (shader.is_ordered) {
    b.Capability(spv::Capability::FragmentShaderPixelInterlockEXT);
    b.Extension("SPV_EXT_fragment_shader_interlock");
    b.ExecutionMode(spv::ExecutionMode::PixelInterlockOrderedEXT);
  }

  // The program becomes a function of its own, so that a return from deep inside it comes back to
  // main, where the steps after the call still run.
  const Id body = b.NewId();
  b.BeginFunction(body);
  Statements(b, program, resources, interface).Emit();
  b.EndFunction();

  const Id main = b.NewId();
  b.BeginFunction(main);
  interface.LoadInputs();
  // These two must be passed exactly once, wherever the body returns.
  if (shader.is_ordered) b.EmitVoid(spv::Op::OpBeginInvocationInterlockEXT, {});
  b.Emit(spv::Op::OpFunctionCall, b.Void(), {body});
  if (shader.is_ordered) b.EmitVoid(spv::Op::OpEndInvocationInterlockEXT, {});
  // A geometry shader has stored its outputs at each emitted vertex; stored here, after the last
  // one, they would belong to none.
  if (program.stage != Stage::kGeometry) interface.StoreOutputs();
  b.EndFunction();

  shader.input_control_points = program.input_control_points;
  shader.runs_per_sample = interface.runs_per_sample();
  // Capabilities can still be added here, as the module is put together only by Assemble.
  if (shader.runs_per_sample) b.Capability(spv::Capability::SampleRateShading);
  shader.spirv = b.Assemble(kModels[static_cast<size_t>(program.stage)], main);
}

}  // namespace

// For a container, each step runs only if the one before left error empty, so the first failure is
// the one reported. A shader returned that way has no code and its stage is still the default
// kPixel, so error has to be looked at first.
Shader Translate(std::span<const uint8_t> code, const Options& options) {
  if (IsSpirv(code)) return AdoptSpirv(code, options);
  Shader shader{};
  Container container;
  Program program;
  shader.error = ReadContainer(code, container);
  if (shader.error.empty()) shader.error = ReadProgram(container.code, program);
  if (shader.error.empty()) shader.error = CheckInterface(container, program);
  if (!shader.error.empty()) return shader;

  shader.stage = program.stage;
  WriteModule(container, program, options, shader);
  // The signatures are moved out only now, because WriteModule reads the container.
  shader.inputs = std::move(container.inputs);
  shader.outputs = std::move(container.outputs);
  return shader;
}

}  // namespace platform::shader
