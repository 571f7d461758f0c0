// Asks the recognizer what going on to another segment costs, and which ways on there are.
#pragma once

#include "decoders/lexical/search_labels.h"
#include "families/character_recognizer.h"

namespace tavorine {

/// Remembers answers about the selected segments, those of one span at one position: hundreds of hypotheses ask the
/// same few questions.
class SegmentAnswers {
 public:
  /// Forgets the answers about other segments.
  bool begin(Context&, CharacterRecognizer&, i32 position, i32 span, u32 labelCount);
  void release() { costs_.release(); }

  /// The hypotheses that may follow the one that the step follows.
  std::span<const u16> hypothesesAfter(const PathStep& step) const {
    const u32 before = step.previousStartHypothesis == NoIndex ? 0 : step.previousStartHypothesis;
    if (before + 1 >= firstFollower_.count()) return {};
    return followers_.all().subspan(firstFollower_[before], firstFollower_[before + 1] - firstFollower_[before]);
  }
  /// Whether any of them can be this label.
  bool canBe(Context& ctx, PathStep& step, Label label) {
    if (label + 1u >= labels_.count()) return false;
    if (labels_[label] == Unknown) {
      step.label = label;
      labels_[label] = step.recognizer->isQueryLabelEnabled(ctx, step) ? Yes : No;
    }
    return labels_[label] == Yes;
  }
  /// Leaves in `readable` those of the arcs whose label any of them can be, or is a class. False: no memory.
  bool pickReadable(Context&, PathStep&, std::span<const GraphArc> arcs, Array<const GraphArc*>& readable);

  // ---- costs, where the recognizer has `labelKinds` ----

  /// All of a step that an answer depends on.
  struct Question {
    u64 before, next;
    bool operator==(const Question&) const = default;
  };
  struct KnownCost {
    enum Verdict : u8 { Adds, Refuses, Varies };
    Question question;
    u32 selection;  ///< for which it holds
    Cost cost;
    Verdict verdict;
    bool isJoinedOverLines, partsWithoutSpace;
  };
  const KnownCost* findCost(Question question) const {
    const KnownCost& known = costs_[placeOf(question)];
    return known.question == question && known.selection == selection_ ? &known : nullptr;
  }
  /// For the caller to fill. Each question has one place, which it takes from whatever is there.
  KnownCost& noteCost(Question question) {
    return costs_[placeOf(question)] = {.question = question, .selection = selection_};
  }

 private:
  static constexpr u32 PlaceBits = 10;
  static u32 placeOf(Question question) {
    return u32((question.before * 0x9E3779B97F4A7C15 + question.next * 0xBF58476D1CE4E5B9) >> (64 - PlaceBits));
  }

  enum Answer : u8 { Unknown, Yes, No };
  Array<Answer> labels_;  ///< and one more, always Unknown, for all that are beyond
  Array<u16> followers_;
  Array<u32> firstFollower_;  ///< for each hypothesis of the position before, and one more

  Array<KnownCost, GrowExactly> costs_;
  u32 selection_ = 0;  ///< counts the calls of `begin`
};

/// A step is scored in up to three parts: `start`, then `boundary`, `context`, `ink`. Each adds to `score` and tells
/// whether the step is still possible.
class ScoredStep : public PathStep {
 public:
  /// The base is copied from a value, as clang's analyzer takes one in plain braces for uninitialised.
  ScoredStep(Context& ctx, CharacterRecognizer& answerer, SegmentAnswers& memory, i32 end, i32 spanIndex)
      : PathStep(PathStep{.position = end,
                          .previousPosition = -1,
                          .previousStartPosition = end - spanIndex - 1,
                          .previousStartHypothesis = NoIndex,
                          .recognizer = &answerer,
                          .span = spanIndex,
                          .cost = &score,
                          .bound = CostImpossible}),
        ctx_(ctx),
        answers_(answerer.methods()),
        memory_(memory) {}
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
    before_ = u64(u16(before.labelPosition)) << 48 | u64(before.labelHypothesis) << 32 | u32(before.hypothesis) << 16 |
              traitsOf(before.label, labelClass);
  }
  void read(Label next, LabelClass labelClass) {
    label = next;
    class_ = labelClass;
    traits_ = traitsOf(next, labelClass);
  }

