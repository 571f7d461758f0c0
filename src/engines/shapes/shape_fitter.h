// Runs all shape fits on subsets of some paths. Each path is cut into pieces once, whatever subsets it is in, and all
// room is made then too.
#pragma once

#include "engines/shapes/ellipse_arc.h"
#include "engines/shapes/shape_pieces.h"

namespace tavorine {

class ShapeFitter {
 public:
  /// The paths are borrowed. They may be empty.
  bool setPaths(Context&, PointRuns paths, const InkExtent&);
  /// Of the paths with these indices, in this order.
  SubsetRecord fitShapes(Context&, std::span<const u8> subset);

 private:
  void fitPolygons(Context&, std::span<const u8> subset, PlaneVector centre, SubsetRecord&);

  PointRuns paths_;
  InkExtent extent_{};
  Array<StraightRun> straightRuns_;
  Array<u32> firstRunOfPath_;  ///< and the end of the last
  Array<PointRun> chosen_;
  PathCutter cutter_;
  LineFitter lines_;
  ArcFinder arcs_;
  ShapePieces pieces_;
};

}  // namespace tavorine
