// TwoPassDecoder: reads the input once under the lexicons and grammars and once without, so that a result also offers
// what was written when that is in none of them. The lexical pass's texts and words come first.
#pragma once

#include "decoders/lexical/decoder.h"
#include "decoders/plain/decoder.h"

namespace tavorine {

class TwoPassDecoder final : public RecognitionDecoder {
 public:
  static constexpr u32 typeId = TypeId::TwoPassDecoder;

  TwoPassDecoder() : RecognitionDecoder{} {}
  bool init(Context&);

  u32 memoryFootprint(Context&);
  bool attachRecognizer(Context&, CharacterRecognizer*);
  bool prepare(Context&);
  void reset(Context&, i32 keep);
  bool buildResult(Context&, LabelHelper627*, u8 fresh, u8 kind);
  bool expandResultItem(Context&, LabelHelper627*, WordPositionNode*);
  bool fillItemCandidates(Context&, LabelHelper627*, LabelNode*);

  // It runs only as a task, which is the two passes one after the other.
  f32 weight(Context&) { return LexicalDecoder::taskWeight + PlainDecoder::taskWeight; }
  bool begin(Context&, TaskRunner*);
  bool decode(Context&, TaskRunner*, void* limit);

  static const Methods table;
  static const InterfaceEntry interfaces[];

 private:
  void sharePipeline() { lexical_->pipeline = plain_->pipeline = pipeline; }

  CharacterRecognizer* recognizer_ = nullptr;
  Owned<LexicalDecoder> lexical_;
  Owned<PlainDecoder> plain_;
  i32 lexicalTextCount_ = 0;  ///< in the last result

  /// The operation of the lexical pass, which alone knows of resources and language.
  template <auto Operation, class Own = TwoPassDecoder>
  static constexpr auto ofLexicalPass = [](Context& ctx, RecognitionDecoder* self, auto... arguments) {
    RecognitionDecoder& lexical = *static_cast<Own*>(self)->lexical_;
    return (lexical.methods().*Operation)(ctx, &lexical, arguments...);
  };
};

}  // namespace tavorine
