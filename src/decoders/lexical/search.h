// The parts of a lexical search, and the steps that work on them. decoder.h tells the idea and the order of the steps.
#pragma once

#include "decoders/lexical/active_list.h"
#include "decoders/lexical/back_pointers.h"
#include "decoders/lexical/graph_stack.h"
#include "decoders/lexical/position_store.h"
#include "decoders/lexical/step.h"

namespace tavorine {

/// What graphs, model and settings say about a search. It is read when the search starts, and holds to its end.
struct SearchRules {
  u32 groupFlags = 0;              ///< SearchGroupFlag of all groups together
  bool usesWordScores = false;     ///< frequent words cost less
  bool usesWordClasses = false;    ///< and that depends on the words before
  bool scoresLoneLetters = false;  ///< also a first word of one letter
  i32 longestClassedWord = 0;      ///< in positions
  /// One gap may follow any label, free readings are kept, and the private labels part words.
  bool isSegmentModel = false;
  u32 textCount = 0, labelCount = 0;  ///< candidates in a result

  bool wordsStartAnywhere() const { return (groupFlags & GroupStartsAnywhere) != 0; }
};

/// The best word end that a label on one hypothesis can follow.
struct WordStart {
  u16 hypothesis;
  i8 slot;
  bool partsWithoutSpace;
  Label label;
  u16 parentIndex;
  Cost score;
  LabelPathNode* path;
};

/// Where the word starts lie that were found for a label. They serve all that ask the same about their links.
struct KnownStarts {
  u64 question;
  u32 first, count;
};

/// A label of a step that is being settled.
struct StepLabel {
  Label label;
  InkRole role;
  u32 segment;
};

struct Search {
  CharacterRecognizer* recognizer = nullptr;
  bool hasLanguage = false;  ///< without one the input is a single word
  i32 gapReach = 0;          ///< positions from a letter within which ink without a label may follow it
  SearchRules rules;
  SearchLabels labels;
  GraphStack graphs;

  ActiveList active;
  PositionStore store;
  BackPointers backPointers;

  // Memory that the steps use again and again.
  SegmentAnswers answers;
  Array<const GraphArc*> readableArcs;
  Array<WordStart> wordStarts;
  Array<KnownStarts> knownStarts;
  Array<StepLabel> stepLabels;
  Array<SegmentEntry> stepSegments;
  Array<SortKey<3>> wordOrder;
  KeySorter<3> wordSorter;

  const StoreShape& shape() const { return store.shape(); }
  /// A hypothesis's class within a word, where categories do not count.
  LabelClass shapeOf(i8 slot) const { return {labels.classOf(slot).shape, 0}; }
  /// Not so for what is merely shaped like a word, or like an e-mail address.
  bool isKnownWord(const SearchHypothesis& word) const {
    using enum SearchGroupKind;
    const SearchGroupKind kind = graphs.group(word.group()).kind();
    return kind != OutOfLexiconLower && kind != OutOfLexiconUpper && kind != OutOfLexiconAny && kind != Email;
  }
  /// Fills `readableArcs` for a state that follows ink, on the step's segments. False: failed.
  bool findReadableArcs(Context& ctx, PathStep& step, GraphState state, u8 skipCount) {
    std::span<const GraphArc> arcs;
    return graphs.findArcs(ctx, state, skipCount, step.position, step.span, arcs) &&
           answers.pickReadable(ctx, step, arcs, readableArcs);
  }
  /// Whether ink without a label may follow, as a flag of the state.
  u32 gapFlagOf(Label label) const { return !rules.isSegmentModel && labels.takesGap(label) ? u32{LabelAccepted} : 0; }
};

// All give false when there is no memory, or a graph or the recognizer fails.

/// segment_expansion.cpp: makes hypotheses from the segments of one span.
bool expandSegments(Context&, Search&, i32 position, i32 span, bool endsLine);
/// word_start.cpp: the part of that which begins words.
bool startWords(Context&, Search&, i32 position, i32 span);
/// The first hypothesis of a word, with what the arc says and what was read at the step. The word's first label is
/// that of the step.
SearchHypothesis firstOfWord(Context&, const Search&, const GraphArc&, const ScoredStep&, i8 slot);
/// free_readings.cpp: the part of that which asks no graph.
void extendFreeReadings(Context&, Search&, i32 position, i32 span);

/// position_commit.cpp: stores the best of the active hypotheses.
void commitPosition(Context&, Search&, i32 position);
/// What the first step of a word would cost after each word end that it could have followed.
class FirstStep {
 public:
  /// `first` is the word's first hypothesis, and lies at this position.
  FirstStep(Context&, Search&, const SearchHypothesis& first, i32 position);
  /// `score` and the step but for its label's own cost; CostImpossible when it cannot follow that word.
  Cost after(const SearchHypothesis& wordEnd, Cost score);

 private:
  Context& ctx_;
  const SearchLabels& labels_;
  ScoredStep step_;
  bool mayFollow_ = true;  ///< the hypothesis that the step follows at present
};

/// word_ends.cpp: ends the words of the stored hypotheses where that is possible, and stores the best of those too.
bool endWords(Context&, Search&, i32 position);

/// settling.cpp: settles all positions up to this one. After a failure none of them is.
bool settlePositions(Context&, Search&, i32 last);
/// Takes the settling back from the start of a batch on. The positions up to `end` stay as they were before it.
void unsettleFrom(Search&, i32 batchStart, i32 end);
/// step_labels.cpp: writes the back pointers of one alternative of a stored hypothesis. `record` has what settling
/// knows: cost, position, predecessor, and the marks for the last of them.
bool writeStep(Context&, Search&, const SearchHypothesis&, PathAlternative&, BackPointer record);

}  // namespace tavorine
