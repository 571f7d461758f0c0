// IdeographicCosts: the label costs of one segment while the two classifiers for ideographs work them out. Beside the
// costs it keeps their mass, the sum of the probabilities that they stand for, by which a probability is divided when
// somebody asks for one.
//
// A segment of several positions pays its cost several times, or it would always beat the single ones: what stands in
// the row is the plain cost times `spanFactor`.
#pragma once

#include "classifiers/common/ideographic_model.h"
#include "resources/template_matcher.h"

namespace tavorine {

class IdeographicCosts {
 public:
  /// From here on a label is given up when the search prunes.
  static constexpr Cost PruningThreshold = 4 * CostFloor / 5;

  /// Room for an alphabet.
  bool init(Context&, u32 labelCount);
  /// The row is all impossible.
  void begin(std::span<Cost> row, f64 factor = 1);

  std::span<Cost> costs;  ///< by label
  Array<Label> listed;    ///< the labels that have a cost; there is room for each label twice
  f32 mass = 0;
  f64 spanFactor = 1;

  static f64 probabilityOf(Context& ctx, f64 plainCost) { return ctx.maths->hostExp(-plainCost / CostUnit); }
  void addMass(f64 probability) { mass = f32(f64(mass) + probability); }
  Cost scaled(Cost plainCost) const;

  /// Calls `give(label, plainCost)` for each label that the networks have scored; the bars get what their class has.
  template <class Give>
  static void forEachScored(Context& ctx, const IdeographicModel& model, const ClassifierLabels& labels, Give give) {
    for (const Label networkClass : model.scoredClasses()) {
      const Cost cost = model.costOf(ctx, networkClass);
      if (networkClass != labels.alphabet().dashClass) {
        give(networkClass, cost);
        continue;
      }
      for (const SpecialLabel bar : labels.bars()) {
        if (model.isCandidate(labels[bar])) give(labels[bar], cost);
      }
    }
  }
  /// Lists a label. One with examples keeps its plain cost and stays out of the mass until `compareWithExamples`.
  void list(Context&, Label, Cost plainCost, const TemplateMatcher&);

  /// The cheapest first.
  void sort();
  /// The listed labels with examples share their probability anew: each unit of distance weighs so much in cost.
  void compareWithExamples(Context&, const TemplateMatcher&, i32 costOfDistance);
  /// After `sort`: whatever is no better than the label at that rank becomes impossible.
  void keepBest(u32 count);
  /// Tells the bars apart, by the direction of strokes [first, end) and by how frequent they are. The order stays.
  void weighBars(Context&, const IdeographicModel&, const ClassifierLabels&, const WideSequenceList& ink, u32 first,
                 u32 end);

 private:
  void adjust(Context&, Label, Cost more);

  Array<f64> shares_;  ///< of the listed labels, by their examples
};

}  // namespace tavorine
