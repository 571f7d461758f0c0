// DecoderPort switches a pipeline over a recognizer front to reading with reuse, for as long as it lives. It puts a
// candidate decoder in the front's place and gathers the recognizer's input. Each run hands all of it to the front
// again, since new ink can change the lines and the order of what came before.
#pragma once

#include "recognizer/reuse/candidate_decoder.h"

namespace tavorine {

class IterableResult;

class DecoderPort final : public Object {
 public:
  static constexpr u32 typeId = TypeId::DecoderPort;
  using Parameters = DecoderPortBlock;

  bool init(Context&, const Parameters&);
  void destroy(Context&);
  bool findProperty(Context&, u32, const PropertyRecord**, void**) { return false; }

  bool runDecoderPort(Context&, Progress, void* user);
  IterableResult* portResult(Context&);
  IterableResult* portResultOfKind(Context&, u8 kind);

  bool attachPortObject(Context&, HostRecognizerRoot*);
  void detachPortObject(Context&, HostRecognizerRoot*);
  CharacterRecognizer* portRecognizer(Context&);

  static const DecoderPortOperations::Statics statics;
  static const InterfaceEntry interfaces[];

 private:
  void useRecognizer(Context&, CharacterRecognizer*);
  bool feedFrontAnew(Context&);

  Owned<HostInputRecorder> hostObject_;
  RecognitionPipeline* pipeline_ = nullptr;
  Owned<CandidateDecoder> candidateDecoder_;
};

}  // namespace tavorine
