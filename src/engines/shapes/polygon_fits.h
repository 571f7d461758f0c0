// Shapes made of straight pieces. Each is called when exactly its number of pieces is left, and writes its values
// unless its sides do not meet in proper corners.
#pragma once

#include "engines/shapes/shape_pieces.h"

namespace tavorine {

/// With the test for a rectangle. `centre` is the centroid of all four pieces.
void fitQuadrilateral(Context&, const ShapePieces&, PlaneVector centre, SubsetRecord&);
void fitTriangle(Context&, ShapePieces&, LineFitter&, SubsetRecord&);
void fitLinePair(Context&, ShapePieces&, LineFitter&, SubsetRecord&);

}  // namespace tavorine
