// Asks the recognizer what going on to another segment costs, and which ways on there are.
#pragma once

#include "decoders/lexical/search_labels.h"
#include "families/character_recognizer.h"

namespace tavorine {

/// A step is scored in up to three parts: `start`, then `boundary`, `context`, `ink`. Each adds to `score` and tells
/// whether the step is still possible.
class ScoredStep : public PathStep {
 public:
  ScoredStep(Context& ctx, CharacterRecognizer& answerer, i32 end, i32 spanIndex)
      : PathStep{.position = end,
                 .previousPosition = -1,
                 .previousStartPosition = end - spanIndex - 1,
                 .previousStartHypothesis = NoIndex,
                 .recognizer = &answerer,
                 .span = spanIndex,
                 .cost = &score,
                 .bound = CostImpossible},
        ctx_(ctx),
        answers_(answerer.methods()) {}
  ScoredStep(const ScoredStep&) = delete;

  /// What the step follows: a hypothesis or a free reading. Only between words does its category count.
  template <class Record>
  void follow(const Record& before, LabelClass labelClass) {
    previousPosition = before.labelPosition;
    previousHypothesis = before.labelHypothesis;
    previousStartHypothesis = before.hypothesis;
    previousLabel = before.label;
    previousClass = labelClass.shape;
    row = labelClass.category;
  }
  void read(Label next, LabelClass labelClass) {
    label = next;
    class_ = labelClass;
  }

  void start(Cost before, Cost more = 0) {
    score = before;
    addCost(score, more);
    isJoinedOverLines = partsWithoutSpace = false;
  }
  /// The cost of what lies between the two segments, within a word or between two.
  bool boundary(bool isInWord) { return ask(isInWord ? answers_.checkBoundary : answers_.addBoundaryCost); }
  bool boundary() { return boundary(kind == StepKind::Join || kind == StepKind::Gap); }
  /// How size and place of the two fit each other.
  bool context() { return ask(answers_.addContextCost); }
  /// How well the label fits its ink.
  bool ink() { return ask(answers_.checkSegmentLabel); }

  Cost score = 0;
  bool isJoinedOverLines = false, partsWithoutSpace = false;  ///< what the answers since `start` said

 private:
  bool ask(i32 (*question)(Context&, CharacterRecognizer*, PathStep*)) {
    // Answers may change these four.
    currentClass = class_.shape;
    column = class_.category;
    lineBreakJoined = labelsOutside = 0;
    const bool isPossible = question(ctx_, recognizer, this) != 0;
    isJoinedOverLines |= lineBreakJoined != 0;
    partsWithoutSpace |= labelsOutside != 0;
    return isPossible;
  }

  Context& ctx_;
  const CharacterRecognizer::Methods& answers_;
  LabelClass class_ = {0, 0};
};

/// Remembers answers about the selected segments, those of one span at one position: hundreds of hypotheses ask the
/// same few questions.
class SegmentAnswers {
 public:
  /// Forgets the answers about other segments.
  bool begin(Context&, CharacterRecognizer&, i32 position, i32 span, u32 labelCount);

  /// The hypotheses that may follow the one that the step follows.
  std::span<const u16> hypothesesAfter(const PathStep& step) const {
    const u32 before = step.previousStartHypothesis == NoIndex ? 0 : step.previousStartHypothesis;
    if (before + 1 >= firstFollower_.count()) return {};
    return followers_.all().subspan(firstFollower_[before], firstFollower_[before + 1] - firstFollower_[before]);
  }
  /// Whether any of them can be this label.
  bool canBe(Context& ctx, PathStep& step, Label label) {
    if (label >= labels_.count()) return false;
    if (labels_[label] == Unknown) {
      step.label = label;
      labels_[label] = step.recognizer->isQueryLabelEnabled(ctx, step) ? Yes : No;
    }
    return labels_[label] == Yes;
  }

 private:
  enum Answer : u8 { Unknown, Yes, No };
  Array<Answer> labels_;
  Array<u16> followers_;
  Array<u32> firstFollower_;  ///< for each hypothesis of the position before, and one more
};

}  // namespace tavorine