  void start(Cost before, Cost more = 0) {
    score = before;
    addCost(score, more);
    isJoinedOverLines = partsWithoutSpace = false;
  }
  /// The cost of what lies between the two segments, within a word or between two.
  bool boundary(bool isInWord) { return ask(isInWord ? answers_.checkBoundary : answers_.addBoundaryCost); }
  bool boundary() { return boundary(isWithinWord()); }
  /// How size and place of the two fit each other.
  bool context() { return ask(answers_.addContextCost); }
  /// Both of these.
  bool link(bool isInWord) {
    const Part part = linkPart(isInWord);
    return (before_ & Unlisted) ? ask(part) : recall(part, {before_, linkQuestion(isInWord)});
  }
  bool link() { return link(isWithinWord()); }
  /// How well the label fits its ink.
  bool ink() { return recall(Part::Ink, {label, questionOf(Part::Ink, StepKind::Join, groupKind)}); }

  // ---- for callers that keep answers of their own ----

  /// Sums of a few such costs are never cut off, so an answer adds the same to each of them.
  static constexpr bool isModerate(Cost value) { return value > CostLowest / 4 && value < CostImpossible / 4; }
  /// Whether the recognizer lets answers about the label that is read be remembered.
  bool isListed() const { return traits_ != Unlisted; }
  /// Listed labels for which this is the same have the same `link` with whatever they follow.
  u64 linkQuestion(bool isInWord) const {
    const bool hasOwnRules = groupKind == SearchGroupKind::Uri || groupKind == SearchGroupKind::Pattern;
    return questionOf(linkPart(isInWord), kind, hasOwnRules ? groupKind : SearchGroupKind::Ordinary);
  }
  u64 linkQuestion() const { return linkQuestion(isWithinWord()); }
  /// What such a link with the step's predecessor adds. False: that is not known, or there is more to say.
  bool knowsLink(u64 question, Cost& added) const {
    const KnownCost* known = memory_.findCost({before_, question});
    if (!known || known->verdict != KnownCost::Adds || known->isJoinedOverLines) return false;
    added = known->cost;
    return true;
  }

  Cost score = 0;
  bool isJoinedOverLines = false, partsWithoutSpace = false;  ///< what the answers since `start` said

 private:
  enum class Part : u8 { LinkInWord, LinkBetweenWords, Ink };
  using KnownCost = SegmentAnswers::KnownCost;

  /// In place of the traits of a label whose costs cannot be remembered.
  static constexpr u32 Unlisted = 0x8000;

  static constexpr Part linkPart(bool isInWord) { return isInWord ? Part::LinkInWord : Part::LinkBetweenWords; }
  bool isWithinWord() const { return kind == StepKind::Join || kind == StepKind::Gap; }
  /// Category, kind and shape in 15 bits.
  u32 traitsOf(Label some, LabelClass labelClass) const {
    if (some >= recognizer->labelKinds.size() || labelClass.category > u32(LabelCategory::Gap)) return Unlisted;
    return labelClass.category << 12 | u32(recognizer->labelKinds[some]) << 8 | u8(labelClass.shape);
  }

  u64 questionOf(Part part, StepKind stepKind, SearchGroupKind group) const {
    const u32 how = u32(part) << 14 | u32(stepKind) << 11 | u32(group) << 8 | skipCount;
    return u64(u32(position) << 16 | hypothesis) << 32 | (how << 16 | traits_);
  }

  /// As `ask`, but from memory where it can.
  bool recall(Part part, SegmentAnswers::Question question) {
    if (!isListed() || !isModerate(score)) return ask(part);
    const KnownCost* known = memory_.findCost(question);
    if (!known) known = learn(part, question);
    if (known->verdict != KnownCost::Adds) return known->verdict == KnownCost::Varies && ask(part);
    score += known->cost;
    isJoinedOverLines |= known->isJoinedOverLines;
    partsWithoutSpace |= known->partsWithoutSpace;
    return true;
  }
  const KnownCost* learn(Part, SegmentAnswers::Question);
  bool ask(Part);
  bool ask(i32 (*question)(Context&, CharacterRecognizer*, PathStep*)) {
    // Answers may change these four.
    currentClass = class_.shape;
    column = class_.category;
    lineBreakJoined = labelsOutside = 0;
    const bool isPossible = question(ctx_, recognizer, this) != 0;
    score = std::max(score, CostLowest);  // a stored model may cost less, and differences of scores must not overflow
    isJoinedOverLines |= lineBreakJoined != 0;
    partsWithoutSpace |= labelsOutside != 0;
    return isPossible;
  }

  Context& ctx_;
  const CharacterRecognizer::Methods& answers_;
  SegmentAnswers& memory_;
  LabelClass class_ = {0, 0};
  u64 before_ = Unlisted;  ///< what `follow` was told, as far as it counts
  u32 traits_ = Unlisted;  ///< the same for `read`
};

}  // namespace tavorine
