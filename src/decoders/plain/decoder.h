// The decoder that needs no lexicon: it searches the sequence of labels that the recognizer itself finds cheapest, over
// all ways to cut the input. For every position it keeps the best hypotheses that end there, and for each of them the
// best words and texts, from which it makes the candidates of a result.
#pragma once

#include "decoders/decoding.h"
#include "decoders/plain/lists.h"

namespace tavorine {

struct ClassifierResource;

class PlainDecoder final : public RecognitionDecoder {
 public:
  static constexpr u32 typeId = TypeId::PlainDecoder;
  static constexpr f32 taskWeight = 100;

  PlainDecoder() : RecognitionDecoder{} {}
  bool init(Context&) { return true; }

  u32 memoryFootprint(Context&) { return 0; }
  bool attachRecognizer(Context&, CharacterRecognizer*);
  void setOptionFlag(Context&, u8) {}
  bool setLanguage(Context&, SimpleResource317*) { return true; }
  SimpleResource317* getLanguage(Context&) { return nullptr; }
  bool prepare(Context&);
  void reset(Context&, i32 keep);
  void setPositionCount(Context&, i32 count, i32 end, i32 firstStored);
  bool run(Context& ctx) { return decode(ctx, nullptr, -1); }
  bool runWithLimit(Context& ctx, i32 limit) { return decode(ctx, nullptr, limit); }
  i32 positionCount(Context&) { return positionCount_; }
  bool buildResult(Context&, LabelHelper627*, u8 fresh, u8 kind);
  bool expandResultItem(Context&, LabelHelper627*, WordPositionNode*);
  bool fillItemCandidates(Context&, LabelHelper627*, LabelNode*);

  /// Decodes positions up to `limit`, -1 for all there are. Null: no progress is reported.
  bool decode(Context&, TaskRunner*, i32 limit);

  i32 itemIdBase = 0;         ///< of the numbers that label entries get; another decoder may fill the same store
  u16 ownCandidateCount = 0;  ///< not 0: of texts, words and labels alike, in place of the pipeline's

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  friend class PlainResultWriter;

  /// What a search is made for. When it changes, the search begins again.
  struct Basis {
    const HostAlphabet* alphabet = nullptr;
    u32 labelCount = 0, listLength = 0;
    i32 slotCount = 0;
    bool operator==(const Basis&) const = default;
  };
  struct LabelFacts {
    Label folded;  ///< paths are made of these, so that variants that count as one label give one path
    JoiningForms forms;
    bool isSpecial;  ///< has rules of its own
  };
  /// What a label may follow.
  struct Predecessor {
    const PlainHypothesis* last;
    const PlainHypothesis* context;  ///< the last one that is not transparent

    explicit Predecessor(const PlainHypothesis& record) : last(&record), context(&record) {
      while (context->transparent && context->previous) context = context->previous;
    }
  };

  bool startSearch(Context&, const Basis&);
  bool learnLabels(Context&);
  Label gapLabel() const { return Label(basis_.labelCount); }
  bool isInkGap(Label label) const { return label == lineBreakGap_ || label == spaceGap_ || label == noBreakSpaceGap_; }

  // The search at one position, in search.cpp.
  static constexpr u16 Unranked = 65535;
  bool findHypotheses(Context&, i32 position);
  using Trial = void (PlainDecoder::*)(Context&, const PathStep& segment, NBestList&);
  bool trySegments(Context&, i32 position, Trial, NBestList&);
  void tryFavourites(Context&, const PathStep& segment, NBestList&);
  Cost labelCostLimit(const NBestList&) const;
  void tryLabels(Context&, const PathStep& segment, NBestList&);
  void tryReadings(Context&, const PathStep& segment, Label, u16 rank, NBestList&);
  void tryLabel(Context&, const PathStep& segment, Label, u16 rank, LabelClass, JoiningForms, NBestList&);
  void findAlternatives(Context&, i32 position);
  bool findPaths(Context&, i32 position);
  void extendPaths(Context&, PathStep&, const PlainHypothesis& made, Cost own, NBestList& words, NBestList& texts);
  PathStep stepOnto(i32 position, i32 span, u16 hypothesis) const;
  bool findPredecessors(Context&, PathStep);
  Cost labelCost(Context&, PathStep&, LabelClass, u16 rank);
  Cost costAfter(Context&, PathStep&, const Predecessor&, const PlainHypothesis& made, bool wordStart, Cost own);

  CharacterRecognizer* recognizer_ = nullptr;
  bool ranksLabels_ = false;  ///< the recognizer lists the best labels of a segment and keeps their costs
  i32 positionCount_ = 0;     ///< positions decoded

  Basis basis_;
  Label enclosingSymbol_ = LabelNone, shadda_ = LabelNone, unreadable_ = LabelNone;
  Label lineBreakGap_ = LabelNone, spaceGap_ = LabelNone, noBreakSpaceGap_ = LabelNone;
  Array<LabelFacts, GrowExactly> labels_;  ///< with the gap label after the last one
  LabelPathTrie paths_;
  PlainLists lists_;

  // Of the present run.
  const ClassModel* classes_ = nullptr;
  bool singleGaps_ = false;  ///< no gap follows a gap
  Array<Predecessor, GrowExactly> predecessors_;
};

}  // namespace tavorine
