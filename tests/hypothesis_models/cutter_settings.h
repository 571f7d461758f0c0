// Round settings for the cutters, for writing that is 100 high and has a point every 5 units.
#pragma once

#include "hypothesis_models/cutters/key_points.h"
#include "hypothesis_models/cutters/recutting/stroke_rules.h"
#include "hypothesis_models/cutters/turning_point_cutter.h"

namespace tavorine {

// The rows of the key point test copy these values and change up to two of them, so a new value
// here moves many expected cuts. A bottom's cut climbs at most 0.53 of a unit. If the stroke ends
// on that rise the unit is bottomEndUnit: 53 of 100, so with points 4 apart in height the cut
// stops after 13 steps, at 52. With a top behind the bottom the unit is the height between them,
// held within 50 and 100. The fields from minFromStrokeStart to minLoopBeforeKeyPoint must stay
// neighbours, since the random test clears them as one block.
inline constexpr KeyPointParameters keyPointSettings = {.pointStep = 5,
                                                        .gridCellSize = 50,
                                                        .flatHeightPerWidth = 0.1f,
                                                        .flatMinHeight = 6,
                                                        .flatMaxHeight = 20,
                                                        .flatMinAdvance = 0.5f,
                                                        .bottomReachLimit = 0.53f,
                                                        .bottomEndLimit = 0.5f,
                                                        .bottomRiseWeight = 1,
                                                        .bottomUnitMin = 50,
                                                        .bottomUnitMax = 100,
                                                        .bottomEndUnit = 100,
                                                        .bottomFloorY = 1000,
                                                        .bottomUnitTop = -1000,
                                                        .bottomUnitFloor = 10,
                                                        .bottomLengthWeight = 0,
                                                        .bottomClipY = 1000,
                                                        .topHeightWeight = 0.01f,
                                                        .topSlope = 0,
                                                        .topSlopeCap = 0,
                                                        .topCurvatureWeight = 1,
                                                        .curvatureSpan = 2,
                                                        .topEndCurvature = 0,
                                                        .topStartCurvatureCap = 1,
                                                        .minFromStrokeStart = 3,
                                                        .minToStrokeEnd = 3,
                                                        .minTopAfterBottom = 3,
                                                        .minTopBeforeBottom = 3,
                                                        .minFlatAfterKeyPoint = 3,
                                                        .minFlatBeforeKeyPoint = 3,
                                                        .minLoopBeforeKeyPoint = 3,
                                                        .loopTopDepth = 3};

// turnStep is a share of the height given to cut, 100 in the tests. It asks for 1 unit here, while
// at 0.04 the steps of a drawn V, which are 4 high, no longer make a turn. crossingMinSine accepts
// a slanted step through an upright one, whose sine is 3 / 5 = 0.6.
inline constexpr TurningPointCutter::Parameters turningPointSettings = {.gridColumnsMax = 20,
                                                                        .gridRowsMax = 8,
                                                                        .cellWidth = 0.5f,
                                                                        .cellHeight = 0.5f,
                                                                        .crossingReach = 0.3f,
                                                                        .crossingMinSine = 0.3f,
                                                                        .turnStep = 0.01f,
                                                                        .turnMaxCosine = -0.9f};

// The lengths are shares of the line's height, 100 in the tests. The end zones are therefore 15
// long, and a turn 10 away from either end of a stroke is no cut. A run of 72.5 is shorter than
// the 100 of runSplitLength and counts as long only once a row halves that value.
inline constexpr RecutParameters recutSettings = {.runMaxSlope = 0.6f,
                                                  .flatMaxSlope = 0.3f,
                                                  .runMinLength = 0.3f,
                                                  .runSplitLength = 1,
                                                  .lastSplitOnly = 0,
                                                  .minPieceLength = 0.2f,
                                                  .loopRiseMin = 0.3f,
                                                  .turnSpacingFactor = 0.4f,
                                                  .endZoneLength = 0.15f,
                                                  .descenderDepth = 0.4f,
                                                  .reversalMinDistance = 0.05f};
// The first number bounds the cuts, and a stroke's start counts as one. The test on drawn shapes
// passes 5 instead: a zigzag with five turns has six cuts, so one has to go.
inline constexpr CutLimit cutLimitSettings = {6, 3.53f};

}  // namespace tavorine
