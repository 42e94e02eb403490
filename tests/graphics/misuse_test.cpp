// Mistakes are answered as documented, and never end the process.
#include "graphics_test.h"
#include "platform/synchronization.h"
#include "shader_assembler.h"
#include "shaders/full_screen_vs.h"
#include "shaders/gradient_ps.h"

namespace {

using namespace test_device;

// Each description in the list is meant to break one rule, and the plain texture is created first
// to show that the rest of the description is acceptable.
TEST_F(GraphicsTest, ResourcesThatCannotBeAreRefused) {
  TestDevice& gpu = device();
  const auto create = [&](D3D12_HEAP_TYPE heap, const D3D12_RESOURCE_DESC& desc) {
    const D3D12_HEAP_PROPERTIES properties{.Type = heap};
    ComPtr<ID3D12Resource> resource;
    const HRESULT result = gpu->CreateCommittedResource(
        &properties, D3D12_HEAP_FLAG_NONE, &desc, D3D12_RESOURCE_STATE_COMMON, nullptr,
        IID_PPV_ARGS(resource.ReleaseAndGetAddressOf()));
    // A failed call must leave no object behind, and a successful one must give one.
    EXPECT_EQ(SUCCEEDED(result), static_cast<bool>(resource));
    return result;
  };
  const D3D12_RESOURCE_DESC texture = TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 16, 16);
  D3D12_RESOURCE_DESC too_many_levels = texture;
  // A side of 16 gives the levels 16, 8, 4, 2 and 1, so a sixth cannot exist.
  too_many_levels.MipLevels = 6;
  D3D12_RESOURCE_DESC buffer_with_format = BufferDesc(64);
  buffer_with_format.Format = DXGI_FORMAT_R32_UINT;
  constexpr auto kTarget = D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET;
  // The sizes sit just past a limit: 16385 is one more than the widest texture, and 15 is odd
  // where the format stores texels in pairs. Block-compressed formats cannot be render targets,
  // X24_TYPELESS_G8_UINT is only for views, and unordered access excludes multisampling.
  const D3D12_RESOURCE_DESC refused[] = {
      too_many_levels,
      buffer_with_format,
      BufferDesc(0),
      TextureDesc(DXGI_FORMAT_UNKNOWN, 16, 16),
      TextureDesc(DXGI_FORMAT_G8R8_G8B8_UNORM, 15, 16),
      TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 16385, 1),
      TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 16, 16, kTarget, 3),
      TextureDesc(DXGI_FORMAT_BC1_UNORM, 16, 16, kTarget),
      TextureDesc(DXGI_FORMAT_X24_TYPELESS_G8_UINT, 16, 16),
      TextureDesc(DXGI_FORMAT_R32_UINT, 16, 16, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS, 4),
  };
  EXPECT_EQ(create(D3D12_HEAP_TYPE_DEFAULT, texture), S_OK);
  // The same description fails here only because of the heap: upload heaps take buffers, not
  // textures.
  EXPECT_EQ(create(D3D12_HEAP_TYPE_UPLOAD, texture), E_INVALIDARG);
  for (const D3D12_RESOURCE_DESC& desc : refused) {
    EXPECT_EQ(create(D3D12_HEAP_TYPE_DEFAULT, desc), E_INVALIDARG) << desc.Format << desc.Width;
  }
}

// Creating a view returns nothing, so the call itself cannot report a mismatch. What the test can
// see is that the calls return, that the device does not complain, and that a clear through such a
// view changes nothing.
TEST_F(GraphicsTest, ViewsThatDoNotFitTheirTexturesAreViewsOfNothing) {
  TestDevice& gpu = device();
  D3D12_RESOURCE_DESC desc =
      TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET);
  const auto flat = gpu.CreateTexture(desc);
  desc.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE3D;
  const auto volume = gpu.CreateTexture(desc);
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
  Descriptors targets = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
  D3D12_SHADER_RESOURCE_VIEW_DESC view{
      .ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D,
      .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
      .Texture3D = {.MipLevels = 1}};
  gpu->CreateShaderResourceView(flat.Get(), &view, views.At(0).cpu);
  view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
  // Overwrites the same descriptor with the opposite mismatch, a flat view of a volume.
  gpu->CreateShaderResourceView(volume.Get(), &view, views.At(0).cpu);
  gpu->CreateRenderTargetView(volume.Get(), nullptr, targets.At(0).cpu);
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const float white[] = {1, 1, 1, 1};
    list.ClearRenderTargetView(targets.At(0).cpu, white, 0, nullptr);
  });
  // 64 bytes are 4 by 4 texels of 4 bytes. A clear that took effect would have left 255 in them.
  EXPECT_EQ(gpu.ReadTexture(volume.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET),
            std::vector<uint8_t>(64));
}

