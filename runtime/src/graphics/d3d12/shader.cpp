/*
 * Produces readable disassembly of a translated shader and stores it in the translation.
 * DisassembleDxbcAndDxil collects up to two texts from the same DXBC binary: one straight from the
 * DXBC disassembler, the other after conversion to DXIL. Each helper logs its own failure, so one
 * text can still be stored when the other could not be made.
 */
#include "zub/graphics/d3d12/shader.h"

#include "platform/dxc.h"
#include "zub/core/log.h"
#include "zub/ui/d3d12/d3d12_provider.h"

namespace zub::graphics::d3d12 {
namespace {

using platform::ComPtr;

// The two disassemblers answer with no text when they fail.

std::string DisassembleDxbc(const Shader::Translation& translation,
                            const ui::d3d12::D3D12Provider& provider) {
  const std::vector<uint8_t>& dxbc = translation.translated_binary();
  const auto disassemble = provider.GetDisassembleFunction();
  ComPtr<ID3DBlob> text;
  // The provider may have no disassembler to offer, which counts as a failure like any other.
  if (!disassemble || FAILED(disassemble(dxbc.data(), dxbc.size(),
                                         D3D_DISASM_ENABLE_INSTRUCTION_NUMBERING |
                                             D3D_DISASM_ENABLE_INSTRUCTION_OFFSET,
                                         nullptr, text.ReleaseAndGetAddressOf()))) {
    ZUB_ERROR(Gpu, "Failed to disassemble DXBC shader {:016X}",
              translation.shader().ucode_data_hash());
    return {};
  }
  // Builds the returned string from the blob's null-terminated text before the blob is released.
  return static_cast<const char*>(text->GetBufferPointer());
}

std::string DisassembleDxil(const Shader::Translation& translation, IDxbcConverter& converter,
                            IDxcUtils& utils, IDxcCompiler& compiler) {
  const uint64_t hash = translation.shader().ucode_data_hash();
  const std::vector<uint8_t>& dxbc = translation.translated_binary();

  void* dxil = nullptr;
  uint32_t dxil_size = 0;
  if (FAILED(converter.Convert(dxbc.data(), dxbc.size(), nullptr, &dxil, &dxil_size, nullptr)) ||
      !dxil) {
    ZUB_ERROR(Gpu, "Failed to convert shader {:016X} to DXIL", hash);
    return {};
  }
  // The converter hands over memory that the caller must free with CoTaskMemFree. The blob below
  // only points into it, so the owner is declared first and is therefore destroyed after the blob.
  const std::unique_ptr<void, decltype(&CoTaskMemFree)> dxil_owner(dxil, CoTaskMemFree);

  ComPtr<IDxcBlobEncoding> blob;
  if (FAILED(
          utils.CreateBlobFromPinned(dxil, dxil_size, DXC_CP_ACP, blob.ReleaseAndGetAddressOf()))) {
    ZUB_ERROR(Gpu, "Failed to create a blob with DXIL shader {:016X}", hash);
    return {};
  }
  ComPtr<IDxcBlobEncoding> disassembly;
  if (FAILED(compiler.Disassemble(blob.Get(), disassembly.ReleaseAndGetAddressOf()))) {
    ZUB_ERROR(Gpu, "Failed to disassemble DXIL shader {:016X}", hash);
    return {};
  }
  ComPtr<IDxcBlobUtf8> text;
  if (FAILED(utils.GetBlobAsUtf8(disassembly.Get(), text.ReleaseAndGetAddressOf()))) {
    ZUB_ERROR(Gpu, "Failed to get DXIL shader {:016X} disassembly as UTF-8", hash);
    return {};
  }
  return text->GetStringPointer();
}

}  // namespace

void D3D12Shader::D3D12Translation::DisassembleDxbcAndDxil(const ui::d3d12::D3D12Provider& provider,
                                                           bool disassemble_dxbc,
                                                           IDxbcConverter* converter,
                                                           IDxcUtils* utils,
                                                           IDxcCompiler* compiler) {
  std::string text = disassemble_dxbc ? DisassembleDxbc(*this, provider) : "";
  // The DXIL text needs all three interfaces; if one is null, it is left out without a message.
  if (converter && utils && compiler) {
    const std::string dxil = DisassembleDxil(*this, *converter, *utils, *compiler);
    // The blank line goes only between two texts, so a single one has no stray separator before or
    // after it.
    if (!text.empty() && !dxil.empty()) text += "\n\n";
    text += dxil;
  }
  set_host_disassembly(std::move(text));
}

std::unique_ptr<Shader::Translation> D3D12Shader::CreateTranslation(uint64_t modification) {
  return std::make_unique<D3D12Translation>(*this, modification);
}

}  // namespace zub::graphics::d3d12
