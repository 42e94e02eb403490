// Where the title draws its scene, for the workarounds and probes that look out for it.
#pragma once

#include <cstdint>

namespace zub::title::scene {

inline constexpr uint32_t kWidth = 1024;
inline constexpr uint32_t kHeight = 600;
inline constexpr uint32_t kPitch = 1040;

// Targets in the EDRAM, by their first tiles. The scene is put together in the composite, without
// alpha.
inline constexpr uint32_t kDepthBaseTile = 0x431;
inline constexpr uint32_t kCompositeBaseTile = 0x62;
inline constexpr uint32_t kCompositeColorMask = 0b111;

// Pictures in guest memory.
inline constexpr uint32_t kPingPictureAddress = 0x1F6D8000;
inline constexpr uint32_t kCompositePictureAddress = 0x1F938000;
inline constexpr uint32_t kFrontBufferAddresses[] = {0x0706D000, 0x07406000};
inline constexpr uint32_t kFrontBufferLength = 0x398000;

struct Picture {
  uint32_t address;
  const char* name;
};
inline constexpr Picture kPictures[] = {
    {0x1E460000, "rtt_1e46"},
    {0x1E560000, "rtt_1e56"},
    {0x1E860000, "rtt_1e86"},
    {0x1EC60000, "rtt_1ec6"},
    {kPingPictureAddress, "scene_ping_depth"},
    {kCompositePictureAddress, "scene_composite"},
    {kFrontBufferAddresses[0], "frontbuffer_a"},
    {kFrontBufferAddresses[1], "frontbuffer_b"},
};

// The shader that brings the composite into the front buffer, and the fetch constant with which it
// reads the ping picture instead.
inline constexpr uint64_t kFinalCompositeShader = 0xA3B77B5C4D9E1E4A;
inline constexpr uint32_t kPingFetchConstant[] = {0x88004802, 0x1F6D8097, 0x004AE3FF,
                                                  0x01000D11, 0x00000000, 0x00000200};

}  // namespace zub::title::scene
