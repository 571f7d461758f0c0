// The recognizer inside the recognition filter: a front over the filter's own bundle, the plain decoder, and a pipeline
// that joins them. It reads some strokes of an ink as one line and tells the characters of the best reading.
#pragma once

#include "ink/processor/processed_ink.h"
#include "recognizer/recognizer_port.h"
#include "recognizer/typed_member_list.h"
#include "results/store/label_store.h"

namespace tavorine {

class StrokeReader {
 public:
  /// Before each run of the filter. The parts are built at the first call; the bundle must outlive them, and the speed
  /// counts only then.
  bool prepare(Context&, ClassifierResource& bundle, u8 speedQuality, u32 inputFlags);
  /// Lets the parts go, and with them the bundle.
  void release();
  /// The shapes of its labels. Not null once it is prepared.
  const ClassModel* classModel(Context& ctx) { return front().getLabelClasses(ctx); }

  /// Reads the strokes that `fed` names.
  bool read(Context&, const WideSequenceList& ink, std::span<const u16> fed, Progress, void* user);
  /// One result for each character that was read in these strokes; spaces have none.
  bool appendResults(Context&, ProcessedInk&, std::span<const u16> fed, f32 scoreExponent);

 private:
  bool build(Context&, ClassifierResource& bundle);
  bool connect(Context&, u8 speedQuality);
  bool findRanges(Context&, PackedLabelKey, const WideSequenceList& ink, std::span<const u16> fed, Array<ResultItem>&);

  CharacterRecognizer& front() { return *members_->member(); }

  // They end in the reverse order: the pipeline first.
  Part<TypedMemberList> members_;
  Part<RecognizerPort> port_;
  LightPart<RecognitionPipeline> pipeline_;
  Array<ResultItem> frontRanges_;
};

}  // namespace tavorine
