// Reserved buffers, as the runtime uses them: windows of 2 GiB onto the same heaps.
#include <numeric>

#include "graphics_test.h"
#include "shader_assembler.h"

namespace {

using namespace test_device;

// Maps tiles of one small heap into two large reserved buffers and checks that reads and writes
// land in the heap tile that the mapping names. SetUp makes the buffers and the heap, Map ties
// ranges of them together, Fill numbers the heap's first words through a buffer, and WordAt reads
// one back. A place in a buffer must be mapped before Fill or WordAt goes there. Because Fill
// stores each word's own index, a value read back tells which heap tile it came from.
constexpr UINT kTileSize = D3D12_TILED_RESOURCE_TILE_SIZE_IN_BYTES;
// 65536 / 4 = 16384, so after Fill heap tile n begins with the word n * 16384.
constexpr UINT kTileWords = kTileSize / 4;
constexpr UINT kGibibyte = 1 << 30;
// 256 tiles of 64 KiB make 16 MiB, far less than the 2 GiB of addresses in each buffer.
constexpr UINT kHeapTiles = 256;

// Reads the first four words of the views t0 to t3 and of u1 into u0, and writes the first of u2.
constexpr const char* kShader = R"(
    dcl_resource_raw t0
    dcl_resource t1 buffer uint
    dcl_resource t2 buffer uint
    dcl_resource_raw t3
    dcl_uav_raw u0
    dcl_uav_raw u1
    dcl_uav_typed u2 buffer uint
    dcl_temps 1
    dcl_thread_group 1 1 1
    ld_raw r0, l(0), t0
    store_raw u0, l(0), r0
    ld r0, l(0), t1
    store_raw u0, l(16), r0
    ld r0.xy, l(0), t2
    ld r0.zw, l(1), t2.xxxy
    store_raw u0, l(32), r0
    ld_raw r0, l(0), t3
    store_raw u0, l(48), r0
    ld_raw r0, l(0), u1
    store_raw u0, l(64), r0
    store_uav_typed u2, l(0), l(1, 2, 3, 4)
    ret)";

class TilesTest : public GraphicsTest {
 protected:
  // Skipping here also keeps the test's body from running. Reserved buffers have addresses but no
  // memory of their own until Map gives them some.
  void SetUp() override {
    if (device().Options().TiledResourcesTier == D3D12_TILED_RESOURCES_TIER_NOT_SUPPORTED) {
      GTEST_SKIP() << "the driver has no sparse buffers";
    }
    const D3D12_RESOURCE_DESC desc =
        BufferDesc(UINT64{2} * kGibibyte, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
    for (ComPtr<ID3D12Resource>* buffer : {&lower, &upper}) {
      ASSERT_EQ(device()->CreateReservedResource(&desc, D3D12_RESOURCE_STATE_COMMON, nullptr,
                                                 IID_PPV_ARGS(buffer->ReleaseAndGetAddressOf())),
                S_OK);
    }
    const D3D12_HEAP_DESC heap_desc{.SizeInBytes = kHeapTiles * kTileSize,
                                    .Properties = {.Type = D3D12_HEAP_TYPE_DEFAULT},
                                    .Flags = D3D12_HEAP_FLAG_ALLOW_ONLY_BUFFERS};
    ASSERT_EQ(device()->CreateHeap(&heap_desc, IID_PPV_ARGS(heap.ReleaseAndGetAddressOf())), S_OK);
  }

  // Lays runs of heap tiles one after another into a single region of the buffer. Starts {3, 0}
  // with counts {1, 2} at tile 0 put heap tile 3 at 0, heap tile 0 at 1 and heap tile 1 at 2.
  // Positions are in tiles, not bytes, and both lists must be equally long, since only the length
  // of the first is passed on.
  void Map(ID3D12Resource* buffer, UINT first_tile, std::vector<UINT> starts,
           std::vector<UINT> counts) {
    const D3D12_TILED_RESOURCE_COORDINATE start{first_tile};
    // The region is as long as all runs together; tiles outside it keep their mapping.
    const D3D12_TILE_REGION_SIZE size{std::accumulate(counts.begin(), counts.end(), 0u)};
    device().queue->UpdateTileMappings(buffer, 1, &start, &size, heap.Get(),
                                       static_cast<UINT>(starts.size()), nullptr, starts.data(),
                                       counts.data(), D3D12_TILE_MAPPING_FLAG_NONE);
  }

  // Each word of the heap's first tiles is its own number.
  void Fill(ID3D12Resource* buffer, UINT64 offset) {
    // Four tiles' worth, 65536 words, so the buffer must have at least four mapped tiles from
    // offset on.
    std::vector<uint32_t> words(4 * kTileWords);
    std::iota(words.begin(), words.end(), 0);
    const auto upload = device().CreateUpload(Bytes(words));
    device().Run([&](ID3D12GraphicsCommandList& list) {
      list.CopyBufferRegion(buffer, offset, upload.Get(), 0, Bytes(words).size());
    });
  }

  // Copies the word on the GPU, so that it is found through the tile mapping; the offset is in
  // bytes.
  uint32_t WordAt(ID3D12Resource* buffer, UINT64 offset) {
    const auto word = device().CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 4);
    device().Run([&](ID3D12GraphicsCommandList& list) {
      list.CopyBufferRegion(word.Get(), 0, buffer, offset, 4);
    });
    return As<uint32_t>(device().Read(word.Get()))[0];
  }

