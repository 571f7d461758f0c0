// Whatever searches the best label sequences over a recognizer's segments. A pipeline drives it as its consumer.
#pragma once

#include "core/object/class_kit.h"
#include "families/search_records.h"

namespace tavorine {

struct LabelHelper627;
struct LabelNode;
struct LabeledResource;
class RecognitionPipeline;
class SimpleResource317;
struct WordPositionNode;

struct RecognitionDecoder : Object {
  struct Methods {
    using Self = RecognitionDecoder;
    ObjectMethods object;
    u32 (*memoryFootprint)(Context&, Self*);                                         // 2
    i32 (*attachRecognizer)(Context&, Self*, CharacterRecognizer*);                  // 3
    void (*setOptionFlag)(Context&, Self*, u8);                                      // 4
    i32 (*addResource)(Context&, Self*, LabeledResource*);                           // 5 to 8 may be missing
    void (*removeResource)(Context&, Self*, i32 index);                              // 6
    i32 (*resourceCount)(Context&, Self*);                                           // 7
    LabeledResource* (*resourceAt)(Context&, Self*, i32 index);                      // 8
    i32 (*setLanguage)(Context&, Self*, SimpleResource317*);                         // 9
    SimpleResource317* (*getLanguage)(Context&, Self*);                              // 10
    i32 (*prepare)(Context&, Self*);                                                 // 11
    void (*reset)(Context&, Self*, i32 keep);                                        // 12
    void (*setPositionCount)(Context&, Self*, i32 count, i32 end, i32 firstStored);  // 13
    i32 (*run)(Context&, Self*);                                                     // 14
    i32 (*positionCount)(Context&, Self*);                                           // 15
    i32 (*buildResult)(Context&, Self*, LabelHelper627*, u8 fresh, u8 kind);         // 16
    i32 (*expandResultItem)(Context&, Self*, LabelHelper627*, WordPositionNode*);    // 17
    i32 (*fillItemCandidates)(Context&, Self*, LabelHelper627*, LabelNode*);         // 18
    void* unused19;
    i32 (*labelMask)(Context&, Self*, u8* mask);  // 20, may be missing
    void* unused21;
    i32 (*runWithLimit)(Context&, Self*, i32 limit);               // 22
    i32 (*settingChanged)(Context&, Self*, u32 propertyId);        // 23, may be missing
    Object* (*getLexicalDecoderItem)(Context&, Self*, i32 index);  // may be missing
  };

  static constexpr u32 familyId = TypeId::RecognitionDecoder;

  RecognitionPipeline* pipeline = nullptr;  ///< set by the pipeline that this is attached to

  const Methods& methods() const { return methodsOf(*this); }
  template <class Slot>
  bool has(Slot Methods::*slot) const {
    return methods().*slot != nullptr;
  }

  /// Bytes beside the object itself.
  u32 memoryFootprint(Context& ctx) { return methods().memoryFootprint(ctx, this); }
  bool attachRecognizer(Context& ctx, CharacterRecognizer* recognizer) {
    return methods().attachRecognizer(ctx, this, recognizer) != 0;
  }
  bool addResource(Context& ctx, LabeledResource* resource) { return methods().addResource(ctx, this, resource) != 0; }
  void removeResource(Context& ctx, i32 index) { methods().removeResource(ctx, this, index); }
  i32 resourceCount(Context& ctx) { return methods().resourceCount(ctx, this); }
  LabeledResource* resourceAt(Context& ctx, i32 index) { return methods().resourceAt(ctx, this, index); }
  bool setLanguage(Context& ctx, SimpleResource317* language) {
    return methods().setLanguage(ctx, this, language) != 0;
  }
  SimpleResource317* getLanguage(Context& ctx) { return methods().getLanguage(ctx, this); }
  /// Writes the pipeline's extraWindow.
  bool prepare(Context& ctx) { return methods().prepare(ctx, this) != 0; }
  /// Forgets the search; `keep` keeps storage.
  void reset(Context& ctx, i32 keep) { methods().reset(ctx, this, keep); }
  /// Told by the recognizer before each step: the first `count` positions stay as they are, those up to `end` are about
  /// to be read again, and data before `firstStored` is about to go.
  void setPositionCount(Context& ctx, i32 count, i32 end, i32 firstStored) {
    methods().setPositionCount(ctx, this, count, end, firstStored);
  }
  /// Decodes every available position.
  bool run(Context& ctx) { return methods().run(ctx, this) != 0; }
  i32 positionCount(Context& ctx) { return methods().positionCount(ctx, this); }
  bool buildResult(Context& ctx, LabelHelper627* store, u8 fresh, u8 kind) {
    return methods().buildResult(ctx, this, store, fresh, kind) != 0;
  }
  /// Completes a word position: words, items.
  bool expandResultItem(Context& ctx, LabelHelper627* store, WordPositionNode* position) {
    return methods().expandResultItem(ctx, this, store, position) != 0;
  }
  /// Completes a label position.
  bool fillItemCandidates(Context& ctx, LabelHelper627* store, LabelNode* node) {
    return methods().fillItemCandidates(ctx, this, store, node) != 0;
  }
  /// One byte per label, 1 = the graphs can use it. False: no opinion.
  bool labelMask(Context& ctx, u8* mask) { return methods().labelMask(ctx, this, mask) != 0; }
  bool runWithLimit(Context& ctx, i32 limit) { return methods().runWithLimit(ctx, this, limit) != 0; }
  bool settingChanged(Context& ctx, u32 propertyId) { return methods().settingChanged(ctx, this, propertyId) != 0; }
  /// The resource that a word of a result names: the language for -1, else that of this search group. Groups are not
  /// numbered as `resourceAt` counts. Null: there is none.
  Object* getLexicalDecoderItem(Context& ctx, i32 index) { return methods().getLexicalDecoderItem(ctx, this, index); }
};
static_assert(offsetof(RecognitionDecoder::Methods, settingChanged) == 23 * sizeof(void*));

}  // namespace tavorine
