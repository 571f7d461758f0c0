// For whoever trains networks for the alphabetic ink classifier: the classifier's own view of ink, without networks.
//
//   TrainingView view;
//   view.init(ctx, resource);                 // its parameters and maskedFeatureSet are set; networks are not needed
//   view.readSegment(ctx, ink, first, end);   // strokes [first, end) as one character
//   view.vector(RunFeatures);                 // the inputs of the network for this group, see segment_features.h
//   view.readPair(ctx, ink, a, b);            // strokes a < b
//   view.pairVector();                        // the inputs of `maskedNetwork`; it begins with the constant 1.0
//
// Which network reads what, and what it must answer:
//
//   networksA[group]  vector(group). Output l + 1 is the probability of label l by a softmax over the labels below
//                     `outputCount`. The classifier takes the geometric mean of the groups. Labels without letters of
//                     their own are the alphabet's `dashClass` (all bars), `roundClass` (the enclosing symbol) and
//                     `reservedLabel1` (ink that is no character, such as two letters or half a one).
//   networksB[group]  the hidden layer of networksA[group], with its constant unit 0. Output l + 1 is a linear score,
//                     which cell (l, n) of `calibration` turns into the confidence that is shown to the user; n counts
//                     the networks that there are. Without this set the user sees no confidences.
//   maskedNetwork     pairVector(). Output 1 and output 2, a softmax: different characters, the same character.
//                     Neighbours (b = a + 1) matter most, but pairs up to the longest character apart are asked about.
//
// 1.0 is scaleOf(group) and pairScale(): fixed-point blobs need as many binary places (featureSizeD, 10 for the last
// two groups). A softmax in fixed point needs its largest sum above -4, else all outputs are 0: add the same
// constant to all biases of the last layer until that is so for all ink.
//
// With `hasScale` ink of every size gives the same numbers, but for a stroke that is exactly level or upright. The
// longest character has the largest `labelSpanHigh` strokes; of all runs up to that length, those of more than
// `limitCount` strokes are only classified when `maskedNetwork` finds them, times the split behind them, likelier than
// `probabilityFloor`, which saves most of the time.
#pragma once

#include "classifiers/alphabetic_ink/network_inputs.h"

namespace tavorine {

class TrainingView {
 public:
  bool init(Context& ctx, const ClassifierResource514& resource) { return inputs_.init(ctx, resource, 0); }

  bool readSegment(Context& ctx, const WideSequenceList& ink, u32 first, u32 end) {
    return inputs_.readSegment(ctx, ink, first, end, StrokeExtent::of(ink, first, end));
  }
  std::span<const i16> vector(FeatureGroup group) const { return inputs_.features().vector(group); }
  i16 scaleOf(FeatureGroup group) const { return inputs_.features().scaleOf(group); }

  bool readPair(Context& ctx, const WideSequenceList& ink, u32 a, u32 b) {
    return inputs_.readPair(ctx, {ink.sequence(a), StrokeExtent(ink.sequence(a))},
                            {ink.sequence(b), StrokeExtent(ink.sequence(b))});
  }
  std::span<const i16> pairVector() const { return inputs_.pairVector(); }
  i16 pairScale() const { return inputs_.pairScale(); }

 private:
  NetworkInputs inputs_;
};

}  // namespace tavorine