// Starts from a description that works and changes one thing at a time, so that each refusal can
// be laid to its change.
TEST_F(GraphicsTest, PipelinesThatDoNotFitTogetherAreRefused) {
  TestDevice& gpu = device();
  const D3D12_ROOT_PARAMETER constant{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
                                      .Constants = {0, 0, 1}};
  const auto root = gpu.CreateRootSignature({&constant, 1});
  const auto empty_root = gpu.CreateRootSignature({});
  const auto good = PlainPipeline(root.Get(), Code(full_screen_vs), Code(gradient_ps));
  // Without this the refusals below would prove nothing.
  EXPECT_TRUE(gpu.CreatePipeline(good));

  std::vector<uint8_t> broken =
      shader_assembler::Assemble("ps", "dcl_output o0.xyzw\nmov o0, l(1.0, 1.0, 1.0, 1.0)\nret\n");
  // One bit differs while the length stays right, so the contents have to be checked and not just
  // the size.
  broken.back() ^= 1;
  // Reads what the vertex shader does not write.
  const std::vector<uint8_t> unlinked = shader_assembler::Assemble(
      "ps", "dcl_input_ps v5.xyzw linear\ndcl_output o0.xyzw\nmov o0, v5\nret\n");
  // Reads what no input layout gives.
  const std::vector<uint8_t> unfed = shader_assembler::Assemble(
      "vs",
      "dcl_input v0.xyzw\ndcl_output_siv o0.xyzw position\ndcl_output o1.xyzw\nmov o0, v0\n"
      "mov o1, v0\nret\n");

  // The descriptions only point to the bytecode and the root signatures, which must therefore live
  // until the loop below is done.
  std::vector<D3D12_GRAPHICS_PIPELINE_STATE_DESC> refused;
  // Appends a copy of the good description and changes that copy, leaving the original for the
  // next case. The failure message prints the position in this order, counted from 0.
  const auto with = [&](auto&& change) {
    refused.push_back(good);
    change(refused.back());
  };
  with([&](auto& desc) { desc.pRootSignature = nullptr; });
  // Lacks the constant that the good root signature provides.
  with([&](auto& desc) { desc.pRootSignature = empty_root.Get(); });
  with([&](auto& desc) { desc.VS = {}; });
  with([&](auto& desc) { std::swap(desc.VS, desc.PS); });
  with([&](auto& desc) { desc.PS = Code(broken); });
  with([&](auto& desc) { desc.PS.BytecodeLength = 8; });
  with([&](auto& desc) { desc.PS = Code(unlinked); });
  // The pixel shader is removed as well, so that the missing input is the only thing left to
  // refuse.
  with([&](auto& desc) { desc.VS = Code(unfed), desc.PS = {}; });
  with([&](auto& desc) { desc.HS = desc.VS; });
  // Patches need hull and domain shaders, and there are none.
  with([&](auto& desc) { desc.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_PATCH; });
  with([&](auto& desc) { desc.SampleDesc.Count = 3; });
  with([&](auto& desc) { desc.RasterizerState.ForcedSampleCount = 4; });
  // A typeless format does not say how colours are written, so a target cannot use it.
  with([&](auto& desc) { desc.RTVFormats[0] = DXGI_FORMAT_R8G8B8A8_TYPELESS; });
  // One more than the eight targets that a pipeline can have, and than the array of formats holds.
  with([&](auto& desc) { desc.NumRenderTargets = 9; });
  for (size_t i = 0; i < refused.size(); ++i) {
    ComPtr<ID3D12PipelineState> pipeline;
    // The output is checked too: a refused pipeline must leave the pointer empty.
    EXPECT_EQ(gpu->CreateGraphicsPipelineState(&refused[i],
                                               IID_PPV_ARGS(pipeline.ReleaseAndGetAddressOf())),
              E_INVALIDARG)
        << i;
    EXPECT_FALSE(pipeline) << i;
  }
}

