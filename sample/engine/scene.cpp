// The scene: the world and the models in the light of one sun.

#include "engine/drawing.h"
#include "engine/dvars.h"
#include "engine/renderer.h"
#include "engine/zones.h"

namespace sample {
namespace {

// The scene lies where the real game's does, and fills the EDRAM to its end. The shadow map is
// resolved before the scene's colours take its tiles.
constexpr uint32_t kSceneColorTile = 98;
// Colours of 1024 by 600 with two samples take 13 by 75 tiles of 80 by 16 samples: 98 + 975 =
// 1073. The depth takes 975 more and ends at 2048.
constexpr uint32_t kSceneDepthTile = 1073;
constexpr uint32_t kShadowSize = 800;
constexpr uint32_t kShadowTile = 0;
constexpr float kShadowPlaneHeight = 4;
constexpr float kShadowReach = 21;   // from the middle of that plane
constexpr float kShadowBias = 0.1f;  // what stands less high above a place leaves it lit

constexpr float kHalfViewHeight = 0.6f;  // at a distance of 1
constexpr float kNear = 0.1f;
constexpr float kFar = 300;
constexpr float kSkyDistance = 200;
constexpr float kSunRadius = 0.035f;  // at a distance of 1

constexpr Vec4 kSunLight = {0.80f, 0.66f, 0.46f, 0};
constexpr Vec4 kSkyLight = {0.50f, 0.56f, 0.68f, 0};
constexpr Vec4 kGroundLight = {0.47f, 0.42f, 0.37f, 0};

// As shaders/mesh.vs and shaders/lit.ps number them.
enum VertexConstant : uint32_t {
  // The projection takes constants 0 to 3, the model's rows and tint 4 to 7, and the light 8 to
  // 14, so each part can be set without touching the others.
  kProjectionConstants = 0,
  kModelConstants = 4,
  kLightConstants = 8
};
enum TextureSlot : uint32_t { kSurfaceSlot = 0, kShadowSlot = 1 };

struct Model {
  Ptr<const Mesh> mesh;
  Transform transform;
  Vec4 tint;
};

struct State {
  Target shadow;
  Surface shadow_color;
  Target scene;
  Surface scene_depth;
  VertexDeclaration declaration;
  Ptr<const VertexShader> mesh_shader;
  Ptr<const PixelShader> lit_shader;
  Ptr<const PixelShader> unlit_shader;
  Ptr<const Mesh> sky;
  Ptr<const Mesh> sun;
  Ptr<OcclusionQuery> sun_query;
  be_f32 sun_visibility;

