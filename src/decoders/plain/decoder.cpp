/*
 * Runs the search position by position and keeps what is decoded, so that a later call with a
 * higher limit goes on where the last one ended. The number of decoded positions ties the methods
 * together: another recognizer, a reset or a changed Basis sets it to 0, and decode then calls
 * startSearch before the first position. Each position gets its hypotheses first, then
 * alternatives, then paths.
 */
#include "decoders/plain/decoder.h"

#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"
#include "graphs/label_table.h"

namespace tavorine {

namespace {

/// At a position; the number that is asked for comes from a stream.
constexpr u32 MostHypotheses = 255;

}  // namespace

constinit const PlainDecoder::Methods PlainDecoder::table = decoderMethods<PlainDecoder>();

constinit const InterfaceEntry PlainDecoder::interfaces[] = {{WeightedTask::interfaceId, &decoderTask<PlainDecoder>},
                                                             {}};

// Null is accepted and switches the ranking of labels off. Attaching the same recognizer again
// keeps what is decoded.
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
  // Stored records point into paths_, so once that is released no position may count as decoded.
  positionCount_ = 0;
  paths_.release();
  if (!keep) lists_.release();
}

void PlainDecoder::setPositionCount(Context&, i32 count, i32, i32) {
  // Can only lower the count: of 10 decoded positions, 6 leaves 6, 15 leaves 10 and -1 leaves
  // none.
  positionCount_ = std::clamp(count, 0, positionCount_);
}

bool PlainDecoder::decode(Context& ctx, TaskRunner* runner, i32 limit) {
  ClassifierResource* resource = beginQuestions(ctx, *this, recognizer_, EndPosition::Hidden);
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

  // A failure in paths_ is noted in this flag, which is read after each findPaths, so one left by
  // an earlier run must be cleared first.
  paths_.outOfMemory = false;
  const i32 start = positionCount_;
  for (i32 position = start; position < limit; position++) {
    if (!findHypotheses(ctx, position)) return false;
    findAlternatives(ctx, position);
    if (!findPaths(ctx, position) || paths_.outOfMemory) return false;
    // Counts this run alone: from 10 to 30, position 14 reports 5 of 20.
    if (!reportProgress(ctx, runner, *this, position + 1 - start, limit - start)) return false;
  }
  // Moved only now: after a failure or a stop, the next run does these positions again.
  positionCount_ = limit;
  return true;
}

bool PlainDecoder::startSearch(Context& ctx, const Basis& basis) {
  // Must come first, as learnLabels reads basis_. Setting the lengths drops all lists, so decode
  // reserves room afterwards.
  basis_ = basis;
  const auto count = [&](u16 ofPipeline) { return ownCandidateCount ? ownCandidateCount : ofPipeline; };
  lists_.setLengths({.hypotheses = basis.listLength,
                     .texts = count(pipeline->candidateCountC),
                     .words = count(pipeline->candidateCountB),
                     .alternatives = count(pipeline->candidateCountA)});
  return learnLabels(ctx) && paths_.reset(ctx, basis.labelCount);
}

bool PlainDecoder::learnLabels(Context& ctx) {
  const HostAlphabet& alphabet = *basis_.alphabet;
  enclosingSymbol_ = labelOfCodePoint(ctx, alphabet, EnclosingSymbol);
  shadda_ = labelOfCodePoint(ctx, alphabet, Shadda);
  unreadable_ = labelOfCodePoint(ctx, alphabet, Unreadable);
  lineBreakGap_ = labelOfCodePoint(ctx, alphabet, GapLineBreak);
  spaceGap_ = labelOfCodePoint(ctx, alphabet, GapSpace);
  noBreakSpaceGap_ = labelOfCodePoint(ctx, alphabet, GapNoBreakSpace);

  if (!labels_.resizeForOverwrite(ctx, basis_.labelCount + 1) || !learnRelations(ctx, alphabet)) return false;
  const bool joins = alphabet.hasLigatures(ctx), folds = pipeline->pipelineFlag4 != 0;
  for (u32 i = 0; i <= basis_.labelCount; i++) {
    const Label label = Label(i);
    LabelFacts& facts = labels_[i];
    facts = {.folded = label, .forms = {}, .isSpecial = false};
    // The gap label lies one past the alphabet, at 100 for 100 labels, so the alphabet is not
    // asked about it.
    if (label == gapLabel()) break;
    if (joins && !JoiningForms::of(ctx, alphabet, label, facts.forms)) return false;
    Label cases[3];
    if (folds && alphabet.labelTest(ctx, label) && alphabet.labelPairOf(ctx, label, 0, cases)) {
      facts.folded = cases[1] != LabelNone ? cases[1] : cases[2] != LabelNone ? cases[2] : label;
    }
  }
  for (Label special : {enclosingSymbol_, shadda_, unreadable_, lineBreakGap_, spaceGap_, noBreakSpaceGap_}) {
    // Must follow the loop above, which sets isSpecial to false. LabelNone has no entry to mark.
    if (special != LabelNone) labels_[special].isSpecial = true;
  }
  return true;
}

}  // namespace tavorine
