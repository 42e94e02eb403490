// The game's meshes. Seen from outside, their triangles turn counter-clockwise.
#pragma once

#include <vector>

#include "engine/assets.h"

namespace sample::writer {

struct Shape {
  std::vector<MeshVertex> vertices;
  std::vector<be_u16> indices;
};

Shape MakeFloor();
Shape MakeWalls();
// Pillars, beams, ledges and the pedestal.
Shape MakeStonework();
Shape MakeBoard();
// The banner hangs from the origin, along x.
Shape MakeBanner();
Shape MakeTarget();
Shape MakeFigure();
// Sky and sphere have a radius of 1.
Shape MakeSky();
Shape MakeSphere();

}  // namespace sample::writer
