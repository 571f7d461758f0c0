// RecognizerA, the full recognizer: ink and typed text in any mix, with up to three classifier resources. A composite
// classifier holds them and picks one by the host's mode; when that is a model bundle, a recognizer front reads in its
// place. Ink that is added after a run over the front is read through a decoder port, which reuses the last result.
#pragma once

#include "families/recognizer_attachment.h"
#include "recognizer/recognizer_with_parts.h"
#include "recognizer/typed_member_list.h"

namespace tavorine {

class RecognizerA final : public RecognizerWithParts {
 public:
  static constexpr u32 typeId = TypeId::FullRecognizer;
  static constexpr u32 inputId = HostMixedInputId;

  bool init(Context&);
  void destroy(Context&);
  bool findProperty(Context&, u32 id, const PropertyRecord** record, void** owner);

  bool resetRecognizerInput(Context&, i32 keep);
  bool addResource(Context&, Object*);
  bool removeResource(Context&, Object*);

  bool run(Context&, Progress, void* user);
  IterableResult* result(Context& ctx) { return resultOfKind(ctx, pipeline_->option66); }
  IterableResult* resultOfKind(Context&, u8 kind);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  bool addAttachment(Context&, Object*);
  bool dropAttachment(Context&);
  using Hook = i32 (*RecognizerAttachment::*)(Context&, Object*, RecognitionPipeline*);
  bool tellAttachment(Context&, Hook);

  bool runWithReuse(Context&, Progress, void* user);
  void dropDecoderPort(Context&);
  bool prepareParts(Context&, bool hasComposite, bool hasDecoder);
  bool useMember(Context&, TypedMemberList&, bool isCurrent);

  Part<TypedMemberList> compositeMembers_, frontMembers_;
  u32 lastCompositeMode_ = 0;
  /// The recognizer that the decoder was given. Null after a preparation that failed halfway.
  const CharacterRecognizer* decodersReader_ = nullptr;
  Owned<Object> decoderPort_;
  Object* attachment_ = nullptr;
  bool retainsAttachment_ = false;
};

}  // namespace tavorine
