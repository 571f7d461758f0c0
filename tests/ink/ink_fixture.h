// An engine with the ink processor, its filters and line finders, and what their tests ask of a record.
#pragma once

#include <gtest/gtest.h>

#include <sstream>
#include <stdexcept>

#include "ink/written_page.h"
#include "support/alphabets.h"
#include "support/test_engine.h"

namespace tavorine {

// Sets up an engine that knows the ink processor, its filters and line finders, and gives tests
// short ways to drive them. A test calls `start` for a processor and its record, adds input with
// `write`, `addBox` and `group`, then calls `run`. The functions after the fixture read that same
// record: some turn it into text or vectors that are easy to compare, others assert on it
// directly. `start` has to come first, since the helpers use the processor without a check.
constexpr ExtendedTypeDescriptor inkFamily(u32 id) {
  return {4, 2, {KindAbstract, id, 3, -1, nullptr, nullptr, nullptr}, UsualFlags, 0};
}

class InkTest : public testing::Test {
 protected:
  // The order is that of the strings given to `makeAlphabet` below, so `a` is 0 and `GapBlank` is
  // 8. A new label has to go into both lists at the same place.
  enum : Label { a, A, b, Dash, Hidden, LineFeed, Space, GapLine, GapBlank };

  InkTest() {
    alphabet->lineBreakLabel = LineFeed;
    alphabet->spaceLabel = Space;
  }

  /// In place of the general one: a class that `engine` does not know would only give null.
  template <class T, class... Arguments>
  static Owned<T> create(Context& ctx, Arguments&&... arguments) {
    // Throws because a fatal gtest assertion cannot be used in a function that returns a value.
    if (!ctx.classOf(T::typeId)) throw std::logic_error("`engine` lacks type " + std::to_string(T::typeId));
    return tavorine::create<T>(ctx, std::forward<Arguments>(arguments)...);
  }

  /// Only collects its input until it is run; finds no lines and leaves the points alone.
  InkProcessorParams plainParams() const {
    InkProcessorParams params = usualParams(alphabet);
    params.useSecondSegmenter = params.resample = 0;
    return params;
  }
  /// `processor` becomes a new one.
  ProcessedInk& start(const InkProcessorParams& params, const Chain& chain = {}) {
    // The result refers to the record of the new processor, so a test that calls `start` again
    // must use the new reference.
    processor = makeProcessor(ctx, params, chain);
    if (!processor) throw std::logic_error("no processor: `engine` must know the class of every part in the chain");
    return processor->record();
  }
  ProcessedInk& start() { return start(plainParams()); }
  // A fatal failure in here leaves just this helper. The test body goes on, unless it checks for
  // fatal failures itself.
  void write(const Page& page) { ASSERT_TRUE(addPage(ctx, *processor, page)); }
  bool addBox(const char* text, f32 x, f32 y, f32 width, f32 height) {
    const Alternative alternative = {text, u32(std::strlen(text)), 0.5f};
    return processor->addTextAlternatives(ctx, &alternative, 1, x, y, width, height);
  }
  void group(InkGroupClass code) { ASSERT_TRUE(processor->beginInkGroup(ctx, u32(code))); }
  void run() { ASSERT_TRUE(processor->runInkProcessor(ctx)) << std::hex << engine.lastError(); }

