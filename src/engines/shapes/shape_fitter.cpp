/*
 * Cuts borrowed paths into straight runs once, then fits shapes to whichever subsets of them are
 * asked for. setPaths must succeed first, because fitShapes fills the room reserved there without
 * checking it. The ellipse and the line are fitted to the chosen paths as they are, the polygons
 * to their runs.
 */
#include "engines/shapes/shape_fitter.h"

#include "engines/shapes/polygon_fits.h"

namespace tavorine {
namespace {

constexpr f64 Straightness = 0.02;  ///< of the ink's diagonal: a smaller bend makes no corner

}  // namespace

bool ShapeFitter::setPaths(Context& ctx, PointRuns paths, const InkExtent& extent) {
  paths_ = paths;
  extent_ = extent;
  const u32 pathCount = u32(paths.size());
  straightRuns_.clear();
  if (!firstRunOfPath_.assign(ctx, pathCount + 1, 0)) return false;
  for (u32 i = 0; i < pathCount; i++) {
    if (!cutter_.cutIntoPieces(ctx, paths[i], Straightness * extent.diagonal, straightRuns_)) return false;
    // The runs of path i go from entry i up to, but not including, entry i + 1.
    firstRunOfPath_[i + 1] = straightRuns_.count();
  }
  return chosen_.reserve(ctx, pathCount) && arcs_.reserve(ctx, pathCount) &&
         pieces_.reserve(ctx, straightRuns_.count()) && lines_.reserve(ctx, std::max(pathCount, straightRuns_.count()));
}

SubsetRecord ShapeFitter::fitShapes(Context& ctx, std::span<const u8> subset) {
  Moments moments{};
  chosen_.clear();
  for (const u8 index : subset) {
    if (paths_[index].empty()) continue;
    chosen_.appendReserved(paths_[index]);
    accumulateLineMoments(ctx, paths_[index], moments);
  }
  SubsetRecord record;
  arcs_.fitEllipse(ctx, chosen_, extent_, record);
  // Empty paths and lone dots add no length, and fitLine requires some.
  if (moments.n == 0) return record;
  lines_.fitLine(ctx, chosen_, moments, extent_, record);
  fitPolygons(ctx, subset, centroidOf(moments), record);
  return record;
}

/// The same pieces are merged further and further.
void ShapeFitter::fitPolygons(Context& ctx, std::span<const u8> subset, PlaneVector centre, SubsetRecord& record) {
  pieces_.clear();
  for (size_t i = subset.size(); i-- > 0;) {
    for (u32 run = firstRunOfPath_[subset[i]]; run < firstRunOfPath_[subset[i] + 1u]; run++) {
      pieces_.add(ctx, straightRuns_[run]);
    }
  }
  // Merging cannot be undone, so the wanted counts must fall. Three runs skip the quadrilateral,
  // go to the triangle as they stand, and are then merged to two.
  if (pieces_.mergeShapePieces(ctx, 4)) fitQuadrilateral(ctx, pieces_, centre, record);
  if (pieces_.mergeShapePieces(ctx, 3)) fitTriangle(ctx, pieces_, lines_, record);
  if (pieces_.mergeShapePieces(ctx, 2)) fitLinePair(ctx, pieces_, lines_, record);
}

}  // namespace tavorine
