// Measures how the features of isolated characters spread, and prints the numbers for
// src/engines/features/feature_ranges.cpp.
//
//   measure_feature_ranges characters.txt
//
// Each line of the file is one character, see labelled_ink.h.
#include <cmath>
#include <cstdio>
#include <stdexcept>

#include "arguments.h"
#include "engines/features/feature_classifier.h"
#include "labelled_ink.h"

using namespace tavorine;

namespace {

constexpr u32 Count = FeatureRanges::Count, FirstMeasured = FeatureRanges::FirstMeasured;

// Keeps running sums only, so no vector has to be stored. `print` divides by `count` and needs at
// least one vector before it.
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
        // The variance is the mean of the squares less the square of the mean; rounding could push
        // it just below zero, where the root is no number. The values 10 and 14 have the mean 12
        // and the variance 148 - 144 = 4, so the deviation is 2, the low is 8 and the high 16.
        const f64 mean = sums[i] / count, deviation = std::sqrt(std::max(0.0, squares[i] / count - mean * mean));
        std::printf("%ld, ", std::lround(mean + side * 2 * deviation));
      }
      std::printf("\n");
    }
  }
};

// Replaces what `ink` held, so one list serves for all characters. False means that the engine
// refused a stroke or point; coordinates that are too large throw instead.
bool loadInk(Context& ctx, const LabelledInk& from, PointSequenceList& ink) {
  clearPointSequenceList(ink);
  for (const Stroke& stroke : from.strokes) {
    if (!openPointSequence(ctx, ink)) return false;
    for (const auto& [x, y] : stroke) {
      // Checked before the casts, as a float beyond the range of i16 has no defined conversion.
      // Fractions are cut off: 12.7 becomes 12.
      if (std::max(std::abs(x), std::abs(y)) > INT16_MAX) throw std::runtime_error("coordinates must fit into 16 bits");
      if (!appendSequencePoint(ctx, ink, i16(x), i16(y))) return false;
    }
  }
  return true;
}

}  // namespace

int main(int argc, char** argv) try {
  const Arguments arguments(argc, argv, "usage: measure_feature_ranges LABELLED_CHARACTERS", {});
  if (arguments.files.size() != 1) arguments.refuse("one file is needed");
  host::Engine engine;
  Context& ctx = engine.context();
  LightPart<FeatureClassifier> classifier;
  // A variable, because the set-up takes columns and rows by address; the single grid of 4 by 4
  // uses it for both.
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
    throw std::runtime_error("the features cannot be set up");
  }
  const i16 unstretched[Count] = {};
  Spread runs, shapes;
  PointSequenceList ink;
  for (const LabelledInk& character : readLabelledInk(arguments.files[0])) {
    i16 vector[Count];
    if (!loadInk(ctx, character, ink) ||
        !classifier->loadFeatureClassifierInput(ctx, &ink, 0, i32(ink.count()), 0, 0)) {
      // One character without features ends the run, and since printing comes last, no table of
      // half the samples appears.
      throw std::runtime_error("a sample of " + character.label + " has no features");
    }
    classifier->extractFeatureVectorC(unstretched, unstretched, vector);
    // Added at once, because the next extraction writes into the same vector.
    runs.add(vector);
    classifier->extractFeatureVectorB(unstretched, unstretched, vector);
    shapes.add(vector);
    classifier->resetFeatureClassifier();
  }
  runs.print("usualRunRanges");
  shapes.print("usualShapeRanges");
} catch (const std::exception& error) {
  std::fprintf(stderr, "measure_feature_ranges: %s\n", error.what());
  return 1;
}
