/*
 * Manages what the search stands on: the recognizer, the resources, the language and the stack of
 * graphs bound to them. `prepareGraphStack` binds the graphs again when they, the alphabet or its
 * number of labels have changed, and forgets the decoded positions, whose states belong to the old
 * binding. Resources are added or removed only after `closeSearch` has settled what is decoded
 * into back pointers, which do not need the graphs.
 */
#include "decoders/lexical/decoder.h"

#include "decoders/decoding.h"
#include "decoders/lexical/language.h"
#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"
#include "linguistic/language_resource.h"
#include "results/store/word.h"
#include "tavorine/properties.h"

namespace tavorine {

constinit const LexicalDecoder::Methods LexicalDecoder::table = [] {
  Methods methods = decoderMethods<LexicalDecoder>();
  methods.addResource = slot<&LexicalDecoder::addResource>;
  methods.removeResource = slot<&LexicalDecoder::removeResource>;
  methods.resourceCount = slot<&LexicalDecoder::resourceCount>;
  methods.resourceAt = slot<&LexicalDecoder::resourceAt>;
  methods.labelMask = slot<&LexicalDecoder::labelMask>;
  methods.getLexicalDecoderItem = slot<&LexicalDecoder::getLexicalDecoderItem>;
  return methods;
}();

constinit const InterfaceEntry LexicalDecoder::interfaces[] = {
    {WeightedTask::interfaceId, &decoderTask<LexicalDecoder>}, {}};

bool LexicalDecoder::attachRecognizer(Context& ctx, CharacterRecognizer* recognizer) {
  // What is decoded could only be settled by the recognizer that read it.
  if (recognizer != search_.recognizer) reset(ctx, 1);
  search_.recognizer = recognizer;
  // Done for the same recognizer too, so that the graphs are bound again before the next use.
  search_.graphs.markOutdated();
  return true;
}

// Either way the positions are forgotten and the graphs unbound. With `keep` other than 0 the
// memory stays for the next input; with 0 it is given back as well.
void LexicalDecoder::reset(Context& ctx, i32 keep) {
  forgetPositions();
  search_.graphs.unbind(ctx);
  if (keep) return;
  search_.graphs.release();
  search_.answers.release();
  search_.active.release();
  search_.store.release();
  search_.backPointers.release();
}

// ---- resources and language ----

/// Before the graphs change: what is decoded can still be read as a result then, but the next run begins anew.
void LexicalDecoder::closeSearch(Context& ctx) {
  if (search_.backPointers.settledCount() == positionCount_) return;
  // With 12 positions decoded and 8 settled, this settles up to position 11. If it fails,
  // everything is dropped, as unsettled positions could not be read once the graphs change.
  if (!beginQuestions(ctx) || !settlePositions(ctx, search_, positionCount_ - 1)) reset(ctx, 0);
}

bool LexicalDecoder::addResource(Context& ctx, LabeledResource* resource) {
  // Checked before the search is closed, so a refused call leaves the decoded positions as they
  // are.
  if (!pipeline || !resource) return ctx.fail(ErrorNotReady, this);
  closeSearch(ctx);
  const ClassifierResource* classifier = search_.recognizer ? search_.recognizer->getClassifierResource(ctx) : nullptr;
  return search_.graphs.add(ctx, *resource, classifier, *pipeline);
}

void LexicalDecoder::removeResource(Context& ctx, i32 index) {
  closeSearch(ctx);
  search_.graphs.remove(ctx, index);
}

Object* LexicalDecoder::getLexicalDecoderItem(Context& ctx, i32 index) {
  if (index == LabelHelper630::FromLanguage) return language_;
  return search_.graphs.resourceOfGroup(ctx, index);
}

bool LexicalDecoder::setLanguage(Context&, SimpleResource317* language) {
  if (language == language_) return true;
  language_ = language;
  separatesWords_ = language && separatesWords(*language);
  return true;
}

// ---- getting ready ----

ClassifierResource* LexicalDecoder::beginQuestions(Context& ctx) {
  // The qualified name reaches the function of the namespace; the bare one would find this method
  // again.
  ClassifierResource* resource = tavorine::beginQuestions(ctx, *this, search_.recognizer, EndPosition::Shown);
  if (resource) search_.labels.useClasses(search_.recognizer->getLabelClasses(ctx), separatesWords_);
  return resource;
}

bool LexicalDecoder::prepareGraphStack(Context& ctx) {
  ClassifierResource* resource = search_.recognizer ? search_.recognizer->getClassifierResource(ctx) : nullptr;
  if (!pipeline || !resource || !resource->labelSet) return ctx.fail(ErrorNotReady, this);
  const HostAlphabet* alphabet = resource->labelSet.get();
  const u32 labelCount = alphabet->labelCount(ctx);
  // The count is compared as well as the address, since an alphabet may gain labels while it stays
  // the same object.
  if (search_.graphs.isCurrent() && alphabet == boundAlphabet_ && labelCount == boundLabelCount_) return true;
  forgetPositions();  // their states and paths go
  boundAlphabet_ = alphabet;
  boundLabelCount_ = labelCount;
  return search_.graphs.bind(ctx, *search_.recognizer, *resource, *pipeline, language_ && isKoreanGrammar(*language_));
}

/// Without a language no word follows another.
u32 LexicalDecoder::groupFlags() const {
  return search_.graphs.groupFlags() & (language_ ? ~0u : ~u32{GroupStartsAnywhere});
}

/// 0 where classes of words do not count.
i32 LexicalDecoder::longestClassedWord() const {
  constexpr i32 Usual = 120;
  if (!(groupFlags() & GroupHasWordClasses) || ignoresWordScores_) return 0;
  const i32 setting = pipeline->listSetting[ListExtraWindow];
  return setting == RecognitionPipeline::Unset ? Usual : setting;
}

bool LexicalDecoder::prepare(Context& ctx) {
  if (!prepareGraphStack(ctx)) return false;
  // Comes after the graphs are bound, because the window depends on the flags of their groups.
  pipeline->extraWindow = longestClassedWord();
  return true;
}

bool LexicalDecoder::labelMask(Context& ctx, u8* mask) {
  // `mask` must have a byte for each label of the alphabet. The count is read only after the left
  // side has brought it up to date.
  return prepareGraphStack(ctx) && search_.graphs.markLabels(ctx, {mask, boundLabelCount_});
}

}  // namespace tavorine
