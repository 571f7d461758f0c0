/*
 * Walks the segments once and gathers runs of neighbouring characters, written and typed in turn,
 * that have no line yet. For each run the model is given one box per member, and the fitter makes
 * line metrics from the recognition results. The members then shift by the fitted slope and take
 * the index of the new line. Boxes, members and results of a run are parallel arrays, so an index
 * that the model returns is valid in each of them. One model serves all runs and is therefore
 * reset before each.
 */
#include "ink/filters/line_grouping.h"

#include <numeric>

#include "core/hoare_sort.h"
#include "core/object/making.h"

namespace tavorine {

namespace {

bool isOpenCharacter(const InkSegment& segment) {
  return segment.kind() == SegmentKind::StrokeGroup && segment.groupClass == InkGroupClass::Character &&
         segment.lineIndex < 0;
}

bool isOpenItem(const InkSegment& segment) {
  return segment.kind() == SegmentKind::TypedItem && segment.lineIndex < 0;
}

/// One pass over the segments of a record. The first line that is found in a run claims all its characters.
class LineGrouping {
 public:
  LineGrouping(Context& ctx, ProcessedInk& ink, ParamGraph680& model, InkFilter587& fitter)
      : ctx_(ctx), ink_(ink), model_(model), fitter_(fitter) {}

  // Each round takes a written run and then the typed run that starts where it stopped. A segment
  // that neither accepts, such as one that has a line already, leaves the cursor in place, so it
  // is pushed on by at least one to keep the loop from standing still.
  bool run() {
    while (cursor_ < ink_.segments.count()) {
      const u32 start = cursor_;
      if (!collectWritten() || !levelWritten() || !collectTyped() || !levelTyped()) return false;
      cursor_ = std::max(cursor_, start + 1);
    }
    return true;
  }

 private:
  /// Hands `take` the segments that `isOpen` from the cursor on, passing over separators.
  template <class Take>
  bool collect(bool (*isOpen)(const InkSegment&), Take take) {
    members_.clear();
    clearWideSequenceList(boxes_);
    model_.reset(ctx_);
    for (; cursor_ < ink_.segments.count(); cursor_++) {
      const InkSegment& segment = ink_.segments[cursor_];
      if (segment.kind() == SegmentKind::GroupSeparator) continue;
      // The segment that ends a run is not consumed, so the next collection can begin with it.
      if (!isOpen(segment)) break;
      if (!take(segment)) return false;
    }
    return members_.empty() || model_.findLines(ctx_, ink_.sizeEstimate, ink_.sizeEstimateHigh);
  }

  /// The segmenter sees a box as its diagonal.
  bool addMember(const SegmentResult& result) {
    const Point<f32> diagonal[] = {{result.minX, result.maxY}, {result.maxX, result.minY}};
    // The cursor must still be on the segment that `result` belongs to, so this may only be called
    // from within `collect`. Pointers into the segments are kept, so none may be added or removed
    // before the run is levelled.
    return members_.append(ctx_, &ink_.segments[cursor_]) && reserveMoreInk(ctx_, boxes_, std::size(diagonal), 1) &&
           insertWideSequence(ctx_, boxes_, boxes_.count(), diagonal) &&
           model_.addStroke(ctx_, &boxes_, boxes_.count() - 1);
  }

  bool collectWritten() {
    resultIndices_.clear();
    return collect(&isOpenCharacter, [&](const InkSegment& segment) {
      // A group without exactly one result is passed over: it gets no line here, but does not end
      // the run either.
      if (resultCountOf(segment) != 1) return true;
      return resultIndices_.append(ctx_, segment.firstResult) && addMember(ink_.segmentResults[segment.firstResult]);
    });
  }

  bool collectTyped() {
    typed_.clear();
    return collect(&isOpenItem, [&](const InkSegment& segment) {
      const AlternativeList& list = ink_.alternativeLists[segment.lastStroke];
      return !hasBox(list) || (appendTyped(list) && addMember(typed_.last()));
    });
  }

  /// A box as if it had been recognised, with its best alternatives as candidates.
  bool appendTyped(const AlternativeList& list) {
    if (!ranks_.resize(ctx_, std::min<u32>(list.entries.count(), LabelNone)) || !typed_.append(ctx_, {})) return false;
    std::iota(ranks_.begin(), ranks_.end(), u16(0));
    // Only the indices are sorted, by falling score, and the list keeps its order: scores 0.2, 0.9
    // and 0.5 give the ranks 1, 2, 0.
    hoareSort(ranks_.all(), [&](u16 entry) { return -list.entries[entry].score; });
    SegmentResult& result = typed_.last();
    setBoxOfResult(result, {list.x, list.y, list.x + list.width, list.y + list.height});
    // With fewer alternatives than slots, the remaining labels stay `LabelNone`.
    std::ranges::fill(result.labels, LabelNone);
    for (u32 slot = 0; slot < std::min(ranks_.count(), SegmentResult::MostLabels); slot++) {
      const auto [label, score] = list.entries[ranks_[slot]];
      result.labels[slot] = label;
      result.scores[slot] = {score, score};
      setShapeBands(result, slot, ink_.classModel);
    }
    return true;
  }

