// An ink processor that processes nothing: a test writes down strokes, groups, items and lines, and lattice and models
// read them through the ProcessedInkView. Register `ScriptedInkView::descriptor()` with the test's engine.
//
//   Owned<ScriptedInkView> ink = create<ScriptedInkView>(ctx);
//   const i32 line = ink->addLine(100, 100);
//   ink->addGroup(ctx, {{{0, 0}, {0, 100}}, {{50, 0}, {50, 100}}}, line);
#pragma once

#include <cstdlib>
#include <vector>

#include "core/object/class_kit.h"
#include "families/processed_ink_view.h"

namespace tavorine {

using ScriptedStroke = std::vector<Point<f32>>;

// Answers the ProcessedInkView slots straight from public vectors, which the add methods fill and
// a test may also edit. Points and items share one log of sources, and `origins` leads from a
// point of the present ink to its entry there. Swapping the ink rewrites `origins` but leaves the
// log alone, so a point can still be traced to its input.
class ScriptedInkView final : public Object {
 public:
  static constexpr u32 typeId = 0x9536;
  static constexpr ExtendedTypeDescriptor descriptor();

  bool init(Context&) { return true; }

  // The returned index is what segments store as lineIndex, so a line is added before the groups
  // on it.
  i32 addLine(f32 baseline, f32 height) {
    lines.push_back({.baseline = baseline, .height = height});
    return i32(lines.size()) - 1;
  }
  /// The strokes are the next inputs of input group 0. The reference holds until the next segment is added.
  InkSegment& addGroup(Context& ctx, const std::vector<ScriptedStroke>& strokes, i32 line,
                       InkGroupClass code = InkGroupClass::Line) {
    // Taken before the strokes go in: with 3 strokes present, adding 2 gives firstStroke 3 and
    // lastStroke 4. The list must not be empty, or lastStroke would lie before firstStroke.
    const u32 first = ink.count();
    for (const ScriptedStroke& stroke : strokes) {
      // A failed insert ends the process, because the indices recorded below would no longer match
      // the ink.
      if (!insertWideSequence(ctx, ink, ink.count(), stroke)) std::abort();
      for (u32 point = 0; point < stroke.size(); point++) {
        // Read before the push, so it is the index the new source is about to get. Two strokes of
        // two points in a fresh view give origins 0, 1, 2, 3 and sources {0,0,0}, {0,0,1},
        // {0,1,0}, {0,1,1}.
        origins.push_back(u32(sources.size()));
        sources.push_back({0, inputCount_, u16(point)});
      }
      inputCount_++;
    }
    // New strokes start with flag 0; flags a test has set on earlier strokes are kept.
    strokeFlags.resize(ink.count());
    return segments.emplace_back(InkSegment{.lineIndex = line,
                                            .inputGroupCode = code,
                                            .groupClass = code,
                                            .firstStroke = first,
                                            .lastStroke = ink.count() - 1,
                                            .horizontal = 1});
  }
  /// A list of labels that no segment shows yet. A box of zeros is none.
  i32 addList(Context& ctx, const std::vector<LabelAlternative>& entries, const Box& box = {}) {
    // The list takes a corner and a size, not two corners: the box 10, 0, 30, 20 is passed as 10,
    // 0, 20, 20.
    AlternativeList& list = items.emplace_back(box.minX, box.minY, box.maxX - box.minX, box.maxY - box.minY);
    if (!list.entries.assign(ctx, entries)) std::abort();
    itemSources_.push_back(u32(sources.size()));
    // An item uses up an input number like a stroke does, so the two kinds are numbered in the
    // order they were added.
    sources.push_back({0, inputCount_++, 0});
    itemFlags.push_back(0);
    return i32(items.size()) - 1;
  }
  InkSegment& addItem(Context& ctx, const std::vector<LabelAlternative>& entries, const Box& box = {}, i32 line = -1) {
    const u32 list = u32(addList(ctx, entries, box));
    // For a typed item lastStroke holds the index of its list in `items`, not a stroke of the ink.
    return segments.emplace_back(
        InkSegment{.kindAndFlags = u8(SegmentKind::TypedItem), .lineIndex = line, .lastStroke = list, .horizontal = 1});
  }
  InkSegment& addBreak(SegmentKind kind) { return segments.emplace_back(InkSegment{.kindAndFlags = u8(kind)}); }

  WideSequenceList ink;
  std::vector<InkSegment> segments, previousSegments;
  std::vector<LineMetrics> lines;
  std::vector<GapGuide> guides;
  std::vector<AlternativeList> items;
  std::vector<u8> strokeFlags, itemFlags;
  std::vector<f32> strokeWeights, shapeDescriptors;  ///< may be shorter than the ink
  std::vector<SourcePosition> sources;               ///< of all points and items as they were added
  std::vector<u32> origins;                          ///< for each point of the present ink, its place in `sources`
  u32 inputFlags = 0;
  f32 typicalSize = -1, gapUnit = -1;
  i32 lineBreakItem = -1, spaceItem = -1, markItem = -1;
  bool terminal = false;

