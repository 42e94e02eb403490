/*
 * Writes the DXBC of a geometry shader that turns a guest point, rectangle or quad into a strip of
 * four vertices, which the host has no primitive for. Generate first describes the signatures,
 * which also lists the values to pass through, then emits the code that drops primitives and
 * expands the rest. Declarations are made last, because they state how many temporaries the code
 * took. Interpolators, position and distances keep one register order throughout, and the input
 * half must match the vertex shader. Points alone read the system constants, for their size and
 * for planes tested at the sprite's corners.
 */
#include "zub/graphics/d3d12/geometry_shader.h"

#include <cstddef>

#include "zub/graphics/dxbc/code_writer.h"
#include "zub/graphics/dxbc/container.h"
#include "zub/graphics/dxbc/temps.h"
#include "zub/graphics/pipeline/shader/system_constants.h"

namespace zub::graphics::d3d12 {
namespace {

using dxbc::ComponentType;
using dxbc::SystemValue;
using dxbc::VertexInput;

constexpr DxbcRegister kStream = dxbc::Stream(0);
constexpr uint32_t kCornerCount = 4;
constexpr uint32_t kVectorSize = 16;

constexpr uint32_t kConstantsSlot = static_cast<uint32_t>(CbufferRegister::kSystemConstants);
constexpr uint32_t kDiameterOffset = offsetof(SystemConstants, yv_point_constant_diameter);
constexpr uint32_t kRadiusScaleOffset =
    offsetof(SystemConstants, yv_point_screen_diameter_to_ndc_radius);
// The declared buffer ends with the vector that holds both point fields. The NDC and clip plane
// vectors must lie before that end, as the code for points reads them as well.
constexpr uint32_t kConstantsSize = kDiameterOffset + kVectorSize;

// Gives the whole vector around an offset and drops the rest: offset 40 is in vector 2, and its 8
// bytes left over mean components z and w, which the caller has to pick.
constexpr DxbcRegister VectorAt(size_t offset) {
  return dxbc::Constant(0, kConstantsSlot, static_cast<uint32_t>(offset / kVectorSize));
}
constexpr DxbcRegister kNdcScale = VectorAt(offsetof(SystemConstants, yv_ndc_scale));
constexpr DxbcRegister kNdcOffset = VectorAt(offsetof(SystemConstants, yv_ndc_offset));
constexpr DxbcRegister kDiameter = VectorAt(kDiameterOffset)["xy"];
constexpr DxbcRegister kRadiusScale = VectorAt(kRadiusScaleOffset)["zw"];
// The "xy" and "zw" above hold only while the two fields share one vector in this order. A changed
// layout of SystemConstants stops the build here.
static_assert(kDiameterOffset % kVectorSize == 0 && kRadiusScaleOffset == kDiameterOffset + 8);

// Planes are indexed as UpdateVertices packs them, by order among the enabled ones.
constexpr DxbcRegister UserPlane(uint32_t plane) {
  return VectorAt(offsetof(SystemConstants, yv_user_clip_planes) + plane * kVectorSize);
}

// Good for one Generate: signatures, varyings and instructions are appended and not cleared.
class GeometryShader {
 public:
  // User planes either clip or cull as a group, and a vertex kill adds one more cull distance
  // after them. Five planes with a kill give 5 clip and 1 cull distance, or, if planes cull, 0 and
  // 6. Later members are computed from earlier ones, so their declaration order matters.
  explicit GeometryShader(GeometryShaderKey key)
      : key_(key),
        clip_count_(key.user_planes_cull ? 0 : key.user_clip_plane_count),
        user_cull_count_(key.user_clip_plane_count - clip_count_),
        cull_count_(user_cull_count_ + key.has_vertex_kill),
        position_input_(key.interpolator_count),
        position_output_(key.interpolator_count + key.has_sprite_coordinates) {}

