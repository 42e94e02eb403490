/*
 * Turns the device's state and its draws and clears into Vulkan commands in the recorder's current
 * submission. Record first settles the targets, because their formats are part of the pipeline's
 * key, and then the pipeline, because the descriptors are bound with its layout. Dynamic state,
 * vertex streams and indices follow, and the draw comes last. given_ holds what the current batch
 * has been given, so that a value which stays the same costs no command. Clear uses the same
 * targets but neither reads nor changes given_.
 */
#include "d3d9/drawing.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "d3d9/results.h"

namespace platform::d3d9 {
namespace {

constexpr VkPipelineBindPoint kGraphics = VK_PIPELINE_BIND_POINT_GRAPHICS;

// Notes the value, and tells whether the driver has another.
template <class Value>
bool Changes(std::optional<Value>& given, const Value& value) {
  // Bytes are compared, so a Value may have no padding with stray contents. IndexBinding names its
  // padding and sets it to 0 for this.
  if (given && !std::memcmp(&*given, &value, sizeof value)) return false;
  given = value;
  return true;
}

// The primitive types are in the same order in Direct3D and in Vulkan.
constexpr VkPrimitiveTopology TopologyOf(D3DPRIMITIVETYPE type) {
  // A triangle list is 4 in Direct3D, less 1 for the point list is 3, which is Vulkan's triangle
  // list.
  return static_cast<VkPrimitiveTopology>(VK_PRIMITIVE_TOPOLOGY_POINT_LIST +
                                          (type - D3DPT_POINTLIST));
}
constexpr VkCompareOp ComparisonOf(DWORD function) {
  // Both orders run from never to always, Direct3D's from 1 and Vulkan's from 0: less or equal is
  // 4 there and 3 here.
  return static_cast<VkCompareOp>(VK_COMPARE_OP_NEVER + (function - D3DCMP_NEVER));
}

constexpr VkCullModeFlags CullModeOf(DWORD mode) {
  // Clockwise triangles are taken as front faces, which the pipeline's front face has to agree
  // with.
  if (mode == D3DCULL_NONE) return VK_CULL_MODE_NONE;
  return mode == D3DCULL_CW ? VK_CULL_MODE_FRONT_BIT : VK_CULL_MODE_BACK_BIT;
}

constexpr D3DRESOURCETYPE ResourceTypeOf(tokens::TextureType type) {
  if (type == tokens::TextureType::kCube) return D3DRTYPE_CUBETEXTURE;
  return type == tokens::TextureType::kVolume ? D3DRTYPE_VOLUMETEXTURE : D3DRTYPE_TEXTURE;
}

constexpr PipelineKey::Blend BlendOf(DWORD source_factor, DWORD target_factor, DWORD operation) {
  return {static_cast<uint8_t>(source_factor), static_cast<uint8_t>(target_factor),
          static_cast<uint8_t>(operation)};
}

// The height is negative because the driver's clip space stands on its head. Its pixel centres lie
// half a pixel further than Direct3D 9's.
VkViewport ViewportOf(const State& state) {
  const D3DVIEWPORT9& viewport = state.viewport;
  // It starts at the lower edge and runs upwards: 1280 by 720 at the origin gives {0.5, 720.5,
  // 1280, -720}. Transformed vertices bring their final depth, so the range 0 to 1 leaves it as it
  // is.
  return {viewport.X + 0.5f,
          viewport.Y + viewport.Height + 0.5f,
          static_cast<float>(viewport.Width),
          -static_cast<float>(viewport.Height),
          state.is_transformed ? 0 : viewport.MinZ,
          state.is_transformed ? 1 : viewport.MaxZ};
}

VkClearValue ClearValueOf(D3DCOLOR color) {
  // Alpha is in the top byte, then red, green and blue: 0x80FF0000 gives red 1 and alpha 128 /
  // 255, about 0.5.
  const auto channel = [&](int shift) { return (color >> shift & 0xFF) / 255.0f; };
  return {.color = {.float32 = {channel(16), channel(8), channel(0), channel(24)}}};
}

const graphics::Descriptor& UseAsTarget(const Surface& surface, bool is_srgb) {
  surface.texture().Use();
  return surface.texture().target(surface.level(), is_srgb);
}

}  // namespace

Drawing::Drawing(Recorder& recorder, State& state)
    : recorder_(recorder), state_(state), pipelines_(recorder.device()) {}

Drawing::~Drawing() {
  // Each entry gives back its one use. The samplers themselves belong to the graphics device and
  // outlive this object's map.
  for (const auto& [states, sampler] : samplers_) --sampler->uses;
}

HRESULT Drawing::Record(const Draw& draw) {
  const bool is_transformed = state_.is_transformed;
  const VertexShader* vertex_shader =
      (is_transformed ? transformed_shader_ : state_.vertex_shader).Get();
  const Declaration* declaration =
      (is_transformed ? transformed_declaration_ : state_.declaration).Get();
  if (!vertex_shader || !declaration) return Refuse("a draw has no vertex shader or declaration");
  // An empty draw succeeds and records nothing. StageOfTransformed divides by the viewport's width
  // and height, so zeros must not get past here.
  if (!draw.count || !state_.viewport.Width || !state_.viewport.Height) return D3D_OK;
  // A new batch's commands start without the state set in the last one. This has to come before
  // the first comparison with given_, or a needed command would be left out.
  if (given_.batch != recorder_.batch()) given_ = {.batch = recorder_.batch()};

  const PipelineParts parts{*vertex_shader, state_.pixel_shader.Get(), *declaration};
  PipelineKey key{.topology = TopologyOf(draw.type)};
  const graphics::Attachments attachments = ChooseTargets(key);
  recorder_.rendering().RenderTo(attachments);
  if (!BindPipeline(key, parts) || !BindDescriptors(parts)) return E_OUTOFMEMORY;
  SetDynamicState(attachments.extent);
  BindStreams(draw, *declaration);

  const VkCommandBuffer commands = recorder_.submission().commands();
  if (draw.indices.buffer) {
    BindIndices(draw);
    vkCmdDrawIndexed(commands, draw.count, 1, draw.first, draw.base_vertex, 0);
  } else {
    vkCmdDraw(commands, draw.count, 1, draw.first, 0);
  }
  return D3D_OK;
}

// A draw reaches what all its targets have in common.
graphics::Attachments Drawing::ChooseTargets(PipelineKey& key) {
  // The extent starts at the largest value and each attachment lowers it: 1280 by 720 with a
  // tested depth of 1024 by 1024 gives 1024 by 720.
  graphics::Attachments attachments{.extent = {~0u, ~0u}, .samples = VK_SAMPLE_COUNT_1_BIT};
  VkExtent2D& extent = attachments.extent;
  const auto attach = [&](const Surface& surface, VkImageView& view, VkFormat& format) {
    const graphics::TargetView& target = UseAsTarget(surface, state_.render.srgb_write).target;
    view = target.view;
    format = target.format;
    extent = {std::min(extent.width, target.width), std::min(extent.height, target.height)};
  };
  for (uint32_t i = 0; i < kTargets; ++i) {
    // Targets keep their numbers. An empty one leaves its view and its format in the key at their
    // defaults.
    if (state_.targets[i]) attach(*state_.targets[i], attachments.colors[i], key.color_formats[i]);
  }
  // Depth that is not tested stays attached, so that rendering goes on, unless it is in the way.
  const Surface* depth = state_.depth_stencil.Get();
  // The extent is now that of the colour targets, so this has to follow the loop. A depth of 512
  // by 512 beside a target of 1280 by 720 is left out if untested. If tested, it is attached and
  // cuts the draw to 512 by 512.
  if (depth && (state_.render.depth_test || (depth->extent().width >= extent.width &&
                                             depth->extent().height >= extent.height))) {
    attach(*depth, attachments.depth_stencil, key.depth_format);
    attachments.has_stencil = true;
  }
  return attachments;
}

bool Drawing::BindPipeline(PipelineKey& key, const PipelineParts& parts) {
  const RenderStates& render = state_.render;
  key.vertex_shader = parts.vertex_shader.serial;
  key.pixel_shader = parts.pixel_shader ? parts.pixel_shader->serial : 0;
  key.declaration = parts.declaration.serial();
  // Each round clears the lowest bit that is set, so 0b101 visits streams 0 and 2. The strides of
  // streams that the declaration does not read stay out of the key and cause no new pipeline.
  for (uint32_t left = parts.declaration.streams(); left; left &= left - 1) {
    const int stream = std::countr_zero(left);
    key.strides[stream] = static_cast<uint16_t>(state_.streams[stream].stride);
  }
  // Without blending the factors stay at their defaults, so draws that differ just in unused
  // factors share a pipeline.
  if (render.blends) {
    key.color = key.alpha = BlendOf(render.source_factor, render.target_factor, render.operation);
    if (render.blends_alpha_apart) {
      key.alpha =
          BlendOf(render.alpha_source_factor, render.alpha_target_factor, render.alpha_operation);
    }
  }
  key.color_mask = render.color_mask & 0xF;
  key.is_wireframe = render.fill_mode == D3DFILL_WIREFRAME;
  if (key == given_.key) return true;

  const Pipeline pipeline = pipelines_.Find(key, parts);
  // given_ is changed after the bind alone. On failure it still names the pipeline that is bound.
  if (!pipeline.handle) return false;
  vkCmdBindPipeline(recorder_.submission().commands(), kGraphics, pipeline.handle);
  given_.key = key;
  given_.pipeline = pipeline;
  return true;
}

void Drawing::SetDynamicState(VkExtent2D extent) {
  const VkCommandBuffer commands = recorder_.submission().commands();
  const RenderStates& render = state_.render;
  if (Changes(given_.viewport, ViewportOf(state_))) {
    vkCmdSetViewport(commands, 0, 1, &*given_.viewport);
  }
  if (Changes(given_.scissor, graphics::Clip(state_.Reach(), extent))) {
    vkCmdSetScissor(commands, 0, 1, &*given_.scissor);
  }
  if (Changes(given_.cull_mode, CullModeOf(render.cull_mode))) {
    vkCmdSetCullMode(commands, *given_.cull_mode);
  }
  // The test needs a depth surface too. ChooseTargets attaches one whenever this is true.
  if (Changes(given_.tests_depth, render.depth_test && state_.depth_stencil)) {
    vkCmdSetDepthTestEnable(commands, *given_.tests_depth);
  }
  // Reads the value noted just above, so the order matters. Without a test nothing is written, and
  // a change of depth_write then costs no command.
  if (Changes(given_.writes_depth, *given_.tests_depth && render.depth_write)) {
    vkCmdSetDepthWriteEnable(commands, *given_.writes_depth);
  }
  if (Changes(given_.depth_function, ComparisonOf(render.depth_function))) {
    vkCmdSetDepthCompareOp(commands, *given_.depth_function);
  }
}

// What lies behind a buffer's end, or in no buffer, does no harm.
void Drawing::BindStreams(const Draw& draw, const Declaration& declaration) {
  for (uint32_t left = declaration.streams(); left; left &= left - 1) {
    const int number = std::countr_zero(left);
    const Stream& stream = state_.streams[number];
    Source source;
    // The caller's own vertices replace buffer and offset, but BindPipeline still takes the stride
    // from state_.streams[0], so it has to be set there before the draw.
    if (number == 0 && draw.own_vertices.buffer) {
      source = draw.own_vertices;
    } else if (stream.buffer && stream.offset < stream.buffer->size()) {
      // The handle is asked for at each draw and then compared, so a buffer that hands out another
      // one is bound again.
      source = {stream.buffer->Use(), stream.offset};
    }
    if (!Changes(given_.streams[number], source)) continue;
    vkCmdBindVertexBuffers(recorder_.submission().commands(), number, 1, &source.buffer,
                           &source.offset);
  }
}

void Drawing::BindIndices(const Draw& draw) {
  const VkIndexType type =
      draw.index_format == D3DFMT_INDEX16 ? VK_INDEX_TYPE_UINT16 : VK_INDEX_TYPE_UINT32;
  if (!Changes(given_.indices, IndexBinding{draw.indices, type})) return;
  vkCmdBindIndexBuffer(recorder_.submission().commands(), draw.indices.buffer, draw.indices.offset,
                       type);
}

bool Drawing::BindDescriptors(const PipelineParts& parts) {
  graphics::Submission& submission = recorder_.submission();
  // Add takes no binding number, so the order of the calls decides the places: the vertex shader's
  // constants and samplers, then the pixel shader's. The pipeline's layout has to follow the same
  // order.
  submission.sets().Begin();
  Stage& vertex_stage = state_.is_transformed ? StageOfTransformed() : state_.vertex;
  if (!Gather(parts.vertex_shader, vertex_stage, given_.vertex_constants) ||
      (parts.pixel_shader && !Gather(*parts.pixel_shader, state_.pixel, given_.pixel_constants))) {
    return false;
  }
  return submission.sets().Bind(submission.commands(), kGraphics, *given_.pipeline.layout);
}

// A texture of another type than the shader declares is bound as nothing, which reads 0.
bool Drawing::Gather(const Shader& shader, Stage& stage, UploadedConstants& constants) {
  graphics::DescriptorSets& sets = recorder_.submission().sets();
  if (shader.program.constant_count) {
    if (!UploadConstants(shader, stage, constants)) return false;
    // Added for each draw, even if the upload before is used again, because the set is gathered
    // anew.
    sets.Add().buffer = constants.place;
  }
  for (const model3::Sampler& sampler : shader.program.samplers) {
    TextureUnit& unit = stage.units[sampler.number];
    VkDescriptorImageInfo& image = sets.Add().image;
    image.imageLayout = VK_IMAGE_LAYOUT_GENERAL;
    if (unit.texture && unit.texture->shape().type == ResourceTypeOf(sampler.type)) {
      unit.texture->Use();
      image.imageView = unit.texture->sampled_view(unit.is_srgb);
    }
    // The unit keeps the handle, and later draws skip the search while it is there. A change of
    // the unit's states therefore has to clear it.
    if (!unit.sampler) unit.sampler = FindSampler(unit.states);
    image.sampler = unit.sampler;
  }
  return true;
}

bool Drawing::UploadConstants(const Shader& shader, const Stage& stage,
                              UploadedConstants& constants) {
  // The version alone is not enough: another shader may read more constants or define some of its
  // own.
  if (constants.shader == shader.serial && constants.version == stage.constants_version) {
    return true;
  }
  const model3::Program& program = shader.program;
  const size_t size = program.constant_count * sizeof(model3::Vector);
  const Upload upload = recorder_.Allocate(size);
  if (!upload.buffer) return false;
  std::memcpy(upload.data, stage.constants.data(), size);
  // A shader that computes a constant's number can reach those it defines itself, so they are
  // written over the device's values. Each number has to be below constant_count, as the upload is
  // no longer than that.
  if (program.indexes_constants) {
    for (const auto& [number, value] : program.defined) {
      std::memcpy(upload.data + number * sizeof value, value.data(), sizeof value);
    }
  }
  constants = {shader.serial, stage.constants_version, {upload.buffer, upload.offset, size}};
  return true;
}

VkSampler Drawing::FindSampler(const SamplerStates& states) {
  // The states themselves are the key, all 64 bits of them, so two different sets never share an
  // entry.
  const auto key = std::bit_cast<uint64_t>(states);
  if (const auto known = samplers_.find(key); known != samplers_.end()) {
    return known->second->handle;
  }
  graphics::Sampler* sampler = recorder_.device().samplers().Use(states.Describe());
  // The default sampler is not entered in the map, because the destructor would give back a use
  // that was never taken.
  if (!sampler) return recorder_.device().default_sampler();
  samplers_.emplace(key, sampler);
  return sampler->handle;
}

Stage& Drawing::StageOfTransformed() {
  const D3DVIEWPORT9& viewport = state_.viewport;
  // Scale and offset take pixels to clip space. With X at 100 and Width at 200 the scale is 0.01
  // and the offset -2, so x 100 gives -1 and x 300 gives 1. The y scale is negative because pixels
  // count downwards: the top edge gives 1, the bottom -1.
  const float x_scale = 2.0f / viewport.Width;
  const float y_scale = -2.0f / viewport.Height;
  transformed_stage_.constants[0] = {x_scale, y_scale, 1, 0};
  transformed_stage_.constants[1] = {-1 - viewport.X * x_scale, 1 - viewport.Y * y_scale, 0, 1};
  // Raised without a comparison, so each transformed draw uploads its constants afresh and follows
  // the viewport.
  ++transformed_stage_.constants_version;
  return transformed_stage_;
}

HRESULT Drawing::Clear(std::span<const D3DRECT> rectangles, DWORD flags, D3DCOLOR color,
                       float depth, DWORD stencil) {
  VkImageAspectFlags depth_aspects = 0;
  if (flags & D3DCLEAR_ZBUFFER) depth_aspects |= VK_IMAGE_ASPECT_DEPTH_BIT;
  if (flags & D3DCLEAR_STENCIL) depth_aspects |= VK_IMAGE_ASPECT_STENCIL_BIT;
  // Refused before anything is cleared, so the colours are left alone too.
  if (depth_aspects && !state_.depth_stencil) return Refuse("there is no depth to clear");

  std::vector<RECT> parts;
  const RECT reach = state_.Reach();
  for (const D3DRECT& each : rectangles) {
    parts.push_back(Intersect(reach, {each.x1, each.y1, each.x2, each.y2}));
  }
  // No rectangles means all of the reach. A rectangle wholly outside it still has its entry in
  // parts, so it does not turn into a clear of everything.
  const std::span<const RECT> areas = parts.empty() ? std::span(&reach, 1) : parts;
  const auto clear = [&](const Surface& surface, VkImageAspectFlags aspects, VkClearValue value) {
    const RECT whole{0, 0, static_cast<LONG>(surface.extent().width),
                     static_cast<LONG>(surface.extent().height)};
    // If the first area covers the surface, the others add nothing and an empty list stands for
    // the whole. This is worked out for each surface, since their sizes may differ.
    const bool is_whole = Intersect(areas[0], whole) == whole;
    recorder_.rendering().Clear(UseAsTarget(surface, state_.render.srgb_write), aspects, value,
                                areas.first(is_whole ? 0 : areas.size()));
  };
  for (const ComPtr<Surface>& target : state_.targets) {
    if (target && flags & D3DCLEAR_TARGET) {
      clear(*target, VK_IMAGE_ASPECT_COLOR_BIT, ClearValueOf(color));
    }
  }
  if (depth_aspects) {
    clear(*state_.depth_stencil, depth_aspects,
          {.depthStencil = {HeldToDepth(depth), stencil & 0xFF}});
  }
  return D3D_OK;
}

}  // namespace platform::d3d9
