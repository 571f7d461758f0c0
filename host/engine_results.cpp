// How an engine's user reads the result of a run: through the component's public tables, like any other user.
#include <algorithm>

#include "host/engine.h"
#include "host/words.h"
#include "tavorine/api.h"

namespace tavorine::host {

namespace {

constexpr size_t FirstRoom = 256, LargestRoom = size_t(1) << 24;

/// The present alternative's text, in as much room as it takes.
std::optional<std::string> textAt(Engine& engine, const ScoredIteratorApi& iterators, u32 iterator) {
  for (size_t room = FirstRoom; room <= LargestRoom; room *= 4) {
    std::string text(room, '\0');
    CallerTextBuffer buffer{text.data(), u32(room)};
    if (iterators.scoredIteratorGetLabel(engine.handle(), iterator, 0, &buffer)) {
      text.resize(buffer.length);
      return text;
    }
    if (engine.lastError() != ErrorCapacityExhausted) break;
    engine.clearError();
  }
  return std::nullopt;
}

/// All that an iterator over alternatives still has; none when one cannot be read.
std::vector<Candidate> alternativesOf(Engine& engine, const Object& iterator) {
  const auto& iterators = *engine.publicTable<ScoredIteratorApi>();
  const u32 user = engine.handle();
  std::vector<Candidate> candidates;
  while (iterator && iterators.scoredIteratorIsAtEnd(user, iterator.handle()) == 0) {
    std::optional<std::string> text = textAt(engine, iterators, iterator.handle());
    if (!text) return {};
    candidates.push_back({std::move(*text), iterators.scoredIteratorGetScore(user, iterator.handle()),
                          iterators.scoredIteratorGetSecondScore(user, iterator.handle())});
    iterators.scoredIteratorNext(user, iterator.handle());
  }
  return candidates;
}

/// An iterator over the readings of the last run. It keeps the result alive.
Object openTexts(Engine& engine, Object& recognizer, u32 kind) {
  const auto* providers = engine.publicTable<ResultProviderApi>();
  const auto* results = engine.publicTable<ResultApi>();
  if (!providers || !results) {
    engine.context().fail(ErrorNotReady);
    return {};
  }
  const u32 user = engine.handle();
  const Object result(user, kind == 0 ? providers->getRecognitionResult(user, recognizer.handle())
                                      : providers->getRecognitionResultOfKind(user, recognizer.handle(), kind));
  return {user, result ? results->resultOpenIterator(user, result.handle()) : 0};
}

}  // namespace

std::vector<Candidate> Engine::candidates(Object& recognizer, u32 kind) {
  const Object texts = openTexts(*this, recognizer, kind);
  if (!texts) return {};
  // Words that are parted in other ways may give the same text.
  std::vector<Candidate> candidates;
  for (Candidate& each : alternativesOf(*this, texts)) {
    const auto isSame = [&](const Candidate& better) { return better.text == each.text; };
    if (std::ranges::none_of(candidates, isSame)) candidates.push_back(std::move(each));
  }
  return candidates;
}

std::vector<Word> wordsOfBestReading(Engine& engine, Object& recognizer) {
  const Object texts = openTexts(engine, recognizer, 0);
  if (!texts) return {};
  const auto& parts = *engine.publicTable<LabelIteratorApi>();
  const u32 user = engine.handle();
  const Object places(user, engine.publicTable<ScoredIteratorApi>()->scoredIteratorOpenChild(user, texts.handle()));
  std::vector<Word> words;
  for (; places && parts.labelIteratorIsAtEnd(user, places.handle()) == 0;
       parts.labelIteratorNext(user, places.handle())) {
    Word& word = words.emplace_back();
    word.alternatives = alternativesOf(engine, {user, parts.labelIteratorOpenCandidates(user, places.handle())});
    if (word.alternatives.empty()) return {};
    const size_t rank = size_t(parts.labelIteratorGetCount(user, places.handle()));
    word.text = word.alternatives[rank < word.alternatives.size() ? rank : 0].text;
    CallerItemBuffer buffer = {};
    if (!parts.labelIteratorGetItems(user, places.handle(), &buffer)) return {};
    word.input.resize(buffer.count);
    buffer.items = word.input.data();
    if (!parts.labelIteratorGetItems(user, places.handle(), &buffer)) return {};
  }
  return words;
}

}  // namespace tavorine::host
