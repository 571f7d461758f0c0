// What the recognizers for handwriting have in common: a list of resources, a port with the decoder, a pipeline that
// runs decoder and character recognizer, and on request an analyzer that looks at the ink on the way.
#pragma once

#include "families/result_provider.h"
#include "recognizer/recognizer_base.h"
#include "recognizer/recognizer_port.h"

namespace tavorine {

class RecognizerWithParts : public RecognizerBase {
 public:
  static constexpr u32 typeId = TypeId::RecognizerWithParts;

  bool init(Context&);
  void destroy(Context&);

  bool resetRecognizerInput(Context&, i32 keep);
  bool addResource(Context&, Object*);
  bool removeResource(Context&, Object*);
  u32 resourceCount(Context& ctx) { return owner_->count(ctx); }
  ResourceBase* resourceAt(Context& ctx, u32 index) { return owner_->get(ctx, index); }

  IterableResult* result(Context& ctx) { return pipeline_->getPipelineResult(ctx, pipeline_->option66); }
  IterableResult* resultOfKind(Context& ctx, u8 kind) { return pipeline_->getPipelineResult(ctx, kind); }

  static const Methods table;
  static const InterfaceEntry interfaces[];

 protected:
  /// Settings of the port and of the pipeline.
  bool findPartProperty(Context&, u32 id, const PropertyRecord** record, void** target);

  /// The host will hand the ink to this recognizer.
  bool makeCurrent(Context&, CharacterRecognizer*);
  /// All ink is to be read from its beginning.
  bool startAgain(Context&);
  /// Two passes are only for a front whose bundle reads ink and typed text.
  bool checkTwoPass(Context&);
  /// Fills the unset settings, hands the recognizer the ink that is new, and lets the analyzer in.
  bool takeInk(Context&);
  /// The recognizer front, when that is what reads the ink.
  CharacterRecognizer* front(Context&);
  /// Brings the analyzer back into the front that it has worked in: another recognizer may have had it since.
  bool enterProcessor(Context&);
  void leaveProcessor(Context&);

  Part<ResourceListOwner> owner_;
  Part<RecognizerPort> port_;
  Used<Object> analyzer_;
  CharacterRecognizer* analyzedFront_ = nullptr;  ///< in whose ink processor the analyzer works
  LightPart<RecognitionPipeline> pipeline_;
};

/// The method table of a recognizer that takes input objects of the type `T::inputId`.
template <class T>
constexpr RecognizerBase::Methods recognizerMethods() {
  return {
      .object = objectMethods<T>(),
      .acceptsHostObject = [](Context& ctx, RecognizerBase*, Object* input) -> i32 {
        return ctx.isInstanceOf(input, T::inputId);
      },
      .recognizerClass = [](Context& ctx, RecognizerBase*) { return ctx.classOf(CharacterRecognizer::familyId); },
      .resetRecognizerInput = slotOf<T, &T::resetRecognizerInput>,
      .addResource = slotOf<T, &T::addResource>,
      .removeResource = slotOf<T, &T::removeResource>,
      .resourceCount = slotOf<T, &T::resourceCount>,
      .resourceAt = slotOf<T, &T::resourceAt>,
  };
}

template <class T>
inline constexpr SingleRunInterface recognizerRun = {.run = slot<&T::run>};
template <class T>
inline constexpr ResultProvider recognizerResults = {
    .result = slotOf<T, &T::result>,
    .resultOfKind = slotOf<T, &T::resultOfKind>,
    .run = slot<&T::run>,
};

}  // namespace tavorine