  static const ProcessedInkView::Methods viewMethods;
  static const InterfaceEntry interfaces[];

 private:
  static ScriptedInkView& of(Object* object) { return *static_cast<ScriptedInkView*>(object); }
  // The member is a template argument, so each instance is a plain function that fits a table slot
  // without a wrapper of its own.
  template <auto Field>
  static auto valueOf(Context&, Object* self) {
    return of(self).*Field;
  }
  template <auto Field>
  static u32 countOf(Context&, Object* self) {
    return u32((of(self).*Field).size());
  }
  template <auto Field>
  static auto elementOf(Context&, Object* self, u32 i) {
    // at() throws on an index the test has not written, instead of reading past the end.
    return (of(self).*Field).at(i);
  }
  template <auto Field>
  static const auto* addressOf(Context&, Object* self, u32 i) {
    // The address points into the vector and holds until that vector grows.
    return &(of(self).*Field).at(i);
  }

  // The map names, for each point of the new ink, its index in the old one. With origins {4, 5, 6}
  // and the map {2, 0} they become {6, 4}, which stays right over repeated swaps. Without a map
  // the origins are kept, so the points must then be the same and in the same order. The new ink
  // is moved from and the map released.
  bool replaceInk(Context&, WideSequenceList* newInk, Array<u32>* pointMap, const u16*) {
    if (pointMap) {
      std::vector<u32> composed;
      for (u32 old : *pointMap) composed.push_back(origins.at(old));
      origins = composed;
      pointMap->release();
    }
    ink = std::move(*newInk);
    return true;
  }
  const SourcePosition* sourceOf(Context&, u32 stroke, u32 point) {
    // Two lookups: stroke and point give an index over the whole ink, and its origin gives the
    // entry in the log. If stroke 1 starts at point 2, its point 1 reads origins[3].
    return &sources.at(origins.at(ink.startOf(stroke) + point));
  }

  u16 inputCount_ = 0;
  // For each item its index in `sources`; needed because points lie between the items there.
  std::vector<u32> itemSources_;
};

inline constinit const ProcessedInkView::Methods ScriptedInkView::viewMethods = {
    .attachModel = [](Context&, Object*, CandidateModel*, HypothesisModel*) { return 1; },
    .segmentCount = countOf<&ScriptedInkView::segments>,
    .segment = addressOf<&ScriptedInkView::segments>,
    .previousSegmentCount =
        [](Context&, Object* self) {
          // Without previous segments the answer is 0xFFFFFFFF and not 0.
          return of(self).previousSegments.empty() ? 0xFFFFFFFF : u32(of(self).previousSegments.size());
        },
    .previousSegment = addressOf<&ScriptedInkView::previousSegments>,
    .ink = [](Context&, Object* self) -> const WideSequenceList* { return &of(self).ink; },
    .inputFlags = valueOf<&ScriptedInkView::inputFlags>,
    .replaceInk = slot<&ScriptedInkView::replaceInk>,
    .alternativeList = addressOf<&ScriptedInkView::items>,
    .lineMetrics = [](Context&, Object* self, u32 i) -> const LineMetrics* {
      // A view without lines answers null for any index; once there is one, a wrong index throws.
      return of(self).lines.empty() ? nullptr : &of(self).lines.at(i);
    },
    .gapGuide = addressOf<&ScriptedInkView::guides>,
    .typicalSize = valueOf<&ScriptedInkView::typicalSize>,
    .gapUnit = valueOf<&ScriptedInkView::gapUnit>,
    .shapeDescriptor = [](Context&, Object* self,
                          u32 i) { return i < of(self).shapeDescriptors.size() ? of(self).shapeDescriptors[i] : 0; },
    .strokeWeight = [](Context&, Object* self,
                       u32 i) { return i < of(self).strokeWeights.size() ? of(self).strokeWeights[i] : -1; },
    .strokeFlag = elementOf<&ScriptedInkView::strokeFlags>,
    .boxStrokeFlag = elementOf<&ScriptedInkView::itemFlags>,
    .sourcePosition = slot<&ScriptedInkView::sourceOf>,
    .recordedSourcePosition = slot<&ScriptedInkView::sourceOf>,
    .unitSourcePosition = [](Context&, Object* self, u32 list) -> const SourcePosition* {
      return &of(self).sources.at(of(self).itemSources_.at(list));
    },
    .attachedModelIsTerminal = [](Context&, Object* self) -> i32 { return of(self).terminal; },
    .lineBreakItem = valueOf<&ScriptedInkView::lineBreakItem>,
    .spaceItem = valueOf<&ScriptedInkView::spaceItem>,
    .markItem = valueOf<&ScriptedInkView::markItem>,
};
inline constinit const InterfaceEntry ScriptedInkView::interfaces[] = {
    {ProcessedInkView::Methods::interfaceId, &viewMethods}, {}};

constexpr ExtendedTypeDescriptor ScriptedInkView::descriptor() {
  return describe<ScriptedInkView>(KindConcrete, 3);
}

}  // namespace tavorine
