// The whole component with a recognizer for handwriting, and what its user does: add, write, run, read.
#pragma once

#include <gtest/gtest.h>

#include "component.h"
#include "families/result_provider.h"
#include "results/iterators/scored_result_iterator.h"
#include "support/small_ink_model.h"
#include "support/test_engine.h"

namespace tavorine {

using Texts = std::vector<std::string>;

/// The candidates of a result, best first.
inline Texts textsOf(Context& ctx, IterableResult* result) {
  Texts texts;
  const Owned<ScoredResultIterator> candidates =
      result ? result->openResultIterator(ctx) : Owned<ScoredResultIterator>();
  for (; candidates && !candidates->isAtEnd(ctx); candidates->next(ctx)) {
    char text[400];
    CallerTextBuffer buffer = {text, sizeof text};
    auto* encoding = statics<HostTextEncoding>(ctx).defaultTextEncoding(ctx, 1);
    if (!candidates->writeCandidateLabel(ctx, encoding, &buffer)) return {};
    texts.emplace_back(text, buffer.length);
  }
  return texts;
}

/// "nothing" when there is none.
inline std::string bestTextOf(Context& ctx, IterableResult* result) {
  const Texts texts = textsOf(ctx, result);
  return texts.empty() ? "nothing" : texts[0];
}
inline std::string readText(host::Engine& engine, const host::Object& recognizer) {
  const auto* provider = interfaceOf<ResultProvider>(engine.context(), recognizer.get());
  return bestTextOf(engine.context(), provider->result(engine.context(), recognizer.get()));
}

/// Letters that follow each other on a line.
class Writer {
 public:
  bool write(host::Engine& engine, host::Object& recognizer, std::string_view text) {
    f32 end = x_;
    for (const DrawnStroke& stroke : drawnText(text, x_)) {
      if (!engine.input(recognizer).stroke<f32>(stroke)) return false;
      for (const auto& point : stroke) end = std::max(end, point.x);
    }
    x_ = end + 35;
    return true;
  }
  void newLine() { x_ = 0; }

 private:
  f32 x_ = 0;
};

}  // namespace tavorine
