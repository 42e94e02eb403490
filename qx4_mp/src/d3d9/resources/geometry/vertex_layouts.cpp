/*
 * Builds vertex layouts and keeps them in one map for both sources. OfDeclaration translates the
 * elements of a guest declaration, while OfShader analyzes microcode and guesses the semantics of
 * its fetches. Both feed a Builder, whose Finish settles the direct streams, then the hash, and
 * creates the device's declaration. A failed translation is kept too, as a layout without a
 * declaration, and callers get null for it through IfTranslated.
 */
#include "d3d9/resources/geometry/vertex_layouts.h"

#include <algorithm>
#include <span>
#include <utility>
#include <vector>

#include "d3d9/resources/slot_table.h"
#include "d3d9/resources/wild_range.h"
#include "zub/core/log.h"
#include "zub/core/text_buffer.h"
#include "zub/graphics/pipeline/shader/shader.h"

namespace qx4::d3d9 {
namespace {

// Direct3D 9 allows 64 elements in a declaration, not counting the end marker.
constexpr uint32_t kMaxElements = 64;
constexpr uint32_t kFetchConstantOfStream0 = 95;  // the other streams' count down from it

// Guesses what a vertex shader's inputs are, since microcode does not say it. The cached shaders
// were translated with the same guesses.
class SemanticGuesser {
 public:
  // The result depends on the calls before it, so each attribute must be passed once and in the
  // order of the fetches.
  VertexSemantic Next(xenos::TextureFormat format) {
    using enum xenos::TextureFormat;
    constexpr uint8_t kDirections[] = {D3DDECLUSAGE_NORMAL, D3DDECLUSAGE_TANGENT,
                                       D3DDECLUSAGE_BINORMAL};
    // The exchange returns the old flag, so the first input is the position whatever its format.
    if (!std::exchange(has_position_, true)) return {D3DDECLUSAGE_POSITION, 0};
    const bool is_packed = format == k_2_10_10_10 || format == k_10_11_11 || format == k_11_11_10;
    // Packed formats are taken for normal, tangent and binormal in turn. A fourth one becomes a
    // texture coordinate.
    if (is_packed && directions_ < std::size(kDirections)) return {kDirections[directions_++], 0};
    if (format == k_8_8_8_8) return {D3DDECLUSAGE_COLOR, colors_++};
    return {D3DDECLUSAGE_TEXCOORD, coordinates_++};
  }

 private:
  bool has_position_ = false;
  uint8_t directions_ = 0;
  uint8_t colors_ = 0;
  uint8_t coordinates_ = 0;
};

const VertexLayout* IfTranslated(const VertexLayout& layout) {
  return layout.declaration ? &layout : nullptr;
}

}  // namespace

// Host elements lie one behind the other, in the order in which they are added.
class VertexLayouts::Builder {
 public:
  size_t size() const { return layout_.elements.size(); }
  void SetSourceStride(uint32_t stream, uint32_t stride) { layout_.source_stride[stream] = stride; }

  // False when the host has nothing for the format.
  bool Add(uint32_t stream, uint32_t offset, GuestVertexFormat guest, VertexSemantic semantic) {
    const std::optional<HostVertexFormat> host = MapVertexFormat(guest);
    if (!host) return false;
    // The stride so far is the offset of the new element: 12 bytes and then 4 give offsets 0 and
    // 12 and a stride of 16.
    const uint32_t host_offset = layout_.host_stride[stream];
    layout_.elements.push_back({stream, offset, host_offset, guest, *host, semantic});
    layout_.host_stride[stream] += host->host_size;
    // One element that is decoded or moved rules out the plain swap for the whole stream.
    layout_.direct[stream] &= !host->convert && host_offset == offset;
    layout_.stream_count = std::max(layout_.stream_count, stream + 1);
    return true;
  }

  VertexLayout Finish(IDirect3DDevice9Ex& device, const char* origin) {
    // Only now are the host strides complete. Elements of 16 bytes in a source stride of 20 keep
    // their offsets, yet the vertices move closer together, so such a stream is not direct.
    for (uint32_t i = 0; i < kStreamCount; ++i) {
      layout_.direct[i] &= layout_.host_stride[i] == layout_.source_stride[i];
    }
    // Must follow the loop above, because the hash covers the direct flags.
    layout_.layout_hash = layout_.Hash();

    std::vector<D3DVERTEXELEMENT9> declared;
    for (const VertexElementConversion& element : layout_.elements) {
      declared.push_back({static_cast<WORD>(element.stream), static_cast<WORD>(element.host_offset),
                          element.host.type, D3DDECLMETHOD_DEFAULT, element.semantic.usage,
                          element.semantic.index});
    }
    declared.push_back(D3DDECL_END());
    if (FAILED(device.CreateVertexDeclaration(declared.data(),
                                              layout_.declaration.ReleaseAndGetAddressOf()))) {
      ZUB_ERROR(Gpu, "qx4_d3d9: {}CreateVertexDeclaration failed ({} elements)", origin,
                layout_.elements.size());
    }
    // Moves the layout out, so a Builder can be finished only once. If the device refused, the
    // declaration is null, which marks the layout as not translated.
    return std::move(layout_);
  }