  void Generate(std::vector<uint32_t>& container) {
    DescribeInputs();
    DescribeOutputs();

    DropWithoutPosition();
    DropCulled();
    if (is_point()) {
      ExpandPoint();
    } else if (key_.kind == GeometryShaderKind::kRectangleList) {
      ExpandRectangle();
    } else {
      // A quad's vertices go round its edge, a strip's zigzag. Swapping the last two gives
      // triangles 0-1-3 and 1-3-2, which fill the quad; 0, 1, 2, 3 would fold over itself.
      for (uint32_t vertex : {0, 1, 3, 2}) CopyVertex(vertex);
    }
    a.EmitCutStream(kStream);
    a.EmitRet();

    // The temporaries' count is final only once the code is written. The declarations have a
    // buffer of their own, so they can still be made now.
    Declare();
    AssembleDxbcContainer(shader_, container);
  }

 private:
  // A value that goes through from the vertex shader to the pixel shader.
  struct Varying {
    uint32_t input;
    DxbcRegister output;
  };

  bool is_point() const { return key_.kind == GeometryShaderKind::kPointList; }
  bool clips_at_corners() const { return is_point() && key_.point_clip_mode >= 2; }
  bool culls_at_corners() const { return is_point() && key_.point_clip_mode == 3; }
  uint32_t vertex_count() const {
    return is_point() ? 1 : key_.kind == GeometryShaderKind::kRectangleList ? 3 : 4;
  }
  // Skips the position and the registers of distances, four to a register, rounded up: 5 distances
  // fill 2, so the size is at the position plus 3. Without distances it follows the position
  // directly.
  uint32_t point_size_input() const {
    return position_input_ + 1 + (clip_count_ + cull_count_ + 3) / 4;
  }
  DxbcRegister sprite_coordinates() const { return dxbc::Output(key_.interpolator_count)["xy"]; }

  // The inputs have to be, element for element, what the vertex shader writes.
  void DescribeInputs() {
    dxbc::Signature& inputs = shader_.inputs;
    for (uint32_t i = 0; i < key_.interpolator_count; ++i) {
      inputs.push_back(
          {"TEXCOORD", i, SystemValue::kNone, ComponentType::kFloat, i, 0b1111, 0b1111});
    }
    inputs.push_back({"SV_Position", 0, SystemValue::kPosition, ComponentType::kFloat,
                      position_input_, 0b1111, 0b1111});
    for (const auto& element :
         dxbc::DistanceElements(position_input_ + 1, clip_count_, cull_count_)) {
      inputs.push_back(element);
    }
    if (key_.has_point_size) {
      // The element stays in the signature for other primitives, to match the vertex shader, but
      // with an empty read mask, for which Declare emits no input.
      inputs.push_back({"YVPSIZE", 0, SystemValue::kNone, ComponentType::kFloat, point_size_input(),
                        0b0001, is_point()});
    }
  }

  // The outputs have no cull distances: culling ends in this shader.
  void DescribeOutputs() {
    dxbc::Signature& outputs = shader_.outputs;
    for (uint32_t i = 0; i < key_.interpolator_count; ++i) {
      outputs.push_back({.semantic = "TEXCOORD", .index = i, .register_number = i});
      varyings_.push_back({i, dxbc::Output(i)});
    }
    if (key_.has_sprite_coordinates) {
      outputs.push_back({.semantic = "YVSPRITETEXCOORD",
                         .register_number = key_.interpolator_count,
                         .mask = 0b0011});
    }
    outputs.push_back({.semantic = "SV_Position",
                       .system_value = SystemValue::kPosition,
                       .register_number = position_output_});
    // The position must come after the interpolators and before the distances in this list, as
    // ExpandPoint stops at the first input past it.
    varyings_.push_back({position_input_, dxbc::Output(position_output_)});
    for (const auto& element : dxbc::DistanceElements(position_output_ + 1, clip_count_, 0)) {
      outputs.push_back(element);
      // Clip distances come first on the input side too, so the register offset is the same. The
      // mask leaves out cull distances that share a register: with 2 clip and 1 cull distance,
      // just x and y are copied.
      varyings_.push_back({position_input_ + 1 + element.index,
                           dxbc::Output(element.register_number).Mask(element.mask)});
    }
  }

