/*
 * Keeps one set of features and one list of ink for many characters: the constructor settles how
 * features are made, each read replaces the ink before it, and vector then shows the result of the
 * latest read.
 */
#include "train/japanese/feature_reader.h"

#include "classifiers/common/stroke_input.h"
#include "resources/ideographic_ink_resource.h"

namespace tavorine::train {

IdeographReader::IdeographReader(std::span<const FeatureBounds> bounds)
    : resource_(engine_.create(ClassifierResource517::typeId)) {
  require(bool(resource_), "resource");
  auto& resource = *resource_.as<ClassifierResource517>();
  chooseFeatures(ctx_, resource, bounds);
  require(features_.init(ctx_, resource, 0), "features");
}

void IdeographReader::read(const Ink& strokes) {
  // The list outlives the call, so older strokes would otherwise count too.
  clearWideSequenceList(ink_);
  for (const Stroke& stroke : strokes) {
    constexpr i32 Stride = sizeof stroke[0];
    require(appendHostStroke(ctx_, ink_, {&stroke[0].x, Stride, &stroke[0].y, Stride, i32(stroke.size())}), "ink");
  }
  require(features_.read(ctx_, ink_, 0, ink_.count(), StrokeExtent(ink_.points)), "features of a character");
}

}  // namespace tavorine::train