  be_u32 world_mesh_count;
  Ptr<const Mesh> world[8];
  Ptr<CommandBuffer> world_commands;
  // Back to 0 once the scene is drawn, so a model that should stay visible is added again for each
  // frame.
  be_u32 model_count;
  Model models[64];
};
constexpr Global<State, Owner::kScene> state;

std::span<const Ptr<const Mesh>> WorldMeshes() { return {state->world, state->world_mesh_count}; }
std::span<const Model> Models() { return {state->models, state->model_count}; }

float HalfViewWidth() {
  // The display's shape counts, not the scene's, since the scene is stretched to the display: 0.6
  // * 1280 / 720 is about 1.07.
  return kHalfViewHeight * R_Window().display_width / R_Window().display_height;
}

Projection EyeProjection(const View& view) {
  const auto& [right, up, away] = SeenFrom(view.eye, Direction(view.yaw, view.pitch)).rows;
  // Makes the depth 0 at kNear and, after the division by the distance, 1 at kFar: 299.9 * 300 /
  // 299.9 is 300, over a distance of 300.
  constexpr float kDepthScale = kFar / (kFar - kNear);
  return {{right * (1 / HalfViewWidth()), up * (1 / kHalfViewHeight),
           (away + Vec4{0, 0, 0, -kNear}) * kDepthScale, away}};
}

// Projects along the sun's rays onto a level plane. So what runs north or east does so in the
// shadow map too, and its shadow has no steps.
Projection SunProjection() {
  // Scaled so that it climbs one unit. Points slide along the ray by their height above the plane:
  // at a height of 5, one unit above it, a point moves about 0.77 east.
  const Vec3 slant = SunDirection() * (1 / SunDirection().y);
  const Vec4 above_plane = {0, 1, 0, -kShadowPlaneHeight};
  const Vec4 east = Vec4{1, 0, 0, 0} + above_plane * -slant.x;
  const Vec4 north = Vec4{0, 0, -1, 0} + above_plane * slant.z;
  // East and north reach -1 and 1 at 21 units from the middle. Depth falls with height: 0.5 on the
  // plane at 4, 0 at 25 and 1 at -17. The last row keeps w at 1, as the rays are parallel.
  return {{east * (1 / kShadowReach),
           north * (1 / kShadowReach),
           Vec4{0, 0, 0, 0.5f} + above_plane * (-0.5f / kShadowReach),
           {0, 0, 0, 1}}};
}

void SetModel(const Transform& transform, Vec4 tint = {1, 1, 1, 0}) {
  Vec4* const constants = D3DDevice_BeginConstants(R_Device(), Stage::kVertex, kModelConstants, 4);
  *std::ranges::copy(transform.rows, constants).out = tint;
}

void DrawShape(const Mesh* mesh) {
  D3DDevice_SetStreamSource(R_Device(), 0, mesh->vertices, sizeof(MeshVertex));
  D3DDevice_SetIndices(R_Device(), &mesh->indices);
  // The index buffer's size is in bytes, and an index takes two.
  D3DDevice_DrawIndexedVertices(R_Device(), Primitive::kTriangles, 0, 0, mesh->indices.size / 2);
}

void DrawTextured(const Mesh* mesh) {
  D3DDevice_SetTexture(R_Device(), kSurfaceSlot, &mesh->texture);
  DrawShape(mesh);
}

// Clears the targets, and sets the state for drawing the depth of meshes.
void BeginDepthPass(const Projection& projection, uint32_t clear_flags) {
  // The surfaces must be bound before this. Depth starts at 1, the far end, and there is no pixel
  // shader because only depth is wanted.
  Device* const device = R_Device();
  D3DDevice_Clear(device, clear_flags, nullptr, Local(kSkyLight), 1, 0);
  D3DDevice_SetVertexDeclaration(device, &state->declaration);
  D3DDevice_SetVertexShader(device, state->mesh_shader);
  D3DDevice_SetPixelShader(device, nullptr);
  D3DDevice_SetBlending(device, Blending::kNone);
  D3DDevice_SetCulling(device, true);
  D3DDevice_SetDepthUse(device, DepthUse::kTestAndWrite);
  D3DDevice_SetConstants(device, Stage::kVertex, kProjectionConstants, projection.rows);
}

void DrawDepth(bool is_async) {
  // The recorded list holds draws but no constants, so the world's placement has to be set before
  // it runs.
  SetModel(Placed({}));
  R_RunCommandBuffer(is_async);
  for (const Model& model : Models()) {
    SetModel(model.transform);
    DrawShape(model.mesh);
  }
}

// It has a colour surface that nothing is drawn into: the title's own renderer takes the viewport's
// limits from that one.
void DrawShadowMap() {
  R_SetSurfaces(&state->shadow_color, &state->shadow.surface);
  BeginDepthPass(SunProjection(), kClearDepth);
  DrawDepth(true);
  D3DDevice_Resolve(R_Device(), kDepthSource, nullptr, &state->shadow.texture, nullptr, 0, 0,
                    nullptr, 0, 0);
}

void SetLight() {
  const auto& [x, y, depth, one] = SunProjection().rows;
  // Leads from the world to the shadow map's texels. Their centres are whole numbers, as they were
  // when it was drawn.
  constexpr float kHalf = kShadowSize / 2.0f;
  // The first two rows turn -1 to 1 into 0 to 800, with y turned over. The last two are the mean
  // of sky and ground light and half their difference: for red 0.485 and 0.015, which add up to
  // the sky's 0.50 and subtract to the ground's 0.47.
  const Vec4 light[] = {(x + one) * kHalf,
                        (y * -1 + one) * kHalf,
                        depth + Vec4{0, 0, 0, -kShadowBias * 0.5f / kShadowReach},
                        Extend(SunDirection(), 0),
                        kSunLight,
                        (kSkyLight + kGroundLight) * 0.5f,
                        (kSkyLight + kGroundLight * -1) * 0.5f};
  D3DDevice_SetConstants(R_Device(), Stage::kVertex, kLightConstants, light);
  const Vec4 texel[] = {{1.0f / kShadowSize, 0.5f / kShadowSize, 0, 0}};
  D3DDevice_SetConstants(R_Device(), Stage::kPixel, 0, texel);
  D3DDevice_SetTexture(R_Device(), kShadowSlot, &state->shadow.texture);
}

// The projection, mesh shader and vertex declaration are still those of the depth pass, and the
// placements repeat it, so each surface meets its own depth.
void DrawColors(const View& view) {
  Device* const device = R_Device();
  SetLight();
  // The depth is there already, but by writing it the title's picker knows a surface from a decal.
  D3DDevice_SetDepthUse(device, DepthUse::kTestAndWrite);
  D3DDevice_SetPixelShader(device, state->lit_shader);
  SetModel(Placed({}));
  for (const Mesh* const mesh : WorldMeshes()) DrawTextured(mesh);
  for (const Model& model : Models()) {
    SetModel(model.transform, model.tint);
    DrawTextured(model.mesh);
  }

  constexpr Vec4 kShining = {1, 1, 1, 1};
  // The sun lies 200 units from the eye, inside kFar. The sky writes no depth, so it cannot hide
  // the sun that is drawn after it.
  D3DDevice_SetDepthUse(device, DepthUse::kTest);
  D3DDevice_SetPixelShader(device, state->unlit_shader);
  SetModel(Placed(view.eye, 0, kSkyDistance), kShining);
  DrawTextured(state->sky);
  SetModel(Placed(view.eye + SunDirection() * kSkyDistance, 0, kSunRadius * kSkyDistance),
           kShining);
  // Counts the samples of the sun that pass the depth test, so whatever stands in front of it
  // lowers the result.
  D3DQuery_Begin(device, state->sun_query);
  DrawTextured(state->sun);
  D3DQuery_End(device, state->sun_query);
}

// Reads what the query counted in an earlier frame, so it has to run before DrawColors begins the
// query anew.
void ReadSunQuery() {
  const WindowParameters& window = R_Window();
  const float samples_of_view = window.scene_width * window.scene_height * window.sample_count;
  const float share_of_view =
      kHalfTurn * kSunRadius * kSunRadius / (4 * HalfViewWidth() * kHalfViewHeight);
  // With 1024 by 600 by 2 samples on a 1280 by 720 display, the whole disc is about 1,847 samples,
  // and half of them give 0.5. Perspective widens the disc toward the edges, hence the limit of 1.
  state->sun_visibility =
      std::min(D3DQuery_Samples(state->sun_query) / (samples_of_view * share_of_view), 1.0f);
}

void DrawGlare(const View& view) {
  const auto& [x, y, depth, w] = EyeProjection(view).rows;
  const Vec3 sun = view.eye + SunDirection();
  // The point is one unit from the eye, so its w is the cosine of its angle from the view's
  // middle. Below 0.3, about 73 degrees off or more, nothing is drawn, which also keeps the
  // divisions away from 0.
  if (state->sun_visibility == 0 || Dot(w, sun) < 0.3f) return;
  R_DrawLight((1 + Dot(x, sun) / Dot(w, sun)) * kScreenWidth / 2,
              (1 - Dot(y, sun) / Dot(w, sun)) * kScreenHeight / 2, 170,
              WithAlpha(0xFFE2B0, 0.6f * state->sun_visibility));
}

}  // namespace

void R_InitScene() {
  const uint32_t width = R_Window().scene_width;
  const uint32_t height = R_Window().scene_height;
  const uint32_t samples = R_Window().sample_count;
  state->scene = {MakeSurface(width, height, samples, kSceneColorTile),
                  R_MakeTexture({width, height, Format::k8888})};
  state->scene_depth = MakeSurface(width, height, samples, kSceneDepthTile);
  state->shadow = {MakeSurface(kShadowSize, kShadowSize, 1, kShadowTile),
                   R_MakeTexture({.width = kShadowSize,
                                  .height = kShadowSize,
                                  .format = Format::kDepth24,
                                  .filtering = Filtering::kPoint})};
  // Shares the scene depth's tiles, apart from the shadow map's own. The scene clears its depth
  // after the shadow map is done, so nothing is lost.
  state->shadow_color = MakeSurface(kShadowSize, kShadowSize, 1, kSceneDepthTile);

  using Type = VertexDeclaration::Type;
  using enum VertexDeclaration::Usage;
  state->declaration = {
      .element_count = 4,
      .elements = {{0, offsetof(MeshVertex, position), Type{Format::kFloat3}, 0, kPosition},
                   {0, offsetof(MeshVertex, normal), Type{Format::k2_10_10_10, true}, 0, kNormal},
                   {0, offsetof(MeshVertex, u), Type{Format::kFloat2}, 0, kTextureCoordinate},
                   {0, offsetof(MeshVertex, color), Type{Format::k8888}, 0, kColor}}};
  state->mesh_shader = DB_Find<VertexShader>("mesh");
  state->lit_shader = DB_Find<PixelShader>("lit");
  state->unlit_shader = DB_Find<PixelShader>("unlit");
  state->sky = DB_Find<Mesh>("sky");
  state->sun = DB_Find<Mesh>("sun");
  state->sun_query = static_cast<OcclusionQuery*>(AllocatePhysical(sizeof(OcclusionQuery)));
  Dvar_RegisterBool("gp_rdvar_camo_enabled", true);
}

// The recorded list is made once from this array. A mesh added later would show in the colours,
// which walk the array, but be missing from the recorded depth and shadows.
void R_AddToWorld(const Mesh* mesh) {
  state->world[state->world_mesh_count] = mesh;
  state->world_mesh_count += 1;
}

void R_AddModel(const Mesh* mesh, const Transform& transform, Vec4 tint) {
  // When all 64 places are taken, the model is left out without a word.
  if (state->model_count == std::size(state->models)) return;
  state->models[state->model_count] = {mesh, transform, tint};
  state->model_count += 1;
}

// The real game has a thread record its lists anew for every frame. This world never changes.
void R_StartCommandBufferWorker_body() {
  if (!(*r_cmdbuf_worker)->enabled) return;
  state->world_commands = static_cast<CommandBuffer*>(AllocatePhysical(sizeof(CommandBuffer)));
  D3DDevice_BeginCommandBuffer(R_Device(), state->world_commands);
  for (const Mesh* const mesh : WorldMeshes()) DrawShape(mesh);
  D3DDevice_EndCommandBuffer(R_Device());
}

// The shapes of the world.
void R_RunCommandBuffer_body(bool is_async) {
  // The setting is read at each call, so turning it off later goes back to direct draws, and
  // turning it on without a recording changes nothing.
  if (!state->world_commands || !(*r_cmdbuf_worker)->enabled) {
    for (const Mesh* const mesh : WorldMeshes()) DrawShape(mesh);
  } else if (is_async) {
    D3DDevice_RunCommandBufferAsync(R_Device(), state->world_commands);
  } else {
    D3DDevice_RunCommandBuffer(R_Device(), state->world_commands);
  }
}

void R_ApplyCamouflage_body(Vec4* tint) {
  if (Dvar_GetBool("gp_rdvar_camo_enabled")) *tint = {0.42f, 0.55f, 0.30f, 0};
}

void R_RenderScene_body(const View* view) {
  ReadSunQuery();
  DrawShadowMap();
  R_SetSurfaces(&state->scene.surface, &state->scene_depth);
  BeginDepthPass(EyeProjection(*view), kClearColor | kClearDepth | kClearStencil);
  DrawDepth(false);
  DrawColors(*view);
  D3DDevice_ResolveColor(R_Device(), 0, nullptr, &state->scene.texture, nullptr);
  R_Device()->ring.Kick();
  state->model_count = 0;

  // Reads the scene's texture, so it follows the resolve, and leaves the display's surface bound
  // for the glare.
  RB_ApplyEffects(view);
  DrawGlare(*view);
}

const Texture* R_SceneTexture() { return &state->scene.texture; }
float R_SunVisibility() { return state->sun_visibility; }

}  // namespace sample
