/*
 * Turns the costs that the networks gave to shape classes into costs of the labels those classes
 * may stand for, in place, in one table. The rules share that table through Rules and run in a
 * fixed order: the class entries for bars, rings and gaps are spent first and then made
 * impossible, size limits come next, and copies into other entries take whatever cost stands at
 * that moment. Moving a step changes what later ones read.
 */
#include "candidate_models/ink/special_label_costs.h"

#include "candidate_models/ink/cost_table.h"
#include "candidate_models/ink/parameters.h"

namespace tavorine {

namespace {

using Prior = InkCandidateParameters::Prior;

f64 meanY(const PointSequenceList& ink) {
  i64 sum = 0;
  // The sum is kept in 64 bits: 70000 points at 32767 would overflow 32.
  for (const Point<i16>& point : ink.points) sum += point.y;
  return ink.points.empty() ? 0 : f64(sum) / ink.points.count();
}

/// Shares of the path's length. Upright steps count half for each.
struct Heading {
  f32 left, right;
};

// Only steps within a stroke count, not the jumps between strokes. The steps (-3, 4), (0, 2) and
// (3, 0) have lengths 5, 2 and 3; left gets 5 + 1, right 1 + 3, so the shares are 0.6 and 0.4.
Heading headingOf(Context& ctx, const PointSequenceList& ink) {
  f32 left = 0, right = 0;
  for (u32 s = 0; s < ink.count(); s++) {
    const std::span<const Point<i16>> stroke = ink.sequence(s);
    for (size_t i = 1; i < stroke.size(); i++) {
      const f64 dx = stroke[i].x - stroke[i - 1].x, dy = stroke[i].y - stroke[i - 1].y;
      const f32 length = f32(ctx.maths->hostSqrt(dx * dx + dy * dy));
      if (dx >= 0) right += dx == 0 ? length / 2 : length;
      if (dx <= 0) left += dx == 0 ? length / 2 : length;
    }
  }
  const f32 total = left + right;
  // Ink without length, such as a single point, has no direction; even shares also avoid dividing
  // by zero.
  return total == 0 ? Heading{0.5f, 0.5f} : Heading{left / total, right / total};
}

struct Rules {
  Context& ctx;
  const InkCandidateParameters& parameters;
  const SpecialLabels& labels;
  const NodeInk& ink;
  std::span<const u8> allowed;
  std::span<Cost> costs;

  // LabelNone is ruled out first because it must not be used as an index.
  bool isAllowed(Label label) const { return label != LabelNone && allowed[label]; }
  f64 prior(Prior which) const { return f64(parameters.specialLabelPriors[which]); }
  /// May be negative, or far beyond "impossible".
  i64 costOf(f64 probability, f64 exponent = 1) const {
    // A probability of 0.5 costs about 0.69 units, 1 costs nothing, and a ratio of 2 takes 0.69
    // units off. An exponent of -1 turns the sign round.
    return roundTo<Cost>(-CostUnit * exponent * ctx.maths->hostLog(probability));
  }
  // A missing label counts 0, so sums over optional labels need no test of their own.
  f64 probabilityOf(Label label) const { return label == LabelNone ? 0 : probabilityOfCost(ctx, costs[label]); }
  void forbid(std::span<const Label> forbidden) const {
    for (Label label : forbidden) {
      if (label != LabelNone) costs[label] = CostImpossible;
    }
  }
  void copyCost(Label from, u32 to) const {
    if (from != LabelNone && to != LabelNone) costs[to] = costs[from];
  }

  void priceBars() const {
    if (labels.dashClass == LabelNone) return;
    // Each bar label starts from this one cost, which replaces whatever the table held for it.
    const Cost bar = costs[labels.dashClass];
    const auto price = [&](Label label, i64 more) { costs[label] = cappedCost(bar + more); };
    if (isAllowed(labels.hyphen)) price(labels.hyphen, 0);
    if (isAllowed(labels.lowLine)) {
      const auto [base, height] = ink.reference();
      // The prior is a surcharge unless the reference height is known and the ink's mean y is less
      // than the base; then it is a discount. A prior of 0.5 adds or takes off about 0.69 units.
      price(labels.lowLine, costOf(prior(Prior::LowLine), height != -1 && meanY(ink.fitted()) < base ? -1 : 1));
    }
    if (isAllowed(labels.prolongedSound)) price(labels.prolongedSound, costOf(prior(Prior::ProlongedSound)));
    if (isAllowed(labels.ideographOne)) price(labels.ideographOne, costOf(prior(Prior::IdeographOne)));
    if (isAllowed(labels.barDrawnLeft) || isAllowed(labels.barDrawnRight)) {
      const Heading heading = headingOf(ctx, ink.fitted());
      const auto priceByShare = [&](Label label, f32 share, Prior usual) {
        // The share is measured against the usual one: 0.9 against 0.6 makes the label about 0.41
        // units cheaper, 0.3 against 0.6 about 0.69 dearer. A share of 0 has no logarithm and gets
        // the largest surcharge instead.
        if (isAllowed(label)) price(label, share == 0 ? INT32_MAX : costOf(f64(share) / prior(usual)));
      };
      priceByShare(labels.barDrawnLeft, heading.left, Prior::BarLeftShare);
      priceByShare(labels.barDrawnRight, heading.right, Prior::BarRightShare);
    }
    costs[labels.dashClass] = CostImpossible;
  }

