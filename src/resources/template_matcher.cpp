/*
 * Pairs a table of stored examples with the feature stage that can measure ink against it.
 * `prepare` resolves each label's text to an entry index once, `measure` has the stage take in the
 * ink, and `distance` then needs only an index lookup.
 */
#include "resources/template_matcher.h"

#include "core/labels/text_services.h"

namespace tavorine {

bool TemplateMatcher::prepare(Context& ctx, KeyedObjectTable* examples, const HostAlphabet& alphabet, u32 stageId) {
  if (examples == table_.get()) return true;
  forget();
  if (!examples) return true;

  // Built aside and moved in at the end, so a failure on the way leaves the matcher empty.
  TemplateMatcher made;
  made.table_ = Used(ctx, examples);
  Owned<Object> stage = newObject(ctx, stageId);
  if (!stage) return false;
  made.operations_ = interfaceOf<FeatureStage>(ctx, stage.get());
  if (!made.operations_) return ctx.fail(ErrorInvalidArgument, stageId);
  // With another vector length `stage_` stays empty but the table is kept, so the next call with
  // it returns at once.
  if (made.operations_->featureCount(ctx, stage.get()) == examples->vectorLength) {
    made.stage_ = std::move(stage);
    const u32 labelCount = alphabet.labelCount(ctx);
    if (!made.keys_.reserve(ctx, labelCount)) return false;
    OwnedText text(ctx);
    for (u32 label = 0; label < labelCount; label++) {
      text.length = 0;
      if (!alphabet.textOfLabel(ctx, Label(label), text)) return false;
      made.keys_.appendReserved(examples->findKeyIndex(ctx, text));
    }
  }
  *this = std::move(made);
  return true;
}

bool TemplateMatcher::measure(Context& ctx, const PointSequenceList& ink) {
  // Without a stage this succeeds with `isMeasured_` still 0, so `knows` answers false before it
  // indexes the empty `keys_`.
  if (!stage_ || operations_->computeFeatures(ctx, stage_.get(), &ink, &isMeasured_)) return true;
  isMeasured_ = 0;
  return false;
}

}  // namespace tavorine
