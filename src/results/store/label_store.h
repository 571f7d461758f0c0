// The label store: everything that a recognition says. Decoders fill it, iterators read it. A store is filled only as
// far as the texts need it; the decoder adds the alternatives of a word or a label when somebody first looks there.
//
//   store
//    |- candidates      texts, the best first                  "farm house"        "form house"
//    |                  each chooses a word at its places        |    |    \        |    |    |
//    |- wordPositions   one for each stretch of ink           [0..7] [8..7] [8..17]  (the same three)
//    |                  the words that may stand there         farm   " "    house
//    |                                                         form          horse
//    |                  each word is a chain of keys            |
//    '- keyTree         a node for each segment               (0,0) (1,0) (2,0) (3,0)
//                       the labels that it may be               f  <- a  <- r  <- m
//                                                               t     o     v     n
#pragma once

#include "families/character_recognizer.h"
#include "families/recognition_decoder.h"
#include "results/store/text_candidate.h"

namespace tavorine {

class ResultIterator;

/// What questions for items and for ink ranges answer when all went well.
inline constexpr i32 RecordWritten = 8;

struct LabelHelper627 final : Object {
  static constexpr u32 typeId = TypeId::LabelStore;

  LabelHelper627() : Object{} {}
  bool init(Context&);

  CharacterRecognizer* recognizer = nullptr;  ///< who read the ink and who filled this; both set by the decoder
  RecognitionDecoder* decoder = nullptr;
  Owned<HostAlphabet> symbolSet;  ///< empty until the store is detached from the resource's alphabet
  LabelKeyTree keyTree;
  LabelHelper632 wordPositions;
  Array<ItemBoxHelper, GrowBySteps<10>> candidates;
  f32 score = -1;  ///< confidence in the first candidate; -1: none
  ResultItems items;
  u8 textLost = 0;  ///< there was no memory to take over all texts when the store was detached

  bool resetLabelStore(Context&);
  /// It stays there until another one is added.
  ItemBoxHelper* addCandidate(Context&);
  i32 candidateCount(Context&) const { return i32(candidates.count()); }
  ItemBoxHelper* candidateAt(Context&, i32 index);
  /// Items of an iterator's present part, or of the whole text without an iterator. -1: failed.
  i32 copyStoreItems(Context&, ResultIterator* labelIterator, CallerItemBuffer*);
  /// The same for the ink range; `source` is the recognizer that made the keys.
  i32 storeLabelRange(Context&, ResultIterator* labelIterator, CharacterRecognizer* source, KeyRange*);
  /// Takes over the texts of all labels from the alphabet that they index.
  bool detachStoreSymbols(Context&, const HostAlphabet* source);

  /// Have the decoder add what it knows about a place that is looked at for the first time.
  bool completeWordPosition(Context&, WordPositionNode&);
  bool completeLabelNode(Context&, LabelNode&);
  /// The same for every place, so that the decoder is not needed any longer.
  void completeAll(Context&);

  struct Statics {
    i32 (*resetLabelStore)(Context&, LabelHelper627*);
    ItemBoxHelper* (*addCandidate)(Context&, LabelHelper627*);
    i32 (*candidateCount)(Context&, LabelHelper627*);
    ItemBoxHelper* (*candidateAt)(Context&, LabelHelper627*, i32 index);
    i32 (*copyStoreItems)(Context&, LabelHelper627*, ResultIterator*, CallerItemBuffer*);
    i32 (*storeLabelRange)(Context&, LabelHelper627*, ResultIterator*, CharacterRecognizer*, KeyRange*);
    i32 (*detachStoreSymbols)(Context&, LabelHelper627*, const HostAlphabet*);
  };
  static const Statics statics;
};

}  // namespace tavorine