  /// Any ring may enclose something. Networks without that class leave it to the roundness of a whole stroke.
  void priceEnclosure() const {
    const Label symbol = labels.enclosingSymbol;
    const auto price = [&](f64 probability, f64 exponent) {
      costs[symbol] = probability > 0 ? cappedCost(costOf(probability, exponent)) : CostImpossible;
    };
    if (labels.roundClass != LabelNone) {
      if (isAllowed(symbol)) {
        // Ring letters add to the sum whether allowed or not, and keep their own costs. With 0.2
        // for the class and 0.3, 0.1 and 0.1 for the letters, the symbol is priced at 0.7.
        f64 probability = probabilityOf(labels.roundClass);
        for (Label letter : labels.ringLetters) probability += probabilityOf(letter);
        price(probability, 1);
      }
      costs[labels.roundClass] = CostImpossible;
    } else if (isAllowed(symbol) && ink.fitted().count() == 1 && ink.beginsStroke() && ink.endsStroke()) {
      // Roundness 0.5 with an exponent of 2 costs about 1.39 units. Ink that is not exactly one
      // whole stroke leaves the symbol's cost as it was.
      price(f64(ink.roundness(ctx)), prior(Prior::RoundnessExponent));
    }
  }

  void priceGap(bool mayBeGap) const {
    if (labels.gapClass == LabelNone) return;
    // Added in 64 bits, so that an offset on a high cost cannot wrap before it is capped.
    const i64 cost = i64(costs[labels.gapClass]) + truncateTo<Cost>(f64(parameters.endCostOffset * CostUnit));
    costs[labels.gapEntry()] = mayBeGap ? cappedCost(cost) : CostImpossible;
    costs[labels.gapClass] = CostImpossible;
  }

  void forbidLargeMarks() const {
    const BoxI16 box = boundsOfPointsI16(ink.fitted().points);
    // The shorter side counts: at a reference height of 20 and a limit of 0.5, a mark of 40 by 8
    // passes and one of 40 by 12 is forbidden.
    const f32 size = f32(std::min(box.maxX - box.minX, box.maxY - box.minY)), unit = ink.reference().refHeight;
    if (size > unit * parameters.dotSizeLimit) forbid(labels.dots);
    if (size > unit * parameters.commaSizeLimit) forbid(labels.commas);
  }

  // The best is found before any cost changes. With a blend of 0.5, probabilities of 0.6 and 0.2
  // become 0.6 and 0.4: the best label stays put and the others move towards it. A label in two
  // groups enters the second with its blended cost.
  void blendAlikeLabels(std::span<const Label> group) const {
    f64 best = 0;
    for (Label label : group) {
      if (allowed[label]) best = std::max(best, probabilityOf(label));
    }
    if (best == 0) return;
    const f64 blend = f64(parameters.segmentBlend);
    for (Label label : group) {
      if (!allowed[label]) continue;
      const f64 probability = blend * best + (1 - blend) * probabilityOf(label);
      costs[label] = probability > 0 ? cappedCost(costOf(probability)) : CostImpossible;
    }
  }
};

}  // namespace

void adjustSpecialLabelCosts(Context& ctx, const InkCandidateParameters& parameters, const SpecialLabels& labels,
                             const NodeInk& ink, std::span<const u8> allowed, bool mayBeGap, std::span<Cost> costs) {
  const Rules rules = {ctx, parameters, labels, ink, allowed, costs};
  rules.priceBars();
  rules.priceEnclosure();
  rules.forbid({&labels.unreadable, 1});
  rules.priceGap(mayBeGap);
  // Must precede the copies: the apostrophe and the quotation mark are among the commas, and their
  // extra entries should inherit a ban.
  if (parameters.sizeRulesOn) rules.forbidLargeMarks();
  rules.copyCost(labels.apostrophe, labels.apostropheEntry());
  rules.copyCost(labels.quotationMark, labels.quotationMarkEntry());
  for (u32 i = 0; i < parameters.segmentTableCount(); i++) rules.blendAlikeLabels(parameters.segmentTableGroup(i));
  // Comes last so that the gap labels take the final costs, blending included.
  if (parameters.markLabelsOn) {
    rules.copyCost(labels.barDrawnRight, labels.gapSpace);
    rules.copyCost(labels.barDrawnRight, labels.gapNoBreakSpace);
    rules.copyCost(labels.inkSymbol4, labels.gapLineBreak);
  }
}

}  // namespace tavorine