  void Declare() {
    DxbcCodeWriter declare(shader_.declarations, shader_.statistics);
    shader_.type = dxbc::ProgramType::kGeometry;
    shader_.resources.compiler_flags |= dxbc::kCompileAllResourcesBound;
    declare.EmitDclGlobalFlags(dxbc::kGlobalAllResourcesBound);
    if (is_point()) {
      shader_.resources.types = {{"float2", ComponentType::kFloat, 2}};
      shader_.resources.constant_buffers = {
          {"yv_system_cbuffer",
           kConstantsSlot,
           kConstantsSize,
           {{"yv_point_constant_diameter", kDiameterOffset, 8, 0},
            {"yv_point_screen_diameter_to_ndc_radius", kRadiusScaleOffset, 8, 0}}}};
      declare.EmitDclConstantBuffer(dxbc::Range::Single(0, kConstantsSlot),
                                    kConstantsSize / kVectorSize);
    }

    for (const dxbc::SignatureElement& element : shader_.inputs) {
      const DxbcRegister input =
          VertexInput(vertex_count(), element.register_number).Mask(element.read_mask);
      if (element.system_value == SystemValue::kPosition) {
        declare.EmitDclInputSiv(input, element.system_value);
      } else if (element.read_mask) {
        declare.EmitDclInput(input);
      }
    }
    declare.EmitDclTemps(temps_.count());
    // A quad comes as a line with its two neighbours, since that is four vertices.
    declare.EmitDclInputPrimitive(is_point()            ? dxbc::InputPrimitive::kPoint
                                  : vertex_count() == 3 ? dxbc::InputPrimitive::kTriangle
                                                        : dxbc::InputPrimitive::kLineWithAdjacency);
    declare.EmitDclStream(kStream);
    declare.EmitDclOutputTopology(dxbc::OutputTopology::kTriangleStrip);
    declare.EmitDclOutputs(shader_.outputs);
    declare.EmitDclMaxOutputVertexCount(kCornerCount);
  }

  // Drops a primitive with a vertex whose position is no number: so a vertex shader kills one. Left
  // to the host, half of the strip would survive.
  void DropWithoutPosition() {
    const DxbcScratch t(temps_);
    for (uint32_t vertex = 0; vertex < vertex_count(); ++vertex) {
      const DxbcRegister position = VertexInput(vertex, position_input_);
      // A NaN is the one value that differs from itself. The next two lines fold the four results
      // into x, so a NaN in a single component is enough to drop the primitive.
      a.EmitNe(t, position, position);
      a.EmitOr(t["xy"], t["xy"], t["zw"]);
      a.EmitOr(t.x(), t.x(), t.y());
      a.EmitRetcNz(t.x());
    }
  }

  // A primitive goes when all its vertices are behind one plane.
  void DropCulled() {
    const DxbcScratch t(temps_);
    // When culling at the corners, the user planes are left to DropCulledSprite and this loop sees
    // just the vertex kill, which comes last.
    for (uint32_t i = culls_at_corners() ? user_cull_count_ : 0; i < cull_count_; ++i) {
      const uint32_t distance = clip_count_ + i;
      for (uint32_t vertex = 0; vertex < vertex_count(); ++vertex) {
        // Distances are packed four to a register, clip before cull: after 5 clip distances the
        // first cull distance is number 5, in y of the second register. Vertex 0 starts the result
        // in x, and the others are anded into it.
        a.EmitLt(vertex ? t.y() : t.x(),
                 VertexInput(vertex, position_input_ + 1 + distance / 4)[distance % 4], 0.0f);
        if (vertex) a.EmitAnd(t.x(), t.x(), t.y());
      }
      a.EmitRetcNz(t.x());
    }
  }

