// The part of a recognizer that holds its lexicons, grammars and language, and the decoder that searches with them:
// the plain one without lexicons, else the lexical one, or both in turn when the host asks for two passes.
#pragma once

#include "families/recognition_pipeline.h"
#include "linguistic/language_resource.h"
#include "recognizer/resource_list_owner.h"

namespace tavorine {

/// Where a decoder holds a resource; -1 when it does not, or when there is no decoder.
i32 indexInDecoder(Context&, RecognitionDecoder*, const LabeledResource*);

class RecognizerPort final : public Object {
 public:
  static constexpr u32 typeId = TypeId::RecognizerPort;

  bool init(Context&) { return true; }

  // ---- resources ----

  bool acceptsResource(Context&, ResourceBase*, ResourceListOwner*);
  bool attachResource(Context&, ResourceBase*, ResourceListOwner*);
  void detachResource(Context&, ResourceBase*, ResourceListOwner*);
  std::span<LabeledResource* const> linguisticResources() const { return linguisticResources_; }

  // ---- the decoder ----

  /// Whether the decoder can run as it is.
  bool isDecoderCurrent(Context&);
  /// Makes the decoder that fits the resources, gives it the pipeline's recognizer and attaches it to the pipeline.
  bool prepareDecoder(Context&, RecognitionPipeline&);
  /// Null before it was prepared.
  RecognitionDecoder* decoder() const { return decoder_.get(); }
  /// The next preparation makes a new one.
  void releaseDecoder(Context&);

  bool getTwoPass(Context&, u8* value);
  bool setTwoPass(Context&, const u8* value);
  bool twoPass() const { return twoPass_ != 0; }

  struct Statics {
    i32 (*isDecoderCurrent)(Context&, RecognizerPort*);
    i32 (*prepareDecoder)(Context&, RecognizerPort*, RecognitionPipeline*);
  };
  static const Statics statics;
  static const InterfaceEntry interfaces[];
  static const PropertyRecord properties[];

 private:
  void letResultGo(Context&);
  void useLanguage(Context&, SimpleResource317*);

  Array<LabeledResource*> linguisticResources_;
  SimpleResource317* languageResource_ = nullptr;
  Owned<RecognitionDecoder> decoder_;
  u8 twoPass_ = 0;
};

}  // namespace tavorine