  static constexpr i32 Filter = TypeId::InkFilter;
  // The three families come before the classes that name their ids as second argument. A class
  // that is not listed here makes `create` throw.
  TestEngine engine{inkFamily(Filter),
                    inkFamily(TypeId::LineSegmenter),
                    inkFamily(TypeId::LineAssembler),
                    describe<TaskRunner>(KindConcrete, 3),
                    describe<InkProcessor>(KindConcrete, 3),
                    describe<InkFilter586>(KindConcrete, Filter),
                    describe<InkFilter587>(KindConcrete, Filter),
                    describe<InkFilter588>(KindConcrete, Filter),
                    describe<InkFilter589>(KindConcrete, Filter),
                    describe<InkFilter590>(KindConcrete, Filter),
                    describe<InkFilter612>(KindConcrete, Filter),
                    describe<InkFilter613>(KindConcrete, Filter),
                    describe<InkFilter614>(KindConcrete, Filter),
                    describe<InkFilter641>(KindConcrete, Filter),
                    describe<InkFilter667>(KindConcrete, Filter),
                    describe<InkFilter671>(KindConcrete, Filter),
                    describe<InkFilter672>(KindConcrete, Filter),
                    describe<ParamGraph608>(KindConcrete, TypeId::LineSegmenter),
                    describe<ParamGraph681>(KindConcrete, TypeId::LineSegmenter),
                    describe<ParamGraph609>(KindConcrete, TypeId::LineAssembler),
                    describe<ParamGraph683>(KindConcrete, TypeId::LineAssembler)};
  // The order of the members matters: each of the next ones is built from those above it, and
  // destruction runs in reverse, so the processor goes before the alphabet and the engine.
  Context& ctx = engine.ctx;
  host::Object alphabetObject = makeAlphabet(engine, {"a", "A", "b", "-", "", "\n", " ", "\U000F0009", "\U000F000A"});
  HostAlphabet* alphabet = alphabetObject.as<HostAlphabet>();
  Owned<InkProcessor> processor;
};

inline Pen bar(f32 x, f32 y, f32 width = 0, f32 height = 100) {
  return {{x, y}, {x + width, y + height}};
}

/// "0-2" a group of strokes, "t1" a typed item with its list, "/" a break, "|" a separator, "~" a soft break.
inline std::string layoutOf(const ProcessedInk& ink) {
  std::string text;
  for (const InkSegment& segment : ink.segments) {
    const std::string first = std::to_string(segment.firstStroke), last = std::to_string(segment.lastStroke);
    // Indexed by the value of the segment's kind, so the five names must keep the order of
    // `SegmentKind`. A typed item keeps the index of its list in `lastStroke`. Strokes 0 to 2, a
    // break and the item with list 1 give "0-2 / t1".
    const std::string names[] = {first + "-" + last, "t" + last, "/", "|", "~"};
    text += (text.empty() ? "" : " ") + names[u32(segment.kind())];
  }
  return text;
}

using Order = std::vector<u32>;

/// For each stroke which input of its group it was.
inline Order inputOrderOf(const ProcessedInk& ink) {
  Order order;
  for (u32 stroke = 0; stroke < ink.strokeCount(); stroke++) order.push_back(startPositionOf(ink, stroke, 0).input);
  return order;
}

// Returns a copy, which can still be compared after the record has changed.
inline Pen strokeOf(const ProcessedInk& ink, u32 stroke) {
  return {ink.ink.sequence(stroke).begin(), ink.ink.sequence(stroke).end()};
}

inline void expectNear(const Pen& actual, const Pen& expected, f32 tolerance = 1e-3f) {
  // Must be fatal, because the loop indexes both pens by the size of the first.
  ASSERT_EQ(actual.size(), expected.size());
  for (size_t i = 0; i < actual.size(); i++) {
    EXPECT_NEAR(actual[i].x, expected[i].x, tolerance) << "point " << i;
    EXPECT_NEAR(actual[i].y, expected[i].y, tolerance) << "point " << i;
  }
}

/// Every index in the record leads somewhere, and no stroke is lost or in two segments.
inline void expectConsistent(const ProcessedInk& ink) {
  const u32 strokes = ink.strokeCount(), points = ink.ink.points.count();
  // The last end is the number of points. It is not asked for when there are no strokes, and then
  // there may be no points either.
  ASSERT_EQ(strokes ? ink.ink.ends.last() : 0, points);
  ASSERT_EQ(ink.strokeTags.count(), strokes);
  ASSERT_EQ(ink.strokeAlternatives.count(), strokes);
  ASSERT_EQ(ink.unitSources.count(), ink.alternativeLists.count());
  ASSERT_EQ(ink.sourcePositions.count(), ink.recordedSourcePositions.count());
  // Without a map, points and sources correspond one to one. With a map, each point names its
  // source, and the number of sources may differ.
  ASSERT_EQ((ink.pointMap.empty() ? ink.pointSources : ink.pointMap).count(), points);
  ASSERT_TRUE(std::ranges::all_of(ink.pointMap, [&](u32 point) { return point < ink.pointSources.count(); }));
  // A source needs the position after its own as well, so with 5 positions the highest valid index
  // is 3.
  ASSERT_TRUE(std::ranges::all_of(ink.pointSources, [&](u32 i) { return i + 1 < ink.sourcePositions.count(); }));

  std::vector<u32> uses(strokes);
  for (const InkSegment& segment : ink.segments) {
    // Checked before the loop, which uses this end to index `uses`.
    ASSERT_LE(endStrokeOf(segment), strokes);
    for (u32 stroke = segment.firstStroke; stroke < endStrokeOf(segment); stroke++) uses[stroke]++;
    // The comparison is signed, so a negative index passes as no line even when the table is
    // empty. `guideResolved` decides which of the two tables the index belongs to.
    ASSERT_LT(segment.lineIndex, i32(segment.guideResolved ? ink.lineMetrics.count() : ink.lineGuides.count()));
    ASSERT_LT(segment.gapGuideIndex, i32(ink.gapGuides.count()));
    ASSERT_TRUE(segment.kind() != SegmentKind::TypedItem || segment.lastStroke < ink.alternativeLists.count());
  }
  for (u32 stroke = 0; stroke < strokes; stroke++) {
    // A stroke that is not written may be missing from the segments, but even that one may not be
    // in two.
    ASSERT_TRUE(uses[stroke] == 1 || (uses[stroke] == 0 && !ink.isWritten(stroke))) << "stroke " << stroke;
    ASSERT_LT(ink.strokeAlternatives[stroke], i32(ink.alternativeLists.count()));
  }
}

/// Enough of a record to tell whether an input has changed it.
inline std::string summaryOf(const ProcessedInk& ink) {
  std::ostringstream text;
  text << layoutOf(ink) << "; " << ink.ink.points.count() << " " << ink.strokeTags.count() << " "
       << ink.pointSources.count() << " " << ink.sourcePositions.count() << " " << ink.unitSources.count();
  // Lists enter with their x and width alone, and points by number, so equal summaries do not
  // prove that coordinates are equal.
  for (const AlternativeList& list : ink.alternativeLists) text << " [" << list.x << " " << list.width << "]";
  return text.str();
}

}  // namespace tavorine
