// A recognizer that has read what a test writes down: for each position the segments that end there, and for each
// segment its labels with their costs. Around it the classifier resource whose alphabet the labels index.
//
//   ScriptedRecognizer recognizer(resource);
//   recognizer.positions = {{{.labels = {{a, 100}, {b, 900}}}},                        // one segment
//                           {{.labels = {{b, 300}}}, {.span = 1, .labels = {{c, 200}}}}};  // two, one of them longer
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "families/character_recognizer.h"
#include "families/class_model.h"
#include "families/classifier_resource.h"
#include "families/recognition_pipeline.h"
#include "support/alphabets.h"

namespace tavorine {

/// Register it with `describe<ScriptedResource>(KindConcrete, TypeId::ClassifierResource)`, and 307 and 308 above it.
class ScriptedResource final : public ClassifierResource {
 public:
  static constexpr u32 typeId = 0x9021;
  static constexpr ClassifierResourceFacts facts = {.versionBits = 3,
                                                    .classifierId = CharacterRecognizer::familyId,
                                                    .classifierIndex = ClassifierIndex::AlphabeticInk,
                                                    .kind = ClassifierKind::Ink};

  // Both level methods succeed without touching the pipeline, so what a test has set there stays.
  bool applyLevelDefaults(Context&, RecognitionPipeline&) { return true; }
  bool applyLevelDefaultsAlternative(Context&, RecognitionPipeline&) { return true; }

  ClassModel compactModel;
  u16 keptHypotheses = 5;

  static const Methods table;
};

inline constinit const ClassifierResource::Methods ScriptedResource::table = [] {
  auto methods = classifierResourceMethods<ScriptedResource>();
  // Replaces the slot of the general table with one that reads the member at the time of the call,
  // so a test can change keptHypotheses between calls.
  methods.listLength = [](Context&, ClassifierResource* self) -> u32 {
    return static_cast<ScriptedResource*>(self)->keptHypotheses;
  };
  return methods;
}();

/// A resource with one label for each text.
inline host::Object makeScriptedResource(host::Engine& engine, std::initializer_list<std::string_view> texts) {
  // When creation fails the empty object is returned as it is, so the test has to check it.
  host::Object resource = engine.create(ScriptedResource::typeId);
  if (resource) {
    // give() takes the alphabet out of its temporary holder, which would otherwise let go of it at
    // the end of this statement.
    resource.as<ScriptedResource>()->labelSet = {engine.context(),
                                                 static_cast<HostAlphabet*>(makeAlphabet(engine, texts).give())};
  }
  return resource;
}

struct ScriptedLabel {
  Label label;
  Cost cost = 0;
};

// Listed under the position where it ends, and its index in that list is its hypothesis number.
// With span 1 at position 4 it covers positions 3 and 4.
struct ScriptedSegment {
  i32 span = 0;                       ///< it covers span + 1 positions
  std::vector<ScriptedLabel> labels;  ///< cheapest first
  std::optional<Box> box;             ///< else from the positions, ten units each
  i32 line = 0;

  // The first entry wins when a label is listed twice. A label that is not listed costs
  // CostImpossible, which `add` turns into a refusal.
  Cost costOf(Label label) const {
    const auto found = std::ranges::find(labels, label, &ScriptedLabel::label);
    return found == labels.end() ? CostImpossible : found->cost;
  }
};

// Answers from `positions` at the time of the call, so a test can rewrite the script between
// calls. The cost methods add to the cost the step points at and return whether it is still below
// the step's bound. Probabilities, ranks, keys and boxes are derived from the same segments, so
// they agree with those costs.
class ScriptedRecognizer : public CharacterRecognizer {
 public:
  static constexpr u32 typeId = 0x9022;

  // The table is copied into the object, so emptying a slot affects this recognizer alone. Of the
  // resource just the pointer is kept; the host object must outlive the recognizer.
  explicit ScriptedRecognizer(const host::Object& classifierResource)
      : CharacterRecognizer{}, operations(table), resource(classifierResource.as<ClassifierResource>()) {
    methodTable = &operations.object;
  }
  // A copied methodTable would still point at the `operations` of the first object.
  ScriptedRecognizer(const ScriptedRecognizer&) = delete;

