// The console's one user. Who that is comes from the flags, and stays until the next start.
#pragma once

#include <cstdint>
#include <string>

namespace zub::system::xam {

class UserProfile {
 public:
  static constexpr char kDefaultGamertag[] = "User";
  static constexpr uint64_t kDefaultXuid = 0xB13EBABEBABEBABE;

  UserProfile();

  uint64_t xuid() const { return xuid_; }
  const std::string& gamertag() const { return gamertag_; }  // 1 to 15 bytes

 private:
  const std::string gamertag_;
  const uint64_t xuid_;
};

}  // namespace zub::system::xam
