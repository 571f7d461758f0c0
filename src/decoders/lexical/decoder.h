// LexicalDecoder: finds the cheapest reading of the input that the lexicons and grammars accept.
//
// It is a beam search in step with the input (a one-pass Viterbi search over a lexical tree). A hypothesis is a state
// of the graphs, the last letter with its ink, and the cost of the best way there. For each position in turn:
//
//   cost(position, state') = min over segments that end there, hypotheses before them and arcs state -> state' of
//                            cost(before, state) + arc + boundary + context + label on ink
//
// A word that ends gains what its frequency is worth, and the next one begins at the start of the graphs.
//
// What is pruned: of each position only the best `beam width` hypotheses within words, and as many word ends, go on. So
// the work for a position is at most spans x beam width x arcs of a state, however many words there are. Paths that
// meet in a state are merged; the best few different texts and words stay as the hypothesis's alternatives.
//
// Settling: only the newest positions are stored. Every so often the paths that may still win are copied into back
// pointers, a few for each position, and everything else about older positions is forgotten. Results are read from
// those.
//
//   decoder.cpp, run.cpp      resources and language; the loop over the positions, and going back
//   search.h                  the parts of a search and its steps, a file for each, in this order:
//                             segment_expansion, word_start, free_readings, position_commit, word_ends, settling
//   results.cpp, label_chain  texts, words and labels from the back pointers
//
// docs/search.md has an example and the terms.
#pragma once

#include "core/task_runner.h"
#include "decoders/lexical/search.h"
#include "families/recognition_decoder.h"

namespace tavorine {

class LexicalDecoder final : public RecognitionDecoder {
 public:
  static constexpr u32 typeId = TypeId::LexicalDecoder;
  static constexpr f32 taskWeight = 200;
  static constexpr i32 MostPositions = 10000;

  LexicalDecoder() : RecognitionDecoder{} {}
  bool init(Context&) { return true; }

  u32 memoryFootprint(Context&) { return 0; }
  bool attachRecognizer(Context&, CharacterRecognizer*);
  /// Not 0: how frequent words are, and their classes, do not count.
  void setOptionFlag(Context&, u8 flag) { ignoresWordScores_ = flag != 0; }

  bool addResource(Context&, LabeledResource*);
  void removeResource(Context&, i32 index);
  i32 resourceCount(Context& ctx) { return search_.graphs.resourceCount(ctx); }
  LabeledResource* resourceAt(Context& ctx, i32 index) { return search_.graphs.resourceAt(ctx, index); }
  Object* getLexicalDecoderItem(Context&, i32 index);
  bool setLanguage(Context&, SimpleResource317*);
  SimpleResource317* getLanguage(Context&) { return language_; }
  bool labelMask(Context&, u8* mask);

  bool prepare(Context&);
  void reset(Context&, i32 keep);
  void setPositionCount(Context&, i32 count, i32 end, i32 firstStored);
  bool run(Context& ctx) { return decode(ctx, nullptr, -1); }
  bool runWithLimit(Context& ctx, i32 limit) { return decode(ctx, nullptr, limit); }
  /// Decodes positions up to `limit`, -1 for all there are. Null: no progress is reported.
  bool decode(Context&, TaskRunner*, i32 limit);
  i32 positionCount(Context&) { return positionCount_; }

  /// A `kind` other than 0 also admits texts whose last word is not complete.
  bool buildResult(Context&, LabelHelper627*, u8 fresh, u8 kind);
  bool expandResultItem(Context&, LabelHelper627*, WordPositionNode*);
  bool fillItemCandidates(Context&, LabelHelper627*, LabelNode*);

  /// For each position, the earliest one that its hypotheses still depend on. It is kept only for a CandidateDecoder,
  /// and stays over a reset until the position is decoded again.
  std::span<const i32> candidateReach() const { return candidateReach_; }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  // decoder.cpp
  ClassifierResource* beginQuestions(Context&);
  bool prepareGraphStack(Context&);
  void closeSearch(Context&);
  u32 groupFlags() const;
  i32 longestClassedWord() const;

  // run.cpp
  bool prepareRun(Context&, ClassifierResource&, i32 limit);
  bool startSearch(Context&, ClassifierResource&, i32 longestSpan);
  bool decodePosition(Context&, i32 position, i32 limit);
  bool endsLine(Context&, i32 position, i32 limit);
  void renormalise(i32 position);
  i32 findReach(Context&, i32 position);
  void forgetPositions();
  void goBack(Context&, i32 count);

  Search search_;
  i32 positionCount_ = 0;        ///< positions decoded
  bool settlingFailed_ = false;  ///< where that could not be told; the next run tells it
  Array<i32> candidateReach_;

  SimpleResource317* language_ = nullptr;
  bool separatesWords_ = false;
  bool ignoresWordScores_ = false;
  const HostAlphabet* boundAlphabet_ = nullptr;  ///< that the graphs were bound to, and how many labels it had then
  u32 boundLabelCount_ = 0;
};

}  // namespace tavorine
