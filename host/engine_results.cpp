// How an engine's user reads the result of a run: through the component's public tables, like any other user.
#include "host/engine.h"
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

}  // namespace

std::vector<Candidate> Engine::candidates(Object& recognizer, u32 kind) {
  const auto* providers = publicTable<ResultProviderApi>();
  const auto* results = publicTable<ResultApi>();
  const auto* iterators = publicTable<ScoredIteratorApi>();
  if (!providers || !results || !iterators) {
    context().fail(ErrorNotReady);
    return {};
  }
  const Object result(handle(), kind == 0 ? providers->getRecognitionResult(handle(), recognizer.handle())
                                          : providers->getRecognitionResultOfKind(handle(), recognizer.handle(), kind));
  const Object texts(handle(), result ? results->resultOpenIterator(handle(), result.handle()) : 0);

  std::vector<Candidate> candidates;
  if (!texts) return candidates;
  while (iterators->scoredIteratorIsAtEnd(handle(), texts.handle()) == 0) {
    std::optional<std::string> text = textAt(*this, *iterators, texts.handle());
    if (!text) return {};
    candidates.push_back({std::move(*text), iterators->scoredIteratorGetScore(handle(), texts.handle()),
                          iterators->scoredIteratorGetSecondScore(handle(), texts.handle())});
    iterators->scoredIteratorNext(handle(), texts.handle());
  }
  return candidates;
}

}  // namespace tavorine::host
