// The records through which decoders, recognizers and models ask each other.
#pragma once

#include "families/labels.h"
#include "tavorine/source_range.h"

namespace tavorine {

struct CharacterRecognizer;

/// How many labels a recognizer lists for a segment, the best first.
inline constexpr u32 RankCount = 20;

/// Going from labels already read to the next one. The decoder fills it, the recognizer hands it on, and whoever knows
/// a cost adds it to `*cost`. "Previous" is the last label with ink of its own, "previous start" the hypothesis that
/// ends right before this one starts.
struct PathStep {
  i32 position;                    ///< where the hypothesis of the new label ends
  i32 previousPosition;            ///< where the previous label was read; for Enclose the start key of the enclosed run
  i32 previousStartPosition;       ///< where the hypothesis directly before ends: position - span - 1
  u16 hypothesis;                  ///< index at `position`
  u16 previousHypothesis;          ///< index at `previousPosition`
  u16 previousStartHypothesis;     ///< index at `previousStartPosition`, 65535 at the start
  i8 currentClass, previousClass;  ///< shape of the label and of the previous one
  u32 column, row;                 ///< their LabelCategory
  StepKind kind;
  CharacterRecognizer* recognizer;  ///< who answers
  i32 span;                         ///< length index of the hypothesis: it covers span + 1 positions
  Label label, previousLabel;
  Cost* cost;          ///< the sum that answers add to
  Cost bound;          ///< always CostImpossible
  u8 skipCount;        ///< letters of the graph's path that the ink leaves out
  u8 costsOnly;        ///< 1: plain search without a graph
  u8 lineBreakJoined;  ///< answer: the word goes on across a line break
  u8 labelsOutside;    ///< answer: the words part without a space
  SearchGroupKind groupKind;
};
static_assert(sizeof(void*) != 4 || sizeof(PathStep) == 60);

/// What one label costs on one hypothesis.
struct LabelCostQuery {
  static constexpr u16 ByLabel = 65535;  ///< as a rank: look the label up

  CharacterRecognizer* recognizer;
  i32 position;
  u16 hypothesis;
  u16 rank;       ///< in the candidate list, or `ByLabel`
  Label label;    ///< N: the gap label
  i8 classIndex;  ///< its shape; -1: no shape cost
  u8 rankLimit;   ///< 1: ranks from 20 on are impossible
};
static_assert(sizeof(void*) != 4 || sizeof(LabelCostQuery) == 16);

/// One entry of the keys that make up a label's ink. Flags: 1 ink that the path leaves out, 2 it is struck out,
/// 4 retraced ink.
struct SegmentEntry {
  u64 key;
  u8 flags;
  u8 reserved[7];
};
static_assert(sizeof(SegmentEntry) == 16);

/// The argument of a recognition step that a task runner drives; limit -1 means everything.
struct RunParams {
  i32 limit;
  i32 offset;
  u8* done;
};

}  // namespace tavorine
