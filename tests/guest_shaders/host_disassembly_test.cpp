// The shader compiler's tools do not exist on this host: these stand in for them.

#include "captured_log.h"
#include "platform/dxc.h"
#include "shader_test.h"
#include "zub/graphics/d3d12/shader.h"
#include "zub/ui/d3d12/d3d12_provider.h"

namespace guest_shaders {
namespace {

// Counts references but does not delete itself at zero, so the objects can live on the stack and
// the test can see whether each reference was given back.
template <class Interface>
struct Counted : Interface {
  HRESULT QueryInterface(REFIID, void**) override { return E_NOINTERFACE; }
  ULONG AddRef() override { return ++references; }
  ULONG Release() override { return --references; }
  ULONG references = 0;
};

struct Text final : Counted<IDxcBlobUtf8> {
  void* GetBufferPointer() override { return text.data(); }
  SIZE_T GetBufferSize() override { return text.size(); }
  LPCSTR GetStringPointer() override { return text.c_str(); }
  std::string text = "define void @main()";
};

// Fails at its n-th call.
struct Tools final : Counted<IDxbcConverter>, Counted<IDxcUtils>, Counted<IDxcCompiler> {
  HRESULT Convert(LPCVOID, uint32_t, LPCWSTR, LPVOID* dxil, uint32_t* size, LPWSTR*) override {
    // The decrement comes after the comparison: 0 makes the first call fail, 3 the fourth, and
    // with 4 the four calls of a whole disassembly succeed.
    if (calls_left-- == 0) return E_FAIL;
    *dxil = std::malloc(*size = 4);
    return S_OK;
  }
  HRESULT CreateBlobFromPinned(LPCVOID, uint32_t, uint32_t, IDxcBlobEncoding** out) override {
    return Give(out);
  }
  HRESULT Disassemble(IDxcBlob*, IDxcBlobEncoding** out) override { return Give(out); }
  HRESULT GetBlobAsUtf8(IDxcBlob*, IDxcBlobUtf8** out) override { return Give(out); }

  // Serves both kinds of blob pointer with the same object. The reference added here belongs to
  // the caller, who has to release it.
  HRESULT Give(auto** out) {
    if (calls_left-- == 0) return E_FAIL;
    (*out = &blob)->AddRef();
    return S_OK;
  }

  int calls_left;
  Text blob;
};

TEST(HostDisassembly, IsWhatTheToolsGiveOrSaysWhichFailed) {
  using d3d12::D3D12Shader;
  const auto provider = zub::ui::d3d12::D3D12Provider::MakeInitialized();
  D3D12Shader shader(xenos::ShaderType::kPixel, 0xABC, nullptr, 0);
  auto& translation = dynamic_cast<D3D12Shader::D3D12Translation&>(*shader.FindOrAddTranslation(0));
  zub::test::CapturedLog log;
  // Drops what the set-up has logged, so that the first round sees its own messages only.
  log.Take();

  // One list for each number of calls that succeed before the failure, in the order in which the
  // tools are called; the last is for a run without failures.
  const std::vector<std::string> kMessages[] = {
      {"Failed to convert shader 0000000000000ABC to DXIL"},
      {"Failed to create a blob with DXIL shader 0000000000000ABC"},
      {"Failed to disassemble DXIL shader 0000000000000ABC"},
      {"Failed to get DXIL shader 0000000000000ABC disassembly as UTF-8"},
      {}};
  for (int calls = 0; const std::vector<std::string>& messages : kMessages) {
    Tools tools;
    // A failure must leave the text empty and, like a success, no reference to the blob.
    tools.calls_left = calls++;
    translation.DisassembleDxbcAndDxil(*provider, false, &tools, &tools, &tools);
    EXPECT_EQ(log.Take(), messages);
    EXPECT_EQ(translation.host_disassembly(), messages.empty() ? tools.blob.text : "");
    EXPECT_EQ(tools.blob.references, 0u);
  }

  // Nothing has been translated, so there is no DXBC to disassemble. With no tools handed over
  // either, that is the one complaint expected.
  translation.DisassembleDxbcAndDxil(*provider, true);
  EXPECT_THAT(log.Take(),
              testing::ElementsAre("Failed to disassemble DXBC shader 0000000000000ABC"));
}

}  // namespace
}  // namespace guest_shaders
