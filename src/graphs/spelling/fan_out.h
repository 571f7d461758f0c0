// One arc in, a few arcs out: what the decorators have in common that offer other spellings of a letter. Such a graph
// says what one inner arc becomes, and how many arcs that can be at most; reading, skipping and going on are done here.
// The same serves the records of a class label.
#pragma once

#include <algorithm>

#include "core/maths/numbers.h"
#include "graphs/label_path_trie.h"
#include "graphs/resumable.h"

namespace tavorine {

/// Another spelling costs the least that there is, so that the stored one wins when all else is equal.
inline constexpr Cost VariantCost = 1;

constexpr u32& stateWordOf(GraphArc& arc) {
  return arc.targetWord;
}
constexpr u32& stateWordOf(ClassArc& arc) {
  return arc.state.stateWord;
}

/// Writes into the buffer of a request. The caller has made sure of the room.
template <class Request>
class ArcWriter {
 public:
  using Arc = typename SubExpansion<Request>::Arc;

  ArcWriter(Context& ctx, const Request& request) : ctx_(ctx), request_(request) {}

  Arc& add(const Arc& arc) { return request_.arcs[count_++] = arc; }
  /// The same with another label.
  Arc& addAs(const Arc& arc, Label label) {
    Arc& added = add(arc);
    added.label = label;
    added.path = request_.pathTrie->cacheCellForLabel(ctx_, request_.pathParent, label);
    failed_ |= !added.path;
    return added;
  }
  /// The same at the cost of a variant, where there are costs.
  Arc& addVariant(const Arc& arc, Label label) {
    Arc& added = addAs(arc, label);
    if constexpr (requires { added.cost; }) addCost(added.cost, VariantCost);
    return added;
  }
  void dropFirst(i32 count) {
    std::copy(request_.arcs + count, request_.arcs + count_, request_.arcs);
    count_ -= count;
  }

  i32 count() const { return count_; }
  bool failed() const { return failed_; }

 private:
  Context& ctx_;
  const Request& request_;
  i32 count_ = 0;
  bool failed_ = false;
};

template <class Request>
struct FanOut {
  ExpansionProgress progress;
  SubExpansion<Request> source;

  /// Answers the request with `arcsOf(const Arc&, ArcWriter&)` for the arcs of the inner graph's state `innerId`. The
  /// arcs of one inner arc are never parted: a buffer of less than `MostArcs` gets none.
  template <i32 MostArcs, class ArcsOf>
  i32 expand(Context& ctx, LinguisticGraph& inner, const Request& request, u32 innerId, ArcsOf&& arcsOf) {
    if (!progress.continues(request)) source.open(request, {innerId, request.state.stateWord}, request.pathParent);
    ArcWriter<Request> out(ctx, request);
    while (out.count() + MostArcs <= request.capacity) {
      const auto* arc = source.next(ctx, inner);
      if (!arc) break;
      const i32 before = out.count(), toSkip = request.skip - progress.produced;
      arcsOf(*arc, out);
      progress.produced += out.count() - before;
      if (toSkip > 0) out.dropFirst(std::min(toSkip, out.count()));
    }
    return source.failed() || out.failed() ? progress.abandon() : out.count();
  }
};

using ExpansionSlot = FanOut<ExpansionRequest>;
using ClassSlot = FanOut<ClassRequest>;

}  // namespace tavorine
