// CandidateDecoder stands between a pipeline and its recognizer front, and makes a run over ink that has mostly been
// read before cheap. It saves in three ways:
//
//   - a node that the last run had too is not read again: its labels and costs come from the snapshot of that run;
//   - in a word of the last result that has not changed, only the labels that were read are offered, and no break;
//   - the decoder goes back to the first position that has changed, when that is near enough, and not to the beginning.
//
// All else is the front's to answer. Its inner objects are asked for at every use, since a setting may replace them.
//
//   candidate_decoder.cpp   a run, and the commit of its result
//   questions.cpp           the decoder's questions, and the method table
#pragma once

#include "core/task_runner.h"
#include "families/front_stand_in.h"
#include "recognizer/reuse/change_analysis.h"

namespace tavorine {

struct LabelHelper627;

class CandidateDecoder final : public FrontStandIn {
 public:
  static constexpr u32 typeId = TypeId::CandidateDecoder;
  static constexpr u32 wrongBlockError = ErrorInvalidArgument;
  struct Parameters {
    CharacterRecognizer* front;  ///< has finished a run, or has no ink; not owned
  };

  bool init(Context&, const Parameters&);

  // ---- a run ----

  /// Before the front gets its ink anew: keeps what it has read, and the words of the decoder's result.
  bool commitCandidateResult(Context&);
  /// Runs the front, finds out what has changed and takes the decoder back so far.
  bool runCandidateDecoder(Context&, TaskRunner*, RunParams*);
  /// After a run that has not finished: the next one reuses nothing.
  void forgetSnapshots();

  std::span<const WordSpan> words() const { return words_; }
  const DecoderWorkspace& currentWorkspace() const { return *currentWorkspace_; }

  // ---- the questions that take more than handing on ----

  bool prepareCandidateSegment(Context&, i32 position, i32 span, u8 costsOnly, LinguisticGraph* labelFilter);
  bool isLabelOffered(Context&, const PathStep*) const;
  bool candidateLabelCost(Context&, PathStep*);
  bool positionCutAllowed(Context&, i32 position);
  bool wordBreakTransition(Context&, PathStep*);
  bool inWordTransition(Context&, PathStep*);
  template <f32 CandidateItem::*Value, auto FrontSlot>
  f32 cachedCandidateValue(Context&, i32 position, i32 hypothesis, Label);
  f32 firstCachedValueB(Context&, i32 position, i32 hypothesis);
  Label cachedCandidateLabel(Context&, i32 position, i32 hypothesis, u32 rank);
  Cost cachedCandidateCost(Context&, const LabelCostQuery*);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  /// A hypothesis of the prepared position.
  struct PositionEntry {
    bool hasSpan = false;                        ///< the one that was asked for
    const NodeCandidates* candidates = nullptr;  ///< null: the front answers
    std::span<Cost> costs, modelCosts;           ///< by label and by shape
  };
  struct MaskProxy;

  const FrontOperations::Statics& frontParts(Context& ctx) const { return statics<FrontOperations>(ctx); }
  bool captureLattice(Context&, HypothesisLattice&);
  bool mapUnchangedWords(Context&);
  bool rewindDecoder(Context&, i32 offset);

  bool extractCandidates(Context&);
  bool appendCandidates(Context&, const SnapshotHypothesis&);
  bool commitResult(Context&, HypothesisLattice&);
  bool commitWords(Context&, HypothesisLattice&, LabelHelper627& result);

  bool findEntries(Context&, i32 position, i32 span, u32 shapeCount);
  void fillCosts(const PositionEntry&, bool withExcluded);
  void fillLabelMask(Context&, CandidateModel&);
  const CandidateItem* itemOf(const NodeCandidates&, Label) const;
  /// The unchanged word that covers a position; 0: none.
  i32 wordAt(i32 position) const { return u32(position) < positionWord_.count() ? positionWord_[u32(position)] : 0; }

  Owned<DecoderWorkspace> previousWorkspace_, currentWorkspace_;
  bool frontHasRead_ = true;  ///< the front's candidates are those of a whole run
  Array<WordSpan> words_;
  Array<i32> positionWord_;

  Label labelAlphabetEnd_ = 0;  ///< the gap label; the other forms of apostrophe and quotation mark follow it
  Label labelApostrophe_ = LabelNone, labelQuote_ = LabelNone, labelHyphen_ = LabelNone, labelSoftHyphen_ = LabelNone;
  Label labelF0001_ = LabelNone;  ///< the enclosing symbol, which has no shape
  bool blockCrossWord_ = false;   ///< two unchanged words cannot become one
  Cost costLimits_[3] = {};       ///< for the three kinds of words outside the lexicon

  i32 preparedPosition_ = -1;
  Array<PositionEntry> entries_;
  Array<Cost> costStore_;  ///< what the entries' costs lie in
  Array<u8> labelMask_;    ///< the labels that some hypothesis of the prepared span may be
  Array<u8> graphMask_;    ///< the same as the decoder's graph is told it
};

}  // namespace tavorine
