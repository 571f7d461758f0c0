// The recognizer for typed text: it tells whether a text can be read with the resources that the host added, such as
// a lexicon's words or only the labels that a filter leaves. Nothing of a text is kept from one call to the next.
#pragma once

#include "classifiers/typed_text_classifier.h"
#include "recognizer/recognizer_port.h"

namespace tavorine {

class RecognizerHost final : public SharedObject {
 public:
  static constexpr u32 typeId = TypeId::TextRecognizer;

  bool init(Context&);

  /// Whether a UTF-8 text can be read: 1 or 0, and -1 after a failure.
  i32 recognizeTypedText(Context&, const void* text, u32 length);

  // ---- what the host adds ----

  bool add(Context& ctx, Object* resource) { return mayBeAdded(ctx, resource) && owner_->add(ctx, resource); }
  bool remove(Context& ctx, Object* resource) { return owner_->remove(ctx, resource); }
  u32 count(Context& ctx) { return owner_->count(ctx); }
  ResourceBase* get(Context& ctx, u32 index) { return owner_->get(ctx, index); }

  // ---- the classifier's share of it: one classifier resource and one label filter, the newest ----

  bool acceptsResource(Context&, ResourceBase*, ResourceListOwner*);
  bool attachResource(Context&, ResourceBase*, ResourceListOwner*);
  void detachResource(Context&, ResourceBase*, ResourceListOwner*);

  struct Statics {
    i32 (*recognizeTypedText)(Context&, RecognizerHost*, const void* text, u32 length);
  };
  static const Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  /// The text that the classifier has.
  i32 readText(Context&);

  LightPart<RecognitionPipeline> pipeline_;
  Owned<TypedTextClassifier> classifier_;
  Part<RecognizerPort> port_;
  Part<ResourceListOwner> owner_;
};

}  // namespace tavorine
