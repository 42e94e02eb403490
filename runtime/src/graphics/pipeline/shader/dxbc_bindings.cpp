/*
 * Hands out operands for the constant buffers, textures, samplers and UAVs of a translated shader,
 * and keeps lists of what was asked for. An operand method gives a resource its range id on first
 * use, by its place in cbuffers_, srvs_ or uav_registers_. Textures and samplers are registered
 * beforehand, and the index returned is what their operand methods take. Describe turns the lists
 * into reflection data and Declare into declarations, with the same ids. Since the lists grow with
 * use, both must run after the last operand was handed out.
 */
#include "zub/graphics/pipeline/shader/dxbc_bindings.h"

#include <fmt/format.h>

#include <algorithm>

#include "zub/core/bits.h"

namespace zub::graphics {
namespace {

using xenos::AnisoFilter;
using xenos::DataDimension;
using xenos::TextureFilter;

constexpr uint32_t kRowSize = 16;
// Bool constants are packed 32 to a word, loop constants take a word each, and a row holds four
// words.
constexpr uint32_t kBoolConstantWords = xenos::kBoolConstantCount / 32;
constexpr uint32_t kBoolConstantRows = kBoolConstantWords / 4;
constexpr uint32_t kLoopConstantRows = xenos::kLoopConstantCount / 4;
// A vertex fetch constant is two words, so two of them share a row.
constexpr uint32_t kFetchConstantRows = xenos::kVertexFetchConstantCount / 2;
// The range id of the one bindless sampler table; BindlessSampler and DescribeBindings both use
// it.
constexpr uint32_t kBindlessSamplerRange = 0;

// The places in the reflection data's table of types.
enum Type : uint32_t {
  // These values are indices into the list that DescribeTypes returns, so both must keep the same
  // order: kFloat4Array4 is 7, and the entry at index 7 is the array of four.
  kFloat,
  kFloat2,
  kFloat3,
  kFloat4,
  kUint,
  kUint2,
  kUint4,
  kFloat4Array4,
  kFloat4Array6,
  kFloatConstantArray,
  kUint4Array2,
  kUint4Array8,
  kFetchConstantArray,
  kDescriptorIndexArray,
};

// The last two kinds of arrays depend on the shader. They are given at least one element, so that
// the table keeps a valid entry in its place even if the shader uses none.
std::vector<dxbc::VariableType> DescribeTypes(uint32_t float_rows, uint32_t descriptor_rows) {
  constexpr auto kFloats = dxbc::ComponentType::kFloat;
  constexpr auto kUints = dxbc::ComponentType::kUint;
  return {
      {"float", kFloats, 1},
      {"float2", kFloats, 2},
      {"float3", kFloats, 3},
      {"float4", kFloats, 4},
      {"dword", kUints, 1},
      {"uint2", kUints, 2},
      {"uint4", kUints, 4},
      {"float4", kFloats, 4, 4},
      {"float4", kFloats, 4, 6},
      {"float4", kFloats, 4, std::max(float_rows, 1u)},
      {"uint4", kUints, 4, 2},
      {"uint4", kUints, 4, 8},
      {"uint4", kUints, 4, kFetchConstantRows},
      {"uint4", kUints, 4, std::max(descriptor_rows, 1u)},
  };
}

// Name, offset and size all come from the member of SystemConstants, so they follow when the
// struct changes; the type has to be kept in step by hand.
#define VARIABLE(name, type) \
  { #name, offsetof(SystemConstants, name), sizeof(SystemConstants::name), type }
constexpr dxbc::Variable kSystemVariables[] = {
    VARIABLE(yv_flags, kUint),
    VARIABLE(yv_tessellation_factor_range, kFloat2),
    VARIABLE(yv_line_loop_closing_index, kUint),
    VARIABLE(yv_vertex_index_endian, kUint),
    VARIABLE(yv_vertex_index_offset, kUint),
    VARIABLE(yv_vertex_index_min_max, kUint2),
    VARIABLE(yv_user_clip_planes, kFloat4Array6),
    VARIABLE(yv_ndc_scale, kFloat3),
    VARIABLE(yv_point_vertex_diameter_min, kFloat),
    VARIABLE(yv_ndc_offset, kFloat3),
    VARIABLE(yv_point_vertex_diameter_max, kFloat),
    VARIABLE(yv_point_constant_diameter, kFloat2),
    VARIABLE(yv_point_screen_diameter_to_ndc_radius, kFloat2),
    VARIABLE(yv_texture_swizzled_signs, kUint4Array2),
    VARIABLE(yv_textures_resolution_scaled, kUint),
    VARIABLE(yv_sample_count_log2, kUint2),
    VARIABLE(yv_alpha_test_reference, kFloat),
    VARIABLE(yv_alpha_to_mask, kUint),
    VARIABLE(yv_edram_32bpp_tile_pitch_dwords_scaled, kUint),
    VARIABLE(yv_edram_depth_base_dwords_scaled, kUint),
    VARIABLE(yv_color_exp_bias, kFloat4),
    VARIABLE(yv_edram_poly_offset_front, kFloat2),
    VARIABLE(yv_edram_poly_offset_back, kFloat2),
    VARIABLE(yv_edram_stencil, kUint4Array2),
    VARIABLE(yv_edram_rt_base_dwords_scaled, kUint4),
    VARIABLE(yv_edram_rt_format_flags, kUint4),
    VARIABLE(yv_edram_rt_clamp, kFloat4Array4),
    VARIABLE(yv_edram_rt_keep_mask, kUint4Array2),
    VARIABLE(yv_edram_rt_blend_factors_ops, kUint4),
    VARIABLE(yv_edram_blend_constant, kFloat4),
};
#undef VARIABLE

// How one texture dimension appears: in the names of single textures, and as a bindless table with
// a register space of its own.
struct TextureKind {
  std::string_view name;
  std::string_view bindless_name;
  SrvSpace bindless_space;
  dxbc::ResourceDimension dimension;
};

// 1D, 2D and stacked textures are all arrays to the host.
TextureKind KindOf(DataDimension dimension) {
  using enum dxbc::ResourceDimension;
  switch (dimension) {
    case DataDimension::k3D:
      return {"3d", "yv_textures_3d", SrvSpace::kBindless3D, kTexture3D};
    case DataDimension::kCube:
      return {"cube", "yv_textures_cube", SrvSpace::kBindlessCubes, kTextureCube};
    default:
      return {"2d", "yv_textures_2d", SrvSpace::kBindless2DArrays, kTexture2DArray};
  }
}

// kUseFetchConstant leaves the choice to the fetch constant and so does not count as a ratio.
bool IsAnisotropic(AnisoFilter filter) {
  return filter != AnisoFilter::kDisabled && filter != AnisoFilter::kUseFetchConstant;
}

std::string NameOf(const DxbcShader::SamplerBinding& sampler) {
  if (IsAnisotropic(sampler.aniso_filter)) {
    // The enumeration counts powers of two from 1: a value of 3 gives a ratio of 4, and the name
    // ends in _a4.
    const uint32_t ratio = 1u << (static_cast<uint32_t>(sampler.aniso_filter) - 1);
    return fmt::format("yv_sampler{}_a{}", sampler.fetch_constant, ratio);
  }
  const auto letter = [](TextureFilter filter) { return "plbf"[static_cast<uint32_t>(filter)]; };
  // The suffix keeps a sampler with anisotropy switched off apart from one that leaves it to the
  // fetch constant, whose name has none.
  return fmt::format("yv_sampler{}_{}{}{}{}", sampler.fetch_constant, letter(sampler.mag_filter),
                     letter(sampler.min_filter), letter(sampler.mip_filter),
                     sampler.aniso_filter == AnisoFilter::kDisabled ? "_a0" : "");
}

// The entry's place in the list, at whose end it is put if it is new.
template <class T>
uint32_t IdOf(std::vector<T>& list, const T& entry) {
  // Taken before the entry is appended, so it is the right index in both cases. Entries are not
  // removed or moved here, and an id that was handed out stays good.
  const uint32_t id = std::ranges::find(list, entry) - list.begin();
  if (id == list.size()) list.push_back(entry);
  return id;
}

}  // namespace

DxbcRegister DxbcBindings::SystemAt(uint32_t first_word, uint32_t words, uint32_t row) {
  // Marks just the first word, which is where DescribeBuffer looks for a variable. So a variable
  // must be addressed by its own first word, and an array element through `row`.
  system_constants_used_.set(first_word);
  uint32_t swizzle = 0;
  // Past the last word the swizzle repeats it: first word 6 with two words gives row 1 and zwww.
  // The words must not cross the end of the row, or the sums would spill into the next two bits.
  for (uint32_t i = 0; i < 4; ++i) swizzle |= (first_word % 4 + std::min(i, words - 1)) << 2 * i;
  return Constant(CbufferRegister::kSystemConstants, first_word / 4 + row).Swizzle(swizzle);
}

DxbcRegister DxbcBindings::Constant(CbufferRegister buffer, DxbcOperandIndex row) {
  // The id follows the order of first use, while the register is fixed by the enumeration. Asking
  // for an operand is also what gets the buffer declared.
  return dxbc::Constant(IdOf(cbuffers_, buffer), static_cast<uint32_t>(buffer), row);
}

DxbcRegister DxbcBindings::ConstantWord(CbufferRegister buffer, uint32_t word) {
  // Word 37 is row 9, component y.
  return Constant(buffer, word / 4)[word % 4];
}

DxbcRegister DxbcBindings::FloatConstant(DxbcOperandIndex row) {
  return Constant(CbufferRegister::kFloatConstants, row);
}

DxbcRegister DxbcBindings::BoolConstantWord(uint32_t constant) {
  // Gives the whole word, in which the caller still has to pick bit constant % 32: constant 70 is
  // bit 6 of word 2.
  return ConstantWord(CbufferRegister::kBoolLoopConstants, constant / 32);
}

DxbcRegister DxbcBindings::LoopConstant(uint32_t constant) {
  // Loop constants follow the bool words in the same buffer; DescribeBuffer places
  // yv_loop_constants at the same offset.
  return ConstantWord(CbufferRegister::kBoolLoopConstants, kBoolConstantWords + constant);
}

DxbcRegister DxbcBindings::FetchConstantWord(uint32_t word) {
  return ConstantWord(CbufferRegister::kFetchConstants, word);
}

DxbcRegister DxbcBindings::SharedMemorySrv() {
  // Shares the id sequence of the textures, as both are kept in srvs_.
  return dxbc::Resource(IdOf(srvs_, {Srv::Kind::kSharedMemory}), kSharedMemorySrvRegister);
}

DxbcRegister DxbcBindings::SharedMemoryUav() {
  return dxbc::Uav(IdOf(uav_registers_, kSharedMemoryUavRegister), kSharedMemoryUavRegister);
}

DxbcRegister DxbcBindings::EdramUav() {
  return dxbc::Uav(IdOf(uav_registers_, kEdramUavRegister), kEdramUavRegister);
}

uint32_t DxbcBindings::NextDescriptorIndex() const {
  // Textures and samplers draw from one sequence in the descriptor index buffer: after two
  // textures and one sampler the next index is 3. It has to be read before the new entry is
  // appended. Without bindless resources the index stays 0.
  return bindless_ ? textures_.size() + samplers_.size() : 0;
}

uint32_t DxbcBindings::RegisterTextureBinding(uint32_t fetch_constant, DataDimension dimension,
                                              bool is_signed) {
  // Both are arrays to the host, so a 1D and a 2D use of one fetch constant can share a binding.
  if (dimension == DataDimension::k1D) dimension = DataDimension::k2D;
  DxbcShader::TextureBinding texture{0, fetch_constant, dimension, is_signed};
  for (uint32_t i = 0; i < textures_.size(); ++i) {
    // Copies the index of the entry under test, so that the comparison below depends on the other
    // fields alone.
    texture.bindless_descriptor_index = textures_[i].bindless_descriptor_index;
    // At the last place of a full list the search ends there, match or not, so the list cannot
    // grow beyond kMaxTextureBindings.
    if (texture == textures_[i] || i == DxbcShader::kMaxTextureBindings - 1) return i;
  }

  texture.bindless_descriptor_index = NextDescriptorIndex();
  textures_.push_back(texture);
  // texture_names_ runs parallel to textures_, and DescribeSrv reads it by the same index.
  texture_names_.push_back(fmt::format("yv_texture{}_{}_{}", fetch_constant, KindOf(dimension).name,
                                       is_signed ? 's' : 'u'));
  return textures_.size() - 1;
}

uint32_t DxbcBindings::RegisterSamplerBinding(uint32_t fetch_constant, TextureFilter mag_filter,
                                              TextureFilter min_filter, TextureFilter mip_filter,
                                              AnisoFilter aniso_filter) {
  // The host filters anisotropically only where it filters linearly.
  if (IsAnisotropic(aniso_filter)) {
    mag_filter = min_filter = mip_filter = TextureFilter::kLinear;
    // Ratios above 16 to 1 become equal to it here, before the search, so they do not take
    // bindings of their own.
    aniso_filter = std::min(aniso_filter, AnisoFilter::kMax16To1);
  }
  DxbcShader::SamplerBinding sampler{0,          fetch_constant, mag_filter,
                                     min_filter, mip_filter,     aniso_filter};
  for (uint32_t i = 0; i < samplers_.size(); ++i) {
    // Works as in RegisterTextureBinding: the index is left out of the comparison, and a full list
    // ends the search at its last entry.
    sampler.bindless_descriptor_index = samplers_[i].bindless_descriptor_index;
    if (sampler == samplers_[i] || i == DxbcShader::kMaxSamplerBindings - 1) return i;
  }

  sampler.bindless_descriptor_index = NextDescriptorIndex();
  samplers_.push_back(sampler);
  sampler_names_.push_back(NameOf(sampler));
  return samplers_.size() - 1;
}

DxbcRegister DxbcBindings::Texture(uint32_t binding) {
  // The register depends on the binding and the id on the order of use: binding 3, if it is the
  // first SRV asked for, gets id 0 and register kFirstTextureSrvRegister + 3.
  return dxbc::Resource(IdOf(srvs_, {Srv::Kind::kTexture, binding}),
                        kFirstTextureSrvRegister + binding);
}

DxbcRegister DxbcBindings::TextureDescriptorIndex(uint32_t binding) {
  // Where the word lies in the constant buffer is settled at registration; the heap index in it is
  // read when the shader runs.
  return ConstantWord(CbufferRegister::kDescriptorIndices,
                      textures_[binding].bindless_descriptor_index);
}

DxbcRegister DxbcBindings::SamplerDescriptorIndex(uint32_t binding) {
  return ConstantWord(CbufferRegister::kDescriptorIndices,
                      samplers_[binding].bindless_descriptor_index);
}

DxbcRegister DxbcBindings::BindlessTexture(uint32_t binding, const DxbcRegister& descriptor_index) {
  // The binding is left at 0, so textures of one dimension find the same entry and share one
  // unbounded range. Which texture is meant is decided by the relative index.
  const Srv range{Srv::Kind::kBindlessTextures, 0, textures_[binding].dimension};
  return dxbc::Resource(IdOf(srvs_, range), dxbc::Relative(descriptor_index));
}

DxbcRegister DxbcBindings::BindlessSampler(const DxbcRegister& descriptor_index) const {
  // Nothing is recorded here: the table has a fixed range, and DescribeBindings lists it as soon
  // as a sampler is registered.
  return dxbc::Sampler(kBindlessSamplerRange, dxbc::Relative(descriptor_index));
}

uint32_t DxbcBindings::CountRows(CbufferRegister buffer,
                                 const ConstantRegisterMap& constants) const {
  switch (buffer) {
    case CbufferRegister::kSystemConstants:
      // Rounds down, so the size of SystemConstants must be a multiple of 16 bytes for its end to
      // be covered.
      return sizeof(SystemConstants) / kRowSize;
    case CbufferRegister::kFloatConstants:
      return constants.float_count;
    case CbufferRegister::kBoolLoopConstants:
      return kBoolConstantRows + kLoopConstantRows;
    case CbufferRegister::kFetchConstants:
      return kFetchConstantRows;
    case CbufferRegister::kDescriptorIndices:
      // Four indices fit a row, so five bindings need two. The result is final once textures and
      // samplers are registered.
      return DivideRoundingUp(textures_.size() + samplers_.size(), size_t{4});
  }
  return 0;
}

dxbc::ConstantBuffer DxbcBindings::DescribeBuffer(CbufferRegister buffer,
                                                  const ConstantRegisterMap& constants) const {
  const auto slot = static_cast<uint32_t>(buffer);
  const uint32_t size = CountRows(buffer, constants) * kRowSize;
  switch (buffer) {
    case CbufferRegister::kFloatConstants:
      return {
          "yv_float_cbuffer", slot, size, {{"yv_float_constants", 0, size, kFloatConstantArray}}};
    case CbufferRegister::kBoolLoopConstants: {
      constexpr uint32_t kBoolSize = kBoolConstantRows * kRowSize;
      // A bitmap word that is not 0 means that one of its bools is read.
      const bool reads_bools = std::ranges::any_of(constants.bool_bitmap, std::identity());
      const bool reads_loops = constants.loop_bitmap != 0;
      // Both variables are listed even if just one is read, as they share the buffer; the flag at
      // the end makes the difference.
      return {"yv_bool_loop_cbuffer",
              slot,
              size,
              {{"yv_bool_constants", 0, kBoolSize, kUint4Array2, reads_bools},
               {"yv_loop_constants", kBoolSize, size - kBoolSize, kUint4Array8, reads_loops}}};
    }
    case CbufferRegister::kFetchConstants:
      return {
          "yv_fetch_cbuffer", slot, size, {{"yv_fetch_constants", 0, size, kFetchConstantArray}}};
    case CbufferRegister::kDescriptorIndices:
      return {"yv_descriptor_indices_cbuffer",
              slot,
              size,
              {{"yv_descriptor_indices", 0, size, kDescriptorIndexArray}}};
    case CbufferRegister::kSystemConstants:
      break;
  }
  // A copy of the shared table, because the `used` flags differ from shader to shader.
  std::vector variables(std::begin(kSystemVariables), std::end(kSystemVariables));
  for (dxbc::Variable& variable : variables) {
    // Offsets are in bytes and the set counts words: a variable at offset 24 is looked up at 6,
    // where SystemAt marked it.
    variable.used = system_constants_used_[variable.offset / sizeof(uint32_t)];
  }
  return {"yv_system_cbuffer", slot, size, std::move(variables)};
}

dxbc::Binding DxbcBindings::DescribeSrv(uint32_t id) const {
  using dxbc::Range;
  const auto texture = [](std::string_view name, Range range, const TextureKind& kind) {
    return dxbc::Binding{name,           dxbc::BindingType::kTexture, range,
                         kind.dimension, dxbc::ReturnType::kFloat,    4};
  };
  const Srv& srv = srvs_[id];
  if (srv.kind == Srv::Kind::kTexture) {
    return texture(texture_names_[srv.texture_binding],
                   Range::Single(id, kFirstTextureSrvRegister + srv.texture_binding),
                   KindOf(textures_[srv.texture_binding].dimension));
  }
  if (srv.kind == Srv::Kind::kBindlessTextures) {
    const TextureKind kind = KindOf(srv.bindless_dimension);
    // Each dimension has its own space, since tables without an end would overlap if they shared
    // one.
    return texture(kind.bindless_name,
                   Range::Unbounded(id, static_cast<uint32_t>(kind.bindless_space)), kind);
  }
  return {"yv_shared_memory_srv", dxbc::BindingType::kRawBuffer,
          Range::Single(id, kSharedMemorySrvRegister)};
}

std::vector<dxbc::Binding> DxbcBindings::DescribeBindings() const {
  using dxbc::BindingType;
  using dxbc::Range;
  std::vector<dxbc::Binding> bindings;
  if (!bindless_) {
    for (uint32_t i = 0; i < samplers_.size(); ++i) {
      // Without bindless resources a sampler's id, register and place in samplers_ are the same
      // number.
      bindings.push_back({sampler_names_[i], BindingType::kSampler, Range::Single(i, i)});
    }
  } else if (!samplers_.empty()) {
    // One table stands for all samplers, however many are registered.
    bindings.push_back(
        {"yv_samplers", BindingType::kSampler, Range::Unbounded(kBindlessSamplerRange, 0)});
  }
  for (uint32_t id = 0; id < srvs_.size(); ++id) bindings.push_back(DescribeSrv(id));
  for (uint32_t id = 0; id < uav_registers_.size(); ++id) {
    const Range range = Range::Single(id, uav_registers_[id]);
    // The id tells nothing about the kind of a UAV, as it follows the order of use; the register
    // does.
    if (range.first == kSharedMemoryUavRegister) {
      bindings.push_back({"yv_shared_memory_uav", BindingType::kRawUav, range});
    } else {
      bindings.push_back({"yv_edram", BindingType::kTypedUav, range,
                          dxbc::ResourceDimension::kBuffer, dxbc::ReturnType::kUint});
    }
  }
  return bindings;
}

dxbc::ResourceDefinition DxbcBindings::Describe(const ConstantRegisterMap& constants) const {
  dxbc::ResourceDefinition resources;
  if (bindless_) resources.compiler_flags |= dxbc::kCompileUnboundedTables;
  // The table is built in full even if some of its types go unused, because the variables refer to
  // it by position.
  resources.types = DescribeTypes(constants.float_count,
                                  CountRows(CbufferRegister::kDescriptorIndices, constants));
  for (const CbufferRegister buffer : cbuffers_) {
    resources.constant_buffers.push_back(DescribeBuffer(buffer, constants));
  }
  resources.bindings = DescribeBindings();
  return resources;
}

void DxbcBindings::Declare(DxbcCodeWriter& a, const ConstantRegisterMap& constants) const {
  // The buffers that are read most are declared first: a driver may keep them closest.
  using enum CbufferRegister;
  for (const CbufferRegister buffer : {kFloatConstants, kSystemConstants, kFetchConstants,
                                       kDescriptorIndices, kBoolLoopConstants}) {
    // Has to be the id that Constant() put into the operands, so it is looked up in cbuffers_ and
    // not counted in this loop. Buffers that were not asked for are left out.
    const uint32_t id = std::ranges::find(cbuffers_, buffer) - cbuffers_.begin();
    if (id == cbuffers_.size()) continue;
    // Float constants are declared for dynamic access when the guest shader addresses them by a
    // register; the other buffers are declared as immediate.
    const bool is_dynamic = buffer == kFloatConstants && constants.float_dynamic_addressing;
    a.EmitDclConstantBuffer(
        dxbc::Range::Single(id, static_cast<uint32_t>(buffer)), CountRows(buffer, constants),
        is_dynamic ? dxbc::ConstantAccess::kDynamic : dxbc::ConstantAccess::kImmediate);
  }

  for (const dxbc::Binding& binding : DescribeBindings()) {
    switch (binding.type) {
      case dxbc::BindingType::kSampler:
        a.EmitDclSampler(binding.range);
        break;
      case dxbc::BindingType::kTexture:
        a.EmitDclResource(binding.range, binding.dimension, binding.return_type);
        break;
      case dxbc::BindingType::kRawBuffer:
        a.EmitDclResourceRaw(binding.range);
        break;
      case dxbc::BindingType::kRawUav:
        a.EmitDclUavRaw(binding.range);
        break;
      case dxbc::BindingType::kTypedUav:
        // The EDRAM is the one typed UAV here, so the ordering of overlapping pixels can be asked
        // for without a further test.
        a.EmitDclUavTyped(binding.range, binding.dimension, binding.return_type,
                          dxbc::kUavRasterizerOrdered);
        break;
    }
  }
}

uint64_t DxbcBindings::GetFeatureFlags(dxbc::ProgramType type) const {
  uint64_t flags = 0;
  for (const uint32_t uav : uav_registers_) {
    if (uav == kEdramUavRegister) flags |= dxbc::kFeatureRasterizerOrderedViews;
    // Outside pixel shaders a UAV of either kind needs this feature. A pixel shader that has just
    // the shared memory UAV needs no flag at all.
    if (type != dxbc::ProgramType::kPixel) flags |= dxbc::kFeatureUavsAtEveryStage;
  }
  return flags;
}

}  // namespace zub::graphics