// Checks both stages: turning a description into a blob, which needs no device, and making a root
// signature from that blob, which does.
TEST_F(GraphicsTest, RootSignaturesAreChecked) {
  TestDevice& gpu = device();
  const D3D12_DESCRIPTOR_RANGE ranges[] = {
      {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 0, 0, 0},
      {D3D12_DESCRIPTOR_RANGE_TYPE_SAMPLER, 1, 0, 0, 1},
      {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 0xFFFFFFFF, 0, 0, 0},
  };
  // Takes `count` neighbouring ranges from `first` on. The parameter keeps a pointer into
  // `ranges`.
  const auto table = [&](UINT first, UINT count) {
    return D3D12_ROOT_PARAMETER{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE,
                                .DescriptorTable = {count, &ranges[first]}};
  };
  // A table without ranges, a table that mixes textures with samplers, and 65 constants where a
  // root signature has room for 64 words.
  const D3D12_ROOT_PARAMETER refused[] = {
      table(0, 0),
      table(0, 2),
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS, .Constants = {0, 0, 65}},
  };
  ComPtr<ID3DBlob> blob;
  ComPtr<ID3DBlob> error;
  // Both blobs are replaced on each call, so `create` below works on whatever was serialized last.
  const auto serialize = [&](const D3D12_ROOT_PARAMETER& parameter) {
    const D3D12_ROOT_SIGNATURE_DESC desc{.NumParameters = 1, .pParameters = &parameter};
    return D3D12SerializeRootSignature(&desc, D3D_ROOT_SIGNATURE_VERSION_1,
                                       blob.ReleaseAndGetAddressOf(),
                                       error.ReleaseAndGetAddressOf());
  };
  for (const D3D12_ROOT_PARAMETER& parameter : refused) {
    EXPECT_EQ(serialize(parameter), E_INVALIDARG);
    // Stops here if there is no message, because the next line reads through the pointer.
    ASSERT_TRUE(error);
    // More than 1, so that a lone terminating zero does not count as a message.
    EXPECT_GT(error->GetBufferSize(), 1u);
  }

  ComPtr<ID3D12RootSignature> root;
  const auto create = [&](SIZE_T size) {
    return gpu->CreateRootSignature(0, blob->GetBufferPointer(), size,
                                    IID_PPV_ARGS(root.ReleaseAndGetAddressOf()));
  };
  // Unbounded ranges can always be described.
  EXPECT_EQ(serialize(table(2, 1)), S_OK);
  // Whether the device takes an endless range depends on its binding tier, so the expected result
  // does as well.
  const bool has_ranges = gpu.Options().ResourceBindingTier >= D3D12_RESOURCE_BINDING_TIER_2;
  EXPECT_EQ(create(blob->GetBufferSize()), has_ranges ? S_OK : E_INVALIDARG);
  ASSERT_EQ(serialize(table(0, 1)), S_OK);
  // Every shortened blob, the empty one included, must be refused without reading past the given
  // size. The full size succeeds right after, which shows that the length alone was at fault.
  for (SIZE_T size = 0; size < blob->GetBufferSize(); ++size) EXPECT_EQ(create(size), E_INVALIDARG);
  EXPECT_EQ(create(blob->GetBufferSize()), S_OK);
}