  void CopyVertex(DxbcOperandIndex vertex) {
    for (const auto& [input, output] : varyings_) a.EmitMov(output, VertexInput(vertex, input));
    EndVertex(0.0f);
  }

  void EndVertex(const DxbcSrcOperand& coordinates) {
    // Primitives other than points pass 0 here, so the output is written whenever the signature
    // has it.
    if (key_.has_sprite_coordinates) a.EmitMov(sprite_coordinates(), coordinates);
    a.EmitEmitStream(kStream);
  }

  // The three vertices come in any order; the right angle lies opposite the longest edge.
  void ExpandRectangle() {
    const DxbcScratch order(temps_);
    const DxbcScratch t(temps_);
    for (uint32_t opposite = 0; opposite < 3; ++opposite) {
      // The edge that faces vertex 0 runs from 1 to 2, and so on round. Squared lengths are enough
      // for comparing.
      a.EmitAdd(t["xy"], VertexInput((opposite + 2) % 3, position_input_),
                -VertexInput((opposite + 1) % 3, position_input_));
      a.EmitDp2(order[opposite], t, t);
    }
    // Leaves in x whether edge 0 beats edge 1, in y whether it beats edge 2, and in z whether edge
    // 1 beats edge 2.
    a.EmitLt(t["xyz"], order["yzz"], order["xxy"]);
    a.EmitAnd(t.x(), t.x(), t.y());
    // Puts the right-angled vertex first by rotating the indices, which keeps the winding. For
    // (0,0), (4,0), (4,3) the squared edges are 9, 25 and 16; z is true and x is not, so the order
    // is 1, 2, 0.
    a.EmitMovc(order["xyz"], t.z(), {1, 2, 0}, {2, 0, 1});
    a.EmitMovc(order["xyz"], t.x(), {0, 1, 2}, order);

    const auto vertex = [&](uint32_t i) { return dxbc::Relative(order[i]); };
    for (uint32_t i = 0; i < 3; ++i) CopyVertex(vertex(i));
    for (const auto& [input, output] : varyings_) {
      // The fourth corner is vertex 1 - vertex 0 + vertex 2 in that order, for interpolators and
      // distances as well as the position. In the example it is (4,3) - (4,0) + (0,0) = (0,3).
      a.EmitAdd(t.Mask(output.mask), VertexInput(vertex(1), input), -VertexInput(vertex(0), input));
      a.EmitAdd(output, t, VertexInput(vertex(2), input));
    }
    EndVertex(0.0f);
  }

  void ExpandPoint() {
    const DxbcScratch radius(temps_);
    FindRadius(radius);
    if (culls_at_corners()) DropCulledSprite(radius);

    const DxbcScratch position(temps_);
    for (uint32_t corner = 0; corner < kCornerCount; ++corner) {
      FindCorner(position, corner, radius);
      for (const auto& [input, output] : varyings_) {
        // The distances of the centre would be wrong for corners, so they are computed below. In
        // other modes the corners share the centre's distances, and a sprite is clipped whole or
        // not at all.
        if (input > position_input_ && clips_at_corners()) break;
        a.EmitMov(output, input == position_input_ ? position["xyzw"] : VertexInput(0, input));
      }
      if (clips_at_corners() && clip_count_) {
        // Changes the position in place, so it must follow the copy to the output. FindCorner
        // fills all four components again for the next corner.
        UndoViewport(position);
        for (uint32_t plane = 0; plane < clip_count_; ++plane) {
          a.EmitDp4(dxbc::Output(position_output_ + 1 + plane / 4)[plane % 4], position,
                    UserPlane(plane));
        }
      }
      // Corners 0 to 3 get (0,0), (1,0), (0,1) and (1,1): v grows downwards, as y falls.
      EndVertex({static_cast<float>(corner & 1), static_cast<float>(corner >> 1)});
    }
  }

