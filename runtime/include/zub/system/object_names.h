// The names of kernel objects: each leads to a handle, and the case of ASCII letters does not
// matter.
#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

namespace zub::system::util {

class ObjectNames {
 public:
  // False when the name is taken.
  bool Bind(std::string_view name, uint32_t handle);
  // 0 when nothing has the name.
  uint32_t Find(std::string_view name);
  // For a handle that is closed: another one of the same object takes the name over, and without
  // one (0) it is free. A name that belongs to another object stays with that.
  void Move(std::string_view name, uint32_t closed_handle, uint32_t next_handle);

 private:
  // Letters of ASCII are folded byte by byte, so that malformed names are names as well.
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view name) const;
  };
  struct Equal {
    using is_transparent = void;
    bool operator()(std::string_view left, std::string_view right) const;
  };

  std::mutex mutex_;
  std::unordered_map<std::string, uint32_t, Hash, Equal> handles_;
};

}  // namespace zub::system::util