  /// Leaves room for the line in the record.
  bool fit(const GroupRow& groups, const RowInk& row, LineMetrics& line) {
    // Reserved before any member is touched, so that `claimMembers` can append the line without
    // asking for memory after it has moved ink.
    if (!ink_.lineMetrics.reserve(ctx_, ink_.lineMetrics.count() + 1)) return false;
    return fitter_.fitGroups(ctx_, groups, row, line) || ctx_.fail(ErrorProcessingFailed);
  }

  /// Appends the line. `tilt(segment)` is called for each member that has none yet and gets this one.
  template <class Tilt>
  void claimMembers(const LineMetrics& line, Tilt tilt) {
    for (InkSegment* segment : members_) {
      if (segment->lineIndex >= 0) continue;
      tilt(*segment);
      // The count before the append is the index of the line added below. From the second line of
      // a run on, no member is left to claim, and the line is added without any.
      segment->lineIndex = i32(ink_.lineMetrics.count());
    }
    ink_.lineMetrics.appendReserved(line);
  }

  bool levelWritten() {
    if (members_.empty()) return true;
    // Reaches from the first stroke of the first member to the end of the last one, whatever was
    // passed over in between.
    const RowInk row = {&ink_.ink, members_[0]->firstStroke, endStrokeOf(*members_.last())};
    for (const LineSegment* found = model_.firstLine(ctx_); found; found = found->next) {
      // `last` is inclusive: 2 to 4 takes three results.
      const std::span<const u32> chosen = resultIndices_.all().subspan(found->first, found->last - found->first + 1);
      LineMetrics line;
      if (!fit({ink_.segmentResults.all(), chosen}, row, line)) return false;
      claimMembers(line, [&](const InkSegment& segment) {
        for (Point<f32>& point : pointsOf(ink_, segment)) point.y += point.x * line.slope;
      });
    }
    return true;
  }

  bool levelTyped() {
    if (members_.empty()) return true;
    LineMetrics line;
    // One fit over all boxes of the run serves every line that the model found in it.
    if (!fit(typed_.all(), {}, line)) return false;
    const u32 lineCount = model_.lineCount(ctx_);
    // `fit` made room for one line only, and there may be more. The sum is taken in 64 bits so
    // that it cannot wrap.
    if (!ink_.lineMetrics.reserve(ctx_, u64(ink_.lineMetrics.count()) + lineCount)) return false;
    for (u32 i = 0; i < lineCount; i++) {
      claimMembers({.baseline = line.baseline, .height = line.height}, [&](const InkSegment& segment) {
        AlternativeList& list = ink_.alternativeLists[segment.lastStroke];
        list.y += list.x * line.slope;
      });
    }
    return true;
  }

  Context& ctx_;
  ProcessedInk& ink_;
  ParamGraph680& model_;
  InkFilter587& fitter_;
  u32 cursor_ = 0;
  // Of the present run, for each box that the segmenter was given.
  WideSequenceList boxes_;
  Array<InkSegment*> members_;
  Array<u32> resultIndices_;
  Array<SegmentResult> typed_;
  Array<u16> ranks_;
};

}  // namespace

bool InkFilter641::init(Context& ctx, const InkFilter641& source) {
  if (!source.lineModel_ || !source.lineFitter_) return ctx.fail(ErrorNotReady, &source);
  lineModel_ = createInnerObject(ctx, source.lineModel_.get(), this);
  if (lineModel_) lineFitter_ = createInnerObject(ctx, source.lineFitter_.get(), this);
  // The fitter is made last, and only if the model was, so it answers for both.
  return bool(lineFitter_);
}

bool InkFilter641::init(Context& ctx, const Parameters& block) {
  // Both are checked before either is taken over, so that a refusal leaves the two with the
  // caller.
  if (!ctx.isInstanceOf(block.lineModel, ParamGraph680::familyId) ||
      !ctx.isInstanceOf(block.lineFitter, InkFilter587::typeId)) {
    return ctx.fail(ErrorInvalidArgument, &block);
  }
  lineModel_ = {ctx, block.lineModel};
  lineFitter_ = {ctx, block.lineFitter};
  return true;
}

bool InkFilter641::apply(Context& ctx, ProcessedInk& ink) {
  if (!lineModel_ || !lineFitter_) return ctx.fail(ErrorNotReady, this);
  lineFitter_->prepareHypothesisFit(ctx, ink);
  if (!LineGrouping(ctx, ink, *lineModel_, *lineFitter_).run()) return false;
  for (InkSegment& segment : ink.segments) {
    // Depends on the number of results alone, so groups that had a line before are marked too.
    if (segment.kind() == SegmentKind::StrokeGroup && resultCountOf(segment) == 1) segment.linksResult = true;
  }
  linkResults(ink);
  return true;
}

constinit const InkFilter641::Methods InkFilter641::table = filterMethods<InkFilter641>();
constinit const InterfaceEntry InkFilter641::interfaces[] = {storable<InkFilter641>, {}};

}  // namespace tavorine
