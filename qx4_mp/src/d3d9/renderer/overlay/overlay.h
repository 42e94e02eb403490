// The renderer's own tools, over the game's picture: its window (F4), the shader picker (F3) and
// the log (F2). The runtime's overlays are not there, since its presenter is not.
#pragma once

#include <memory>

struct IDirect3DDevice9Ex;

namespace zub::ui {
class Window;
}

namespace qx4::d3d9 {

class Picker;

class Overlay {
 public:
  static Overlay& Get();
  ~Overlay();

  // The UI thread calls these two. The renderer works without the overlay.
  bool Initialize(IDirect3DDevice9Ex* device, zub::ui::Window* window);
  void Shutdown();

  // Called between the end of a scene and its presentation. Returns whether it has used the device.
  bool Draw(Picker& picker);

 private:
  struct State;

  Overlay();

  std::unique_ptr<State> state_;
};

}  // namespace qx4::d3d9
