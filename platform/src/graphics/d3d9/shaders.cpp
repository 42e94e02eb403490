/*
 * Checks shaders and vertex declarations and gives them the serials that pipeline keys are made
 * of. Shaders are read into programs, and declarations into elements that are looked up by
 * semantic. D3DCompile compiles nothing: it recognises one source text and returns ready bytecode
 * for it.
 */
#include "d3d9/shaders.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <string_view>

#include "d3d9/results.h"
#include "shaders/copy_red_ps.h"
#include "shaders/undo_viewport_vs.h"

namespace platform::d3d9 {
namespace {

// Compared byte for byte, so even a change of spacing makes D3DCompile fail.
constexpr std::string_view kCopyRedSource =
    "sampler2D depth : register(s0);\n"
    "float4 main(float2 uv : TEXCOORD0) : COLOR {\n"
    "  return tex2D(depth, uv).rrrr;\n"
    "}\n";

uint32_t SerialOf(std::span<const D3DVERTEXELEMENT9> elements) {
  static std::mutex mutex;
  static auto& serials = *new std::map<std::string, uint32_t>;  // used until the process ends
  const std::string bytes(reinterpret_cast<const char*>(elements.data()), elements.size_bytes());
  const std::lock_guard lock(mutex);
  // NewSerial runs even when the elements are known, so numbers may be skipped.
  return serials.try_emplace(bytes, NewSerial()).first->second;
}

}  // namespace

uint32_t NewSerial() {
  // The first serial is 1, which leaves 0 free to mean none.
  static std::atomic<uint32_t> last = 0;
  return ++last;
}

HRESULT Shader::Create(const DWORD* words, bool is_pixel_shader) {
  std::string problem = words ? model3::ReadProgram(words, program) : "there are no tokens";
  if (problem.empty() && program.is_pixel_shader != is_pixel_shader) {
    problem = "it is made for the other stage";
  }
  return problem.empty() ? D3D_OK : Refuse("a shader cannot be used: " + problem);
}

// To be called once for an object, since elements are appended and their number is used to measure
// the input. A refusal leaves the serial at 0.
HRESULT Declaration::Create(const D3DVERTEXELEMENT9* elements) {
  constexpr size_t kMostElements = 64;
  for (const D3DVERTEXELEMENT9* each = elements; each->Stream != D3DDECL_END().Stream; ++each) {
    const VertexFormat* format = FindVertexFormat(each->Type);
    // The limit on the number also stops the loop when the end marker is missing: the 65th element
    // is refused. Streams below 16 keep the shift below within its 32 bits.
    if (!format || each->Stream >= kStreams || each->Offset >= kLargestStride ||
        each->Method != D3DDECLMETHOD_DEFAULT || each->Usage > D3DDECLUSAGE_SAMPLE ||
        elements_.size() == kMostElements) {
      return Refuse("a vertex element is not offered");
    }
    elements_.push_back({{each->Usage, each->UsageIndex}, each->Stream, each->Offset, format});
    streams_ |= 1u << each->Stream;
  }
  serial_ = SerialOf({elements, elements_.size()});
  return D3D_OK;
}

const Declaration::Element* Declaration::Find(model3::Semantic semantic) const {
  // If a semantic occurs twice, the first element counts.
  const auto found = std::ranges::find(elements_, semantic, &Element::semantic);
  return found == elements_.end() ? nullptr : &*found;
}

ComPtr<Declaration> MakeTransformedDeclaration() {
  // Four floats of position take bytes 0 to 15, and the texture coordinates follow at 16.
  constexpr D3DVERTEXELEMENT9 kElements[] = {
      {0, 0, D3DDECLTYPE_FLOAT4, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_POSITIONT, 0},
      {0, 16, D3DDECLTYPE_FLOAT2, D3DDECLMETHOD_DEFAULT, D3DDECLUSAGE_TEXCOORD, 0},
      D3DDECL_END(),
  };
  ComPtr<Declaration> declaration = graphics::Make<Declaration>();
  declaration->Create(kElements);
  return declaration;
}

ComPtr<VertexShader> MakeTransformedShader() {
  ComPtr<VertexShader> shader = graphics::Make<VertexShader>();
  shader->Create(undo_viewport_vs, false);
  return shader;
}

}  // namespace platform::d3d9

HRESULT D3DCompile(LPCVOID source, SIZE_T size, LPCSTR, const D3D_SHADER_MACRO* macros,
                   ID3DInclude*, LPCSTR entry_point, LPCSTR target, UINT, UINT, ID3DBlob** code,
                   ID3DBlob** errors) {
  using namespace platform::d3d9;
  using namespace std::string_view_literals;
  // The array has to come by reference, or sizeof would give the size of a pointer.
  const auto blob_of = [](const auto& array) {
    return platform::graphics::Make<platform::graphics::Blob>(
               std::string(reinterpret_cast<const char*>(array), sizeof array))
        .Detach();
  };
  // The size must not count a terminating zero, and any macros at all make the source unknown.
  const bool is_known =
      std::string_view(static_cast<const char*>(source), size) == kCopyRedSource && !macros &&
      entry_point == "main"sv && target == "ps_2_0"sv;
  *code = is_known ? blob_of(copy_red_ps) : nullptr;
  if (errors) *errors = is_known ? nullptr : blob_of("this host has no shader compiler");
  return is_known ? S_OK : E_FAIL;
}