  Methods operations;  ///< a test may empty slots that may be missing
  ClassifierResource* resource;
  std::vector<std::vector<ScriptedSegment>> positions;
  i32 available = -1;  ///< positions that are ready; -1: all
  // By default joins are free while spaces and gaps are impossible, so a test that wants words
  // apart must set spaceCost.
  Cost joinCost = 0, spaceCost = CostImpossible, gapCost = CostImpossible;
  /// What a step costs besides: at the boundary, and for how its labels fit.
  std::function<Cost(const PathStep&)> boundaryCost = [](const PathStep&) { return 0; }, contextCost = boundaryCost;
  /// Whether a hypothesis of the step's span may follow its `previousStartHypothesis`.
  std::function<bool(const PathStep&, u32 hypothesis)> follows = [](const PathStep&, u32) { return true; };
  i32 beamWidth = 200, settleLag = 0, wordSpan = 0;

  // A negative index becomes a huge size_t, so at() throws for it as for one past the end.
  const ScriptedSegment& segment(i32 position, i32 hypothesis) const {
    return positions.at(size_t(position)).at(size_t(hypothesis));
  }

  // ---- what it answers ----

  ClassifierResource* getClassifierResource(Context&) { return resource; }
  const ClassModel* getLabelClasses(Context& ctx) { return resource ? resource->getEmbeddedModel(ctx) : nullptr; }
  void configureStepping(Context& ctx) {
    // The position -1 asks for the widest count in the whole script, so `positions` must be
    // written before stepping is configured. The pipeline must be set by then too.
    pipeline->segmentSpan = getSpanCount(ctx, -1);
    pipeline->settleLag = settleLag;
    pipeline->wordSpan = wordSpan;
  }
  bool classifyInk(Context&, i32, i32, u8* done) {
    // Makes the rest of the script ready at once: with `available` at 2, getPositionCount answers
    // 2 before this call and the full size after it.
    available = -1;
    *done = 1;
    return true;
  }
  i32 getPositionCount(Context&) { return available < 0 ? i32(positions.size()) : available; }
  // Counts spans, so it is one more than the longest span: segments of span 0 and 1 give 2. A
  // position without segments gives 0, and a negative position the largest count of the script.
  i32 getSpanCount(Context& ctx, i32 position) {
    i32 count = 0;
    if (position < 0) {
      for (i32 i = 0; i < i32(positions.size()); i++) count = std::max(count, getSpanCount(ctx, i));
    } else {
      for (const ScriptedSegment& each : positions.at(size_t(position))) count = std::max(count, each.span + 1);
    }
    return count;
  }
  i32 getSpanIndex(Context&, i32 position, i32 hypothesis) { return segment(position, hypothesis).span; }
  u32 hypothesisCount(Context&, i32 position) { return u32(positions.at(size_t(position)).size()); }
  /// All later segments are known here.
  i32 getSpanCountSecondary(Context& ctx, i32 position) {
    i32 reach = 1;
    for (i32 later = position + 1; later < i32(positions.size()); later++) {
      // The difference is how many positions up to `position` + 1 the later segment covers. From
      // position 2, a segment of span 2 ending at 4 has count 3, less the 1 position between,
      // which gives 2: it covers 2 and 3. The result is at least 1, also at the last position.
      reach = std::max(reach, getSpanCount(ctx, later) - (later - position - 1));
    }
    return reach;
  }
  i32 getCandidateListSize(Context&) { return beamWidth; }
  // Hypotheses come in rising order, so an index into this list means the same in both query
  // methods.
  std::vector<u32> followers(const PathStep& step) const {
    std::vector<u32> found;
    const std::vector<ScriptedSegment>& segments = positions.at(size_t(step.position));
    for (u32 hypothesis = 0; hypothesis < segments.size(); hypothesis++) {
      if (segments[hypothesis].span == step.span && follows(step, hypothesis)) found.push_back(hypothesis);
    }
    return found;
  }
  u32 getQueryCandidateCount(Context&, const PathStep* step) { return u32(followers(*step).size()); }
  // The list is built anew for each call, so `follows` must answer the same as it did for the
  // count, or indices shift and at() may throw.
  u32 getQueryCandidate(Context&, const PathStep* step, u32 index) { return followers(*step).at(index); }
  // Does not ask `follows`: a label can be enabled here although no hypothesis may follow the
  // step.
  bool isQueryLabelEnabled(Context&, const PathStep* step) {
    return std::ranges::any_of(positions.at(size_t(step->position)), [&](const ScriptedSegment& each) {
      return each.span == step->span && each.costOf(step->label) < CostImpossible;
    });
  }
  // When spaceCost already reaches the bound, boundaryCost is not called. A test that counts its
  // calls should expect that.
  bool addBoundaryCost(Context&, PathStep* step) { return add(*step, spaceCost) && add(*step, boundaryCost(*step)); }
  bool checkBoundary(Context&, PathStep* step) {
    // Gap steps pay gapCost, and steps of other kinds that come here pay joinCost.
    return add(*step, step->kind == StepKind::Gap ? gapCost : joinCost) && add(*step, boundaryCost(*step));
  }
  bool checkSegmentLabel(Context&, PathStep* step) {
    return add(*step, segment(step->position, step->hypothesis).costOf(step->label));
  }
  bool addContextCost(Context&, PathStep* step) { return add(*step, contextCost(*step)); }
  f32 getLabelProbability(Context&, i32 position, i32 hypothesis, Label label) {
    // Turns a cost back into a probability: cost 0 gives 1, and one CostUnit gives about 0.37.
    return std::exp(-f32(segment(position, hypothesis).costOf(label)) / f32(CostUnit));
  }
  f32 getSegmentProbability(Context& ctx, i32 position, i32 hypothesis) {
    const ScriptedSegment& present = segment(position, hypothesis);
    // Takes the first label as the best one. Nothing sorts the list, so a script with labels out
    // of order gets a wrong probability and wrong ranks.
    return present.labels.empty() ? 0 : getLabelProbability(ctx, position, hypothesis, present.labels[0].label);
  }
  u32 getRankedLabel(Context&, i32 position, i32 hypothesis, u32 rank) {
    const auto& labels = segment(position, hypothesis).labels;
    // LabelNone past the end lets a caller count ranks upwards until the labels run out.
    return rank < labels.size() ? labels[rank].label : LabelNone;
  }
  Cost getPositionCost(Context&, const LabelCostQuery* query) {
    return segment(query->position, query->hypothesis).costOf(query->label);
  }

