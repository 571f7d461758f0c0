// How a host's user fetches a result and reads it: texts, their words, the words' labels, and at each place what else
// might stand there.
#include "families/result_provider.h"
#include "recognizer/api/call.h"
#include "recognizer/api/public_tables.h"
#include "results/iterators/label_result_iterator.h"

namespace tavorine {

namespace {

// Works on any object that offers ResultProvider, whatever its class. The result stays with its
// provider, so it is lent.
u32 getRecognitionResult(u32 engine, u32 handle) {
  const Call recognizer(engine, handle);
  const auto* provider = recognizer.operations<ResultProvider>();
  return provider ? lend(recognizer.ctx(), provider->result(recognizer.ctx(), recognizer.get())) : 0;
}

u32 getRecognitionResultOfKind(u32 engine, u32 handle, u32 kind) {
  const Call recognizer(engine, handle);
  const auto* provider = recognizer.operations<ResultProvider>();
  return provider ? lend(recognizer.ctx(), provider->resultOfKind(recognizer.ctx(), recognizer.get(), u8(kind))) : 0;
}

// A handle that names no result answers 0 here, not -1 as the iterators' numbers do.
f32 resultGetScore(u32 engine, u32 handle) {
  const Call<IterableResult> result(engine, handle);
  return result ? result->firstCandidateScore(result.ctx()) : 0;
}

// Every call makes an iterator of its own, so several can walk one result independently; each
// belongs to the user.
u32 resultOpenIterator(u32 engine, u32 handle) {
  const Call<IterableResult> result(engine, handle);
  return result ? handOut(result.ctx(), result->openResultIterator(result.ctx())) : 0;
}

i32 scoredIteratorGetLabel(u32 engine, u32 handle, u32 encodingHandle, CallerTextBuffer* text) {
  const Call<ScoredResultIterator> iterator(engine, handle);
  // The end is tested before the encoding and the buffer, so an iterator at its end reports that
  // first.
  if (!iterator || !iterator.isBeforeEnd()) return 0;
  HostTextEncoding* encoding = encodingOf(iterator.ctx(), encodingHandle);
  return encoding && isWritableRecord(iterator.ctx(), text) &&
         iterator->writeCandidateLabel(iterator.ctx(), encoding, text);
}

u32 scoredIteratorOpenExtra(u32 engine, u32 handle) {
  const Call<ScoredResultIterator> iterator(engine, handle);
  if (!iterator) return 0;
  // Asked before the position, so that an iterator without extras reports ErrorInvalidOperation
  // even when it stands at its end.
  if (!iterator->hasExtra()) {
    iterator.ctx().fail(ErrorInvalidOperation, handle);
    return 0;
  }
  // Unlike the child iterators from openAt, the extra object is not made for the user, and so it
  // is lent.
  return iterator.isBeforeEnd() ? lend(iterator.ctx(), iterator->extra(iterator.ctx())) : 0;
}

// Nothing is copied unless the iterator stands on a label and the record of the buffer can be
// written.
i32 labelIteratorGetItems(u32 engine, u32 handle, CallerItemBuffer* items) {
  const Call<LabelResultIterator> iterator(engine, handle);
  return iterator && iterator.isBeforeEnd() && isWritableRecord(iterator.ctx(), items) &&
         iterator->copyLabelItems(iterator.ctx(), items);
}

}  // namespace

constinit const ResultProviderApi resultProviderApi = {
    .getRecognitionResult = &getRecognitionResult,
    .getRecognitionResultOfKind = &getRecognitionResultOfKind,
};

constinit const ResultApi resultApi = {
    .resultGetScore = &resultGetScore,
    .resultOpenIterator = &resultOpenIterator,
};

// The end test answers -1 for a bad handle, so a loop that runs while it is 0 stops there too. The
// numbers also answer -1, converted to their own type, for a bad handle or past the end, and
// openAt answers 0.
constinit const ScoredIteratorApi scoredIteratorApi = {
    .scoredIteratorIsAtEnd = &isIteratorAtEnd<ScoredResultIterator>,
    .scoredIteratorNext = &moveIterator<ScoredResultIterator>,
    .scoredIteratorGetLabel = &scoredIteratorGetLabel,
    .scoredIteratorGetScore = &numberAt<&ScoredResultIterator::firstScore>,
    .scoredIteratorOpenChild = &openAt<&ScoredResultIterator::openChild>,
    .scoredIteratorGetSecondScore = &numberAt<&ScoredResultIterator::secondScore>,
    .scoredIteratorGetFlags = &numberAt<&ScoredResultIterator::flags>,
    .scoredIteratorGetFlagValue = &numberAt<&ScoredResultIterator::flagValue>,
    .scoredIteratorOpenExtra = &scoredIteratorOpenExtra,
};

// Every entry here demands a LabelResultIterator, so a handle to a scored iterator is refused even
// for the end test and the move.
constinit const LabelIteratorApi labelIteratorApi = {
    .labelIteratorIsAtEnd = &isIteratorAtEnd<LabelResultIterator>,
    .labelIteratorNext = &moveIterator<LabelResultIterator>,
    .labelIteratorGetItems = &labelIteratorGetItems,
    .labelIteratorGetCount = &numberAt<&LabelResultIterator::chosenRank>,
    .labelIteratorGetScore = &numberAt<&LabelResultIterator::chosenAlternativeScore>,
    .labelIteratorOpenCandidates = &openAt<&LabelResultIterator::openAlternatives>,
};

}  // namespace tavorine
