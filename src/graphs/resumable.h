// The arcs of a state are fetched a buffer at a time, and several states may be fetched in turns. These are the parts
// with which a graph goes on where it stopped instead of starting over. None of it is needed for a right answer: a
// request that finds its place taken starts again and passes over the arcs that it has.
#pragma once

#include <type_traits>

#include "families/linguistic_graph.h"

namespace tavorine {

/// Which request is being answered, and how many of its arcs have been made.
class ExpansionProgress {
 public:
  /// Whether the request asks for the next arcs of the one in progress. If not, it is in progress from its first arc.
  template <class Request>
  bool continues(const Request& request) {
    const Key key = keyOf(request);
    if (request.skip > 0 && request.skip == produced && key == key_) return true;
    key_ = key;
    produced = 0;
    return false;
  }
  /// Ends the request in progress; gives the answer of a failed expansion.
  i32 abandon() { return produced = -1; }

  i32 produced = -1;

 private:
  struct Key {
    GraphState state;
    const LabelPathNode* pathParent;
    u32 words[4];
    bool operator==(const Key&) const = default;
  };
  static Key keyOf(const ExpansionRequest& request) {
    return {
        request.state, request.pathParent, {request.tag, request.positionA, request.positionB, request.ignoresMask}};
  }
  static Key keyOf(const ClassRequest& request) {
    return {request.state, request.pathParent, {request.classLabel, u32(request.position), request.segment}};
  }

  Key key_ = {};
};

/// Eight places, handed out in turn. A request keeps the one that it got.
template <class Slot>
class SlotRing {
 public:
  static constexpr u32 Size = 8;

  Slot& slotFor(ExpansionRequest& request) {
    if (request.cacheOwner != this) {
      request.cacheOwner = this;
      request.cacheEntry = next_++ % Size;
    }
    return slots_[request.cacheEntry % Size];
  }
  Slot* begin() { return slots_; }
  Slot* end() { return slots_ + Size; }

  /// For slots that have an ExpansionProgress.
  void abandonAll() {
    for (Slot& each : slots_) each.progress.abandon();
  }

 private:
  Slot slots_[Size];
  u32 next_ = 0;
};

/// Reads the arcs of one state of an inner graph, or the records of one class label, one by one.
template <class Request>
class SubExpansion {
 public:
  using Arc = std::remove_pointer_t<decltype(Request::arcs)>;
  using Expand = i32 (LinguisticGraph::*)(Context&, Request&);

  /// Asks what `outer` asks, about another state and under another path.
  void open(const Request& outer, GraphState state, LabelPathNode* pathParent) {
    Request request = outer;
    if constexpr (requires { request.cacheOwner; }) {
      request.cacheOwner = request_.cacheOwner;
      request.cacheEntry = request_.cacheEntry;
    }
    request.state = state;
    request.pathParent = pathParent;
    request.arcs = arcs_;
    request.skip = 0;
    request.capacity = ArcBufferSize;
    request_ = request;
    read_ = count_ = 0;
    lastAnswer_ = state.isNone() ? 0 : 1;
  }
  void open(const Request& outer) { open(outer, outer.state, outer.pathParent); }
  GraphState state() const { return request_.state; }

  /// Valid until the next call. Null at the end and after a failure, from then on.
  const Arc* next(Context& ctx, LinguisticGraph& graph, Expand expand = usualExpansion()) {
    if (read_ == count_) {
      if (lastAnswer_ > 0) lastAnswer_ = (graph.*expand)(ctx, request_);
      if (lastAnswer_ <= 0) return nullptr;
      request_.skip += count_ = lastAnswer_;
      read_ = 0;
    }
    return &arcs_[read_++];
  }
  bool failed() const { return lastAnswer_ < 0; }

 private:
  static constexpr Expand usualExpansion() {
    if constexpr (std::is_same_v<Request, ClassRequest>) {
      return &LinguisticGraph::expandLabelClass;
    } else {
      return &LinguisticGraph::expandStateArcs;
    }
  }

  Request request_ = {};
  i32 read_ = 0, count_ = 0;
  i32 lastAnswer_ = 0;
  Arc arcs_[ArcBufferSize];
};
using ArcReader = SubExpansion<ExpansionRequest>;

/// What a source of arcs says when it is asked for the next one.
enum class Next { Arc, End, Failure };

/// Answers a request from `Next next(GraphArc& out)`, which stands at arc number `progress.produced`.
template <class Source>
i32 deliverArcs(const ExpansionRequest& request, ExpansionProgress& progress, Source&& next) {
  i32 written = 0;
  while (written < request.capacity) {
    const Next answer = next(request.arcs[written]);
    if (answer == Next::Failure) return progress.abandon();
    if (answer == Next::End) break;
    if (progress.produced++ >= request.skip) written++;
  }
  return written;
}

}  // namespace tavorine
