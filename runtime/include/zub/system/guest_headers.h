// Which object a waitable record in guest memory belongs to.
//
// The guest reuses such records without notice: the newest object of a record is the one that
// counts. zub::GlobalMutex guards the map, which holds no references.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "zub/system/object.h"

namespace zub::system::util {

class GuestHeaders {
 public:
  // An object that was bound to the same header before loses the handle that the header held.
  void Bind(uint32_t header_address, XObject* object);
  void Unbind(uint32_t header_address, const XObject* object);
  // Null also when the object's last handle has been closed.
  object_ref<XObject> Find(uint32_t header_address);

 private:
  std::unordered_map<uint32_t, XObject*> objects_;
};

}  // namespace zub::system::util
