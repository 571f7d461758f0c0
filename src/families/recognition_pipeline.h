// Joins one recognizer and one decoder for a run, keeps the settings that both read, and holds the last result. Its
// owner embeds it; recognizer and decoder reach it through their `pipeline` field.
#pragma once

#include "core/object/light_object.h"
#include "families/character_recognizer.h"
#include "families/recognition_decoder.h"

namespace tavorine {

class IterableResult;

class RecognitionPipeline : public LightQueryObject {
 public:
  static const LightClassRecord record;

  enum Flag : u16 {
    InkModeMask = 0x3,            ///< the bound resource's getMemberMode
    AltPath = 0x8,                ///< the ink is one line: no line finding, groups without a class become lines
    LineBreaksOn = 0x10,          ///< line breaks are written as such, else as spaces
    AlternativeLevelMode = 0x40,  ///< use the resource's second set of level tables
    LogisticOutput = 0x80,        ///< output-stage networks run with logistic outputs
    PipelineBits = 0x700,         ///< handed to the candidate model
  };
  enum RunState : i32 { Finished = 0, Cancelled = 2 };
  static constexpr i32 Unset = -1;

  bool init(Context&, InitCursor&);
  ~RecognitionPipeline();
  const void* query(u32 id) const;

  // ---- parts ----

  /// Null detaches.
  void attachPipelineRecognizer(CharacterRecognizer*);
  void attachPipelineConsumer(RecognitionDecoder*);
  /// Lets the bound resource fill the settings that are unset.
  bool applyResourceDefaults(Context&);
  bool lacksParts() const { return !recognizer || !consumer; }

  // ---- run ----

  /// Runs recognizer and decoder in turn until the input is used up. Null: no progress is reported.
  bool runPipeline(Context&, Progress callback, void* user);
  /// False: the recognizer may still hold input, and must be reset again before it gets any more.
  bool resetPipelineInput(Context&, i32 keep);
  /// The result of the last run, built on first request for a kind. It stays the pipeline's.
  IterableResult* getPipelineResult(Context&, u8 kind);
  /// Must come before anything that the result reads from is changed, run or released: a result that somebody else
  /// still holds is given all its text, any other one is dropped. There is no result then until a run has finished.
  void letResultGo(Context&);
  /// The same, and the decoder forgets its search: nobody asks the recognizer any more about what it has read.
  void forgetReading(Context&);

  /// One of the three PipelineBits.
  bool pipelineBit(u32 index) const { return (flags & (0x100 << index)) != 0; }

  /// Labels as they were read, and absolute costs.
  bool wantsRawResults() const { return ownerFlag != 0 || option65 != 0; }

  // ---- settings and what recognizer and decoder tell each other ----

  u16 flags = 0;
  u32 level = 0;
  u8 pipelineFlag4 = 0, pipelineFlag8 = 0;  ///< labels that differ only in case, or in one ring, are one alternative
  u16 candidateCountA = 0, candidateCountB = 0, candidateCountC = 0;  ///< labels, words and texts in a result
  u8 speedQuality = 0, precisionStep = 0;                             ///< rows of the resource's level tables
  i32 steppingSetting[4] = {};                                        ///< by SteppingWord
  i32 pipelineTuningWord = 0;                                         ///< classes kept after preselection
  i32 listSetting[5] = {};                                            ///< by ListWord
  CharacterRecognizer* recognizer = nullptr;
  i32 segmentSpan = 0;  ///< longest segment in positions
  i32 settleLag = 0;    ///< positions that stay open behind the newest one
  i32 wordSpan = 0;     ///< how far back a word may start when a gap is tried
  RecognitionDecoder* consumer = nullptr;
  i32 extraWindow = 0;  ///< positions whose data the decoder may still ask for
  u8 ownerFlag = 0;
  IterableResult* result = nullptr;
  u8 resultCurrent = 0;  ///< 1 while no run has finished since the result was made or let go
  i32 runState = Finished;
  u32 candidateTableSelector = 0;
  u8 pipelineFlag5 = 0;  ///< 0: the second segmenter cuts and orders the strokes
  u8 strokeGapThreshold = 0, tolerance50 = 0;
  i32 optionalModeA = Unset, optionalModeB = Unset;  ///< MatchMode, CaseMode for all lexicons
  u8 option65 = 0, option66 = 0, option67 = 0, option68 = 0, option69 = 0, option6a = 0;

 private:
  Context* ctx_ = nullptr;
};

/// What the query gives for id 4: the settings as property records that act on the pipeline.
struct PipelineProperties {
  static constexpr u32 queryId = 4;
  u32 (*count)(Context&, const RecognitionPipeline*);
  const PropertyRecord* (*records)(Context&, const RecognitionPipeline*);
};

/// For the property lookup of a pipeline's owner.
bool findPipelineProperty(u32 id, RecognitionPipeline&, const PropertyRecord** record, void** target);

}  // namespace tavorine
