/*
 * Gives access to the product's features of one ink at a time: `load` replaces the ink, and
 * segments and pairs are then read from it by stroke index.
 */
#include "train/letters/feature_reader.h"

#include "train/letters/model_file.h"

namespace tavorine::train {

FeatureReader::FeatureReader() : resource_(engine_.create(ClassifierResource514::typeId)) {
  require(bool(resource_), "resource");
  auto& resource = *resource_.as<ClassifierResource514>();
  // `saveModel` stores the same settings, so the networks meet the features that they learned
  // from.
  chooseFeatures(resource);
  require(view_.init(ctx_, resource), "features");
}

void FeatureReader::load(const std::vector<Stroke>& strokes) {
  clearWideSequenceList(ink_);
  for (const Stroke& stroke : strokes) {
    // Both coordinates are read in place, one whole point apart; `stroke[0]` requires that no
    // stroke is empty.
    require(appendWideSequenceF32(ctx_, ink_, &stroke[0].x, sizeof stroke[0], &stroke[0].y, sizeof stroke[0],
                                  i32(stroke.size())),
            "ink");
  }
}

void FeatureReader::readSegment(u32 first, u32 end) {
  require(view_.readSegment(ctx_, ink_, first, end), "features of a segment");
}

std::span<const i16> FeatureReader::pairVector(u32 a, u32 b) {
  require(view_.readPair(ctx_, ink_, a, b), "features of a pair");
  return view_.pairVector();
}

}  // namespace tavorine::train
