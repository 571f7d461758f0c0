#include "decoders/plain/decoder.h"

#include "core/labels/text_services.h"
#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"

namespace tavorine {

namespace {

/// At a position; the number that is asked for comes from a stream.
constexpr u32 MostHypotheses = 255;

constexpr WeightedTask plainTask = {
    .weight = [](Context&, Object*) { return 100.0f; },
    .begin = [](Context&, Object*, TaskRunner*) { return 1; },
    .run = [](Context& ctx, Object* decoder, TaskRunner* runner, void* limit) -> i32 {
      return static_cast<PlainDecoder*>(decoder)->decode(ctx, runner, *static_cast<const i32*>(limit));
    },
};

}  // namespace

constinit const PlainDecoder::Methods PlainDecoder::table = {
    .object = objectMethods<PlainDecoder>(),
    .memoryFootprint = slot<&PlainDecoder::memoryFootprint>,
    .attachRecognizer = slot<&PlainDecoder::attachRecognizer>,
    .setOptionFlag = slot<&PlainDecoder::setOptionFlag>,
    .setLanguage = slot<&PlainDecoder::setLanguage>,
    .getLanguage = slot<&PlainDecoder::getLanguage>,
    .prepare = slot<&PlainDecoder::prepare>,
    .reset = slot<&PlainDecoder::reset>,
    .setPositionCount = slot<&PlainDecoder::setPositionCount>,
    .run = slot<&PlainDecoder::run>,
    .positionCount = slot<&PlainDecoder::positionCount>,
    .buildResult = slot<&PlainDecoder::buildResult>,
    .expandResultItem = slot<&PlainDecoder::expandResultItem>,
    .fillItemCandidates = slot<&PlainDecoder::fillItemCandidates>,
    .runWithLimit = slot<&PlainDecoder::runWithLimit>,
};

constinit const InterfaceEntry PlainDecoder::interfaces[] = {{WeightedTask::interfaceId, &plainTask}, {}};

bool PlainDecoder::attachRecognizer(Context&, CharacterRecognizer* recognizer) {
  if (recognizer != recognizer_) positionCount_ = 0;
  recognizer_ = recognizer;
  ranksLabels_ = recognizer && recognizer->has(&CharacterRecognizer::Methods::getPositionCost);
  return true;
}

bool PlainDecoder::prepare(Context&) {
  pipeline->extraWindow = 0;
  return true;
}

void PlainDecoder::reset(Context&, i32 keep) {
  positionCount_ = 0;
  paths_.release();
  if (!keep) lists_.release();
}

void PlainDecoder::setPositionCount(Context&, i32 count, i32, i32) {
  positionCount_ = std::clamp(count, 0, positionCount_);
}

ClassifierResource* PlainDecoder::beginQuestions(Context& ctx) {
  ClassifierResource* resource = recognizer_ ? recognizer_->getClassifierResource(ctx) : nullptr;
  if (!pipeline || !resource || !resource->labelSet) return ctx.fail(ErrorNotReady, this);
  if (recognizer_->has(&CharacterRecognizer::Methods::beginDecoding)) {
    const u8 hideEnd = 1;
    recognizer_->beginDecoding(ctx, &hideEnd);
  }
  return resource;
}

bool PlainDecoder::decode(Context& ctx, TaskRunner* runner, i32 limit) {
  ClassifierResource* resource = beginQuestions(ctx);
  if (!resource) return false;
  const i32 available = recognizer_->getPositionCount(ctx);
  limit = limit == -1 ? available : std::min(limit, available);
  if (positionCount_ >= limit) return true;

  classes_ = recognizer_->getLabelClasses(ctx);
  singleGaps_ = resource->modelSettingB1(ctx);
  const Basis basis = {.alphabet = resource->labelSet.get(),
                       .labelCount = resource->labelSet->labelCount(ctx),
                       .listLength = std::clamp(u32{resource->listLength(ctx)}, 1u, MostHypotheses),
                       .slotCount = classes_ ? classes_->slotCount : 1};
  if (basis != basis_) positionCount_ = 0;
  if (positionCount_ == 0 && !startSearch(ctx, basis)) return false;
  if (!lists_.reserve(ctx, limit) || !predecessors_.reserve(ctx, basis.listLength)) return false;

  paths_.outOfMemory = false;
  const i32 start = positionCount_;
  for (i32 position = start; position < limit; position++) {
    if (!findHypotheses(ctx, position)) return false;
    findAlternatives(ctx, position);
    if (!findPaths(ctx, position) || paths_.outOfMemory) return false;
    if (!runner) continue;
    runner->setTaskProgress(ctx, this, f32(position + 1 - start) / f32(limit - start));
    if (runner->cancelled) {
      pipeline->runState = RecognitionPipeline::Cancelled;
      return ctx.fail(ErrorCancelled);
    }
  }
  positionCount_ = limit;
  return true;
}

bool PlainDecoder::startSearch(Context& ctx, const Basis& basis) {
  basis_ = basis;
  lists_.setLengths({.hypotheses = basis.listLength,
                     .texts = pipeline->candidateCountC,
                     .words = pipeline->candidateCountB,
                     .alternatives = pipeline->candidateCountA});
  return learnLabels(ctx) && paths_.reset(ctx, basis.labelCount);
}

bool PlainDecoder::learnLabels(Context& ctx) {
  const HostAlphabet& alphabet = *basis_.alphabet;
  enclosingSymbol_ = labelOfUtf8(ctx, alphabet, "\U000F0001");
  shadda_ = labelOfUtf8(ctx, alphabet, "\u0651");
  unreadable_ = labelOfUtf8(ctx, alphabet, "\uFFFD");
  lineBreakGap_ = labelOfUtf8(ctx, alphabet, "\U000F0009");
  spaceGap_ = labelOfUtf8(ctx, alphabet, "\U000F000A");
  noBreakSpaceGap_ = labelOfUtf8(ctx, alphabet, "\U000F000B");

  if (!labels_.resizeForOverwrite(ctx, basis_.labelCount + 1)) return false;
  // The alphabet works out how its labels relate when it is first asked, and tells only here when it has no memory.
  Label anyForms[4];
  if (basis_.labelCount > 0 && !alphabet.ligatureParts(ctx, 0, anyForms)) return false;
  const bool joins = alphabet.hasLigatures(ctx), folds = pipeline->pipelineFlag4 != 0;
  for (u32 i = 0; i <= basis_.labelCount; i++) {
    const Label label = Label(i);
    LabelFacts& facts = labels_[i];
    facts = {.folded = label, .forms = {}, .isSpecial = false};
    if (label == gapLabel()) break;
    if (joins && !JoiningForms::of(ctx, alphabet, label, facts.forms)) return false;
    Label cases[3];
    if (folds && alphabet.labelTest(ctx, label) && alphabet.labelPairOf(ctx, label, 0, cases)) {
      facts.folded = cases[1] != LabelNone ? cases[1] : cases[2] != LabelNone ? cases[2] : label;
    }
  }
  for (Label special : {enclosingSymbol_, shadda_, unreadable_, lineBreakGap_, spaceGap_, noBreakSpaceGap_}) {
    if (special != LabelNone) labels_[special].isSpecial = true;
  }
  return true;
}

}  // namespace tavorine
