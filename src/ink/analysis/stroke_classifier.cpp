/*
 * Strokes of a block are gathered with box, moments and order key, put into the order of writing
 * and given to the detectors. If marks are sought, each stroke is scored, the records are sorted
 * by place, and the plan parts them into groups; otherwise the block is one plain group. Order
 * keys then tell within a group what was struck, what strikes and what was written afterwards. The
 * records are sorted twice, so what an index means depends on the step: scores must be taken
 * before the second sorting.
 */
#include "ink/analysis/stroke_classifier.h"

namespace tavorine {

namespace {

constexpr i64 LastKey = std::numeric_limits<i64>::max();
constexpr f64 GroupScore = 0.5;
constexpr f64 ShareOfOtherAxis = 0.2;  ///< in a stroke's place along the writing

/// Writes the records of some strokes of the row.
struct GroupWriter {
  /// Of the strokes with these order keys, if there are any.
  bool emitResultRecord(i32 kind, i64 lowKey = 0, i64 highKey = LastKey, f64 score = GroupScore) const {
    // If no stroke has such a key, nothing is written and that still counts as success; false
    // means that something failed.
    Array<i32> strokes;
    for (const StrokeRecord& record : records) {
      if (lowKey <= record.orderKey && record.orderKey <= highKey && !strokes.append(ctx, i32(record.stroke))) {
        return false;
      }
    }
    return strokes.empty() || appendStrokeResult(ctx, results, ink, kind, strokes, score);
  }

  /// One record for each order key, the last first. Of strokes that share a key the last in the row gives the kind.
  bool emitEachMark(i64 lowKey, i64 highKey) const {
    // Each round takes the greatest key left and lowers the upper limit below it: keys 4, 5 and 7
    // give records for 7, 5 and 4, and then nothing is in range.
    for (;;) {
      const StrokeRecord* mark = nullptr;
      for (const StrokeRecord& record : records) {
        const bool inRange = lowKey <= record.orderKey && record.orderKey <= highKey;
        if (inRange && (!mark || record.orderKey >= mark->orderKey)) mark = &record;
      }
      if (!mark) return true;
      if (!emitResultRecord(mark->code, mark->orderKey, mark->orderKey, scoreOfMarkCost(ctx, mark->score)))
        return false;
      highKey = mark->orderKey - 1;
    }
  }

  /// The last record first.
  bool emitGroup(const PlannedGroup& group) const {
    if (!group.hasMarks()) return emitResultRecord(PlainGroupKind);
    // Keys below `lowKey` are the struck strokes, those up to `highKey` the marks, those above it
    // the correction. With marks at 5 and 6, keys 0 to 4 are struck and 7 onwards corrects. Once
    // turned round, the whole group comes first, then its marks together, the struck strokes, each
    // mark by rising key, and the correction.
    return emitResultRecord(CorrectionKind, group.highKey + 1) && emitEachMark(group.lowKey, group.highKey) &&
           emitResultRecord(MarkedStrokesKind, 0, group.lowKey - 1) &&
           emitResultRecord(MarksKind, group.lowKey, group.highKey) && emitResultRecord(MarkedGroupKind);
  }

