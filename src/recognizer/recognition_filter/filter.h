// `InkFilter585`: reads the ink a first time, with a model bundle of its own, and leaves a `SegmentResult` for each
// character. The filters behind it can then level lines and measure gaps by what the characters are. Its ranges name
// points by number, so a filter that smooths belongs before it or behind those that read them.
//
//   filter.cpp           which strokes are read together, and the progress
//   stroke_reader.h      the recognizer inside
//   segment_results.h    how results are made and copied
#pragma once

#include "core/task_runner.h"
#include "recognizer/recognition_filter/stroke_reader.h"
#include "resources/model_bundle.h"

namespace tavorine {

/// What it names becomes the filter's own.
struct RecognitionFilterBlock {
  CompositeParameterBlock bundle;
  HostAlphabet* symbolSet;  ///< of that bundle; later filters take its labels for the outer bundle's
  f32 scoreExponent = 1;    ///< for the score of each character's first label
};
static_assert(sizeof(void*) != 4 || sizeof(RecognitionFilterBlock) == 360);

class InkFilter585 final : public InkFilter {
 public:
  static constexpr u32 typeId = TypeId::SegmentRecognitionFilter;
  static constexpr u32 wrongBlockError = ErrorInvalidArgument;
  using Parameters = RecognitionFilterBlock;

  bool init(Context&) { return true; }
  /// The copy shares the bundle.
  bool init(Context&, const InkFilter585& source);
  bool init(Context&, const Parameters*);
  /// Around a bundle that exists already.
  bool init(Context&, CompositeClassifierResource& bundle, f32 scoreExponent);

  bool reset(Context&, i32) { return true; }
  bool apply(Context& ctx, ProcessedInk& ink) { return run(ctx, nullptr, ink); }
  bool run(Context&, TaskRunner*, ProcessedInk&);

  CompositeClassifierResource* bundle() const { return bundle_.get(); }
  bool setSpeedQuality(Context&, const u8* value);

  static constexpr u32 formatVersion = 256;
  template <class Form>
  bool storedForm(Form&);

  static const Methods table;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  static constexpr u8 UsualSpeedQuality = 68;

  bool recognizeSegment(Context&, TaskRunner*, ProcessedInk&, InkSegment&);

  f32 scoreExponent_ = 1;
  u8 speedQuality_ = UsualSpeedQuality;
  Used<CompositeClassifierResource> bundle_;
  StrokeReader reader_;  ///< borrows from the bundle
  Array<u16> fedStrokes_;
};

}  // namespace tavorine