  // A position has two keys, an even one for its start and an odd one for its end. A segment of
  // span 1 ending at 3 starts at key 4 and ends at key 7; halved, they give positions 2 and 3
  // again.
  i32 segmentStartKey(Context&, i32 position, i32 hypothesis) {
    return 2 * (position - segment(position, hypothesis).span);
  }
  i32 segmentEndKey(Context&, i32 position, i32) { return 2 * position + 1; }
  i32 positionOfKey(Context&, i32 key) { return key >> 1; }
  // Takes the line of the first segment, so the position must have one, and segments that end
  // together should share a line.
  i32 positionGroupAt(Context&, i32 position) { return segment(position, 0).line; }

  /// One stroke for each position.
  void getInputRange(Context&, i32 firstKey, i32 lastKey, u8, CallerItemBuffer* out) {
    if (firstKey > lastKey) {
      out->count = 0;
      return;
    }
    // On entry `count` is the room in the buffer, on return the number of items there are. A
    // caller with no room still learns that it needs 1. Keys 4 to 7 give one item from input 2,
    // point 0, to input 3, point 1.
    if (out->count > 0) out->items[0] = {{0, u16(firstKey >> 1), 0}, {0, u16(lastKey >> 1), 1}};
    out->count = 1;
  }
  void getFullInputRange(Context& ctx, CallerItemBuffer* out) {
    // Three positions make 5 the last key. An empty script makes it -1, which getInputRange
    // reports as no items.
    getInputRange(ctx, 0, 2 * i32(positions.size()) - 1, 0, out);
  }
  void nodeBox(Context&, i32 position, i32 hypothesis, u8* noBox, Box* box) {
    // Without a box of its own, a segment of span 1 at position 3 reaches from x 20 to 38, which
    // leaves 2 units before the next position.
    const ScriptedSegment& present = segment(position, hypothesis);
    *noBox = 0;
    *box = present.box.value_or(Box{f32(position - present.span) * 10, 0, f32(position) * 10 + 8, 10});
  }
  i32 writeSegmentLabels(Context&, Label* labels, i32 end, i32, u16, Label, i32, u16, Label, MarkerKind kind) {
    // Indexed by the marker kind, so the order must follow the values of MarkerKind.
    constexpr Label marks[] = {LabelNoBreakSpace, LabelSpace, LabelLineBreak};
    // Labels are written from the back: the mark goes just before `end`, and the new start is
    // returned. With `end` at 0 nothing is written and 0 comes back.
    if (end > 0) labels[--end] = marks[i32(kind)];
    return end;
  }

