// The lexical decoder's way through the positions: forward in a run, and back when the input changes.
#include "decoders/decoding.h"
#include "decoders/lexical/decoder.h"
#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"

namespace tavorine {

namespace {

/// All hypotheses of a position have 16-bit indices, and there may be three times as many.
constexpr i32 WidestBeam = 21845;
constexpr i32 PositionsBetweenOffsets = 50;

i32 withinInput(i32 positions) {
  return std::clamp(positions, 0, LexicalDecoder::MostPositions);
}

}  // namespace

// ---- forward ----

bool LexicalDecoder::decode(Context& ctx, TaskRunner* runner, i32 limit) {
  ClassifierResource* resource = beginQuestions(ctx);
  if (!resource) return false;
  const i32 available = search_.recognizer->getPositionCount(ctx);
  if (limit == -1) limit = available;
  if (limit > MostPositions) return ctx.fail(ErrorCountLimitExceeded);
  if (std::exchange(settlingFailed_, false)) return false;
  limit = std::min(limit, available);

  // After going back, the input may end where no word could end before.
  if (limit > 0 && limit == positionCount_ && !search_.store[limit - 1].triedWordEnds) goBack(ctx, limit - 1);
  if (limit <= positionCount_) return true;
  if (!prepareRun(ctx, *resource, limit)) return false;

  const i32 start = positionCount_;
  for (i32 position = start; position < limit; position++) {
    if (decodePosition(ctx, position, limit) &&
        reportProgress(ctx, runner, *this, position + 1 - start, limit - start)) {
      continue;
    }
    goBack(ctx, start);
    return false;
  }
  positionCount_ = limit;
  return true;
}

bool LexicalDecoder::prepareRun(Context& ctx, ClassifierResource& resource, i32 limit) {
  if (!prepareGraphStack(ctx)) return false;
  CharacterRecognizer& recognizer = *search_.recognizer;
  const auto longestSpanFrom = [&](i32 position) {
    i32 longest = 1;
    for (; position < limit; position++) {
      longest = std::max(longest, std::min(recognizer.getSpanCount(ctx, position), position + 1));
    }
    return longest;
  };
  goBack(ctx, positionCount_);  // for new segments that reach far back
  // A recognizer that does not say how long its segments are has all its positions at hand, so they can be read again.
  if (positionCount_ > 0 && longestSpanFrom(positionCount_) > search_.shape().lookBack) forgetPositions();
  if (positionCount_ == 0 && !startSearch(ctx, resource, std::max(longestSpanFrom(0), pipeline->segmentSpan))) {
    return false;
  }
  search_.labels.useClasses(recognizer.getLabelClasses(ctx), separatesWords_);
  search_.hasLanguage = language_ != nullptr;
  search_.gapReach = pipeline->wordSpan;
  const bool keepsReach = ctx.isInstanceOf(&recognizer, TypeId::CandidateDecoder);
  if (!keepsReach) candidateReach_.release();
  return search_.store.reserve(ctx, limit) &&
         (!keepsReach || u32(limit) <= candidateReach_.count() || candidateReach_.resize(ctx, u32(limit)));
}

bool LexicalDecoder::startSearch(Context& ctx, ClassifierResource& resource, i32 longestSpan) {
  const auto listLength = [](u16 count) { return std::min<u32>(count, MostAlternatives); };
  SearchRules& rules = search_.rules;
  rules = {.groupFlags = groupFlags(),
           .usesWordScores = !ignoresWordScores_,
           .usesWordClasses = (groupFlags() & GroupHasWordClasses) && !ignoresWordScores_,
           .scoresLoneLetters = resource.modelSettingA(ctx),
           .longestClassedWord = withinInput(longestClassedWord()),
           .isSegmentModel = resource.modelSettingB1(ctx),
           .textCount = listLength(pipeline->candidateCountC),
           .labelCount = pipeline->candidateCountA};
  if (rules.usesWordClasses || rules.wordsStartAnywhere()) rules.textCount = 1;
  const bool keepsWords = pipeline->candidateCountB > 1 && !(rules.wordsStartAnywhere() && pipeline->wantsRawResults());

  const i32 beamWidth = std::clamp(i32(u16(search_.recognizer->getCandidateListSize(ctx))), 1, WidestBeam);
  const i32 span = withinInput(longestSpan), gapReach = withinInput(pipeline->wordSpan);
  const i32 lookBack = std::max(span, rules.longestClassedWord);
  const i32 window = std::max(span + gapReach, withinInput(pipeline->settleLag) + std::max(lookBack, gapReach));
  const StoreShape shape = {.beamWidth = beamWidth,
                            .wordEndWidth = rules.wordsStartAnywhere() ? 2 * beamWidth : beamWidth,
                            .textCount = std::max(rules.textCount, 1u),
                            .wordCount = keepsWords ? listLength(pipeline->candidateCountB) : 0,
                            .lookBack = lookBack,
                            .ringSize = window + 1};
  search_.store.begin(shape);
  return search_.active.prepare(ctx, shape, search_.graphs.groups()) &&
         search_.labels.learn(ctx, *resource.labelSet, *pipeline);
}

bool LexicalDecoder::decodePosition(Context& ctx, i32 position, i32 limit) {
  CharacterRecognizer& recognizer = *search_.recognizer;
  const auto unsettled = [&] { return position - search_.backPointers.settledCount(); };
  // Input that comes a position at a time is never followed by more, and so would never be settled below.
  const bool isRingFull = unsettled() >= search_.shape().ringSize - search_.shape().lookBack;
  if (isRingFull && !settlePositions(ctx, search_, position - 1)) return false;

  search_.graphs.paths.outOfMemory = false;
  search_.store.enter(position);
  search_.active.beginPosition();
  const bool isLineEnd = endsLine(ctx, position, limit);
  const i32 spanCount = std::min(recognizer.getSpanCount(ctx, position), position + 1);
  for (i32 span = 0; span < spanCount; span++) {
    if (!expandSegments(ctx, search_, position, span, isLineEnd)) return false;
  }
  commitPosition(ctx, search_, position);
  const i32 next = position + 1;
  const bool wordsMayEnd = next == limit || search_.rules.wordsStartAnywhere() || recognizer.checkPosition(ctx, next);
  if ((wordsMayEnd && !endWords(ctx, search_, position)) || search_.graphs.paths.outOfMemory) return false;

  if (next % PositionsBetweenOffsets == 0 && !pipeline->wantsRawResults()) renormalise(position);
  if (!candidateReach_.empty()) candidateReach_[u32(position)] = findReach(ctx, position);
  const bool isDue = unsettled() + 1 >= pipeline->settleLag && next < recognizer.getPositionCount(ctx);
  return !isDue || settlePositions(ctx, search_, position);
}

bool LexicalDecoder::endsLine(Context& ctx, i32 position, i32 limit) {
  CharacterRecognizer& recognizer = *search_.recognizer;
  if (position + 1 >= limit || !recognizer.has(&CharacterRecognizer::Methods::positionGroupAt)) return false;
  const i32 line = recognizer.positionGroupAt(ctx, position);
  return line != -1 && recognizer.positionGroupAt(ctx, position + 1) != line;
}

/// Counts later scores from the best one here, so that no length of text makes them impossible.
void LexicalDecoder::renormalise(i32 position) {
  StoredPosition& stored = search_.store[position];
  Cost best = CostImpossible;
  stored.forEachIndex([&](u32 index) { best = std::min(best, stored[index].score); });
  if (best > 0 && best < CostImpossible) search_.store.raiseOffset(position, best);
}

/// Words that are in no lexicon, and addresses, do not count.
i32 LexicalDecoder::findReach(Context& ctx, i32 position) {
  const SearchRules& rules = search_.rules;
  const bool byClasses = rules.usesWordScores && (rules.groupFlags & (GroupHasWordClasses | GroupHasClassTrigrams));
  StoredPosition& stored = search_.store[position];
  i32 reach = position;
  stored.forEachIndex([&](u32 index) {
    const SearchHypothesis& each = stored[index];
    if (!search_.isKnownWord(each)) return;
    reach = std::min(reach, byClasses ? each.firstPosition : search_.recognizer->positionOfKey(ctx, each.firstKey));
  });
  return reach;
}

// ---- back ----

void LexicalDecoder::forgetPositions() {
  positionCount_ = 0;
  settlingFailed_ = false;
  search_.backPointers.rollBack(0);
}

/// Keeps the first `count` positions, or none when the ring has moved on too far to go on from there. Those that were
/// settled together with later ones are not settled any more.
void LexicalDecoder::goBack(Context& ctx, i32 count) {
  i32 first = count;
  if (count > 0 && search_.graphs.isCurrent() && search_.store.holdsFrom(count)) {
    // The segments that come now may begin further back than those that settling reckoned with.
    const i32 reach =
        std::min({search_.recognizer->getSpanCountSecondary(ctx, count - 1), search_.shape().lookBack, count});
    for (i32 position = count - 1; position >= count - reach; position--) {
      if (!search_.store[position].mayGoOn) first = position;
    }
    first = search_.backPointers.batchStart(first);
    if (search_.store.holdsFrom(first)) {
      unsettleFrom(search_, first, count);
      positionCount_ = count;
      return;
    }
  }
  forgetPositions();
}

void LexicalDecoder::setPositionCount(Context& ctx, i32 count, i32, i32 firstStored) {
  count = std::clamp(count, 0, positionCount_);
  BackPointers& settled = search_.backPointers;
  if (count < positionCount_) goBack(ctx, count);
  if (positionCount_ == 0 || !search_.graphs.isCurrent()) return;

  // A batch ends where the recognizer's data will begin, so that going back never needs what is gone.
  const i32 kept = std::clamp(firstStored, 0, count), batchStart = settled.batchStart(kept);
  if (batchStart < kept && search_.store.holdsFrom(batchStart)) unsettleFrom(search_, batchStart, count);
  if (settled.settledCount() < kept && !(beginQuestions(ctx) && settlePositions(ctx, search_, kept - 1))) {
    settlingFailed_ = true;
  }
}

}  // namespace tavorine
