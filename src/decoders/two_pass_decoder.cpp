/*
 * Runs a lexical and a plain decoder over the same recognizer and joins their results in one
 * store. The work is done as a task: begin registers both passes, decode runs them in turn, and
 * buildResult then lets each add its texts. The tree's markNew flag is switched before each pass
 * writes, so that fillItemCandidates can later send a node back to the pass it came from. init
 * must have succeeded first, because the other methods use both passes without a check.
 */
#include "decoders/two_pass_decoder.h"

#include "decoders/result_writer.h"

namespace tavorine {

namespace {

/// The numbers of the plain pass's label entries begin far above those of the lexical pass.
constexpr i32 PlainItemIdBase = 0x01000000;
constexpr u16 PlainCandidateCount = 2;

constexpr WeightedTask twoPassTask = {
    .weight = slot<&TwoPassDecoder::weight>,
    .begin = slot<&TwoPassDecoder::begin>,
    .run = slot<&TwoPassDecoder::decode>,
};

}  // namespace

// Both run entries return 0 without decoding, since decoding goes through twoPassTask. Entries
// made with ofLexicalPass call the lexical decoder's own table, so the plain pass never hears of
// them.
constinit const TwoPassDecoder::Methods TwoPassDecoder::table = {
    .object = objectMethods<TwoPassDecoder>(),
    .memoryFootprint = slot<&TwoPassDecoder::memoryFootprint>,
    .attachRecognizer = slot<&TwoPassDecoder::attachRecognizer>,
    .setOptionFlag = ofLexicalPass<&Methods::setOptionFlag>,
    .addResource = ofLexicalPass<&Methods::addResource>,
    .removeResource = ofLexicalPass<&Methods::removeResource>,
    .resourceCount = ofLexicalPass<&Methods::resourceCount>,
    .resourceAt = ofLexicalPass<&Methods::resourceAt>,
    .setLanguage = ofLexicalPass<&Methods::setLanguage>,
    .getLanguage = ofLexicalPass<&Methods::getLanguage>,
    .prepare = slot<&TwoPassDecoder::prepare>,
    .reset = slot<&TwoPassDecoder::reset>,
    .setPositionCount = [](Context&, RecognitionDecoder*, i32, i32, i32) {},  // who wants it to go back resets it
    .run = [](Context&, RecognitionDecoder*) { return 0; },
    .positionCount = ofLexicalPass<&Methods::positionCount>,
    .buildResult = slot<&TwoPassDecoder::buildResult>,
    .expandResultItem = slot<&TwoPassDecoder::expandResultItem>,
    .fillItemCandidates = slot<&TwoPassDecoder::fillItemCandidates>,
    .labelMask = ofLexicalPass<&Methods::labelMask>,
    .runWithLimit = [](Context&, RecognitionDecoder*, i32) { return 0; },
    .settingChanged = [](Context&, RecognitionDecoder*, u32) { return 1; },  // neither pass wants to know
};

constinit const InterfaceEntry TwoPassDecoder::interfaces[] = {{WeightedTask::interfaceId, &twoPassTask}, {}};

bool TwoPassDecoder::init(Context& ctx) {
  lexical_ = create<LexicalDecoder>(ctx);
  if (!lexical_) return false;
  plain_ = create<PlainDecoder>(ctx);
  if (!plain_) return false;
  // Both passes put entries into the same store, so their numbers must not meet.
  plain_->itemIdBase = PlainItemIdBase;
  plain_->ownCandidateCount = PlainCandidateCount;
  return true;
}

u32 TwoPassDecoder::memoryFootprint(Context& ctx) {
  return lexical_->memoryFootprint(ctx) + plain_->memoryFootprint(ctx) + u32(sizeof *this);
}

bool TwoPassDecoder::attachRecognizer(Context& ctx, CharacterRecognizer* recognizer) {
  // Both passes need the present pipeline before they see the recognizer. recognizer_ changes only
  // once both have accepted it.
  sharePipeline();
  if (!lexical_->attachRecognizer(ctx, recognizer) || !plain_->attachRecognizer(ctx, recognizer)) return false;
  recognizer_ = recognizer;
  return true;
}

/// All that the plain pass would do is to ask for no window, while the lexical one may need it.
bool TwoPassDecoder::prepare(Context& ctx) {
  sharePipeline();
  return lexical_->prepare(ctx);
}

void TwoPassDecoder::reset(Context& ctx, i32 keep) {
  lexical_->reset(ctx, keep);
  plain_->reset(ctx, keep);
  // Until the next buildResult, expandResultItem then leaves the lexical pass out.
  lexicalTextCount_ = 0;
}

// ---- the task ----

bool TwoPassDecoder::begin(Context& ctx, TaskRunner* runner) {
  return runner->addTask(ctx, lexical_.get()) && runner->addTask(ctx, plain_.get());
}

bool TwoPassDecoder::decode(Context& ctx, TaskRunner* runner, void* limit) {
  // The limit must point to an i32 and is read without a null check. Both passes get the same
  // number, so they cover the same stretch of input; if the lexical one fails, the plain one is
  // not run.
  const i32 positions = *static_cast<const i32*>(limit);
  return lexical_->decode(ctx, runner, positions) && plain_->decode(ctx, runner, positions);
}

// ---- results: while the tree marks new entries, they are the plain pass's ----

bool TwoPassDecoder::buildResult(Context& ctx, LabelHelper627* store, u8 fresh, u8 kind) {
  // The store is emptied here, once, and both passes are told that it is not fresh. If the plain
  // pass emptied it, the lexical texts would be lost.
  if (fresh && !beginResult(ctx, *store, *this, recognizer_)) return false;
  const i32 before = store->candidateCount(ctx);
  store->keyTree.markNew = 0;
  if (!lexical_->buildResult(ctx, store, 0, kind)) return false;
  // Counted as a difference because a store that is not fresh may hold texts already: 3 before and
  // 5 after give 2.
  lexicalTextCount_ = store->candidateCount(ctx) - before;
  store->keyTree.markNew = 1;
  return plain_->buildResult(ctx, store, 0, 0);
}

bool TwoPassDecoder::expandResultItem(Context& ctx, LabelHelper627* store, WordPositionNode* place) {
  store->keyTree.markNew = 0;
  if (lexicalTextCount_ != 0 && !lexical_->expandResultItem(ctx, store, place)) return false;
  store->keyTree.markNew = 1;
  return plain_->expandResultItem(ctx, store, place);
}

bool TwoPassDecoder::fillItemCandidates(Context& ctx, LabelHelper627* store, LabelNode* node) {
  // The first entry decides for the whole node. A node without entries goes to the lexical pass.
  const bool isPlain = !node->entries.empty() && (node->entries[0].flags & LabelEntry::SecondPass) != 0;
  store->keyTree.markNew = isPlain;
  return isPlain ? plain_->fillItemCandidates(ctx, store, node) : lexical_->fillItemCandidates(ctx, store, node);
}

}  // namespace tavorine