  Context& ctx;
  AnalysisResults& results;
  const ProcessedInk& ink;
  std::span<const StrokeRecord> records;
};

}  // namespace

constinit const StrokeClassifier::Methods StrokeClassifier::table = {
    .object = objectMethods<StrokeClassifier>(),
    .setParameters = slot<&StrokeClassifier::setParameters>,
    .beginGroup = slot<&StrokeClassifier::beginGroup>,
    .beginSegment = slot<&StrokeClassifier::beginSegment>,
    .addStrokeRecord = slot<&StrokeClassifier::addStrokeRecord>,
    .finishStrokes = slot<&StrokeClassifier::finishStrokes>,
    .setStrokeValue = slot<&StrokeClassifier::setStrokeValue>,
    .classifyStrokes = slot<&StrokeClassifier::classifyStrokes>,
};

bool StrokeClassifier::init(Context& ctx) {
  detectors_ = create<DetectorList>(ctx);
  if (!detectors_) return false;
  // Of equal costs the first counts.
  for (const u32 type :
       {TypeId::StrikeDetector, TypeId::DoubleStrikeDetector, TypeId::ScribbleDetector, TypeId::CrossingDetector}) {
    Owned<StrokeDetector> detector = newObject<StrokeDetector>(ctx, type);
    if (!detector || !detectors_->addDetector(ctx, detector.get())) return false;
    // The list has taken the detector over, so the owner here must let go of it.
    static_cast<void>(detector.give());
  }
  return true;
}

void StrokeClassifier::setParameters(Context& ctx, const AnalysisSettings& settings) {
  detectors_->setParameters(ctx, settings.values);
  rules_.correctionTolerance = settings.values[CorrectionParameter];
  rules_.reach = settings.values[MarkedStrokesParameter];
}

void StrokeClassifier::beginGroup(Context& ctx, f64 scale) {
  rules_.scale = scale;
  groupClass_ = InkGroupClass::Line;
  segmentCount_ = 0;
  records_.clear();
  detectors_->clearStrokes(ctx);
}

u32 StrokeClassifier::beginSegment(Context&, InkGroupClass groupClass, u8 horizontal) {
  groupClass_ = groupClass;
  rules_.horizontal = horizontal != 0;
  return ++segmentCount_;
}

// `beginSegment` must have been called for this block, since segments are numbered from 0 by the
// count less one.
bool StrokeClassifier::addStrokeRecord(Context& ctx, const ProcessedInk& ink, u32 stroke) {
  const StrokePoints points = ink.ink.sequence(stroke);
  return records_.append(ctx, {.box = boundsOfPointsF32(points),
                               .moments = strokeMoments(points, StepMass::AlongTheStep),
                               .orderKey = i32(ink.strokeTags[stroke]),
                               .stroke = stroke,
                               .groupClass = groupClass_,
                               .segmentNumber = segmentCount_ - 1});
}

/// Strokes without a tag count as written before all that have one.
bool StrokeClassifier::finishStrokes(Context& ctx, const ProcessedInk& ink) {
  // Counted before any key changes. Keys -1, 3, -1, 0 have two without a tag and become 0, 5, 1,
  // 2. No key is negative afterwards, so ranges that start at 0 miss no stroke.
  const i64 untagged = std::ranges::count_if(records_, [](const StrokeRecord& record) { return record.orderKey < 0; });
  i64 nextKey = 0;
  for (StrokeRecord& record : records_) record.orderKey = record.orderKey < 0 ? nextKey++ : record.orderKey + untagged;
  // The stroke number settles equal keys. From here until the sorting by place, a record's index
  // is also that of its stroke in the detectors, which `setStrokeValue` and `scoreStrokes` rely
  // on.
  std::ranges::sort(records_, {}, [](const StrokeRecord& record) { return std::pair(record.orderKey, record.stroke); });
  return std::ranges::all_of(
      records_, [&](const StrokeRecord& record) { return detectors_->appendStroke(ctx, &ink.ink, record.stroke); });
}

void StrokeClassifier::scoreStrokes(Context& ctx) {
  detectors_->clearSelection(ctx);
  // Needs at least one record, or the last index would wrap round; `classifyStrokes` returns early
  // without any.
  detectors_->selectStrokes(ctx, 0, records_.count() - 1, rules_.horizontal);
  for (u32 i = 0; i < records_.count(); i++) {
    records_[i].score = detectors_->scoreStroke(ctx, i, &records_[i].code, rules_.scale);
  }
}

void StrokeClassifier::sortByLinePosition() {
  const auto placeOf = [this](const StrokeRecord& record) {
    const f64 x = momentMeanX(record.moments), y = momentMeanY(record.moments);
    // In horizontal writing a stroke at x 100, y 50 has the place 110 and comes after one at x
    // 104, y 20, whose place is 108.
    return rules_.horizontal ? x + ShareOfOtherAxis * y : y + ShareOfOtherAxis * x;
  };
  std::sort(records_.begin(), records_.end(), [&](const StrokeRecord& a, const StrokeRecord& b) {
    if (a.segmentNumber != b.segmentNumber) return a.segmentNumber < b.segmentNumber;
    const f64 placeA = placeOf(a), placeB = placeOf(b);
    // Equal places fall back on the stroke number, as `std::sort` does not keep their order.
    return sortsBefore(placeA, placeB) || (!sortsBefore(placeB, placeA) && a.stroke < b.stroke);
  });
}

/// The plan is read from its end, so the records are written backwards and then turned round.
bool StrokeClassifier::classifyStrokes(Context& ctx, AnalysisResults& results, const ProcessedInk& ink,
                                       const AnalysisSettings& settings) {
  if (records_.empty()) return true;
  // Results of earlier blocks lie before this index and must not be turned round with the new
  // ones.
  const u32 firstResult = results.count();
  // The span views `records_` itself, so after the sorting by place this writer lists the strokes
  // in that order too.
  const GroupWriter block = {ctx, results, ink, records()};
  if (settings.seeksMarks()) {
    scoreStrokes(ctx);
    sortByLinePosition();
    if (!plan_.make(ctx, records(), rules_)) return false;
    // With groups at records 0 to 3 and 4 to 6, `end` goes from 7 to 4 to 0, and each writer sees
    // just its own group.
    for (u32 end = records_.count(); end > 0;) {
      const PlannedGroup& group = plan_.groupEndingAt(end - 1);
      const GroupWriter writer = {ctx, results, ink, records().subspan(group.start, end - group.start)};
      if (!writer.emitGroup(group)) return false;
      end = group.start;
    }
  } else if (!block.emitResultRecord(PlainGroupKind)) {
    return false;
  }
  // Written last, so that it stands before all its groups after the turn.
  if (!block.emitResultRecord(rules_.horizontal ? HorizontalBlockKind : VerticalBlockKind)) return false;
  std::reverse(results.begin() + firstResult, results.end());
  return true;
}

}  // namespace tavorine
