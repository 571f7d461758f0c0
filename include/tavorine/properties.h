// The settings that a user reads and writes, each with its value type, range, default and meaning:
//
//   engine.set(recognizer, CandidateCountCProperty, u32(5));
//
// Setting one with a null value restores its default.
#pragma once

#include "tavorine/types.h"

namespace tavorine {

// ---- settings of a recognizer ----
// Those marked "before the first run" are refused once a recognizer has run. The others count from the next run on, but
// those marked "afresh" only for input after `clearInput(recognizer, false)`. Some let go of the last result at once:
// `PipelineFlag5`, `StrokeGapThreshold`, `Tolerance50` and `Flag4Inverted`.

/// u32, 1 to 20, default 2: how many readings of the whole text a result holds.
inline constexpr u32 CandidateCountCProperty = 0x012d0003;
/// u32, 1 to 20, default 2: how many alternatives it holds for each word.
inline constexpr u32 CandidateCountBProperty = 0x012d0002;
/// u32, 1 to 20, default 2: how many alternatives it holds for each character.
inline constexpr u32 CandidateCountAProperty = 0x012d0001;
/// u8 in steps of 17, default 68, before the first run: 0 is the fastest, 255 the most thorough. With the shipped
/// models more than 68 takes up to four times as long and reads no better.
inline constexpr u32 SpeedQualityProperty = 0x012c0000;
/// u8 in steps of 51, default 102, before the first run: how many characters may stay undecided.
inline constexpr u32 PrecisionStepProperty = 0x012c0001;
/// u32, 0 to 2, default 0, before any ink is read: which member of a model reads the ink. A `FullRecognizer` sets it
/// itself.
inline constexpr u32 InkModeProperty = 0x012d0000;
/// u8, default 0, not for a `FullRecognizer`. Not 0: the ink is one line, and no lines are looked for.
inline constexpr u32 AltPathProperty = 0x012e0000;
/// u8, default 0. Not 0: readings that differ only in case count as one.
inline constexpr u32 PipelineFlag4Property = 0x012d0004;
/// u8, default 0. Not 0: readings that differ only in variants of a letter count as one.
inline constexpr u32 PipelineFlag8Property = 0x012d0008;
/// u8, default 0. Not 0: strokes are cut into lines as they were written, and lines not assembled.
inline constexpr u32 PipelineFlag5Property = 0x012d0005;
/// u8, default 255 (off): the lower, the surer a character must be not to come out as U+FFFD. The model's alphabet must
/// have that character; those of the shipped models do not.
inline constexpr u32 StrokeGapThresholdProperty = 0x012d0009;
/// u8, 0 (default), 50, 100 or 150: how readily a lexicon word may lack letters in the ink. Only for models with a
/// `LookaheadOption`, which the shipped ones lack.
inline constexpr u32 Tolerance50Property = 0x012d000a;
/// i32, 0 to 2, unset by default: the match mode of all lexicons, in place of their own. Set it before the first run;
/// later it takes hold for all when a lexicon is added. For `english.res`, which is a list of resources, it is the only
/// way.
inline constexpr u32 OptionalModeAProperty = 0x012d0006;
/// i32, 0 or 1, unset by default: the case mode of all lexicons, in place of their own.
inline constexpr u32 OptionalModeBProperty = 0x012d0007;
/// u8, default 0. Not 0: readings without lexicon and grammar are listed behind those with them. With `latin_words.res`
/// each run fails then.
inline constexpr u32 TwoPassProperty = 0x012d000b;
/// u8, default 0. Not 0: line breaks come out as spaces.
inline constexpr u32 Flag4InvertedProperty = 0x012d0064;
/// u8, default 0, afresh. Not 0: raw results, with labels as they were read and absolute costs.
inline constexpr u32 Option65Property = 0x012d0065;
/// u8, default 0: the kind of result that is handed out when none is named. With any but 0 the last word may be
/// unfinished: the one to show while somebody writes.
inline constexpr u32 Option66Property = 0x012d0066;
/// u8, default 0. Not 0: a pattern such as an address or a number may go on across a line break.
inline constexpr u32 Option67Property = 0x012d0067;
/// u8, default 0. Not 0: lines are fitted to the characters even where they are known already.
inline constexpr u32 Option68Property = 0x012d0068;
/// u8, default 0, afresh. Not 0: the width of word gaps is not estimated from the ink.
inline constexpr u32 Option69Property = 0x012d0069;
/// u8, default 0. Not 0: words are not joined across a hyphen at the end of a line. They only are where the model's
/// alphabet has U+00AD.
inline constexpr u32 Option6aProperty = 0x012d006a;
/// u32, 1 to 7, default 5, before any ink is read. It is kept for the host.
inline constexpr u32 LevelProperty = 0x000000c9;
/// i32[4], -1 (default) for the model's own, before the first run: options (bit 0: no pruning), the longest character
/// in positions, the positions that stay open, how far back a word may start.
inline constexpr u32 SteppingSettingProperty = 0x000000cf;
enum SteppingWord : u32 { StepOptions, StepSegmentSpan, StepSettleLag, StepWordSpan };
inline constexpr i32 StepOptionNoPruning = 1;
/// i32[5], default {0, 0, -1, -1, -1}, before the first run: a mode, which stays 0, an unused word, the positions that
/// stay open, the positions that the decoder may look back, the width of its beam.
inline constexpr u32 ListSettingProperty = 0x000000d0;
enum ListWord : u32 { ListMode, ListUnused, ListSettleLag, ListExtraWindow, ListBeamWidth };

// ---- every resource ----

/// A `CallerText`: its name, which `engine.resourceName` reads. Some names of languages and grammars bring rules of
/// their own.
inline constexpr u32 ResourceNameProperty = 0x01330000;
/// u32, default 0x01000000: a version word that is stored with it.
inline constexpr u32 ResourceWordProperty = 0x01330001;
/// u32, default 0: a word that is stored with it.
inline constexpr u32 ResourceGroupProperty = 0x0132ffff;

// ---- classifier resources ----

/// f32, set only: the weight of the costs of spacing in a model bundle or a segment classifier.
inline constexpr u32 ClassifierScaleProperty = 0x085f2e4a;

// ---- lexicons, grammars and class sequences ----
// Set them before the resource is added to a recognizer. A `ResourceList` such as `english.res` has none of them.

/// f32 above 0, default 1, refused while a recognizer has the resource: the factor of its costs.
inline constexpr u32 ResourceWeightProperty = 0x01390000;
/// f32, 0 to 1, default 0: the least share that it gets among the resources of a recognizer.
inline constexpr u32 UnitScaleAProperty = 0x01390001;
/// f32, 0 to 1, default 1: the largest such share.
inline constexpr u32 UnitScaleBProperty = 0x01390003;
/// u32, default 1. 0: words as they are listed; 1: also capitalised and in capitals; 2: in any case.
inline constexpr u32 MatchModeProperty = 0x01390004;
/// u8, default 1 when set with null: whether the match mode is 0.
inline constexpr u32 ExactMatchProperty = 0x01390002;
/// u32, default 0. 1: a letter also matches its variants, such as those with an accent.
inline constexpr u32 CaseModeProperty = 0x01390005;

// ---- lexicons ----

/// u32, read only.
inline constexpr u32 WordCountProperty = 0x013b0000;
/// u32, read only: in labels.
inline constexpr u32 LongestWordProperty = 0x013b0001;

// ---- grammars ----

/// f32, default 1: the factor of the weights in its expressions.
inline constexpr u32 AutomatonWeightProperty = 0x0138ffff;
/// u8, default 0, until it is compiled. Not 0: the automaton stays as it was constructed.
inline constexpr u32 SkipDeterminizeProperty = 0x0138fffe;
/// u8, default 0, until it is compiled. Not 0: the automaton is not made minimal.
inline constexpr u32 SkipMinimizeProperty = 0x0138fffd;

}  // namespace tavorine
