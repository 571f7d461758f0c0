// What an ink analyzer finds, and the parameters that say how readily it does. Its functions are in api.h.
//
// It looks at one block of ink at a time, such as a line, and cuts it into groups. A group is plain writing, or it has
// marks: then it falls, in the order of writing, into what was marked, the marks, and what was written afterwards.
//
// A recognizer that it is added to leaves out what is struck out. That takes a model bundle, such as `latin_words.res`:
// with `latin.res` and `japanese.res` the analyzer finds nothing. Among words on a line set one parameter:
//
//   const auto* analyzers = engine.publicTable<AnalyzerParamApi>();
//   analyzers->setParameter(engine.handle(), analyzer.handle(), MarkedStrokesParameter, 0.2f);
#pragma once

#include "tavorine/types.h"

namespace tavorine {

/// The kinds of records. A block's record comes first, then those of its groups by their place. A group with marks has
/// them in the order MarkedGroup, Marks, MarkedStrokes, one for each mark, Correction; what has no strokes is left out.
enum AnalysisKind : i32 {
  HorizontalBlockKind = 0,
  PlainGroupKind = 1,
  MarkedGroupKind = 2,    ///< all strokes of a group with marks
  MarksKind = 3,          ///< all its marks
  MarkedStrokesKind = 4,  ///< what was written before them, and is struck out
  StrikeKind = 5,         ///< one line through the writing
  DoubleStrikeKind = 6,   ///< one of two parallel lines
  CrossKind = 7,          ///< one stroke of an X
  ScribbleKind = 8,       ///< a stroke that goes back and forth
  CorrectionKind = 9,     ///< what was written after the marks
  GuideCutKind = 10,      ///< two points between which a stroke passes from one ruled cell to another
  RetracedKind = 11,      ///< a character that was gone over again
  VerticalBlockKind = 12,
  LoneMarkKind = 31,  ///< a speck far from all other ink; it is not read
};

/// Each lies between 0 and 1. 0 switches off; the higher, the more is found. The first thirteen start at 0.5, the
/// others at 0. A parameter has the number of the kind that it bears on.
enum AnalysisParameter : u32 {
  // With one of these three, blocks and groups are reported even when no marks are looked for.
  HorizontalBlockParameter = 0,
  PlainGroupParameter = 1,
  VerticalBlockParameter = 12,
  // Marks are looked for only while all three are on.
  MarkedGroupParameter = 2,    ///< a factor of the next four
  MarksParameter = 3,          ///< another
  MarkedStrokesParameter = 4,  ///< how far beside itself a mark reaches. At 0.5 it may take the neighbours, too
  StrikeParameter = 5,         ///< at 0.5 many close underlines count, too; at 0.2 hardly any, but fewer strikes
  DoubleStrikeParameter = 6,
  CrossParameter = 7,
  ScribbleParameter = 8,
  CorrectionParameter = 9,  ///< how far from the struck writing a correction may stand
  GuideCutParameter = 10,
  RetracedParameter = 11,
  FirstSpareParameter = 13,  ///< these are kept and stored, and nothing reads them
  LastSpareParameter = 30,
  LoneMarkParameter = 31,
};
inline constexpr u32 AnalysisParameterCount = 32;

}  // namespace tavorine