  ComPtr<ID3D12Heap> heap;
  ComPtr<ID3D12Resource> lower;
  ComPtr<ID3D12Resource> upper;
};

TEST_F(TilesTest, OneHeapIsSeenThroughTwoBuffersAndEveryKindOfView) {
  TestDevice& gpu = device();
  constexpr UINT kPlace = 48 << 20;
  // 48 MiB is tile 768, and a gibibyte further is tile 17152. The same 256 heap tiles appear at
  // both places, far from the buffers' starts, so that offsets get lost visibly.
  Map(lower.Get(), (kGibibyte + kPlace) / kTileSize, {0}, {kHeapTiles});
  Map(upper.Get(), kPlace / kTileSize, {0}, {kHeapTiles});
  Fill(upper.Get(), kPlace);

  // From the second tile on, through the other buffer.
  constexpr UINT64 kOffset = kGibibyte + kPlace + kTileSize;
  // Views.Next fills the slots in order: three sources, then three outputs. The root signature's
  // ranges rely on that order.
  Descriptors views = gpu.CreateDescriptors(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 6);
  const std::pair<DXGI_FORMAT, UINT> sources[] = {{DXGI_FORMAT_R32_TYPELESS, 4},
                                                  {DXGI_FORMAT_R32G32B32A32_UINT, 16},
                                                  {DXGI_FORMAT_R32G32_UINT, 8}};
  for (const auto& [format, size] : sources) {
    const D3D12_SHADER_RESOURCE_VIEW_DESC view{
        .Format = format,
        .ViewDimension = D3D12_SRV_DIMENSION_BUFFER,
        .Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING,
        .Buffer = {kOffset / size, 64, 0, D3D12_BUFFER_SRV_FLAGS{size == 4}}};
    gpu->CreateShaderResourceView(lower.Get(), &view, views.Next().cpu);
  }
  // Five reads of four words each: 5 * 16 = 80 bytes.
  const auto results =
      gpu.CreateBuffer(D3D12_HEAP_TYPE_DEFAULT, 80, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
  const auto add_output = [&](ID3D12Resource* buffer, DXGI_FORMAT format, UINT64 first) {
    const D3D12_UNORDERED_ACCESS_VIEW_DESC view{
        .Format = format,
        .ViewDimension = D3D12_UAV_DIMENSION_BUFFER,
        .Buffer = {first, 20, 0, 0, D3D12_BUFFER_UAV_FLAGS{format == DXGI_FORMAT_R32_TYPELESS}}};
    gpu->CreateUnorderedAccessView(buffer, nullptr, &view, views.Next().cpu);
  };
  add_output(results.Get(), DXGI_FORMAT_R32_TYPELESS, 0);
  add_output(lower.Get(), DXGI_FORMAT_R32_TYPELESS, kOffset / 4);
  // One tile further than the words being read, so the shader's write cannot change what the other
  // views see.
  add_output(lower.Get(), DXGI_FORMAT_R32G32B32A32_UINT, (kOffset + kTileSize) / 16);

  // The last number is the slot within the table: t0 to t2 take 0 to 2, u0 to u2 take 3 to 5.
  const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 3, 0, 0, 0},
                                           {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 3, 0, 0, 3}};
  const D3D12_ROOT_PARAMETER parameters[] = {
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_DESCRIPTOR_TABLE, .DescriptorTable = {2, ranges}},
      {.ParameterType = D3D12_ROOT_PARAMETER_TYPE_SRV, .Descriptor = {3, 0}}};
  const auto root_signature = gpu.CreateRootSignature(parameters);
  const auto pipeline =
      gpu.CreatePipeline(root_signature.Get(), Code(shader_assembler::Assemble("cs", kShader)));
  gpu.Run([&](ID3D12GraphicsCommandList& list) {
    // The words were written through one buffer and are read through the other. The aliasing
    // barrier makes the writes visible there.
    const D3D12_RESOURCE_BARRIER aliasing{.Type = D3D12_RESOURCE_BARRIER_TYPE_ALIASING,
                                          .Aliasing = {upper.Get(), lower.Get()}};
    list.ResourceBarrier(1, &aliasing);
    ID3D12DescriptorHeap* const heaps[] = {views.heap.Get()};
    list.SetDescriptorHeaps(1, heaps);
    list.SetPipelineState(pipeline.Get());
    list.SetComputeRootSignature(root_signature.Get());
    list.SetComputeRootDescriptorTable(0, views.At(0).gpu);
    list.SetComputeRootShaderResourceView(1, lower->GetGPUVirtualAddress() + kOffset);
    list.Dispatch(1, 1, 1);
  });
  const std::vector<uint32_t> words = As<uint32_t>(gpu.Read(results.Get()));
  // Each group of four starts at the heap's second tile, so the words are 16384 to 16387, five
  // times over.
  for (UINT i = 0; i < words.size(); ++i) EXPECT_EQ(words[i], kTileWords + i % 4) << i;
  // The typed write put 1, 2, 3, 4 at the start of the third heap tile; eight bytes in is the 3.
  EXPECT_EQ(WordAt(upper.Get(), kPlace + 2 * kTileSize + 8), 3u);
  // Fill stopped after four tiles, so the last one still has the zeros of a new heap. Reading it
  // also reaches the end of the mapped range.
  EXPECT_EQ(WordAt(upper.Get(), kPlace + (kHeapTiles - 1) * kTileSize), 0u);
}

TEST_F(TilesTest, TilesLieWhereTheyWereLastMapped) {
  Map(lower.Get(), 0, {0}, {4});
  Fill(lower.Get(), 0);
  // Only buffer tiles 0 to 2 change, and the fourth keeps heap tile 3. Heap tile 3 is then seen
  // twice, at both ends, and heap tile 2 no longer at all.
  Map(lower.Get(), 0, {3, 0}, {1, 2});
  for (const auto& [tile, in_heap] : {std::pair{0u, 3u}, {1, 0}, {2, 1}, {3, 3}}) {
    EXPECT_EQ(WordAt(lower.Get(), tile * kTileSize), in_heap * kTileWords) << tile;
  }
  EXPECT_EQ(device()->GetDeviceRemovedReason(), S_OK);
  // Starts at the heap's last tile and asks for two, one more than there is. UpdateTileMappings
  // returns nothing, so the mistake shows as a removed device, which is why this comes last.
  Map(lower.Get(), 0, {kHeapTiles - 1}, {2});
  EXPECT_EQ(device()->GetDeviceRemovedReason(), DXGI_ERROR_INVALID_CALL);
}

}  // namespace