 private:
  VertexLayout layout_;
};

const VertexLayout* VertexLayouts::OfDeclaration(uint32_t address, const StreamStrides& strides) {
  if (!address) return nullptr;
  const auto* const declaration = GuestRecordAt<GuestVertexDeclaration>(address);
  if (!declaration) {
    ReportWildRange("vertex declaration", address, sizeof(GuestVertexDeclaration));
    return nullptr;
  }
  // The identity tells apart declarations that occupy the same address one after the other. The
  // strides belong to the key because they decide the source strides and the direct flags.
  const uint64_t key = HashCombine(address, declaration->identity.value(), strides[0], strides[1],
                                   strides[2], strides[3]);
  // Spares the map lookup when the same layout is asked for twice in a row. The pointer stays
  // valid because an unordered_map does not move its elements when it grows, and none is erased
  // here.
  if (!last_found_ || last_found_->first != key) {
    // An entry that exists is not translated again, even if its translation failed.
    const auto [entry, is_new] = layouts_.try_emplace(key);
    if (is_new) entry->second = TranslateDeclaration(address, declaration->element_count, strides);
    last_found_ = &*entry;
  }
  return IfTranslated(last_found_->second);
}

const VertexLayout* VertexLayouts::OfShader(uint32_t address, uint32_t variant,
                                            uint32_t user_stride, const StreamStrides& strides) {
  const GuestMicrocode microcode = GuestShader(address, kVertexStage).Microcode(variant);
  // Nothing is stored for missing microcode, so a later call looks for it again.
  if (microcode.bytes.empty()) return nullptr;
  const auto [entry, is_new] =
      layouts_.try_emplace(HashCombine(microcode.address, microcode.bytes.size() / 4, user_stride,
                                       strides[0], strides[1], strides[2], strides[3]));
  if (is_new) entry->second = TranslateFetches(microcode, user_stride, strides);
  return IfTranslated(entry->second);
}

VertexLayout VertexLayouts::TranslateDeclaration(uint32_t address, uint32_t element_count,
                                                 const StreamStrides& strides) {
  using Element = GuestVertexDeclaration::Element;
  // An absurd count is refused before it decides how much guest memory is checked and read.
  if (!element_count || element_count > kMaxElements) return {};
  const size_t size = sizeof(GuestVertexDeclaration) + element_count * sizeof(Element);
  // OfDeclaration looked up only the fixed part of the record. Here the range includes the
  // elements behind it.
  const uint8_t* const bytes = GuestVirtualToHost(address, size);
  if (!bytes) {
    ReportWildRange("vertex declaration", address, size);
    return {};
  }

  Builder builder;
  for (uint32_t i = 0; i < kStreamCount; ++i) builder.SetSourceStride(i, strides[i]);
  const auto* const first =
      reinterpret_cast<const Element*>(bytes + sizeof(GuestVertexDeclaration));
  // One element that cannot be translated gives up the whole layout.
  for (const Element element : std::span(first, element_count)) {
    if (element.stream >= kStreamCount) {
      ZUB_WARN(Gpu, "qx4_d3d9: vertex element on stream {} (only {} supported)",
               element.stream.value(), kStreamCount);
      return {};
    }
    const GuestVertexDeclaration::Type type = element.type;
    const GuestVertexFormat guest{type.format, type.is_signed != 0, !type.is_integer};
    if (!builder.Add(element.stream, element.offset, guest, {element.usage, element.usage_index})) {
      ReportUnsupportedFormat("vertex", guest);
      return {};
    }
  }
  return builder.Finish(device_, "");
}

VertexLayout VertexLayouts::TranslateFetches(const GuestMicrocode& microcode, uint32_t user_stride,
                                             const StreamStrides& strides) {
  zub::graphics::Shader shader(xenos::ShaderType::kVertex, microcode.address,
                               reinterpret_cast<const uint32_t*>(microcode.bytes.data()),
                               microcode.bytes.size() / 4);
  zub::TextBuffer disassembly;
  // Has to run before the bindings are read below, since it finds them. The disassembly itself is
  // not used.
  shader.AnalyzeUcode(disassembly);

  Builder builder;
  SemanticGuesser semantics;
  for (const auto& binding : shader.vertex_bindings()) {
    // Constant 95 is stream 0 and 94 is stream 1. A constant above 95 wraps around to a huge
    // number, which the next check refuses.
    const uint32_t stream = user_stride ? 0 : kFetchConstantOfStream0 - binding.fetch_constant;
    if (stream >= kStreamCount) return {};
    builder.SetSourceStride(stream, user_stride ? user_stride : strides[stream]);
    for (const auto& attribute : binding.attributes) {
      const zub::graphics::UcodeVertexFetchInfo& fetch = attribute.fetch_instr;
      // A negative offset would turn into a huge unsigned one in Add.
      if (builder.size() == kMaxElements || fetch.offset_words < 0) return {};
      const GuestVertexFormat guest{fetch.format, fetch.is_signed, !fetch.is_integer};
      if (!builder.Add(stream, fetch.offset_words * 4, guest, semantics.Next(fetch.format))) {
        ReportUnsupportedFormat("vfetch", guest);
        return {};
      }
    }
  }
  // A shader that fetches nothing has no layout.
  if (!builder.size()) return {};
  return builder.Finish(device_, "shader-derived ");
}

// The counter is shared by both sources and all formats: the 1st, 101st and 201st reports are
// logged.
void VertexLayouts::ReportUnsupportedFormat(const char* source, GuestVertexFormat guest) {
  if (unsupported_formats_++ % 100) return;
  ZUB_WARN(Gpu, "qx4_d3d9: unsupported Xenos {} format {} (signed={}, normalized={})", source,
           guest.format, guest.is_signed, guest.normalized);
}

}  // namespace qx4::d3d9
