// A decoder that only does what a test wants done when somebody looks at a place of a result for the first time.
#pragma once

#include <functional>

#include "results/store/label_store.h"

namespace tavorine {

// Passes two decoder slots on to the function members `words` and `labels`, which a test replaces
// with its own code. Until then both return true and change nothing. The slot table is one shared
// constant, while the functions belong to the single decoder.
class ScriptedDecoder final : public RecognitionDecoder {
 public:
  static constexpr u32 typeId = 0x9023;

  ScriptedDecoder() : RecognitionDecoder{} { methodTable = &table.object; }
  ScriptedDecoder(const ScriptedDecoder&) = delete;

  std::function<bool(LabelHelper627&, WordPositionNode&)> words = [](auto&, auto&) { return true; };
  std::function<bool(LabelHelper627&, LabelNode&)> labels = [](auto&, auto&) { return true; };

  static const Methods table;
};

inline constinit const RecognitionDecoder::Methods ScriptedDecoder::table = [] {
  // Slots not filled below stay empty, so code under test may call just the ones set here.
  RecognitionDecoder::Methods methods{};
  methods.object = {.destroy = [](Context&, Object*) {},
                    .getClass = [](Context& ctx, const Object*) { return ctx.classOf(typeId); }};
  methods.expandResultItem = [](Context&, RecognitionDecoder* self, LabelHelper627* store,
                                WordPositionNode* position) -> i32 {
    // The cast holds because the table is installed by this class's constructor alone.
    return static_cast<ScriptedDecoder*>(self)->words(*store, *position);
  };
  methods.fillItemCandidates = [](Context&, RecognitionDecoder* self, LabelHelper627* store, LabelNode* node) -> i32 {
    return static_cast<ScriptedDecoder*>(self)->labels(*store, *node);
  };
  return methods;
}();

}  // namespace tavorine