  static const Methods table;

 private:
  // The cost is written even when the step is refused, so a caller that tries another step must
  // restore it first. Reaching the bound exactly counts as a refusal.
  static bool add(PathStep& step, Cost cost) {
    addCost(*step.cost, cost);
    if (cost >= CostImpossible) *step.cost = CostImpossible;  // also after a gain
    return *step.cost < step.bound;
  }
};

inline constinit const CharacterRecognizer::Methods ScriptedRecognizer::table = [] {
  using T = ScriptedRecognizer;
  CharacterRecognizer::Methods methods{};
  // Destroying does nothing, because the test owns the recognizer as an ordinary C++ object.
  methods.object = {.destroy = [](Context&, Object*) {},
                    .getClass = [](Context& ctx, const Object*) { return ctx.classOf(T::typeId); }};
  methods.getClassifierResource = slot<&T::getClassifierResource>;
  methods.getRecognizerFlags = [](Context&, CharacterRecognizer*) { return 0u; };
  methods.getLabelClasses = slot<&T::getLabelClasses>;
  methods.configureStepping = slot<&T::configureStepping>;
  methods.prepareRecognition = [](Context&, CharacterRecognizer*) { return 1; };
  methods.classifyInk = slot<&T::classifyInk>;
  methods.getPositionCount = slot<&T::getPositionCount>;
  methods.getSpanCount = slot<&T::getSpanCount>;
  methods.getSpanCountSecondary = slot<&T::getSpanCountSecondary>;
  methods.getCandidateListSize = slot<&T::getCandidateListSize>;
  methods.checkPosition = [](Context&, CharacterRecognizer*, i32) { return 1; };
  methods.isQueryLabelEnabled = slot<&T::isQueryLabelEnabled>;
  methods.getSpanIndex = slot<&T::getSpanIndex>;
  methods.hypothesisCount = slot<&T::hypothesisCount>;
  // Accepts whatever segment is selected and keeps no record of it.
  methods.selectSegment = [](Context&, CharacterRecognizer*, i32, i32, u8, LinguisticGraph*) { return 1; };
  methods.positionGroupAt = slot<&T::positionGroupAt>;
  methods.getQueryCandidateCount = slot<&T::getQueryCandidateCount>;
  methods.getQueryCandidate = slot<&T::getQueryCandidate>;
  methods.addBoundaryCost = slot<&T::addBoundaryCost>;
  methods.checkBoundary = slot<&T::checkBoundary>;
  methods.checkSegmentLabel = slot<&T::checkSegmentLabel>;
  methods.addContextCost = slot<&T::addContextCost>;
  // Both slots share one method, so a ranked label's score equals its probability.
  methods.getLabelProbability = methods.getRankedLabelScore = slot<&T::getLabelProbability>;
  methods.getSegmentProbability = slot<&T::getSegmentProbability>;
  methods.getRankedLabel = slot<&T::getRankedLabel>;
  methods.segmentStartKey = slot<&T::segmentStartKey>;
  methods.segmentEndKey = slot<&T::segmentEndKey>;
  methods.positionOfKey = slot<&T::positionOfKey>;
  methods.getInputRange = slot<&T::getInputRange>;
  methods.getFullInputRange = slot<&T::getFullInputRange>;
  // The method returns nothing while the slot must report success, hence the lambda that answers
  // 1.
  methods.nodeBox = [](Context& ctx, CharacterRecognizer* self, i32 position, i32 hypothesis, u8* noBox, Box* box) {
    static_cast<T*>(self)->nodeBox(ctx, position, hypothesis, noBox, box);
    return 1;
  };
  methods.writeSegmentLabels = slot<&T::writeSegmentLabels>;
  methods.getPositionCost = slot<&T::getPositionCost>;
  return methods;
}();

}  // namespace tavorine
