// Arabic writes lam and the alef after it as one ligature. Where hypothesis 1 of a position stands for the hypotheses 0
// of that position and the one before, a step with a ligature on it is priced as steps with its two letters.
#pragma once

#include <string_view>

#include "families/character_recognizer.h"

namespace tavorine {

/// The labels of the five ligatures and of their letters; LabelNone for what an alphabet lacks.
struct LamAlefLabels {
  static constexpr u32 FormCount = 5;
  static constexpr std::string_view LamText = "\u0644";
  static constexpr std::string_view AlefTexts[FormCount] = {"\u0627", "\u0623", "\u0625", "\u0622", "\u0671"};
  static constexpr std::string_view LigatureTexts[FormCount] = {"\u0644\u0627", "\u0644\u0623", "\u0644\u0625",
                                                                "\u0644\u0622", "\u0644\u0671"};

  /// Null has none of them.
  static LamAlefLabels of(Context&, const HostAlphabet* alphabet);

  /// The second letter of a ligature; LabelNone for any other label.
  Label alefOf(Label ligature) const {
    for (u32 i = 0; i < FormCount; i++) {
      if (ligatures[i] == ligature && ligature != LabelNone) return alefs[i];
    }
    return LabelNone;
  }

  Label lam = LabelNone;
  Label alefs[FormCount] = {LabelNone, LabelNone, LabelNone, LabelNone, LabelNone};
  Label ligatures[FormCount] = {LabelNone, LabelNone, LabelNone, LabelNone, LabelNone};
};

/// Those who split differ in how the step from the lam to the alef looks.
struct LamAlefRules {
  bool movesPreviousPosition;     ///< by one, to the lam
  bool clearsPreviousHypothesis;  ///< else it stays that of the label before the ligature
  bool joins;                     ///< its kind is Join, else that of the whole step
};

/// The step's recognizer tells the classes of the letters and selects their segments. `price` is `bool(PathStep&)` and
/// gets copies: of what it does to them, only the cost and the two answers reach the caller's step. A label that is no
/// ligature, or whose letters have no label or no class, refuses the step.
class LamAlefSplitter {
 public:
  static constexpr u16 LigatureHypothesis = 1;

  LamAlefSplitter(const LamAlefLabels& labels, LamAlefRules rules) : labels_(labels), rules_(rules) {}

  /// Splits both ends of the step, as far as they lie on ligature hypotheses.
  template <class Price>
  bool split(Context& ctx, PathStep& step, const Price& price) const {
    const auto afterAnyLabel = [&](PathStep& part) {
      return part.previousHypothesis == LigatureHypothesis ? splitPrevious(ctx, part, price) : price(part);
    };
    return step.hypothesis == LigatureHypothesis ? splitCurrent(ctx, step, afterAnyLabel) : afterAnyLabel(step);
  }

  /// The step from a ligature as the step from its alef.
  template <class Price>
  bool splitPrevious(Context& ctx, PathStep& step, const Price& price) const {
    PathStep fromAlef = step;
    return startAtAlef(ctx, fromAlef) && pricePart(step, fromAlef, price);
  }

  /// The step to a ligature as the step to its lam and the one from there to its alef.
  template <class Price>
  bool splitCurrent(Context& ctx, PathStep& step, const Price& price) const {
    PathStep toLam = step, toAlef = step;
    return makeHalves(ctx, toLam, toAlef) && select(ctx, toLam) && pricePart(step, toLam, price) &&
           select(ctx, toAlef) && pricePart(step, toAlef, price);
  }

 private:
  bool startAtAlef(Context&, PathStep& step) const;
  bool makeHalves(Context&, PathStep& toLam, PathStep& toAlef) const;
  /// For its costs only: the labels that the recognizer offers must stay those of the segment with the ligature, or the
  /// search would find no second one there.
  static bool select(Context& ctx, const PathStep& half) {
    constexpr u8 costsOnly = 1;
    return half.recognizer->selectSegment(ctx, half.position, 0, costsOnly, nullptr);
  }

  template <class Price>
  static bool pricePart(PathStep& whole, PathStep& part, const Price& price) {
    part.lineBreakJoined = whole.lineBreakJoined;
    part.labelsOutside = whole.labelsOutside;
    const bool possible = price(part);
    whole.lineBreakJoined = part.lineBreakJoined;
    whole.labelsOutside = part.labelsOutside;
    return possible;
  }

  const LamAlefLabels& labels_;
  const LamAlefRules rules_;
};

}  // namespace tavorine
