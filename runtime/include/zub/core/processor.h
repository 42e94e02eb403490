// What the host's processor can do beyond the oldest one that the program runs on.
#pragma once

namespace zub {

struct ProcessorFeatures {
  bool aes = __builtin_cpu_supports("aes");
  bool sha = __builtin_cpu_supports("sha");
};

// Tests take features away, to run what other processors would.
inline ProcessorFeatures& HostProcessor() {
  static ProcessorFeatures features;
  return features;
}

}  // namespace zub
