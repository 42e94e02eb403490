// The shaders of sample/shaders once more, as an offline compiler would make them. Their constants
// and interpolators are described there. The clear has none: rectangles are always drawn with the
// translated one.

#include "precompiled_shaders/twin.h"

namespace sample::precompiled {
namespace {

using dxbc::Input;
using dxbc::Output;
using enum dxbc::ProgramType;

// Counted in words. A mesh vertex has its position in words 0 to 2, a packed normal in 3, the
// texture place in 4 and 5, the colour in 6; the calls of Fetch rely on this.
constexpr uint32_t kMeshStride = 7;
constexpr uint32_t kFlatStride = 5;

// A dot product in the order in which the guest's GPU adds: a precompiled depth pass may go
// before translated colours.
void Dot(Twin& s, const Register& result, const Source& x, const Source& y, uint32_t count) {
  // The products have a register of their own and the result is written last, so it may be part of
  // x or y. A count of 4 adds as ((x + y) + z) + w.
  const Register products = s.Temp();
  s.a.EmitMul(products.Mask(dxbc::FirstComponents(count)), x, y);
  for (uint32_t i = 1; i < count; ++i) s.a.EmitAdd(products.x(), products.x(), products[i]);
  s.a.EmitMov(result, products.x());
}

// Rows not asked for stay 1, so three rows give a point whose w is 1, ready for the next matrix.
// With three columns the vector's w is never read and the translation drops out, as normals need.
Register Transform(Twin& s, const Source& vector, uint32_t first_row, uint32_t rows,
                   uint32_t columns) {
  const Register result = s.Temp();
  s.a.EmitMov(result, 1.0f);
  for (uint32_t i = 0; i < rows; ++i) Dot(s, result[i], vector, s.Constant(first_row + i), columns);
  return result;
}

Register FetchColor(Twin& s, const Register& vertex, uint32_t word) {
  const Register color = s.Fetch(vertex, word, 1);
  // Red, green, blue and alpha start at bits 16, 8, 0 and 24: 0x80FF4000 gives 255, 64, 0 and 128,
  // which become 1, 0.25, 0 and 0.5.
  s.a.EmitUBfe(color, 8, {16, 8, 0, 24}, color.x());
  s.a.EmitUtoF(color, color);
  s.a.EmitMul(color, color, 1.0f / 255);
  return color;
}

// Gives the place in the world.
Register PlaceMeshVertex(Twin& s, const Register& vertex) {
  const Register position = s.Fetch(vertex, 0, 3);
  s.a.EmitMov(position.w(), 1.0f);
  // Rows 4 to 6 lead to the world, rows 0 to 3 from there to clip space. Mesh and MeshDepth share
  // these instructions, so their depths agree.
  const Register world = Transform(s, position, 4, 3, 4);
  s.WritePosition(Transform(s, world, 0, 4, 4));
  return world;
}

void MeshDepth(Twin& s) { PlaceMeshVertex(s, s.VertexAddress(kMeshStride)); }

void Mesh(Twin& s) {
  auto& a = s.a;
  const Register vertex = s.VertexAddress(kMeshStride);
  const Register world = PlaceMeshVertex(s, vertex);
  a.EmitMov(Output(0)["xy"], s.Fetch(vertex, 4, 2));
  a.EmitMov(Output(0)["zw"], 0.0f);

  const Register t = s.Fetch(vertex, 3, 1);
  // Three signed fields of 10 bits. They aren't scaled to 1, as the normalising below removes any
  // scale.
  a.EmitIBfe(t["xyz"], 10, {0, 10, 20}, t.x());
  a.EmitItoF(t["xyz"], t);
  const Register normal = Transform(s, t, 4, 3, 3);
  Dot(s, t.x(), normal, normal, 3);
  a.EmitRsq(t.x(), t.x());
  a.EmitMul(normal["xyz"], normal, t.x());

  // Moves the point off its surface before the transform whose depth Lit compares, so that the
  // surface doesn't shade itself. The position is already written and stays put.
  a.EmitMad(world["xyz"], normal, 0.09f, world);
  a.EmitMov(Output(1), Transform(s, world, 8, 3, 4));

  const Register color = FetchColor(s, vertex, 6);
  const Register shine = s.Constant(7).w();
  const Register light = s.Temp();
  a.EmitMul(color["xyz"], color, s.Constant(7));
  a.EmitMad(light, normal.y(), s.Constant(14), s.Constant(13));
  a.EmitMul(light, light, color.w());
  a.EmitAdd(t, -light, 1.0f);
  // Blends the light towards 1 by shine: 0.4 with a shine of 0.5 gives 0.6 * 0.5 + 0.4 = 0.7.
  a.EmitMad(light, t, shine, light);
  a.EmitMul(Output(2), light, color);

  Dot(s, t.x(), normal, s.Constant(11), 3);
  a.EmitMov(Saturate(t.x()), t.x());
  a.EmitMad(t.x(), -t.x(), shine, t.x());
  a.EmitMul(color, color, s.Constant(12));
  a.EmitMul(Output(3), color, t.x());
}

void FlatVertex(Twin& s) {
  const Register vertex = s.VertexAddress(kFlatStride);
  const Register corner = s.Fetch(vertex, 0, 4);
  // Must come before corner's zw are overwritten below.
  s.a.EmitMad(Output(0), corner["zw"], s.Constant(1), s.Constant(1)["zw"]);
  s.a.EmitMul(Output(1), FetchColor(s, vertex, 4), s.Constant(2));
  s.a.EmitMad(corner["xy"], corner, s.Constant(0), s.Constant(0)["zw"]);
  s.a.EmitMov(corner["zw"], {0.0f, 0.0f, 0.0f, 1.0f});
  s.WritePosition(corner);
}

void WriteOpaque(Twin& s, const Source& color, const Source& factor) {
  s.a.EmitMul(Output(0)["xyz"], color, factor);
  s.a.EmitMov(Output(0).w(), 1.0f);
}

void Lit(Twin& s) {
  auto& a = s.a;
  const Register surface = s.Sample(0, Input(0));
  const Register t = s.Temp();
  const Register lit = s.Temp();
  const Register nearness = s.Temp();
  a.EmitRoundNi(t["xy"], Input(1));
  a.EmitFrc(nearness["xy"], Input(1));
  a.EmitMad(t["xy"], t, s.Constant(0).x(), s.Constant(0).y());
  for (const int32_t i : {0, 1, 2, 3}) s.SampleFirstLevel(lit[i], 1, t, {i % 2, i / 2});
  // Compares first and blends afterwards, since a blend of depths would belong to no surface. The
  // mask and 1.0f leave 1 or 0.
  a.EmitGe(lit, lit, Input(1).z());
  a.EmitAnd(lit, lit, 1.0f);
  // Blends down, then across. If lit is (1, 1, 0, 1) and nearness (0.25, 0.5), t.xy becomes (0.5,
  // 1) and t.x ends as 0.625.
  a.EmitAdd(t["xy"], lit["zw"], -lit);
  a.EmitMad(t["xy"], t, nearness.y(), lit);
  a.EmitAdd(t.z(), t.y(), -t.x());
  a.EmitMad(t.x(), t.z(), nearness.x(), t.x());
  a.EmitMad(t, Input(3), t.x(), Input(2));
  WriteOpaque(s, surface, t);
}

void Unlit(Twin& s) { WriteOpaque(s, s.Sample(0, Input(0)), Input(2)); }

void FlatPixel(Twin& s) { s.a.EmitMul(Output(0), s.Sample(0, Input(0)), Input(1)); }

void Average(Twin& s) {
  const Register sum = s.Temp();
  const Register tap = s.Temp();
  const Source offsets = s.Constant(0);
  s.a.EmitMov(sum, 0.0f);
  for (const Source& offset : {offsets["xy"], offsets["zw"], -offsets["xy"], -offsets["zw"]}) {
    // Starts from Input(0) each time, as the sample then overwrites the place in tap.
    s.a.EmitAdd(tap["xy"], Input(0), offset);
    s.SampleFirstLevel(tap, 0, tap);
    s.a.EmitAdd(sum, sum, tap);
  }
  s.a.EmitMad(Saturate(sum), sum, s.Constant(1).x(), s.Constant(1).y());
  WriteOpaque(s, sum, 1.0f);
}

void Grade(Twin& s) {
  auto& a = s.a;
  const Register color = s.Temp();
  const Register t = s.Temp();
  const Register look = s.Constant(0);
  s.SampleFirstLevel(color, 0, Input(0));
  Dot(s, t.x(), color, {0.299f, 0.587f, 0.114f}, 3);
  a.EmitAdd(color, color, -t.x());
  // Needs the brightness in t.x, which the next line overwrites. A look.x of 0 gives grey, 1 keeps
  // the colour.
  a.EmitMad(Saturate(color), color, look.x(), t.x());
  a.EmitMad(t, color, look.y(), look.z());
  a.EmitMad(t, t, color, look.w());
  // Completes ((y * c + z) * c + w) * c. It has no constant term, so black stays black.
  a.EmitMul(color, color, t);
  WriteOpaque(s, color, s.Constant(1));
}

}  // namespace

std::vector<TwinOfFile> WriteTwins() {
  constexpr struct {
    const char* file;
    dxbc::ProgramType type;
    uint32_t interpolator_count;
    void (*write)(Twin&);
  } kTwins[] = {
      {"mesh.vs", kVertex, 4, Mesh},       {"mesh_depth.vs", kVertex, 0, MeshDepth},
      {"flat.vs", kVertex, 2, FlatVertex}, {"lit.ps", kPixel, 4, Lit},
      {"unlit.ps", kPixel, 4, Unlit},      {"flat.ps", kPixel, 2, FlatPixel},
      {"average.ps", kPixel, 2, Average},  {"grade.ps", kPixel, 2, Grade},
  };
  std::vector<TwinOfFile> twins;
  for (const auto& row : kTwins) {
    // A new Twin for each row, so that no registers or instructions carry over.
    Twin twin(row.type, row.interpolator_count);
    row.write(twin);
    twins.push_back({row.file, twin.Finish()});
  }
  return twins;
}

}  // namespace sample::precompiled