// Recording commands return nothing, so a list has to remember a mistake and report it from Close.
TEST_F(GraphicsTest, ListsTellTheirMistakesWhenTheyAreClosed) {
  TestDevice& gpu = device();
  const auto buffer = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 64);
  const auto texture = gpu.CreateTexture(TextureDesc(DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4));
  const D3D12_TEXTURE_COPY_LOCATION whole{texture.Get(), D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX};
  const D3D12_TEXTURE_COPY_LOCATION missing{
      texture.Get(), D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX, {.SubresourceIndex = 1}};
  const D3D12_TEXTURE_COPY_LOCATION too_large{buffer.Get(),
                                              D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                              {{0, {DXGI_FORMAT_R8G8B8A8_UNORM, 4, 4, 1, 256}}}};
  const D3D12_TEXTURE_COPY_LOCATION bytes{buffer.Get(),
                                          D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT,
                                          {{0, {DXGI_FORMAT_R8_UNORM, 4, 1, 1, 256}}}};
  // The right edge, 5, lies beyond the width of 4.
  const D3D12_BOX outside{2, 2, 0, 5, 3, 1};
  ID3D12GraphicsCommandList& list = *gpu.list;
  // Some cases aim at the arithmetic. 60 + 8 passes the end of 64 bytes, while ~0 + 8 wraps round
  // to 7 and would look as if it fitted. The large footprint needs 3 * 256 + 16 = 784 bytes. 65536
  // groups are one more than a dispatch allows in a direction, and root parameter 64 lies past the
  // last index that a root signature of 64 words can have.
  const std::function<void()> mistakes[] = {
      [&] { list.CopyBufferRegion(buffer.Get(), 60, buffer.Get(), 0, 8); },
      [&] { list.CopyBufferRegion(buffer.Get(), ~UINT64{0}, buffer.Get(), 0, 8); },
      [&] { list.CopyBufferRegion(nullptr, 0, buffer.Get(), 0, 8); },
      [&] { list.CopyResource(buffer.Get(), texture.Get()); },
      [&] { list.CopyTextureRegion(&whole, 0, 0, 0, &missing, nullptr); },
      [&] { list.CopyTextureRegion(&whole, 0, 0, 0, &whole, &outside); },
      [&] { list.CopyTextureRegion(&whole, 4, 0, 0, &whole, nullptr); },
      [&] { list.CopyTextureRegion(&whole, 0, 0, 0, &too_large, nullptr); },
      [&] { list.CopyTextureRegion(&whole, 0, 0, 0, &bytes, nullptr); },
      [&] { list.CopyTextureRegion(&bytes, 0, 0, 0, &bytes, nullptr); },
      [&] { list.Dispatch(65536, 1, 1); },
      [&] { list.SetGraphicsRootConstantBufferView(64, 0); },
      [&] { list.BeginQuery(nullptr, D3D12_QUERY_TYPE_OCCLUSION, 0); },
  };
  for (size_t i = 0; i < std::size(mistakes); ++i) {
    mistakes[i]();
    // The first Close reports the mistake and still closes the list, so the second fails for
    // another reason: the list is no longer open.
    EXPECT_EQ(list.Close(), E_INVALIDARG) << i;
    EXPECT_EQ(list.Close(), E_FAIL) << i;
    // Opens the list again without the old mistake, so that the next case starts afresh. After the
    // last round it stays open, which the checks below rely on.
    EXPECT_EQ(list.Reset(gpu.allocator.Get(), nullptr), S_OK) << i;
  }
  // The allocator serves the list that is open.
  ComPtr<ID3D12GraphicsCommandList> second;
  EXPECT_EQ(gpu->CreateCommandList(0, D3D12_COMMAND_LIST_TYPE_DIRECT, gpu.allocator.Get(), nullptr,
                                   IID_PPV_ARGS(second.ReleaseAndGetAddressOf())),
            E_INVALIDARG);
  // An allocator cannot be reset while a list is recording into it.
  EXPECT_EQ(gpu.allocator->Reset(), E_FAIL);
}

// Adds one piece of state at a time and draws after each, so that every draw but the last lacks
// something different. Nothing is read back; the test is that the device survives.
TEST_F(GraphicsTest, DrawsWithoutWhatTheyNeedDrawNothing) {
  TestDevice& gpu = device();
  const D3D12_ROOT_PARAMETER constant{.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS,
                                      .Constants = {0, 0, 1}};
  const auto root = gpu.CreateRootSignature({&constant, 1});
  const auto pipeline =
      gpu.CreatePipeline(PlainPipeline(root.Get(), Code(full_screen_vs), Code(gradient_ps)));
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    const D3D12_VIEWPORT viewport{0, 0, 4, 4, 0, 1};
    const D3D12_RECT scissor{0, 0, 4, 4};
    const D3D12_INDEX_BUFFER_VIEW nowhere{0x1234, 64, DXGI_FORMAT_R16_UINT};
    list.DrawInstanced(3, 1, 0, 0);
    list.Dispatch(1, 1, 1);
    list.SetPipelineState(pipeline.Get());
    list.DrawInstanced(3, 1, 0, 0);
    // A dispatch while a graphics pipeline is set.
    list.Dispatch(1, 1, 1);
    list.SetGraphicsRootSignature(root.Get());
    list.DrawInstanced(3, 1, 0, 0);
    list.RSSetViewports(1, &viewport);
    list.RSSetScissorRects(1, &scissor);
    list.DrawInstanced(3, 1, 0, 0);
    // Lines do not match the triangles that the pipeline is made for.
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_LINELIST);
    list.DrawInstanced(3, 1, 0, 0);
    list.IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    list.DrawInstanced(3, 1, 0, 0);  // to no target
    // The target is still missing, and now the indices come from an address that belongs to no
    // buffer.
    list.IASetIndexBuffer(&nowhere);
    list.DrawIndexedInstanced(3, 1, 0, 0, 0);
  });
  // A fault in the work would have removed the device, and this would give the reason.
  EXPECT_EQ(gpu->GetDeviceRemovedReason(), S_OK);
}

