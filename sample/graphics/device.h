// The graphics library: a record of what the GPU is to do next, and a ring through which it is
// told.
//
// Setting state only changes the record and marks what has changed. A draw sends what is marked.
// The functions that the title overrides are in guest/functions.inc.
#pragma once

#include <span>

#include "graphics/objects.h"
#include "graphics/ring.h"
#include "guest/functions.h"
#include "guest/math.h"

namespace sample {

inline constexpr uint32_t kConstantCount = 256;
inline constexpr uint32_t kStreamCount = 4;

enum ClearFlags : uint32_t { kClearColor = 0x0F, kClearDepth = 0x10, kClearStencil = 0x20 };
// The low bits name the colour target, or kDepthSource.
enum ResolveFlags : uint32_t { kResolveClearsColor = 0x100, kResolveClearsDepth = 0x200 };
enum IndexFormat : uint32_t { kNarrowIndices = 1, kWideIndices = 6 };

enum class Blending { kNone, kAlpha, kAdditive };
enum class DepthUse { kNone, kTest, kTestAndWrite };

// The title's own renderer reads this record, at the places where the real library has these
// things.
struct Device {
  struct FetchConstants {
    TextureFetch textures[30];
    VertexFetch unused[2];
    VertexFetch streams[kStreamCount];  // the last one is stream 0
  };

  be_u64 changed_constants[2];     // by stage; a bit for four constants, the highest bit first
  be_u32 changed_fetch_constants;  // a bit for six words
  bool registers_changed;
  bool shaders_changed;
  uint8_t unused_0016[0x46A];
  FetchConstants fetch;
  Vec4 constants[2][kConstantCount];
  uint8_t unused_2780[0x100];
  TargetRegisters targets;
  WindowRegisters window;
  ValueRegisters values;
  ProgramRegisters program;
  ControlRegisters control;
  uint8_t unused_2958[0x600];
  Ptr<const VertexDeclaration> declaration;
  uint8_t unused_2F5C[0x230];
  Ptr<const IndexBuffer> indices;
  Ptr<const Surface> color_surface;
  Ptr<const Surface> depth_surface;
  uint8_t unused_3198[0x50];
  uint8_t stream_strides[kStreamCount];  // in words
  uint8_t unused_31EC[0xA0];
  Ptr<const PixelShader> pixel_shader;
  Ptr<const VertexShader> vertex_shader;

  Ring ring;
  be_u32 draw_count;  // since the last swap
  be_u32 vertical_blank_of_swap;
};
static_assert(offsetof(Device, fetch) == 0x480);
static_assert(offsetof(Device, fetch.streams) == 0x760);
static_assert(offsetof(Device, constants) == 0x780);
static_assert(offsetof(Device, values.color_mask) == 0x28DC);
static_assert(offsetof(Device, values.alpha_reference) == 0x2904);
static_assert(offsetof(Device, control) == 0x2934);
static_assert(offsetof(Device, control.viewport) == 0x294C);
static_assert(offsetof(Device, declaration) == 0x2F58);
static_assert(offsetof(Device, indices) == 0x318C);
static_assert(offsetof(Device, stream_strides) == 0x31E8);
static_assert(offsetof(Device, pixel_shader) == 0x328C);

void D3DDevice_Create(Device* device);
void D3DDevice_Release(Device* device);

// Binding a surface also makes all of it the viewport.
void D3DDevice_SetBlending(Device* device, Blending blending);
void D3DDevice_SetDepthUse(Device* device, DepthUse use);
void D3DDevice_SetCulling(Device* device, bool culls_back_faces);
void D3DDevice_SetVertexShader(Device* device, const VertexShader* shader);
// Without a pixel shader, only depth is drawn.
void D3DDevice_SetPixelShader(Device* device, const PixelShader* shader);
void D3DDevice_SetConstants(Device* device, Stage stage, uint32_t first,
                            std::span<const Vec4> values);
void D3DDevice_SetTexture(Device* device, uint32_t slot, const Texture* texture);
// The filtering lasts until the slot gets another texture.
void D3DDevice_SetFiltering(Device* device, uint32_t slot, Filtering filtering);
void D3DDevice_SetVertexDeclaration(Device* device, const VertexDeclaration* declaration);
void D3DDevice_SetStreamSource(Device* device, uint32_t stream, const VertexBuffer& buffer,
                               uint32_t stride);
void D3DDevice_SetIndices(Device* device, const IndexBuffer* buffer);

// Sends what has changed. Draws do so themselves.
void D3DDevice_Flush(Device* device);

// Between these, streams and draws go into the buffer. Whoever runs it sets everything else.
void D3DDevice_BeginCommandBuffer(Device* device, CommandBuffer* buffer);
void D3DDevice_EndCommandBuffer(Device* device);

// Counts the samples that pass the depth test. A query lies in physical memory.
struct OcclusionQuery {
  // The GPU writes running totals, in its own byte order.
  struct Counts {
    uint32_t total[2];
    uint32_t failed[2];
    uint32_t passed[2];
    uint32_t stencil_failed[2];
  };
  Counts begin;
  Counts end;
};
void D3DQuery_Begin(Device* device, OcclusionQuery* query);
void D3DQuery_End(Device* device, OcclusionQuery* query);
// Called once a later fence has passed.
uint32_t D3DQuery_Samples(const OcclusionQuery* query);

// The GPU writes the words, after all that it was told before.
void D3DDevice_WriteMemory(Device* device, be_u32* to, std::span<const be_u32> words);

}  // namespace sample
