// Measures how the features of isolated characters spread, and prints the numbers for
// src/engines/features/feature_ranges.cpp.
//
//   measure_feature_ranges characters.txt
//
// Each line of the file is one character: label, writer and ink, separated by tabs. Strokes are separated by ";",
// points by a space, the coordinates of a point by ",".
#include <cmath>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "engines/features/feature_classifier.h"
#include "host/engine.h"

using namespace tavorine;

namespace {

constexpr u32 Count = FeatureRanges::Count, FirstMeasured = FeatureRanges::FirstMeasured;

struct Spread {
  f64 count = 0, sums[Count] = {}, squares[Count] = {};
  void add(const i16* vector) {
    count++;
    for (u32 i = 0; i < Count; i++) {
      sums[i] += vector[i];
      squares[i] += f64(vector[i]) * vector[i];
    }
  }
  void print(const char* name) const {
    for (const int side : {-1, 1}) {
      std::printf("%s %s:\n", name, side < 0 ? "lows" : "highs");
      for (u32 i = FirstMeasured; i < Count; i++) {
        const f64 mean = sums[i] / count, deviation = std::sqrt(std::max(0.0, squares[i] / count - mean * mean));
        std::printf("%ld, ", std::lround(mean + side * 2 * deviation));
      }
      std::printf("\n");
    }
  }
};

bool readInk(Context& ctx, const std::string& line, PointSequenceList& ink) {
  clearPointSequenceList(ink);
  std::istringstream strokes(line.substr(line.rfind('\t') + 1));
  for (std::string stroke; std::getline(strokes, stroke, ';');) {
    if (!openPointSequence(ctx, ink)) return false;
    std::istringstream points(stroke);
    int x, y;
    char comma;
    while (points >> x >> comma >> y) {
      if (!appendSequencePoint(ctx, ink, i16(x), i16(y))) return false;
    }
  }
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  std::ifstream file(argc > 1 ? argv[1] : "");
  if (!file) {
    std::fprintf(stderr, "usage: measure_feature_ranges characters.txt\n");
    return 1;
  }
  host::Engine engine;
  Context& ctx = engine.context();
  LightPart<FeatureClassifier> classifier;
  const i16 side = 4;
  if (!classifier.init(ctx) || !classifier->initFeatureClassifier(ctx, {.featureMask = 0x1011,
                                                                        .globalFeatureBits = 0x1E1FFF,
                                                                        .runFeatureBits = 0xE1FFF,
                                                                        .shapeFeatureBits = 0xE1FFF,
                                                                        .targetPointCount = 60,
                                                                        .crossingCellSteps = 16,
                                                                        .runCount = 16,
                                                                        .shapeGridCount = 1,
                                                                        .shapeGridColumns = &side,
                                                                        .shapeGridRows = &side,
                                                                        .tightExtents = 1,
                                                                        .variant = 2})) {
    return 1;
  }
  const i16 unstretched[Count] = {};
  Spread runs, shapes;
  PointSequenceList ink;
  for (std::string line; std::getline(file, line);) {
    i16 vector[Count];
    if (!readInk(ctx, line, ink) || !classifier->loadFeatureClassifierInput(ctx, &ink, 0, i32(ink.count()), 0, 0)) {
      return 1;
    }
    classifier->extractFeatureVectorC(unstretched, unstretched, vector);
    runs.add(vector);
    classifier->extractFeatureVectorB(unstretched, unstretched, vector);
    shapes.add(vector);
    classifier->resetFeatureClassifier();
  }
  runs.print("usualRunRanges");
  shapes.print("usualShapeRanges");
}