// First shows how a fence behaves on a working device, then removes the device by a mistake and
// expects waiters to be released and later calls to say that it is gone.
TEST_F(GraphicsTest, ARemovedDeviceKeepsNobodyWaiting) {
  TestDevice& gpu = device();
  ComPtr<ID3D12Fence> fence;
  ASSERT_EQ(
      gpu->CreateFence(5, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(fence.ReleaseAndGetAddressOf())),
      S_OK);
  EXPECT_EQ(fence->GetCompletedValue(), 5u);
  // The event resets itself when a wait succeeds, so the first signal cannot be mistaken for the
  // second one.
  const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
  // The fence starts at 5, so the event is set at once.
  EXPECT_EQ(fence->SetEventOnCompletion(5, event), S_OK);
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
  EXPECT_EQ(fence->SetEventOnCompletion(6, event), S_OK);
  EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
  // Whoever stops waiting early closes his event before the fence comes to it.
  const HANDLE given_up = CreateEventW(nullptr, FALSE, FALSE, nullptr);
  EXPECT_EQ(fence->SetEventOnCompletion(6, given_up), S_OK);
  // The fence still has this handle in its list when the device is removed, and must cope with its
  // being closed.
  CloseHandle(given_up);

  // A list that is still open.
  ID3D12CommandList* const lists[] = {gpu.list.Get()};
  gpu.queue->ExecuteCommandLists(1, lists);
  // Executing an open list has no result to return, so the error appears as the reason for the
  // removal.
  EXPECT_EQ(gpu->GetDeviceRemovedReason(), DXGI_ERROR_INVALID_CALL);
  // The value 6 was never signalled; it is the removal that sets the event.
  EXPECT_EQ(WaitForSingleObject(event, 1000), WAIT_OBJECT_0);
  // A removed device moves its fences to the largest value, which satisfies any wait.
  EXPECT_EQ(fence->GetCompletedValue(), ~UINT64{0});
  EXPECT_EQ(gpu.queue->Signal(fence.Get(), 7), DXGI_ERROR_DEVICE_REMOVED);
  const D3D12_HEAP_PROPERTIES heap{.Type = D3D12_HEAP_TYPE_DEFAULT};
  const D3D12_RESOURCE_DESC desc = BufferDesc(64);
  ComPtr<ID3D12Resource> buffer;
  EXPECT_EQ(
      gpu->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &desc, D3D12_RESOURCE_STATE_COMMON,
                                   nullptr, IID_PPV_ARGS(buffer.ReleaseAndGetAddressOf())),
      DXGI_ERROR_DEVICE_REMOVED);
  CloseHandle(event);
}

// Callers give back what their commands use as soon as the fence tells them to.
TEST_F(GraphicsTest, ARemovedDeviceEndsItsWorkBeforeItsFences) {
  // Enough copies that the first submission is likely to be still running when the second one
  // removes the device.
  constexpr int kCopies = 20000;
  TestDevice& gpu = device();
  // Copy i writes 8 bytes at 8 * i, so the last ends at 8 + 8 * 20000 = 160008, exactly the size.
  // The first 8 bytes are only read.
  ComPtr<ID3D12Resource> buffer = gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 8 + 8 * kCopies);
  ComPtr<ID3D12Fence> fence;
  ASSERT_EQ(
      gpu->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(fence.ReleaseAndGetAddressOf())),
      S_OK);
  for (int i = 1; i <= kCopies; ++i) {
    gpu.list->CopyBufferRegion(buffer.Get(), 8 * i, buffer.Get(), 0, 8);
  }
  ID3D12CommandList* const lists[] = {gpu.list.Get()};
  ASSERT_EQ(gpu.list->Close(), S_OK);
  gpu.queue->ExecuteCommandLists(1, lists);
  // Reopens the list, which is allowed once it has been submitted. Submitting it in this state is
  // the mistake that removes the device.
  EXPECT_EQ(gpu.list->Reset(gpu.allocator.Get(), nullptr), S_OK);
  gpu.queue->ExecuteCommandLists(1, lists);
  // Without an event the call blocks until the fence reaches 1. Nobody signals that, so only the
  // removal can end the wait.
  EXPECT_EQ(fence->SetEventOnCompletion(1, nullptr), S_OK);
  // Gives up the buffer at once. If the wait had returned before the copies ended, they would
  // still be using it.
  buffer.Reset();
}

}  // namespace