  // Finds a sprite's radius in clip space, and drops a point without a size.
  void FindRadius(const DxbcRegister& radius) {
    DxbcRegister diameter = kDiameter;
    if (key_.has_point_size) {
      // The vertex shader says with a negative size that it has written none.
      const DxbcRegister size = VertexInput(0, point_size_input()).x();
      a.EmitGe(radius.x(), size, 0.0f);
      // A written size applies to both axes, and a size of exactly 0 counts as written, so the
      // test below drops that point instead of giving it the constant diameter.
      a.EmitMovc(radius["xy"], radius.x(), size, diameter);
      diameter = radius["xy"];
    }
    for (uint32_t axis = 0; axis < 2; ++axis) {
      // Asks for greater than 0 and returns when that fails, which also drops a diameter that is
      // NaN.
      a.EmitLt(radius.z(), 0.0f, diameter[axis]);
      a.EmitRetcZ(radius.z());
    }
    a.EmitMul(radius["xy"], diameter, kRadiusScale);
    // The host divides the position by w later; multiplying here keeps the sprite's size on screen
    // independent of depth.
    a.EmitMul(radius["xy"], radius, VertexInput(0, position_input_).w());
  }

  // Drops the sprite when its four corners are all behind the same plane. The vertex shader's
  // distances cannot tell, as they are for the centre. Each corner fills one component, and the
  // results are anded together.
  void DropCulledSprite(const DxbcRegister& radius) {
    const DxbcScratch position(temps_);
    const DxbcScratch behind(temps_);
    for (uint32_t plane = 0; plane < user_cull_count_; ++plane) {
      for (uint32_t corner = 0; corner < kCornerCount; ++corner) {
        FindCorner(position, corner, radius);
        UndoViewport(position);
        a.EmitDp4(behind[corner], position, UserPlane(plane));
      }
      a.EmitLt(behind, behind, 0.0f);
      a.EmitAnd(behind["xy"], behind["xy"], behind["zw"]);
      a.EmitAnd(behind.x(), behind.x(), behind.y());
      a.EmitRetcNz(behind.x());
    }
  }

  // Top left, top right, bottom left, bottom right.
  void FindCorner(const DxbcRegister& position, uint32_t corner, const DxbcRegister& radius) {
    const DxbcRegister centre = VertexInput(0, position_input_);
    a.EmitMad(position["xy"], radius, {corner & 1 ? 1.0f : -1.0f, corner & 2 ? -1.0f : 1.0f},
              centre);
    a.EmitMov(position["zw"], centre);
  }

  // The guest's planes are for the position as its shader gave it.
  void UndoViewport(const DxbcRegister& position) {
    // The viewport's part was clip * scale + offset * w, so the offset has to go before the
    // division. With a scale of 0.5, an offset of 0.25 and w of 2, an x of 1 goes back to (1 -
    // 0.5) / 0.5 = 1. w is unchanged.
    a.EmitMad(position["xyz"], -kNdcOffset, position.w(), position);
    a.EmitDiv(position["xyz"], position, kNdcScale);
  }

  const GeometryShaderKey key_;
  const uint32_t clip_count_;
  const uint32_t user_cull_count_;
  const uint32_t cull_count_;
  // Interpolators come before the position, and distances behind it.
  const uint32_t position_input_;
  const uint32_t position_output_;
  std::vector<Varying> varyings_;

  DxbcShaderParts shader_;
  DxbcCodeWriter a{shader_.instructions, shader_.statistics};
  DxbcTempStack temps_;
};

}  // namespace

void GenerateGeometryShader(GeometryShaderKey key, std::vector<uint32_t>& container) {
  GeometryShader(key).Generate(container);
}

}  // namespace zub::graphics::d3d12
